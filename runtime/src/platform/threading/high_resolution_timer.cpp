#include <orvane/platform/high_resolution_timer.h>

namespace orvane::thread {

std::unique_ptr<HighResolutionTimer> HighResolutionTimer::CreatePeriodic(
    std::chrono::milliseconds period, std::function<void()> callback) {
  return std::unique_ptr<HighResolutionTimer>(new HighResolutionTimer(period, std::move(callback)));
}

HighResolutionTimer::HighResolutionTimer(std::chrono::milliseconds period,
                                         std::function<void()> callback)
    : item_(QueueTimerRecurring([callback = std::move(callback)](void*) { callback(); }, nullptr,
                                std::chrono::steady_clock::now(), period)) {}

HighResolutionTimer::~HighResolutionTimer() {
  if (const auto item = item_.lock()) item->Disarm();
}

}  // namespace orvane::thread
