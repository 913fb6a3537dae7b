// What every object has in common that the guest can hold a handle to: its kind, its references,
// its handles and name, and its record in guest memory. References may be taken and given back on
// any thread; the last one destroys the object there, often inside the object table's lock.
#pragma once

#include <orvane/core/endian.h>
#include <orvane/system/object_ref.h>
#include <orvane/system/x_status.h>

#include <atomic>
#include <cstdint>
#include <span>
#include <string>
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
namespace orvane::thread {
class WaitHandle;
}

namespace orvane::system {

class KernelState;

// The first bytes of every guest object that can be waited on. Guest code may initialise one in its
// own memory; the runtime binds it to a host object when it first meets it.
struct X_DISPATCHER_HEADER {
  static constexpr uint8_t kNotificationEvent = 0;
  static constexpr uint8_t kSynchronizationEvent = 1;
  static constexpr uint8_t kMutant = 2;
  static constexpr uint8_t kSemaphore = 5;
  static constexpr uint8_t kThread = 6;

  uint8_t type;
  uint8_t absolute;
  uint8_t size;
  uint8_t inserted;
  be_i32 signal_state;
  be_u32 wait_list_flink;  // kBoundSignature once a host object is bound
  be_u32 wait_list_blink;  // that object's handle
};
static_assert(sizeof(X_DISPATCHER_HEADER) == 16);
inline constexpr uint32_t kBoundSignature = 0x4F525600;  // "ORV\0"

struct X_ANSI_STRING {
  be_u16 length;
  be_u16 maximum_length;
  be_u32 characters;  // not NUL-terminated
};
static_assert(sizeof(X_ANSI_STRING) == 8);

struct X_OBJECT_ATTRIBUTES {
  be_u32 root_directory;
  be_u32 name;  // an X_ANSI_STRING
  be_u32 attributes;
};
static_assert(sizeof(X_OBJECT_ATTRIBUTES) == 12);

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

  // Puts the object into the kernel state's table, which takes a reference of its own.
  XObject(KernelState* kernel_state, Type type);
  // For objects read back from a save stream: neither state nor handle yet.
  explicit XObject(Type type);
  XObject(const XObject&) = delete;
  XObject& operator=(const XObject&) = delete;
  virtual ~XObject();

  KernelState* kernel_state() const { return kernel_state_; }
  Runtime* runtime() const;
  memory::Memory* memory() const;
  Type type() const { return type_; }
  X_HANDLE handle() const { return handles_.empty() ? 0 : handles_.front(); }
  std::vector<X_HANDLE>& handles() { return handles_; }
  const std::string& name() const { return name_; }
  uint32_t guest_object() const { return guest_object_; }

  // Made by the host for its own use: not saved, and kept when guest objects are released.
  bool is_host_object() const { return is_host_object_; }
  void set_host_object(bool is_host_object) { is_host_object_ = is_host_object; }

  // Objects enter the table before their own constructor has run. Listings skip them until the kind
  // says that the object is complete.
  bool is_ready() const { return is_ready_.load(std::memory_order_acquire); }

  void Retain();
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

  // The timeout counts 100 ns units, negative from now on; null waits without limit.
  X_STATUS Wait(uint32_t wait_reason, uint32_t processor_mode, uint32_t alertable,
                const int64_t* timeout);
  static X_STATUS SignalAndWait(XObject* signal_object, XObject* wait_object, uint32_t wait_reason,
                                uint32_t processor_mode, uint32_t alertable,
                                const int64_t* timeout);
  // A wait type of 0 waits for all, any other for one.
  static X_STATUS WaitMultiple(std::span<XObject* const> objects, uint32_t wait_type,
                               uint32_t wait_reason, uint32_t processor_mode, uint32_t alertable,
                               const int64_t* timeout);

  virtual bool Save(stream::ByteStream* stream);
  static object_ref<XObject> Restore(KernelState* kernel_state, Type type,
                                     stream::ByteStream* stream);

 protected:
  // After a wait on the object succeeded, on the waiting thread.
  virtual void WaitCallback() {}
  // The host object behind this one; null when it cannot be waited on.
  virtual thread::WaitHandle* GetWaitHandle() { return nullptr; }

  void set_ready() { is_ready_.store(true, std::memory_order_release); }

  // A zeroed record in guest memory that belongs to this object, or null.
  void* AllocateGuestObject(uint32_t size);
  void BindGuestObject(uint32_t guest_address);

  bool SaveObjectState(stream::ByteStream* stream);
  bool RestoreObjectState(stream::ByteStream* stream);

  KernelState* kernel_state_ = nullptr;
  bool is_host_object_ = false;

 private:
  std::atomic<int32_t> reference_count_{1};
  std::atomic<bool> is_ready_{false};
  Type type_;
  std::vector<X_HANDLE> handles_;
  std::string name_;
  uint32_t guest_object_ = 0;
  bool is_guest_object_allocated_ = false;
};

}  // namespace orvane::system
