#include "ui/win32/win32_cursor.h"

#include <bit>
#include <utility>

namespace orvane::ui {
namespace {

constexpr DWORD kHideDelayMilliseconds = 3333;

// All that a timer's callback knows, in place of a pointer: it may run when the window is gone.
// Window handles have 32 significant bits.
struct Ticket {
  uint32_t hwnd;
  uint32_t number;
};

}  // namespace

void Win32Cursor::ApplyVisibility() {
  DeleteHideTimer();
  is_auto_hidden_ = HidesByItself();
  last_position_.reset();
  if (POINT position; GetCursorPos(&position)) last_position_ = position;
  const bool is_visible = window_.GetCursorVisibility() == Window::CursorVisibility::kVisible;
  SetCursorIfOverClientArea(is_visible ? arrow_ : nullptr);
}

void Win32Cursor::OnMouseAt(POINT screen_position) {
  if (!HidesByItself()) return;
  // The system also reports moves when nothing moved, as when a window appears under the cursor.
  const std::optional<POINT> before = std::exchange(last_position_, screen_position);
  if (before && before->x == screen_position.x && before->y == screen_position.y) return;
  // WM_SETCURSOR came before this move, and does not come at all during a capture.
  if (std::exchange(is_auto_hidden_, false)) SetCursorIfOverClientArea(arrow_);
  RestartCursorHideTimer();
}

bool Win32Cursor::OnSetCursor(UINT mouse_message) {
  if (!window_.HasFocus()) return false;
  if (HidesByItself() && mouse_message != WM_MOUSEMOVE) {
    is_auto_hidden_ = false;
    RestartCursorHideTimer();
  }
  const bool hides =
      is_auto_hidden_ || window_.GetCursorVisibility() == Window::CursorVisibility::kHidden;
  if (hides) SetCursor(nullptr);
  return hides;
}

void Win32Cursor::RestartCursorHideTimer() {
  DeleteHideTimer();
  const Ticket ticket{.hwnd = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(hwnd())),
                      .number = ++hide_timer_number_};
  if (!CreateTimerQueueTimer(&hide_timer_, nullptr, &CursorHideTimerFired,
                             std::bit_cast<void*>(ticket), kHideDelayMilliseconds, 0,
                             WT_EXECUTEINTIMERTHREAD | WT_EXECUTEONLYONCE)) {
    hide_timer_ = nullptr;
  }
}

void Win32Cursor::DeleteHideTimer() {
  if (hide_timer_) DeleteTimerQueueTimer(nullptr, std::exchange(hide_timer_, nullptr), nullptr);
}

// Posts, since the process has one timer thread, which a busy UI thread must not hold up.
void CALLBACK Win32Cursor::CursorHideTimerFired(void* ticket, BYTE) {
  const auto [hwnd, number] = std::bit_cast<Ticket>(ticket);
  PostMessageW(reinterpret_cast<HWND>(uintptr_t{hwnd}), kHideTimerMessage, number, 0);
}

void Win32Cursor::OnHideTimer(WPARAM number) {
  if (!hide_timer_ || number != hide_timer_number_) return;  // overtaken
  DeleteHideTimer();
  is_auto_hidden_ = true;
  SetCursorIfOverClientArea(nullptr);
}

void Win32Cursor::SetCursorIfOverClientArea(HCURSOR cursor) {
  POINT position;
  if (hwnd() && window_.HasFocus() && GetCursorPos(&position) &&
      WindowFromPoint(position) == hwnd() &&
      SendMessageW(hwnd(), WM_NCHITTEST, 0, MAKELPARAM(position.x, position.y)) == HTCLIENT) {
    SetCursor(cursor);
  }
}

}  // namespace orvane::ui
