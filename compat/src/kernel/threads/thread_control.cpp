/*
 * Decides where a thread may be paused or ended, and brings it to such a place. Ranges of code are
 * registered as stoppable; a signal handler that finds the interrupted instruction in one of them,
 * or a host function about to return into one, enters an empty wait in which the requests are met.
 * Deferrals, exceptions in flight and an optional condition hold that off. The handler and the
 * alarm clock are set up with the first range, and the handler reads the table without a lock.
 */
#include <compat/thread_control.h>

#include <signal.h>
#include <sys/syscall.h>
#include <ucontext.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <exception>
#include <mutex>

#include "thread.h"

namespace compat {
namespace {

// Nobody minds one too many of these, and debuggers let them pass.
constexpr int kInterruptSignal = SIGURG;

#ifdef __SANITIZE_THREAD__
// It delivers signals late, with registers from before.
constexpr bool kSignalsAreExact = false;
#else
constexpr bool kSignalsAreExact = true;
#endif

// Read in signal handlers. A slot whose end is 0 is free.
struct CodeRange {
  std::atomic<uintptr_t> begin{0};
  std::atomic<uintptr_t> end{0};
};
constinit std::array<CodeRange, 64> ranges;
constinit std::atomic<bool> has_ranges{false};  // or had some
std::mutex ranges_mutex;                        // for changes

constinit std::atomic<bool (*)()> stop_condition{nullptr};
constinit thread_local int deferrals = 0;

void StopHere() {
  // Without a request this wait for all of nothing ends at once. A suspended thread sleeps in it
  // until it is resumed, and one that is to end leaves it by ThreadEnd.
  if (MayStopHere()) Wait({}, {.which = WaitFor::kAll});
}

// An ending thread is unwound out of this handler, right through the interrupted instruction.
void OnInterrupt(int, siginfo_t*, void* context) {
  const int error = errno;
  const auto& interrupted = static_cast<const ucontext_t*>(context)->uc_mcontext;
  if (stop_requested.load(std::memory_order_relaxed) &&
      IsStoppableCode(reinterpret_cast<const void*>(interrupted.gregs[REG_RIP]))) {
    StopHere();
  }
  errno = error;
}

}  // namespace

void LetThreadEndPass() {
  try {
    // Rethrows the exception being handled, so this may be called only from within a catch block.
    throw;
  } catch (const ThreadEnd&) {
    throw;
  } catch (...) {
  }
}

void RegisterStoppableCode(const void* begin, const void* end) {
  std::lock_guard guard(ranges_mutex);
  const auto slot = std::ranges::find(ranges, 0u, [](auto& range) { return range.end.load(); });
  if (slot == ranges.end()) return;
  slot->begin = reinterpret_cast<uintptr_t>(begin);
  // The end goes last: while it is 0 no address lies below it, so a handler cannot match a
  // half-written slot.
  slot->end = reinterpret_cast<uintptr_t>(end);
  if (!kSignalsAreExact || has_ranges) return;
  Alarm::StartClock();
  struct sigaction action = {};
  action.sa_sigaction = OnInterrupt;
  // An exception may leave the handler without returning from the signal; SA_NODEFER keeps the
  // signal from being blocked from then on.
  action.sa_flags = SA_SIGINFO | SA_RESTART | SA_NODEFER;
  sigaction(kInterruptSignal, &action, nullptr);
  // Set when the handler is in place, because HasStoppableCode lets other threads send the signal
  // from here on.
  has_ranges = true;
}

void UnregisterStoppableCode(const void* begin) {
  std::lock_guard guard(ranges_mutex);
  for (CodeRange& range : ranges) {
    if (range.begin == reinterpret_cast<uintptr_t>(begin)) range.end = 0;
  }
}

bool IsStoppableCode(const void* address) {
  const auto asked = reinterpret_cast<uintptr_t>(address);
  return std::ranges::any_of(
      ranges, [&](const CodeRange& range) { return asked < range.end && asked >= range.begin; });
}

void SetStopCondition(bool (*may_stop)()) {
  stop_condition = may_stop;
}

void StopIfReturningToStoppableCode(const void* return_address) {
  if (IsStoppableCode(return_address)) StopHere();
}

StopDeferral::StopDeferral() {
  ++deferrals;
}
StopDeferral::~StopDeferral() {
  --deferrals;
}

bool MayStopHere() {
  // A ThreadEnd thrown out of a destructor during unwinding would terminate the process.
  if (deferrals > 0 || std::uncaught_exceptions() > 0) return false;
  bool (*const condition)() = stop_condition.load(std::memory_order_relaxed);
  return !condition || condition();
}

bool HasStoppableCode() {
  return has_ranges.load(std::memory_order_relaxed);
}

void InterruptThread(DWORD id) {
  syscall(SYS_tgkill, getpid(), id, kInterruptSignal);
}

void WaitUntilSuspended(HANDLE thread) {
  if (const auto target = FindThread(thread)) target->AwaitStandstill();
}

}  // namespace compat
