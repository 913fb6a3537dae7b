// LZX data of executable images and their patches, decompressed from memory into memory.
#pragma once

#include <cstdint>
#include <span>

namespace orvane::runtime {

// Fills the output exactly. The reference comes before the data in the window, for deltas against
// an earlier version; it may lie in the output itself. Returns 0, 1 when no decoder takes the
// window size (a power of two from 2^15 to 2^21) or the reference, or the decoder's error code.
int DecompressLzx(std::span<const uint8_t> input, std::span<uint8_t> output, uint32_t window_size,
                  std::span<const uint8_t> reference = {});

// Applies a list of delta records to the target: ranges that are copied, zeroed or decompressed
// against what the target held before. Returns 0 or the first error; the target is then patched up
// to the record that failed.
int ApplyLzxDeltaPatch(std::span<const uint8_t> records, uint32_t window_size,
                       std::span<uint8_t> target);

}  // namespace orvane::runtime
