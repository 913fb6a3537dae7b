// What all interfaces have in common: asking an object for another of its interfaces, and counting
// who uses it.
#pragma once

#include "guiddef.h"
#include "winerror.h"

#include <string_view>

namespace compat {

// Both sides of every interface are compiled from these headers, so a number made of the name will
// do.
constexpr IID InterfaceId(std::string_view name) {
  uint64_t low = 0xCBF29CE484222325;
  uint64_t high = 0x9AE16A3B2F90404F;
  for (const char character : name) {
    low = (low ^ static_cast<uint8_t>(character)) * 0x100000001B3;
    high = (high + static_cast<uint8_t>(character)) * 0x9E3779B97F4A7C15;
  }
  IID id{static_cast<DWORD>(low), static_cast<WORD>(low >> 32), static_cast<WORD>(low >> 48), {}};
  for (int i = 0; i < 8; ++i) id.Data4[i] = static_cast<BYTE>(high >> (8 * i));
  return id;
}

}  // namespace compat

// Follows each interface: its identifier, and what IID_PPV_ARGS finds it by.
#define COMPAT_INTERFACE_ID(name)                                 \
  inline constexpr IID IID_##name = ::compat::InterfaceId(#name); \
  constexpr const IID& CompatIdOf(name* const*) {                 \
    return IID_##name;                                            \
  }                                                               \
  static_assert(true)

// The two arguments that ask for whatever interface the pointer is of.
#define IID_PPV_ARGS(pointer) CompatIdOf(pointer), reinterpret_cast<void**>(pointer)

struct IUnknown {
  virtual HRESULT QueryInterface(REFIID id, void** object) = 0;
  virtual ULONG AddRef() = 0;
  virtual ULONG Release() = 0;

 protected:
  ~IUnknown() = default;  // Release does it.
};
COMPAT_INTERFACE_ID(IUnknown);
