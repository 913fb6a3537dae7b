// A flag that guest threads wait for. A notification event stays set; a synchronization event lets
// one waiter through and clears itself.
#pragma once

#include <orvane/platform/event.h>
#include <orvane/system/xobject.h>

#include <memory>

namespace orvane::system {

class XEvent final : public XObject {
 public:
  static constexpr Type kObjectType = Type::kEvent;

  explicit XEvent(KernelState* kernel_state) : XObject(kernel_state, kObjectType) {}

  // Call one of these two before the object is shared, also for the other kinds of objects.
  void Initialize(bool manual_reset, bool initial_state);
  void InitializeFromGuest(const X_KEVENT* guest_event);

  // The type is 0 for a notification event, 1 for a synchronization event. Takes no signal.
  void Query(uint32_t* out_type, uint32_t* out_state);
  int32_t Set(uint32_t priority_increment, bool wait);
  int32_t Pulse(uint32_t priority_increment, bool wait);
  int32_t Reset();

  bool Save(stream::ByteStream* stream) override;
  static object_ref<XEvent> Restore(KernelState* kernel_state, stream::ByteStream* stream);

 protected:
  thread::WaitHandle* GetWaitHandle() override { return event_.get(); }

 private:
  void CreateHostEvent(bool manual_reset, bool initial_state);

  bool manual_reset_ = false;
  std::unique_ptr<thread::Event> event_;
};

}  // namespace orvane::system
