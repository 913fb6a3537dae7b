// What a thread can wait for: events, semaphores, mutants, timers and threads. The kernel objects
// of the console are built on these. Any thread may use any of them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>

namespace orvane::thread {

class WaitHandle {
 public:
  virtual ~WaitHandle() = default;
  virtual void* GetNativeHandle() const = 0;

  WaitHandle(const WaitHandle&) = delete;
  WaitHandle& operator=(const WaitHandle&) = delete;

 protected:
  WaitHandle() = default;
};

enum class WaitResult {
  kSuccess,
  kUserCallback,  // callbacks queued to the thread ran and ended the wait
  kTimeout,
  kAbandoned,  // as a success, but the mutant's last owner had ended without releasing it
  kFailed,
};

// Timeouts are milliseconds, of which the low 32 bits count; all of them set mean no limit. An
// alertable wait lets callbacks queued to the thread run and end it.
inline constexpr uint64_t kNoTimeout = UINT64_MAX;

WaitResult Wait(WaitHandle* handle, bool alertable, uint64_t timeout_ms = kNoTimeout);

// Signals the one and waits for the other in one step.
WaitResult SignalAndWait(WaitHandle* to_signal, WaitHandle* to_wait_on, bool alertable,
                         uint64_t timeout_ms = kNoTimeout);

// With the index of the object that ended the wait, 0 when all did. At most 64 objects.
std::pair<WaitResult, size_t> WaitMultiple(std::span<WaitHandle* const> handles, bool wait_all,
                                           bool alertable, uint64_t timeout_ms = kNoTimeout);

}  // namespace orvane::thread
