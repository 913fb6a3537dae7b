/*
 * Writes the shaders that draw the picture and the immediate drawer's vertices, as bytecode built
 * at run time. Each function declares constants, inputs and outputs on a ShaderWriter, assigns
 * expressions to the outputs and returns what Finish yields. Constants are added in the order of
 * the fields in the matching struct of the header, and the two have to change together. The
 * rectangle shader feeds the bilinear one, and the immediate pair belongs together in the same
 * way.
 */
#include "ui/d3d12/presentation_shaders.h"

#include <orvane/dxbc/shader_writer.h>

#include <algorithm>
#include <array>

namespace orvane::ui::d3d12 {
namespace {

using namespace graphics::dxbc;

// Has to stay a power of two, because the pixel shader wraps coordinates with a mask of this size
// less one.
constexpr uint32_t kDitherSize = 16;

// Every number from 0 to 255 once, arranged so that no pattern shows.
// clang-format off
constexpr std::array<uint8_t, kDitherSize * kDitherSize> kDitherRanks = {
     62, 185, 238,  26, 211,  88, 197,  37, 216, 161, 207,  23, 166, 109, 200,  35,
    222,  92, 136,  49, 156,  59, 168,  96, 250,  56, 121,  93, 221,   1,  82, 130,
    174,  42, 199, 108, 242,  18, 224, 125, 179,   8, 147, 192,  51, 139, 235,  24,
    150, 249,  12,  71, 186, 138,  67,  28,  85, 212,  75,  32, 245,  72, 183,  98,
     58, 118, 143, 220,  89, 115, 232, 194, 154, 114, 231, 170, 123, 155,  20, 217,
    188,  84, 205,  33, 165,   4, 177,  43, 253,  19,  60,  95,   6, 206, 106,  38,
    234,   7, 175,  68, 246,  53, 103, 134,  79, 204, 132, 225, 191,  65, 254, 162,
    131,  46, 110, 228, 127, 148, 215,  13, 160,  50, 178,  40, 145,  31, 119,  77,
    213, 153, 190,  97,  27, 195,  83, 237, 193, 100, 244, 112,  87, 236, 182,  15,
     57, 243,  76,  11, 172,  63,  41, 116,  29, 149,   0, 171,  22, 203, 157,  99,
    140,  30, 202, 133, 251, 219, 164, 135, 210,  90,  64, 214, 142,  78,  39, 223,
    184, 104, 163,  54, 111,  91,   9, 240,  52, 176, 230, 120,  48, 247, 129,   2,
    241,  81, 229,  16, 208, 141, 196,  80,  21, 107, 159,  10, 189, 105, 173,  61,
     25, 126,  44, 180,  69,  34, 167, 122, 187, 255,  36,  86, 226,  74, 209, 144,
    227, 201, 151, 102, 252, 218,  55, 233,  70, 137, 198, 124, 146,  17,  45,  94,
    117,   5,  73, 169, 128,   3, 113, 152,  14, 101,  47, 239,  66, 181, 248, 158,
};
// clang-format on

// Just under half a step of an 8-bit channel, either way.
constexpr auto kDitherOffsets = [] {
  std::array<float, kDitherRanks.size()> offsets{};
  // Rank 0 gives about -0.498 / 255 and rank 255 about +0.498 / 255. The offsets add up to zero
  // over the table, so dithering does not change the mean brightness, and a value that is exactly
  // an 8-bit step still rounds to itself.
  std::ranges::transform(kDitherRanks, offsets.begin(),
                         [](float rank) { return ((rank + 0.5f) / 256 - 0.5f) / 255; });
  return offsets;
}();

constexpr char kConstants[] = "push_consts_br";

}  // namespace

std::vector<uint8_t> WriteRectangleVertexShader() {
  ShaderWriter shader(ProgramType::kVertex);
  ConstantBuffer constants = shader.Constants(kConstants, 0);
  const Float offset = constants.Add<float>("br_triangle_strip_rect_offset", 2);
  const Float size = constants.Add<float>("br_triangle_strip_rect_size", 2);
  const UInt vertex = shader.Input<uint32_t>({.name = "SV_VertexID", .size = 1});
  Variable<float> position = shader.Output<float>({"SV_Position"});

  // Bit 0 of the vertex number is x and bit 1 is y, so vertices 0 to 3 become (0, 0), (1, 0), (0,
  // 1) and (1, 1), the order of a triangle strip.
  const Float corner = ToFloat((vertex("xx") >> UInt(0, 1)) & 1);
  // An offset of (-1, 1) with a size of (2, -2) covers the whole target from the top left, as y
  // points up here.
  position("xy") = Mad(corner, size, offset);
  position("zw") = Float(0, 1);
  return shader.Finish();
}

std::vector<uint8_t> WriteBilinearPixelShader(PaintEffect effect, PixelSamples samples) {
  ShaderWriter shader(ProgramType::kPixel);
  ConstantBuffer constants = shader.Constants(kConstants, 0);
  const Int offset = constants.Add<int32_t>("br_bilinear_output_offset", 2);
  const Float inverse_size = constants.Add<float>("br_bilinear_output_size_inv", 2);
  const Sampler sampler = shader.Sampler("br_bilinear_sampler", 0);
  const Texture<float> source = shader.Texture2D<float>("br_bilinear_source", 0);
  const Float position = shader.Input<float>({"SV_Position"});
  Variable<float> color = shader.Output<float>({"SV_Target"});

  // Pixel centres lie at halves, so 10.5 is cut to 10, and with an offset of 4 the pixel is 6
  // within the rectangle. The offset is signed, so a rectangle may begin outside the target.
  const UInt pixel = AsUInt(ToInt(position("xy")) - offset);
  const auto sample = [&](const Float& place) {
    // The place runs from 0 to 1 within the pixel. For pixel 6 of 100, the middle is (6 + 0.5) /
    // 100 = 0.065 of the texture.
    return source.Sample(sampler, (ToFloat(pixel) + place) * inverse_size)("xyz");
  };
  // In the middle of the pixel, or of each of its quarters.
  const Float sampled =
      samples == PixelSamples::kOne
          ? sample(0.5f)
          : (sample(0.25f) + sample({0.75f, 0.25f}) + sample({0.25f, 0.75f}) + sample(0.75f)) *
                0.25f;
  if (effect == PaintEffect::kBilinearDither) {
    const Array<float> offsets = shader.Table<float>(kDitherOffsets);
    // The table repeats every 16 pixels, counted from the corner of the rectangle, so the pattern
    // moves with the picture. Pixel (18, 3) falls on cell (2, 3), which is entry 3 * 16 + 2 = 50.
    const UInt cell = pixel & (kDitherSize - 1);
    // The offset can push black below 0 or white above 1, so the sum is clamped.
    color("xyz") = Saturated(sampled + offsets[Mad(cell.y(), UInt(kDitherSize), cell.x())]);
  } else {
    color("xyz") = sampled;
  }
  color("w") = 1.0f;
  return shader.Finish();
}

std::vector<uint8_t> WriteImmediateVertexShader() {
  ShaderWriter shader(ProgramType::kVertex);
  const Float inverse_size =
      shader.Constants(kConstants, 0).Add<float>("br_coordinate_space_size_inv", 2);
  const Float position = shader.Input<float>({.name = "POSITION", .size = 2});
  const Float coordinates = shader.Input<float>({.name = "TEXCOORD", .size = 2});
  const Float color = shader.Input<float>({"COLOR"});

  // These follow the order in which the immediate pixel shader declares its inputs. Direct3D
  // matches the two stages by their signatures, so a change here needs the same change there.
  shader.Output<float>({.name = "TEXCOORD", .size = 2}) = coordinates;
  shader.Output<float>({"COLOR"}) = color;
  Variable<float> clip_position = shader.Output<float>({"SV_Position"});
  // Turns a position with y pointing down into clip space with y pointing up. In a space of 200 by
  // 100, the point (50, 25) becomes (0.25, 0.25) and then (-0.5, 0.5).
  clip_position("xy") = Mad(position * inverse_size, Float(2, -2), Float(-1, 1));
  clip_position("zw") = Float(0, 1);
  return shader.Finish();
}

std::vector<uint8_t> WriteImmediatePixelShader() {
  ShaderWriter shader(ProgramType::kPixel);
  const Sampler sampler = shader.Sampler("br_immediate_sampler", 0);
  const Texture<float> texture = shader.Texture2D<float>("br_immediate_texture", 0);
  const Float coordinates = shader.Input<float>({.name = "TEXCOORD", .size = 2});
  const Float color = shader.Input<float>({"COLOR"});

  // The product includes alpha, so a vertex alpha of 0.5 halves that of the texture.
  shader.Output<float>({"SV_Target"}) = texture.Sample(sampler, coordinates) * color;
  return shader.Finish();
}

}  // namespace orvane::ui::d3d12
