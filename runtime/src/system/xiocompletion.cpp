/*
 * Passes I/O notifications from the threads that queue them to those that wait, oldest first; the
 * semaphore counts the entries of the list.
 */
#include <orvane/system/xiocompletion.h>

#include <cstdint>

namespace orvane::system {

XIOCompletion::XIOCompletion(KernelState* kernel_state)
    : XObject(kernel_state, kObjectType), pending_(thread::Semaphore::Create(0, INT32_MAX)) {}

void XIOCompletion::QueueNotification(const IONotification& notification) {
  std::lock_guard guard(mutex_);
  notifications_.push_back(notification);
  // Released after the entry is in, so that a woken thread finds one.
  pending_->Release(1, nullptr);
}

bool XIOCompletion::WaitForNotification(int64_t timeout, IONotification* out_notification) {
  if (thread::Wait(pending_.get(), false, HostTimeoutOf(&timeout)) != thread::WaitResult::kSuccess) {
    return false;
  }
  // The wait took one count, so one entry is left for this thread and the list cannot be empty.
  std::lock_guard guard(mutex_);
  *out_notification = notifications_.front();
  notifications_.pop_front();
  return true;
}

}  // namespace orvane::system
