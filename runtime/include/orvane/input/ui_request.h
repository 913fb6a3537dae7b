// Something that a polling thread wants done on the UI thread and does not wait for. However often
// it is asked for, it is queued once.
#pragma once

#include <orvane/ui/windowed_app_context.h>

#include <atomic>
#include <functional>
#include <memory>
#include <utility>

namespace orvane::input {

class UIRequest {
 public:
  // On the UI thread. After Close the work runs no more, not even when it is queued already.
  void Open(ui::WindowedAppContext& context, std::function<void()> work) {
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
    if (!context || shared_->is_pending.exchange(true)) return;
    context->CallInUIThread([shared = shared_] {
      shared->is_pending = false;
      if (shared->work) shared->work();
    });
  }

 private:
  struct Shared {
    std::function<void()> work;
    std::atomic<bool> is_pending = false;
  };

  const std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();
  std::atomic<ui::WindowedAppContext*> context_ = nullptr;
};

}  // namespace orvane::input
