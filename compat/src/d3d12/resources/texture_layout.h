// Where the levels and slices of a texture lie in its memory: slice by slice, each with all of its
// levels, each of them row by row.
#pragma once

#include <d3d12.h>

#include <cstdint>
#include <vector>

#include "formats.h"

namespace compat::d3d12 {

// One mip level of one array slice.
struct Level {
  uint32_t width = 0;  // In texels.
  uint32_t height = 0;
  uint32_t depth = 0;
  uint32_t row_size = 0;   // In bytes, of one row of blocks.
  uint32_t row_count = 0;  // Of blocks.
  uint64_t slice_pitch = 0;
  uint64_t offset = 0;  // From the start of the array slice.

  uint64_t size() const { return slice_pitch * depth; }
};

class TextureLayout {
 public:
  TextureLayout() = default;
  TextureLayout(const D3D12_RESOURCE_DESC& description, const Format& format);
  // For the texels of blocks once they are unpacked. Blocks are unpacked whole, so rows and columns
  // go on to the next block's border.
  static TextureLayout OfUnpacked(const D3D12_RESOURCE_DESC& description, const Format& format);

  uint32_t level_count() const { return static_cast<uint32_t>(levels_.size()); }
  uint32_t slice_count() const { return slice_count_; }
  uint32_t subresource_count() const { return level_count() * slice_count_; }
  const Level& level(uint32_t index) const { return levels_[index]; }
  uint64_t OffsetOf(uint32_t level, uint32_t slice) const {
    return slice * slice_size_ + levels_[level].offset;
  }
  uint64_t size() const { return slice_size_ * slice_count_; }

 private:
  void AddLevels(const D3D12_RESOURCE_DESC& description, const Format& format,
                 uint32_t bytes_per_block_row, uint32_t rows_per_block);

  std::vector<Level> levels_;
  uint32_t slice_count_ = 0;
  uint64_t slice_size_ = 0;
};

// How many levels it takes down to a single texel.
uint32_t FullLevelCount(const D3D12_RESOURCE_DESC& description);

}  // namespace compat::d3d12
