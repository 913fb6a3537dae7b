// What vector.h needs of SSE4.1; include that instead.
#pragma once

namespace compat::shader {
inline namespace COMPAT_INSTRUCTION_SET {

inline Words Select(Words mask, Words yes, Words no) {
  return (Words)_mm_blendv_epi8((__m128i)no, (__m128i)yes, (__m128i)mask);
}
inline uint32_t SignBits(Words value) {
  return _mm_movemask_ps((__m128)value);
}
// The second operand when one is NaN or both are zero.
inline Floats RawMin(Floats a, Floats b) {
  return _mm_min_ps(a, b);
}
inline Floats RawMax(Floats a, Floats b) {
  return _mm_max_ps(a, b);
}
inline Words IsNan(Floats value) {
  return (Words)_mm_cmpunord_ps(value, value);
}
// 0 where a factor is, whatever the other.
inline Floats GuardedProduct(Floats a, Floats b) {
  return (Floats)((Words)(a * b) & ~((Words)(a == 0.0f) | (Words)(b == 0.0f)));
}
template <int kMode>
inline Floats Round(Floats value) {
  return _mm_round_ps(value, kMode | _MM_FROUND_NO_EXC);
}
inline Floats SquareRoot(Floats value) {
  return _mm_sqrt_ps(value);
}
inline Floats IntToFloat(Words value) {
  return _mm_cvtepi32_ps((__m128i)value);
}
// 0x80000000 for NaN and everything out of range.
inline Words RawFloatToInt(Floats value) {
  return (Words)_mm_cvttps_epi32(value);
}
inline Words MinSigned(Words a, Words b) {
  return (Words)_mm_min_epi32((__m128i)a, (__m128i)b);
}
inline Words MaxSigned(Words a, Words b) {
  return (Words)_mm_max_epi32((__m128i)a, (__m128i)b);
}
inline Words MinUnsigned(Words a, Words b) {
  return (Words)_mm_min_epu32((__m128i)a, (__m128i)b);
}
inline Words MaxUnsigned(Words a, Words b) {
  return (Words)_mm_max_epu32((__m128i)a, (__m128i)b);
}
inline Words ShiftLeft(Words value, uint32_t count) {
  return (Words)_mm_sll_epi32((__m128i)value, _mm_cvtsi32_si128(static_cast<int>(count)));
}
inline Words ShiftRight(Words value, uint32_t count) {
  return (Words)_mm_srl_epi32((__m128i)value, _mm_cvtsi32_si128(static_cast<int>(count)));
}
inline Words ShiftRightSigned(Words value, uint32_t count) {
  return (Words)_mm_sra_epi32((__m128i)value, _mm_cvtsi32_si128(static_cast<int>(count)));
}
// A count per value, of up to 31: one conditional shift for each of its bits.
template <Words (*kShift)(Words, uint32_t)>
inline Words ShiftEach(Words value, Words count) {
  for (int bit = 4; bit >= 0; --bit) {
    value = (Words)_mm_blendv_ps((__m128)value, (__m128)kShift(value, 1u << bit),
                                 (__m128)ShiftLeft(count, 31 - bit));
  }
  return value;
}
inline Words ShiftLeft(Words value, Words count) {
  return ShiftEach<ShiftLeft>(value, count);
}
inline Words ShiftRight(Words value, Words count) {
  return ShiftEach<ShiftRight>(value, count);
}
inline Words ShiftRightSigned(Words value, Words count) {
  return ShiftEach<ShiftRightSigned>(value, count);
}
// The value of one pixel of each quad in all four.
template <int kFirst, int kSecond, int kThird, int kFourth>
inline Floats ShuffleQuads(Floats value) {
  return _mm_shuffle_ps(value, value, _MM_SHUFFLE(kFourth, kThird, kSecond, kFirst));
}
inline Words HalfToFloat(Words value) {
  const Words sign = (value & 0x8000) << 16;
  const Words rest = (value & 0x7FFF) << 13;
  // Denormal halves are integers times 2^-24; their conversion is exact.
  const Words tiny = (Words)(IntToFloat(value & 0x3FF) * 0x1p-24f);
  const Words normal = rest + (112u << 23);
  const Words special = (rest | 0x7F800000) | ((Words)((rest & 0x7FFFFF) != 0) & 0x400000);
  const Words exponent = value & 0x7C00;
  return sign |
         Select((Words)(exponent == 0), tiny, Select((Words)(exponent == 0x7C00), special, normal));
}
inline Words FloatToHalf(Words value) {
  const Words sign = value >> 16 & 0x8000;
  const Words magnitude = value & 0x7FFFFFFF;
  // To the nearest, halves to even: the carry may step into the exponent, and into infinity.
  const Words normal = (magnitude - (112u << 23) + 0xFFF + (magnitude >> 13 & 1)) >> 13;
  // Adding 0.5 leaves a multiple of 2^-24 in the lowest bits, rounded the same way.
  const Words tiny = (Words)((Floats)magnitude + 0.5f) - 0x3F000000;
  const Words nan = (magnitude >> 13 & 0x3FF) | 0x7E00;
  const Ints size = (Ints)magnitude;
  Words half = Select((Words)(size < 0x38800000), tiny, normal);
  half = Select((Words)(size >= 0x47800000), Broadcast(0x7C00u), half);
  half = Select((Words)(size > 0x7F800000), nan, half);
  return sign | half;
}
// The value times the scale to the nearest integer, halves up. Exact: doubles have room for it.
inline Words ScaledToInt(Floats value, double scale) {
  __m128i halves[2];
  for (int i = 0; i < 2; ++i) {
    const __m128 half = i ? _mm_movehl_ps(value, value) : value;
    const __m128d scaled = _mm_mul_pd(_mm_cvtps_pd(half), _mm_set1_pd(scale));
    halves[i] = _mm_cvttpd_epi32(_mm_add_pd(scaled, _mm_set1_pd(0.5)));
  }
  return (Words)_mm_unpacklo_epi64(halves[0], halves[1]);
}
// Exact: the quotient of two 32-bit numbers never rounds up to the next integer in a double.
inline Words Quotient(Words a, Words b) {
  const __m128i flip = _mm_set1_epi32(INT32_MIN);
  const __m128d bias = _mm_set1_pd(2147483648.0);
  __m128i halves[2];
  for (int i = 0; i < 2; ++i) {
    const auto half = [&](Words value) {
      const __m128i biased = _mm_xor_si128((__m128i)value, flip);
      return _mm_add_pd(_mm_cvtepi32_pd(i ? _mm_unpackhi_epi64(biased, biased) : biased), bias);
    };
    const __m128d quotient = _mm_floor_pd(_mm_div_pd(half(a), half(b)));
    halves[i] = _mm_cvttpd_epi32(_mm_sub_pd(quotient, bias));
  }
  return (Words)_mm_xor_si128(_mm_unpacklo_epi64(halves[0], halves[1]), flip);
}
inline Words HighProduct(Words a, Words b) {
  const __m128i even = _mm_mul_epu32((__m128i)a, (__m128i)b);
  const __m128i odd = _mm_mul_epu32(_mm_srli_epi64((__m128i)a, 32), _mm_srli_epi64((__m128i)b, 32));
  return (Words)_mm_blend_epi16(_mm_srli_epi64(even, 32), odd, 0xCC);
}

// The words with these numbers, 0 where the mask is clear. There is at least one word.
inline Words Gather(const uint8_t* words, Words numbers, Words mask) {
  const Words known = numbers & mask;
  const auto word = [&](int i) {
    int value;
    __builtin_memcpy(&value, words + size_t{known[i]} * 4, sizeof(value));
    return value;
  };
  return (Words)_mm_setr_epi32(word(0), word(1), word(2), word(3)) & mask;
}

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::shader
