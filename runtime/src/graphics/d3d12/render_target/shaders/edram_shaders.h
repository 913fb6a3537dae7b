// The fixed shaders of the render target cache, as containers. Compute shaders have groups of 8 by
// 8 threads and their root constants at b0. Scaled forms read the resolution scale from these.
#pragma once

#include <orvane/graphics/util/resolve_info.h>

#include <cstdint>
#include <vector>

namespace orvane::graphics::d3d12 {

// From the EDRAM at t0 to a tiled texture at u0, with draw_util::CopyShaderConstants.
std::vector<uint8_t> BuildResolveCopyShader(draw_util::CopyShaderIndex index, bool is_scaled);

struct ResolveClearConstants {
  uint32_t value[2];
  draw_util::ResolveEdramDesc edram;
  draw_util::ResolveCoordinates coordinates;
};
// Fills a rectangle of the EDRAM at u0.
std::vector<uint8_t> BuildResolveClearShader(bool is_64bpp, bool is_scaled);

// In guest pixels.
struct HostDepthStoreRectangle {
  uint32_t x_div_8 : 10;
  uint32_t y_div_8 : 10;
  uint32_t width_div_8_minus_1 : 12;  // The widest pitch, 103 tiles, needs more than 10 bits.
};
struct HostDepthStoreTarget {
  uint32_t pitch_tiles : 10;
  uint32_t scale_x : 3;
  uint32_t scale_y : 3;
  bool msaa_2x_supported : 1;
  uint32_t unused_17 : 15;
};
// Puts the floats of the depth target at t0 into the EDRAM buffer at u0, as if the target began at
// tile 0. A thread stores 8 samples of a row.
std::vector<uint8_t> BuildHostDepthStoreShader(xenos::MsaaSamples msaa);

// One triangle over the viewport, which gets two constant words.
std::vector<uint8_t> BuildClearVertexShader();
std::vector<uint8_t> BuildClearPixelShader();

// Passes on positions of two floats.
std::vector<uint8_t> BuildTransferVertexShader();

}  // namespace orvane::graphics::d3d12
