/*
 * Turns the Win32 wait functions into calls of Wait: handles become objects, milliseconds a
 * deadline and flags the fields of WaitOptions. Wait gets plain pointers, so each function holds
 * the shared pointers from FindWaitable until it has returned. A sleep is a wait without objects,
 * which leaves the deadline and, if alertable, procedure calls to end it.
 */
#include <errhandlingapi.h>
#include <sched.h>
#include <synchapi.h>

#include <algorithm>
#include <array>

#include "kernel/threads/thread.h"

namespace compat {

uint64_t DeadlineAfter(DWORD milliseconds) {
  if (milliseconds == INFINITE) return kNever;
  // Widened before the multiplication, because 5'000 ms are already 5'000'000'000 ns, too many for
  // 32 bits.
  return milliseconds == 0 ? kAlreadyDue : MonotonicNow() + uint64_t{milliseconds} * 1'000'000;
}

std::shared_ptr<Waitable> FindWaitable(HANDLE handle) {
  if (handle == GetCurrentThread()) return Thread::Current().self();
  return FindObject<Waitable>(handle);
}

}  // namespace compat

using namespace compat;

DWORD WaitForSingleObject(HANDLE object, DWORD milliseconds) {
  return WaitForSingleObjectEx(object, milliseconds, FALSE);
}

DWORD WaitForSingleObjectEx(HANDLE object, DWORD milliseconds, BOOL alertable) {
  const auto waitable = FindWaitable(object);
  if (!waitable) return WAIT_FAILED;
  Waitable* const objects[] = {waitable.get()};
  return Wait(objects, {.deadline = DeadlineAfter(milliseconds), .alertable = alertable != FALSE});
}

DWORD WaitForMultipleObjectsEx(DWORD count, const HANDLE* handles, BOOL wait_all,
                               DWORD milliseconds, BOOL alertable) {
  if (count == 0 || count > MAXIMUM_WAIT_OBJECTS || !handles) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return WAIT_FAILED;
  }
  std::array<std::shared_ptr<Waitable>, MAXIMUM_WAIT_OBJECTS> references;
  std::array<Waitable*, MAXIMUM_WAIT_OBJECTS> objects;
  for (DWORD i = 0; i < count; ++i) {
    references[i] = FindWaitable(handles[i]);
    if (!references[i]) return WAIT_FAILED;
    // Filled before the search below, which therefore stops here at the latest and reads none of
    // the unset slots behind. An earlier match means a duplicate.
    objects[i] = references[i].get();
    // Nobody could get everything of the same object twice.
    if (wait_all && std::find(objects.begin(), &objects[i], objects[i]) != &objects[i]) {
      SetLastError(ERROR_INVALID_PARAMETER);
      return WAIT_FAILED;
    }
  }
  return Wait({objects.data(), count}, {.deadline = DeadlineAfter(milliseconds),
                                        .which = wait_all ? WaitFor::kAll : WaitFor::kAny,
                                        .alertable = alertable != FALSE});
}

DWORD SignalObjectAndWait(HANDLE to_signal, HANDLE to_wait_on, DWORD milliseconds, BOOL alertable) {
  const auto signal = FindWaitable(to_signal);
  // The second handle is looked up only when the first was found, so the last error belongs to the
  // one that failed.
  const auto waitable = signal ? FindWaitable(to_wait_on) : nullptr;
  if (!waitable) return WAIT_FAILED;
  Waitable* const objects[] = {waitable.get()};
  return Wait(objects, {.deadline = DeadlineAfter(milliseconds),
                        .alertable = alertable != FALSE,
                        .signal_first = signal.get()});
}

void Sleep(DWORD milliseconds) {
  SleepEx(milliseconds, FALSE);
}

DWORD SleepEx(DWORD milliseconds, BOOL alertable) {
  const DWORD result =
      Wait({}, {.deadline = DeadlineAfter(milliseconds), .alertable = alertable != FALSE});
  // Must come before the yield, as an alertable sleep of 0 may have run calls and has to say so.
  // Otherwise a sleep of 0 offers the processor to other threads.
  if (result == WAIT_IO_COMPLETION) return WAIT_IO_COMPLETION;
  if (milliseconds == 0) sched_yield();
  return 0;
}

BOOL SwitchToThread() {
  return sched_yield() == 0;
}
