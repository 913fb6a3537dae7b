// Pausing and ending threads without harm.
//
// A thread that is suspended or terminated goes on until it owns nothing of the host: it stops in
// registered code, which is translated code, or in a wait. From anywhere else it first returns
// there. A paused thread sleeps at that place; an ending one leaves it by a private exception that
// unwinds to the thread's entry. Nobody else may catch that exception for good, and no frame it
// passes may be noexcept.
#pragma once

#include <minwindef.h>

#include <atomic>

namespace compat {

// The first statement of every `catch (...)`; tools/format.sh looks for it.
void LetThreadEndPass();

// The code in [begin, end) may be left at any instruction: it has unwind tables for all of them
// (-fnon-call-exceptions, -fasynchronous-unwind-tables), no destructors and no noexcept functions.
// At most 64 ranges at a time; in code beyond them only waits stop a thread.
void RegisterStoppableCode(const void* begin, const void* end);
// Before the code is unloaded.
void UnregisterStoppableCode(const void* begin);
bool IsStoppableCode(const void* address);

// Asked on a thread before it stops. While the answer is false, as in translated code that has
// disabled interrupts, the thread goes on. One for the process.
void SetStopCondition(bool (*may_stop)());

inline constinit thread_local std::atomic<bool> stop_requested{false};
void StopIfReturningToStoppableCode(const void* return_address);

// For the host functions that translated code calls, as the last thing they do:
//   compat::StopPoint(__builtin_return_address(0));
// Does nothing when the caller is other code.
inline void StopPoint(const void* return_address) {
  if (stop_requested.load(std::memory_order_relaxed)) [[unlikely]] {
    StopIfReturningToStoppableCode(return_address);
  }
}

// While one lives, its thread does not stop. For waits that no exception may leave, as in
// destructors.
class StopDeferral {
 public:
  StopDeferral();
  ~StopDeferral();
  StopDeferral(const StopDeferral&) = delete;
  StopDeferral& operator=(const StopDeferral&) = delete;
};

// SuspendThread returns when the thread stands still. Called where the caller itself may not stop,
// as inside the global critical region, it only asks, since the thread may need what the caller
// holds; this then waits, after the caller has given it back.
void WaitUntilSuspended(HANDLE thread);

}  // namespace compat
