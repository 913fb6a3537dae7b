#include "system/images/xex_image.h"

#include <algorithm>

namespace orvane::runtime {

std::optional<ByteReader> VerifiedXexBlock(const ByteReader& data, uint64_t position,
                                           const XexBlockInfo& info) {
  const auto bytes = data.Slice(position, info.size);
  if (!bytes || info.size < XexBlockInfo::kSize) return std::nullopt;
  if (sha1::SHA1::Of(*bytes) != info.digest) return std::nullopt;
  return ByteReader(*bytes);
}

std::optional<std::vector<uint8_t>> JoinXexBlocks(const ByteReader& data,
                                                  const XexBlockInfo& first_block) {
  std::vector<uint8_t> stream;
  stream.reserve(data.size());
  uint64_t position = 0;
  for (XexBlockInfo info = first_block; info.size != 0;) {
    const auto block = VerifiedXexBlock(data, position, info);
    if (!block) return std::nullopt;
    // The chunks end with an empty one or with the block.
    uint64_t at = XexBlockInfo::kSize;
    while (const uint16_t length = block->Big<uint16_t>(at).value_or(0)) {
      const auto chunk = block->Slice(at + sizeof length, length);
      if (!chunk) return std::nullopt;
      stream.insert(stream.end(), chunk->begin(), chunk->end());
      at += sizeof length + length;
    }
    position += info.size;
    info = *DecodeXexBlockInfo(*block, 0);
  }
  return stream;
}

bool PlaceBasicBlocks(const ByteReader& data, std::span<const XexFileFormat::BasicBlock> blocks,
                      std::span<uint8_t> image) {
  const ByteReader target(image);
  uint64_t from = 0;
  uint64_t to = 0;
  for (const auto& block : blocks) {
    const auto bytes = data.Slice(from, block.data_size);
    if (!bytes || !target.Holds(to, block.data_size)) return false;
    std::ranges::copy(*bytes, image.begin() + static_cast<ptrdiff_t>(to));
    from += block.data_size;
    to += uint64_t{block.data_size} + block.zero_size;
  }
  return true;
}

}  // namespace orvane::runtime
