#include <orvane/platform/fence.h>

namespace orvane::thread {

void Fence::Signal() {
  std::lock_guard guard(lock_);
  event_->Set();
}

void Fence::Leave(bool is_released) {
  std::lock_guard guard(lock_);
  has_released_ |= is_released;
  if (--waiter_count_ != 0 || !has_released_) return;
  has_released_ = false;
  event_->Reset();
}

void Fence::Wait() {
  {
    std::lock_guard guard(lock_);
    ++waiter_count_;
  }
  struct Waiter {
    ~Waiter() { fence.Leave(is_released); }
    Fence& fence;
    bool is_released = false;
  } waiter{*this};
  thread::Wait(event_.get(), false);
  waiter.is_released = true;
}

}  // namespace orvane::thread
