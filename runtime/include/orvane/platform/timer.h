// An object that becomes signalled at a point in time, once or again and again. Its callback, if
// any, runs on the thread that armed it, the next time that thread waits alertably; the timer is
// signalled regardless. Arming replaces the earlier time and callback.
#pragma once

#include <orvane/platform/wait_handle.h>

#include <chrono>
#include <functional>
#include <memory>

namespace orvane::thread {

class Timer : public WaitHandle {
 public:
  using Callback = std::function<void()>;
  using SteadyTime = std::chrono::steady_clock::time_point;

  static std::unique_ptr<Timer> CreateManualResetTimer();
  static std::unique_ptr<Timer> CreateSynchronizationTimer();

  // Times from now and system times are in units of 100 ns, the latter since 1601 (see Clock).
  virtual bool SetOnceAfter(int64_t relative_time, Callback callback) = 0;
  virtual bool SetOnceAt(SteadyTime due_time, Callback callback) = 0;
  virtual bool SetOnceAt(int64_t system_time, Callback callback) = 0;
  virtual bool SetRepeatingAfter(int64_t relative_time, int32_t period_ms, Callback callback) = 0;
  virtual bool SetRepeatingAt(SteadyTime due_time, int32_t period_ms, Callback callback) = 0;
  virtual bool SetRepeatingAt(int64_t system_time, int32_t period_ms, Callback callback) = 0;
  virtual bool Cancel() = 0;
};

// The system time at which the steady clock reads due_time, given what both clocks read now.
int64_t ToSystemTime(Timer::SteadyTime due_time, Timer::SteadyTime steady_now, int64_t system_now);

}  // namespace orvane::thread
