// Guest memory as translated code sees it: big-endian, reached through the host address of guest
// address 0. Accesses are volatile, so that the compiler neither drops, joins nor widens them:
// another guest thread or a device may be at the other end.
#pragma once

#include <orvane/core/endian.h>

#include <cstdint>

namespace orvane::ppc {

// From here up the guest sees physical memory through pages whose view on the host begins one
// console page (4 KiB) further on.
inline constexpr uint32_t kShiftedHeapStart = 0xE0000000;
inline constexpr uint64_t kShiftedHeapOffset = 0x1000;

inline uint8_t* HostAddress(uint8_t* base, uint32_t address) {
  return base + (address + (address >= kShiftedHeapStart ? kShiftedHeapOffset : 0));
}

// Scalar accesses may lie at any address.
template <typename T>
struct GuestAccess {
  using Type [[gnu::aligned(1), gnu::may_alias]] = T;
};

// As the bytes lie in memory, without regard to their order.
template <typename T>
inline T LoadRaw(uint8_t* base, uint32_t address) {
  return *reinterpret_cast<const volatile typename GuestAccess<T>::Type*>(
      HostAddress(base, address));
}
template <typename T>
inline void StoreRaw(uint8_t* base, uint32_t address, T value) {
  *reinterpret_cast<volatile typename GuestAccess<T>::Type*>(HostAddress(base, address)) = value;
}

template <typename T>
inline T Load(uint8_t* base, uint32_t address) {
  return ByteSwap(LoadRaw<T>(base, address));
}
template <typename T>
inline void Store(uint8_t* base, uint32_t address, T value) {
  StoreRaw<T>(base, address, ByteSwap(value));
}

}  // namespace orvane::ppc
