// What pixel shaders are given, for all pixels of a few quads at once. interpolation_kernel.h is
// compiled once for each instruction set, by interpolation_sse41.cpp and so on, with the same
// results bit for bit.
#pragma once

#include <cstddef>
#include <cstdint>

#include "d3d12/pipeline/linkage.h"
#include "rasterizer.h"

namespace compat::d3d12 {

inline constexpr uint32_t kSamplesPerPixel = 4;  // That a coverage has room for.

// Two by two pixels that a primitive covers at least in part.
struct PixelQuad {
  const Primitive* primitive;
  const Weights* weights;
  int x;
  int y;
  Coverage coverage;
};

// Four quads fill the lanes of the executor.
inline constexpr int kQuadCount = shader::kLaneCount / 4;

struct InterpolationRequest {
  const PixelQuad* quads;
  int quad_count;  // At least one.
  // The sample that the shader runs for, or kSamplesPerPixel for whole pixels.
  uint32_t sample;
  uint32_t sample_count;

  const PixelSystemInputs* system;
  const Link* links;
  size_t link_count;
  bool has_perspective;
  bool has_centroids;

  shader::Lanes* lanes;  // By place. Those beyond the quads get anything.
};

using Interpolation = void (*)(const InterpolationRequest& request);

void InterpolateWithSse41(const InterpolationRequest& request);
void InterpolateWithAvx2(const InterpolationRequest& request);

}  // namespace compat::d3d12
