// Something that a polling thread wants done on the UI thread and does not wait for. However often
// it is asked for, it is queued once.
//
// Requests that come while the work runs, or just after, are dropped, so callers ask again at every
// poll. The UI thread hears its window, and quits, only when its queue is empty: without that rest
// a game that polls in a tight loop would keep it there for ever.
#pragma once

#include <orvane/platform/clock.h>
#include <orvane/ui/windowed_app_context.h>

#include <atomic>
#include <functional>
#include <memory>
#include <utility>

namespace orvane::input {

class UIRequest {
 public:
  // On the UI thread. After Close the work runs no more, not even when it is queued already.
  void Open(ui::WindowedAppContext& context, std::function<void()> work,
            uint64_t (*milliseconds)() = &Clock::QueryHostUptimeMillis) {
    shared_->milliseconds = milliseconds;
    shared_->work = std::move(work);
    context_ = &context;
  }
  void Close() {
    context_ = nullptr;
    shared_->work = nullptr;
  }

  // From any thread, holding nothing that the work needs: on the UI thread it runs at once.
  void Make() {
    ui::WindowedAppContext* const context = context_;
    if (!context || shared_->is_pending) return;
    if (!context->IsInUIThread() && shared_->milliseconds() < shared_->rests_until) return;
    if (shared_->is_pending.exchange(true)) return;
    context->CallInUIThread([shared = shared_] {
      if (shared->work) shared->work();
      shared->rests_until = shared->milliseconds() + kRestMilliseconds;
      shared->is_pending = false;
    });
  }

 private:
  static constexpr uint64_t kRestMilliseconds = 2;  // of whole ticks, so at least one

  struct Shared {
    std::function<void()> work;
    uint64_t (*milliseconds)() = nullptr;
    std::atomic<uint64_t> rests_until = 0;
    std::atomic<bool> is_pending = false;
  };

  const std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();
  std::atomic<ui::WindowedAppContext*> context_ = nullptr;
};

}  // namespace orvane::input
