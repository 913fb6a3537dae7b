/*
 * Checks tiling, texture layouts and the reading of fetch constants, by known values and by random
 * trials. The trials give a Space as many bytes as the code under test says are used, and then
 * take the bytes of every block from it. A block that overlaps another, is misaligned or ends
 * outside makes Take fail. The tiling trial also requires the last block to be taken, so a bound
 * that is too large fails as well. The layout trial goes through TakeLevel, which works out each
 * block's place again from the strides and offsets.
 */
#include <orvane/graphics/util/texture_util.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <random>

#include "testing/long_tests.h"

namespace orvane::graphics::texture_util {
namespace {

using enum xenos::TextureFormat;
using enum TextureDimension;
using Fetch = xenos::TextureFetchConstant;
using Level = GuestTextureLayout::Level;

// Bytes, of which each may be taken once, by the first of a block.
class Space {
 public:
  explicit Space(uint32_t size) : is_taken_(size) {}

  // Marking the first byte is enough, since blocks in one Space have the same size and begin at
  // multiples of it: two of them either coincide or lie apart. Testing the end first keeps the
  // lookup within the vector.
  bool Take(uint64_t offset, uint32_t size) {
    if (offset + size > is_taken_.size() || offset % size || is_taken_[offset]) return false;
    return is_taken_[offset] = true;
  }
  // Needs a space of at least one block.
  bool IsLastTaken(uint32_t size) const { return is_taken_[is_taken_.size() - size]; }

 private:
  std::vector<bool> is_taken_;
};

TEST(TilingTest, KnownOffsetsAndBounds) {
  // The tile is 1 * 2 + 0 = 2, and the count is 2 * 512 + 372 = 0x574. Spreading that gives
  // 0x2534, and bank 1 adds 0x40.
  EXPECT_EQ(GetTiledOffset2D(29, 43, 64, 2), 0x2574u);
  // Same place within a tile, but 32 columns and 64 rows earlier. With two tiles in a row that is
  // 1 + 2 * 2 = 5 tiles of 0x1000 bytes, so negative coordinates must round down, not towards
  // zero.
  EXPECT_EQ(GetTiledOffset2D(-3, -21, 64, 2), 0x2574u - 5 * 0x1000);
  EXPECT_EQ(GetTiledAddressUpperBound2D(0, 5, 32, 2) | GetTiledAddressUpperBound2D(5, 0, 32, 2),
            0u);
  EXPECT_EQ(GetTiledAddressUpperBound3D(5, 5, 0, 32, 32, 2), 0u);
  // The last byte is in tile 4 and slice 3: 0x2000 for the tile, 0x300 for the slice, 0x800 for
  // the half, 0xC0 for the bank and 0x3F within the rows make 0x2BFF.
  EXPECT_EQ(GetTiledAddressUpperBound3D(64, 32, 4, 96, 32, 0), 0x2C00u);
}

TEST(TilingTest, BlocksHavePlacesOfTheirOwnUpToTheBound) {
  // A fixed seed repeats the same cases in every run.
  std::mt19937 random(1);
  const auto up_to = [&](uint32_t most) { return static_cast<uint32_t>(1 + random() % most); };
  for (int round = 0; round < testing::Rounds(600, 20'000); ++round) {
    // Blocks take 1 to 16 bytes in turn.
    const uint32_t size_log2 = round % 5, pitch = up_to(170), height = up_to(100);
    // The used part must not exceed the pitch and height, or blocks past the edge would get the
    // places of those in other tiles.
    const uint32_t right = up_to(pitch), bottom = up_to(height), back = up_to(10);
    Space flat(GetTiledAddressUpperBound2D(right, bottom, pitch, size_log2));
    Space deep(GetTiledAddressUpperBound3D(right, bottom, back, pitch, height, size_log2));
    bool is_sound = true;
    for (int32_t y = 0; y < int32_t(bottom); ++y) {
      for (int32_t x = 0; x < int32_t(right); ++x) {
        is_sound &= flat.Take(GetTiledOffset2D(x, y, pitch, size_log2), 1 << size_log2);
        for (int32_t z = 0; z < int32_t(back); ++z) {
          is_sound &=
              deep.Take(GetTiledOffset3D(x, y, z, pitch, height, size_log2), 1 << size_log2);
        }
      }
    }
    // With the last block taken, the bound is exact and not merely large enough.
    is_sound &= flat.IsLastTaken(1 << size_log2) && deep.IsLastTaken(1 << size_log2);
    ASSERT_TRUE(is_sound) << right << " x " << bottom << " x " << back << " of " << pitch << " x "
                          << height << ", log2 " << size_log2;
  }
}

// Takes the bytes of every block of one level.
bool TakeLevel(Space& space, const GuestTextureDescription& texture,
               const GuestTextureLayout& layout, uint32_t level) {
  const xenos::FormatInfo& format = xenos::GetFormatInfo(texture.format);
  const uint32_t size = format.block_width * format.block_height * format.bits_per_pixel / 8;
  // From the tail on, levels share the tail's storage and differ only by their packed offset. The
  // logarithm is exact because the block sizes used here are powers of two.
  const uint32_t size_log2 = std::countr_zero(size), stored = std::min(level, layout.tail_level);
  const Level& storage = level ? layout.mip_levels[stored] : layout.base_level;
  const bool is_3d = texture.dimension == k3D;
  const uint32_t depth = is_3d ? texture.depth_or_array_size : 1;
  const PackedMipOffset at = texture.has_packed_levels
                                 ? GetPackedMipOffset(texture.width_texels, texture.height_texels,
                                                      depth, texture.format, level)
                                 : PackedMipOffset{};
  const auto blocks = [&](uint32_t texels, uint32_t unit) {
    return (std::max(texels >> level, 1u) + unit - 1) / unit;
  };
  const uint32_t columns = blocks(texture.width_texels, format.block_width);
  const uint32_t rows = blocks(texture.height_texels, format.block_height);
  const uint32_t slices = blocks(depth, 1), pitch = storage.row_stride_bytes / size;
  bool is_sound = true;
  // One index runs through columns, rows, slices and layers, in that order from fastest to
  // slowest, and is taken apart by division and remainder.
  for (uint32_t i = 0; i < columns * rows * slices * layout.layer_count; ++i) {
    const int32_t x = at.x_blocks + i % columns, y = at.y_blocks + i / columns % rows;
    const int32_t z = at.z + i / columns / rows % slices;
    const uint32_t offset =
        !texture.is_tiled ? ((z * storage.slice_stride_rows + y) * pitch + x) * size
        : is_3d           ? GetTiledOffset3D(x, y, z, pitch, storage.slice_stride_rows, size_log2)
                          : GetTiledOffset2D(x, y, pitch, size_log2);
    const uint32_t layer = i / columns / rows / slices * storage.layer_stride_bytes;
    // Space knows only the total, so the sizes given for one layer and one level are checked here.
    is_sound &= offset + size <= storage.layer_used_bytes &&
                layer + offset + size <= storage.level_used_bytes;
    // Offsets of mips count from the start of the mips, and the base has a space to itself that
    // begins at 0.
    is_sound &= space.Take((level ? layout.mip_level_offsets[stored] : 0) + layer + offset, size);
  }
  return is_sound;
}

TEST(TextureLayoutTest, AllBlocksLieApartInTheUsedBytes) {
  constexpr xenos::TextureFormat kFormats[] = {
      k_8, k_5_6_5, k_8_8_8_8, k_16_16_16_16, k_32_32_32_32_FLOAT, k_DXT1, k_DXT4_5};
  std::mt19937 random(1);
  const auto up_to = [&](uint32_t most) { return static_cast<uint32_t>(1 + random() % most); };
  for (int round = 0; round < testing::Rounds(1000, 30'000); ++round) {
    // Every fourth round is 1D, which is kept one row high, linear and without packed levels. As 4
    // and 7 have no common factor, 28 rounds bring each dimension together with each format.
    GuestTextureDescription texture{.dimension = TextureDimension(round % 4),
                                    .width_texels = up_to(up_to(200)),
                                    .height_texels = round % 4 ? up_to(up_to(200)) : 1,
                                    .depth_or_array_size = up_to(up_to(20)),
                                    .is_tiled = round % 4 && random() % 2,
                                    .format = kFormats[round % 7],
                                    .has_packed_levels = round % 4 && random() % 2,
                                    .max_level = up_to(10) - 1};
    // One to three units of 32 texels, the first of which is needed for the width itself.
    texture.base_pitch_texels_div_32 = (texture.width_texels - 1) / 32 + up_to(3);
    const GuestTextureLayout layout = GetGuestTextureLayout(texture);
    // All mips share one space, so levels that overlap each other are found too.
    Space base(layout.base_level.level_used_bytes), mips(layout.mips_used_bytes);
    for (uint32_t level = 0; level <= layout.last_level; ++level) {
      ASSERT_TRUE(TakeLevel(level ? mips : base, texture, layout, level))
          << "round " << round << ", level " << level << " of " << texture.width_texels << " x "
          << texture.height_texels << " x " << texture.depth_or_array_size;
    }
  }
}

TEST(TextureLayoutTest, KnownLayouts) {
  // Three mips are stored, with 32,768, 8192 and 4096 bytes. They begin at 0, 32,768 and 40,960,
  // so the last one ends at 45,056.
  const auto layout = GetGuestTextureLayout({k2D, 8, 256, 128, 1, true, k_8_8_8_8, true, true, 15});
  EXPECT_EQ(std::tuple(layout.last_level, layout.tail_level, layout.mips_used_bytes),
            std::tuple(8, 3, 45'056));
  EXPECT_EQ(layout.base_level, (Level{1024, 128, 131'072, 256, 128, 1, 131'072, 131'072}));
  EXPECT_EQ(layout.mip_levels[1], (Level{512, 64, 32'768, 128, 64, 1, 32'768, 32'768}));
  EXPECT_EQ(layout.mip_levels[3], (Level{128, 32, 4096, 32, 32, 1, 4096, 4096}));
  EXPECT_EQ(layout.mip_level_offsets, (decltype(layout.mip_level_offsets){0, 0, 32'768, 40'960}));

  // The whole texture fits the tail, so its mips are in mip_levels[0] even without a base. Level 0
  // keeps its place there, from 16 to 32 across, which is why 32 blocks are used.
  const auto small = GetGuestTextureLayout({k2D, 1, 16, 16, 1, false, k_8_8_8_8, true, false, 4});
  EXPECT_EQ(small.base_level, Level{});
  EXPECT_EQ(small.mip_levels[0], (Level{256, 32, 8192, 32, 16, 1, 3968, 3968}));
  EXPECT_EQ(small.mip_levels[1], Level{});

  // Level 1 is 16 x 65 x 8. Its block at 15, 64, 7 has the offset 105,708 and 4 bytes, so the used
  // part can't end before 105,712.
  const auto deep = GetGuestTextureLayout({k3D, 1, 32, 130, 16, true, k_8_8_8_8, false, true, 1});
  EXPECT_GE(deep.mip_levels[1].layer_used_bytes, 105'712u);
  EXPECT_EQ(GetGuestTextureLayout({k2D, 1, 16, 16, 0}), GuestTextureLayout{});
  // The width alone would allow level 24 and the description 15; the limit of the layout's arrays
  // comes first.
  EXPECT_EQ(GetGuestTextureLayout({.dimension = k1D, .width_texels = 1 << 24, .max_level = 15})
                .last_level,
            13u);
}

TEST(TextureLayoutTest, PlacesInTheTail) {
  const struct {
    uint32_t width, height, depth, level;
    PackedMipOffset expected;
  } cases[] = {
      {256, 128, 1, 2, {}},
      {256, 128, 1, 3, {true, 0, 16, 0}},
      {128, 128, 1, 5, {true, 4, 0, 0}},
      {256, 128, 1, 6, {true, 16, 0, 0}},
      {16, 16, 1, 4, {true, 0, 4, 0}},
      {16, 16, 32, 5, {true, 0, 2, 4}},
      {16, 16, 256, 5, {true, 0, 2, 12}},
  };
  for (const auto& [width, height, depth, level, expected] : cases) {
    EXPECT_EQ(GetPackedMipOffset(width, height, depth, k_8, level), expected) << width << level;
  }
  // Level 1 begins 8 texels across, which is 2 blocks.
  EXPECT_EQ(GetPackedMipOffset(16, 16, 1, k_DXT1, 1), (PackedMipOffset{true, 2, 0, 0}));
}

TEST(TextureFetchTest, Subresources) {
  constexpr uint32_t kBase = 5 << 12, kMips = 9 << 12, kStacked = 1 << 10;
  // 64 x 16 with 3 layers: the fields hold one less than each size.
  constexpr uint32_t kFlat = 63 | 15 << 13 | 2 << 26, k2d = 1 << 9, k3d = 2 << 9, kCube = 3 << 9;
  const auto levels = [](uint32_t min, uint32_t max) { return min << 2 | max << 6; };
  // Expected are the three sizes less one, base page, mip page, first and last level. Without a
  // mip page the levels asked for are dropped. Without a base page the first becomes 1, and when
  // it is above 0 the base page is cleared. In the last case the depth of 32 allows level 5,
  // though the other sizes are 2 and 3.
  const std::pair<Fetch::Words, Subresources> cases[] = {
      {{0, kBase, 0xFF123456, 0, levels(2, 5), 0}, {0x123456, 0, 0, 5, 0, 0, 0}},
      {{0, kBase, kFlat, 0, levels(0, 15), k2d | kMips}, {63, 15, 0, 5, 9, 0, 6}},
      {{0, kBase | kStacked, kFlat, 0, levels(0, 0), k2d | kMips}, {63, 15, 2, 5, 0, 0, 0}},
      {{0, 0, kFlat, 0, levels(0, 3), kCube | kMips}, {63, 15, 5, 0, 9, 1, 3}},
      {{0, kBase, kFlat, 0, levels(9, 2), k2d | kMips}, {63, 15, 0, 0, 9, 6, 6}},
      {{0, kBase, 1 | 2 << 11 | 31 << 22, 0, levels(0, 9), k3d | kMips}, {1, 2, 31, 5, 9, 0, 5}},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(GetSubresourcesFromFetchConstant(Fetch::FromWords(test.first)), test.second)
        << &test - cases;
  }
}

TEST(TextureFetchTest, SignsAndClampModes) {
  // Selectors in octal, w first.
  for (const auto& [signs, swizzle, expected] : {std::array<uint32_t, 3>{0xE4, 00123, 0x1B},
                                                 {0x55, 04545, 0x55},
                                                 {0x15, 04545, 0},
                                                 {0x05, 05410, 0x55},
                                                 {0x0D, 05410, 0x0D}}) {
    EXPECT_EQ(SwizzleSigns(Fetch::FromWords({signs << 2, 0, 0, swizzle << 1})), expected) << signs;
  }
  using Mode = xenos::ClampMode;
  // The constant asks for modes 1, 4 and 7. Axes that a dimension lacks, and all those of a cube,
  // are expected to stay at the default of 2.
  const std::array<uint32_t, 3> kExpected[] = {{1, 2, 2}, {1, 4, 2}, {1, 4, 7}, {2, 2, 2}};
  for (uint32_t dimension = 0; dimension < 4; ++dimension) {
    const auto [x, y, z] = kExpected[dimension];
    EXPECT_EQ(GetFetchClampModes(Fetch::FromWords({0741 << 10, 0, 0, 0, 0, dimension << 9})),
              (ClampModes{Mode{x}, Mode{y}, Mode{z}}));
  }
}

}  // namespace
}  // namespace orvane::graphics::texture_util
