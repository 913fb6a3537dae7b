// Reading and writing texels for sixteen lanes at once. texel_kernel.h and sampling_kernel.h are
// compiled once for each instruction set, by texels_sse41.cpp and so on, with the same results bit
// for bit.
//
// Coordinates between texels are rounded to 1/256 of one, as is the way between two levels: a
// texture drawn at its own size comes out exactly.
#pragma once

#include <cstdint>
#include <cstring>

#include "d3d12/shader/instruction_set.h"
#include "view.h"

namespace compat::d3d12 {

inline constexpr int kTexelLanes = 16;

// Everything stands lane by lane.
struct TexelRequest {
  const TextureView* view;
  uint32_t lanes;
  // Floats for sampling, integers for loading.
  const float* coordinates[3];
  float* texels[4];

  // Of samples.
  const shader::Sampler* sampler;
  const float* level;  // Or null, to find it from the gradients.
  const float* x_gradients[3];
  const float* y_gradients[3];

  // Of loads; of the view's levels.
  const uint32_t* level_numbers;
};

// Texels as they stand in memory, of up to four words. Shorter ones stand in the first word.
struct alignas(64) PackedTexels {
  uint32_t words[4][kTexelLanes];
};

inline void StoreTexel(const PackedTexels& packed, int lane, size_t size, uint8_t* texel) {
  // Most have one word.
  if (size == sizeof(uint32_t)) {
    std::memcpy(texel, &packed.words[0][lane], sizeof(uint32_t));
    return;
  }
  const uint32_t words[4] = {packed.words[0][lane], packed.words[1][lane], packed.words[2][lane],
                             packed.words[3][lane]};
  std::memcpy(texel, words, size);
}

struct TexelFunctions {
  void (*sample)(const TexelRequest& request);
  // The level that sampling would choose: x within the limits of view and sampler, y without.
  void (*query_level)(const TexelRequest& request);
  // Single texels, 0 outside of the view. Not for integers, nor for several samples.
  void (*load)(const TexelRequest& request);
  void (*pack)(DXGI_FORMAT format, const float* const* components, PackedTexels& packed);
};

TexelFunctions Sse41Texels();
TexelFunctions Avx2Texels();
TexelFunctions TexelsOf(shader::InstructionSet instruction_set);
// The best ones for this processor.
const TexelFunctions& BestTexels();

}  // namespace compat::d3d12
