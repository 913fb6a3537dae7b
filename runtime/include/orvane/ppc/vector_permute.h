// Vector instructions that move elements about. The guest's element 0 is the host's last lane, so
// indices are mirrored and the guest's left operand is the host's high half. Immediates that choose
// lanes are template arguments.
#pragma once

#include <orvane/ppc/context.h>
#include <smmintrin.h>

#include <cstdint>

namespace orvane::ppc {

// Each control byte chooses one of the 32 bytes of a and b.
inline Vector vperm(Vector a, Vector b, Vector control) {
  const __m128i from_b = _mm_slli_epi32(control, 3);  // bit 4 becomes the sign, which blends
  const __m128i mirrored = _mm_andnot_si128(control, _mm_set1_epi8(15));
  return _mm_blendv_epi8(_mm_shuffle_epi8(a, mirrored), _mm_shuffle_epi8(b, mirrored), from_b);
}

template <int kBytes>
inline Vector vsldoi(Vector a, Vector b) {
  return _mm_alignr_epi8(a, b, 16 - kBytes);
}
// Shifts of the whole register, by octets and by the up to seven bits that remain. The last byte of
// b holds both amounts.
inline Vector vslo(Vector a, Vector b) {
  const int bytes = b.Get<uint8_t>(15) >> 3 & 15;
  const __m128i host_lane = _mm_setr_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
  return _mm_shuffle_epi8(a, _mm_sub_epi8(host_lane, _mm_set1_epi8(bytes)));
}
inline Vector vsro(Vector a, Vector b) {
  const int bytes = b.Get<uint8_t>(15) >> 3 & 15;
  // From 0x80 up the shuffle gives zero, which these reach just past the last byte.
  const __m128i host_lane =
      _mm_setr_epi8(112, 113, 114, 115, 116, 117, 118, 119, 120, 121, 122, 123, 124, 125, 126, 127);
  return _mm_shuffle_epi8(a, _mm_add_epi8(host_lane, _mm_set1_epi8(bytes)));
}
inline Vector vsl(Vector a, Vector b) {
  const int bits = b.Get<uint8_t>(15) & 7;
  const __m128i carried = _mm_srl_epi64(_mm_slli_si128(a, 8), _mm_cvtsi32_si128(64 - bits));
  return _mm_or_si128(_mm_sll_epi64(a, _mm_cvtsi32_si128(bits)), carried);
}
inline Vector vsr(Vector a, Vector b) {
  const int bits = b.Get<uint8_t>(15) & 7;
  const __m128i carried = _mm_sll_epi64(_mm_srli_si128(a, 8), _mm_cvtsi32_si128(64 - bits));
  return _mm_or_si128(_mm_srl_epi64(a, _mm_cvtsi32_si128(bits)), carried);
}

template <int kElement>
inline Vector vspltb(Vector b) {
  return _mm_shuffle_epi8(b, _mm_set1_epi8(15 - kElement));
}
template <int kElement>
inline Vector vsplth(Vector b) {
  return _mm_shuffle_epi8(b, _mm_set1_epi16((15 - 2 * kElement) << 8 | (14 - 2 * kElement)));
}
template <int kElement>
inline Vector vspltw(Vector b) {
  return _mm_shuffle_epi32(b, (3 - kElement) * 0x55);
}
inline Vector vspltisb(int immediate) { return _mm_set1_epi8(immediate); }
inline Vector vspltish(int immediate) { return _mm_set1_epi16(immediate); }
inline Vector vspltisw(int immediate) { return _mm_set1_epi32(immediate); }

// Two bits for each word of the result, from the left, name its source.
template <int kSources>
inline Vector vpermwi128(Vector b) {
  return _mm_shuffle_epi32(b, kSources ^ 0xFF);
}
// Rotates b left by some words and puts those that the mask selects, leftmost bit first, into d.
template <int kMask, int kWords>
inline Vector vrlimi128(Vector d, Vector b) {
  constexpr int kHalfwords = (kMask & 1) * 0x03 | (kMask >> 1 & 1) * 0x0C |
                             (kMask >> 2 & 1) * 0x30 | (kMask >> 3 & 1) * 0xC0;
  constexpr auto Source = [](int lane) { return ((lane - kWords) & 3) << (2 * lane); };
  constexpr int kLanes = Source(0) | Source(1) | Source(2) | Source(3);
  return _mm_blend_epi16(d, _mm_shuffle_epi32(b, kLanes), kHalfwords);
}

inline Vector vmrghb(Vector a, Vector b) { return _mm_unpackhi_epi8(b, a); }
inline Vector vmrghh(Vector a, Vector b) { return _mm_unpackhi_epi16(b, a); }
inline Vector vmrghw(Vector a, Vector b) { return _mm_unpackhi_epi32(b, a); }
inline Vector vmrglb(Vector a, Vector b) { return _mm_unpacklo_epi8(b, a); }
inline Vector vmrglh(Vector a, Vector b) { return _mm_unpacklo_epi16(b, a); }
inline Vector vmrglw(Vector a, Vector b) { return _mm_unpacklo_epi32(b, a); }

inline Vector vupkhsb(Vector b) { return _mm_cvtepi8_epi16(_mm_srli_si128(b, 8)); }
inline Vector vupkhsh(Vector b) { return _mm_cvtepi16_epi32(_mm_srli_si128(b, 8)); }
inline Vector vupklsb(Vector b) { return _mm_cvtepi8_epi16(b); }
inline Vector vupklsh(Vector b) { return _mm_cvtepi16_epi32(b); }

// Packs: first letter pair the source, last the result; s saturates, m cuts off. The host's packs
// take their source as signed, so unsigned ones are limited beforehand.
inline Vector vpkshss(Vector a, Vector b) { return _mm_packs_epi16(b, a); }
inline Vector vpkshus(Vector a, Vector b) { return _mm_packus_epi16(b, a); }
inline Vector vpkswss(Vector a, Vector b) { return _mm_packs_epi32(b, a); }
inline Vector vpkswus(Vector a, Vector b) { return _mm_packus_epi32(b, a); }
inline Vector vpkuhus(Vector a, Vector b) {
  const __m128i limit = _mm_set1_epi16(0xFF);
  return _mm_packus_epi16(_mm_min_epu16(b, limit), _mm_min_epu16(a, limit));
}
inline Vector vpkuwus(Vector a, Vector b) {
  const __m128i limit = _mm_set1_epi32(0xFFFF);
  return _mm_packus_epi32(_mm_min_epu32(b, limit), _mm_min_epu32(a, limit));
}
inline Vector vpkuhum(Vector a, Vector b) {
  const __m128i low = _mm_set1_epi16(0xFF);
  return _mm_packus_epi16(_mm_and_si128(b, low), _mm_and_si128(a, low));
}
inline Vector vpkuwum(Vector a, Vector b) {
  const __m128i low = _mm_set1_epi32(0xFFFF);
  return _mm_packus_epi32(_mm_and_si128(b, low), _mm_and_si128(a, low));
}

}  // namespace orvane::ppc
