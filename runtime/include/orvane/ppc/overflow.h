// Integer arithmetic that also reports an overflow: the instructions with an o at the end. Like the
// carry it is that of the low word, unless the instruction is for doublewords. xer.so remembers it
// until the guest clears it, and integer compares copy that.
#pragma once

#include <orvane/ppc/integer.h>

#include <cstdint>

namespace orvane::ppc {

inline void SetOverflow(Xer& xer, bool overflow) {
  xer.ov = overflow;
  xer.so |= overflow;
}
inline void SetOverflowOfSum(Xer& xer, uint64_t a, uint64_t b, uint8_t carry) {
  const int64_t sum = int64_t{int32_t(a)} + int32_t(b) + carry;
  SetOverflow(xer, sum != int32_t(sum));
}

inline uint64_t addo(Xer& xer, uint64_t a, uint64_t b) {
  SetOverflowOfSum(xer, a, b, 0);
  return a + b;
}
inline uint64_t subfo(Xer& xer, uint64_t a, uint64_t b) {
  SetOverflowOfSum(xer, ~a, b, 1);
  return b - a;
}
inline uint64_t nego(Xer& xer, uint64_t a) { return subfo(xer, a, 0); }

inline uint64_t addco(Xer& xer, uint64_t a, uint64_t b) {
  SetOverflowOfSum(xer, a, b, 0);
  return addc(xer, a, b);
}
inline uint64_t addeo(Xer& xer, uint64_t a, uint64_t b) {
  SetOverflowOfSum(xer, a, b, xer.ca);
  return adde(xer, a, b);
}
inline uint64_t addzeo(Xer& xer, uint64_t a) { return addeo(xer, a, 0); }
inline uint64_t addmeo(Xer& xer, uint64_t a) { return addeo(xer, a, ~uint64_t{0}); }
inline uint64_t subfco(Xer& xer, uint64_t a, uint64_t b) {
  SetOverflowOfSum(xer, ~a, b, 1);
  return subfc(xer, a, b);
}
inline uint64_t subfeo(Xer& xer, uint64_t a, uint64_t b) { return addeo(xer, ~a, b); }
inline uint64_t subfzeo(Xer& xer, uint64_t a) { return addeo(xer, ~a, 0); }
inline uint64_t subfmeo(Xer& xer, uint64_t a) { return addeo(xer, ~a, ~uint64_t{0}); }

inline uint64_t mullwo(Xer& xer, uint64_t a, uint64_t b) {
  const uint64_t product = mullw(a, b);
  SetOverflow(xer, product != extsw(product));
  return product;
}
inline uint64_t mulldo(Xer& xer, uint64_t a, uint64_t b) {
  int64_t product;
  SetOverflow(xer, __builtin_mul_overflow(int64_t(a), int64_t(b), &product));
  return product;
}

inline uint64_t divwo(Xer& xer, uint64_t a, uint64_t b) {
  SetOverflow(xer, !HasQuotient<int32_t>(a, b));
  return divw(a, b);
}
inline uint64_t divwuo(Xer& xer, uint64_t a, uint64_t b) {
  SetOverflow(xer, !HasQuotient<uint32_t>(a, b));
  return divwu(a, b);
}
inline uint64_t divdo(Xer& xer, uint64_t a, uint64_t b) {
  SetOverflow(xer, !HasQuotient<int64_t>(a, b));
  return divd(a, b);
}
inline uint64_t divduo(Xer& xer, uint64_t a, uint64_t b) {
  SetOverflow(xer, !HasQuotient<uint64_t>(a, b));
  return divdu(a, b);
}

}  // namespace orvane::ppc
