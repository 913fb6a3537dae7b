/*
 * Sets, clears and waits for events on behalf of games, and keeps the list of deferred procedure
 * calls. For events and waits, the _entry functions unpack the guest's arguments and the br
 * functions do the work, finding objects through the kernel's object table. The global critical
 * mutex joins a test and the change that follows it into one step, both for an event's previous
 * state and for the list of calls.
 */
#include <orvane/kernel/export.h>
#include <orvane/kernel/xboxkrnl/xboxkrnl_threading.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xevent.h>
#include <orvane/system/xthread.h>

#include <mutex>
#include <vector>

namespace orvane::kernel::xboxkrnl {

using system::XEvent;
using system::XObject;

X_STATUS brNtSetEvent(X_HANDLE handle, be_u32* out_previous_state) {
  // The lookup is typed: the handle of another kind of object, such as a semaphore, finds nothing
  // and counts as invalid.
  const auto event = system::kernel_state()->object_table()->LookupObject<XEvent>(handle);
  if (!event) return X_STATUS_INVALID_HANDLE;
  if (!out_previous_state) {
    event->Set(0, false);
    return X_STATUS_SUCCESS;
  }
  uint32_t state = 0;
  {
    // Of several threads that set it, only one may find it unset.
    std::lock_guard region(runtime::GetGlobalCriticalMutex());
    event->Query(nullptr, &state);
    event->Set(0, false);
  }
  *out_previous_state = state;
  return X_STATUS_SUCCESS;
}

X_STATUS brNtClearEvent(X_HANDLE handle) {
  const auto event = system::kernel_state()->object_table()->LookupObject<XEvent>(handle);
  if (!event) return X_STATUS_INVALID_HANDLE;
  event->Reset();
  return X_STATUS_SUCCESS;
}

X_STATUS brNtWaitForMultipleObjectsEx(uint32_t count, const be_u32* handles, uint32_t wait_type,
                                      uint32_t processor_mode, uint32_t alertable,
                                      const int64_t* timeout) {
  constexpr uint32_t kMostObjects = 64;
  constexpr uint32_t kUserRequest = 3;
  if (count == 0 || count > kMostObjects || !handles) return X_STATUS_INVALID_PARAMETER;

  // The references keep the objects alive while the thread waits, even if another thread closes a
  // handle; WaitMultiple itself takes bare pointers.
  std::vector<system::object_ref<XObject>> references;
  std::vector<XObject*> objects;
  for (uint32_t i = 0; i < count; ++i) {
    references.push_back(system::kernel_state()->object_table()->LookupObject(handles[i]));
    if (!references.back()) return X_STATUS_INVALID_PARAMETER;
    objects.push_back(references.back().get());
  }
  const X_STATUS status =
      XObject::WaitMultiple(objects, wait_type, kUserRequest, processor_mode, alertable, timeout);
  // A procedure call ended the wait, so the queued calls are delivered here, on the waiting
  // thread, before the game sees the status.
  if (status == X_STATUS_USER_APC) {
    if (auto* const thread = system::XThread::GetCurrentThread()) thread->DeliverAPCs();
  }
  return status;
}

u32 NtSetEvent_entry(u32 handle, mapped_u32 previous_state) {
  return brNtSetEvent(handle, previous_state.get());
}
ORVANE_EXPORT(NtSetEvent);

u32 NtClearEvent_entry(u32 handle) {
  return brNtClearEvent(handle);
}
ORVANE_EXPORT(NtClearEvent);

u32 NtWaitForMultipleObjectsEx_entry(u32 count, mapped_u32 handles, u32 wait_type,
                                     uint8_t processor_mode, uint8_t alertable,
                                     MappedPtr<be_i64> timeout) {
  // The guest's timeout is big-endian, so it is copied into a host value. A null pointer is passed
  // on as null, which differs from a limit of 0.
  const int64_t limit = timeout ? timeout->get() : 0;
  return brNtWaitForMultipleObjectsEx(count, handles.get(), wait_type, processor_mode, alertable,
                                      timeout ? &limit : nullptr);
}
ORVANE_EXPORT(NtWaitForMultipleObjectsEx);

// Deferred procedure calls only wait in their list.
u32 KeInsertQueueDpc_entry(MappedPtr<system::X_KDPC> dpc, u32 system_argument_1,
                           u32 system_argument_2) {
  // The list knows an entry by the guest address of its list_entry field, not by the start of the
  // record.
  const uint32_t entry = dpc.guest_address + offsetof(system::X_KDPC, list_entry);
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  system::GuestList& list = *system::kernel_state()->dpc_list();
  // A queued entry keeps its place and its first arguments; a second insert would link it in
  // twice.
  if (list.IsQueued(entry)) return 0;
  dpc->system_arguments[0] = system_argument_1;
  dpc->system_arguments[1] = system_argument_2;
  list.Insert(entry);
  return 1;
}
ORVANE_EXPORT(KeInsertQueueDpc);

u32 KeRemoveQueueDpc_entry(MappedPtr<system::X_KDPC> dpc) {
  const uint32_t entry = dpc.guest_address + offsetof(system::X_KDPC, list_entry);
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  system::GuestList& list = *system::kernel_state()->dpc_list();
  if (!list.IsQueued(entry)) return 0;
  list.Remove(entry);
  return 1;
}
ORVANE_EXPORT(KeRemoveQueueDpc);

}  // namespace orvane::kernel::xboxkrnl
