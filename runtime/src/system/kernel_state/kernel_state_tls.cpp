// Slots for values of which every guest thread has its own.
#include <orvane/core/log.h>
#include <orvane/system/guest_spin_lock.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/xthread.h>

#include <bit>

namespace orvane::system {
namespace {

// Gives out and takes back slots through a bit map in the guest's process record, where a set bit
// means a free slot. Both ways start from the current thread, follow its guest record to the
// process and change the map under a spin lock in guest memory. Freeing also zeroes the slot in
// the threads of that process before the slot can be given out again.
constexpr uint32_t kSlotSize = 4;

// Guards the free slots of all processes, for guest code too.
class TlsLock {
 public:
  // Acquiring returns the level that the destructor hands back on release. The initialiser of
  // previous_level_ uses the two members before it, so their order of declaration matters.
  TlsLock(KernelState* kernel_state, PPCContext* context)
      : context_(context),
        lock_(&kernel_state->guest_globals()->tls_lock),
        previous_level_(brKeKfAcquireSpinLock(context, lock_)) {}
  ~TlsLock() { brKeKfReleaseSpinLock(context_, lock_, previous_level_); }
  TlsLock(const TlsLock&) = delete;
  TlsLock& operator=(const TlsLock&) = delete;

 private:
  PPCContext* const context_;
  X_KSPINLOCK* const lock_;
  const uint8_t previous_level_;
};

// The highest bit of a word is its first slot.
constexpr uint32_t BitOf(uint32_t slot) {
  // The remainder is taken before the shift: slot 33 gives 0x80000000 >> 1, which is 0x40000000 in
  // word 1.
  return 0x80000000u >> slot % 32;
}

}  // namespace

uint32_t KernelState::AllocateTLS(PPCContext* context) {
  if (!context) {
    log::Error(log::sys_category(), "AllocateTLS: null PPCContext");
    return kNoTlsSlot;
  }
  const XThread* const thread = XThread::GetCurrentThread();
  if (!thread) {
    log::Error(log::sys_category(), "AllocateTLS: no current thread");
    return kNoTlsSlot;
  }
  const X_KTHREAD* const record = thread->guest_record();
  // A thread without a record is treated like one without a process, as address 0 stands for both.
  const uint32_t process_address = record ? record->process.get() : 0;
  if (process_address == 0) {
    log::Error(log::sys_category(), "AllocateTLS: failed to resolve current process");
    return kNoTlsSlot;
  }
  auto& free_slots = memory_->TranslateVirtual<X_KPROCESS>(process_address)->free_tls_slots;

  const TlsLock lock(this, context);
  for (uint32_t word = 0; word < std::size(free_slots); ++word) {
    if (free_slots[word] == 0) continue;
    // Leading zeros count the used slots before the first free one. If word 1 holds 0x20000000,
    // the slot is 32 + 2 = 34.
    const uint32_t slot = word * 32 + std::countl_zero(free_slots[word].get());
    free_slots[word] &= ~BitOf(slot);
    return slot;
  }
  return kNoTlsSlot;
}

void KernelState::FreeTLS(PPCContext* context, uint32_t slot) {
  if (!context) {
    log::Error(log::sys_category(), "FreeTLS: null PPCContext");
    return;
  }
  // This limit holds for any process and comes before the map is indexed; the process's own,
  // smaller or equal, is checked below.
  if (slot >= X_KPROCESS::kTlsSlots) {
    log::Warn(log::sys_category(), "FreeTLS: invalid TLS slot {}", slot);
    return;
  }
  const XThread* const thread = XThread::GetCurrentThread();
  if (!thread) {
    log::Error(log::sys_category(), "FreeTLS: no current thread");
    return;
  }
  const X_KTHREAD* const record = thread->guest_record();
  if (!record) {
    log::Error(log::sys_category(), "FreeTLS: failed to resolve current KTHREAD");
    return;
  }
  const uint32_t process_address = record->process;
  if (process_address == 0) {
    log::Error(log::sys_category(), "FreeTLS: failed to resolve current process");
    return;
  }
  auto& process = *memory_->TranslateVirtual<X_KPROCESS>(process_address);
  // The area is measured in bytes: 48 bytes make 12 slots, so 11 passes and 12 is refused.
  if (slot >= process.tls_slot_area_size / kSlotSize) {
    log::Warn(log::sys_category(), "FreeTLS: invalid TLS slot {}", slot);
    return;
  }

  // No host lock is taken under the guest's, so the threads are looked up first. One that starts
  // only now has no value yet.
  const auto threads = object_table_.GetObjectsByType<XThread>();
  const TlsLock lock(this, context);
  auto& free_slots = process.free_tls_slots[slot / 32];
  // A slot that is already free is left alone, and no thread's value is touched.
  if (free_slots & BitOf(slot)) {
    log::Warn(log::sys_category(), "FreeTLS: slot {} already free", slot);
    return;
  }
  for (const object_ref<XThread>& other : threads) {
    const X_KTHREAD* const other_record = other->guest_record();
    // Threads of other processes use the same slot numbers for values of their own, which must
    // stay.
    if (other->is_guest_thread() && other_record && other_record->process == process_address) {
      other->SetTlsValue(slot, 0);
    }
  }
  // The bit is set last, with the lock still held, so whoever gets the slot next finds the old
  // values gone.
  free_slots |= BitOf(slot);
}

}  // namespace orvane::system
