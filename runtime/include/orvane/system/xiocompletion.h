// A port at which finished requests queue up until a guest thread takes them, in their order.
#pragma once

#include <orvane/platform/semaphore.h>
#include <orvane/system/xobject.h>

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>

namespace orvane::system {

class XIOCompletion final : public XObject {
 public:
  static constexpr Type kObjectType = Type::kIOCompletion;

  struct IONotification {
    uint32_t key;  // of the file at this port
    uint32_t apc_context;
    X_STATUS status;
    uint32_t information;  // the number of bytes, for most requests
  };

  explicit XIOCompletion(KernelState* kernel_state);

  void QueueNotification(const IONotification& notification);
  // A guest timeout. False when nothing came in time.
  bool WaitForNotification(int64_t timeout, IONotification* out_notification);

 private:
  std::mutex mutex_;
  std::deque<IONotification> notifications_;
  // Counts what is in the queue, so that each wait that succeeds finds one.
  std::unique_ptr<thread::Semaphore> pending_;
};

}  // namespace orvane::system
