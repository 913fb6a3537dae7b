// A count that waits take from, one at a time.
#pragma once

#include <orvane/platform/wait_handle.h>

#include <memory>

namespace orvane::thread {

class Semaphore : public WaitHandle {
 public:
  static std::unique_ptr<Semaphore> Create(int32_t initial_count, int32_t maximum_count);

  // False, with nothing changed, past the maximum.
  virtual bool Release(int32_t release_count, int32_t* out_previous_count) = 0;
  virtual int32_t GetCount() const = 0;
};

}  // namespace orvane::thread
