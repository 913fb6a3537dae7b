// What pixel shaders are given, for all pixels of a few quads at once. See pixel_functions.h.
#pragma once

#include <cstddef>
#include <cstdint>

#include "d3d12/pipeline/linkage.h"
#include "rasterizer.h"

namespace compat::d3d12 {

// This many quads fill the lanes of the executor.
inline constexpr int kQuadCount = shader::kLaneCount / 4;

// Quads of one primitive that follow each other.
struct QuadRun {
  const Primitive* primitive;
  Weights weights;
  int end;  // The number of the quad after its last.
};

struct InterpolationRequest {
  const Quad* quads;  // kQuadCount of them, whatever the runs use.
  const QuadRun* runs;
  int run_count;
  // The sample that the shader runs for, or kSamplesPerPixel for whole pixels.
  uint32_t sample;
  uint32_t sample_count;
  uint32_t sample_mask;  // a bit for each that may be drawn; the quads have the others, too

  const PixelSystemInputs* system;
  const Link* links;
  size_t link_count;
  bool has_perspective;
  bool has_centroids;

  shader::Lanes* lanes;  // By place. Those beyond the quads get anything.
};

}  // namespace compat::d3d12
