// One typed value as the guest holds it: a profile setting, a session's property, a statistic.
#pragma once

#include <orvane/core/endian.h>

#include <cstdint>

namespace orvane::system::xam {

// Guests and peers may name types that are not here.
enum class UserDataType : uint8_t {
  kContext = 0,
  kInt32 = 1,
  kInt64 = 2,
  kDouble = 3,
  kUnicode = 4,
  kFloat = 5,
  kBinary = 6,
  kDateTime = 7,
};

// The type that the id of a setting or of a property names.
constexpr UserDataType TypeOfId(uint32_t id) {
  return static_cast<UserDataType>(id >> 28);
}

struct X_USER_DATA {
  // The value of a string or of binary data.
  struct Extent {
    be_u32 size;  // in bytes
    be_u32 address;
  };

  template <typename T>
  T Get() const {
    static_assert(sizeof(T) <= sizeof value);
    return LoadBigEndian<T>(value);
  }
  template <typename T>
  void Set(T number) {
    static_assert(sizeof(T) <= sizeof value);
    StoreBigEndian<T>(value, number);
  }
  Extent extent() const { return std::bit_cast<Extent>(value); }
  void set_extent(Extent extent) { std::memcpy(value, &extent, sizeof value); }

  UserDataType type;
  uint8_t padding[7];
  uint8_t value[8];
};
static_assert(sizeof(X_USER_DATA) == 16);

}  // namespace orvane::system::xam
