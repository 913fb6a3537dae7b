/*
 * Puts a guest critical section into its free state, with no owner and an unsignaled event.
 */
#include <orvane/kernel/xboxkrnl/xboxkrnl_rtl.h>

#include <algorithm>

namespace orvane::kernel::xboxkrnl {

void brRtlInitializeCriticalSectionAndSpinCount(X_RTL_CRITICAL_SECTION* section, uint32_t,
                                                uint32_t spin_count) {
  // Spins are stored in units of 256, rounded up: 10,000 gives 40. In 64 bits the added 255 cannot
  // wrap.
  const uint64_t spin_units = (uint64_t{spin_count} + 255) >> 8;
  section->header.type = system::X_DISPATCHER_HEADER::kSynchronizationEvent;
  section->header.absolute = static_cast<uint8_t>(std::min<uint64_t>(spin_units, 255));
  section->header.signal_state = 0;
  section->lock_count = -1;
  section->recursion_count = 0;
  section->owning_thread = 0;
}

}  // namespace orvane::kernel::xboxkrnl
