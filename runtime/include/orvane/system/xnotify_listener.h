// A game's queue of notifications from the system library. Games poll it or wait for it; it is
// signalled while something is in the queue.
#pragma once

#include <orvane/platform/event.h>
#include <orvane/system/xobject.h>

#include <cstdint>
#include <deque>
#include <memory>

namespace orvane::system {

// What an id of a notification says.
constexpr uint32_t NotificationArea(uint32_t id) {
  return (id >> 25) & 0x3F;
}
constexpr uint32_t NotificationVersion(uint32_t id) {
  return (id >> 16) & 0x1FF;
}
inline constexpr uint32_t XN_SYS_UI = 9;       // data: whether a system dialog is open
inline constexpr uint32_t XN_SYS_SIGNIN = 10;  // data: a bit for each user who is signed in

class XNotifyListener final : public XObject {
 public:
  static constexpr Type kObjectType = Type::kNotifyListener;

  explicit XNotifyListener(KernelState* kernel_state) : XObject(kernel_state, kObjectType) {}
  ~XNotifyListener() override;

  // The mask has one bit for each area. Registers the listener with the kernel state.
  void Initialize(uint64_t mask, uint32_t max_version);
  uint64_t mask() const { return mask_; }

  // Drops what is of another area or too new.
  void EnqueueNotification(uint32_t id, uint32_t data);
  // The oldest one.
  bool DequeueNotification(uint32_t* out_id, uint32_t* out_data);
  // The oldest one with that id.
  bool DequeueNotification(uint32_t id, uint32_t* out_data);

  bool Save(stream::ByteStream* stream) override;
  static object_ref<XNotifyListener> Restore(KernelState* kernel_state, stream::ByteStream* stream);

 protected:
  thread::WaitHandle* GetWaitHandle() override { return event_.get(); }
  void OnLastHandleClosed() override;

 private:
  struct Notification {
    uint32_t id;
    uint32_t data;
  };
  using Queue = std::deque<Notification>;
  bool Take(Queue::iterator notification, uint32_t* out_id, uint32_t* out_data);

  std::unique_ptr<thread::Event> event_;
  Queue notifications_;  // guarded by the global critical region
  uint64_t mask_ = 0;
  uint32_t max_version_ = 0;
};

}  // namespace orvane::system
