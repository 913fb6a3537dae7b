// Scalar floating point, in the scalar mode of fp_environment.h. Double-precision arithmetic is
// that of C++, and fabs is std::fabs, fsqrt std::sqrt, fneg a minus. A register may also hold an
// integer, as the bits of a double. Record forms clear cr1, since no exception is ever recorded.
#pragma once

#include <emmintrin.h>
#include <orvane/ppc/context.h>
#include <orvane/ppc/load_store.h>

#include <bit>
#include <cmath>
#include <cstdint>

namespace orvane::ppc {

inline double lfs(uint8_t* base, uint32_t address) { return Load<float>(base, address); }
inline double lfd(uint8_t* base, uint32_t address) { return Load<double>(base, address); }
inline void stfs(uint8_t* base, double s, uint32_t address) { Store<float>(base, address, s); }
inline void stfd(uint8_t* base, double s, uint32_t address) { Store<double>(base, address, s); }
inline void stfiwx(uint8_t* base, double s, uint32_t address) {
  Store<uint32_t>(base, address, std::bit_cast<uint64_t>(s));
}
inline double lfsu(uint8_t* base, uint64_t& a, uint64_t b) {
  return LoadAndUpdate(lfs, base, a, b);
}
inline double lfdu(uint8_t* base, uint64_t& a, uint64_t b) {
  return LoadAndUpdate(lfd, base, a, b);
}
inline void stfsu(uint8_t* base, double s, uint64_t& a, uint64_t b) {
  StoreAndUpdate(stfs, base, s, a, b);
}
inline void stfdu(uint8_t* base, double s, uint64_t& a, uint64_t b) {
  StoreAndUpdate(stfd, base, s, a, b);
}

// Single precision is computed in double precision and then rounded once more.
inline double frsp(double b) { return float(b); }
inline double fadds(double a, double b) { return frsp(a + b); }
inline double fsubs(double a, double b) { return frsp(a - b); }
inline double fmuls(double a, double c) { return frsp(a * c); }
inline double fdivs(double a, double b) { return frsp(a / b); }
inline double fsqrts(double b) { return frsp(std::sqrt(b)); }

// Estimates are computed in full.
inline double fres(double b) { return frsp(1.0 / b); }
inline double frsqrte(double b) { return 1.0 / std::sqrt(b); }

// a * c + b and its relatives. The negative forms flip the sign after all rounding.
inline double fmadd(double a, double c, double b) { return std::fma(a, c, b); }
inline double fmsub(double a, double c, double b) { return std::fma(a, c, -b); }
inline double fnmadd(double a, double c, double b) { return -fmadd(a, c, b); }
inline double fnmsub(double a, double c, double b) { return -fmsub(a, c, b); }
inline double fmadds(double a, double c, double b) { return frsp(fmadd(a, c, b)); }
inline double fmsubs(double a, double c, double b) { return frsp(fmsub(a, c, b)); }
inline double fnmadds(double a, double c, double b) { return -fmadds(a, c, b); }
inline double fnmsubs(double a, double c, double b) { return -fmsubs(a, c, b); }

inline double fsel(double a, double c, double b) { return a >= 0.0 ? c : b; }

// fcmpu, fcmpo
inline ConditionField fcmpu(double a, double b) {
  return {(a < b), (a > b), a == b, std::isunordered(a, b)};
}

// The host's conversions give the smallest integer for whatever does not fit.
inline double IntegerBits(int64_t value) { return std::bit_cast<double>(value); }
inline double fctiwz(double b) {
  if (b > 2147483647.0) return IntegerBits(0x7FFFFFFF);
  if (std::isnan(b)) return IntegerBits(0x80000000);
  return IntegerBits(_mm_cvttsd_si32(_mm_set_sd(b)));
}
inline double fctiw(double b) {
  if (b > 2147483647.0) return IntegerBits(0x7FFFFFFF);
  if (std::isnan(b)) return IntegerBits(0x80000000);
  return IntegerBits(_mm_cvtsd_si32(_mm_set_sd(b)));
}
inline constexpr double kTwoToThe63 = 9223372036854775808.0;
inline double fctidz(double b) {
  return IntegerBits(b >= kTwoToThe63 ? INT64_MAX : _mm_cvttsd_si64(_mm_set_sd(b)));
}
inline double fctid(double b) {
  return IntegerBits(b >= kTwoToThe63 ? INT64_MAX : _mm_cvtsd_si64(_mm_set_sd(b)));
}
inline double fcfid(double b) { return double(std::bit_cast<int64_t>(b)); }

}  // namespace orvane::ppc
