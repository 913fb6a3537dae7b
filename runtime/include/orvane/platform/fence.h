// Lets threads wait until another one has done its part. One Signal releases all who wait, or the
// first who comes later; after the last has left, the fence can be used again.
#pragma once

#include <cstdint>
#include <mutex>

namespace orvane::thread {

class Fence {
 public:
  Fence();
  ~Fence();
  Fence(const Fence&) = delete;
  Fence& operator=(const Fence&) = delete;

  void Signal();
  // A guest thread may be ended in here.
  void Wait();

 private:
  void Leave();

  std::mutex lock_;
  void* event_;
  bool is_signaled_ = false;
  uint32_t waiter_count_ = 0;
};

}  // namespace orvane::thread
