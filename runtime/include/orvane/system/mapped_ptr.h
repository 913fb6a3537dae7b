// Arguments of export bodies: guest pointers with both of their addresses, and short names for the
// types that signatures use.
#pragma once

#include <orvane/core/endian.h>

#include <cstdint>

namespace orvane {

// A guest pointer: null in the host sense when the guest passed 0.
template <typename T>
struct MappedPtr {
  T* host = nullptr;
  uint32_t guest_address = 0;

  explicit operator bool() const { return host != nullptr; }
  T* operator->() const { return host; }
  T* get() const { return host; }
  template <typename U = T>
  U& operator*() const {
    return *host;
  }
};

namespace kernel {

using u32 = uint32_t;
using u64 = uint64_t;
using mapped_void = MappedPtr<void>;
using mapped_u32 = MappedPtr<be_u32>;
using mapped_string = MappedPtr<char>;
using mapped_wstring = MappedPtr<be<char16_t>>;

}  // namespace kernel
}  // namespace orvane
