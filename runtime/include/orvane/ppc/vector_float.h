// Vector floating point: four single-precision elements, in the vector mode of fp_environment.h.
// Estimates are computed in full, so that results do not depend on the host's processor.
#pragma once

#include <orvane/ppc/context.h>
#include <smmintrin.h>

#include <bit>
#include <cmath>
#include <cstdint>

namespace orvane::ppc {

inline Vector vaddfp(Vector a, Vector b) { return _mm_add_ps(a, b); }
inline Vector vsubfp(Vector a, Vector b) { return _mm_sub_ps(a, b); }
inline Vector vmulfp128(Vector a, Vector b) { return _mm_mul_ps(a, b); }
inline Vector vmaxfp(Vector a, Vector b) { return _mm_max_ps(a, b); }
inline Vector vminfp(Vector a, Vector b) { return _mm_min_ps(a, b); }
// a * c + b and -(a * c - b), each step rounded.
inline Vector vmaddfp(Vector a, Vector c, Vector b) { return _mm_add_ps(_mm_mul_ps(a, c), b); }
inline Vector vnmsubfp(Vector a, Vector c, Vector b) {
  return _mm_xor_ps(_mm_sub_ps(_mm_mul_ps(a, c), b), _mm_set1_ps(-0.0f));
}

// Dot products, in every element of the result.
inline Vector vmsum3fp128(Vector a, Vector b) { return _mm_dp_ps(a, b, 0xEF); }
inline Vector vmsum4fp128(Vector a, Vector b) { return _mm_dp_ps(a, b, 0xFF); }

inline Vector vrefp(Vector b) { return _mm_div_ps(_mm_set1_ps(1.0f), b); }
inline Vector vrsqrtefp(Vector b) { return _mm_div_ps(_mm_set1_ps(1.0f), _mm_sqrt_ps(b)); }

inline Vector vrfin(Vector b) {
  return _mm_round_ps(b, _MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC);
}
inline Vector vrfiz(Vector b) { return _mm_round_ps(b, _MM_FROUND_TO_ZERO | _MM_FROUND_NO_EXC); }
inline Vector vrfim(Vector b) { return _mm_round_ps(b, _MM_FROUND_TO_NEG_INF | _MM_FROUND_NO_EXC); }
inline Vector vrfip(Vector b) { return _mm_round_ps(b, _MM_FROUND_TO_POS_INF | _MM_FROUND_NO_EXC); }

inline Vector vlogefp(Vector b) {
  // The library would scale denormals up, which this mode turns into nonsense. Adding makes them 0.
  b = _mm_add_ps(b, _mm_setzero_ps());
  for (int element = 3; element >= 0; --element) {
    b.Set(element, std::log2(b.Get<float>(element)));
  }
  return b;
}
// 2 to the power of the integral part, built as a bit pattern, times a polynomial in the fraction.
inline Vector vexptefp(Vector b) {
  const __m128 integral = vrfim(b);
  const __m128 fraction = _mm_sub_ps(b, integral);
  const auto term = [fraction](float coefficient, __m128 rest) {
    return _mm_add_ps(_mm_set1_ps(coefficient), _mm_mul_ps(fraction, rest));
  };
  const __m128 power = term(
      1.0f,
      term(0.6931531f,
           term(0.24015361f, term(0.055826318f, term(0.00898934f, _mm_set1_ps(0.0018775767f))))));
  const __m128i exponent = _mm_slli_epi32(_mm_cvttps_epi32(integral), 23);
  const __m128i scale = _mm_add_epi32(exponent, _mm_set1_epi32(0x3F800000));
  const __m128 result = _mm_mul_ps(_mm_castsi128_ps(scale), power);
  // Beyond the exponents that exist.
  const __m128 too_large = _mm_cmpgt_ps(integral, _mm_set1_ps(127.0f));
  const __m128 too_small = _mm_cmplt_ps(integral, _mm_set1_ps(-126.0f));
  return _mm_andnot_ps(too_small, _mm_blendv_ps(result, _mm_set1_ps(INFINITY), too_large));
}

// Conversions scale by a power of two, `bits` being the binary digits after the point.
inline __m128 PowerOfTwo(int exponent) {
  return _mm_castsi128_ps(_mm_set1_epi32((127 + exponent) << 23));
}
inline Vector vcfsx(Vector b, int bits) {
  return _mm_mul_ps(_mm_cvtepi32_ps(b), PowerOfTwo(-bits));
}
inline Vector vcfux(Vector b, int bits) {
  // With the top bit set the exponent is known, and the upper 24 bits, rounded to even, complete
  // the pattern: as a negative number they count down from 2^32.
  const __m128i odd = _mm_and_si128(_mm_srli_epi32(b, 8), _mm_set1_epi32(1));
  const __m128i rounded = _mm_add_epi32(_mm_add_epi32(b, _mm_set1_epi32(0x7F)), odd);
  const __m128i large = _mm_add_epi32(_mm_srai_epi32(rounded, 8), _mm_set1_epi32(0x4F800000));
  const __m128 value = _mm_blendv_ps(_mm_cvtepi32_ps(b), _mm_castsi128_ps(large), b);
  return _mm_mul_ps(value, PowerOfTwo(-bits));
}
// The host's conversion gives 0x80000000 for whatever does not fit.
inline Vector vctsxs(Vector b, int bits) {
  const __m128 scaled = _mm_mul_ps(b, PowerOfTwo(bits));
  const __m128 too_large = _mm_cmpge_ps(scaled, PowerOfTwo(31));
  const __m128i limited = _mm_xor_si128(_mm_cvttps_epi32(scaled), _mm_castps_si128(too_large));
  return _mm_and_si128(limited, _mm_castps_si128(_mm_cmpord_ps(b, b)));
}
inline Vector vctuxs(Vector b, int bits) {
  // The maximum takes its second operand for a NaN.
  const __m128 scaled = _mm_max_ps(_mm_mul_ps(b, PowerOfTwo(bits)), _mm_setzero_ps());
  const __m128 large = _mm_cmpge_ps(scaled, PowerOfTwo(31));
  const __m128i low = _mm_cvttps_epi32(_mm_sub_ps(scaled, _mm_and_ps(large, PowerOfTwo(31))));
  const __m128i value = _mm_xor_si128(low, _mm_slli_epi32(_mm_castps_si128(large), 31));
  const __m128 too_large = _mm_cmpge_ps(scaled, PowerOfTwo(32));
  return _mm_or_si128(value, _mm_castps_si128(too_large));
}

inline Vector vcmpeqfp(Vector a, Vector b) { return _mm_cmpeq_ps(a, b); }
inline Vector vcmpgtfp(Vector a, Vector b) { return _mm_cmplt_ps(b, a); }
inline Vector vcmpgefp(Vector a, Vector b) { return _mm_cmple_ps(b, a); }

}  // namespace orvane::ppc
