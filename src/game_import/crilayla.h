// CRILAYLA, the compression of entries in CPK archives. Any thread.
//
//   "CRILAYLA" | size of what is coded | size of the stream | stream | the first 256 bytes, plain
//
// The stream is read from its end, and yields the output from its end.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace veyra {

inline constexpr size_t kCrilaylaHeaderSize = 16;

// How long the output is to be, by the header alone. Nothing for what is not compressed.
std::optional<uint64_t> ReadCrilaylaSize(std::span<const uint8_t> stored);

bool HasCrilaylaMagic(std::span<const uint8_t> stored);
// Nothing for what is damaged.
std::optional<std::vector<uint8_t>> DecompressCrilayla(std::span<const uint8_t> stored);

}  // namespace veyra
