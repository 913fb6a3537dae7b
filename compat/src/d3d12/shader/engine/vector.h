// The widest vectors of the instruction set that a file is compiled for, under the same names:
// eight values with AVX2, four with SSE4.1. Both give the same results, bit for bit.
//
// Everything here stands in a namespace of the instruction set's own. Without it the linker could
// hand code for the newer processor to the older one.
#pragma once

#include <immintrin.h>

#include <cstddef>
#include <cstdint>

#ifdef __AVX2__
#define COMPAT_INSTRUCTION_SET avx2
#else
#define COMPAT_INSTRUCTION_SET sse41
#endif

namespace compat::shader {
inline namespace COMPAT_INSTRUCTION_SET {

#ifdef __AVX2__
constexpr int kVectorBytes = 32;
#else
constexpr int kVectorBytes = 16;
#endif

constexpr int kVectorWidth = kVectorBytes / 4;

typedef float Floats __attribute__((vector_size(kVectorBytes)));
typedef int32_t Ints __attribute__((vector_size(kVectorBytes)));
typedef uint32_t Words __attribute__((vector_size(kVectorBytes)));

inline Words Broadcast(uint32_t value) {
  return value - Words{};
}
inline Floats Broadcast(float value) {
  return value - Floats{};
}

inline constexpr float kTwoTo31 = 2147483648.0f;
inline constexpr float kTwoTo32 = 4294967296.0f;

#ifdef __AVX2__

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

#else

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

#endif

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::shader
