/*
 * Implements waitable timers that are set by system time, by the steady clock or relative to now,
 * once or repeatedly. The other setters convert their time and end in the system-time form of
 * SetRepeatingAt(), which stores the callback and arms the handle under one lock. A due timer has
 * RunCallback() queued to the thread that armed it, where it runs during an alertable wait. It is
 * handed a number, not a pointer, and does nothing if the timer has been destroyed.
 */
#include <orvane/platform/clock.h>
#include <orvane/platform/timer.h>

#include <algorithm>
#include <limits>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "platform/win32_handle.h"

namespace orvane::thread {
namespace {

// What a timer and its completion routine share. The routine may be on its way when the timer goes,
// so it is given a number, by which it finds the record as long as the timer lives.
class PendingCallback {
 public:
  std::mutex mutex;
  Timer::Callback callback;

  static void* Register(std::shared_ptr<PendingCallback> pending) {
    std::lock_guard guard(registry().mutex);
    // Counts up from 1 and does not reuse the number of a destroyed timer, so a late routine
    // cannot find another timer's record.
    const uintptr_t number = ++registry().last_number;
    registry().pending.emplace(number, std::move(pending));
    return reinterpret_cast<void*>(number);
  }
  static void Unregister(void* number) {
    std::lock_guard guard(registry().mutex);
    registry().pending.erase(reinterpret_cast<uintptr_t>(number));
  }
  static std::shared_ptr<PendingCallback> Find(void* number) {
    std::lock_guard guard(registry().mutex);
    const auto found = registry().pending.find(reinterpret_cast<uintptr_t>(number));
    // The caller gets a share in the record, which keeps the record and its mutex alive even if
    // the timer is destroyed meanwhile.
    return found == registry().pending.end() ? nullptr : found->second;
  }

 private:
  struct Registry {
    std::mutex mutex;
    uintptr_t last_number = 0;
    std::unordered_map<uintptr_t, std::shared_ptr<PendingCallback>> pending;
  };
  static Registry& registry() {
    // Never destroyed, so a timer that goes during static destruction can still unregister.
    static Registry& instance = *new Registry;
    return instance;
  }
};

void RunCallback(LPVOID number, DWORD, DWORD) {
  const std::shared_ptr<PendingCallback> pending = PendingCallback::Find(number);
  if (!pending) return;
  Timer::Callback callback;
  {
    std::lock_guard guard(pending->mutex);
    // Copied here and called after the lock is released. Setting or cancelling the timer takes
    // this same non-recursive mutex and replaces the stored callback, so calling it in place would
    // deadlock or destroy it while it runs.
    callback = pending->callback;
  }
  if (callback) callback();  // which may arm or cancel its own timer
}

int64_t SystemNow() {
  return static_cast<int64_t>(Clock::QueryHostSystemTime());
}

// Stops at the last time instead of overflowing: for time 100 and the largest difference, kLast -
// 100 is less than the difference, so the result is kLast. The time must not be negative, or kLast
// - time would itself overflow. A negative difference can then be added without a check.
int64_t AddWithinRange(int64_t time, int64_t difference) {
  constexpr int64_t kLast = std::numeric_limits<int64_t>::max();
  return difference > kLast - time ? kLast : time + difference;
}

class Win32Timer final : public Win32Handle<Timer> {
 public:
  using Win32Handle::Win32Handle;
  ~Win32Timer() override { PendingCallback::Unregister(number_); }

  bool SetOnceAfter(int64_t relative_time, Callback callback) override {
    return SetRepeatingAfter(relative_time, 0, std::move(callback));
  }
  bool SetOnceAt(SteadyTime due_time, Callback callback) override {
    return SetRepeatingAt(due_time, 0, std::move(callback));
  }
  bool SetOnceAt(int64_t system_time, Callback callback) override {
    return SetRepeatingAt(system_time, 0, std::move(callback));
  }
  bool SetRepeatingAfter(int64_t relative_time, int32_t period_ms, Callback callback) override {
    return SetRepeatingAt(AddWithinRange(SystemNow(), relative_time), period_ms,
                          std::move(callback));
  }
  bool SetRepeatingAt(SteadyTime due_time, int32_t period_ms, Callback callback) override {
    const SteadyTime steady_now = std::chrono::steady_clock::now();
    return SetRepeatingAt(ToSystemTime(due_time, steady_now, SystemNow()), period_ms,
                          std::move(callback));
  }
  bool SetRepeatingAt(int64_t system_time, int32_t period_ms, Callback callback) override {
    std::lock_guard guard(pending_->mutex);
    pending_->callback = std::move(callback);
    // The system takes a negative time for one that counts from now.
    LARGE_INTEGER due;
    // A time of 0 is long past, so a timer set to it is due at once.
    due.QuadPart = std::max<int64_t>(system_time, 0);
    // Without a callback no routine is queued, and the timer does not end an alertable sleep.
    return SetWaitableTimer(handle_, &due, period_ms, pending_->callback ? RunCallback : nullptr,
                            number_, FALSE);
  }

  bool Cancel() override {
    std::lock_guard guard(pending_->mutex);
    pending_->callback = nullptr;
    return CancelWaitableTimer(handle_);
  }

 private:
  // Must stay ahead of number_, whose initializer registers this record.
  const std::shared_ptr<PendingCallback> pending_ = std::make_shared<PendingCallback>();
  void* const number_ = PendingCallback::Register(pending_);
};

}  // namespace

std::unique_ptr<Timer> Timer::CreateManualResetTimer() {
  return Own<Win32Timer>(CreateWaitableTimerA(nullptr, TRUE, nullptr),
                         "static orvane::thread::Timer::CreateManualResetTimer");
}

std::unique_ptr<Timer> Timer::CreateSynchronizationTimer() {
  return Own<Win32Timer>(CreateWaitableTimerA(nullptr, FALSE, nullptr),
                         "static orvane::thread::Timer::CreateSynchronizationTimer");
}

int64_t ToSystemTime(Timer::SteadyTime due_time, Timer::SteadyTime steady_now, int64_t system_now) {
  using Units = std::chrono::duration<int64_t, std::ratio<1, 10'000'000>>;
  // What lies before the clock's start is long past, and its distance may not be countable.
  const auto distance = std::max(due_time, Timer::SteadyTime()) - steady_now;
  // In units of 100 ns, rounded down: -150 ns is -1.5 units and becomes -2, where a plain cast
  // would give -1.
  return AddWithinRange(system_now, std::chrono::floor<Units>(distance).count());
}

}  // namespace orvane::thread
