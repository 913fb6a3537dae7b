// The chain of blocks that LZX images and patches are stored in: each block begins with the size
// and digest of the next one.
#pragma once

#include <image_builder/byte_writer.h>
#include <orvane/core/sha1.h>

#include <cstdint>
#include <span>

namespace orvane::image_builder {

struct BlockInfo {
  static constexpr uint32_t kSize = 24;

  uint32_t size = 0;  // 0: there is none
  sha1::SHA1::Digest digest{};

  void PutTo(ByteWriter& writer) const { writer.Big<uint32_t>(size).Append(digest); }
};

struct BlockChain {
  BlockInfo first;
  Bytes data;
};
BlockChain ChainBlocks(std::span<const Bytes> contents);

// Writes the digests again after data was changed. `first_info` is where the first block's info is,
// `data` where the chain begins. Stops where the chain leaves the file.
void RenewDigests(Bytes& file, uint32_t first_info, uint32_t data);

}  // namespace orvane::image_builder
