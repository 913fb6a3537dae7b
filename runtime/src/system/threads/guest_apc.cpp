/*
 * Fills in guest APC records and queues them on their thread. Each thread has two lists, one for
 * kernel mode and one for the other mode, and both are changed only under its apc_lock. The
 * inserted flag ties the two functions together: initialising clears it, and queueing sets it.
 */
#include <orvane/system/guest_apc.h>
#include <orvane/system/guest_spin_lock.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>

#include "list_entry.h"

namespace orvane::system {

void brKeInitializeApc(X_KAPC* apc, uint32_t thread, uint32_t kernel_routine,
                       uint32_t rundown_routine, uint32_t normal_routine, uint8_t processor_mode,
                       uint32_t normal_context) {
  apc->type = X_KAPC::kType;
  apc->unknown_01 = 0;
  // Without a normal routine the mode asked for is ignored: the APC goes to the kernel list and
  // its context is 0.
  apc->processor_mode = normal_routine != 0 ? processor_mode : X_KAPC::kKernelMode;
  apc->inserted = 0;
  apc->thread = thread;
  apc->kernel_routine = kernel_routine;
  apc->rundown_routine = rundown_routine;
  apc->normal_routine = normal_routine;
  apc->normal_context = normal_routine != 0 ? normal_context : 0;
}

uint32_t brKeInsertQueueApc(X_KAPC* apc, uint32_t system_argument_1, uint32_t system_argument_2,
                            uint32_t, PPCContext* context, bool raise_level) {
  const memory::Memory& memory = *kernel_state()->memory();
  const uint32_t thread_address = apc->thread;
  X_KTHREAD& thread = *memory.TranslateVirtual<X_KTHREAD>(thread_address);

  const uint8_t level = brKeKfAcquireSpinLock(context, &thread.apc_lock, raise_level);
  // Decided under the lock. Linking an entry that is already queued would break the list, so a
  // second insertion changes nothing and returns 0.
  const bool may_insert = thread.accepts_apcs && !apc->inserted;
  if (may_insert) {
    apc->system_arguments[0] = system_argument_1;
    apc->system_arguments[1] = system_argument_2;
    const size_t list = apc->processor_mode != X_KAPC::kKernelMode;
    const auto head = static_cast<uint32_t>(thread_address + offsetof(X_KTHREAD, apc_lists) +
                                            list * sizeof(X_LIST_ENTRY));
    uint32_t position = head;
    if (apc->normal_routine == 0) {
      // Ahead of all that have one.
      const auto next = [&] { return memory.TranslateVirtual<X_LIST_ENTRY>(position)->flink; };
      // Stops at the first APC with a normal routine, or back at the head. With A and B lacking
      // one and C having one, a new D gives A, B, D, C, so those of a kind keep their order.
      for (position = next(); position != head; position = next()) {
        const uint32_t queued = position - offsetof(X_KAPC, list_entry);
        if (memory.TranslateVirtual<X_KAPC>(queued)->normal_routine != 0) break;
      }
    }
    system::InsertBefore(memory, position, memory.HostToGuest(apc) + offsetof(X_KAPC, list_entry));
    apc->inserted = 1;
  }
  brKeKfReleaseSpinLock(context, &thread.apc_lock, level, raise_level);
  return may_insert;
}

}  // namespace orvane::system
