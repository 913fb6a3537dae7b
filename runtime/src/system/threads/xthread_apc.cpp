// Asynchronous procedure calls: guest routines that wait for their thread to take them.
#include <orvane/core/log.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/guest_apc.h>
#include <orvane/system/guest_spin_lock.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/xthread.h>

#include <mutex>

#include "list_entry.h"

namespace orvane::system {

// The lock of the thread's lists, taken by the thread itself.
class XThread::ApcLock {
 public:
  // Has lock and unlock so that std::unique_lock can hold it and let go while guest routines run.
  // The thread state must exist.
  explicit ApcLock(XThread* thread)
      : context_(thread->thread_state()->context()), lock_(&thread->guest_record()->apc_lock) {}
  // Keeps the level that unlock hands back, so one ApcLock cannot be locked twice over.
  void lock() { level_ = brKeKfAcquireSpinLock(context_, lock_); }
  void unlock() { brKeKfReleaseSpinLock(context_, lock_, level_); }

 private:
  PPCContext* const context_;
  X_KSPINLOCK* const lock_;
  uint8_t level_ = 0;
};

// Queues a user-mode call from any thread. The record is the runtime's own: kOwnedByRuntime in
// place of a kernel routine tells RunApc and RundownAPCs to free it. When memory runs out or the
// queue refuses, the call is dropped and logged.
void XThread::EnqueueApc(uint32_t normal_routine, uint32_t normal_context,
                         uint32_t system_argument_1, uint32_t system_argument_2) {
  const uint32_t address = memory()->SystemAlloc(sizeof(X_KAPC), 32);
  if (address == 0) {
    log::Warn(log::sys_category(), "EnqueueApc: allocation failed (thid={}, normal={:08X})",
              thread_id_, normal_routine);
    return;
  }
  {
    // Noted before it is queued. The thread may take and free the record at once, and a late
    // insert would leave a freed address for the destructor to free again.
    std::lock_guard lock(own_apcs_mutex_);
    own_apcs_.insert(address);
  }
  X_KAPC* const apc = memory()->TranslateVirtual<X_KAPC>(address);
  brKeInitializeApc(apc, guest_object(), X_KAPC::kOwnedByRuntime, X_KAPC::kNoRundown,
                    normal_routine, X_KAPC::kUserMode, normal_context);
  // A caller that is not a guest thread has no state of its own. It borrows the target's context,
  // and then the level is not raised.
  ThreadState* const caller = ThreadState::Get();
  PPCContext* const context = (caller ? caller : thread_state_.get())->context();
  if (brKeInsertQueueApc(apc, system_argument_1, system_argument_2, 0, context,
                         /*raise_level=*/caller != nullptr)) {
    // Ends an alertable wait, after which the thread delivers what is queued.
    if (thread_) thread_->QueueUserCallback([] {});
    return;
  }
  // The queue did not take the record, so it is still this function's to free.
  FreeOwnApc(address);
  log::Error(log::sys_category(),
             "EnqueueApc: queue rejected (thid={}, normal={:08X}, ctx={:08X}, arg1={:08X}, "
             "arg2={:08X})",
             thread_id_, normal_routine, normal_context, system_argument_1, system_argument_2);
}

// Unlinks the first record of a list, or returns 0 when the list is empty. The caller must hold
// the ApcLock.
uint32_t XThread::TakeApc(uint8_t processor_mode) {
  const auto head = static_cast<uint32_t>(guest_object() + offsetof(X_KTHREAD, apc_lists) +
                                          processor_mode * sizeof(X_LIST_ENTRY));
  const uint32_t entry = memory()->TranslateVirtual<X_LIST_ENTRY>(head)->flink;
  if (entry == head) return 0;
  RemoveEntry(*memory(), entry);
  // The list links the entries inside the records, so the record begins a fixed distance before
  // its entry.
  const uint32_t apc = entry - offsetof(X_KAPC, list_entry);
  // Lets the owner queue the same record again, even from the routine that is about to run.
  memory()->TranslateVirtual<X_KAPC>(apc)->inserted = 0;
  return apc;
}

// Must run on the thread itself. Takes user-mode records until none is left or delivery is
// disabled.
void XThread::DeliverAPCs() {
  const X_KTHREAD& record = *guest_record();
  ApcLock apc_lock(this);
  std::unique_lock lock(apc_lock);
  // Read anew each time, under the lock, because the routine that just ran may have entered a
  // critical region.
  while (record.apc_disable_count == 0) {
    const uint32_t apc = TakeApc(X_KAPC::kUserMode);
    if (apc == 0) return;
    // Routines may queue further APCs to this thread, which needs the same lock.
    lock.unlock();
    RunApc(apc);
    lock.lock();
  }
}

void XThread::RunApc(uint32_t apc_address) {
  runtime::FunctionDispatcher& dispatcher = *kernel_state()->function_dispatcher();
  // A copy, since the record may be freed or used again before the normal routine runs.
  const X_KAPC apc = *memory()->TranslateVirtual<X_KAPC>(apc_address);
  const uint32_t kernel_routine = apc.kernel_routine;

  // The kernel routine may change the call, or drop it.
  struct Call {
    be_u32 routine;
    be_u32 context;
    be_u32 arguments[2];
  };
  // Lies in guest memory because the kernel routine gets the address of each word: routine at 0,
  // context at 4, arguments at 8 and 12.
  Call& call = *memory()->TranslateVirtual<Call>(scratch_address_);
  call = {
      apc.normal_routine, apc.normal_context, {apc.system_arguments[0], apc.system_arguments[1]}};
  if (kernel_routine == X_KAPC::kOwnedByRuntime) {
    // Can go before the normal routine runs, as the call is already in the scratch block.
    FreeOwnApc(apc_address);
  } else if (dispatcher.LookupFunction(kernel_routine)) {
    const uint64_t arguments[] = {apc_address, scratch_address_, scratch_address_ + 4,
                                  scratch_address_ + 8, scratch_address_ + 12};
    dispatcher.ExecuteWithArgs(thread_state(), kernel_routine, arguments);
  } else {
    log::Error(log::sys_category(), "DeliverAPCs: kernel_routine {:08X} not found", kernel_routine);
  }

  // Read back after the kernel routine, which may have changed the words; a routine of 0 means
  // that the call is dropped. Locals are needed because a routine that delivers APCs itself
  // overwrites the scratch block.
  const uint32_t routine = call.routine;
  const uint64_t arguments[] = {call.context, call.arguments[0], call.arguments[1]};
  if (routine != 0) {
    if (dispatcher.LookupFunction(routine)) {
      dispatcher.ExecuteWithArgs(thread_state(), routine, arguments);
    } else {
      log::Error(log::sys_category(), "DeliverAPCs: normal_routine {:08X} not found", routine);
    }
  }
  log::Debug(log::sys_category(), "Completed delivery of APC to {:08X} ({:08X}, {:08X}, {:08X})",
             routine, arguments[0], arguments[1], arguments[2]);
}

// Empties both lists at the thread's end without calling normal routines, user mode first. A
// record with a rundown routine is handed to it in r3.
void XThread::RundownAPCs() {
  runtime::FunctionDispatcher& dispatcher = *kernel_state()->function_dispatcher();
  ApcLock apc_lock(this);
  std::unique_lock lock(apc_lock);
  for (const uint8_t mode : {X_KAPC::kUserMode, X_KAPC::kKernelMode}) {
    while (const uint32_t address = TakeApc(mode)) {
      // Copied while the lock is held, because the rundown routine may free the record and
      // kernel_routine is still needed after it.
      const X_KAPC apc = *memory()->TranslateVirtual<X_KAPC>(address);
      const uint32_t rundown_routine = apc.rundown_routine;
      lock.unlock();
      if (rundown_routine != X_KAPC::kNoRundown && rundown_routine != 0) {
        if (PPCFunc* const function = dispatcher.LookupFunction(rundown_routine)) {
          PPCContext& context = *thread_state()->context();
          context.r3 = address;
          function(context, memory()->virtual_membase());
        } else {
          log::Warn(log::sys_category(), "RundownAPCs: rundown_routine {:08X} not found",
                    rundown_routine);
        }
      }
      if (apc.kernel_routine == X_KAPC::kOwnedByRuntime) FreeOwnApc(address);
      lock.lock();
    }
  }
}

// Forgets the address before freeing it. Once free, it may be given to another EnqueueApc at once,
// and a late erase would drop that new record from the set.
void XThread::FreeOwnApc(uint32_t address) {
  {
    std::lock_guard lock(own_apcs_mutex_);
    own_apcs_.erase(address);
  }
  memory()->SystemFree(address);
}

// Counts down from zero, so regions can be nested, and DeliverAPCs stops at any count but zero.
void XThread::EnterCriticalRegion() {
  guest_record()->apc_disable_count -= 1;
}
// Does not deliver what has gathered meanwhile; that takes a call to DeliverAPCs.
void XThread::LeaveCriticalRegion() {
  guest_record()->apc_disable_count += 1;
}

}  // namespace orvane::system
