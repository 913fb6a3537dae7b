/*
 * Turns a base's header and image into those of a new version, in place. Both go the same way:
 * check the ranges of a move, move the part that is kept, clear what lies past it or past the new
 * size, then apply LZX deltas on top. The first error ends the work and is returned as a code,
 * with the changes up to then left in the buffer.
 */
#include "system/images/xex_patch.h"

#include <orvane/core/log.h>
#include <orvane/system/lzx.h>

#include <algorithm>
#include <cstring>

#include "system/images/xex_image.h"

namespace orvane::runtime {
namespace {

// Far above any real header, and low enough that a damaged size costs nothing.
constexpr uint64_t kMaxHeaderSize = 16 << 20;

// Each start is checked before it is subtracted, so no difference can wrap. With an old size of
// 0x1000, a source of 0xF00 leaves 0x100 bytes, and a move of 0x200 is too large.
int CheckHeaderMove(const XexPatchDescriptor::Move& move, uint64_t old_size, uint64_t new_size) {
  if (move.source > old_size) {
    log::Error(log::core_category(), "XEX header patch source is outside base XEX header area");
    return kXexPatchHeaderSourceOutside;
  }
  if (move.size > old_size - move.source) {
    log::Error(log::core_category(), "XEX header patch source is too large");
    return kXexPatchHeaderSourceTooLarge;
  }
  if (move.target > new_size || new_size > kMaxHeaderSize) {
    log::Error(log::core_category(), "XEX header patch target is outside base XEX header area");
    return kXexPatchHeaderTargetOutside;
  }
  return move.size > new_size - move.target ? kXexPatchHeaderTargetTooLarge : kXexPatchApplied;
}

// Moves a part of the old image and clears what followed it.
bool MoveImage(const XexPatchDescriptor::Move& move, uint32_t old_size, std::span<uint8_t> image) {
  // Both ranges must lie in the buffer, which may be larger than the old image.
  const ByteReader reader(image);
  if (!reader.Holds(move.source, move.size) || !reader.Holds(move.target, move.size)) return false;
  if (move.source != 0) {
    // The two ranges may overlap, so memcpy would not do.
    std::memmove(image.data() + move.target, image.data() + move.source, move.size);
  }
  const size_t end = size_t{move.target} + move.size;
  if (end < old_size) std::ranges::fill(image.subspan(end, old_size - end), 0);
  return true;
}

}  // namespace

int PatchXexHeader(const XexPatchDescriptor& patch, uint32_t window_size,
                   std::vector<uint8_t>* header) {
  const XexPatchDescriptor::Move& move = patch.header_move;
  // A patch without a target size gets the end of the moved range. The sum is made in 64 bits so
  // that it cannot wrap.
  const uint64_t new_size =
      patch.target_header_size ? patch.target_header_size : uint64_t{move.size} + move.target;
  if (const int error = CheckHeaderMove(move, header->size(), new_size)) return error;

  // Only grows for now: the move may still read old bytes past a smaller new size. The final
  // resize cuts the header down.
  if (header->size() < new_size) header->resize(new_size);
  if (move.source != 0) {
    std::memmove(header->data() + move.target, header->data() + move.source, move.size);
  }
  std::fill(header->begin() + static_cast<ptrdiff_t>(new_size), header->end(), 0);
  if (const int error = ApplyLzxDeltaPatch(patch.header_delta, window_size, *header)) {
    log::Error(log::core_category(), "XEX header patch application failed, error code {}", error);
    return error;
  }
  header->resize(new_size);
  return kXexPatchApplied;
}

int PatchXexImage(const XexPatchDescriptor& patch, const XexFileFormat& format,
                  const ByteReader& patch_data, uint32_t old_size, std::span<uint8_t> image) {
  if (!MoveImage(patch.image_move, old_size, image)) return kXexPatchDamaged;
  uint64_t position = 0;
  // The blocks form a chain: the file format describes the first, each block opens with the size
  // and digest of the next, and size 0 ends it.
  for (XexBlockInfo info = format.first_block; info.size != 0;) {
    const auto block = VerifiedXexBlock(patch_data, position, info);
    if (!block) {
      log::Error(log::core_category(),
                 "XEX patch block hash doesn't match hash inside block info!");
      return kXexPatchWrongDigest;
    }
    const auto records = block->bytes().subspan(XexBlockInfo::kSize);
    if (const int error = ApplyLzxDeltaPatch(records, format.window_size, image)) return error;
    position += info.size;
    // Comes from a block whose digest was checked, so each link of the chain vouches for the next.
    info = *DecodeXexBlockInfo(*block, 0);
  }
  return kXexPatchApplied;
}

}  // namespace orvane::runtime
