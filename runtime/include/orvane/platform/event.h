// A flag to wait for. A manual-reset event stays set; an automatic one releases one waiter and
// clears itself.
#pragma once

#include <orvane/platform/wait_handle.h>

#include <memory>

namespace orvane::thread {

class Event : public WaitHandle {
 public:
  // Null, with the reason logged, when the host has none left; likewise for all kinds.
  static std::unique_ptr<Event> CreateManualResetEvent(bool initial_state);
  static std::unique_ptr<Event> CreateAutoResetEvent(bool initial_state);

  virtual void Set() = 0;
  virtual void Reset() = 0;
  virtual void Pulse() = 0;        // releases those waiting now
  virtual bool IsSet() const = 0;  // takes nothing
};

}  // namespace orvane::thread
