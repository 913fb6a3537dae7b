// Sampling for sixteen lanes at once. sampling_kernel.h is compiled twice, by sampling_sse41.cpp and
// sampling_avx2.cpp, with the same results bit for bit.
//
// Coordinates between texels are rounded to 1/256 of one, as is the way between two levels: a
// texture drawn at its own size comes out exactly.
#pragma once

#include <cstdint>

#include "view.h"

namespace compat::d3d12 {

struct SamplingRequest {
  const TextureView* view;
  const shader::Sampler* sampler;
  uint32_t lanes;
  // Sixteen floats each.
  const float* coordinates[3];
  const float* level;  // Or null, to find it from the gradients.
  const float* x_gradients[3];
  const float* y_gradients[3];
  float* texels[4];
};

struct SamplingFunctions {
  void (*sample)(const SamplingRequest& request);
  // The level that sampling would choose: x within the limits of view and sampler, y without.
  void (*query_level)(const SamplingRequest& request);
};

SamplingFunctions Sse41Sampling();
SamplingFunctions Avx2Sampling();
const SamplingFunctions& BestSampling();

}  // namespace compat::d3d12
