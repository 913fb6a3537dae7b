#include <compat/thread_control.h>
#include <emmintrin.h>
#include <orvane/ppc/global_region.h>
#include <processthreadsapi.h>

namespace orvane::runtime {
namespace {

// Sections are short; a thread that sleeps loses more than it saves.
constexpr int kSpins = 200;

const void* CallingThread() {
  static constinit thread_local char mark = 0;
  return &mark;
}

}  // namespace

constinit GlobalCriticalMutex global_critical_mutex;
constinit int32_t interrupt_disable_depth = 0;

namespace {
const bool region_defers_stops = [] {
  compat::SetStopCondition([] { return !global_critical_mutex.IsHeldByCaller(); });
  return true;
}();
}  // namespace

bool GlobalCriticalMutex::IsHeldByCaller() const {
  return owner_.load(std::memory_order_relaxed) == CallingThread();
}

void GlobalCriticalMutex::lock() {
  if (!IsHeldByCaller()) {
    if (is_held_.exchange(1, std::memory_order_acquire) != 0) LockSlowly();
    owner_.store(CallingThread(), std::memory_order_relaxed);
  }
  ++recursion_;
}

bool GlobalCriticalMutex::try_lock() {
  if (!IsHeldByCaller()) {
    if (is_held_.exchange(1, std::memory_order_acquire) != 0) return false;
    owner_.store(CallingThread(), std::memory_order_relaxed);
  }
  ++recursion_;
  return true;
}

void GlobalCriticalMutex::LockSlowly() {
  for (int spin = 0; spin < kSpins; ++spin) {
    if (is_held_.load(std::memory_order_relaxed) == 0 &&
        is_held_.exchange(1, std::memory_order_acquire) == 0) {
      return;
    }
    _mm_pause();
  }
  // Whoever gives the region back stores and then looks for sleepers, without the barrier between
  // the two that would double the price of the lock. This barrier makes up for it: either the owner
  // sees the sleeper, or the sleeper sees the region free.
  sleepers_.fetch_add(1);
  FlushProcessWriteBuffers();
  while (is_held_.exchange(1, std::memory_order_acquire) != 0) is_held_.wait(1);
  sleepers_.fetch_sub(1);
}

void GlobalCriticalMutex::unlock() {
  if (--recursion_ > 0) return;
  owner_.store(nullptr, std::memory_order_relaxed);
  is_held_.store(0, std::memory_order_release);
  std::atomic_signal_fence(
      std::memory_order_seq_cst);  // in this order, as far as the compiler goes
  if (sleepers_.load(std::memory_order_relaxed) > 0) [[unlikely]] {
    _mm_mfence();
    is_held_.notify_one();
  }
  compat::StopPoint(__builtin_return_address(0));
}

}  // namespace orvane::runtime
