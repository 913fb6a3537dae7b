// The values that shaders work on side by side.
#pragma once

#include <bit>
#include <cstdint>

namespace compat::shader {

// Shaders run for up to this many vertices, pixels or threads at once. Pixels come as whole quads:
// upper left, upper right, lower left, lower right.
inline constexpr int kLaneCount = 64;

// A bit per lane.
using LaneMask = uint64_t;
inline constexpr LaneMask kAllLanes = ~LaneMask{0};

// At least one.
constexpr LaneMask FirstLanes(int count) {
  return kAllLanes >> (kLaneCount - count);
}

template <typename Function>
void ForEachLane(LaneMask lanes, Function function) {
  for (; lanes; lanes &= lanes - 1) function(std::countr_zero(lanes));
}

// One component of a register in every lane.
struct alignas(64) Lanes {
  uint32_t words[kLaneCount];

  float* floats() { return reinterpret_cast<float*>(words); }
  const float* floats() const { return reinterpret_cast<const float*>(words); }
};

}  // namespace compat::shader
