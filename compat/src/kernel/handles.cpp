/*
 * Keeps the process's table of handles, in which a handle's value encodes the index of a slot.
 * Closing empties the slot and puts its index on the free list, from which OpenHandle takes the
 * latest first. Lookups return a shared_ptr, so an object in use outlives its handle.
 */
#include "handles.h"

#include <errhandlingapi.h>
#include <handleapi.h>
#include <winerror.h>

#include <mutex>
#include <vector>

namespace compat {
namespace {

struct Table {
  std::mutex lock;
  std::vector<std::shared_ptr<KernelObject>> slots;
  std::vector<uint32_t> free;
};

// Never destroyed: threads may use handles until the process ends.
Table& table() {
  static Table& instance = *new Table;
  return instance;
}

// Handles start at 4, as slot 0 does.
HANDLE HandleOf(size_t slot) {
  return reinterpret_cast<HANDLE>((slot + 1) * 4);
}
size_t SlotOf(HANDLE handle) {
  // Handle 4 gives slot 0 and handle 8 slot 1. A null handle wraps to the largest size_t, which
  // FindObject's bounds check rejects.
  return reinterpret_cast<uintptr_t>(handle) / 4 - 1;
}

}  // namespace

HANDLE OpenHandle(std::shared_ptr<KernelObject> object) {
  Table& all = table();
  std::lock_guard guard(all.lock);
  if (!all.free.empty()) {
    const uint32_t slot = all.free.back();
    all.free.pop_back();
    all.slots[slot] = std::move(object);
    return HandleOf(slot);
  }
  all.slots.push_back(std::move(object));
  return HandleOf(all.slots.size() - 1);
}

std::shared_ptr<KernelObject> FindObject(HANDLE handle) {
  if (reinterpret_cast<uintptr_t>(handle) % 4 != 0) return nullptr;
  Table& all = table();
  std::lock_guard guard(all.lock);
  const size_t slot = SlotOf(handle);
  return slot < all.slots.size() ? all.slots[slot] : nullptr;
}

void ReportInvalidHandle() {
  SetLastError(ERROR_INVALID_HANDLE);
}

}  // namespace compat

BOOL CloseHandle(HANDLE handle) {
  using namespace compat;
  std::shared_ptr<KernelObject> object = FindObject(handle);
  Table& all = table();
  {
    std::lock_guard guard(all.lock);
    const size_t slot = SlotOf(handle);
    // Between the lookup and this lock another thread may have closed the handle and even reused
    // its slot, so the slot must still hold the same object. The index is in range once an object
    // was found, as slots never shrink.
    if (!object || all.slots[slot] != object) {
      SetLastError(ERROR_INVALID_HANDLE);
      return FALSE;
    }
    all.slots[slot].reset();
    all.free.push_back(static_cast<uint32_t>(slot));
  }
  // Called after the lock is released, so that an override may use the handle table itself.
  object->OnHandlesClosed();  // no interface here duplicates handles, so this was the last one
  return TRUE;
}
