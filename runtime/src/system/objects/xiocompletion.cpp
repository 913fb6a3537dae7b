/*
 * Hands out queued notifications first in, first out, with a semaphore that counts one for each
 * entry, so that a waiter sleeps without holding mutex_.
 */
#include <orvane/system/xiocompletion.h>

#include <algorithm>
#include <cstdint>

namespace orvane::system {

XIOCompletion::XIOCompletion(KernelState* kernel_state)
    : XObject(kernel_state, kObjectType), pending_(thread::Semaphore::Create(0, INT32_MAX)) {}

void XIOCompletion::QueueNotification(const IONotification& notification) {
  std::lock_guard guard(mutex_);
  notifications_.push_back(notification);
  pending_->Release(1, nullptr);
}

bool XIOCompletion::WaitForNotification(int64_t timeout, IONotification* out_notification) {
  // The host's own time, whatever the guest's clock does.
  const auto milliseconds =
      static_cast<uint32_t>(std::min<uint64_t>(GuestTimeoutToMilliseconds(timeout), UINT32_MAX));
  if (thread::Wait(pending_.get(), false, milliseconds) != thread::WaitResult::kSuccess) {
    return false;
  }
  // A successful wait has used up one count, and each count was released after its entry was
  // pushed, so front() has an entry here.
  std::lock_guard guard(mutex_);
  *out_notification = notifications_.front();
  notifications_.pop_front();
  return true;
}

}  // namespace orvane::system
