// What the tests of the instruction library share. Each instruction is a row: the library's form,
// which works on a context, and the reference model's. Both get the same random registers, and then
// the whole context must be equal, so that an instruction is caught that changes too much.
#pragma once

#include <gtest/gtest.h>
#include <orvane/ppc/context.h>

#include <cstring>
#include <random>
#include <string>

#include "testing/long_tests.h"

namespace orvane::ppc {

// Random inputs for each instruction.
inline int InputCount() {
  return testing::Rounds(2'000, 1'000'000);
}

class RandomInputs {
 public:
  uint64_t Bits() { return engine_(); }
  int Below(int count) { return engine_() % count; }

  // Often a value at which something changes.
  uint64_t Integer() {
    static constexpr uint64_t kEdges[] = {0,
                                          1,
                                          2,
                                          0x7F,
                                          0x80,
                                          0xFF,
                                          0x7FFF,
                                          0x8000,
                                          0xFFFF,
                                          0x7FFFFFFF,
                                          0x80000000,
                                          0xFFFFFFFF,
                                          0x100000000,
                                          0x7FFFFFFFFFFFFFFF,
                                          0x8000000000000000};
    const uint64_t edge = kEdges[Below(std::size(kEdges))];
    switch (Below(6)) {
      case 0:
        return edge;
      case 1:
        return ~edge;
      case 2:
        return (Bits() << 32) | uint32_t(edge);
      case 3:
        return int64_t(Bits()) >> Below(64);
      default:
        return Bits();
    }
  }

  // Floating-point bit patterns: any, and the special ones among them, or numbers close enough to
  // each other for sums and products to matter.
  uint64_t Double() { return Float(11, 52); }
  uint32_t Single() { return Float(8, 23); }

 private:
  uint64_t Float(int exponent_bits, int fraction_bits) {
    const uint64_t largest_exponent = (uint64_t{1} << exponent_bits) - 1;
    const uint64_t sign = Bits() << (exponent_bits + fraction_bits);
    uint64_t fraction = Bits() & ((uint64_t{1} << fraction_bits) - 1);
    if (Below(3) == 0) fraction &= ~uint64_t{0} << Below(fraction_bits + 1);  // ties
    uint64_t exponent;
    switch (Below(8)) {
      case 0:
        exponent = 0;
        break;  // zeros and denormals
      case 1:
        exponent = largest_exponent;
        break;  // infinities and NaNs
      case 2:
        exponent = Below(int(largest_exponent));
        break;
      case 3:
        exponent = largest_exponent / 2 + Below(70);
        break;  // round the largest integers
      default:
        exponent = largest_exponent / 2 - 3 + Below(6);
        break;
    }
    if ((exponent == 0 || exponent == largest_exponent) && Below(2) == 0) fraction = 0;
    const uint64_t bits = sign | exponent << fraction_bits | fraction;
    return exponent_bits + fraction_bits == 63 ? bits : uint32_t(bits);
  }

  std::mt19937_64 engine_{20051122};
};

inline std::string Difference(PPCContext& actual, PPCContext& expected) {
  char text[160];
  const auto differs = [&](const char* name, int number, uint64_t a, uint64_t e) {
    std::snprintf(text, sizeof text, "%s%d is %016llx, expected %016llx", name, number,
                  static_cast<unsigned long long>(a), static_cast<unsigned long long>(e));
    return a != e;
  };
  for (int i = 0; i < 32; ++i) {
    if (differs("r", i, actual.r(i), expected.r(i))) return text;
    if (differs("f", i, std::bit_cast<uint64_t>(actual.f(i)),
                std::bit_cast<uint64_t>(expected.f(i)))) {
      return text;
    }
  }
  for (int i = 0; i < 128; ++i) {
    for (int half = 0; half < 2; ++half) {
      if (differs(half ? "right half of v" : "left half of v", i, actual.v(i).Get<uint64_t>(half),
                  expected.v(i).Get<uint64_t>(half))) {
        return text;
      }
    }
  }
  const auto* const a = reinterpret_cast<const uint8_t*>(&actual);
  const auto* const e = reinterpret_cast<const uint8_t*>(&expected);
  size_t offset = 0;
  while (offset < sizeof actual && a[offset] == e[offset]) ++offset;
  differs("the byte of the context at offset ", int(offset), a[offset], e[offset]);
  return text;
}

// False when they differ; the failure names the row.
inline bool ExpectEqual(const char* file, int line, const char* instruction, PPCContext& before,
                        PPCContext& actual, PPCContext& expected) {
  if (std::memcmp(&actual, &expected, sizeof actual) == 0) return true;
  std::string inputs;
  for (int i = 3; i <= 6; ++i) {
    char text[200];
    std::snprintf(text, sizeof text, "\n  r%d %016llx  f%d %016llx  v%d %016llx%016llx", i,
                  static_cast<unsigned long long>(before.r(i)), i,
                  static_cast<unsigned long long>(std::bit_cast<uint64_t>(before.f(i))), i,
                  static_cast<unsigned long long>(before.v(i).Get<uint64_t>(0)),
                  static_cast<unsigned long long>(before.v(i).Get<uint64_t>(1)));
    inputs += text;
  }
  ADD_FAILURE_AT(file, line) << instruction << ": " << Difference(actual, expected)
                             << "\nregisters before:" << inputs;
  return false;
}

}  // namespace orvane::ppc
