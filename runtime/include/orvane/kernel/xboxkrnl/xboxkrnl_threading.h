// What other exports need from the kernel: events, waits and status codes.
#pragma once

#include <orvane/core/endian.h>
#include <orvane/core/x_status.h>

#include <cstdint>

namespace orvane::kernel::xboxkrnl {

X_STATUS brNtSetEvent(X_HANDLE handle, be_u32* out_previous_state = nullptr);
X_STATUS brNtClearEvent(X_HANDLE handle);

// At most 64 handles. A wait type of 0 waits for all objects, any other for one, whose index is the
// result. The timeout is a guest timeout, null for no limit. After procedure calls ended the wait,
// those of the guest are delivered.
X_STATUS brNtWaitForMultipleObjectsEx(uint32_t count, const be_u32* handles, uint32_t wait_type,
                                      uint32_t processor_mode, uint32_t alertable,
                                      const int64_t* timeout);

// The error code that a game finds as its last error.
uint32_t brRtlNtStatusToDosError(X_STATUS status);

}  // namespace orvane::kernel::xboxkrnl
