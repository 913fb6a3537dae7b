// The SplitMix64 generator, for ids and keys that only have to differ. Not for secrets.
#pragma once

#include <cstdint>

namespace orvane {

// What the generator's state advances by.
inline constexpr uint64_t kSplitMixIncrement = 0x9E3779B97F4A7C15;

// The finaliser: output n of a seed is SplitMix64(seed + n * kSplitMixIncrement).
constexpr uint64_t SplitMix64(uint64_t state) {
  state = (state ^ (state >> 30)) * 0xBF58476D1CE4E5B9;
  state = (state ^ (state >> 27)) * 0x94D049BB133111EB;
  return state ^ (state >> 31);
}

}  // namespace orvane
