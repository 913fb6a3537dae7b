// The shaders that draw the game's picture and what lies over it, with the constants that they
// take. All read texture t0 through sampler s0, and constants at b0.
#pragma once

#include <orvane/ui/guest_output.h>

#include <cstdint>
#include <vector>

namespace orvane::ui::d3d12 {

// A rectangle as a strip of four vertices, without a vertex buffer.
struct RectangleConstants {
  float offset[2];  // in normalised device coordinates
  float size[2];
};
std::vector<uint8_t> WriteRectangleVertexShader();

// The texture, stretched over a rectangle of the render target.
struct BilinearConstants {
  int32_t output_offset[2];  // in pixels
  float inverse_output_size[2];
};
// A sample reaches two texels in each direction. In a picture that shrinks to less than half, a
// pixel has more than that under it, and takes the average of four samples.
enum class PixelSamples : uint32_t { kOne, kFour, kCount };
std::vector<uint8_t> WriteBilinearPixelShader(PaintEffect effect,
                                              PixelSamples samples = PixelSamples::kOne);

// For vertices of the immediate drawer: the texture times their colour.
struct ImmediateConstants {
  float inverse_coordinate_space_size[2];
};
std::vector<uint8_t> WriteImmediateVertexShader();
std::vector<uint8_t> WriteImmediatePixelShader();

}  // namespace orvane::ui::d3d12
