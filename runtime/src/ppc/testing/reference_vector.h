// The tests' model of a vector register: 16 bytes as the guest numbers them, element 0 leftmost.
#pragma once

#include "ppc/testing/reference_integer.h"

#include <orvane/ppc/context.h>

#include <cstdint>
#include <cstring>
#include <limits>

namespace orvane::ppc::reference {

using Quad = Bytes<16>;

// The host object holds the guest's bytes in the opposite order, so reversing all 16 brings guest
// byte 0 to the front.
inline Quad GuestBytes(const Vector& vector) {
  Quad result;
  std::memcpy(result.data(), &vector, sizeof result);
  std::reverse(result.begin(), result.end());
  return result;
}
// The inverse of GuestBytes. The parameter is a copy, so it can be reversed in place.
inline Vector FromGuestBytes(Quad bytes) {
  std::reverse(bytes.begin(), bytes.end());
  Vector result;
  std::memcpy(&result, bytes.data(), sizeof result);
  return result;
}

template <typename T>
inline constexpr int kElements = 16 / sizeof(T);

// The signedness of T decides how the element widens: the byte 0xFF is -1 as int8_t and 255 as
// uint8_t.
template <typename T>
int64_t Element(const Quad& from, int index) {
  Bytes<sizeof(T)> bytes;
  std::copy_n(from.begin() + index * sizeof(T), sizeof(T), bytes.begin());
  return reference::ToInteger(std::numeric_limits<T>::is_signed ? SignExtend(bytes)
                                                                : ZeroExtend(bytes));
}
// Keeps the low bytes of `value`, so results wrap around unless they went through Saturate first.
template <typename T>
void SetElement(Quad& to, int index, int64_t value) {
  const auto bytes = FromInteger<sizeof(T)>(value);
  std::copy_n(bytes.begin(), sizeof(T), to.begin() + index * sizeof(T));
}

// Both limits of T have to fit int64_t, which rules out uint64_t: its maximum would turn into -1.
template <typename T>
int64_t Saturate(int64_t value) {
  return std::clamp<int64_t>(value, std::numeric_limits<T>::min(), std::numeric_limits<T>::max());
}

// Each element of the result from those of the operands.
template <typename T, typename Operation>
Quad Each(const Quad& a, const Quad& b, Operation operation) {
  // Needs no initial value, because the elements together cover the 16 bytes.
  Quad result;
  for (int i = 0; i < kElements<T>; ++i) {
    SetElement<T>(result, i, operation(Element<T>(a, i), Element<T>(b, i)));
  }
  return result;
}

}  // namespace orvane::ppc::reference
