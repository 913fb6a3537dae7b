// The kernel's handles: what they stand for, how often each is held, and the names of objects.
// Every operation takes the global critical region; the name map has a lock of its own under it.
#pragma once

#include <orvane/system/xobject.h>

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace orvane::system::util {

class ObjectTable {
 public:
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
  X_HANDLE TranslateHandle(X_HANDLE handle);

  // The object, if the handle is open and, for a kind, of that kind.
  object_ref<XObject> LookupObject(X_HANDLE handle);
  template <typename T>
  object_ref<T> LookupObject(X_HANDLE handle) {
    return XObject::Cast<T>(LookupObject(handle));
  }

  std::vector<object_ref<XObject>> GetAllObjects();
  template <typename T>
  std::vector<object_ref<T>> GetObjectsByType() {
    std::vector<object_ref<T>> found;
    for (object_ref<XObject>& object : GetAllObjects()) {
      if (auto match = XObject::Cast<T>(std::move(object))) found.push_back(std::move(match));
    }
    return found;
  }
  void ReleaseGuestObjects();

  // Names compare without regard to the case of ASCII letters.
  X_STATUS AddNameMapping(std::string_view name, X_HANDLE handle);
  void RemoveNameMapping(std::string_view name);
  // Adds to the count of the handle that is found.
  X_STATUS GetObjectByName(std::string_view name, X_HANDLE* out_handle);

  bool Save(stream::ByteStream* stream);
  bool Restore(stream::ByteStream* stream);
  X_STATUS RestoreHandle(X_HANDLE handle, XObject* object);

 private:
  struct Slot {
    int32_t handle_reference_count = 0;
    XObject* object = nullptr;
  };
  struct NameHash {
    size_t operator()(const std::string& name) const;
  };
  struct NameEquals {
    bool operator()(const std::string& a, const std::string& b) const;
  };

  Slot* LookupSlot(X_HANDLE handle);
  X_STATUS FindFreeSlot(uint32_t* out_slot);
  bool Grow(uint32_t new_capacity);

  std::mutex name_map_mutex_;
  std::vector<Slot> slots_;
  uint32_t scan_start_ = 0;
  std::unordered_map<std::string, X_HANDLE, NameHash, NameEquals> name_map_;
};

}  // namespace orvane::system::util
