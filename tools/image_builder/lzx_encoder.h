// Compresses bytes into an LZX stream as executable images and delta patches carry it. Made for
// small images and tests: it finds matches but always uses the same, nearly flat Huffman codes.
#pragma once

#include <image_builder/byte_writer.h>

#include <cstdint>
#include <span>

namespace orvane::image_builder {

// The window size is a power of two from 2^15 to 2^21. Matches may reach back into the reference,
// which the decoder must be given too and which fits into the window.
Bytes CompressLzx(std::span<const uint8_t> data, uint32_t window_size,
                  std::span<const uint8_t> reference = {});

}  // namespace orvane::image_builder
