// The compute shader that brings a resolution-scaled resolve back to the guest's size, by taking
// one host pixel of each guest pixel. It reads the bytes at t0, and each thread writes one word of
// u0.
#pragma once

#include <cstdint>
#include <vector>

namespace orvane::graphics::d3d12 {

inline constexpr uint32_t kDownscaleGroupWords = 32 * 32;

struct DownscaleConstants {
  uint32_t scale_x;
  uint32_t scale_y;
  uint32_t pixel_size_log2;  // 0 to 3.
  uint32_t word_count;
  uint32_t take_middle;  // Otherwise the upper left host pixel is taken.
};

std::vector<uint8_t> WriteDownscaleShader();

}  // namespace orvane::graphics::d3d12
