#include "alarm.h"

#include <sys/prctl.h>

#include <mutex>
#include <thread>

#include "kernel/threads/affinity.h"

namespace compat {

class AlarmClock final : public Waitable {
 public:
  void Insert(Locked& lock, Alarm& alarm) {
    Alarm* later = alarms_.front();
    while (later && later->due_ <= alarm.due_) later = alarms_.Next(*later);
    alarms_.Insert(later, alarm);
    if (alarms_.front() != &alarm) return;
    has_earlier_alarm_ = true;
    EndWaits(lock);
  }

  [[noreturn]] void Run() {
    RunOnAllProcessors();  // whatever its creator does
    prctl(PR_SET_NAME, "alarm clock");
    prctl(PR_SET_TIMERSLACK, 1);
    Waitable* const earlier_alarm[] = {this};
    for (;;) Wait(earlier_alarm, {.deadline = RingDueAlarms()});
  }

  bool IsSignaledFor(const Thread&) const override { return has_earlier_alarm_; }
  bool Take(Thread&) override {
    has_earlier_alarm_ = false;
    return false;
  }

 private:
  // Returns when the next one is due.
  uint64_t RingDueAlarms() {
    Locked lock;
    while (Alarm* first = alarms_.front()) {
      if (first->due_ > MonotonicNow()) return first->due_;
      first->Clear(lock);
      first->OnDue(lock);
    }
    return kNever;
  }

  List<Alarm> alarms_;  // by time; among equal times the older one first
  bool has_earlier_alarm_ = false;
};

namespace {
// Never destroyed: threads use alarms until the process ends.
AlarmClock& alarm_clock() {
  static AlarmClock& instance = *new AlarmClock;
  return instance;
}
}  // namespace

void Alarm::StartClock() {
  static std::once_flag started;
  std::call_once(started, [] { std::thread([] { alarm_clock().Run(); }).detach(); });
}

void Alarm::Set(Locked& lock, uint64_t due) {
  Clear(lock);
  due_ = due;
  alarm_clock().Insert(lock, *this);
}

}  // namespace compat
