// How a game learns of what the system does: it makes a listener, and takes what has come from it.
#include <kernel/export_stubs.h>
#include <orvane/system/xnotify_listener.h>

#include <algorithm>
#include <atomic>

#include "kernel/xam/export_support.h"

namespace orvane::kernel::xam {
namespace {

using system::XNotifyListener;

// A game that asks for more is given this: 12 becomes 10, while 6 stays 6.
constexpr u32 kNewestVersion = 10;

// Both exports that create listeners end here. is_system goes into the log line only, and the
// listener is not told of it. The handle returned is the one that XNotifyGetNext looks up.
X_HANDLE brXamNotifyCreateListener(u64 mask, u32 is_system, u32 max_version) {
  max_version = std::min(max_version, kNewestVersion);
  const auto listener = system::make_object<XNotifyListener>(kernel_state());
  listener->Initialize(mask, max_version);
  log::Info(krnl_category(),
            "[NOTIFYTRACE] XamNotifyCreateListener mask={:016X} system={} max_version={} "
            "handle={:08X}",
            mask, is_system, max_version, listener->handle());
  return listener->handle();
}

// Games poll every frame.
void TraceEmptyPoll(uint64_t poll, u32 handle, u32 match_id) {
  // One count for all listeners together, so a second listener does not get 32 lines of its own.
  static std::atomic<uint64_t> empty_polls;
  const uint64_t empty = ++empty_polls;
  // Empty polls 1 to 32 are logged, 33 to 299 are not, and from 300 on each 300th is.
  if (empty > 32 && empty % 300 != 0) return;
  log::Info(krnl_category(),
            "[NOTIFYTRACE] XNotifyGetNext poll={} empty={} handle={:08X} match={:08X} result=0",
            poll, empty, handle, match_id);
}

}  // namespace

u32 XamNotifyCreateListener_entry(u64 mask, u32 max_version) {
  return brXamNotifyCreateListener(mask, 0, max_version);
}
ORVANE_EXPORT(XamNotifyCreateListener);

u32 XamNotifyCreateListenerInternal_entry(u64 mask, u32 is_system, u32 max_version) {
  return brXamNotifyCreateListener(mask, is_system, max_version);
}
ORVANE_EXPORT(XamNotifyCreateListenerInternal);

// An id of 0 matches any.
u32 XNotifyGetNext_entry(u32 handle, u32 match_id, mapped_u32 out_id, mapped_u32 out_parameter) {
  // Guest threads may poll at once, hence the atomic. The number is taken once, so that each line
  // logged for this call shows the same poll.
  static std::atomic<uint64_t> polls;
  const uint64_t poll = ++polls;
  // Cleared before the checks, so that a poll that brings nothing leaves zeros and not the values
  // of an earlier one.
  if (out_parameter) *out_parameter = 0;
  if (out_id) *out_id = 0;
  const auto listener = kernel_state()->object_table()->LookupObject<XNotifyListener>(handle);
  // The parameter is optional but the id is not. Without a place for the id nothing is dequeued,
  // so the notification stays for a later poll.
  if (!out_id || !listener) {
    log::Info(krnl_category(),
              "[NOTIFYTRACE] XNotifyGetNext poll={} handle={:08X} match={:08X} result=0 reason={}",
              poll, handle, match_id, out_id ? "invalid-listener" : "null-id");
    return 0;
  }

  // The overload that takes match_id fills in only the parameter, so id must already hold the
  // match. With a match of 0 the other overload writes both.
  uint32_t id = match_id, parameter = 0;
  if (!(match_id != 0 ? listener->DequeueNotification(match_id, &parameter)
                      : listener->DequeueNotification(&id, &parameter))) {
    TraceEmptyPoll(poll, handle, match_id);
    return 0;
  }
  *out_id = id;
  if (out_parameter) *out_parameter = parameter;
  log::Info(krnl_category(),
            "[NOTIFYTRACE] XNotifyGetNext poll={} handle={:08X} match={:08X} result=1 id={:08X} "
            "param={:08X}",
            poll, handle, match_id, id, parameter);
  return 1;
}
ORVANE_EXPORT(XNotifyGetNext);

ORVANE_EXPORT_CONSTANT(XNotifyDelayUI, 0);

void XNotifyPositionUI_entry() {}
ORVANE_EXPORT(XNotifyPositionUI);

}  // namespace orvane::kernel::xam

XAM_NOTIFY_STUBS;
