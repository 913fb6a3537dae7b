// Shifts, rotations and the masks that come with them. Bit 0 is the leftmost of 64.
#pragma once

#include <orvane/ppc/context.h>

#include <algorithm>
#include <bit>
#include <cstdint>

namespace orvane::ppc {

// Ones from bit `begin` to bit `end`, round the right edge when `end` lies before `begin`.
constexpr uint64_t Mask(int begin, int end) {
  const uint64_t from_begin = ~uint64_t{0} >> begin;
  const uint64_t behind_end = end == 63 ? 0 : ~uint64_t{0} >> (end + 1);
  return begin <= end ? from_begin ^ behind_end : from_begin | ~behind_end;
}

// The low word rotated, in both halves of the register.
inline uint64_t RotateWord(uint64_t s, int left) {
  const uint64_t word = std::rotl(uint32_t(s), left);
  return word << 32 | word;
}

inline uint64_t rlwinm(uint64_t s, int left, int begin, int end) {
  return RotateWord(s, left) & Mask(begin + 32, end + 32);
}
inline uint64_t rlwnm(uint64_t s, uint64_t b, int begin, int end) {
  return rlwinm(s, b & 31, begin, end);
}
// Keeps the bits of `a` outside the mask.
inline uint64_t rlwimi(uint64_t a, uint64_t s, int left, int begin, int end) {
  const uint64_t mask = Mask(begin + 32, end + 32);
  return (RotateWord(s, left) & mask) | (a & ~mask);
}

inline uint64_t rldicl(uint64_t s, int left, int begin) {
  return std::rotl(s, left) & Mask(begin, 63);
}
inline uint64_t rldicr(uint64_t s, int left, int end) { return std::rotl(s, left) & Mask(0, end); }
inline uint64_t rldic(uint64_t s, int left, int begin) {
  return std::rotl(s, left) & Mask(begin, 63 - left);
}
inline uint64_t rldimi(uint64_t a, uint64_t s, int left, int begin) {
  const uint64_t mask = Mask(begin, 63 - left);
  return (std::rotl(s, left) & mask) | (a & ~mask);
}
inline uint64_t rldcl(uint64_t s, uint64_t b, int begin) { return rldicl(s, b & 63, begin); }
inline uint64_t rldcr(uint64_t s, uint64_t b, int end) { return rldicr(s, b & 63, end); }

// Shift amounts have one bit more than the operand needs; what lies beyond shifts everything out.
inline uint64_t slw(uint64_t s, uint64_t b) { return b & 32 ? 0 : uint32_t(s) << (b & 31); }
inline uint64_t srw(uint64_t s, uint64_t b) { return b & 32 ? 0 : uint32_t(s) >> (b & 31); }
inline uint64_t sld(uint64_t s, uint64_t b) { return b & 64 ? 0 : s << (b & 63); }
inline uint64_t srd(uint64_t s, uint64_t b) { return b & 64 ? 0 : s >> (b & 63); }

// sraw, srawi; srad, sradi. The carry tells whether a negative value lost any ones.
inline uint64_t srad(Xer& xer, uint64_t s, uint64_t b) {
  const int64_t value = int64_t(s);
  const int amount = std::min<int>(b & 127, 63);
  const int64_t result = value >> amount;
  xer.ca = value < 0 && (b & 64 || uint64_t(result) << amount != s);
  return result;
}
inline uint64_t sraw(Xer& xer, uint64_t s, uint64_t b) {
  return srad(xer, int64_t{int32_t(s)}, b & 63);
}

}  // namespace orvane::ppc
