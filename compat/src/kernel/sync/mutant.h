// A lock that a thread may take several times and that tells the next owner when the last one ended
// without giving it back.
#pragma once

#include "kernel/threads/thread.h"

namespace compat {

class Mutant final : public Waitable, public ListLink {
 public:
  explicit Mutant(Thread* owner);
  ~Mutant() override;

  DWORD Release();  // an error code
  void Abandon(Locked& lock);

  bool IsSignaledFor(const Thread& waiter) const override { return !owner_ || owner_ == &waiter; }
  bool Take(Thread& thread) override;
  DWORD Signal(Locked& lock) override;

 private:
  Thread* owner_ = nullptr;
  uint32_t recursion_ = 0;
  bool is_abandoned_ = false;
};

}  // namespace compat
