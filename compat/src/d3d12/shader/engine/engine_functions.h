// Functions worked out value by value. They are written without branches, in double precision, so
// that the compiler makes vectors of them and the results are good to the last bit or so.
#pragma once

#include "engine.h"

#include <bit>
#include <cmath>
#include <limits>
#include <type_traits>

namespace compat::shader {
// The macro names the namespace, so inline functions built for different instruction sets stay
// different functions to the linker. Under one name it could keep a single copy, with instructions
// that the processor may lack.
inline namespace COMPAT_INSTRUCTION_SET {
namespace functions {

// Adding it leaves the nearest integer in the lowest bits of a double.
constexpr double kRounder = 0x1.8p52;

// Horner's rule from the highest power down, so coefficients[0] is the constant term: {a, b, c}
// gives (c * x + b) * x + a.
template <size_t kCount>
inline double Polynomial(double x, const double (&coefficients)[kCount]) {
  double sum = coefficients[kCount - 1];
  for (size_t i = kCount - 1; i-- > 0;) sum = sum * x + coefficients[i];
  return sum;
}

// Two to the power of the value, split into the nearest integer and a fraction from -0.5 to 0.5.
// For 3.25 the series gives 2^0.25 = 1.1892 and the scale is 8, together 9.5137.
inline float Exp(float value) {
  // (ln 2)^n / n!
  constexpr double kCoefficients[] = {1.0,
                                      0.69314718055994531,
                                      0.24022650695910071,
                                      0.055504108664821580,
                                      0.0096181291076284772,
                                      0.0013333558146428443,
                                      0.00015403530393381609,
                                      1.5252733804059841e-05,
                                      1.3215486790144309e-06,
                                      1.0178086009239700e-07};
  // The limits keep the exponent built below within that of a normal double, yet lie far enough
  // out for the float to become 0 or infinity. NaN fails both comparisons and passes through.
  const double x = value < -160.0f ? -160.0 : value > 130.0f ? 130.0 : value;
  const double rounded = x + kRounder;
  const double fraction = x - (rounded - kRounder);
  // The low bits of `rounded` hold the integer, in two's complement if negative. The shift drops
  // all above them: 3 + 1023 = 1026 in the exponent field is 8.0.
  const double scale = std::bit_cast<double>((std::bit_cast<uint64_t>(rounded) + 1023) << 52);
  return static_cast<float>(Polynomial(fraction, kCoefficients) * scale);
}

// The logarithm to base 2. 6 is taken as 0.75 * 2^3: the power is 1027, the exponent 3, the ratio
// -0.25 / 1.75, and the result 3 - 0.41504 = 2.58496.
inline float Log(float value) {
  // The series of the inverse hyperbolic tangent, times 2 / ln 2.
  constexpr double kCoefficients[] = {2.8853900817779268,  0.96179669392597560, 0.57707801635558536,
                                      0.41219858311113240, 0.32059889797532520, 0.26230818925253880,
                                      0.22195308321368668};
  constexpr uint64_t kRootOfHalf = 0x3FE6A09E667F3BCD;
  constexpr uint64_t kBias = uint64_t{1024} << 52;
  // Between the roots of 1/2 and 2, times a power of two.
  const uint64_t bits = std::bit_cast<uint64_t>(static_cast<double>(value));
  // Subtracting the root of 1/2 makes the exponent field step up there and not at 1. The bias
  // keeps the difference positive for small values.
  const uint64_t power = (bits - kRootOfHalf + kBias) >> 52;
  // Converts the integer by placing it in the low bits of 2^52, as SSE4.1 and AVX2 have no vector
  // conversion from 64-bit integers.
  const double exponent = std::bit_cast<double>(0x4330000000000000 | power) - (0x1p52 + 1024);
  const double mantissa = std::bit_cast<double>(bits - (power << 52) + kBias);
  const double ratio = (mantissa - 1.0) / (mantissa + 1.0);
  const double result = exponent + ratio * Polynomial(ratio * ratio, kCoefficients);
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  // Either zero gives minus infinity; negative values and NaN give NaN. The result above is worked
  // out for them too and then dropped.
  const float outside = value == 0.0f ? -kInfinity : std::numeric_limits<float>::quiet_NaN();
  const float inside = value == kInfinity ? kInfinity : static_cast<float>(result);
  return value > 0.0f ? inside : outside;
}

// Up to here a quarter turn times its number is exact; beyond it the library takes over.
constexpr float kMaxAngle = 1048576.0f;

// The sine of the angle plus that many quarter turns.
inline float Turn(float value, uint64_t quarters) {
  // The series of sine divided by the angle, in powers of its square; the missing factor is
  // multiplied in below.
  constexpr double kSine[] = {1.0,
                              -0.16666666666666667,
                              0.0083333333333333333,
                              -0.00019841269841269841,
                              2.7557319223985891e-06,
                              -2.5052108385441719e-08,
                              1.6059043836821615e-10};
  constexpr double kCosine[] = {1.0,
                                -0.5,
                                0.041666666666666667,
                                -0.0013888888888888889,
                                2.4801587301587302e-05,
                                -2.7557319223985891e-07,
                                2.0876756987868099e-09,
                                -1.1470745597729725e-11};
  // A quarter turn in two parts, the first with room for exact products.
  constexpr double kQuarterHigh = 1.57079632673412561417e+00;
  // What the high part leaves off. At 1048576 there are about 667544 quarter turns, and this part
  // moves the angle by about 4e-5.
  constexpr double kQuarterLow = 6.07710050650619224932e-11;
  const double x = value;
  const double rounded = x * 0.63661977236758134 + kRounder;
  const double turns = rounded - kRounder;
  const double angle = (x - turns * kQuarterHigh) - turns * kQuarterLow;
  const double square = angle * angle;
  const double sine = angle * Polynomial(square, kSine);
  const double cosine = Polynomial(square, kCosine);
  // The lowest two bits count quarter turns modulo 4, for negative angles too. For 2.0 one turn is
  // taken off and 0.4292 is left: Sine has quadrant 1 and returns its cosine, 0.9093; Cosine has
  // quadrant 2 and returns its sine negated, -0.4161.
  const uint64_t quadrant = std::bit_cast<uint64_t>(rounded) + quarters;
  // All ones for odd quadrants, else zero: a choice without a branch.
  const uint64_t is_cosine = -(quadrant & 1);
  const uint64_t result =
      (std::bit_cast<uint64_t>(cosine) & is_cosine) | (std::bit_cast<uint64_t>(sine) & ~is_cosine);
  // Bit 1 of the quadrant moves to bit 63, the sign.
  return static_cast<float>(std::bit_cast<double>(result ^ (quadrant & 2) << 62));
}
inline float Sine(float value) {
  return Turn(value, 0);
}
inline float Cosine(float value) {
  return Turn(value, 1);
}

// Tells ValueFunction which functions need a second pass through the library, and with what.
template <float (*kFunction)(float)>
struct ForGreatAngles : std::false_type {};
template <>
struct ForGreatAngles<Sine> : std::true_type {
  static double Run(double value) { return std::sin(value); }
};
template <>
struct ForGreatAngles<Cosine> : std::true_type {
  static double Run(double value) { return std::cos(value); }
};

// Counts from the top bit, so 1 gives 31. Zero has no bit set and gives all ones.
inline uint32_t FirstBitHigh(uint32_t value) {
  return value ? static_cast<uint32_t>(std::countl_zero(value)) : 0xFFFFFFFF;
}
inline uint32_t FirstBitLow(uint32_t value) {
  return value ? static_cast<uint32_t>(std::countr_zero(value)) : 0xFFFFFFFF;
}
// Swaps neighbouring bits, then pairs, fours, bytes and halves: 1 becomes 2, 8, 0x80, 0x8000 and
// 0x80000000.
inline uint32_t ReverseBits(uint32_t value) {
  value = (value >> 1 & 0x55555555) | (value & 0x55555555) << 1;
  value = (value >> 2 & 0x33333333) | (value & 0x33333333) << 2;
  value = (value >> 4 & 0x0F0F0F0F) | (value & 0x0F0F0F0F) << 4;
  value = (value >> 8 & 0x00FF00FF) | (value & 0x00FF00FF) << 8;
  return value >> 16 | value << 16;
}

}  // namespace functions

template <typename Function, Function kRun>
struct ValueFunction;

template <typename T, T (*kRun)(T)>
struct ValueFunction<T (*)(T), kRun> {
  template <int kCount, bool kAllLanes>
  [[gnu::flatten]] static const uint16_t* Handle(COMPAT_SHADER_HANDLER) {
    ForEachPart(execution->running, [&](int part) {
      Words results[kCount];
      // All components are read before the first is stored, as a target may be the source of a
      // later one.
      for (int i = 0; i < kCount; ++i) results[i] = Compute(&At<T>(file, code[2 + 2 * i], part));
      for (int i = 0; i < kCount; ++i) Store<kAllLanes>(file, code[1 + 2 * i], part, results[i]);
    });
    // The operation, then a target and a source for each component: 5 words for two.
    COMPAT_SHADER_NEXT(code + 1 + 2 * kCount);
  }

 private:
  static Words Compute(const T* values) {
    T out[kVectorWidth];
    for (int lane = 0; lane < kVectorWidth; ++lane) out[lane] = kRun(values[lane]);
    if constexpr (std::is_same_v<T, float>) {
      if constexpr (functions::ForGreatAngles<kRun>::value) RepeatGreatAngles(values, out);
    }
    return std::bit_cast<Words>(out);
  }

  static void RepeatGreatAngles(const float* values, float* out) {
    for (int lane = 0; lane < kVectorWidth; ++lane) {
      // Written so that NaN, which fails the comparison, goes to the library as infinity does.
      if (std::fabs(values[lane]) <= functions::kMaxAngle) continue;
      out[lane] = static_cast<float>(functions::ForGreatAngles<kRun>::Run(values[lane]));
    }
  }
};

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::shader
