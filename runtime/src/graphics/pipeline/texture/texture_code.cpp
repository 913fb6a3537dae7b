/*
 * Builds shader code that finds blocks in the console's tiled memory and puts their bytes in
 * order. An offset is made in steps: the offset of the tile and that within it are added, gaps are
 * opened for the pipe and bank bits, and these are filled from the coordinates. The choice between
 * 2D and 3D is made when the shader runs, whereas the block size is fixed when it is built.
 */
#include <orvane/graphics/pipeline/texture/texture_code.h>

namespace orvane::graphics::texture_code {

namespace {

constexpr uint32_t k8In16 = 1, k8In32 = 2, k16In32 = 3, k8In64 = 4, k8In128 = 5;

// The elements of an even row alternate with those of the odd row below.
UInt InterleaveRows(const UInt& micro, const UInt& y) {
  return ((micro & ~15u) << 1) + (micro & 15) + ((y & 1) << 4);
}

// Opens the gaps for the bits that choose the memory's pipe (6 and 7) and bank (11).
UInt SpreadOverBanks(const UInt& offset) {
  // Bits 6, 7 and 11 come out clear for the callers to add to: 0x240 becomes 0x1000 + 0x100.
  return ((offset & ~0x1FFu) << 3) + ((offset & 0x1C0) << 2) + (offset & 0x3F);
}

}  // namespace

// Coordinates and pitch are in blocks. With 4-byte blocks and a pitch of 64, (33, 1) gives 0x200
// for tile 1 and 0x14 for column 1 of an odd row. Spread out that is 0x1014, and bank and pipe add
// nothing.
UInt TiledOffset2D(const UInt& x, const UInt& y, const UInt& pitch, uint32_t bytes_per_block_log2) {
  const UInt macro = Mad(y >> 5, (pitch + 31) >> 5, x >> 5) << (bytes_per_block_log2 + 7);
  const UInt micro = (((y & 14) << 2) + (x & 7)) << bytes_per_block_log2;
  const UInt bank = (y & 16) << 7;
  const UInt pipe = (((x >> 3) + ((y >> 2) & 2)) & 3) << 6;
  return SpreadOverBanks(macro + InterleaveRows(micro, y)) + bank + pipe;
}

UInt TiledOffset3D(const UInt& x, const UInt& y, const UInt& z, const UInt& pitch,
                   const UInt& height, uint32_t bytes_per_block_log2) {
  // The height in rows of 16, rounded up to whole tiles of 32: a height of 20 gives 51 >> 4 = 3,
  // cut to 2.
  const UInt macro_row = Mad(((height + 31) >> 4) & ~1u, z >> 2, y >> 4);
  const UInt macro = Mad(macro_row, (pitch + 31) >> 5, x >> 5) << (bytes_per_block_log2 + 6);
  const UInt micro = (((y & 6) << 2) + (x & 7)) << bytes_per_block_log2;
  const UInt slice = (z & 3) << (bytes_per_block_log2 + 6);
  const UInt parity = ((y >> 3) + (z >> 2)) & 1;
  const UInt pipe = (((x >> 3) + (parity << 1)) & 3) << 6;
  return SpreadOverBanks(((macro & 0x0FFFFFFF) << 2) + InterleaveRows(micro, y) + slice) +
         (parity << 11) + pipe;
}

UInt TiledOffset(ShaderWriter& shader, const Bool& is_3d, const UInt& x, const UInt& y,
                 const UInt& z, const UInt& pitch, const UInt& height,
                 uint32_t bytes_per_block_log2) {
  dxbc::Variable<uint32_t> offset = shader.Var(x);
  shader.If(
      is_3d, [&] { offset = TiledOffset3D(x, y, z, pitch, height, bytes_per_block_log2); },
      [&] { offset = TiledOffset2D(x, y, pitch, bytes_per_block_log2); });
  return offset;
}

ScaledBlock LocateScaledBlock(const UInt& host_x, const UInt& host_y, const UInt& scale,
                              uint32_t bytes_per_block_log2) {
  const uint32_t element_size_log2 = ElementSizeLog2(bytes_per_block_log2);
  const uint32_t blocks_log2 = element_size_log2 - bytes_per_block_log2;
  // With two blocks to an element and a scale of 2 by 2, host block (7, 3) is in host element 3,
  // so guest element 1 with remainder 1, and in guest row 1 with remainder 1. Its offset in the
  // group is 1 * 2 + 1 = 3 elements and one block.
  const auto [element, sub_x] = Divide(host_x >> blocks_log2, scale.x());
  const auto [row, sub_y] = Divide(host_y, scale.y());
  const UInt offset_in_element = (host_x & ((1u << blocks_log2) - 1)) << bytes_per_block_log2;
  return {
      .guest_x = element << blocks_log2,
      .guest_y = row,
      .area = scale.x() * scale.y(),
      .offset_in_group = (Mad(sub_x, scale.y(), sub_y) << element_size_log2) + offset_in_element};
}

UInt SwapEndian(ShaderWriter& shader, const UInt& words, const UInt& mode, SwapWidth width) {
  if (width == SwapWidth::k8) return words;

  // Sets of modes, a bit for each.
  uint32_t swaps_bytes = 1 << k8In16, swaps_halves = 0;
  dxbc::Variable<uint32_t> result = shader.Var(words);
  if (width >= SwapWidth::k32) {
    swaps_bytes |= 1 << k8In32;
    swaps_halves |= 1 << k8In32 | 1 << k16In32;
  }
  if (width >= SwapWidth::k64) {
    swaps_bytes |= 1 << k8In64;
    swaps_halves |= 1 << k8In64;
    shader.If(mode == k8In64, [&] { result = words.size() == 2 ? result("yx") : result("yxwz"); });
  }
  if (width >= SwapWidth::k128) {
    swaps_bytes |= 1 << k8In128;
    swaps_halves |= 1 << k8In128;
    shader.If(mode == k8In128, [&] { result = result("wzyx"); });
  }

  // A mode in neither set leaves the words alone. In mode k8In32 the bytes go first and the halves
  // second: 0x11223344, 0x22114433, 0x44332211.
  const auto mode_is_in = [&](uint32_t modes) { return ExtractBits(UInt(modes), mode, 1) != 0; };
  shader.If(mode_is_in(swaps_bytes),
            [&] { result = ((result & 0x00FF00FF) << 8) | ((result >> 8) & 0x00FF00FF); });
  if (swaps_halves) {
    shader.If(mode_is_in(swaps_halves), [&] { result = InsertBits(result >> 16, result, 16, 16); });
  }
  return result;
}

}  // namespace orvane::graphics::texture_code
