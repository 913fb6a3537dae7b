// Callbacks at points in time, served in order by one thread of the process. Queuing takes no lock.
// A callback may queue and disarm, itself included; one that blocks delays all later ones.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>

namespace orvane::thread {

class TimerQueue;

class TimerQueueWaitItem {
 public:
  using Callback = std::function<void(void* user_data)>;
  using Time = std::chrono::steady_clock::time_point;
  using Interval = std::chrono::nanoseconds;

  TimerQueueWaitItem(Callback callback, void* user_data, TimerQueue* parent, Time due,
                     Interval interval)
      : callback_(std::move(callback)),
        user_data_(user_data),
        parent_(parent),
        due_(due),
        interval_(interval) {}

  // The item never fires again. Outside the queue's own thread this waits for a callback that is
  // running.
  void Disarm();

 private:
  friend class TimerQueue;
  enum class State : uint8_t { kArmed, kRunning, kRunningDisarmed, kFinished };

  const Callback callback_;
  void* const user_data_;
  TimerQueue* const parent_;
  Time due_;
  const Interval interval_;  // 0 for once
  std::atomic<State> state_{State::kArmed};
};

std::weak_ptr<TimerQueueWaitItem> QueueTimerOnce(TimerQueueWaitItem::Callback callback,
                                                 void* user_data, TimerQueueWaitItem::Time due);
// One that is late by several intervals makes up for one of them only.
std::weak_ptr<TimerQueueWaitItem> QueueTimerRecurring(TimerQueueWaitItem::Callback callback,
                                                      void* user_data, TimerQueueWaitItem::Time due,
                                                      TimerQueueWaitItem::Interval interval);

}  // namespace orvane::thread
