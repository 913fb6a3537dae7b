/*
 * Tests the covered samples of a quad against the depth and stencil buffer and updates it, with
 * one lane for each pixel. FindPlane turns the depths at a primitive's vertices into a plane,
 * which the depth test evaluates at a sample unless the pixel shader supplies depths. Depth is
 * tested before stencil because the stencil operation depends on the outcome; both narrow one lane
 * mask, which becomes the returned coverage. The constructor settles which tests and writes apply.
 * Test reads the target without asking whether there is one, so is_tested must hold first.
 */
#include "depth_stencil_target.h"

#include <algorithm>

namespace compat::d3d12 {

using namespace shader;  // NOLINT: vectors

namespace {

// Depth is in the first word: as a float with the stencil in the next word, or in 24 bits below the
// stencil.
constexpr uint32_t kDepthBits = 24;
constexpr uint32_t kDepthMask = (1u << kDepthBits) - 1;

// Lanes get all ones where the comparison holds and zeros elsewhere. T decides between float and
// signed comparison; the integers passed here have at most 24 bits, so the sign does not
// interfere.
template <typename T>
[[gnu::always_inline]] inline Words Compare(D3D12_COMPARISON_FUNC function, T value, T old) {
  switch (function) {
    case D3D12_COMPARISON_FUNC_NEVER:
      return Words{};
    case D3D12_COMPARISON_FUNC_LESS:
      return (Words)(value < old);
    case D3D12_COMPARISON_FUNC_EQUAL:
      return (Words)(value == old);
    case D3D12_COMPARISON_FUNC_LESS_EQUAL:
      return (Words)(value <= old);
    case D3D12_COMPARISON_FUNC_GREATER:
      return (Words)(value > old);
    case D3D12_COMPARISON_FUNC_NOT_EQUAL:
      return (Words)(value != old);
    case D3D12_COMPARISON_FUNC_GREATER_EQUAL:
      return (Words)(value >= old);
    case D3D12_COMPARISON_FUNC_ALWAYS:
      break;
  }
  return Broadcast(~0u);
}

// Only the lowest 8 bits of the result count.
Words Apply(D3D12_STENCIL_OP operation, Words old, Words references) {
  switch (operation) {
    case D3D12_STENCIL_OP_KEEP:
      return old;
    case D3D12_STENCIL_OP_ZERO:
      return Words{};
    case D3D12_STENCIL_OP_REPLACE:
      return references;
    case D3D12_STENCIL_OP_INCR_SAT:
      // Lanes have 32 bits, so 255 + 1 gives 256 and the minimum brings it back to 255.
      return MinUnsigned(old + 1, Broadcast(255u));
    case D3D12_STENCIL_OP_DECR_SAT:
      // 0 - 1 sets all bits, which is -1 when signed, so the maximum gives 0.
      return MaxSigned(old - 1, Words{});
    case D3D12_STENCIL_OP_INVERT:
      return ~old;
    case D3D12_STENCIL_OP_INCR:
      // 255 + 1 gives 256, whose lowest 8 bits are 0. The write mask in TestStencil drops the
      // rest, and so the count wraps.
      return old + 1;
    case D3D12_STENCIL_OP_DECR:
      return old - 1;
  }
  return old;
}

}  // namespace

inline Floats DepthPlane::At(const Quad& quad, uint32_t sample, uint32_t sample_count) const {
  const float start = origin + x_slope * static_cast<float>(quad.x - origin_x) +
                      y_slope * static_cast<float>(quad.y - origin_y);
  // Sample positions are in sixteenths of a pixel. Halving the sample count picks the table row:
  // 1, 2 and 4 samples give rows 0, 1 and 2.
  const Floats x = Floats{0, 1, 0, 1} + kSampleX[sample_count / 2][sample] / 16.0f;
  const Floats y = Floats{0, 0, 1, 1} + kSampleY[sample_count / 2][sample] / 16.0f;
  return start + x_slope * x + y_slope * y;
}

DepthStencilTarget::DepthStencilTarget(const GraphicsPipeline& pipeline, const OutputState& output)
    : pipeline_(&pipeline),
      reference_(output.stencil_reference),
      min_depth_(std::min(output.viewport.MinDepth, output.viewport.MaxDepth)),
      max_depth_(std::max(output.viewport.MinDepth, output.viewport.MaxDepth)) {
  const D3D12_DEPTH_STENCIL_DESC& state = pipeline.depth_stencil;
  const TargetView& view = output.depth_stencil;
  // Leaving memory_ empty is what makes is_tested false.
  if (!view.texture || !(state.DepthEnable || state.StencilEnable)) return;
  memory_ = TargetMemory(view);
  has_float_depth_ = view.format->numbers == Numbers::kFloat;
  tests_stencil_ = state.StencilEnable && view.format->format != DXGI_FORMAT_D32_FLOAT;
  writes_depth_ = state.DepthEnable && state.DepthWriteMask == D3D12_DEPTH_WRITE_MASK_ALL;
}

DepthPlane DepthStencilTarget::FindPlane(const Primitive& primitive, const Weights& weights) const {
  // Element 0 of the weights is their value at the origin, 1 and 2 are their slopes. With depths
  // 0.2, 0.6, 0.2 and second weights 0.5, 0.25, 0, the origin gets 0.4 and x_slope 0.1.
  const auto rise = [&](int i) {
    return (primitive.z[1] - primitive.z[0]) * weights.second[i] +
           (primitive.z[2] - primitive.z[0]) * weights.third[i];
  };
  return {.origin_x = weights.origin_x,
          .origin_y = weights.origin_y,
          .origin = primitive.z[0] + rise(0),
          .x_slope = rise(1),
          .y_slope = rise(2),
          .is_front = primitive.is_front};
}

inline Words DepthStencilTarget::TestDepth(Floats depths, Words& word) const {
  const auto clamp = [](Floats value, float low, float high) {
    return RawMin(Broadcast(high), RawMax(Broadcast(low), value));
  };
  const D3D12_COMPARISON_FUNC function = pipeline_->depth_stencil.DepthFunc;
  // NaN becomes 0 before the clamp, so it ends up as the nearest depth the viewport range allows
  // to 0.
  const Floats limited = clamp(Choose(IsNan(depths), Floats{}, depths), min_depth_, max_depth_);
  const Words old = word;
  if (has_float_depth_) {
    word = (Words)limited;
    return Compare(function, limited, (Floats)old);
  }
  // The second clamp keeps the scaled depth within 24 bits, where 1.0 becomes 0xFFFFFF; more would
  // spill into the stencil. The comparison uses the converted value, so it has the precision of
  // what is stored.
  const Words values = ScaledToInt(clamp(limited, 0.0f, 1.0f), kDepthMask);
  word = (old & ~kDepthMask) | values;
  return Compare(function, (Ints)values, (Ints)(old & kDepthMask));
}

Words DepthStencilTarget::TestStencil(Words old, Words references, bool is_front,
                                      Words& passed) const {
  const D3D12_DEPTH_STENCIL_DESC& state = pipeline_->depth_stencil;
  const D3D12_DEPTH_STENCILOP_DESC& face = is_front ? state.FrontFace : state.BackFace;
  const uint32_t read_mask = state.StencilReadMask;
  const uint32_t write_mask = state.StencilWriteMask;
  const Words passes =
      Compare(face.StencilFunc, (Ints)(references & read_mask), (Ints)(old & read_mask));
  // `passed` still holds the result of the depth test here, so it must not be narrowed until the
  // operation has been chosen.
  const Words by_depth = Select(passed, Apply(face.StencilPassOp, old, references),
                                Apply(face.StencilDepthFailOp, old, references));
  const Words values = Select(passes, by_depth, Apply(face.StencilFailOp, old, references));
  passed &= passes;
  return (old & ~write_mask) | (values & write_mask);
}

Coverage DepthStencilTarget::Test(const Quad& quad, const DepthPlane& plane,
                                  const DepthStencilOutputs& outputs) const {
  const uint32_t sample_count = pipeline_->raster_samples;
  Coverage coverage = 0;
  for (uint32_t sample = 0; sample < sample_count; ++sample) {
    const uint32_t pixels = PixelsOf(quad.coverage, sample);
    if (!pixels) continue;
    const Words covered = MaskOf(pixels);
    Words first = memory_.Read(quad, sample, 0);
    Words with_depth = first;
    Words passed = covered;
    if (pipeline_->depth_stencil.DepthEnable) {
      passed &= TestDepth(outputs.depths ? *outputs.depths : plane.At(quad, sample, sample_count),
                          with_depth);
    }
    if (tests_stencil_) {
      const Words references =
          outputs.references ? *outputs.references : Broadcast(uint32_t{reference_});
      const uint32_t word = has_float_depth_;
      const uint32_t shift = has_float_depth_ ? 0 : kDepthBits;
      const Words texels = memory_.Read(quad, sample, word);
      const Words old = texels >> shift & 255;
      // The XOR keeps just the stencil bits that change in covered pixels: 5 becoming 6 gives 3.
      // Applying it to the texels leaves depth and uncovered pixels as they were.
      const Words change = ((TestStencil(old, references, plane.is_front, passed) ^ old) & covered)
                           << shift;
      memory_.Write(quad, sample, word, texels ^ change);
      // With both in one word, the depth write below would otherwise put the old stencil back.
      if (!has_float_depth_) {
        first ^= change;
        with_depth ^= change;
      }
    }
    if (writes_depth_) memory_.Write(quad, sample, 0, Select(passed, with_depth, first));
    // Four bits belong to a sample, so pixel 2 of sample 1 is bit 6.
    coverage |= SignBits(passed) << (4 * sample);
  }
  return coverage;
}

}  // namespace compat::d3d12
