// The socket library's events, which are the kernel's, with results in its own manner.
#include <orvane/kernel/xboxkrnl/xboxkrnl_threading.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xevent.h>

#include "kernel/xam/net/net_support.h"

namespace orvane::kernel::xam {
namespace {

constexpr u32 kWaitForever = UINT32_MAX;
constexpr u32 kWaitFailed = UINT32_MAX;
constexpr uint32_t kWaitForAll = 0;
constexpr uint32_t kWaitForAny = 1;
constexpr uint32_t kUserMode = 1;
constexpr X_STATUS kStatusAlerted = 0x101;
constexpr int64_t kTicksPerMillisecond = 10'000;

bool Check(X_STATUS status) {
  if (XFailed(status)) SetGuestError(xboxkrnl::brRtlNtStatusToDosError(status));
  return XSucceeded(status);
}

}  // namespace

u32 NetDll_WSACreateEvent_entry() {
  const auto event = system::make_object<system::XEvent>(system::kernel_state());
  event->Initialize(/*manual_reset=*/true, /*initial_state=*/false);
  return event->handle();
}
ORVANE_EXPORT(NetDll_WSACreateEvent);

u32 NetDll_WSACloseEvent_entry(u32 handle) {
  return Check(system::kernel_state()->object_table()->ReleaseHandle(handle));
}
ORVANE_EXPORT(NetDll_WSACloseEvent);

u32 NetDll_WSASetEvent_entry(u32 handle) {
  return Check(xboxkrnl::brNtSetEvent(handle));
}
ORVANE_EXPORT(NetDll_WSASetEvent);

u32 NetDll_WSAResetEvent_entry(u32 handle) {
  return Check(xboxkrnl::brNtClearEvent(handle));
}
ORVANE_EXPORT(NetDll_WSAResetEvent);

// The index of the event that ended the wait, or the status of a timeout or a procedure call.
u32 NetDll_WSAWaitForMultipleEvents_entry(u32 count, mapped_u32 handles, u32 wait_for_all,
                                          u32 milliseconds, u32 alertable) {
  const int64_t timeout = -kTicksPerMillisecond * milliseconds;
  X_STATUS status;
  do {
    status = xboxkrnl::brNtWaitForMultipleObjectsEx(
        count, handles.get(), wait_for_all ? kWaitForAll : kWaitForAny, kUserMode, alertable,
        milliseconds == kWaitForever ? nullptr : &timeout);
  } while (status == kStatusAlerted);
  return Check(status) ? status : kWaitFailed;
}
ORVANE_EXPORT(NetDll_WSAWaitForMultipleEvents);

// Accepted, though no socket ever sets an event by itself.
u32 NetDll_WSAEventSelect_entry() {
  SetGuestError(0);
  return 0;
}
ORVANE_EXPORT(NetDll_WSAEventSelect);

}  // namespace orvane::kernel::xam
