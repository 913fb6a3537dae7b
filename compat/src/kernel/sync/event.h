// A flag to wait for. Also for other parts of this layer, which may signal it without a handle.
#pragma once

#include <winternl.h>

#include "waitable.h"

namespace compat {

class Event final : public Waitable {
 public:
  Event(bool manual_reset, bool is_set) : manual_reset_(manual_reset), is_set_(is_set) {}

  void Set();
  void Reset();
  void Pulse();  // releases those waiting now

  EVENT_BASIC_INFORMATION Query() const;

  bool IsSignaledFor(const Thread&) const override { return is_set_; }
  bool Take(Thread&) override {
    if (!manual_reset_) is_set_ = false;
    return false;
  }
  DWORD Signal(Locked& lock) override {
    is_set_ = true;
    EndWaits(lock);
    return ERROR_SUCCESS;
  }

 private:
  const bool manual_reset_;
  bool is_set_;
};

}  // namespace compat
