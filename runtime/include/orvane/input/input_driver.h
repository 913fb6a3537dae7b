// One source of gamepads. The input system owns it; the game's threads ask it, several at once and
// for any user.
//
// X_ERROR_SUCCESS says that the whole record is written. X_ERROR_DEVICE_NOT_CONNECTED says that the
// driver does not serve this user, X_ERROR_EMPTY that it does and has no keystroke.
#pragma once

#include <orvane/core/cvar_declare.h>
#include <orvane/core/x_status.h>
#include <orvane/input/input_records.h>

#include <cstddef>
#include <cstdint>
#include <functional>
#include <utility>

ORVANE_CVAR_DECLARE(bool, guide_button);

namespace orvane::ui {
class Window;
}

namespace orvane::input {

class InputDriver {
 public:
  virtual ~InputDriver() = default;
  InputDriver(const InputDriver&) = delete;
  InputDriver& operator=(const InputDriver&) = delete;

  // A driver that fails here is not used.
  virtual X_STATUS Setup() = 0;

  // Whether its controllers are pads that a player can hold, and not made up.
  virtual bool ServesGamepads() const { return false; }
  virtual X_RESULT GetCapabilities(uint32_t user_index, uint32_t flags,
                                   X_INPUT_CAPABILITIES* out) = 0;
  virtual X_RESULT GetState(uint32_t user_index, X_INPUT_STATE* out) = 0;
  virtual X_RESULT SetState(uint32_t user_index, X_INPUT_VIBRATION* vibration) = 0;
  virtual X_RESULT GetKeystroke(uint32_t user_index, uint32_t flags, X_INPUT_KEYSTROKE* out) = 0;

  // Both on the UI thread. The second comes before the window is deleted, closed or not.
  virtual void OnWindowAvailable(ui::Window*) {}
  virtual void OnWindowUnavailable() {}
  // On the UI thread, when input has just become inactive: the game may not poll for a while.
  virtual void ReleaseCursor() {}

  // Whether the game may see input now. Not while the game runs.
  void SetActiveCallback(std::function<bool()> callback) { is_active_ = std::move(callback); }
  bool IsActive() const { return !is_active_ || is_active_(); }

 protected:
  explicit InputDriver(size_t window_z_order = 0) : window_z_order_(window_z_order) {}

  size_t window_z_order() const { return window_z_order_; }

  // Of a pad that is made up, and has everything.
  static X_INPUT_CAPABILITIES FullCapabilities() {
    return {.type = 1,
            .sub_type = 1,
            .flags = 0,
            .gamepad = {0xFFFF, 0xFF, 0xFF, 0x7FFF, 0x7FFF, 0x7FFF, 0x7FFF},
            .vibration = {0xFFFF, 0xFFFF}};
  }

 private:
  const size_t window_z_order_;
  std::function<bool()> is_active_;
};

}  // namespace orvane::input
