// The storage devices that games are told of. All content lies on the first.
#pragma once

#include <cstdint>
#include <string_view>

namespace orvane::kernel::xam {

inline constexpr uint32_t kAnyDevice = 0;
inline constexpr uint32_t kHardDiskDevice = 1;
inline constexpr uint32_t kContentAppId = 0xFE;

struct ContentDeviceDescriptor {
  uint32_t id;
  uint32_t type;
  uint64_t total_bytes;
  uint64_t free_bytes;
  std::u16string_view name;
};

// Null when there is none with that id.
const ContentDeviceDescriptor* FindContentDevice(uint32_t id);

}  // namespace orvane::kernel::xam
