// Lets threads wait until another one has done its part. One Signal releases all who wait, or the
// first that comes later; after the last has left, the fence can be used again.
#pragma once

#include <orvane/platform/event.h>

#include <cstdint>
#include <memory>
#include <mutex>

namespace orvane::thread {

class Fence {
 public:
  void Signal();
  // A guest thread may be ended in here; it uses up no signal.
  void Wait();

 private:
  void Leave(bool is_released);

  std::mutex lock_;
  const std::unique_ptr<Event> event_ = Event::CreateManualResetEvent(false);
  bool has_released_ = false;
  uint32_t waiter_count_ = 0;
};

}  // namespace orvane::thread
