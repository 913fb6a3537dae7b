#include "pixel_stage.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace compat::d3d12 {
namespace {

using shader::LaneMask;
using shader::Lanes;
using shader::Place;

// The pixels of which any of these samples is covered.
LaneMask PixelsOf(Coverage coverage) {
  coverage |= coverage >> 1;
  coverage |= coverage >> 2;
  return (coverage & 1) | (coverage >> 3 & 2) | (coverage >> 6 & 4) | (coverage >> 9 & 8);
}

Interpolation BestInterpolation() {
  return shader::BestInstructionSet() == shader::InstructionSet::kSse41 ? InterpolateWithSse41
                                                                        : InterpolateWithAvx2;
}

}  // namespace

PixelStage::PixelStage() : interpolate_(BestInterpolation()) {}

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
  // Quads that wait keep their weights. Moving on only for them, the ring never overtakes one.
  if (quad_count_ && quads_[quad_count_ - 1].weights == &weights_[current_weights_]) {
    current_weights_ = (current_weights_ + 1) % std::size(weights_);
  }
  weights_[current_weights_] = FindWeights(primitive, tile_x, tile_y);
  Rasterize(primitive, tile_x, tile_y, pipeline_->raster_samples, *this);
}

void PixelStage::AddQuad(int x, int y, Coverage coverage) {
  if (pipeline_->sample_mask != ~0u) {
    coverage &= static_cast<Coverage>((pipeline_->sample_mask & 15) * 0x1111);
    if (!coverage) return;
  }
  const Weights* const weights = &weights_[current_weights_];
  if (depth_stencil_.is_tested() && pipeline_->tests_early) {
    coverage = Test({primitive_, weights, x, y, coverage}, coverage, -1);
    if (!coverage) return;
  }
  if (!pipeline_->pixel) {
    Count(coverage);
    return;
  }
  if (pipeline_->writes_memory) {
    // What the earlier primitive does to a pixel has to be seen by the later one.
    for (int i = 0; i < quad_count_; ++i) {
      const PixelQuad& other = quads_[i];
      if (other.x == x && other.y == y && PixelsOf(other.coverage) & PixelsOf(coverage)) {
        Shade();
        break;
      }
    }
  }
  // Field by field: a copy of the whole would have to wait for its parts.
  PixelQuad& quad = quads_[quad_count_++];
  quad.primitive = primitive_;
  quad.weights = weights;
  quad.x = x;
  quad.y = y;
  quad.coverage = coverage;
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
  // Shaders that write a framebuffer of their own leave nothing to do.
  const bool is_tested_late = depth_stencil_.is_tested() && !pipeline_->tests_early;
  if (!has_color_ && !is_tested_late && !draw_->sample_counter) return;
  ColorTarget::Quad drawn[kQuadCount];
  for (int i = 0; i < quad_count_; ++i) {
    const PixelQuad& quad = quads_[i];
    Coverage coverage = quad.coverage & samples;
    for (int pixel = 0; pixel < 4 && discarded; ++pixel) {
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
  const bool has_samples = pipeline_->raster_samples > 1;
  if (!has_samples) sample = kSamplesPerPixel;
  interpolate_({.quads = quads_,
                .quad_count = quad_count_,
                .sample = sample,
                .sample_count = pipeline_->raster_samples,
                .system = &inputs.system,
                .links = inputs.links.data(),
                .link_count = inputs.links.size(),
                .has_perspective = inputs.has_perspective,
                .has_centroids = inputs.has_centroids && has_samples && sample == kSamplesPerPixel,
                .lanes = &executor_.lanes(0)});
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
    const float sample_x = kSampleX[samples / 2][sample] / 16.0f;
    const float sample_y = kSampleY[samples / 2][sample] / 16.0f;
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
