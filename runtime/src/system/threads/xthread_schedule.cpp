// When and where threads run: priorities, processors, pauses and sleep.
#include <compat/thread_control.h>
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/memory.h>
#include <orvane/system/xthread.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <mutex>

ORVANE_CVAR(bool, ignore_thread_priorities, true, "Kernel",
            "Ignores game-specified thread priorities");
ORVANE_CVAR(bool, ignore_thread_affinities, true, "Kernel",
            "Ignores game-specified thread affinities");

namespace orvane::system {
namespace {

constexpr uint8_t kConsoleProcessors = 6;

// Bands of 17 around zero: 17 gives 0, 18 and 34 give 1, 35 gives 2, and the same below zero, with
// -18 giving -1 and -35 giving -2.
int32_t HostPriorityOf(int32_t increment) {
  if (increment > 34) return 2;
  if (increment > 17) return 1;
  if (increment >= -17) return 0;
  return increment >= -34 ? -1 : -2;
}

// Two threads at once may get the same one.
uint8_t NextProcessor() {
  // Starts at 0, so the first call gives 1 and the sixth gives 0.
  static constinit std::atomic<uint8_t> last{0};
  const uint8_t next = (last + 1) % kConsoleProcessors;
  last = next;
  return next;
}

}  // namespace

// Gives the host's value, not the game's increment, and 0 while there is no host thread.
int32_t XThread::QueryPriority() {
  return thread_ ? thread_->GetPriority() : 0;
}

void XThread::SetPriority(int32_t increment) {
  // Kept unclamped, as Delay asks whether it is negative; the guest's record holds only 0 to 31.
  priority_ = increment;
  guest_record()->priority = static_cast<uint8_t>(std::clamp(increment, 0, 31));
  if (thread_ && !cvars::ignore_thread_priorities())
    thread_->SetPriority(HostPriorityOf(increment));
}

void XThread::SetAffinity(uint32_t affinity) {
  // Only the low eight bits count and the highest one set wins: 0x30 gives 5, 0x101 gives 0, and
  // 0x100 counts as no choice at all.
  const auto mask = static_cast<uint8_t>(affinity);
  SetActiveCpu(mask != 0 ? static_cast<uint8_t>(std::bit_width(mask) - 1) : NextProcessor());
}

uint8_t XThread::active_cpu() const {
  // Workers are asked through their PCR, as SetActiveCpu leaves their guest record alone.
  if (guest_thread_) return guest_object() != 0 ? guest_record()->current_cpu : 0;
  return pcr_address_ != 0 ? memory()->TranslateVirtual<X_KPCR>(pcr_address_)->current_cpu : 0;
}

void XThread::SetActiveCpu(uint8_t cpu_index) {
  if (guest_thread_) guest_record()->current_cpu = cpu_index;
  if (pcr_address_ != 0) {
    memory()->TranslateVirtual<X_KPCR>(pcr_address_)->current_cpu = cpu_index;
  }
  // With fewer than six host processors the guest's records still change, but the host thread is
  // not pinned.
  if (thread::LogicalProcessorCount() < kConsoleProcessors) {
    log::Warn(log::sys_category(), "Too few processor cores - scheduling will be wonky");
  } else if (thread_ && !cvars::ignore_thread_affinities()) {
    thread_->SetAffinityMask(uint64_t{1} << cpu_index);
  }
}

// The game reads it whenever it likes.
uint8_t XThread::suspend_count() {
  return std::atomic_ref(guest_record()->suspend_count);
}

// The guest's count and the host's change together: a thread may suspend itself while another one
// is already about to resume it.
X_STATUS XThread::Suspend(uint32_t* out_previous_suspend_count) {
  {
    std::lock_guard region(runtime::GetGlobalCriticalMutex());
    const std::atomic_ref count(guest_record()->suspend_count);
    if (out_previous_suspend_count) *out_previous_suspend_count = count;
    // The caller gets the count even on this failure, and it is not raised.
    if (is_to_end_ || !thread_) return X_STATUS_UNSUCCESSFUL;
    if (++count == 0) return X_STATUS_SUCCESS;
    if (!thread_->Suspend()) return X_STATUS_UNSUCCESSFUL;  // only asks, in here
  }
  // Must come after the region is released: a thread that pauses itself while holding the mutex
  // would keep out the Resume that is to wake it.
  compat::WaitUntilSuspended(thread_->GetNativeHandle());
  return X_STATUS_SUCCESS;
}

X_STATUS XThread::Resume(uint32_t* out_previous_suspend_count) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  const std::atomic_ref count(guest_record()->suspend_count);
  if (out_previous_suspend_count) *out_previous_suspend_count = count;
  // Stops at 0, but the host thread is asked to resume even then.
  if (count > 0) --count;
  return thread_ && thread_->Resume() ? X_STATUS_SUCCESS : X_STATUS_UNSUCCESSFUL;
}

X_STATUS XThread::Delay(uint32_t, bool alertable, int64_t interval) {
  constexpr uint64_t kMillisecond = 1000;
  constexpr uint64_t kShortestSleep = 100;
  // Milliseconds to microseconds: an interval of -200'000 is 20 ms and becomes 20,000.
  const uint64_t duration = HostTimeoutOf(&interval) * kMillisecond;
  if (alertable) {
    return thread::AlertableSleep(duration) ? X_STATUS_USER_APC : X_STATUS_SUCCESS;
  }
  // A duration of zero only yields at priority 0 or more; below 0 it sleeps 100 microseconds.
  if (duration > 0 || priority_ < 0) {
    thread::Sleep(std::max(duration, kShortestSleep));
  } else {
    thread::MaybeYield();
  }
  return X_STATUS_SUCCESS;
}

}  // namespace orvane::system
