#include "kernel/xam/net/net_support.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <orvane/kernel/xboxkrnl/xboxkrnl_threading.h>
#include <orvane/system/xthread.h>

#include <algorithm>

namespace orvane::kernel::xam {

std::string FormatHexPreview(std::span<const uint8_t> bytes) {
  constexpr size_t kLongest = 24;
  return fmt::format("{:02X}", fmt::join(bytes.first(std::min(bytes.size(), kLongest)), " "));
}

void SetGuestError(uint32_t error) {
  system::XThread::SetLastError(error);
}

void SignalIfEvent(X_HANDLE handle) {
  if (handle != 0) xboxkrnl::brNtSetEvent(handle);
}

}  // namespace orvane::kernel::xam
