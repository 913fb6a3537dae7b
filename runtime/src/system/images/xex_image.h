// The image data of executable files, from the file's bytes into the bytes of an image.
#pragma once

#include <orvane/core/byte_reader.h>
#include <orvane/system/xex_format.h>

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace orvane::runtime {

// The block at that position of the data, when all of it is there and has the digest it should.
std::optional<ByteReader> VerifiedXexBlock(const ByteReader& data, uint64_t position,
                                           const XexBlockInfo& info);

// One LZX stream out of all blocks. Nothing when one of them is damaged.
std::optional<std::vector<uint8_t>> JoinXexBlocks(const ByteReader& data,
                                                  const XexBlockInfo& first_block);

// Puts the blocks of a basic image into the image, which is zero. False when one does not fit.
bool PlaceBasicBlocks(const ByteReader& data, std::span<const XexFileFormat::BasicBlock> blocks,
                      std::span<uint8_t> image);

}  // namespace orvane::runtime
