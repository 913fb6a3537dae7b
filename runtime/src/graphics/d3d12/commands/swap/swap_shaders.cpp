/*
 * Builds two compute shaders by running C++ that records operations in a ShaderWriter. C++
 * conditions and loops, such as the choice of ramp or the search steps, are settled while writing;
 * Var, If and Loop become part of the shader. The gamma shader maps each pixel through a ramp and
 * can leave its luma in alpha. The FXAA shader depends on that alpha: it finds edges by luma and
 * samples the pixel again, slightly across the edge.
 */
#include "graphics/d3d12/commands/swap/swap_shaders.h"

#include <orvane/dxbc/shader_writer.h>

#include <span>

namespace orvane::graphics::d3d12 {
namespace {

using namespace dxbc;

// Dispatches cover whole groups, so threads can lie beyond the image: a width of 150 takes ten
// groups, and threads 150 to 159 return here. Call it before anything that uses the pixel.
UInt BeginPixel(ShaderWriter& shader, const UInt& size) {
  shader.SetThreadGroup(kSwapGroupWidth, kSwapGroupHeight, 1);
  const UInt pixel = shader.ThreadId()("xy");
  shader.ReturnIf(Any(pixel >= size));
  return pixel;
}

// The entries have blue in their lowest bits.
Float ApplyTable(ShaderWriter& shader, const Float& color) {
  const auto ramp = shader.Resource<float>("br_apply_gamma_ramp", ResourceDimension::kBuffer, 0);
  // Adding a half before truncation rounds to the nearest entry; 1.0 gives 255.5 and so 255, the
  // last one.
  const UInt index = ToUInt(Mad(color, 255.0f, 0.5f));
  return Join(ramp.Load(index.x()).z(), ramp.Load(index.y()).y(), ramp.Load(index.z()).x());
}

// 128 segments of eight steps; each has base and delta, in 10.6 bits, for red, green and blue.
Float ApplyPwl(ShaderWriter& shader, const Float& color) {
  const auto ramp =
      shader.Resource<uint32_t>("br_apply_gamma_ramp", ResourceDimension::kBuffer, 0, 2);
  const UInt value = ToUInt(Mad(color, 1023.0f, 0.5f));
  // Each channel finds its own segment. A value of 500 is in segment 62, so its entries are 186 to
  // 188, and 500 & 7 = 4 adds half the delta. The largest value, 1023, ends at entry 383.
  const UInt entry = Mad(value >> 3, 3, UInt(0, 1, 2));
  const UInt red = ramp.Load(entry.x());
  const UInt green = ramp.Load(entry.y());
  const UInt blue = ramp.Load(entry.z());
  const Float base = ToFloat(Join(red.x(), green.x(), blue.x()));
  const Float rise = ToFloat(Join(red.y(), green.y(), blue.y()) * (value & 7));
  // 1023 << 6 is 1.0 in 10.6 bits. Base plus rise can exceed it, hence the saturation.
  return Saturated(Mad(rise, 1.0f / 8, base) * (1.0f / (1023 << 6)));
}

struct FxaaPreset {
  std::span<const float> search_steps;  // Pixels.
  float subpixel_quality;
  float edge_threshold;
  float edge_threshold_min;
};

// These are increments, not positions: the default looks at 1, 2.5, 4.5 and 8.5 pixels. The last
// step is added without another sample, so an edge with no end found counts as 20.5 pixels long on
// that side.
constexpr float kDefaultSteps[] = {1, 1.5f, 2, 4, 12};
constexpr float kExtremeSteps[] = {1, 1, 1, 1, 1, 1.5f, 2, 2, 2, 2, 4, 8};
constexpr FxaaPreset kDefaultPreset = {kDefaultSteps, 0.75f, 0.166f, 0.0833f};
constexpr FxaaPreset kExtremePreset = {kExtremeSteps, 1.0f, 0.063f, 0.0312f};

// Positions are in pixels from the centre of the thread's own.
struct FxaaSource {
  Float At(const Float& offset) const {
    return texture.Sample(sampler, (centre + offset) * size_inverse);
  }
  // Valid only if the gamma pass wrote luma to alpha.
  Float Luma(const Float& offset) const { return At(offset).w(); }

  Texture<float> texture;
  dxbc::Sampler sampler;
  Float centre;
  Float size_inverse;
};

// The edge through a pixel: its direction, and the step to the neighbour on its other side.
struct Edge {
  Float along;
  Float across;
  Float luma;      // Half way to that neighbour.
  Float gradient;  // From the pixel to it.
};

// Walks along the edge, both ways, to where its luma changes. The nearer such an end, the further
// the pixel is moved across: up to half a pixel.
Float GetEdgeShift(ShaderWriter& shader, const FxaaSource& source, const Edge& edge,
                   const Float& own_luma, std::span<const float> steps) {
  // Half way between two pixels the linear sampler returns their mean, so one sample follows both
  // sides of the edge.
  const Float middle = edge.across * 0.5f;
  const Float threshold = edge.gradient * 0.25f;
  // Backwards in x, forwards in y.
  Variable<float> distance = shader.Var(Float(steps[0], steps[0]));
  Variable<float> end_luma = shader.Var(Float(0.0f, 0.0f));
  Variable<bool> searching = shader.Var(Bool(true, true));
  // The steps are unrolled in C++ and the body runs once; the loop exists only so that BreakIf can
  // leave early.
  shader.Loop([&] {
    for (const float step : steps.subspan(1)) {
      const Float found = Join(source.Luma(middle - edge.along * distance.x()),
                               source.Luma(middle + edge.along * distance.y()));
      // A direction that has found its end keeps its luma, so the test below stays false for it
      // and its distance stands still.
      end_luma = Select(searching, found - edge.luma, end_luma);
      searching = Abs(end_luma) < threshold;
      distance = Select(searching, distance + step, distance);
      shader.BreakIf(!Any(searching));
    }
    shader.Break();
  });
  const Float nearer_luma = Select(distance.x() < distance.y(), end_luma.x(), end_luma.y());
  // Ends at 1 and 4.5 pixels give 0.5 - 1 / 5.5, about 0.32. Equal distances give 0, so it doesn't
  // matter which end a tie selects.
  const Float shift = 0.5f - Min(distance.x(), distance.y()) / (distance.x() + distance.y());
  // Only a pixel on the opposite side of the edge's mean from the nearer end is moved.
  return Select((nearer_luma < 0.0f) ^ (own_luma < edge.luma), shift, Float(0.0f));
}

// Details smaller than a pixel are moved by how much they stand out from their surroundings.
Float GetSubpixelShift(const Float& own_luma, const Float& sides, const Float& corners,
                       const Float& range) {
  // Sides weigh 2 / 12 and corners 1 / 12, which adds up to 1.
  const Float mean = Mad(Dot(sides, Float(2.0f, 2.0f, 2.0f, 2.0f)), 1.0f / 12,
                         Dot(corners, Float(1.0f, 1.0f, 1.0f, 1.0f)) * (1.0f / 12));
  // The caller's threshold keeps the range above zero. A contrast of 0.5 gives 0.5 after smoothing
  // and 0.25 after squaring; a lone bright pixel on black gives 1.
  const Float contrast = Saturated(Abs(mean - own_luma) / range);
  const Float smooth = Mad(contrast, -2.0f, 3.0f) * contrast * contrast;
  return smooth * smooth;
}

// `sides` are north, south, west, east; `corners` north-west, north-east, south-west, south-east.
Edge FindEdge(const Float& own_luma, const Float& sides, const Float& corners) {
  const auto bend = [](const Float& a, const Float& middle, const Float& b) {
    return Abs(Mad(middle, -2.0f, a + b));
  };
  // Horizontal in x, vertical in y.
  const Float strength = Mad(bend(sides("xz"), own_luma, sides("yw")), 2.0f,
                             bend(corners("yx"), sides("wx"), corners("wy"))) +
                         bend(corners("xz"), sides("zy"), corners("zw"));
  // Ties go to horizontal here, and to north or west below.
  const Bool horizontal = strength.x() >= strength.y();
  const Float along = Select(horizontal, Float(1.0f, 0.0f), Float(0.0f, 1.0f));
  const Float neighbours = Select(horizontal, sides("xy"), sides("zw"));
  const Float gradients = Abs(neighbours - own_luma);
  const Bool first = gradients.x() >= gradients.y();
  return {.along = along,
          .across = Select(first, -along("yx"), along("yx")),
          .luma = (Select(first, neighbours.x(), neighbours.y()) + own_luma) * 0.5f,
          .gradient = Max(gradients.x(), gradients.y())};
}

}  // namespace

std::vector<uint8_t> WriteGammaShader(GammaRamp ramp, bool with_luma) {
  ShaderWriter shader(ProgramType::kCompute);
  const UInt size = shader.Constants("push_consts_br", 0).Add<uint32_t>("br_apply_gamma_size", 2);
  const auto source = shader.Texture2D<float>("br_apply_gamma_source", 1);
  const auto destination = shader.WritableTexture2D<float>("br_apply_gamma_dest", 0);

  const UInt pixel = BeginPixel(shader, size);
  const Float linear = source.Load(pixel)("xyz");
  const Float color =
      ramp == GammaRamp::kPwl ? ApplyPwl(shader, linear) : ApplyTable(shader, linear);
  const Float alpha = with_luma ? Dot(color, Float(0.299f, 0.587f, 0.114f)) : Float(1.0f);
  destination.Store(pixel, Join(color, alpha));
  return shader.Finish();
}

std::vector<uint8_t> WriteFxaaShader(FxaaQuality quality) {
  const FxaaPreset& preset = quality == FxaaQuality::kExtreme ? kExtremePreset : kDefaultPreset;
  ShaderWriter shader(ProgramType::kCompute);
  ConstantBuffer constants = shader.Constants("push_consts_br", 0);
  // Constants are added in the order of SwapConstants.
  const UInt size = constants.Add<uint32_t>("br_fxaa_size", 2);
  const Float size_inverse = constants.Add<float>("br_fxaa_size_inv", 2);
  const auto destination = shader.WritableTexture2D<float>("br_fxaa_dest", 0);

  const UInt pixel = BeginPixel(shader, size);
  const FxaaSource source = {shader.Texture2D<float>("br_fxaa_source", 0),
                             shader.Sampler("br_sampler_linear_clamp", 0), ToFloat(pixel) + 0.5f,
                             size_inverse};
  const Float own = source.texture.Load(pixel);
  const Float luma = own.w();
  const Float sides = Join(source.Luma({0.0f, -1.0f}), source.Luma({0.0f, 1.0f}),
                           source.Luma({-1.0f, 0.0f}), source.Luma({1.0f, 0.0f}));
  const Float highs = Max(sides("xy"), sides("zw"));
  const Float lows = Min(sides("xy"), sides("zw"));
  const Float highest = Max(Max(highs.x(), highs.y()), luma);
  const Float range = highest - Min(Min(lows.x(), lows.y()), luma);

  Variable<float> color = shader.Var(own("xyz"));
  // Flat pixels keep their own colour and skip the other samples. With the default preset, a
  // highest luma of 1 needs a range of 0.166; below about 0.5 the fixed minimum of 0.0833 takes
  // over, so dark areas aren't filtered for tiny differences.
  shader.If(range >= Max(highest * preset.edge_threshold, Float(preset.edge_threshold_min)), [&] {
    const Float corners = Join(source.Luma({-1.0f, -1.0f}), source.Luma({1.0f, -1.0f}),
                               source.Luma({-1.0f, 1.0f}), source.Luma({1.0f, 1.0f}));
    const Edge edge = FindEdge(luma, sides, corners);
    const Float subpixel = GetSubpixelShift(luma, sides, corners, range) * preset.subpixel_quality;
    const Float shift = GetEdgeShift(shader, source, edge, luma, preset.search_steps);
    // Both shifts go the same way, so the larger one wins and a single linear sample does the
    // blending.
    color = source.At(edge.across * Max(shift, subpixel))("xyz");
  });
  destination.Store(pixel, Join(color, Float(1.0f)));
  return shader.Finish();
}

}  // namespace orvane::graphics::d3d12
