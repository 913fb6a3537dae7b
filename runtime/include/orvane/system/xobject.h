// What every object has in common that the guest can hold a handle to: its kind, its references,
// its handles and name, and its record in guest memory. References may be taken and given back on
// any thread; the last one destroys the object there. The destructor may take the global critical
// region, and waits for nobody.
#pragma once

#include <orvane/core/x_status.h>
#include <orvane/platform/wait_handle.h>
#include <orvane/system/guest_records.h>
#include <orvane/system/object_ref.h>

#include <atomic>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace orvane {
class Runtime;
}
namespace orvane::memory {
class Memory;
}
namespace orvane::stream {
class ByteStream;
}

namespace orvane::system {

class KernelState;
namespace util {
class ObjectTable;
}

class XObject {
 public:
  enum class Type : uint32_t {
    kUndefined = 0,
    kEnumerator = 1,
    kEvent = 2,
    kFile = 3,
    kIOCompletion = 4,
    kModule = 5,
    kMutant = 6,
    kNotifyListener = 7,
    kSemaphore = 8,
    kSession = 9,
    kSocket = 10,
    kSymbolicLink = 11,
    kThread = 12,
    kTimer = 13,
  };
  static const char* NameOf(Type type);

  // Puts the object into the kernel state's table, which takes a reference of its own. Objects are
  // made with make_object, which lets others find them once they are complete. Those read back from
  // a save stream get their state and their handles later.
  XObject(KernelState* kernel_state, Type type);
  XObject(const XObject&) = delete;
  XObject& operator=(const XObject&) = delete;
  virtual ~XObject();

  KernelState* kernel_state() const { return kernel_state_; }
  Runtime* runtime() const;
  memory::Memory* memory() const;
  Type type() const { return type_; }
  // The object's own handle, the first of those still open; 0 without any.
  X_HANDLE handle() const { return first_handle_.load(std::memory_order_relaxed); }
  // For holders of the global critical region.
  const std::vector<X_HANDLE>& handles() const { return handles_; }
  const std::string& name() const { return name_; }
  uint32_t guest_object() const { return guest_object_; }

  // Made by the host for its own use: not saved, and kept when guest objects are released.
  bool is_host_object() const { return is_host_object_; }
  void set_host_object(bool is_host_object) { is_host_object_ = is_host_object; }

  // An object enters the table before its own constructor has run. Nobody finds it there until it
  // is marked ready.
  bool is_ready() const { return is_ready_.load(std::memory_order_acquire); }
  void set_ready() { is_ready_.store(true, std::memory_order_release); }

  void Retain() { reference_count_.fetch_add(1, std::memory_order_relaxed); }
  // Adds a reference unless the last one is already gone.
  bool RetainIfAlive();
  void Release();
  X_STATUS RetainHandle();
  bool ReleaseHandle();
  X_STATUS RemoveFromTable();

  // Names the object after the attributes' name, if they have one.
  void ApplyObjectAttributes(uint32_t attributes_address);

  // The object of a guest dispatcher record, bound on first use. A kind of -1 is the record's own.
  static object_ref<XObject> FromGuestObject(KernelState* kernel_state, X_DISPATCHER_HEADER* header,
                                             int32_t as_type = -1);
  template <typename T>
  static object_ref<T> FromGuestObject(KernelState* kernel_state, X_DISPATCHER_HEADER* header,
                                       int32_t as_type = -1) {
    return Cast<T>(FromGuestObject(kernel_state, header, as_type));
  }
  // Nothing when the object is of another kind.
  template <typename T>
  static object_ref<T> Cast(object_ref<XObject> object) {
    if constexpr (std::is_same_v<T, XObject>) {
      return object;
    } else {
      if (!object || object->type() != T::kObjectType) return {};
      return object_ref<T>(static_cast<T*>(object.release()));
    }
  }

  // The timeout counts 100 ns units, negative from now on; null waits without limit. Objects that
  // nobody can wait for count as signalled. A guest thread may be ended in any of these.
  X_STATUS Wait(uint32_t wait_reason, uint32_t processor_mode, uint32_t alertable,
                const int64_t* timeout);
  static X_STATUS SignalAndWait(XObject* signal_object, XObject* wait_object, uint32_t wait_reason,
                                uint32_t processor_mode, uint32_t alertable,
                                const int64_t* timeout);
  // A wait type of 0 waits for all, any other for one.
  static X_STATUS WaitMultiple(std::span<XObject* const> objects, uint32_t wait_type,
                               uint32_t wait_reason, uint32_t processor_mode, uint32_t alertable,
                               const int64_t* timeout);

  // False when the object cannot be saved; what it wrote then counts for nothing.
  virtual bool Save(stream::ByteStream* stream);
  static object_ref<XObject> Restore(KernelState* kernel_state, Type type,
                                     stream::ByteStream* stream);

  // A zeroed record in guest memory that belongs to this object, or null.
  void* AllocateGuestObject(uint64_t size);
  template <typename T>
  T* AllocateGuestObject() {
    return static_cast<T*>(AllocateGuestObject(sizeof(T)));
  }

 protected:
  // After a wait on the object succeeded, on the waiting thread.
  virtual void WaitCallback() {}
  // With the global critical region held.
  virtual void OnLastHandleClosed() {}
  // The host object behind this one; null when nobody can wait for it.
  virtual thread::WaitHandle* GetWaitHandle() { return nullptr; }

  void BindGuestObject(uint32_t guest_address);

  bool SaveObjectState(stream::ByteStream* stream);
  // Puts the object back under its saved handles.
  bool RestoreObjectState(stream::ByteStream* stream);
  // A new object, made for no kernel state, with the part of its record that all kinds share. Null
  // when the stream is damaged.
  template <typename T>
  static object_ref<T> RestoreBase(KernelState* kernel_state, stream::ByteStream* stream) {
    auto object = make_object<T>(nullptr);
    object->XObject::kernel_state_ = kernel_state;
    if (!object->XObject::RestoreObjectState(stream)) return {};
    return object;
  }

 private:
  friend class util::ObjectTable;  // which changes the handles

  // The guest's result of a wait, which these objects ended. The index is that of the first one.
  static X_STATUS EndWait(thread::WaitResult result, std::span<XObject* const> satisfied,
                          size_t index = 0);

  // These need the global critical region held.
  void AddHandle(X_HANDLE handle);
  void RemoveHandle(X_HANDLE handle);
  bool Mirrors(const X_DISPATCHER_HEADER* record) const;

  KernelState* kernel_state_;
  const Type type_;
  bool is_host_object_ = false;
  std::atomic<bool> is_ready_{false};
  std::atomic<int32_t> reference_count_{1};
  std::atomic<X_HANDLE> first_handle_{0};
  std::vector<X_HANDLE> handles_;
  std::string name_;
  uint32_t guest_object_ = 0;
  bool is_guest_object_allocated_ = false;
  // The game's own record that the object was made from. No save stream holds it.
  const X_DISPATCHER_HEADER* origin_ = nullptr;
  bool is_restored_ = false;
};

// Guest timeouts count 100 ns units: negative ones from now on, the others are over at once. Never
// loses a limit's high bits.
uint64_t GuestTimeoutToMilliseconds(int64_t timeout);
// What a host wait takes: in host time, with 0xFFFFFFFF for no limit.
uint32_t HostTimeoutOf(const int64_t* timeout);

// Whether a wait is one of the few that the trace shows.
bool ShouldTraceWait(uint64_t sequence, X_HANDLE handle);

}  // namespace orvane::system
