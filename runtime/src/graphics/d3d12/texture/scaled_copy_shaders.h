// The compute shaders between guest memory and resolves that are kept at a higher resolution. They
// read the bytes at t0 and write those at u0, and each thread writes one word.
//
// Tiling keeps a few pixels of a row together, in elements of 16 bytes, or of 8 for 8-bit pixels.
// At the higher resolution, each becomes scale x columns of scale y whole elements.
#pragma once

#include <cstdint>
#include <vector>

namespace orvane::graphics::d3d12 {

inline constexpr uint32_t kScaledCopyGroupWords = 32 * 32;

struct ScaledCopyConstants {
  uint32_t scale_x;
  uint32_t scale_y;
  uint32_t pixel_size_log2;  // 0 to 4.
  uint32_t word_count;       // The guest's.
  uint32_t take_middle;      // Or else the upper left one, which may show its neighbour.
};

// Takes one host pixel of each guest pixel.
std::vector<uint8_t> WriteDownscaleShader();
// Repeats each guest pixel. There is a group in y for each host pixel that a guest pixel has.
std::vector<uint8_t> WriteUpscaleShader();

}  // namespace orvane::graphics::d3d12
