// Integer and logical vector instructions, element by element. Saturation leaves no record.
#pragma once

#include <orvane/ppc/context.h>
#include <smmintrin.h>

#include <cstdint>

namespace orvane::ppc {

inline Vector vand(Vector a, Vector b) { return _mm_and_si128(a, b); }
inline Vector vandc(Vector a, Vector b) { return _mm_andnot_si128(b, a); }
inline Vector vor(Vector a, Vector b) { return _mm_or_si128(a, b); }
inline Vector vxor(Vector a, Vector b) { return _mm_xor_si128(a, b); }
inline Vector Not(Vector a) { return vandc(_mm_set1_epi32(-1), a); }
inline Vector vnor(Vector a, Vector b) { return Not(vor(a, b)); }
// b where the mask has ones, else a.
inline Vector vsel(Vector a, Vector b, Vector mask) { return vor(vandc(a, mask), vand(b, mask)); }

inline Vector vaddubm(Vector a, Vector b) { return _mm_add_epi8(a, b); }
inline Vector vadduhm(Vector a, Vector b) { return _mm_add_epi16(a, b); }
inline Vector vadduwm(Vector a, Vector b) { return _mm_add_epi32(a, b); }
inline Vector vsububm(Vector a, Vector b) { return _mm_sub_epi8(a, b); }
inline Vector vsubuhm(Vector a, Vector b) { return _mm_sub_epi16(a, b); }
inline Vector vsubuwm(Vector a, Vector b) { return _mm_sub_epi32(a, b); }

inline Vector vaddubs(Vector a, Vector b) { return _mm_adds_epu8(a, b); }
inline Vector vadduhs(Vector a, Vector b) { return _mm_adds_epu16(a, b); }
inline Vector vaddsbs(Vector a, Vector b) { return _mm_adds_epi8(a, b); }
inline Vector vaddshs(Vector a, Vector b) { return _mm_adds_epi16(a, b); }
inline Vector vsububs(Vector a, Vector b) { return _mm_subs_epu8(a, b); }
inline Vector vsubuhs(Vector a, Vector b) { return _mm_subs_epu16(a, b); }
inline Vector vsubsbs(Vector a, Vector b) { return _mm_subs_epi8(a, b); }
inline Vector vsubshs(Vector a, Vector b) { return _mm_subs_epi16(a, b); }

// The host has no saturating instructions for words.
inline Vector vadduws(Vector a, Vector b) { return _mm_add_epi32(a, _mm_min_epu32(b, Not(a))); }
inline Vector vsubuws(Vector a, Vector b) { return _mm_sub_epi32(_mm_max_epu32(a, b), b); }
// `overflow` is negative where the result has flipped its sign; the true one is that of a.
inline Vector LimitOverflow(Vector result, Vector a, Vector overflow) {
  const __m128i limit = _mm_xor_si128(_mm_srai_epi32(a, 31), _mm_set1_epi32(0x7FFFFFFF));
  return _mm_blendv_ps(result, _mm_castsi128_ps(limit), overflow);
}
inline Vector vaddsws(Vector a, Vector b) {
  const Vector sum = vadduwm(a, b);
  return LimitOverflow(sum, a, vandc(vxor(a, sum), vxor(a, b)));
}
inline Vector vsubsws(Vector a, Vector b) {
  const Vector difference = vsubuwm(a, b);
  return LimitOverflow(difference, a, vand(vxor(a, difference), vxor(a, b)));
}

inline Vector vmaxub(Vector a, Vector b) { return _mm_max_epu8(a, b); }
inline Vector vmaxuh(Vector a, Vector b) { return _mm_max_epu16(a, b); }
inline Vector vmaxuw(Vector a, Vector b) { return _mm_max_epu32(a, b); }
inline Vector vmaxsb(Vector a, Vector b) { return _mm_max_epi8(a, b); }
inline Vector vmaxsh(Vector a, Vector b) { return _mm_max_epi16(a, b); }
inline Vector vmaxsw(Vector a, Vector b) { return _mm_max_epi32(a, b); }
inline Vector vminub(Vector a, Vector b) { return _mm_min_epu8(a, b); }
inline Vector vminuh(Vector a, Vector b) { return _mm_min_epu16(a, b); }
inline Vector vminuw(Vector a, Vector b) { return _mm_min_epu32(a, b); }
inline Vector vminsb(Vector a, Vector b) { return _mm_min_epi8(a, b); }
inline Vector vminsh(Vector a, Vector b) { return _mm_min_epi16(a, b); }
inline Vector vminsw(Vector a, Vector b) { return _mm_min_epi32(a, b); }

// Shifts and rotations take their amount from the same element of b, of which only as many bits
// count as the element needs. The compilers' vector types do this lane by lane, and turn constant
// amounts into single host instructions.
template <typename T>
using Lanes [[gnu::vector_size(16), gnu::may_alias]] = T;
template <typename T>
inline Lanes<T> Amounts(Vector b) {
  return Lanes<T>(b.bits) & T(sizeof(T) * 8 - 1);
}
template <typename T>
inline Vector ShiftLeft(Vector a, Vector b) {
  return __m128i(Lanes<T>(a.bits) << Amounts<T>(b));
}
template <typename T>
inline Vector ShiftRight(Vector a, Vector b) {
  return __m128i(Lanes<T>(a.bits) >> Amounts<T>(b));
}
template <typename T>
inline Vector RotateLeft(Vector a, Vector b) {
  return vor(ShiftLeft<T>(a, b), ShiftRight<T>(a, __m128i(-Lanes<T>(b.bits))));
}
inline Vector vslb(Vector a, Vector b) { return ShiftLeft<uint8_t>(a, b); }
inline Vector vslh(Vector a, Vector b) { return ShiftLeft<uint16_t>(a, b); }
inline Vector vslw(Vector a, Vector b) { return ShiftLeft<uint32_t>(a, b); }
inline Vector vsrb(Vector a, Vector b) { return ShiftRight<uint8_t>(a, b); }
inline Vector vsrh(Vector a, Vector b) { return ShiftRight<uint16_t>(a, b); }
inline Vector vsrw(Vector a, Vector b) { return ShiftRight<uint32_t>(a, b); }
inline Vector vsrab(Vector a, Vector b) { return ShiftRight<int8_t>(a, b); }
inline Vector vsrah(Vector a, Vector b) { return ShiftRight<int16_t>(a, b); }
inline Vector vsraw(Vector a, Vector b) { return ShiftRight<int32_t>(a, b); }
inline Vector vrlb(Vector a, Vector b) { return RotateLeft<uint8_t>(a, b); }
inline Vector vrlh(Vector a, Vector b) { return RotateLeft<uint16_t>(a, b); }
inline Vector vrlw(Vector a, Vector b) { return RotateLeft<uint32_t>(a, b); }

// Compares give all ones where they hold. The unsigned orders have no host instruction: a is
// greater where the smaller of both is not a.
inline Vector vcmpequb(Vector a, Vector b) { return _mm_cmpeq_epi8(a, b); }
inline Vector vcmpequh(Vector a, Vector b) { return _mm_cmpeq_epi16(a, b); }
inline Vector vcmpequw(Vector a, Vector b) { return _mm_cmpeq_epi32(a, b); }
inline Vector vcmpgtsb(Vector a, Vector b) { return _mm_cmpgt_epi8(a, b); }
inline Vector vcmpgtsh(Vector a, Vector b) { return _mm_cmpgt_epi16(a, b); }
inline Vector vcmpgtsw(Vector a, Vector b) { return _mm_cmpgt_epi32(a, b); }
inline Vector vcmpgtub(Vector a, Vector b) { return Not(vcmpequb(vminub(a, b), a)); }
inline Vector vcmpgtuh(Vector a, Vector b) { return Not(vcmpequh(vminuh(a, b), a)); }
inline Vector vcmpgtuw(Vector a, Vector b) { return Not(vcmpequw(vminuw(a, b), a)); }

// The record forms of all compares, whose result says whether every element or none holds:
//   vcmpequw. v3,v4,v5    ctx.v3 = vcmpequw(ctx.v4, ctx.v5);
//                         ctx.cr6 = AllOrNone(ctx.v3);
inline ConditionField AllOrNone(Vector compared) {
  const int signs = _mm_movemask_epi8(compared);
  return {signs == 0xFFFF, 0, signs == 0, 0};
}

}  // namespace orvane::ppc
