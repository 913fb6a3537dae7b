/*
 * Stops threads inside registered ranges of code. A signal interrupts the thread, and the handler
 * lets it wait on the spot if a stop is requested, the interrupted address lies in a range and
 * MayStopHere agrees. Code about to return into a range can ask for the same check without a
 * signal.
 */
#include <compat/thread_control.h>

#include <signal.h>
#include <sys/syscall.h>
#include <ucontext.h>
#include <unistd.h>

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

struct CodeRange {
  uintptr_t begin, end;
};
// An entry is written before the count that covers it and stays unchanged afterwards, so handlers
// can read without a lock.
constinit std::array<CodeRange, 64> ranges;  // read in signal handlers
constinit std::atomic<size_t> range_count{0};

constinit std::atomic<bool (*)()> stop_condition{nullptr};
constinit thread_local int deferrals = 0;

bool IsStoppableCode(uintptr_t address) {
  // Pairs with the release store in RegisterStoppableCode: whoever sees the new count also sees
  // its entry.
  const size_t count = range_count.load(std::memory_order_acquire);
  for (size_t i = 0; i < count; ++i) {
    if (address >= ranges[i].begin && address < ranges[i].end) return true;
  }
  return false;
}

void StopHere() {
  if (MayStopHere()) Wait({}, {.which = WaitFor::kAll});
}

// An ending thread is unwound out of this handler, right through the interrupted instruction.
void OnInterrupt(int, siginfo_t*, void* context) {
  // The interrupted code may be about to read errno, which the wait can change.
  const int error = errno;
  const auto& interrupted = static_cast<const ucontext_t*>(context)->uc_mcontext;
  if (stop_requested.load(std::memory_order_relaxed) &&
      IsStoppableCode(static_cast<uintptr_t>(interrupted.gregs[REG_RIP]))) {
    StopHere();
  }
  errno = error;
}

}  // namespace

void RegisterStoppableCode(const void* begin, const void* end) {
  static std::mutex mutex;
  std::lock_guard guard(mutex);
  const size_t count = range_count.load(std::memory_order_relaxed);
  if (count == ranges.size()) return;
  // The first range installs the handler. This comes before the count is raised, so
  // HasStoppableCode does not report true while the signal has no handler.
  if (count == 0 && kSignalsAreExact) {
    Alarm::StartClock();
    struct sigaction action = {};
    action.sa_sigaction = OnInterrupt;
    // Without SA_NODEFER the signal would stay blocked in a thread that leaves the handler by
    // unwinding instead of returning.
    action.sa_flags = SA_SIGINFO | SA_RESTART | SA_NODEFER;
    sigaction(kInterruptSignal, &action, nullptr);
  }
  ranges[count] = {reinterpret_cast<uintptr_t>(begin), reinterpret_cast<uintptr_t>(end)};
  range_count.store(count + 1, std::memory_order_release);
}

void SetStopCondition(bool (*may_stop)()) {
  stop_condition = may_stop;
}

void StopIfReturningToStoppableCode(const void* return_address) {
  if (IsStoppableCode(reinterpret_cast<uintptr_t>(return_address))) StopHere();
}

StopDeferral::StopDeferral() {
  // A count and not a flag, so that deferrals can be nested.
  ++deferrals;
}
StopDeferral::~StopDeferral() {
  --deferrals;
}

bool MayStopHere() {
  // A stop may turn into unwinding the thread, and a second exception during another's unwinding
  // can terminate the program.
  if (deferrals > 0 || std::uncaught_exceptions() > 0) return false;
  bool (*const condition)() = stop_condition.load(std::memory_order_relaxed);
  return !condition || condition();
}

bool HasStoppableCode() {
  return kSignalsAreExact && range_count.load(std::memory_order_relaxed) > 0;
}

void InterruptThread(DWORD id) {
  syscall(SYS_tgkill, getpid(), id, kInterruptSignal);
}

void WaitUntilSuspended(HANDLE thread) {
  if (const auto target = FindThread(thread)) target->AwaitStandstill();
}

}  // namespace compat
