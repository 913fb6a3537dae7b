// Waits of the guest, on the waits of the host.
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/platform/clock.h>
#include <orvane/platform/event.h>
#include <orvane/platform/thread.h>
#include <orvane/system/thread_state.h>
#include <orvane/system/xobject.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <unordered_map>
#include <vector>

ORVANE_CVAR(bool, kernel_wait_trace, false, "Kernel",
            "Trace potentially blocking kernel object waits");

namespace orvane::system {
namespace {

constexpr uint32_t kNoLimit = 0xFFFFFFFF;

// Stands in where an object has nothing to wait for.
thread::WaitHandle* AlwaysSignaled() {
  // Created on first use and never freed, so the pointer stays valid for waits late in shutdown.
  // Its reset is manual, so a satisfied wait leaves it set and many threads can share it.
  static thread::Event* const event = thread::Event::CreateManualResetEvent(true).release();
  return event;
}

// Who waits, as the trace shows it.
struct Waiter {
  uint32_t thread_id = 0;
  uint32_t lr = 0, ctr = 0, r1 = 0, r3 = 0;

  // Without a thread state or context the fields keep their zeros.
  Waiter() {
    const ThreadState* const state = ThreadState::Get();
    if (!state || !state->context()) return;
    const PPCContext& context = *state->context();
    thread_id = state->thread_id();
    lr = static_cast<uint32_t>(context.lr);
    ctr = static_cast<uint32_t>(context.ctr);
    r1 = static_cast<uint32_t>(context.r1);
    r3 = static_cast<uint32_t>(context.r3);
  }
};

// The number under which the wait is traced, or 0.
uint64_t StartTrace(X_HANDLE handle, const int64_t* timeout) {
  // Counting starts at 1, which leaves 0 free to mean an untraced wait. A timeout of 0 only polls
  // and draws no number; a wait that ShouldTraceWait turns down has drawn one, so gaps in the log
  // are normal.
  static constinit std::atomic<uint64_t> last_sequence{0};
  if (!cvars::kernel_wait_trace() || (timeout && *timeout == 0)) return 0;
  const uint64_t sequence = ++last_sequence;
  return ShouldTraceWait(sequence, handle) ? sequence : 0;
}

uint64_t TracedTimeout(const int64_t* timeout) {
  return timeout ? static_cast<uint64_t>(*timeout) : UINT64_MAX;
}

}  // namespace

// Negative timeouts are relative, in units of 100 ns: -50'000 gives 5 ms, and -9'999 rounds down
// to 0. Zero and positive values give 0. The cast comes before the negation because negating
// INT64_MIN as a signed number would overflow.
uint64_t GuestTimeoutToMilliseconds(int64_t timeout) {
  return timeout < 0 ? -static_cast<uint64_t>(timeout) / 10'000 : 0;
}

uint32_t HostTimeoutOf(const int64_t* timeout) {
  if (!timeout) return kNoLimit;
  const uint64_t milliseconds = GuestTimeoutToMilliseconds(*timeout);
  // Clamped before it is narrowed, as 2^32 ms would otherwise wrap to 0 and turn a very long wait
  // into a poll.
  return Clock::ScaleGuestMillis(static_cast<uint32_t>(std::min<uint64_t>(milliseconds, kNoLimit)));
}

// Lets through waits 1 to 64, then every 5000th and the first four others on a handle. The early
// return skips the count, so a handle waited on during the first 64 still has its four left at
// wait 65.
bool ShouldTraceWait(uint64_t sequence, X_HANDLE handle) {
  constexpr uint64_t kTracedAtFirst = 64;
  constexpr uint64_t kTracedAlways = 5000;
  constexpr uint32_t kTracedForHandle = 4;
  static std::mutex mutex;
  static std::unordered_map<X_HANDLE, uint32_t> waits;
  if (sequence <= kTracedAtFirst || sequence % kTracedAlways == 0) return true;
  std::lock_guard guard(mutex);
  return ++waits[handle] <= kTracedForHandle;
}

// The index is added to the base status: when the object at index 2 ends a wait-any, the guest
// gets X_STATUS_SUCCESS + 2 and learns from it which one it was. Callbacks run on success only, so
// a timeout or an abandoned wait reaches none of the objects.
X_STATUS XObject::EndWait(thread::WaitResult result, std::span<XObject* const> satisfied,
                          size_t index) {
  switch (result) {
    case thread::WaitResult::kSuccess:
      for (XObject* const object : satisfied) object->WaitCallback();
      return X_STATUS_SUCCESS + static_cast<X_STATUS>(index);
    case thread::WaitResult::kUserCallback:
      return X_STATUS_USER_APC;
    case thread::WaitResult::kTimeout:
      // A guest loop that polls with a zero timeout comes through here on each miss; yielding
      // gives the thread it waits for a chance to run.
      thread::MaybeYield();
      return X_STATUS_TIMEOUT;
    case thread::WaitResult::kAbandoned:
      return X_STATUS_ABANDONED_WAIT_0 + static_cast<X_STATUS>(index);
    case thread::WaitResult::kFailed:
      break;
  }
  return X_STATUS_UNSUCCESSFUL;
}

X_STATUS XObject::Wait(uint32_t wait_reason, uint32_t processor_mode, uint32_t alertable,
                       const int64_t* timeout) {
  thread::WaitHandle* const host_object = GetWaitHandle();
  // Without a host handle the wait succeeds at once, untraced and without a WaitCallback.
  if (!host_object) return X_STATUS_SUCCESS;

  const uint64_t trace = StartTrace(handle(), timeout);
  if (trace != 0) {
    const Waiter waiter;
    log::Info(log::sys_category(),
              "[WAITTRACE] ENTER single seq={} thid={} lr={:08X} ctr={:08X} r1={:08X} r3={:08X} "
              "handle={:08X} type={} guest={:08X} reason={} mode={} alertable={} timeout={:016X}",
              trace, waiter.thread_id, waiter.lr, waiter.ctr, waiter.r1, waiter.r3, handle(),
              NameOf(type_), guest_object_, wait_reason, processor_mode, alertable,
              TracedTimeout(timeout));
  }
  // EndWait takes a span, which needs the address of a pointer, and "this" has none.
  XObject* const self = this;
  const X_STATUS status =
      EndWait(thread::Wait(host_object, alertable != 0, HostTimeoutOf(timeout)), {&self, 1});
  if (trace != 0) {
    log::Info(log::sys_category(), "[WAITTRACE] EXIT  single seq={} result={:08X}", trace, status);
  }
  return status;
}

X_STATUS XObject::SignalAndWait(XObject* signal_object, XObject* wait_object, uint32_t wait_reason,
                                uint32_t processor_mode, uint32_t alertable,
                                const int64_t* timeout) {
  thread::WaitHandle* const to_signal = signal_object->GetWaitHandle();
  thread::WaitHandle* const to_wait_on = wait_object->GetWaitHandle();

  const uint64_t trace = StartTrace(wait_object->handle(), timeout);
  if (trace != 0) {
    const Waiter waiter;
    log::Info(log::sys_category(),
              "[WAITTRACE] ENTER signal-wait seq={} thid={} lr={:08X} ctr={:08X} r1={:08X} "
              "r3={:08X} signal={:08X}/{} wait={:08X}/{} reason={} mode={} alertable={} "
              "timeout={:016X}",
              trace, waiter.thread_id, waiter.lr, waiter.ctr, waiter.r1, waiter.r3,
              signal_object->handle(), NameOf(signal_object->type_), wait_object->handle(),
              NameOf(wait_object->type_), wait_reason, processor_mode, alertable,
              TracedTimeout(timeout));
  }
  // A missing handle on either side is replaced by the event that is always set: signaling it
  // changes nothing, and waiting on it does not block. Unlike in Wait, an object without a handle
  // still gets its WaitCallback on success.
  const X_STATUS status = EndWait(thread::SignalAndWait(to_signal ? to_signal : AlwaysSignaled(),
                                                        to_wait_on ? to_wait_on : AlwaysSignaled(),
                                                        alertable != 0, HostTimeoutOf(timeout)),
                                  {&wait_object, 1});
  if (trace != 0) {
    log::Info(log::sys_category(), "[WAITTRACE] EXIT  signal-wait seq={} result={:08X}", trace,
              status);
  }
  return status;
}

X_STATUS XObject::WaitMultiple(std::span<XObject* const> objects, uint32_t wait_type,
                               uint32_t wait_reason, uint32_t processor_mode, uint32_t alertable,
                               const int64_t* timeout) {
  const bool wait_all = wait_type == 0;
  std::vector<thread::WaitHandle*> host_objects;
  // Wait-any needs host and guest indices to match. In {A, no handle, B} the gap is filled, so B
  // stays at 2; with the gap dropped it would be reported as 1. Wait-all reports no index, so
  // there such objects are left out.
  for (XObject* const object : objects) {
    if (thread::WaitHandle* const host_object = object->GetWaitHandle()) {
      host_objects.push_back(host_object);
    } else if (!wait_all) {
      host_objects.push_back(AlwaysSignaled());  // keeps the indices
    }
  }

  const XObject* const first = objects.empty() ? nullptr : objects.front();
  const uint64_t trace = StartTrace(first ? first->handle() : 0, timeout);
  if (trace != 0) {
    const Waiter waiter;
    log::Info(log::sys_category(),
              "[WAITTRACE] ENTER multi seq={} thid={} lr={:08X} ctr={:08X} r1={:08X} r3={:08X} "
              "count={} wait_type={} first={:08X}/{} reason={} mode={} alertable={} "
              "timeout={:016X}",
              trace, waiter.thread_id, waiter.lr, waiter.ctr, waiter.r1, waiter.r3, objects.size(),
              wait_type, first ? first->handle() : 0, first ? NameOf(first->type_) : "None",
              wait_reason, processor_mode, alertable, TracedTimeout(timeout));
  }
  X_STATUS status;
  // A wait-all in which no object has a handle is already satisfied, and the host is not asked. An
  // empty list from the guest does go to the host.
  if (host_objects.empty() && !objects.empty()) {
    status = EndWait(thread::WaitResult::kSuccess, objects);
  } else {
    const auto [result, index] =
        thread::WaitMultiple(host_objects, wait_all, alertable != 0, HostTimeoutOf(timeout));
    // Wait-all notifies the whole list, wait-any only the object at the index. The subspan is
    // taken whatever the result, so the index must lie within the list after a timeout too.
    status = wait_all ? EndWait(result, objects)
                      : EndWait(result, objects.subspan(index, objects.empty() ? 0 : 1), index);
  }
  if (trace != 0) {
    log::Info(log::sys_category(), "[WAITTRACE] EXIT  multi seq={} result={:08X}", trace, status);
  }
  return status;
}

}  // namespace orvane::system
