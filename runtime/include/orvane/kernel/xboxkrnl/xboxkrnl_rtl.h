// What other exports use of the kernel's runtime library.
#pragma once

#include <orvane/system/guest_records.h>

#include <cstdint>

namespace orvane::kernel::xboxkrnl {

struct X_RTL_CRITICAL_SECTION {
  system::X_DISPATCHER_HEADER header;  // `absolute` is the spin count in units of 256
  be_i32 lock_count;                   // -1 when free
  be_i32 recursion_count;
  be_u32 owning_thread;
};
static_assert(sizeof(X_RTL_CRITICAL_SECTION) == 28);

// Leaves the list of waiting threads as it is: an event that is bound there is used again.
void brRtlInitializeCriticalSectionAndSpinCount(X_RTL_CRITICAL_SECTION* section,
                                                uint32_t guest_address, uint32_t spin_count);

}  // namespace orvane::kernel::xboxkrnl
