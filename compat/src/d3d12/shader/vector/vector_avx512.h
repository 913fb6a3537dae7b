// What vector.h needs of AVX-512; include that instead.
#pragma once

namespace compat::shader {
inline namespace COMPAT_INSTRUCTION_SET {

inline Words Select(Words mask, Words yes, Words no) {
  return (mask & yes) | (~mask & no);
}
inline uint32_t SignBits(Words value) {
  return _mm512_movepi32_mask((__m512i)value);
}
// The second operand when one is NaN or both are zero.
inline Floats RawMin(Floats a, Floats b) {
  return _mm512_min_ps(a, b);
}
inline Floats RawMax(Floats a, Floats b) {
  return _mm512_max_ps(a, b);
}
inline Words IsNan(Floats value) {
  return (Words)_mm512_movm_epi32(_mm512_cmp_ps_mask(value, value, _CMP_UNORD_Q));
}
// 0 where a factor is, whatever the other. The masks' own registers leave the vectors' to four
// components at a time.
inline Floats GuardedProduct(Floats a, Floats b) {
  const __mmask16 a_counts = _mm512_cmp_ps_mask(a, Floats{}, _CMP_NEQ_UQ);
  const __mmask16 both_count = _mm512_mask_cmp_ps_mask(a_counts, b, Floats{}, _CMP_NEQ_UQ);
  return _mm512_maskz_mul_ps(both_count, a, b);
}
template <int kMode>
inline Floats Round(Floats value) {
  return _mm512_roundscale_ps(value, kMode | _MM_FROUND_NO_EXC);
}
inline Floats SquareRoot(Floats value) {
  return _mm512_sqrt_ps(value);
}
inline Floats IntToFloat(Words value) {
  return _mm512_cvtepi32_ps((__m512i)value);
}
// 0x80000000 for NaN and everything out of range.
inline Words RawFloatToInt(Floats value) {
  return (Words)_mm512_cvttps_epi32(value);
}
inline Words MinSigned(Words a, Words b) {
  return (Words)_mm512_min_epi32((__m512i)a, (__m512i)b);
}
inline Words MaxSigned(Words a, Words b) {
  return (Words)_mm512_max_epi32((__m512i)a, (__m512i)b);
}
inline Words MinUnsigned(Words a, Words b) {
  return (Words)_mm512_min_epu32((__m512i)a, (__m512i)b);
}
inline Words MaxUnsigned(Words a, Words b) {
  return (Words)_mm512_max_epu32((__m512i)a, (__m512i)b);
}
// Counts of up to 31.
inline Words ShiftLeft(Words value, Words count) {
  return (Words)_mm512_sllv_epi32((__m512i)value, (__m512i)count);
}
inline Words ShiftRight(Words value, Words count) {
  return (Words)_mm512_srlv_epi32((__m512i)value, (__m512i)count);
}
inline Words ShiftRightSigned(Words value, Words count) {
  return (Words)_mm512_srav_epi32((__m512i)value, (__m512i)count);
}
inline Words ShiftLeft(Words value, uint32_t count) {
  return ShiftLeft(value, Broadcast(count));
}
inline Words ShiftRight(Words value, uint32_t count) {
  return ShiftRight(value, Broadcast(count));
}
inline Words ShiftRightSigned(Words value, uint32_t count) {
  return ShiftRightSigned(value, Broadcast(count));
}
// The value of one pixel of each quad in all four.
template <int kFirst, int kSecond, int kThird, int kFourth>
inline Floats ShuffleQuads(Floats value) {
  return _mm512_permute_ps(value, _MM_SHUFFLE(kFourth, kThird, kSecond, kFirst));
}
inline Words HalfToFloat(Words value) {
  return (Words)_mm512_cvtph_ps(_mm512_cvtepi32_epi16((__m512i)value));
}
inline Words FloatToHalf(Words value) {
  return (Words)_mm512_cvtepu16_epi32(_mm512_cvtps_ph((__m512)value, _MM_FROUND_TO_NEAREST_INT));
}
// The value times the scale to the nearest integer, halves up. Exact below 2^24: the only rounding
// is downwards, and passes no integer.
inline Words ScaledToInt(Floats value, double scale) {
  return RawFloatToInt(_mm512_fmadd_round_ps(value, Broadcast(static_cast<float>(scale)),
                                             Broadcast(0.5f),
                                             _MM_FROUND_TO_NEG_INF | _MM_FROUND_NO_EXC));
}
// Exact: the quotient of two 32-bit numbers never rounds up to the next integer in a double.
inline Words Quotient(Words a, Words b) {
  const auto divide = [](__m256i dividend, __m256i divisor) {
    return _mm512_cvttpd_epu32(_mm512_cvtepu32_pd(dividend) / _mm512_cvtepu32_pd(divisor));
  };
  const __m256i low =
      divide(_mm512_castsi512_si256((__m512i)a), _mm512_castsi512_si256((__m512i)b));
  const __m256i high =
      divide(_mm512_extracti64x4_epi64((__m512i)a, 1), _mm512_extracti64x4_epi64((__m512i)b, 1));
  return (Words)_mm512_inserti64x4(_mm512_castsi256_si512(low), high, 1);
}
inline Words HighProduct(Words a, Words b) {
  const __m512i even = _mm512_mul_epu32((__m512i)a, (__m512i)b);
  const __m512i odd =
      _mm512_mul_epu32(_mm512_srli_epi64((__m512i)a, 32), _mm512_srli_epi64((__m512i)b, 32));
  return (Words)_mm512_mask_blend_epi32(0xAAAA, _mm512_srli_epi64(even, 32), odd);
}

// The words with these numbers, 0 where the mask is clear. Numbers below 2^31.
inline Words Gather(const uint8_t* words, Words numbers, Words mask) {
  return (Words)_mm512_mask_i32gather_epi32(
      _mm512_setzero_si512(), _mm512_movepi32_mask((__m512i)mask), (__m512i)numbers, words, 4);
}

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::shader
