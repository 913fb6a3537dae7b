/*
 * Turns what a display reports into window messages, and serves the program's calls for focus,
 * capture, keys and cursor. Both sides share the state in desktop(), under its lock. Key and
 * pointer reports update that state first, then find their window: the focused one for keys, the
 * capturing one or the one under the pointer for the mouse. PostInput puts the message into that
 * window's queue. Window procedures and the display are called with the lock released.
 */
#include "input.h"

#include <errhandlingapi.h>
#include <winerror.h>

#include <algorithm>
#include <ranges>
#include <utility>

#include "desktop.h"
#include "message_queue.h"

namespace compat {
namespace {

LPARAM PackPoint(POINT point) {
  return MAKELPARAM(point.x, point.y);
}

void PostInput(HWND handle, UINT message, WPARAM wparam, LPARAM lparam) {
  // The shared pointer keeps the queue alive once the window is unlocked, so Post runs outside the
  // lock. Input for a null or vanished window is dropped.
  std::shared_ptr<MessageQueue> queue;
  {
    LockedWindow window(handle);
    if (!window) return;
    queue = window->queue;
  }
  queue->Post(handle, message, wparam, lparam, From::kUser);
}

// Where the pointer's messages go, and where it is there.
struct Target {
  HWND window;
  POINT position;
};
Target PointerTarget() {
  POINT position;
  GetCursorPos(&position);
  HWND window;
  {
    // Held just for this read, because GetCursorPos and WindowFromPoint lock for themselves.
    std::lock_guard guard(desktop().lock);
    window = desktop().capture;
  }
  if (!window) window = WindowFromPoint(position);
  // Without a window the position stays in screen coordinates.
  if (window) ScreenToClient(window, &position);
  return {window, position};
}

}  // namespace

void ReportKey(const KeyReport& report) {
  HWND window;
  bool was_down, is_system_key;
  {
    Desktop& all = desktop();
    std::lock_guard guard(all.lock);
    window = all.focus;
    was_down = all.keys_reported[report.key];
    all.keys_reported[report.key] = report.is_down;
    // Read after the new state is stored, so pressing Alt itself counts. With Control held as
    // well, as for AltGr, keys stay ordinary and can write characters.
    is_system_key = all.keys_reported[VK_MENU] && !all.keys_reported[VK_CONTROL];
  }
  // Bits 0 to 15 count repetitions, 30 is the state before, 31 a release.
  const DWORD detail =
      1 | DWORD{report.scan_code} << 16 | DWORD{was_down} << 30 | DWORD{!report.is_down} << 31;
  // Each release message is numbered one above its press.
  const UINT message = (is_system_key ? WM_SYSKEYDOWN : WM_KEYDOWN) + (report.is_down ? 0 : 1);
  PostInput(window, message, report.key, detail);
  if (is_system_key || !report.is_down) return;
  // One message per UTF-16 unit, so a character outside the basic plane arrives as two.
  for (const WCHAR unit : report.characters) PostInput(window, WM_CHAR, unit, detail);
}

void ReportPointer(POINT position) {
  {
    std::lock_guard guard(desktop().lock);
    // Stored first, since PointerTarget reads it back to find the window.
    desktop().pointer = position;
  }
  const Target target = PointerTarget();
  PostInput(target.window, WM_MOUSEMOVE, 0, PackPoint(target.position));
}

void ReportButton(UINT message, int x_button) {
  const Target target = PointerTarget();
  PostInput(target.window, message, static_cast<WPARAM>(MAKELPARAM(0, x_button)),
            PackPoint(target.position));
}

void ReportWheel(int distance) {
  POINT position;
  GetCursorPos(&position);
  // Unlike the other mouse messages, this one carries screen coordinates. The distance goes into
  // the high word: -120 becomes 0xFF88.
  PostInput(PointerTarget().window, WM_MOUSEWHEEL, static_cast<WPARAM>(MAKELPARAM(0, distance)),
            PackPoint(position));
}

void ReportBounds(HWND window, const RECT& bounds) {
  SetWindowPos(window, nullptr, bounds.left, bounds.top, bounds.right - bounds.left,
               bounds.bottom - bounds.top, SWP_NOZORDER | SWP_NOACTIVATE);
}

void ReportFocus(HWND window) {
  SetFocus(window);
}

void ReportCloseRequest(HWND window) {
  PostInput(window, WM_CLOSE, 0, 0);
}

}  // namespace compat

HWND GetFocus() {
  HWND focus;
  {
    std::lock_guard guard(compat::desktop().lock);
    focus = compat::desktop().focus;
  }
  if (!focus) return nullptr;
  const auto own = compat::MessageQueue::OfThisThread();
  compat::LockedWindow window(focus);
  // A focus that belongs to another thread's queue is reported as none.
  return window && window->queue == own ? focus : nullptr;
}

HWND SetFocus(HWND handle) {
  HWND previous;
  {
    compat::Desktop& all = compat::desktop();
    std::lock_guard guard(all.lock);
    // Null is allowed and takes the focus from every window.
    if (handle) {
      const auto window = all.windows.find(handle);
      if (window == all.windows.end() || window->second->is_message_only) {
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return nullptr;
      }
    }
    previous = std::exchange(all.focus, handle);
  }
  // From here on the lock is released, because SendMessageW runs window procedures that may call
  // back into these functions. The loser hears first, and setting the same focus again sends
  // nothing.
  if (previous == handle) return previous;
  if (previous) SendMessageW(previous, WM_KILLFOCUS, reinterpret_cast<WPARAM>(handle), 0);
  if (handle) SendMessageW(handle, WM_SETFOCUS, reinterpret_cast<WPARAM>(previous), 0);
  return previous;
}

HWND GetCapture() {
  std::lock_guard guard(compat::desktop().lock);
  return compat::desktop().capture;
}

HWND SetCapture(HWND handle) {
  compat::LockedWindow window(handle);
  // An invalid handle leaves the capture as it was.
  return window ? std::exchange(compat::desktop().capture, handle) : nullptr;
}

BOOL ReleaseCapture() {
  std::lock_guard guard(compat::desktop().lock);
  compat::desktop().capture = nullptr;
  return TRUE;
}

SHORT GetKeyState(int key) {
  std::lock_guard guard(compat::desktop().lock);
  // The mask keeps any key number within 256 entries. The high bit of the result means down. This
  // reads keys_down, not the keys_reported that ReportKey writes.
  return compat::desktop().keys_down[static_cast<size_t>(key) & 0xFF] ? SHORT{-0x8000} : SHORT{0};
}

// The system's cursors are known by their numbers.
HCURSOR LoadCursorW(HINSTANCE, LPCWSTR name) {
  // The number itself becomes the handle, so nothing is allocated.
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
  // The display is told outside the lock, and only if the cursor has changed.
  if (previous != cursor) compat::display().ShowCursor(show);
  return previous;
}

int ShowCursor(BOOL show) {
  int count;
  bool is_visible;
  {
    compat::Desktop& all = compat::desktop();
    std::lock_guard guard(all.lock);
    // Calls are counted: from 0, two hides give -2, and it takes two shows until the cursor is
    // visible again.
    count = all.cursor_count += show ? 1 : -1;
    is_visible = all.cursor && count >= 0;
  }
  compat::display().ShowCursor(is_visible);
  return count;
}

BOOL GetCursorPos(POINT* point) {
  std::lock_guard guard(compat::desktop().lock);
  *point = compat::desktop().pointer;
  return TRUE;
}

BOOL SetCursorPos(int x, int y) {
  // Moves the pointer as a user would, WM_MOUSEMOVE included.
  compat::ReportPointer({x, y});
  return TRUE;
}

// The newest window lies on top.
HWND WindowFromPoint(POINT point) {
  std::lock_guard guard(compat::desktop().lock);
  for (const auto& [handle, window] : compat::desktop().windows | std::views::reverse) {
    const RECT& bounds = window->bounds;
    // The right and bottom edges are outside: a window from 0 to 100 contains 99 but not 100.
    if (window->style & WS_VISIBLE && !(window->style & WS_MINIMIZE) && !window->is_message_only &&
        point.x >= bounds.left && point.x < bounds.right && point.y >= bounds.top &&
        point.y < bounds.bottom) {
      return handle;
    }
  }
  return nullptr;
}
