/*
 * Computes the size and place of every mip level, for textures as they are stored and for blocks
 * once unpacked. Both kinds go through AddLevels and differ only in the bytes and rows that a
 * block takes up, so the same level and slice numbers serve for both. Rows, levels and slices
 * follow each other without padding.
 */
#include "texture_layout.h"

#include <algorithm>
#include <bit>

namespace compat::d3d12 {
namespace {

bool Is3d(const D3D12_RESOURCE_DESC& description) {
  return description.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE3D;
}

}  // namespace

uint32_t FullLevelCount(const D3D12_RESOURCE_DESC& description) {
  const uint32_t depth = Is3d(description) ? description.DepthOrArraySize : 1;
  const auto width = static_cast<uint32_t>(description.Width);
  // Halving a side down to 1 takes as many levels as it has binary digits: 256 and 300 both give
  // 9. The longest side decides.
  return static_cast<uint32_t>(std::bit_width(std::max({width, description.Height, depth})));
}

TextureLayout::TextureLayout(const D3D12_RESOURCE_DESC& description, const Format& format) {
  // The samples of a texel lie side by side, so they widen the row: 4 samples of 4 bytes take 16.
  AddLevels(description, format, format.block_size * std::max(description.SampleDesc.Count, 1u), 1);
}

TextureLayout TextureLayout::OfUnpacked(const D3D12_RESOURCE_DESC& description,
                                        const Format& format) {
  TextureLayout layout;
  // Not tested for null, so each format in blocks must name an unpacked format that the table
  // holds.
  const uint32_t texel_size = FindFormat(format.unpacked)->block_size;
  layout.AddLevels(description, format, texel_size * format.block_width, format.block_height);
  return layout;
}

// Appends to levels_ and adds to slice_size_, so it may run only once for a layout.
void TextureLayout::AddLevels(const D3D12_RESOURCE_DESC& description, const Format& format,
                              uint32_t bytes_per_block_row, uint32_t rows_per_block) {
  slice_count_ = Is3d(description) ? 1 : description.DepthOrArraySize;
  const uint32_t level_count =
      description.MipLevels ? description.MipLevels : FullLevelCount(description);
  for (uint32_t i = 0; i < level_count; ++i) {
    Level level;
    level.width = std::max(static_cast<uint32_t>(description.Width) >> i, 1u);
    level.height = std::max(description.Height >> i, 1u);
    level.depth = Is3d(description) ? std::max(description.DepthOrArraySize >> i, 1) : 1;
    // Rounds up, as a level smaller than a block still takes a whole one: 2 texels in blocks of 4
    // make (2 + 3) / 4 = 1 column.
    const uint32_t columns = (level.width + format.block_width - 1) / format.block_width;
    const uint32_t rows = (level.height + format.block_height - 1) / format.block_height;
    level.row_size = columns * bytes_per_block_row;
    level.row_count = rows * rows_per_block;
    level.slice_pitch = uint64_t{level.row_size} * level.row_count;
    // The sum of the levels so far is where this one starts; after the last, it is the size of a
    // whole slice.
    level.offset = slice_size_;
    slice_size_ += level.size();
    levels_.push_back(level);
  }
}

}  // namespace compat::d3d12
