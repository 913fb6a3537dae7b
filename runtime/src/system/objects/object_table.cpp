/*
 * Maps guest handles to objects through an array of slots, and names to handles. Each open handle
 * owns one reference to its object and has a count of its own, and when that count runs out the
 * slot is emptied and the reference handed back. The methods that touch slots or names hold the
 * global critical region or are called within it, and references are dropped only after leaving
 * it. A generation number in each slot tells a name whether its handle has since gone to another
 * object.
 */
#include <orvane/core/log.h>
#include <orvane/platform/byte_stream.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/object_table.h>
#include <orvane/system/xthread.h>

#include <algorithm>
#include <mutex>
#include <new>
#include <unordered_set>
#include <utility>

#include "platform/name_case.h"

namespace orvane::system::util {
namespace {

constexpr uint32_t kSmallestCapacity = 16384;
constexpr uint32_t kLargestCapacity = 1 << 25;  // more would give handles twice

// Drops the low two bits, so kFirstHandle + 6 gives slot 1 just as kFirstHandle + 4 does. A handle
// just below kFirstHandle wraps around to a slot near 2^30, beyond kLargestCapacity, and so fails
// the range check.
constexpr uint32_t SlotOf(X_HANDLE handle) {
  return (handle - ObjectTable::kFirstHandle) / 4;
}
constexpr X_HANDLE HandleOf(uint32_t slot) {
  return ObjectTable::kFirstHandle + slot * 4;
}

}  // namespace

ObjectTable::~ObjectTable() {
  Reset();
}

void ObjectTable::Reset() {
  std::vector<object_ref<XObject>> closed;  // which may go only after the region
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  for (const Slot& slot : std::exchange(slots_, {})) {
    // Takes over the reference that the slot held, without adding one.
    if (slot.object) closed.emplace_back(slot.object);
  }
  scan_start_ = 0;
  scan_skip_ = 0;
}

X_HANDLE ObjectTable::TranslateHandle(X_HANDLE handle) {
  // 0 stands for no object, and LookupSlot turns it into null.
  if (handle == kCurrentProcess) return 0;
  return handle == kCurrentThread ? XThread::GetCurrentThreadHandle() : handle;
}

// May return a slot that is empty, so callers check its object where it matters. The pointer is
// good only until the table grows, which can move the slots.
ObjectTable::Slot* ObjectTable::LookupSlot(X_HANDLE handle) {
  const X_HANDLE translated = TranslateHandle(handle);
  const uint32_t slot = SlotOf(translated);
  return translated != 0 && slot < slots_.size() ? &slots_[slot] : nullptr;
}

X_STATUS ObjectTable::ScanForFreeSlot(uint32_t* out_slot) {
  // From the start of the scan on and around the end. What was skipped last time is still taken.
  const auto capacity = static_cast<uint32_t>(slots_.size());
  // scan_skip_ counts the slots from scan_start_ on that need no second look. Slot 0 is passed
  // over and not handed out. With scan_start_ 1 and slots 1 to 3 taken, the scan stops at
  // scan_skip_ 3, which is slot 4.
  for (; scan_skip_ < capacity; ++scan_skip_) {
    const uint32_t slot = (scan_start_ + scan_skip_) % capacity;
    if (slot != 0 && !slots_[slot].object) {
      *out_slot = slot;
      return X_STATUS_SUCCESS;
    }
  }
  if (!Grow(std::max(kSmallestCapacity, 2 * capacity))) return X_STATUS_NO_MEMORY;
  // The old slots are all taken, so the scan moves to the new ones. An empty table grows to 16384
  // and gives slot 1. A full one of 16384 grows to 32768 and gives slot 16385, while slot 16384 is
  // reached last, when the scan comes around.
  scan_start_ = capacity + 1;
  *out_slot = scan_start_;
  return X_STATUS_SUCCESS;
}

bool ObjectTable::Grow(uint32_t new_capacity) {
  if (new_capacity > kLargestCapacity) return false;
  try {
    slots_.resize(new_capacity);
  } catch (const std::bad_alloc&) {
    // A failed resize leaves the slots as they were, so the table goes on working at its old size.
    return false;
  }
  // The skipped run was counted modulo the old capacity and may have wrapped, so it says nothing
  // about the larger table.
  scan_skip_ = 0;
  return true;
}

X_STATUS ObjectTable::AddHandle(XObject* object, X_HANDLE* out_handle) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  uint32_t index = 0;
  if (const X_STATUS status = ScanForFreeSlot(&index); XFailed(status)) return status;
  const X_HANDLE handle = HandleOf(index);
  // Taken only after the scan, which may have grown the table and moved the slots.
  Slot& slot = slots_[index];
  // The generation goes up with each new use of the slot, so a name mapped to an earlier object no
  // longer fits.
  slot = {.object = object, .handle_reference_count = 1, .generation = slot.generation + 1};
  // This is the handle's own reference. Close takes it back out of the slot.
  object->Retain();
  object->AddHandle(handle);
  if (cvars::log_noisy()) {
    log::Debug(log::sys_category(), "Added handle:{:08X} for {}", handle,
               XObject::NameOf(object->type()));
  }
  if (out_handle) *out_handle = handle;
  return X_STATUS_SUCCESS;
}

X_STATUS ObjectTable::DuplicateHandle(X_HANDLE handle, X_HANDLE* out_handle) {
  // Holds the object between the lookup and AddHandle, which enter the region separately. The new
  // handle has a slot and a count of its own.
  const object_ref<XObject> object = LookupObject(handle);
  return object ? AddHandle(object.get(), out_handle) : X_STATUS_INVALID_HANDLE;
}

X_STATUS ObjectTable::RetainHandle(X_HANDLE handle) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  Slot* const slot = LookupSlot(handle);
  if (!slot) return X_STATUS_INVALID_HANDLE;
  ++slot->handle_reference_count;
  return X_STATUS_SUCCESS;
}

X_STATUS ObjectTable::ReleaseHandle(X_HANDLE handle) {
  object_ref<XObject> closed;  // which may go only after the region
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  Slot* const slot = LookupSlot(handle);
  if (!slot || !slot->object) return X_STATUS_INVALID_HANDLE;
  // Ends this handle only. The object lives on while other handles or references hold it.
  if (--slot->handle_reference_count <= 0) closed = Close(slot);
  return X_STATUS_SUCCESS;
}

X_STATUS ObjectTable::RemoveHandle(X_HANDLE handle) {
  object_ref<XObject> closed;
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  Slot* const slot = LookupSlot(handle);
  if (!slot) return X_STATUS_INVALID_HANDLE;
  // Closes the handle whatever its count. An already empty slot still counts as success here,
  // unlike in ReleaseHandle.
  if (slot->object) closed = Close(slot);
  return X_STATUS_SUCCESS;
}

object_ref<XObject> ObjectTable::Close(Slot* slot) {
  const auto index = static_cast<uint32_t>(slot - slots_.data());
  const X_HANDLE handle = HandleOf(index);
  // Takes over the slot's reference. It goes back to the caller, who declared its holder before
  // the lock so that the object is destroyed outside the region.
  object_ref<XObject> object(Empty(slot));
  object->RemoveHandle(handle);
  if (cvars::log_noisy()) {
    log::Debug(log::sys_category(), "Removed handle:{:08X} for {}", handle,
               XObject::NameOf(object->type()));
  }
  // The name may be that of an older object. Otherwise it stays as long as any handle is open.
  if (object->name().empty()) return object;
  const auto name = names_.find(FoldName(object->name()));
  if (name != names_.end() && name->second.handle == handle) {
    if (object->handle() != 0) {
      // The object has another open handle, so the name moves to that one, along with the
      // generation of its slot.
      name->second = Named(object->handle());
    } else {
      names_.erase(name);
    }
  }
  return object;
}

XObject* ObjectTable::Empty(Slot* slot) {
  const auto index = static_cast<uint32_t>(slot - slots_.data());
  const auto capacity = static_cast<uint32_t>(slots_.size());
  // Brings the scan back to the freed slot if it lies in the part already skipped. With capacity
  // 16384, scan_start_ 1 and index 5 the distance is 4, so a scan_skip_ of 10 drops to 4 and slot
  // 5 is found next.
  scan_skip_ = std::min(scan_skip_, (index + capacity - scan_start_) % capacity);
  slot->handle_reference_count = 0;
  return std::exchange(slot->object, nullptr);
}

object_ref<XObject> ObjectTable::LookupObject(X_HANDLE handle) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  const Slot* const slot = LookupSlot(handle);
  // Objects that are not ready are treated as missing. The reference is taken inside the region,
  // before another thread can close the handle.
  return slot && slot->object && slot->object->is_ready() ? retain_object(slot->object) : nullptr;
}

std::vector<object_ref<XObject>> ObjectTable::GetAllObjects() {
  std::vector<object_ref<XObject>> objects;
  std::unordered_set<XObject*> seen;
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  for (const Slot& slot : slots_) {
    // An object with several handles fills several slots but is listed once.
    if (slot.object && slot.object->is_ready() && seen.insert(slot.object).second) {
      objects.push_back(retain_object(slot.object));
    }
  }
  return objects;
}

std::vector<object_ref<XObject>> ObjectTable::GetObjectsByType(XObject::Type type) {
  std::vector<object_ref<XObject>> objects;
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  for (const Slot& slot : slots_) {
    // Lists an object once for each handle, without the check for repeats that GetAllObjects
    // makes.
    if (slot.object && slot.object->type() == type && slot.object->is_ready()) {
      objects.push_back(retain_object(slot.object));
    }
  }
  return objects;
}

void ObjectTable::ReleaseGuestObjects() {
  std::vector<object_ref<XObject>> closed;
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  for (Slot& slot : slots_) {
    // Closes guest handles whatever their counts, and leaves host objects in place.
    if (slot.object && !slot.object->is_host_object()) closed.emplace_back(Empty(&slot));
  }
}

ObjectTable::NamedHandle ObjectTable::Named(X_HANDLE handle) {
  const Slot* const slot = LookupSlot(handle);
  return {handle, slot ? slot->generation : 0};
}

X_STATUS ObjectTable::AddNameMapping(std::string_view name, X_HANDLE handle) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  // A name already mapped keeps its handle. Names are folded first, so "Event" and "EVENT"
  // collide.
  return names_.try_emplace(FoldName(name), Named(handle)).second ? X_STATUS_SUCCESS
                                                                  : X_STATUS_OBJECT_NAME_COLLISION;
}

void ObjectTable::RemoveNameMapping(std::string_view name) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  names_.erase(FoldName(name));
}

X_STATUS ObjectTable::GetObjectByName(std::string_view name, X_HANDLE* out_handle) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  *out_handle = kCurrentProcess;
  const auto named = names_.find(FoldName(name));
  if (named == names_.end()) return X_STATUS_OBJECT_NAME_NOT_FOUND;
  Slot* const slot = LookupSlot(named->second.handle);
  if (slot && slot->object) {
    if (slot->generation != named->second.generation) {  // the handle is another object's by now
      names_.erase(named);
      return X_STATUS_OBJECT_NAME_NOT_FOUND;
    }
    // The handle goes out with a count of its own, which the caller has to release.
    ++slot->handle_reference_count;
  }
  *out_handle = named->second.handle;
  return X_STATUS_SUCCESS;
}

bool ObjectTable::Save(stream::ByteStream* stream) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  stream->Write(static_cast<uint32_t>(slots_.size()));
  // Only the counts are written here. The objects come back one by one through RestoreHandle.
  for (const Slot& slot : slots_) stream->Write(slot.handle_reference_count);
  return stream->ok();
}

bool ObjectTable::Restore(stream::ByteStream* stream) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  const auto old_capacity = static_cast<uint32_t>(slots_.size());
  const auto capacity = stream->Read<uint32_t>();
  // Checks the capacity against what the stream can still hold, 4 bytes a slot, before any memory
  // is allocated for it.
  if (capacity > (stream->data_length() - stream->offset()) / sizeof(uint32_t)) return false;
  // Objects that are there keep their slots.
  if (capacity > old_capacity && !Grow(capacity)) return false;
  scan_start_ = capacity > old_capacity ? old_capacity : scan_start_;
  for (uint32_t i = 0; i < capacity; ++i) {
    const auto count = stream->Read<int32_t>();
    // The count waits in the empty slot until RestoreHandle puts the object there.
    if (!slots_[i].object) slots_[i].handle_reference_count = count;
  }
  return stream->ok();
}

// Puts an object back at the handle it had when saved. The count is not set here, so Restore must
// have run first.
X_STATUS ObjectTable::RestoreHandle(X_HANDLE handle, XObject* object) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  const uint32_t index = SlotOf(handle);
  // Refuses slot 0, handles outside the table, handles whose low bits SlotOf would drop, and slots
  // already in use.
  if (index == 0 || index >= slots_.size() || HandleOf(index) != handle || slots_[index].object) {
    return X_STATUS_INVALID_HANDLE;
  }
  slots_[index].object = object;
  object->Retain();
  object->AddHandle(handle);
  return X_STATUS_SUCCESS;
}

}  // namespace orvane::system::util
