// An object that becomes signalled at a point in time, and may then queue a procedure call to the
// thread that armed it.
#pragma once

#include "kernel/threads/thread.h"

namespace compat {

class Timer final : public Waitable, private Alarm {
 public:
  explicit Timer(bool manual_reset) : manual_reset_(manual_reset) {}
  ~Timer() override { Cancel(); }

  // Forgets the earlier arming, its queued call included. The routine, if any, runs on the thread.
  void Arm(uint64_t due, uint64_t period, PTIMERAPCROUTINE routine, void* argument,
           std::shared_ptr<Thread> thread);
  void Cancel();
  void OnHandlesClosed() override { Cancel(); }

  bool IsSignaledFor(const Thread&) const override { return is_set_; }
  bool Take(Thread&) override {
    if (!manual_reset_) is_set_ = false;
    return false;
  }

 private:
  void OnDue(Locked& lock) override;
  void Disarm(Locked& lock);

  const bool manual_reset_;
  bool is_set_ = false;
  uint64_t due_ = 0;
  uint64_t period_ = 0;  // 0 for once
  std::shared_ptr<Thread> thread_;
  ProcedureCall call_;
};

}  // namespace compat
