/*
 * Builds the chain of blocks, and renews its digests after a change. Both work from the last block
 * to the first, because a block's digest also covers the info of the next block at its start. A
 * size of 0 ends the chain.
 */
#include <image_builder/block_chain.h>
#include <orvane/core/byte_reader.h>

#include <algorithm>
#include <ranges>
#include <vector>

namespace orvane::image_builder {

BlockChain ChainBlocks(std::span<const Bytes> contents) {
  BlockChain chain;
  for (const Bytes& content : contents | std::views::reverse) {
    ByteWriter block;
    chain.first.PutTo(block);
    block.Append(content);
    // The size counts the 24 bytes of info too: a content of 100 bytes makes 124.
    chain.first = {block.size(), {}};
    Bytes bytes = block.Take();
    chain.first.digest = sha1::SHA1::Of(bytes);
    bytes.insert(bytes.end(), chain.data.begin(), chain.data.end());
    chain.data = std::move(bytes);
  }
  return chain;
}

void RenewDigests(Bytes& file, uint32_t first_info, uint32_t data) {
  struct Block {
    uint32_t info;  // where its size and digest are
    uint32_t position;
    uint32_t size;
  };
  const ByteReader reader(file);
  std::vector<Block> blocks;
  for (uint32_t info = first_info, position = data;;) {
    const uint32_t size = reader.Holds(info, BlockInfo::kSize) ? *reader.Big<uint32_t>(info) : 0;
    if (size < BlockInfo::kSize || !reader.Holds(position, size)) break;
    blocks.push_back({info, position, size});
    info = position;
    position += size;
  }
  for (const Block& block : blocks | std::views::reverse) {
    const auto digest = sha1::SHA1::Of(*reader.Slice(block.position, block.size));
    // The digest lies behind the 4 bytes of the size.
    std::ranges::copy(digest, file.begin() + block.info + 4);
  }
}

}  // namespace orvane::image_builder
