// The display controller's two lookup tables, which turn the front buffer into the picture. The
// command processor owns them and fills them from the DC_LUT registers, on its own thread.
#pragma once

#include <array>
#include <cstdint>

namespace orvane::graphics {

struct GammaRamps {
  static constexpr uint32_t kTableSize = 256;
  static constexpr uint32_t kPwlRowCount = 128;
  static constexpr uint32_t kComponentCount = 3;

  // Both tables change nothing.
  static GammaRamps Linear();

  // Ten bits each: red from bit 20, green from bit 10, blue from bit 0.
  std::array<uint32_t, kTableSize> table{};
  // Piecewise linear: rows of red, green and blue, with the base in the low half of a word and the
  // delta in the high one.
  std::array<uint32_t, kPwlRowCount * kComponentCount> pwl{};
  // The one that the next sequential write fills.
  uint32_t component = 0;
};

}  // namespace orvane::graphics
