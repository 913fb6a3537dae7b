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

// Each is 16 blocks high; always an even number.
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

// Setting a bit of a coordinate moves its block further on. So the last block is at a number below
// the limit to which no bit can be added: below 0b1101, that is 0b1100, 0b1011 or 0b0111. Only the
// bits that are added up to choose the bank may do the opposite, and are tried both ways.
template <typename Visit>
void ForEachLatePlace(uint32_t limit, uint32_t bank_bit, Visit visit) {
  for (; limit; limit &= limit - 1) {
    const uint32_t last = limit - 1;
    visit(static_cast<int32_t>(last));
    if (last & bank_bit) visit(static_cast<int32_t>(last & ~bank_bit));
  }
}

// Where the last of these blocks ends, with the offsets that the function gives.
template <typename Offset>
uint32_t GetEndOfBlocks(uint32_t right, uint32_t bottom, uint32_t back,
                        uint32_t bytes_per_block_log2, Offset offset) {
  constexpr uint32_t kColumnBankBit = 16, kRowBankBit = 8, kSliceBankBit = 4;
  if (right == 0 || bottom == 0 || back == 0) return 0;
  uint32_t last_offset = 0;
  ForEachLatePlace(back, kSliceBankBit, [&](int32_t z) {
    ForEachLatePlace(bottom, kRowBankBit, [&](int32_t y) {
      ForEachLatePlace(right, kColumnBankBit,
                       [&](int32_t x) { last_offset = std::max(last_offset, offset(x, y, z)); });
    });
  });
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
  return GetEndOfBlocks(right, bottom, 1, bytes_per_block_log2, [&](int32_t x, int32_t y, int32_t) {
    return GetTiledOffset2D(x, y, pitch, bytes_per_block_log2);
  });
}

uint32_t GetTiledAddressUpperBound3D(uint32_t right, uint32_t bottom, uint32_t back, uint32_t pitch,
                                     uint32_t height, uint32_t bytes_per_block_log2) {
  return GetEndOfBlocks(right, bottom, back, bytes_per_block_log2,
                        [&](int32_t x, int32_t y, int32_t z) {
                          return GetTiledOffset3D(x, y, z, pitch, height, bytes_per_block_log2);
                        });
}

}  // namespace orvane::graphics::texture_util
