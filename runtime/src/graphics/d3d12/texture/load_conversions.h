// What each load shader does between reading and writing: shader code that turns the guest blocks
// of one thread into host texels.
#pragma once

#include <orvane/dxbc/shader_writer.h>

#include <array>
#include <vector>

namespace orvane::graphics::d3d12::load_conversions {

// The two guest elements, in the host's byte order.
using GuestRun = std::array<dxbc::UInt, 2>;
// The host elements of each row of the copy buffer, four words each.
using HostRow = std::vector<dxbc::UInt>;
using HostRows = std::vector<HostRow>;

using Conversion = HostRows(dxbc::ShaderWriter& shader, const GuestRun& run);

// One row for each row of blocks: load_conversions.cpp.
Conversion Copy8, CopyWords;
Conversion Convert1555, Convert565, Convert655, Convert4444;
Conversion CopyCrY1CbY0, DecompressCrY1CbY0, CopyY1CrY0Cb, DecompressY1CrY0Cb;
Conversion Expand111110, Expand111110Snorm, Expand101111, Expand101111Snorm;
Conversion ConvertDepth24, ConvertDepth24Float;

// Four rows: load_block_decoders.cpp.
Conversion DecompressDxt1, DecompressDxt23, DecompressDxt45, DecompressDxn, DecompressDxt5a;
Conversion DecodeDxt3a, DecodeDxt3aAs1111, DecodeCtx1;

// A field of that many bits, repeated from the top until it fills `to_bits`, at most twice as many.
inline dxbc::UInt Widen(const dxbc::UInt& field, uint32_t bits, uint32_t to_bits) {
  return (field << (to_bits - bits)) | (field >> (2 * bits - to_bits));
}

}  // namespace orvane::graphics::d3d12::load_conversions
