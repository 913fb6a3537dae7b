// Shader code that finds a texture's blocks in guest memory and puts their bytes in order. The
// shaders that load textures and those that resolve into them both use it, so that they agree.
// Each function appends to the shader that its arguments belong to.
//
// Positions count blocks. `x` may have up to four components, for as many blocks of one row; the
// result then has as many. Nothing here may be given immediate values alone.
#pragma once

#include <orvane/dxbc/shader_writer.h>

#include <cstdint>

namespace orvane::graphics::texture_code {

using dxbc::Bool;
using dxbc::ShaderWriter;
using dxbc::UInt;

// Byte offsets in a tiled surface, as texture_util computes them on the processor.
UInt TiledOffset2D(const UInt& x, const UInt& y, const UInt& pitch, uint32_t bytes_per_block_log2);
UInt TiledOffset3D(const UInt& x, const UInt& y, const UInt& z, const UInt& pitch,
                   const UInt& height, uint32_t bytes_per_block_log2);
// One of the two, chosen when the shader runs.
UInt TiledOffset(ShaderWriter& shader, const Bool& is_3d, const UInt& x, const UInt& y,
                 const UInt& z, const UInt& pitch, const UInt& height,
                 uint32_t bytes_per_block_log2);

// An element is the longest run of a row that tiling keeps together: 16 bytes, or 8 of 8-bit data.
constexpr uint32_t ElementSizeLog2(uint32_t bytes_per_block_log2) {
  return bytes_per_block_log2 == 0 ? 3 : 4;
}

// With resolution scaling each guest element stands for scale.x by scale.y whole elements of the
// host's picture, which are stored one after the other, column by column.
//
//   const ScaledBlock block = LocateScaledBlock(host_x, host_y, scale, log2);
//   const UInt offset = block.Offset(TiledOffset2D(block.guest_x, block.guest_y, pitch, log2));
struct ScaledBlock {
  // The block's byte offset in scaled memory, from that of (guest_x, guest_y) in guest memory.
  UInt Offset(const UInt& guest_offset) const { return Mad(guest_offset, area, offset_in_group); }

  UInt guest_x;  // The first block of the guest element.
  UInt guest_y;
  UInt area;
  UInt offset_in_group;
};
// `scale` has two components.
ScaledBlock LocateScaledBlock(const UInt& host_x, const UInt& host_y, const UInt& scale,
                              uint32_t bytes_per_block_log2);

// The widest values whose byte order is known. Each takes the modes of those before it; any other
// mode changes nothing.
enum class SwapWidth {
  k8,    // No mode.
  k16,   // 1: the bytes of each half of a word.
  k32,   // 2: the bytes of each word. 3: its halves.
  k64,   // 4: the bytes of each pair of words. For two or four words.
  k128,  // 5: all sixteen bytes. For four words.
};
// The same in both directions.
UInt SwapEndian(ShaderWriter& shader, const UInt& words, const UInt& mode, SwapWidth width);

}  // namespace orvane::graphics::texture_code
