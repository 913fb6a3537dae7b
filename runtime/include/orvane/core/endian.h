// Values stored big-endian in guest memory and in the console's file formats. They convert on
// every read and write, so nobody swaps bytes by hand.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <type_traits>

namespace orvane {

template <typename T>
constexpr T ByteSwap(T value) {
  static_assert(std::is_trivially_copyable_v<T>);
  if constexpr (sizeof(T) == 1) {
    return value;
  } else if constexpr (sizeof(T) == 2) {
    return std::bit_cast<T>(__builtin_bswap16(std::bit_cast<uint16_t>(value)));
  } else if constexpr (sizeof(T) == 4) {
    return std::bit_cast<T>(__builtin_bswap32(std::bit_cast<uint32_t>(value)));
  } else {
    static_assert(sizeof(T) == 8);
    return std::bit_cast<T>(__builtin_bswap64(std::bit_cast<uint64_t>(value)));
  }
}

inline constexpr int kBigEndian = 1;

// A value of type T in the given byte order. May lie at any address.
template <typename T, int kByteOrder = kBigEndian>
struct endian_store {
  static_assert(kByteOrder == kBigEndian);

  constexpr endian_store() = default;
  constexpr endian_store(T value) { set(value); }  // NOLINT: stands for the value itself

  constexpr operator T() const { return get(); }  // NOLINT
  constexpr T get() const { return ByteSwap(std::bit_cast<T>(bytes_)); }
  constexpr void set(T value) { bytes_ = std::bit_cast<Bytes>(ByteSwap(value)); }

  constexpr endian_store& operator=(T value) {
    set(value);
    return *this;
  }
  constexpr endian_store& operator+=(T value) { return *this = static_cast<T>(get() + value); }
  constexpr endian_store& operator-=(T value) { return *this = static_cast<T>(get() - value); }
  constexpr endian_store& operator|=(T value) { return *this = static_cast<T>(get() | value); }
  constexpr endian_store& operator&=(T value) { return *this = static_cast<T>(get() & value); }

 private:
  struct Bytes {
    uint8_t value[sizeof(T)];
  };
  Bytes bytes_{};
};

template <typename T>
using be = endian_store<T, kBigEndian>;

using be_u16 = be<uint16_t>;
using be_u32 = be<uint32_t>;
using be_u64 = be<uint64_t>;
using be_i16 = be<int16_t>;
using be_i32 = be<int32_t>;
using be_i64 = be<int64_t>;
using be_f32 = be<float>;
using be_f64 = be<double>;

// One big-endian value at any address.
template <typename T>
T LoadBigEndian(const void* from) {
  T value;
  std::memcpy(&value, from, sizeof value);
  return ByteSwap(value);
}
template <typename T>
void StoreBigEndian(void* to, std::type_identity_t<T> value) {
  value = ByteSwap(value);
  std::memcpy(to, &value, sizeof value);
}

}  // namespace orvane
