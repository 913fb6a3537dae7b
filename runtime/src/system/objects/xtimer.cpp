/*
 * Runs guest timers on host timers. SetTimer turns the guest's due time and period into host
 * values, and when the host timer fires, its callback queues the guest routine as an APC on the
 * thread it runs on. Initialize has to come first, because SetTimer and Cancel fail while there is
 * no host timer.
 */
#include <orvane/core/cvar_declare.h>
#include <orvane/core/log.h>
#include <orvane/platform/clock.h>
#include <orvane/system/xthread.h>
#include <orvane/system/xtimer.h>

#include <algorithm>
#include <cmath>
#include <cstdint>

ORVANE_CVAR_DECLARE(bool, clock_no_scaling);

namespace orvane::system {
namespace {

// From now on, in the host's time.
int64_t TimeUntil(int64_t due_time) {
  // Zero or more is a moment in guest system time, a negative value a wait from now: -160'000
  // gives 160'000. A moment already past gives a negative result. INT64_MIN is raised to
  // -INT64_MAX first, as its negation would overflow.
  const int64_t remaining = due_time >= 0
                                ? due_time - static_cast<int64_t>(Clock::GuestSystemTime())
                                : -std::max(due_time, -INT64_MAX);
  if (cvars::clock_no_scaling()) return remaining;
  // Converting a double outside the range of int64_t is undefined, so the product is held within
  // 2^62 on either side before the cast.
  constexpr double kForever = 0x1p62;
  return static_cast<int64_t>(std::clamp(
      std::floor(static_cast<double>(remaining) * Clock::GuestTimeScalar()), -kForever, kForever));
}

void QueueRoutine(uint32_t routine, uint32_t routine_arg) {
  XThread* const thread = XThread::GetCurrentThread();
  if (!thread) return;
  // The time is taken when the timer fires, not when the thread gets to its APC, and is split
  // because each APC argument has 32 bits.
  const uint64_t now = Clock::GuestSystemTime();
  const auto low = static_cast<uint32_t>(now);
  const auto high = static_cast<uint32_t>(now >> 32);
  log::Info(log::sys_category(),
            "XTimer enqueuing timer callback to {:08X}({:08X}, {:08X}, {:08X})", routine,
            routine_arg, low, high);
  thread->EnqueueApc(routine, routine_arg, low, high);
}

}  // namespace

void XTimer::Initialize(uint32_t timer_type) {
  // With a type other than 0 or 1, timer_ stays as it was, null on a new object.
  if (timer_type == 0) timer_ = thread::Timer::CreateManualResetTimer();
  if (timer_type == 1) timer_ = thread::Timer::CreateSynchronizationTimer();
}

X_STATUS XTimer::SetTimer(int64_t due_time, uint32_t period_ms, uint32_t routine,
                          uint32_t routine_arg, bool resume) {
  if (resume) return X_STATUS_TIMER_RESUME_IGNORED;
  if (!timer_) return X_STATUS_UNSUCCESSFUL;
  // The host takes a signed period, in which 0xFFFFFFFF would turn into -1, so longer ones stop at
  // INT32_MAX.
  const auto period =
      static_cast<int32_t>(std::min<uint32_t>(Clock::ScaleGuestMillis(period_ms), INT32_MAX));
  // The host runs it on this thread, and forgets it when the thread ends.
  thread::Timer::Callback callback;
  // Captures the two numbers by value, because it runs after SetTimer has returned. For routine 0
  // the callback stays empty.
  if (routine != 0) callback = [=] { QueueRoutine(routine, routine_arg); };
  return timer_->SetRepeatingAfter(TimeUntil(due_time), period, std::move(callback))
             ? X_STATUS_SUCCESS
             : X_STATUS_UNSUCCESSFUL;
}

X_STATUS XTimer::Cancel() {
  return timer_ && timer_->Cancel() ? X_STATUS_SUCCESS : X_STATUS_UNSUCCESSFUL;
}

}  // namespace orvane::system
