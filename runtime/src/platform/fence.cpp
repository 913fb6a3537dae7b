#include <orvane/platform/fence.h>

namespace orvane::thread {

void Fence::Signal() {
  std::lock_guard guard(lock_);
  is_signaled_ = true;
  event_->Set();
}

void Fence::Leave() {
  std::lock_guard guard(lock_);
  if (--waiter_count_ != 0 || !is_signaled_) return;
  is_signaled_ = false;
  event_->Reset();
}

void Fence::Wait() {
  {
    std::lock_guard guard(lock_);
    ++waiter_count_;
  }
  struct Waiter {
    ~Waiter() { fence.Leave(); }
    Fence& fence;
  } waiter{*this};
  thread::Wait(event_.get(), false);
}

}  // namespace orvane::thread
