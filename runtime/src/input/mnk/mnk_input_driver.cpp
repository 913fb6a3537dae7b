/*
 * Plays a controller from the keyboard and mouse of a window. Window callbacks record held keys
 * and cursor travel, and GetState turns both into a pad, using up the travel. While the game takes
 * input and the window has focus, each state poll also asks for the cursor to be hidden, captured
 * and put back at the center, so that a screen edge does not stop it. The mutex guards what
 * callbacks and polls share, and is released before calls into the window, which may call straight
 * back.
 */
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/input/mnk/mnk_input_driver.h>
#include <orvane/ui/window.h>
#include <windows.h>

#include <algorithm>
#include <utility>

#include "key_bindings.h"

ORVANE_CVAR(bool, mnk_mode, false, "Input", "Enable keyboard/mouse controller emulation");
ORVANE_CVAR(bool, mnk_headless_auto_confirm, false, "Input/Debug",
            "For hidden diagnostics only, send short A/Start pulses every few seconds")
    .lifecycle(orvane::cvar::Lifecycle::InitOnly);
ORVANE_CVAR(int32_t, mnk_user_index, 0, "Input", "Controller slot (0-3) for MnK").range(0, 3);
ORVANE_CVAR(double, mnk_sensitivity, 1.0, "Input", "Mouse sensitivity for right stick")
    .range(0.01, 10.0);

namespace orvane::input::mnk {
namespace {

// At sensitivity 1, 10 pixels between two polls give 2000, and 164 pixels reach the end of the
// stick's range.
constexpr double kStickUnitsPerPixel = 200.0;
constexpr uint64_t kPulsePeriodMilliseconds = 2000;
constexpr uint64_t kPulseMilliseconds = 250;

bool Serves(uint32_t user_index) {
  return cvars::mnk_mode() && user_index == static_cast<uint32_t>(cvars::mnk_user_index());
}

uint16_t KeyCodeOf(ui::MouseEvent::Button button) {
  // Indexed by the enumerator's value, so the order must match that of Button. The results are
  // virtual-key codes, which lets mouse buttons share the bitset with keys; 3 is left out because
  // Windows gives that code to VK_CANCEL.
  constexpr uint16_t kCodes[] = {0, 1, 2, 4, 5, 6};  // no button, left, right, middle, 4, 5
  return kCodes[static_cast<size_t>(button)];
}

int16_t StickOf(double pixels) {
  const double units = pixels * cvars::mnk_sensitivity() * kStickUnitsPerPixel;
  // The clamp comes before the cast, since converting a double that does not fit is undefined. The
  // cast drops the fraction: -2.6 becomes -2.
  return static_cast<int16_t>(std::clamp(units, -32768.0, 32767.0));
}

// The cursor cannot leave the screen, though the center of a window can.
POINT NearestOnScreen(HWND window, POINT point) {
  MONITORINFO monitor = {.cbSize = sizeof monitor};
  if (!GetMonitorInfoW(MonitorFromWindow(window, MONITOR_DEFAULTTONEAREST), &monitor)) return point;
  const RECT& screen = monitor.rcMonitor;
  // The right and bottom edges of the rectangle lie just outside the screen, hence the - 1. On a
  // screen from 0 to 1920, an x of -80 becomes 0 and 1920 becomes 1919.
  return {std::clamp(point.x, screen.left, screen.right - 1),
          std::clamp(point.y, screen.top, screen.bottom - 1)};
}

int32_t WrappingSum(int32_t sum, int32_t to, int32_t from) {
  // Adding in 64 bits avoids signed overflow, which is undefined, and the cast then wraps: one
  // step past 2147483647 gives -2147483648.
  return static_cast<int32_t>(int64_t{sum} + to - from);
}

}  // namespace

X_STATUS MnkInputDriver::Setup() {
  start_time_ = milliseconds_();
  log::Info(log::core_category(), "MnK input driver initialized");
  WarnAboutUnknownKeys();
  return X_STATUS_SUCCESS;
}

// The window

void MnkInputDriver::OnWindowAvailable(ui::Window* window) {
  if (!window) return;
  window_ = window;
  window->AddInputListener(this, window_z_order());
  window->AddListener(this);
  capture_update_.Open(
      window->app_context(), [this] { UpdateMouseCapture(); }, milliseconds_);
}

void MnkInputDriver::OnWindowUnavailable() {
  if (!window_) return;
  // The capture is undone at once rather than left to the scheduled update, because
  // UpdateMouseCapture needs window_, which is cleared below. Clearing it also makes a second call
  // return early.
  RequestCapture(false);
  UpdateMouseCapture();
  capture_update_.Close();
  window_->RemoveInputListener(this);
  std::exchange(window_, nullptr)->RemoveListener(this);
}

void MnkInputDriver::SetKey(uint16_t key_code, bool is_down) {
  if (!cvars::mnk_mode() || key_code >= held_keys_.size()) return;
  std::scoped_lock lock(mutex_);
  // Presses count only with focus, but releases get through without it, so a key cannot stay held
  // because its release came late.
  if (is_focused_ || !is_down) held_keys_[key_code] = is_down;
}

void MnkInputDriver::OnMouseDown(ui::MouseEvent& event) {
  SetKey(KeyCodeOf(event.button), true);
}

void MnkInputDriver::OnMouseUp(ui::MouseEvent& event) {
  SetKey(KeyCodeOf(event.button), false);
}

void MnkInputDriver::OnMouseMove(ui::MouseEvent& event) {
  if (!cvars::mnk_mode()) return;
  std::scoped_lock lock(mutex_);
  if (is_focused_) MoveTo({event.x, event.y});
}

// Adds the way from the last known position to the new one. A position that is reported twice
// therefore adds nothing the second time. The caller holds the mutex.
void MnkInputDriver::MoveTo(Point position) {
  movement_ = {WrappingSum(movement_.x, position.x, last_position_.x),
               WrappingSum(movement_.y, position.y, last_position_.y)};
  last_position_ = position;
}

void MnkInputDriver::OnGotFocus(ui::UISetupEvent&) {
  std::scoped_lock lock(mutex_);
  is_focused_ = true;
}

void MnkInputDriver::OnLostFocus(ui::UISetupEvent&) {
  {
    std::scoped_lock lock(mutex_);
    is_focused_ = false;
    // Releases that happen while another window has the focus are not heard here, so held keys
    // would otherwise stay down. The block ends before UpdateMouseCapture, which locks the same
    // mutex.
    ForgetInput();
  }
  UpdateMouseCapture();
}

void MnkInputDriver::ForgetInput() {
  held_keys_.reset();
  movement_ = {};
}

// The cursor

void MnkInputDriver::RequestCapture(bool is_wanted) {
  std::unique_lock lock(mutex_);
  is_wanted &= is_focused_;
  const bool was_wanted = std::exchange(wants_capture_, is_wanted);
  // The way that the cursor went before it was held moves no stick.
  if (is_wanted && !was_wanted) movement_ = {};
  lock.unlock();
  // An update is requested even if the cursor is already captured, because each one also puts it
  // back at the center. If it is neither wanted nor captured, there is nothing to undo.
  if (is_wanted || is_captured_) capture_update_.Make();
}

void MnkInputDriver::UpdateMouseCapture() {
  using Visibility = ui::Window::CursorVisibility;
  std::unique_lock lock(mutex_);
  // Focus may have gone between the request and this update, so the wish is checked again.
  wants_capture_ &= is_focused_;
  const bool is_wanted = wants_capture_;
  lock.unlock();  // the window may report something at once

  const bool was_captured = is_captured_.exchange(is_wanted);
  if (is_wanted != was_captured) {
    window_->SetCursorVisibility(is_wanted ? Visibility::kHidden : Visibility::kVisible);
    is_wanted ? window_->CaptureMouse() : window_->ReleaseMouse();
  }
  // On the first update after a capture begins, was_captured is false, and the distance from
  // wherever the cursor happened to be is not counted.
  if (is_wanted) RecenterCursor(was_captured);
}

// Keeps two forms of one parking place: park in the window's coordinates, parked in the screen's.
// If the center lies off the screen, both shift by the same amount: a center at screen x -80 is
// parked at 0, so a park.x of 320 becomes 400.
void MnkInputDriver::RecenterCursor(bool was_captured) {
  Point park = {static_cast<int32_t>(window_->GetActualLogicalWidth() / 2),
                static_cast<int32_t>(window_->GetActualLogicalHeight() / 2)};
  POINT center = {park.x, park.y}, parked = {}, cursor = {};
  const auto handle = static_cast<HWND>(window_->GetNativeWindowHandle());
  const bool can_move = handle && ClientToScreen(handle, &center);
  if (can_move) {
    parked = NearestOnScreen(handle, center);
    park = {park.x + parked.x - center.x, park.y + parked.y - center.y};
  }
  const bool has_moved = can_move && was_captured && GetCursorPos(&cursor) &&
                         (cursor.x != parked.x || cursor.y != parked.y);
  {
    std::scoped_lock lock(mutex_);
    // The window may not have heard of the whole way yet, and now never will.
    if (has_moved) MoveTo({park.x + cursor.x - parked.x, park.y + cursor.y - parked.y});
    // Set before the cursor is moved, so the report that the move causes adds zero. Were it set
    // afterwards, that report could be counted as the user's motion.
    last_position_ = park;
  }
  if (can_move) SetCursorPos(parked.x, parked.y);
}

// Polls

X_RESULT MnkInputDriver::GetCapabilities(uint32_t user_index, uint32_t, X_INPUT_CAPABILITIES* out) {
  if (!Serves(user_index)) return X_ERROR_DEVICE_NOT_CONNECTED;
  if (out) *out = FullCapabilities();
  return X_ERROR_SUCCESS;
}

X_RESULT MnkInputDriver::GetState(uint32_t user_index, X_INPUT_STATE* out) {
  if (!cvars::mnk_mode()) {
    // It may just have been switched off, and no release will be heard.
    RequestCapture(false);
    std::scoped_lock lock(mutex_);
    ForgetInput();
  }
  if (!Serves(user_index)) return X_ERROR_DEVICE_NOT_CONNECTED;
  const bool is_active = IsActive();
  RequestCapture(is_active);

  std::unique_lock lock(mutex_);
  // Auto-confirm works without focus, but the game must still be taking input.
  const bool is_live = is_active && (is_focused_ || cvars::mnk_headless_auto_confirm());
  // A live poll raises the packet number even if no key has changed. Otherwise the number stays
  // and the pad is empty, while held keys are kept, so a key still down counts again once the game
  // listens.
  const X_INPUT_STATE state =
      is_live ? X_INPUT_STATE{++packet_number_, TakeGamepad()} : X_INPUT_STATE{packet_number_};
  lock.unlock();
  if (out) *out = state;
  return X_ERROR_SUCCESS;
}

X_INPUT_GAMEPAD MnkInputDriver::TakeGamepad() {
  X_INPUT_GAMEPAD pad = GamepadOfKeys(held_keys_);
  // Taking the movement leaves zero behind, so a motion tilts the stick for one poll. The caller
  // holds the mutex.
  const Point movement = std::exchange(movement_, {});
  pad.thumb_rx = StickOf(movement.x);
  // Converted before it is negated, since the lowest 32-bit integer has no positive counterpart.
  pad.thumb_ry = StickOf(-static_cast<double>(movement.y));  // the screen's y grows downward
  if (!cvars::mnk_headless_auto_confirm()) return pad;

  // The exchange keeps the new answer and returns the old one, so the log gets one entry when a
  // pulse begins, not one per poll.
  const bool was_in_pulse = std::exchange(was_state_in_pulse_, InAutoConfirmPulse());
  if (!was_state_in_pulse_) return pad;
  const uint16_t buttons = pad.buttons | X_INPUT_GAMEPAD_A | X_INPUT_GAMEPAD_START;
  pad.buttons = buttons;
  if (!was_in_pulse) {
    log::Info(log::core_category(), "MnK headless auto-confirm state pulse: buttons={:04X}",
              buttons);
  }
  return pad;
}

bool MnkInputDriver::InAutoConfirmPulse() const {
  const uint64_t elapsed = milliseconds_() - start_time_;
  // Pulses last from 2000 to 2249 milliseconds after Setup, then from 4000 to 4249, and so on. The
  // first condition rules out a pulse right at the start, where the remainder is small too.
  return elapsed >= kPulsePeriodMilliseconds &&
         elapsed % kPulsePeriodMilliseconds < kPulseMilliseconds;
}

X_RESULT MnkInputDriver::SetState(uint32_t user_index, X_INPUT_VIBRATION*) {
  // Vibration is accepted and dropped, so a game that sets it sees no failure.
  return Serves(user_index) ? X_ERROR_SUCCESS : X_ERROR_DEVICE_NOT_CONNECTED;
}

// Only the pulses are keystrokes; keys reach the game through the state.
X_RESULT MnkInputDriver::GetKeystroke(uint32_t user_index, uint32_t, X_INPUT_KEYSTROKE* out) {
  if (!Serves(user_index)) return X_ERROR_DEVICE_NOT_CONNECTED;
  std::scoped_lock lock(mutex_);
  // True only on the first call that finds a pulse under way. The flag is separate from the one
  // for states, so neither kind of poll uses up the other's pulse.
  if (cvars::mnk_headless_auto_confirm() &&
      !std::exchange(was_keystroke_in_pulse_, InAutoConfirmPulse()) && was_keystroke_in_pulse_) {
    log::Info(log::core_category(), "MnK headless auto-confirm keystroke pulse");
    for (const uint16_t key : {X_VK_PAD_A, X_VK_PAD_START}) {
      for (const uint16_t flags : {X_INPUT_KEYSTROKE_KEYDOWN, X_INPUT_KEYSTROKE_KEYUP}) {
        keystrokes_.push_back({key, 0, flags, static_cast<uint8_t>(user_index), 0});
      }
    }
  }
  if (keystrokes_.empty()) return X_ERROR_EMPTY;
  if (out) *out = keystrokes_.front();
  // One keystroke leaves the queue per call, even if the caller passed no place to put it.
  keystrokes_.pop_front();
  return X_ERROR_SUCCESS;
}

}  // namespace orvane::input::mnk
