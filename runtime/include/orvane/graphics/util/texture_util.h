// How the console's GPU lays textures out in memory: the levels that a fetch constant selects,
// where each of them and the packed tail of the smallest ones lie, and the order of blocks in tiled
// textures. Pure functions, for any thread.
//
// A block is a texel, or the group of texels that a compressed format stores together. Sizes are
// computed in 32 bits, and wrap for textures that no memory could hold.
#pragma once

#include <orvane/graphics/registers/fetch_constants.h>

#include <array>
#include <cstdint>

namespace orvane::graphics::texture_util {

// What a fetch constant says.

struct Subresources {
  bool operator==(const Subresources&) const = default;

  uint32_t width_minus_1;
  uint32_t height_minus_1;
  uint32_t depth_or_faces_minus_1;  // Layers, if stacked.
  uint32_t base_page;               // Of 4 KiB. 0 when the base level is not used.
  uint32_t mip_page;                // 0 when no other level is.
  uint32_t min_level;
  uint32_t max_level;
};
Subresources GetSubresourcesFromFetchConstant(const xenos::TextureFetchConstant& fetch);

// Two bits of xenos::TextureSign for each component of the swizzled result, x lowest. Constant
// components count as signed when all others are, so that one view of the texture is enough.
uint8_t SwizzleSigns(const xenos::TextureFetchConstant& fetch);

// Axes that the dimension does not have, and those of cubes, clamp to the edge.
struct ClampModes {
  bool operator==(const ClampModes&) const = default;

  xenos::ClampMode x = xenos::ClampMode::kClampToEdge;
  xenos::ClampMode y = xenos::ClampMode::kClampToEdge;
  xenos::ClampMode z = xenos::ClampMode::kClampToEdge;
};
ClampModes GetFetchClampModes(const xenos::TextureFetchConstant& fetch);

// Levels.

struct GuestTextureDescription {
  TextureDimension dimension = TextureDimension::k2D;
  uint32_t base_pitch_texels_div_32 = 0;
  uint32_t width_texels = 0;
  uint32_t height_texels = 0;
  uint32_t depth_or_array_size = 1;
  bool is_tiled = false;
  xenos::TextureFormat format = xenos::TextureFormat::k_8_8_8_8;
  bool has_packed_levels = false;
  bool has_base = true;
  uint32_t max_level = 0;
};

struct GuestTextureLayout {
  static constexpr uint32_t kMaxLevels = 14;
  static constexpr uint32_t kNoTail = 0xFFFFFFFF;

  struct Level {
    bool operator==(const Level&) const = default;

    uint32_t row_stride_bytes;
    uint32_t slice_stride_rows;   // From one z to the next.
    uint32_t layer_stride_bytes;  // From one layer of an array or face to the next.
    // What holds data. For the tail, that of all the levels in it.
    uint32_t used_width_blocks;
    uint32_t used_height_blocks;
    uint32_t used_depth;
    uint32_t layer_used_bytes;
    uint32_t level_used_bytes;
  };

  bool operator==(const GuestTextureLayout&) const = default;

  Level base_level;
  // By level, up to that of the tail. Entry 0 is only used by a tail that begins at level 0: the
  // mips then have a whole tail of their own.
  std::array<Level, kMaxLevels> mip_levels;
  std::array<uint32_t, kMaxLevels> mip_level_offsets;  // From the mips' address.
  uint32_t mips_used_bytes;
  uint32_t last_level;
  uint32_t tail_level;  // The first level that is packed.
  uint32_t layer_count;
};
// All zero for a texture without texels.
GuestTextureLayout GetGuestTextureLayout(const GuestTextureDescription& texture);

// Where a level lies in the tail, if the texture packs its levels. All zero for one that is too
// large.
struct PackedMipOffset {
  bool operator==(const PackedMipOffset&) const = default;

  bool is_packed;
  uint32_t x_blocks;
  uint32_t y_blocks;
  uint32_t z;
};
PackedMipOffset GetPackedMipOffset(uint32_t width, uint32_t height, uint32_t depth,
                                   xenos::TextureFormat format, uint32_t level);

// Tiling. Coordinates, pitch and height count blocks, results bytes.

uint32_t GetTiledOffset2D(int32_t x, int32_t y, uint32_t pitch, uint32_t bytes_per_block_log2);
uint32_t GetTiledOffset3D(int32_t x, int32_t y, int32_t z, uint32_t pitch, uint32_t height,
                          uint32_t bytes_per_block_log2);

// Where the last of the blocks from the origin up to these exclusive limits ends.
uint32_t GetTiledAddressUpperBound2D(uint32_t right, uint32_t bottom, uint32_t pitch,
                                     uint32_t bytes_per_block_log2);
uint32_t GetTiledAddressUpperBound3D(uint32_t right, uint32_t bottom, uint32_t back, uint32_t pitch,
                                     uint32_t height, uint32_t bytes_per_block_log2);

}  // namespace orvane::graphics::texture_util
