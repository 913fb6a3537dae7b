// An object that becomes signalled at a point in time, once or again and again, and may have a
// guest routine called each time on the thread that armed it.
#pragma once

#include <orvane/platform/timer.h>
#include <orvane/system/xobject.h>

#include <memory>

namespace orvane::system {

class XTimer final : public XObject {
 public:
  static constexpr Type kObjectType = Type::kTimer;

  explicit XTimer(KernelState* kernel_state) : XObject(kernel_state, kObjectType) {}

  // 0 for a notification timer, which stays signalled; 1 for a synchronization timer, which lets
  // one waiter through.
  void Initialize(uint32_t timer_type);

  // The due time counts 100 ns units: negative from now on, else it is a guest system time. Arming
  // again replaces what was set before. A host thread without guest identity gets no routine
  // called.
  X_STATUS SetTimer(int64_t due_time, uint32_t period_ms, uint32_t routine, uint32_t routine_arg,
                    bool resume);
  X_STATUS Cancel();

 protected:
  thread::WaitHandle* GetWaitHandle() override { return timer_.get(); }

 private:
  std::unique_ptr<thread::Timer> timer_;
};

}  // namespace orvane::system
