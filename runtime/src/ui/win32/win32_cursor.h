// Shows and hides the cursor over one Win32 window, which owns this. For the UI thread.
#pragma once

#include <orvane/ui/window.h>
#include <windows.h>

#include <optional>

namespace orvane::ui {

class Win32Cursor {
 public:
  // Posted to the window when the mouse has rested; wParam is for OnHideTimer.
  static constexpr UINT kHideTimerMessage = WM_USER;

  explicit Win32Cursor(const Window& window)
      : window_(window), arrow_(LoadCursorW(nullptr, IDC_ARROW)) {}
  ~Win32Cursor() { DeleteHideTimer(); }
  Win32Cursor(const Win32Cursor&) = delete;
  Win32Cursor& operator=(const Win32Cursor&) = delete;

  HCURSOR arrow() const { return arrow_; }

  // Starts over in the window's present mode; hiding by itself starts hidden.
  void ApplyVisibility();
  void OnMouseAt(POINT screen_position);
  // For WM_SETCURSOR over the client area. False leaves it to the class's cursor.
  bool OnSetCursor(UINT mouse_message);
  void OnHideTimer(WPARAM number);
  void DeleteHideTimer();

 private:
  HWND hwnd() const { return static_cast<HWND>(window_.GetNativeWindowHandle()); }
  bool HidesByItself() const {
    return window_.GetCursorVisibility() == Window::CursorVisibility::kAutoHide;
  }
  void RestartCursorHideTimer();
  static void CALLBACK CursorHideTimerFired(void* ticket, BYTE fired);
  void SetCursorIfOverClientArea(HCURSOR cursor);

  const Window& window_;
  HCURSOR arrow_;
  std::optional<POINT> last_position_;
  bool is_auto_hidden_ = false;
  HANDLE hide_timer_ = nullptr;
  uint32_t hide_timer_number_ = 0;
};

}  // namespace orvane::ui
