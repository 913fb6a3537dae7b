// The short messages in the launcher's corner: one at a time, in the order they were made.
#pragma once

#include <deque>
#include <optional>
#include <string>

namespace veyra {

struct LauncherToast {
  std::u16string caption;
  std::u16string message;
  float elapsed = 0;  // seconds on the screen
  float duration = 4.35f;
};

class LauncherToasts {
 public:
  // When too many wait, the oldest of them is dropped.
  void Show(LauncherToast toast);
  void Advance(float seconds);

  const std::optional<LauncherToast>& current() const { return toast_; }

 private:
  std::optional<LauncherToast> toast_;
  std::deque<LauncherToast> toast_queue_;
};

}  // namespace veyra
