#include "pixel_stage.h"

#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cmath>

namespace compat::d3d12 {
namespace {

using shader::LaneMask;
using shader::Lanes;
using shader::Place;

constexpr uint32_t kSamplesPerPixel = 4;  // That a coverage has room for.

// The pixels of which any of these samples is covered.
LaneMask PixelsOf(Coverage coverage) {
  coverage |= coverage >> 1;
  coverage |= coverage >> 2;
  return (coverage & 1) | (coverage >> 3 & 2) | (coverage >> 6 & 4) | (coverage >> 9 & 8);
}

// Of the second and third vertex at the four pixels of a quad.
struct QuadWeights {
  __m128 second;
  __m128 third;
};

// A value that lies evenly on a primitive.
struct Varying {
  Varying(float first_value, float second_value, float third_value)
      : first(_mm_set1_ps(first_value)),
        to_second(_mm_sub_ps(_mm_set1_ps(second_value), first)),
        to_third(_mm_sub_ps(_mm_set1_ps(third_value), first)) {}

  __m128 At(const QuadWeights& weights) const {
    return _mm_add_ps(first, _mm_add_ps(_mm_mul_ps(to_second, weights.second),
                                        _mm_mul_ps(to_third, weights.third)));
  }

  __m128 first;
  __m128 to_second;
  __m128 to_third;
};

// How the pixels of a quad differ from its first one.
const __m128 kRight = _mm_setr_ps(0, 1, 0, 1);
const __m128 kDown = _mm_setr_ps(0, 0, 1, 1);

QuadWeights WeightsAt(const Weights& weights, __m128 x, __m128 y) {
  const auto plane = [&](const float* values) {
    return _mm_add_ps(_mm_set1_ps(values[0]), _mm_add_ps(_mm_mul_ps(_mm_set1_ps(values[1]), x),
                                                         _mm_mul_ps(_mm_set1_ps(values[2]), y)));
  };
  return {plane(weights.second), plane(weights.third)};
}

// For values that lie evenly on the primitive itself instead of the screen.
QuadWeights InPerspective(const QuadWeights& screen, const Primitive& primitive) {
  const __m128 first_weight =
      _mm_sub_ps(_mm_sub_ps(_mm_set1_ps(1.0f), screen.second), screen.third);
  const __m128 first = _mm_mul_ps(first_weight, _mm_set1_ps(primitive.inverse_w[0]));
  const __m128 second = _mm_mul_ps(screen.second, _mm_set1_ps(primitive.inverse_w[1]));
  const __m128 third = _mm_mul_ps(screen.third, _mm_set1_ps(primitive.inverse_w[2]));
  const __m128 sum = _mm_add_ps(first, _mm_add_ps(second, third));
  return {_mm_div_ps(second, sum), _mm_div_ps(third, sum)};
}

struct Point {
  float x = 0.0f;
  float y = 0.0f;
};

// Where on a pixel an input is taken, and whether it lies evenly on the screen or on the primitive.
enum InputPlace { kCenter, kCentroid, kDeepCenter, kDeepCentroid, kInputPlaceCount, kNowhere };

InputPlace PlaceOf(dxbc::InterpolationMode mode) {
  switch (mode) {
    case dxbc::InterpolationMode::kUndefined:
    case dxbc::InterpolationMode::kConstant:
      return kNowhere;
    case dxbc::InterpolationMode::kLinear:
    case dxbc::InterpolationMode::kLinearSample:
      return kDeepCenter;
    case dxbc::InterpolationMode::kLinearCentroid:
      return kDeepCentroid;
    case dxbc::InterpolationMode::kLinearNoPerspective:
    case dxbc::InterpolationMode::kLinearNoPerspectiveSample:
      return kCenter;
    case dxbc::InterpolationMode::kLinearNoPerspectiveCentroid:
      return kCentroid;
  }
  return kNowhere;
}

// The first covered sample of each pixel that is covered only in part.
QuadWeights CentroidWeights(const PixelQuad& quad, __m128 x, __m128 y) {
  alignas(16) float offset_x[4]{};
  alignas(16) float offset_y[4]{};
  for (int pixel = 0; pixel < 4; ++pixel) {
    const uint32_t covered = quad.coverage >> (4 * pixel) & 15;
    if (covered == 0 || covered == 15) continue;
    offset_x[pixel] = kSampleX[std::countr_zero(covered)] / 16.0f;
    offset_y[pixel] = kSampleY[std::countr_zero(covered)] / 16.0f;
  }
  return WeightsAt(*quad.weights, _mm_add_ps(x, _mm_load_ps(offset_x)),
                   _mm_add_ps(y, _mm_load_ps(offset_y)));
}

void SetSystemInputs(const PixelSystemInputs& inputs, const PixelQuad& quad,
                     const QuadWeights& weights, Point offset, uint32_t sample, int lane,
                     shader::Executor& executor) {
  const Primitive& primitive = *quad.primitive;
  const auto store = [&](Place place, __m128 values) {
    _mm_store_ps(executor.lanes(place).floats() + lane, values);
  };
  const auto store_words = [&](Place place, __m128i values) {
    _mm_store_si128(reinterpret_cast<__m128i*>(executor.lanes(place).words + lane), values);
  };
  if (inputs.position[0]) {
    store(inputs.position[0],
          _mm_add_ps(_mm_set1_ps(static_cast<float>(quad.x) + 0.5f + offset.x), kRight));
  }
  if (inputs.position[1]) {
    store(inputs.position[1],
          _mm_add_ps(_mm_set1_ps(static_cast<float>(quad.y) + 0.5f + offset.y), kDown));
  }
  if (inputs.position[2]) {
    store(inputs.position[2], Varying(primitive.z[0], primitive.z[1], primitive.z[2]).At(weights));
  }
  if (inputs.position[3]) {
    const Varying inverse_w(primitive.inverse_w[0], primitive.inverse_w[1], primitive.inverse_w[2]);
    store(inputs.position[3], _mm_div_ps(_mm_set1_ps(1.0f), inverse_w.At(weights)));
  }
  if (inputs.is_front_face) {
    store_words(inputs.is_front_face, _mm_set1_epi32(primitive.is_front ? -1 : 0));
  }
  if (inputs.sample_index) {
    store_words(inputs.sample_index, _mm_set1_epi32(static_cast<int>(sample % kSamplesPerPixel)));
  }
  if (inputs.coverage) {
    const int coverage = quad.coverage;
    const __m128i pixels =
        _mm_setr_epi32(coverage & 15, coverage >> 4 & 15, coverage >> 8 & 15, coverage >> 12);
    store_words(inputs.coverage, sample < kSamplesPerPixel
                                     ? _mm_and_si128(pixels, _mm_set1_epi32(1 << sample))
                                     : pixels);
  }
}

}  // namespace

void PixelStage::Begin(const DrawCall& draw) {
  draw_ = &draw;
  pipeline_ = draw.pipeline;
  const OutputState& output = *draw.output;
  depth_stencil_ =
      DepthStencilTarget(output.depth_stencil, pipeline_->depth_stencil, output.viewport);
  has_color_ = false;
  if (!pipeline_->pixel) return;
  resources_.Set(*draw.arguments, pipeline_->pixel);
  executor_.Bind(pipeline_->pixel.program, resources_);
  for (uint32_t i = 0; i < pipeline_->target_count; ++i) {
    const bool is_written = i < output.target_count && pipeline_->color_outputs[i];
    targets_[i] = is_written ? ColorTarget(output.targets[i], pipeline_->blend.RenderTarget[i],
                                           output.blend_factor)
                             : ColorTarget();
    has_color_ |= targets_[i].is_written();
  }
}

void PixelStage::End() {
  Shade();
  if (draw_->sample_counter && passed_samples_) {
    draw_->sample_counter->fetch_add(passed_samples_, std::memory_order_relaxed);
  }
  passed_samples_ = 0;
}

void PixelStage::Draw(const Primitive& primitive, int tile_x, int tile_y) {
  primitive_ = &primitive;
  // Quads of other primitives may still wait with theirs.
  current_weights_ = (current_weights_ + 1) % std::size(weights_);
  weights_[current_weights_] = FindWeights(primitive, tile_x, tile_y);
  Rasterize(primitive, tile_x, tile_y, pipeline_->raster_samples, *this);
}

void PixelStage::AddQuad(int x, int y, Coverage coverage) {
  if (pipeline_->sample_mask != ~0u) {
    coverage &= static_cast<Coverage>((pipeline_->sample_mask & 15) * 0x1111);
    if (!coverage) return;
  }
  PixelQuad quad{primitive_, &weights_[current_weights_], x, y, coverage};
  if (depth_stencil_.is_tested() && pipeline_->tests_early) {
    quad.coverage = Test(quad, coverage, -1);
    if (!quad.coverage) return;
  }
  if (!pipeline_->pixel) {
    Count(quad.coverage);
    return;
  }
  if (pipeline_->writes_memory) {
    // What the earlier primitive does to a pixel has to be seen by the later one.
    for (int i = 0; i < quad_count_; ++i) {
      const PixelQuad& other = quads_[i];
      if (other.x == x && other.y == y && PixelsOf(other.coverage) & PixelsOf(quad.coverage)) {
        Shade();
        break;
      }
    }
  }
  quads_[quad_count_++] = quad;
  if (quad_count_ == kQuadCount) Shade();
}

void PixelStage::Shade() {
  if (!quad_count_) return;
  if (pipeline_->runs_per_sample) {
    for (uint32_t i = 0; i < pipeline_->raster_samples; ++i) RunShader(i, i + 1);
  } else {
    RunShader(0, kSamplesPerPixel);
  }
  quad_count_ = 0;
}

void PixelStage::RunShader(uint32_t first_sample, uint32_t end_sample) {
  const bool is_one_sample = end_sample - first_sample == 1;
  const auto samples = static_cast<Coverage>(((1u << end_sample) - (1u << first_sample)) * 0x1111);
  LaneMask writing = 0;
  for (int i = 0; i < quad_count_; ++i) {
    writing |= PixelsOf(quads_[i].coverage & samples) << (4 * i);
  }
  if (!writing) return;
  SetInputs(is_one_sample ? first_sample : kSamplesPerPixel);
  const LaneMask occupied = (1u << (4 * quad_count_)) - 1;
  const LaneMask discarded = executor_.Run(occupied, writing).discarded;
  ColorTarget::Quad drawn[kQuadCount];
  for (int i = 0; i < quad_count_; ++i) {
    const PixelQuad& quad = quads_[i];
    Coverage coverage = quad.coverage & samples;
    for (int pixel = 0; pixel < 4; ++pixel) {
      if (discarded >> (4 * i + pixel) & 1) coverage &= ~(15 << (4 * pixel));
    }
    drawn[i] = {quad.x, quad.y, Finish(quad, 4 * i, coverage)};
  }
  for (uint32_t i = 0; i < pipeline_->target_count && has_color_; ++i) {
    if (!targets_[i].is_written()) continue;
    targets_[i].Write(std::span(drawn).first(quad_count_),
                      &executor_.lanes(pipeline_->color_outputs[i]));
  }
}

void PixelStage::SetInputs(uint32_t sample) {
  const PixelInputs& inputs = pipeline_->pixel_inputs;
  const bool is_one_sample = sample < kSamplesPerPixel && pipeline_->raster_samples > 1;
  const bool has_centroids =
      inputs.has_centroids && pipeline_->raster_samples > 1 && !is_one_sample;
  const Point offset =
      is_one_sample ? Point{kSampleX[sample] / 16.0f, kSampleY[sample] / 16.0f} : Point{};
  QuadWeights weights[kInputPlaceCount][kQuadCount];
  bool is_one_primitive = true;
  for (int i = 0; i < quad_count_; ++i) {
    const PixelQuad& quad = quads_[i];
    const Primitive& primitive = *quad.primitive;
    is_one_primitive &= &primitive == quads_[0].primitive;
    const __m128 x =
        _mm_add_ps(_mm_set1_ps(static_cast<float>(quad.x - quad.weights->origin_x)), kRight);
    const __m128 y =
        _mm_add_ps(_mm_set1_ps(static_cast<float>(quad.y - quad.weights->origin_y)), kDown);
    const QuadWeights center = WeightsAt(*quad.weights, _mm_add_ps(x, _mm_set1_ps(offset.x)),
                                         _mm_add_ps(y, _mm_set1_ps(offset.y)));
    const auto in_perspective = [&](const QuadWeights& screen) {
      return primitive.has_perspective ? InPerspective(screen, primitive) : screen;
    };
    weights[kCenter][i] = center;
    if (inputs.has_perspective) weights[kDeepCenter][i] = in_perspective(center);
    if (has_centroids) {
      weights[kCentroid][i] = CentroidWeights(quad, x, y);
      weights[kDeepCentroid][i] = in_perspective(weights[kCentroid][i]);
    }
    SetSystemInputs(inputs.system, quad, center, offset, is_one_sample ? sample : kSamplesPerPixel,
                    4 * i, executor_);
  }

  for (const Link& link : inputs.links) {
    float* const values = executor_.lanes(link.place).floats();
    const uint16_t index = link.index;
    InputPlace place = PlaceOf(link.interpolation);
    if (place == kNowhere) {
      for (int i = 0; i < quad_count_; ++i) {
        _mm_store_ps(values + 4 * i, _mm_set1_ps(quads_[i].primitive->provoking[index]));
      }
      continue;
    }
    if (!has_centroids && place == kCentroid) place = kCenter;
    if (!has_centroids && place == kDeepCentroid) place = kDeepCenter;
    const auto varying_on = [&](const Primitive& primitive) {
      return Varying(primitive.vertices[0][index], primitive.vertices[1][index],
                     primitive.vertices[2][index]);
    };
    // As nearly always. What the last lanes get then does not matter.
    if (is_one_primitive) {
      const Varying varying = varying_on(*quads_[0].primitive);
      for (int i = 0; i < kQuadCount; ++i) {
        _mm_store_ps(values + 4 * i, varying.At(weights[place][i]));
      }
      continue;
    }
    for (int i = 0; i < quad_count_; ++i) {
      _mm_store_ps(values + 4 * i, varying_on(*quads_[i].primitive).At(weights[place][i]));
    }
  }
}

void PixelStage::Count(Coverage coverage) {
  if (draw_->sample_counter) passed_samples_ += static_cast<uint64_t>(std::popcount(coverage));
}

Coverage PixelStage::Test(const PixelQuad& quad, Coverage coverage, int first_lane) {
  const Primitive& primitive = *quad.primitive;
  const uint32_t samples = pipeline_->raster_samples;
  const D3D12_RASTERIZER_DESC& raster = pipeline_->raster;
  const auto plane = [&](int i) {
    return (primitive.z[1] - primitive.z[0]) * quad.weights->second[i] +
           (primitive.z[2] - primitive.z[0]) * quad.weights->third[i];
  };
  const float x_slope = plane(1);
  const float y_slope = plane(2);
  const float start = primitive.z[0] + plane(0) +
                      x_slope * static_cast<float>(quad.x - quad.weights->origin_x) +
                      y_slope * static_cast<float>(quad.y - quad.weights->origin_y);
  float bias = 0.0f;
  if (raster.DepthBias || raster.SlopeScaledDepthBias != 0.0f) {
    const float deepest = std::max({primitive.z[0], primitive.z[1], primitive.z[2]});
    const float unit = depth_stencil_.has_float_depth()
                           ? std::ldexp(1.0f, std::ilogb(std::max(deepest, 1e-30f)) - 23)
                           : 0x1p-24f;
    bias = static_cast<float>(raster.DepthBias) * unit +
           raster.SlopeScaledDepthBias * std::max(std::abs(x_slope), std::abs(y_slope));
    if (raster.DepthBiasClamp > 0) bias = std::min(bias, raster.DepthBiasClamp);
    if (raster.DepthBiasClamp < 0) bias = std::max(bias, raster.DepthBiasClamp);
  }
  Coverage passed = 0;
  for (Coverage left = coverage; left; left &= left - 1) {
    const int bit = std::countr_zero(left);
    const int pixel = bit / 4;
    const auto sample = static_cast<uint32_t>(bit % 4);
    const float sample_x = samples > 1 ? kSampleX[sample] / 16.0f : 0.0f;
    const float sample_y = samples > 1 ? kSampleY[sample] / 16.0f : 0.0f;
    float depth = start + x_slope * (static_cast<float>(pixel & 1) + sample_x) +
                  y_slope * (static_cast<float>(pixel >> 1) + sample_y) + bias;
    uint8_t reference = draw_->output->stencil_reference;
    if (first_lane >= 0) {
      const int lane = first_lane + pixel;
      if (pipeline_->depth_output) {
        depth = executor_.lanes(pipeline_->depth_output).floats()[lane];
      }
      if (pipeline_->stencil_output) {
        reference = static_cast<uint8_t>(executor_.lanes(pipeline_->stencil_output).words[lane]);
      }
    }
    if (depth_stencil_.Test(quad.x + (pixel & 1), quad.y + (pixel >> 1), sample, depth, reference,
                            primitive.is_front)) {
      passed |= static_cast<Coverage>(1 << bit);
    }
  }
  return passed;
}

Coverage PixelStage::Finish(const PixelQuad& quad, int first_lane, Coverage coverage) {
  if (pipeline_->coverage_output) {
    const uint32_t* masks = executor_.lanes(pipeline_->coverage_output).words + first_lane;
    for (int pixel = 0; pixel < 4; ++pixel) {
      const uint32_t dropped = (~masks[pixel] & 15) << (4 * pixel);
      coverage &= static_cast<Coverage>(~dropped);
    }
  }
  if (depth_stencil_.is_tested() && !pipeline_->tests_early) {
    coverage = Test(quad, coverage, first_lane);
  }
  Count(coverage);
  return coverage;
}

}  // namespace compat::d3d12
