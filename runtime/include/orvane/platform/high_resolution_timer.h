// Calls a function again and again, on the thread of the timer queue, as long as it lives.
#pragma once

#include <orvane/platform/timer_queue.h>

#include <chrono>
#include <functional>
#include <memory>

namespace orvane::thread {

class HighResolutionTimer {
 public:
  // The first call comes at once.
  static std::unique_ptr<HighResolutionTimer> CreatePeriodic(std::chrono::milliseconds period,
                                                             std::function<void()> callback);
  // Waits for a call that is running, unless that call destroys the timer.
  ~HighResolutionTimer();
  HighResolutionTimer(const HighResolutionTimer&) = delete;
  HighResolutionTimer& operator=(const HighResolutionTimer&) = delete;

 private:
  HighResolutionTimer(std::chrono::milliseconds period, std::function<void()> callback);

  const std::weak_ptr<TimerQueueWaitItem> item_;
};

}  // namespace orvane::thread
