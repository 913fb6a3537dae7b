#include <orvane/core/atomic.h>
#include <orvane/platform/clock.h>
#include <orvane/platform/thread.h>
#include <orvane/system/guest_spin_lock.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>

namespace orvane::system {
namespace {

constexpr uint8_t kDispatchLevel = 2;

uint8_t& InterruptLevel(const PPCContext& context) {
  const auto pcr_address = static_cast<uint32_t>(context.r13);
  return kernel_state()->memory()->TranslateVirtual<X_KPCR>(pcr_address)->current_irql;
}

int32_t* Word(X_KSPINLOCK* lock) {
  return reinterpret_cast<int32_t*>(lock);
}

}  // namespace

uint8_t brKeKfAcquireSpinLock(PPCContext* context, X_KSPINLOCK* lock, bool raise_level) {
  // Whoever held the lock may have been ended by the guest. Now and then the thread sleeps, where
  // it can be ended, too. Time tells when, since each yield lasts for long on a busy machine.
  constexpr uint64_t kYieldMilliseconds = 1;
  constexpr uint64_t kSleep = 1000;

  uint8_t& level = InterruptLevel(*context);
  const uint8_t previous_level = level;
  if (raise_level) level = kDispatchLevel;
  const auto owner = ByteSwap(static_cast<int32_t>(context->r13));
  uint64_t yielding_since = 0;
  while (!atomic_compare_exchange(0, owner, Word(lock))) {
    const uint64_t now = Clock::QueryHostUptimeMillis();
    if (yielding_since == 0) yielding_since = now;
    if (now - yielding_since > kYieldMilliseconds) {
      thread::Sleep(kSleep);
      yielding_since = 0;
    } else {
      thread::MaybeYield();
    }
  }
  return previous_level;
}

void brKeKfReleaseSpinLock(PPCContext* context, X_KSPINLOCK* lock, uint8_t previous_level,
                           bool restore_level) {
  atomic_store(0, Word(lock));
  if (restore_level && previous_level < kDispatchLevel) InterruptLevel(*context) = previous_level;
}

}  // namespace orvane::system
