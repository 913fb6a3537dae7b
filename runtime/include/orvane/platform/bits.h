// Counting and scanning bits, and the GPU's fixed-point numbers.
#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <type_traits>

namespace orvane {

// Zero bits above the highest and below the lowest set bit; the width of the type for 0.
template <std::integral T>
constexpr uint32_t lzcnt(T value) {
  return static_cast<uint32_t>(std::countl_zero(static_cast<std::make_unsigned_t<T>>(value)));
}
template <std::integral T>
constexpr uint32_t tzcnt(T value) {
  return static_cast<uint32_t>(std::countr_zero(static_cast<std::make_unsigned_t<T>>(value)));
}

// The index of the lowest set bit; false and nothing stored for 0.
template <typename T>
requires std::same_as<T, uint32_t> || std::same_as<T, uint64_t>
constexpr bool bit_scan_forward(T value, uint32_t* index) {
  if (value == 0) return false;
  *index = tzcnt(value);
  return true;
}

// Calls the function with the index of each set bit, the lowest first.
template <std::unsigned_integral T, typename Function>
constexpr void ForEachSetBit(T mask, Function function) {
  for (; mask; mask &= mask - 1) function(tzcnt(mask));
}

// The next multiple of `unit`, which need not be a power of two.
template <std::unsigned_integral T>
constexpr T AlignUp(T value, std::type_identity_t<T> unit) {
  return (value + unit - 1) / unit * unit;
}

template <std::unsigned_integral T>
constexpr T DivideRoundingUp(T value, std::type_identity_t<T> divisor) {
  return (value + divisor - 1) / divisor;
}

// Both are 0 for 0.
constexpr uint32_t Log2Floor(uint32_t value) {
  return 31 - lzcnt(value | 1);
}
constexpr uint32_t Log2Ceil(uint32_t value) {
  return value <= 1 ? 0 : Log2Floor(value - 1) + 1;
}

// Neighbouring bits of a bitmap of 64-bit words, or the things that they stand for.
struct BitRun {
  static constexpr BitRun FromTo(uint32_t first, uint32_t last) {
    return {first, last - first + 1};
  }
  constexpr bool operator==(const BitRun&) const = default;
  constexpr uint32_t end() const { return first + count; }

  uint32_t first;
  uint32_t count;
};

// Calls the function with the index of each word that the run touches, and the run's bits in it.
template <typename Function>
constexpr void ForEachBitWord(BitRun run, Function function) {
  if (run.count == 0) return;
  const uint32_t last = run.end() - 1;
  uint64_t mask = ~uint64_t{0} << run.first % 64;
  for (uint32_t index = run.first / 64; index < last / 64; ++index) {
    function(index, mask);
    mask = ~uint64_t{0};
  }
  function(last / 64, mask & ~uint64_t{0} >> (63 - last % 64));
}

// 24 bits, signed, 8 of them after the point; rounds to nearest, ties to even, and saturates.
constexpr int32_t FloatToFixed15_8(float value) {
  constexpr float kSmallest = 0x1p-9f;
  if (!(value >= kSmallest || value <= -kSmallest)) return 0;  // NaN too
  if (value >= 32767.99609375f) return 0x7FFFFF;
  if (value <= -32768.0f) return -0x800000;

  const auto bits = std::bit_cast<uint32_t>(value);
  const int32_t magnitude = static_cast<int32_t>((bits & 0x7FFFFF) | 0x800000);
  const int32_t significand = value < 0 ? -magnitude : magnitude;
  const int32_t shift = 142 - static_cast<int32_t>(bits >> 23 & 0xFF);
  const int32_t is_odd = significand >> shift & 1;
  return (significand + (1 << (shift - 1)) - 1 + is_odd) >> shift;
}

}  // namespace orvane
