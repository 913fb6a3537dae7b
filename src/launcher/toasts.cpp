/*
 * Shows one toast for its duration, then the next that waits; toasts wait only while one is shown.
 */
#include "launcher/toasts.h"

#include <utility>

namespace veyra {

void LauncherToasts::Show(LauncherToast toast) {
  constexpr size_t kMostWaiting = 12;
  if (!toast_) {
    toast_ = std::move(toast);
    return;
  }
  if (toast_queue_.size() == kMostWaiting) toast_queue_.pop_front();
  toast_queue_.push_back(std::move(toast));
}

void LauncherToasts::Advance(float seconds) {
  if (!toast_) return;
  toast_->elapsed += seconds;
  if (toast_->elapsed < toast_->duration) return;
  if (toast_queue_.empty()) {
    toast_.reset();
    return;
  }
  // One call ends at most one toast, and time left over is not carried on.
  toast_ = std::move(toast_queue_.front());
  toast_queue_.pop_front();
}

}  // namespace veyra
