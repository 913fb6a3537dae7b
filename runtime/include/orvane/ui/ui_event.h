// What a window tells its listeners. An event lives for one dispatch, on the UI thread.
#pragma once

#include <cstdint>
#include <filesystem>

namespace orvane::ui {

class Window;

struct UIEvent {
  Window* target = nullptr;
};

struct UISetupEvent : UIEvent {
  bool is_initial_setup = false;  // part of opening, not a change
};

struct MonitorUpdateEvent : UISetupEvent {
  bool old_monitor_potentially_disconnected = false;
};

struct FileDropEvent : UIEvent {
  std::filesystem::path path;
};

struct KeyEvent : UIEvent {
  uint16_t key_code = 0;  // a virtual-key code; for a character, its UTF-16 unit
  uint32_t repeat_count = 1;
  bool prev_state = false;  // the key was down already
  bool shift_pressed = false;
  bool ctrl_pressed = false;
  bool alt_pressed = false;
  bool super_pressed = false;
  bool handled = false;  // keeps it from the listeners below and from the platform
};

struct MouseEvent : UIEvent {
  enum class Button : int32_t { kNone, kLeft, kRight, kMiddle, kX1, kX2 };
  static constexpr int32_t kScrollPerNotch = 120;

  Button button = Button::kNone;
  int32_t x = 0;  // in physical pixels from the client area's upper left corner
  int32_t y = 0;
  int32_t scroll_x = 0;
  int32_t scroll_y = 0;  // away from the user
  bool handled = false;
};

// No window makes these so far.
struct TouchEvent : UIEvent {
  enum class Action : int32_t { kDown, kUp, kCancel, kMove };

  int32_t pointer_id = 0;
  Action action = Action::kDown;
  float x = 0;  // as a mouse event's
  float y = 0;
  bool handled = false;
};

}  // namespace orvane::ui
