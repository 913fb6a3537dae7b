// One gamepad played with keyboard and mouse, while `mnk_mode` is on: keys press what they are
// bound to, and the mouse moves the right stick. The window's events come on the UI thread and the
// polls on the game's. A poll decides whether the cursor is held; the UI thread sees to it.
#pragma once

#include <orvane/input/input_driver.h>
#include <orvane/input/ui_request.h>
#include <orvane/platform/clock.h>
#include <orvane/ui/window_listener.h>

#include <bitset>
#include <deque>
#include <mutex>

ORVANE_CVAR_DECLARE(bool, mnk_mode);
ORVANE_CVAR_DECLARE(bool, mnk_headless_auto_confirm);

namespace orvane::input::mnk {

class MnkInputDriver final : public InputDriver,
                             public ui::WindowInputListener,
                             public ui::WindowListener {
 public:
  explicit MnkInputDriver(uint64_t (*milliseconds)() = &Clock::QueryHostUptimeMillis)
      : milliseconds_(milliseconds) {}
  ~MnkInputDriver() override { OnWindowUnavailable(); }

  X_STATUS Setup() override;
  X_RESULT GetCapabilities(uint32_t user_index, uint32_t flags, X_INPUT_CAPABILITIES* out) override;
  X_RESULT GetState(uint32_t user_index, X_INPUT_STATE* out) override;
  X_RESULT SetState(uint32_t user_index, X_INPUT_VIBRATION* vibration) override;
  X_RESULT GetKeystroke(uint32_t user_index, uint32_t flags, X_INPUT_KEYSTROKE* out) override;
  void OnWindowAvailable(ui::Window* window) override;
  void OnWindowUnavailable() override;
  void ReleaseCursor() override { RequestCapture(false); }

  void OnKeyDown(ui::KeyEvent& event) override { SetKey(event.key_code, true); }
  void OnKeyUp(ui::KeyEvent& event) override { SetKey(event.key_code, false); }
  void OnMouseDown(ui::MouseEvent& event) override;
  void OnMouseUp(ui::MouseEvent& event) override;
  void OnMouseMove(ui::MouseEvent& event) override;

  void OnClosing(ui::UIEvent&) override { OnWindowUnavailable(); }
  void OnGotFocus(ui::UISetupEvent&) override;
  void OnLostFocus(ui::UISetupEvent&) override;

 private:
  struct Point {
    int32_t x = 0;
    int32_t y = 0;
  };

  void SetKey(uint16_t key_code, bool is_down);
  void RequestCapture(bool is_wanted);
  // On the UI thread.
  void UpdateMouseCapture();
  void RecenterCursor(bool was_captured);

  // These need the mutex held.
  void MoveTo(Point position);
  void ForgetInput();
  X_INPUT_GAMEPAD TakeGamepad();
  bool InAutoConfirmPulse() const;

  uint64_t (*const milliseconds_)();
  uint64_t start_time_ = 0;
  UIRequest capture_update_;

  // The UI thread's.
  ui::Window* window_ = nullptr;
  std::atomic<bool> is_captured_ = false;  // polls read it

  std::mutex mutex_;
  std::bitset<256> held_keys_;  // by virtual-key code, the mouse's buttons among them
  Point movement_;              // since the last state
  Point last_position_;
  bool is_focused_ = true;
  bool wants_capture_ = false;
  bool was_state_in_pulse_ = false;
  bool was_keystroke_in_pulse_ = false;
  std::deque<X_INPUT_KEYSTROKE> keystrokes_;
  uint32_t packet_number_ = 0;
};

}  // namespace orvane::input::mnk
