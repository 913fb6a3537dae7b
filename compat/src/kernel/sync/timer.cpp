/*
 * Runs waitable timers under the dispatcher's lock and offers them through the Win32 calls at the
 * end. SetWaitableTimer turns the due time into a point on the monotonic clock with DueOf and
 * hands it to Arm, which takes back the earlier arming before it sets the alarm anew. OnDue runs
 * with the lock held: it ends waits, queues the routine to the arming thread and, for a periodic
 * timer, sets the next alarm.
 */
#include "timer.h"

#include <errhandlingapi.h>
#include <sysinfoapi.h>

#include <algorithm>

namespace compat {

void Timer::Arm(uint64_t due, uint64_t period, PTIMERAPCROUTINE routine, void* argument,
                std::shared_ptr<Thread> thread) {
  StartClock();
  Locked lock;
  Disarm(lock);
  is_set_ = false;
  due_ = due;
  period_ = period;
  call_.timer_routine = routine;
  call_.argument = reinterpret_cast<ULONG_PTR>(argument);
  thread_.swap(thread);  // the earlier thread's reference goes with the parameter, after the lock
  Set(lock, due);
}

void Timer::Cancel() {
  Locked lock;
  Disarm(lock);
}

void Timer::Disarm(Locked& lock) {
  Clear(lock);
  if (call_.is_linked()) call_.Unlink();
}

void Timer::OnDue(Locked& lock) {
  is_set_ = true;
  EndWaits(lock);
  // A call still queued from an earlier period stays as it is, so a thread that is slow to wait
  // gets one call, with the first time, for several periods.
  if (call_.timer_routine && !call_.is_linked()) {
    FILETIME now;
    GetSystemTimeAsFileTime(&now);
    call_.time_low = now.dwLowDateTime;
    call_.time_high = now.dwHighDateTime;
    thread_->QueueCall(lock, call_);
  }
  if (period_ == 0) return;
  // Periods that were missed are left out.
  due_ = std::max(due_ + period_, MonotonicNow());
  // With due_ 100, a period of 10 and a clock at 135, the next due time is 135 and not 110.
  Set(lock, due_);
}

namespace {

constexpr uint64_t kNanosecondsPerUnit = 100;

// A positive time is the system's, a negative one counts from now. The system clock's later jumps
// do not move the timer.
uint64_t DueOf(int64_t time) {
  uint64_t units_from_now;
  if (time < 0) {
    // Negating as unsigned is defined for INT64_MIN too and gives 2^63.
    units_from_now = uint64_t{0} - static_cast<uint64_t>(time);
  } else {
    FILETIME now;
    GetSystemTimeAsFileTime(&now);
    const uint64_t system_time = uint64_t{now.dwHighDateTime} << 32 | now.dwLowDateTime;
    // A time that has passed gives 0 units instead of wrapping around.
    units_from_now = std::max(static_cast<uint64_t>(time), system_time) - system_time;
  }
  const uint64_t now = MonotonicNow();
  // Dividing the room left before kNever keeps the multiplication below from overflowing.
  const bool is_countable = units_from_now < (kNever - now) / kNanosecondsPerUnit;
  return is_countable ? now + units_from_now * kNanosecondsPerUnit : kNever;
}

}  // namespace
}  // namespace compat

using namespace compat;

HANDLE CreateWaitableTimerA(SECURITY_ATTRIBUTES*, BOOL manual_reset, LPCSTR) {
  return OpenHandle(std::make_shared<Timer>(manual_reset != FALSE));
}

BOOL SetWaitableTimer(HANDLE timer, const LARGE_INTEGER* due_time, LONG period_ms,
                      PTIMERAPCROUTINE routine, LPVOID argument, BOOL) {
  const auto object = FindObject<Timer>(timer);
  if (!object) return FALSE;
  if (!due_time || period_ms < 0) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return FALSE;
  }
  object->Arm(DueOf(due_time->QuadPart), static_cast<uint64_t>(period_ms) * 1'000'000, routine,
              argument, Thread::Current().self());
  return TRUE;
}

BOOL CancelWaitableTimer(HANDLE timer) {
  const auto object = FindObject<Timer>(timer);
  if (object) object->Cancel();
  return object != nullptr;
}
