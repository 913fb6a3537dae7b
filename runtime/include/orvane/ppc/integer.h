// Integer arithmetic. Registers are 64 bits wide, but the carry is that of the low word.
#pragma once

#include <orvane/ppc/context.h>

#include <bit>
#include <cstdint>
#include <limits>
#include <type_traits>

namespace orvane::ppc {

// lis, addis: the immediate's sign fills the upper half.
inline uint64_t lis(uint64_t immediate) { return uint64_t(int16_t(immediate)) << 16; }
inline uint64_t addis(uint64_t a, uint64_t immediate) { return a + lis(immediate); }

inline uint64_t extsb(uint64_t s) { return int8_t(s); }
inline uint64_t extsh(uint64_t s) { return int16_t(s); }
inline uint64_t extsw(uint64_t s) { return int32_t(s); }
// A zero word gives 32, and in cntlzd below a zero doubleword gives 64.
inline uint64_t cntlzw(uint64_t s) { return std::countl_zero(uint32_t(s)); }
inline uint64_t cntlzd(uint64_t s) { return std::countl_zero(s); }

// Only the low words count, taken as signed. Both are widened first, so the product always fits in
// 64 bits and mulhw can shift its upper half down with the sign kept.
inline uint64_t mullw(uint64_t a, uint64_t b) { return int64_t{int32_t(a)} * int32_t(b); }
inline uint64_t mulhw(uint64_t a, uint64_t b) { return int64_t(mullw(a, b)) >> 32; }
inline uint64_t mulhwu(uint64_t a, uint64_t b) { return uint64_t{uint32_t(a)} * uint32_t(b) >> 32; }
inline uint64_t mulhd(uint64_t a, uint64_t b) {
  __extension__ using Wide = __int128;
  return uint64_t(Wide{int64_t(a)} * int64_t(b) >> 64);
}
inline uint64_t mulhdu(uint64_t a, uint64_t b) {
  __extension__ using Wide = unsigned __int128;
  return uint64_t(Wide{a} * b >> 64);
}

template <typename T>
inline bool HasQuotient(T a, T b) {
  if constexpr (std::is_signed_v<T>) {
    // The lowest value divided by -1 does not fit in T, and the host's division would fault on it
    // just as on a zero divisor.
    if (b == -1 && a == std::numeric_limits<T>::min()) return false;
  }
  return b != 0;
}
// A quotient that does not exist is 0; the game checks for it with traps of its own.
template <typename T>
inline T Divide(T a, T b) {
  return HasQuotient(a, b) ? a / b : 0;
}
// The quotient's upper half is cleared, not sign-filled: -6 / 2 gives 0x00000000FFFFFFFD.
inline uint64_t divw(uint64_t a, uint64_t b) { return uint32_t(Divide<int32_t>(a, b)); }
inline uint64_t divwu(uint64_t a, uint64_t b) { return Divide<uint32_t>(a, b); }
inline uint64_t divd(uint64_t a, uint64_t b) { return Divide<int64_t>(a, b); }
inline uint64_t divdu(uint64_t a, uint64_t b) { return Divide<uint64_t>(a, b); }

// The carry comes by value, so adde can pass xer.ca although it is overwritten here before the sum
// is formed.
inline uint64_t AddWithCarry(Xer& xer, uint64_t a, uint64_t b, uint8_t carry) {
  // Bit 32 of the widened low-word sum is the carry: 0xFFFFFFFF + 1 + 0 sets it. The result itself
  // is still the full 64-bit sum.
  xer.ca = (uint64_t{uint32_t(a)} + uint32_t(b) + carry) >> 32;
  return a + b + carry;
}
// addc, addic
inline uint64_t addc(Xer& xer, uint64_t a, uint64_t b) { return AddWithCarry(xer, a, b, 0); }
inline uint64_t adde(Xer& xer, uint64_t a, uint64_t b) { return AddWithCarry(xer, a, b, xer.ca); }
inline uint64_t addze(Xer& xer, uint64_t a) { return adde(xer, a, 0); }
// Adds -1, so the carry ends as 0 only when the low word of a and the incoming carry are both 0.
inline uint64_t addme(Xer& xer, uint64_t a) { return adde(xer, a, ~uint64_t{0}); }
// subfc, subfic
inline uint64_t subfc(Xer& xer, uint64_t a, uint64_t b) { return AddWithCarry(xer, ~a, b, 1); }
// b - a is ~a + b + 1, so a carry of 1 means no borrow: with a = 3 and b = 5 it gives 2 after a
// carry of 1, and 1 after a carry of 0.
inline uint64_t subfe(Xer& xer, uint64_t a, uint64_t b) { return adde(xer, ~a, b); }
inline uint64_t subfze(Xer& xer, uint64_t a) { return adde(xer, ~a, 0); }
inline uint64_t subfme(Xer& xer, uint64_t a) { return adde(xer, ~a, ~uint64_t{0}); }

}  // namespace orvane::ppc
