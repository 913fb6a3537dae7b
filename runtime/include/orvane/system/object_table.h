// The kernel's handles: what they stand for, how often each is held, and the names of objects. Any
// thread may call any operation; all of them take the global critical region.
#pragma once

#include <orvane/system/xobject.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace orvane::system::util {

class ObjectTable {
 public:
  static constexpr X_HANDLE kFirstHandle = 0xF8000000;  // of slot 0, which is never given away
  static constexpr X_HANDLE kCurrentProcess = 0xFFFFFFFF;
  static constexpr X_HANDLE kCurrentThread = 0xFFFFFFFE;

  ObjectTable() = default;
  ~ObjectTable();
  ObjectTable(const ObjectTable&) = delete;
  ObjectTable& operator=(const ObjectTable&) = delete;

  void Reset();

  X_STATUS AddHandle(XObject* object, X_HANDLE* out_handle = nullptr);
  X_STATUS DuplicateHandle(X_HANDLE handle, X_HANDLE* out_handle);
  X_STATUS RetainHandle(X_HANDLE handle);
  X_STATUS ReleaseHandle(X_HANDLE handle);
  // Frees the handle's slot however often it is held.
  X_STATUS RemoveHandle(X_HANDLE handle);
  // The current process becomes 0, the current thread its handle.
  static X_HANDLE TranslateHandle(X_HANDLE handle);

  // The object, if the handle is open and, for a kind, of that kind.
  object_ref<XObject> LookupObject(X_HANDLE handle);
  template <typename T>
  object_ref<T> LookupObject(X_HANDLE handle) {
    return XObject::Cast<T>(LookupObject(handle));
  }

  // Every object once, in the order of their first slots.
  std::vector<object_ref<XObject>> GetAllObjects();
  // Once for each handle.
  std::vector<object_ref<XObject>> GetObjectsByType(XObject::Type type);
  template <typename T>
  std::vector<object_ref<T>> GetObjectsByType() {
    std::vector<object_ref<T>> found;
    for (object_ref<XObject>& object : GetObjectsByType(T::kObjectType)) {
      found.push_back(XObject::Cast<T>(std::move(object)));
    }
    return found;
  }
  // All but the host's own. Names keep standing for the handles that are gone.
  void ReleaseGuestObjects();

  // Names compare without regard to the case of ASCII letters.
  X_STATUS AddNameMapping(std::string_view name, X_HANDLE handle);
  void RemoveNameMapping(std::string_view name);
  // Adds to the count of the handle that is found.
  X_STATUS GetObjectByName(std::string_view name, X_HANDLE* out_handle);

  bool Save(stream::ByteStream* stream);
  // Gives back the slots, which RestoreHandle then fills.
  bool Restore(stream::ByteStream* stream);
  X_STATUS RestoreHandle(X_HANDLE handle, XObject* object);

 private:
  struct Slot {
    XObject* object = nullptr;
    int32_t handle_reference_count = 0;
    uint32_t generation = 0;  // how often the handle was given away
  };
  struct NamedHandle {
    X_HANDLE handle;
    uint32_t generation;
  };

  // These need the global critical region held.
  Slot* LookupSlot(X_HANDLE handle);
  X_STATUS ScanForFreeSlot(uint32_t* out_slot);
  bool Grow(uint32_t new_capacity);
  // The slot's reference goes to the caller.
  object_ref<XObject> Close(Slot* slot);
  XObject* Empty(Slot* slot);
  NamedHandle Named(X_HANDLE handle);

  std::vector<Slot> slots_;
  uint32_t scan_start_ = 0;  // where the search for a free slot begins
  uint32_t scan_skip_ = 0;   // how many slots from there on are known to be taken
  std::unordered_map<std::string, NamedHandle> names_;  // in lower case
};

}  // namespace orvane::system::util
