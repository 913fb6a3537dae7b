/*
 * Finds where a level of a view lies in memory, and picks the texel functions for an instruction
 * set.
 */
#include "view.h"

#include "d3d12/resources/resource.h"
#include "texels.h"

namespace compat::d3d12 {

void FindLevel(const TextureView& view, uint32_t level, uint32_t slice, LevelTexels& texels) {
  const Resource& texture = *view.texture;
  // Counted from the view's first level: level 1 of a view that begins at 2 is the texture's level
  // 3.
  const uint32_t index = view.first_level + level;
  const Level& found = texture.readable_layout().level(index);
  // From bytes to texels: 256 bytes with blocks of 4 make 64.
  const uint32_t row_length = found.row_size / view.format->block_size;
  texels = {.texels = texture.ReadableTexels(index, view.first_slice + slice),
            .width = found.width,
            .height = found.height,
            .depth = found.depth,
            .row_length = row_length,
            .slice_length = row_length * found.row_count};
}

TexelFunctions TexelsOf(shader::InstructionSet instruction_set) {
  return FormFor(instruction_set, Sse41Texels, Avx2Texels, Avx512Texels)();
}

const TexelFunctions& BestTexels() {
  // Chosen once, by the first call, even when threads race.
  static const TexelFunctions functions = TexelsOf(shader::BestInstructionSet());
  return functions;
}

}  // namespace compat::d3d12
