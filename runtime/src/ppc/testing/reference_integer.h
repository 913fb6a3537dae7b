// An independent model of the console's registers for the tests: strings of big-endian bytes, whose
// bit 0 is the leftmost. It adds, multiplies and divides the way one does on paper, so that it
// shares neither arithmetic nor byte order with the code under test.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

namespace orvane::ppc::reference {

template <size_t kSize>
using Bytes = std::array<uint8_t, kSize>;
using Register = Bytes<8>;
using Word = Bytes<4>;

template <size_t kSize = 8>
Bytes<kSize> FromInteger(uint64_t value) {
  Bytes<kSize> result{};
  for (size_t i = kSize; i-- > 0; value >>= 8) result[i] = value & 0xFF;
  return result;
}
template <size_t kSize>
uint64_t ToInteger(const Bytes<kSize>& bytes) {
  uint64_t value = 0;
  for (const uint8_t byte : bytes) value = value * 256 + byte;
  return value;
}

template <size_t kSize>
bool Bit(const Bytes<kSize>& bytes, int index) {
  return bytes[index / 8] >> (7 - index % 8) & 1;
}
template <size_t kSize>
void SetBit(Bytes<kSize>& bytes, int index, bool value) {
  const uint8_t mask = 0x80 >> index % 8;
  bytes[index / 8] = value ? bytes[index / 8] | mask : bytes[index / 8] & ~mask;
}

// Cuts off on the left, or fills up there.
template <size_t kTo, size_t kFrom>
Bytes<kTo> Resize(const Bytes<kFrom>& from, bool is_signed) {
  Bytes<kTo> result;
  result.fill(is_signed && Bit(from, 0) ? 0xFF : 0);
  for (size_t i = 0; i < std::min(kTo, kFrom); ++i) result[kTo - 1 - i] = from[kFrom - 1 - i];
  return result;
}
inline Word Low(const Register& from) {
  return Resize<4>(from, false);
}
template <size_t kFrom>
Register SignExtend(const Bytes<kFrom>& from) {
  return Resize<8>(from, true);
}
template <size_t kFrom>
Register ZeroExtend(const Bytes<kFrom>& from) {
  return Resize<8>(from, false);
}

template <size_t kSize>
Bytes<kSize> Not(Bytes<kSize> bytes) {
  for (uint8_t& byte : bytes) byte = 255 - byte;
  return bytes;
}

template <size_t kSize>
struct Sum {
  Bytes<kSize> value;
  bool carry;
};
template <size_t kSize>
Sum<kSize> Add(const Bytes<kSize>& a, const Bytes<kSize>& b, int carry) {
  Sum<kSize> sum;
  for (size_t i = kSize; i-- > 0;) {
    const int digit = a[i] + b[i] + carry;
    sum.value[i] = digit % 256;
    carry = digit / 256;
  }
  sum.carry = carry;
  return sum;
}
template <size_t kSize>
Bytes<kSize> Subtract(const Bytes<kSize>& a, const Bytes<kSize>& b) {
  return Add(a, Not(b), 1).value;
}
template <size_t kSize>
Bytes<kSize> Negate(const Bytes<kSize>& a) {
  return Subtract(Bytes<kSize>{}, a);
}

// As many bytes as the operands have. The full product is that of the extended operands.
template <size_t kSize>
Bytes<kSize> Multiply(const Bytes<kSize>& a, const Bytes<kSize>& b) {
  Bytes<kSize> product{};
  for (size_t i = 0; i < kSize; ++i) {
    int carry = 0;
    for (size_t k = 0; i + k < kSize; ++k) {
      uint8_t& place = product[kSize - 1 - i - k];
      const int digit = place + a[kSize - 1 - i] * b[kSize - 1 - k] + carry;
      place = digit % 256;
      carry = digit / 256;
    }
  }
  return product;
}
template <size_t kSize>
Bytes<kSize> HighProduct(const Bytes<kSize>& a, const Bytes<kSize>& b, bool is_signed) {
  const auto product = Multiply(Resize<2 * kSize>(a, is_signed), Resize<2 * kSize>(b, is_signed));
  Bytes<kSize> high;
  std::copy_n(product.begin(), kSize, high.begin());
  return high;
}

// Big-endian bytes compare like words in a dictionary, once the sign is out of the way.
template <size_t kSize>
int Compare(Bytes<kSize> a, Bytes<kSize> b, bool is_signed) {
  if (is_signed) {
    a[0] ^= 0x80;
    b[0] ^= 0x80;
  }
  return a < b ? -1 : a > b ? 1 : 0;
}

template <size_t kSize>
Bytes<kSize> ShiftLeftByOne(const Bytes<kSize>& bytes, bool next) {
  return Add(bytes, bytes, next).value;
}
template <size_t kSize>
Bytes<kSize> DivideUnsigned(const Bytes<kSize>& a, const Bytes<kSize>& b) {
  Bytes<kSize> quotient{};
  Bytes<kSize + 1> rest{};
  const auto divisor = Resize<kSize + 1>(b, false);
  for (int i = 0; i < int(kSize) * 8; ++i) {
    rest = ShiftLeftByOne(rest, Bit(a, i));
    if (rest >= divisor) {
      rest = Subtract(rest, divisor);
      SetBit(quotient, i, true);
    }
  }
  return quotient;
}
// 0 where no quotient exists.
template <size_t kSize>
Bytes<kSize> Divide(const Bytes<kSize>& a, const Bytes<kSize>& b, bool is_signed) {
  if (b == Bytes<kSize>{}) return b;
  if (!is_signed) return DivideUnsigned(a, b);
  const auto quotient = DivideUnsigned(Bit(a, 0) ? Negate(a) : a, Bit(b, 0) ? Negate(b) : b);
  if (Bit(a, 0) != Bit(b, 0)) return Negate(quotient);
  return Bit(quotient, 0) ? Bytes<kSize>{} : quotient;
}

template <size_t kSize>
Bytes<kSize> RotateLeft(const Bytes<kSize>& bytes, int amount) {
  Bytes<kSize> result{};
  for (int i = 0; i < int(kSize) * 8; ++i) {
    SetBit(result, i, Bit(bytes, (i + amount) % (int(kSize) * 8)));
  }
  return result;
}
// Positive amounts shift left, negative ones right.
template <size_t kSize>
Bytes<kSize> Shift(const Bytes<kSize>& bytes, int left, bool fill) {
  Bytes<kSize> result{};
  for (int i = 0; i < int(kSize) * 8; ++i) {
    const int from = i + left;
    SetBit(result, i, from >= 0 && from < int(kSize) * 8 ? Bit(bytes, from) : fill);
  }
  return result;
}
template <size_t kSize>
int LeadingZeros(const Bytes<kSize>& bytes) {
  int count = 0;
  while (count < int(kSize) * 8 && !Bit(bytes, count)) ++count;
  return count;
}

// Takes the bits from `begin` round to `end` from one register, the others from the second.
inline Register Choose(const Register& inside, const Register& outside, int begin, int end) {
  Register result = outside;
  for (int i = begin;; i = (i + 1) % 64) {
    SetBit(result, i, Bit(inside, i));
    if (i == end) return result;
  }
}

}  // namespace orvane::ppc::reference
