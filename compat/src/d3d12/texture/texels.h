// Reading and writing texels for all lanes of a shader at once. The *_kernel.h here are
// compiled once for each instruction set, by texels_sse41.cpp and so on, with the same results bit
// for bit.
//
// Coordinates between texels are rounded to 1/256 of one, as is the way between two levels: a
// texture drawn at its own size comes out exactly.
#pragma once

#include <cstdint>

#include "d3d12/shader/instruction_set.h"
#include "d3d12/shader/resources.h"
#include "view.h"

namespace compat::d3d12 {

// Texels as they are in memory, word by word. Shorter ones are in the first.
using PackedTexels = shader::LaneValues;

// Lanes that are not asked for may get anything. Views are of a texture.
struct TexelFunctions {
  using Access = shader::TextureAccess;
  using Sample = void (*)(const TextureView& view, const shader::Sampler& sampler,
                          const Access& access);
  // Both have four places.
  using Convert = void (*)(DXGI_FORMAT format, const shader::Lanes* from, shader::LaneMask lanes,
                           shader::Lanes* to);

  // As in shader::Texture. Outside of the view loads give 0 and stores are dropped.
  Sample sample_level;
  Sample sample_gradient;
  Sample query_level;
  void (*load)(const TextureView& view, const Access& access);
  void (*store)(const TextureView& view, const Access& access);

  Convert pack;
  Convert unpack;
  decltype(shader::BufferView::load) (*find_buffer_load)(DXGI_FORMAT format);
};

TexelFunctions Sse41Texels();
TexelFunctions Avx2Texels();
TexelFunctions Avx512Texels();
TexelFunctions TexelsOf(shader::InstructionSet instruction_set);
// The best ones for this processor.
const TexelFunctions& BestTexels();

}  // namespace compat::d3d12
