#include <orvane/platform/fence.h>
#include <windows.h>

namespace orvane::thread {

Fence::Fence() : event_(CreateEventA(nullptr, TRUE, FALSE, nullptr)) {}

Fence::~Fence() {
  CloseHandle(event_);
}

void Fence::Signal() {
  std::lock_guard guard(lock_);
  is_signaled_ = true;
  SetEvent(event_);
}

void Fence::Leave() {
  std::lock_guard guard(lock_);
  if (--waiter_count_ != 0 || !is_signaled_) return;
  is_signaled_ = false;
  ResetEvent(event_);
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
  WaitForSingleObject(event_, INFINITE);
}

}  // namespace orvane::thread
