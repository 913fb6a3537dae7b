/*
 * Implements the guest's spin locks on a word in guest memory, together with the interrupt level
 * that goes with them. Acquiring returns the previous level, which the caller hands back when
 * releasing.
 */
#include <orvane/core/atomic.h>
#include <orvane/platform/thread.h>
#include <orvane/system/guest_spin_lock.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>

namespace orvane::kernel::xboxkrnl {
namespace {

constexpr uint8_t kDispatchLevel = 2;

// Returns a reference into the guest memory that r13 points to, so assigning to it changes the
// level the guest sees.
uint8_t& InterruptLevel(const PPCContext& context) {
  const auto pcr_address = static_cast<uint32_t>(context.r13);
  return system::kernel_state()
      ->memory()
      ->TranslateVirtual<system::X_KPCR>(pcr_address)
      ->current_irql;
}

int32_t* Word(system::X_KSPINLOCK* lock) {
  return reinterpret_cast<int32_t*>(lock);
}

}  // namespace

uint8_t brKeKfAcquireSpinLock(PPCContext* context, system::X_KSPINLOCK* lock, bool raise_level) {
  // Whoever held the lock may have been ended by the guest. Now and then the thread sleeps, where it
  // can be ended, too.
  constexpr int kAttemptsBeforeSleep = 1000;
  constexpr uint64_t kSleep = 1000;

  uint8_t& level = InterruptLevel(*context);
  const uint8_t previous_level = level;
  if (raise_level) level = kDispatchLevel;
  // The lock word holds the owner's r13 in the guest's byte order; zero means free.
  const auto owner = ByteSwap(static_cast<int32_t>(context->r13));
  // Attempts 1 to 999 yield after failing, the 1000th sleeps, and so on in turn.
  for (int attempt = 1; !atomic_compare_exchange(0, owner, Word(lock)); ++attempt) {
    if (attempt % kAttemptsBeforeSleep == 0) {
      thread::Sleep(kSleep);
    } else {
      thread::MaybeYield();
    }
  }
  return previous_level;
}

void brKeKfReleaseSpinLock(PPCContext* context, system::X_KSPINLOCK* lock, uint8_t previous_level,
                           bool restore_level) {
  // The lock is given up before the level drops, the reverse of acquiring, so it is not held at
  // the lowered level.
  atomic_store(0, Word(lock));
  if (restore_level && previous_level < kDispatchLevel) InterruptLevel(*context) = previous_level;
}

}  // namespace orvane::kernel::xboxkrnl
