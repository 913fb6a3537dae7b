// The pointer: its messages, its capture and its cursor.
#include <errhandlingapi.h>
#include <winerror.h>

#include <ranges>
#include <utility>

#include "desktop.h"
#include "input.h"
#include "message_queue.h"

namespace compat {
namespace {

POINT LastReportedPosition() {
  std::lock_guard guard(desktop().lock);
  return desktop().pointer;
}

// The window with the capture gets the message wherever the pointer is, otherwise the topmost one
// under it. If there is neither, the position stays in screen coordinates.
void ReportAt(POINT screen_position, UINT message, int detail) {
  const HWND capture = GetCapture();
  const HWND window = capture ? capture : WindowFromPoint(screen_position);
  POINT position = screen_position;
  if (window) ScreenToClient(window, &position);
  ReportMouse({window, position, screen_position, message, detail});
}

HWND ExchangeCapture(HWND window) {
  std::unique_lock guard(desktop().lock);
  const HWND previous = std::exchange(desktop().capture, window);
  // The display is called without the lock.
  guard.unlock();
  display().Capture(window);
  return previous;
}

}  // namespace

void ReportMouse(const MouseReport& report) {
  {
    std::lock_guard guard(desktop().lock);
    // Remembered for buttons and the wheel, whose reports come without a position.
    desktop().pointer = report.screen_position;
  }
  // WM_MOUSEWHEEL carries screen coordinates, the other messages those of the window.
  const POINT& told = report.message == WM_MOUSEWHEEL ? report.screen_position : report.position;
  // The detail goes into the high word: a wheel distance of -120 becomes 0xFF88 there.
  PostInput(report.window, report.message, static_cast<WPARAM>(MAKELPARAM(0, report.detail)),
            MAKELPARAM(told.x, told.y));
}

void ReportPointer(POINT position) {
  ReportAt(position, WM_MOUSEMOVE, 0);
}

void ReportButton(UINT message, int x_button) {
  ReportAt(LastReportedPosition(), message, x_button);
}

void ReportWheel(int distance) {
  ReportAt(LastReportedPosition(), WM_MOUSEWHEEL, distance);
}

}  // namespace compat

HWND GetCapture() {
  std::lock_guard guard(compat::desktop().lock);
  return compat::desktop().capture;
}

HWND SetCapture(HWND handle) {
  // An unknown handle leaves the present capture in place.
  return compat::QueueOf(handle) ? compat::ExchangeCapture(handle) : nullptr;
}

BOOL ReleaseCapture() {
  compat::ExchangeCapture(nullptr);
  return TRUE;
}

// The system's cursors are known by their numbers.
HCURSOR LoadCursorW(HINSTANCE, LPCWSTR name) {
  if (IS_INTRESOURCE(name)) return reinterpret_cast<HCURSOR>(const_cast<WCHAR*>(name));
  SetLastError(ERROR_RESOURCE_NAME_NOT_FOUND);
  return nullptr;
}

HCURSOR SetCursor(HCURSOR cursor) {
  HCURSOR previous;
  bool show;
  {
    compat::Desktop& all = compat::desktop();
    std::lock_guard guard(all.lock);
    previous = std::exchange(all.cursor, cursor);
    show = cursor && all.cursor_count >= 0;
  }
  // Setting the same cursor again costs no call to the display.
  if (previous != cursor) compat::display().ShowCursor(show);
  return previous;
}

int ShowCursor(BOOL show) {
  int count;
  bool is_visible;
  {
    compat::Desktop& all = compat::desktop();
    std::lock_guard guard(all.lock);
    // Calls add up: from 0, hiding twice gives -2, and the cursor shows again only after two calls
    // with TRUE. Without a cursor set it stays hidden whatever the count.
    count = all.cursor_count += show ? 1 : -1;
    is_visible = all.cursor && count >= 0;
  }
  compat::display().ShowCursor(is_visible);
  return count;
}

BOOL GetCursorPos(POINT* point) {
  *point = compat::display().FindPointer().value_or(compat::LastReportedPosition());
  return TRUE;
}

BOOL SetCursorPos(int x, int y) {
  if (compat::display().HasUser()) {
    compat::display().MovePointer({x, y});
  } else {
    // With no user there is no real pointer to move, so the movement is reported here directly and
    // WM_MOUSEMOVE still arrives.
    compat::ReportPointer({x, y});
  }
  return TRUE;
}

// The newest window lies on top.
HWND WindowFromPoint(POINT point) {
  std::lock_guard guard(compat::desktop().lock);
  // Goes by handle from the highest down, which is newest first because CreateWindowExW hands out
  // rising handles.
  for (const auto& [handle, window] : compat::desktop().windows | std::views::reverse) {
    if (window->style & WS_VISIBLE && !(window->style & WS_MINIMIZE) && !window->is_message_only &&
        compat::Contains(window->bounds, point)) {
      return handle;
    }
  }
  return nullptr;
}
