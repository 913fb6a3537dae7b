// What vector.h needs of AVX2; include that instead.
#pragma once

namespace compat::shader {
inline namespace COMPAT_INSTRUCTION_SET {

inline Words Select(Words mask, Words yes, Words no) {
  return (Words)_mm256_blendv_epi8((__m256i)no, (__m256i)yes, (__m256i)mask);
}
inline uint32_t SignBits(Words value) {
  return _mm256_movemask_ps((__m256)value);
}
// The second operand when one is NaN or both are zero.
inline Floats RawMin(Floats a, Floats b) {
  return _mm256_min_ps(a, b);
}
inline Floats RawMax(Floats a, Floats b) {
  return _mm256_max_ps(a, b);
}
inline Words IsNan(Floats value) {
  return (Words)_mm256_cmp_ps(value, value, _CMP_UNORD_Q);
}
// 0 where a factor is, whatever the other.
inline Floats GuardedProduct(Floats a, Floats b) {
  return (Floats)((Words)(a * b) & ~((Words)(a == 0.0f) | (Words)(b == 0.0f)));
}
template <int kMode>
inline Floats Round(Floats value) {
  return _mm256_round_ps(value, kMode | _MM_FROUND_NO_EXC);
}
inline Floats SquareRoot(Floats value) {
  return _mm256_sqrt_ps(value);
}
inline Floats IntToFloat(Words value) {
  return _mm256_cvtepi32_ps((__m256i)value);
}
// 0x80000000 for NaN and everything out of range.
inline Words RawFloatToInt(Floats value) {
  return (Words)_mm256_cvttps_epi32(value);
}
inline Words MinSigned(Words a, Words b) {
  return (Words)_mm256_min_epi32((__m256i)a, (__m256i)b);
}
inline Words MaxSigned(Words a, Words b) {
  return (Words)_mm256_max_epi32((__m256i)a, (__m256i)b);
}
inline Words MinUnsigned(Words a, Words b) {
  return (Words)_mm256_min_epu32((__m256i)a, (__m256i)b);
}
inline Words MaxUnsigned(Words a, Words b) {
  return (Words)_mm256_max_epu32((__m256i)a, (__m256i)b);
}
// Counts of up to 31.
inline Words ShiftLeft(Words value, Words count) {
  return (Words)_mm256_sllv_epi32((__m256i)value, (__m256i)count);
}
inline Words ShiftRight(Words value, Words count) {
  return (Words)_mm256_srlv_epi32((__m256i)value, (__m256i)count);
}
inline Words ShiftRightSigned(Words value, Words count) {
  return (Words)_mm256_srav_epi32((__m256i)value, (__m256i)count);
}
inline Words ShiftLeft(Words value, uint32_t count) {
  return (Words)_mm256_sll_epi32((__m256i)value, _mm_cvtsi32_si128(static_cast<int>(count)));
}
inline Words ShiftRight(Words value, uint32_t count) {
  return (Words)_mm256_srl_epi32((__m256i)value, _mm_cvtsi32_si128(static_cast<int>(count)));
}
inline Words ShiftRightSigned(Words value, uint32_t count) {
  return (Words)_mm256_sra_epi32((__m256i)value, _mm_cvtsi32_si128(static_cast<int>(count)));
}
// The value of one pixel of each quad in all four.
template <int kFirst, int kSecond, int kThird, int kFourth>
inline Floats ShuffleQuads(Floats value) {
  return _mm256_permute_ps(value, _MM_SHUFFLE(kFourth, kThird, kSecond, kFirst));
}
inline Words HalfToFloat(Words value) {
  const __m256i low = _mm256_and_si256((__m256i)value, _mm256_set1_epi32(0xFFFF));
  const __m128i halves = _mm256_castsi256_si128(
      _mm256_permute4x64_epi64(_mm256_packus_epi32(low, low), _MM_SHUFFLE(3, 1, 2, 0)));
  return (Words)_mm256_cvtph_ps(halves);
}
inline Words FloatToHalf(Words value) {
  return (Words)_mm256_cvtepu16_epi32(_mm256_cvtps_ph((__m256)value, _MM_FROUND_TO_NEAREST_INT));
}
// The value times the scale to the nearest integer, halves up. Exact: doubles have room for it.
inline Words ScaledToInt(Floats value, double scale) {
  __m128i halves[2];
  for (int i = 0; i < 2; ++i) {
    const __m128 half = i ? _mm256_extractf128_ps(value, 1) : _mm256_castps256_ps128(value);
    const __m256d scaled = _mm256_mul_pd(_mm256_cvtps_pd(half), _mm256_set1_pd(scale));
    halves[i] = _mm256_cvttpd_epi32(_mm256_add_pd(scaled, _mm256_set1_pd(0.5)));
  }
  return (Words)_mm256_set_m128i(halves[1], halves[0]);
}
// Exact: the quotient of two 32-bit numbers never rounds up to the next integer in a double.
inline Words Quotient(Words a, Words b) {
  const __m256i flip = _mm256_set1_epi32(INT32_MIN);
  const __m256d bias = _mm256_set1_pd(2147483648.0);
  __m128i halves[2];
  for (int i = 0; i < 2; ++i) {
    const auto half = [&](Words value) {
      const __m256i biased = _mm256_xor_si256((__m256i)value, flip);
      const __m128i part = i ? _mm256_extracti128_si256(biased, 1) : _mm256_castsi256_si128(biased);
      return _mm256_add_pd(_mm256_cvtepi32_pd(part), bias);
    };
    const __m256d quotient = _mm256_floor_pd(_mm256_div_pd(half(a), half(b)));
    halves[i] = _mm256_cvttpd_epi32(_mm256_sub_pd(quotient, bias));
  }
  return (Words)_mm256_xor_si256(_mm256_set_m128i(halves[1], halves[0]), flip);
}
inline Words HighProduct(Words a, Words b) {
  const __m256i even = _mm256_mul_epu32((__m256i)a, (__m256i)b);
  const __m256i odd =
      _mm256_mul_epu32(_mm256_srli_epi64((__m256i)a, 32), _mm256_srli_epi64((__m256i)b, 32));
  return (Words)_mm256_blend_epi16(_mm256_srli_epi64(even, 32), odd, 0xCC);
}

// The words with these numbers, 0 where the mask is clear. Numbers below 2^31.
inline Words Gather(const uint8_t* words, Words numbers, Words mask) {
  return (Words)_mm256_mask_i32gather_epi32(_mm256_setzero_si256(),
                                            reinterpret_cast<const int*>(words), (__m256i)numbers,
                                            (__m256i)mask, 4);
}

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::shader
