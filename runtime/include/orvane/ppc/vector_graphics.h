// vpkd3d128 and vupkd3d128: between vectors of floats and the formats of the graphics chip.
#pragma once

#include <orvane/ppc/context.h>
#include <smmintrin.h>

#include <cstdint>

namespace orvane::ppc {

// Half precision as the graphics chip has it: exponent 31 is an ordinary one, there are neither
// infinities nor NaNs. Infinities, NaNs and what is too large become the largest code.
inline uint16_t PackHalf(uint32_t single) {
  const uint32_t magnitude = single & 0x7FFFFFFF;
  const int exponent = magnitude >> 23;
  const uint32_t fraction = magnitude >> 13 & 0x3FF;  // cut off, not rounded
  const uint16_t sign = single >> 16 & 0x8000;
  constexpr uint32_t kLargest = 0x477FE000;  // 65504.0
  if (magnitude > kLargest) return sign | 0x7FFF;
  if (exponent >= 113) return sign | ((exponent - 112) << 10) | fraction;
  if (exponent >= 82) return sign | (fraction | 0x400) >> (113 - exponent);
  return sign;
}
// Elements 0 and 1 of b become the leftmost word of d.
inline Vector vpkd3d128_float16_2(Vector d, Vector b) {
  for (int i = 0; i < 2; ++i) d.Set(i, PackHalf(b.Get<uint32_t>(i)));
  return d;
}
// All of b becomes the left half of the result; the right one is zero.
inline Vector vpkd3d128_float16_4(Vector b) {
  Vector d = _mm_setzero_si128();
  for (int i = 0; i < 4; ++i) d.Set(i, PackHalf(b.Get<uint32_t>(i)));
  return d;
}

// Packed data is at the right end of b.
inline Vector vupkd3d128_float16_4(Vector b) {
  const __m128i half = _mm_cvtepu16_epi32(b);
  const __m128i sign = _mm_slli_epi32(_mm_and_si128(half, _mm_set1_epi32(0x8000)), 16);
  const __m128i bits = _mm_slli_epi32(_mm_and_si128(half, _mm_set1_epi32(0x7FFF)), 13);
  const __m128i magnitude = _mm_add_epi32(bits, _mm_set1_epi32(112 << 23));
  const __m128i no_exponent = _mm_cmplt_epi32(bits, _mm_set1_epi32(1 << 23));  // counts as zero
  return _mm_or_si128(sign, _mm_andnot_si128(no_exponent, magnitude));
}
// Red, green, blue, alpha, each as 1.0 plus the byte in units of 2^-23.
inline Vector vupkd3d128_d3dcolor(Vector b) {
  const __m128i bytes = _mm_shuffle_epi8(
      b, _mm_setr_epi8(3, -1, -1, -1, 0, -1, -1, -1, 1, -1, -1, -1, 2, -1, -1, -1));
  return _mm_or_si128(bytes, _mm_set1_epi32(0x3F800000));
}
// Two signed shorts, each as 3.0 plus the short in units of 2^-22; then 0.0 and 1.0.
inline Vector vupkd3d128_normshort2(Vector b) {
  const uint32_t packed = b.Get<uint32_t>(3);
  constexpr uint32_t kThree = 0x40400000, kOne = 0x3F800000;
  return _mm_set_epi32(kThree + int16_t(packed >> 16), kThree + int16_t(packed), 0, kOne);
}

}  // namespace orvane::ppc
