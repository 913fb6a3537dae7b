// Shader code between the bits of the EDRAM, floats, and the bits of a texture. It treats the two
// or four pixels of a thread at once: each value has a component for every pixel.
#pragma once

#include <orvane/dxbc/shader_writer.h>

#include <array>
#include <functional>

namespace orvane::graphics::d3d12 {

// Red, green, blue and alpha.
using ChannelsCode = std::array<dxbc::Variable<float>, 4>;

ChannelsCode MakeChannels(dxbc::ShaderWriter& shader, uint32_t pixel_count, float value);

// `load` gives the first or the second word of the samples. What a format lacks is 0.
ChannelsCode DecodeEdramColor(dxbc::ShaderWriter& shader, const dxbc::UInt& format,
                              uint32_t pixel_count,
                              const std::function<dxbc::UInt(uint32_t word)>& load);

dxbc::UInt EncodeUnorm(const dxbc::Float& value, uint32_t bits);
// For four pixels, by a texture format of that size.
dxbc::UInt Encode16bpp(dxbc::ShaderWriter& shader, const dxbc::UInt& format,
                       const ChannelsCode& color);
dxbc::UInt Encode32bpp(dxbc::ShaderWriter& shader, const dxbc::UInt& format,
                       const ChannelsCode& color);
// The first words, and the second ones.
std::array<dxbc::UInt, 2> Encode64bpp(dxbc::ShaderWriter& shader, const dxbc::UInt& format,
                                      const ChannelsCode& color);

}  // namespace orvane::graphics::d3d12
