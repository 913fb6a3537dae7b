// A lock owned by one thread, which may take it several times. When that thread ends without
// releasing it, the next owner is told so.
#pragma once

#include <orvane/platform/wait_handle.h>

#include <memory>

namespace orvane::thread {

class Mutant : public WaitHandle {
 public:
  static std::unique_ptr<Mutant> Create(bool initial_owner);

  // False on any thread but the owner.
  virtual bool Release() = 0;
};

}  // namespace orvane::thread
