// Tiles are 32 x 32 blocks, or 32 x 16 x 4, and lie in rows. A block's place is first counted in
// one run through the tiles. The bits of that count are then spread out, and those left open choose
// the memory's bank, so that neighbouring blocks can be read at the same time.
#include <orvane/graphics/util/texture_util.h>
#include <orvane/platform/bits.h>

#include <algorithm>

namespace orvane::graphics::texture_util {
namespace {

uint32_t TilesPerRow(uint32_t pitch) {
  return (pitch + 31) >> 5;
}

// Of 16 blocks' height, always an even number.
uint32_t TileRowsPerSlice(uint32_t height) {
  return ((height + 31) >> 4) & ~1u;
}

// Two rows take turns, 16 bytes each.
uint32_t InterleaveRows(uint32_t bytes_in_row, uint32_t y) {
  return ((bytes_in_row & ~15u) << 1) + (bytes_in_row & 15) + ((y & 1) << 4);
}

// Leaves bits 6, 7 and 11 open.
uint32_t Spread(uint32_t count) {
  return ((count & ~0x1FFu) << 3) + ((count & 0x1C0) << 2) + (count & 0x3F);
}

uint32_t TileOf(int32_t coordinate, int size_log2) {
  return static_cast<uint32_t>(coordinate >> size_log2);
}

// The end of the last group of tiles that the blocks touch.
uint32_t GetEndOfTiles3D(uint32_t right, uint32_t bottom, uint32_t back, uint32_t pitch,
                         uint32_t height, uint32_t bytes_per_block_log2) {
  const uint32_t slab = TileOf(static_cast<int32_t>(back - 1), 2);
  const uint32_t row = TileRowsPerSlice(height) * slab + ((bottom - 1) >> 5) * 2;
  const uint32_t tile = row * TilesPerRow(pitch) + TileOf(static_cast<int32_t>(right - 1), 5);
  const uint32_t count = tile << (bytes_per_block_log2 + 6);
  const uint32_t start = (count & ~0x7Fu) << 5 | (count & 0x40) << 4 | (slab & 1 ? 0x880 : 0);
  const uint32_t tiles = TilesPerRow(pitch);
  if (bytes_per_block_log2 == 0) return start + (tiles >> 1 << 12) + ((tiles & 1) << 10) + 0xC00;
  return start + ((tiles + 1) << (11 + bytes_per_block_log2));
}

// The block that lies last is in one of the last two tiles of each axis. Offsets grow with x within
// eight blocks and with z within four, so only the last of those are looked at.
uint32_t GetEndOfBlocks3D(uint32_t right, uint32_t bottom, uint32_t back, uint32_t pitch,
                          uint32_t height, uint32_t bytes_per_block_log2) {
  const auto last_of = [](uint32_t limit) { return static_cast<int32_t>(limit - 1); };
  const auto tile_before = [](int32_t last, int32_t size) {
    return last < size ? 0 : (last / size - 1) * size;
  };
  const int32_t last_x = last_of(right), last_y = last_of(bottom), last_z = last_of(back);
  uint32_t last_offset = 0;
  for (int32_t z = last_z; z >= tile_before(last_z, 4); z = (z & ~3) - 1) {
    for (int32_t y = last_y; y >= tile_before(last_y, 16); --y) {
      for (int32_t x = last_x; x >= tile_before(last_x, 32); x = (x & ~7) - 1) {
        last_offset =
            std::max(last_offset, GetTiledOffset3D(x, y, z, pitch, height, bytes_per_block_log2));
      }
    }
  }
  return last_offset + (1u << bytes_per_block_log2);
}

}  // namespace

uint32_t GetTiledOffset2D(int32_t x, int32_t y, uint32_t pitch, uint32_t bytes_per_block_log2) {
  const auto column = static_cast<uint32_t>(x), row = static_cast<uint32_t>(y);
  const uint32_t tile = TileOf(y, 5) * TilesPerRow(pitch) + TileOf(x, 5);
  const uint32_t in_tile = (((row & 14) << 2) + (column & 7)) << bytes_per_block_log2;
  const uint32_t count = (tile << (bytes_per_block_log2 + 7)) + InterleaveRows(in_tile, row);
  const uint32_t bank = ((column >> 3) + (row >> 2 & 2)) & 3;
  return Spread(count) + ((row & 16) << 7) + (bank << 6);
}

uint32_t GetTiledOffset3D(int32_t x, int32_t y, int32_t z, uint32_t pitch, uint32_t height,
                          uint32_t bytes_per_block_log2) {
  const auto column = static_cast<uint32_t>(x), row = static_cast<uint32_t>(y);
  const uint32_t slice_size_log2 = bytes_per_block_log2 + 6;
  const uint32_t tile_row = TileRowsPerSlice(height) * TileOf(z, 2) + (row >> 4);
  const uint32_t tile = tile_row * TilesPerRow(pitch) + TileOf(x, 5);
  const uint32_t in_slice = (((row & 6) << 2) + (column & 7)) << bytes_per_block_log2;
  const uint32_t count = ((tile << slice_size_log2 & 0x0FFFFFFF) << 2) +
                         ((static_cast<uint32_t>(z) & 3) << slice_size_log2) +
                         InterleaveRows(in_slice, row);
  const uint32_t half = ((row >> 3) + TileOf(z, 2)) & 1;
  const uint32_t bank = ((column >> 3) + (half << 1)) & 3;
  return Spread(count) + (half << 11) + (bank << 6);
}

uint32_t GetTiledAddressUpperBound2D(uint32_t right, uint32_t bottom, uint32_t pitch,
                                     uint32_t bytes_per_block_log2) {
  if (right == 0 || bottom == 0) return 0;
  const uint32_t tile = TileOf(static_cast<int32_t>(bottom - 1), 5) * TilesPerRow(pitch) +
                        TileOf(static_cast<int32_t>(right - 1), 5);
  // Tiles of less than 4 KiB are woven into each other, and reach further than their size.
  constexpr uint32_t kSmallTileReach[] = {0xA00, 0xC00};
  const uint32_t reach = bytes_per_block_log2 < std::size(kSmallTileReach)
                             ? kSmallTileReach[bytes_per_block_log2]
                             : 0x400u << bytes_per_block_log2;
  return Spread(tile << (bytes_per_block_log2 + 7)) + reach;
}

uint32_t GetTiledAddressUpperBound3D(uint32_t right, uint32_t bottom, uint32_t back, uint32_t pitch,
                                     uint32_t height, uint32_t bytes_per_block_log2) {
  if (right == 0 || bottom == 0 || back == 0) return 0;
  // Tiles of single bytes are woven into the next ones, which the first does not always see.
  return std::max(GetEndOfTiles3D(right, bottom, back, pitch, height, bytes_per_block_log2),
                  GetEndOfBlocks3D(right, bottom, back, pitch, height, bytes_per_block_log2));
}

}  // namespace orvane::graphics::texture_util
