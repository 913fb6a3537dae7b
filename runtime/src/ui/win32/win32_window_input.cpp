// A Win32 window's keyboard, mouse and drop messages as events.
#include <string>

#include "ui/win32/win32_window.h"

namespace orvane::ui {
namespace {

using Button = MouseEvent::Button;

// Bit 30 of a key message's lparam is set when the key was already down, which tells an
// auto-repeat from a first press.
constexpr ULONG_PTR kKeyWasDown = 1u << 30;

// The high bit of the SHORT marks a key as down, so the value is negative then. The state is that
// at the message being handled, not at this instant.
bool IsDown(int key) {
  return GetKeyState(key) < 0;
}

Button ButtonOf(UINT message, WPARAM wparam) {
  switch (message) {
    case WM_LBUTTONDOWN:
    case WM_LBUTTONUP:
      return Button::kLeft;
    case WM_RBUTTONDOWN:
    case WM_RBUTTONUP:
      return Button::kRight;
    case WM_MBUTTONDOWN:
    case WM_MBUTTONUP:
      return Button::kMiddle;
    case WM_XBUTTONDOWN:
    case WM_XBUTTONUP:
      if (HIWORD(wparam) == XBUTTON1) return Button::kX1;
      if (HIWORD(wparam) == XBUTTON2) return Button::kX2;
      break;
  }
  return Button::kNone;
}

// The first call returns the length without the terminator, the second wants a buffer size that
// counts it, hence the + 1. A failed query gives an empty name, and further files of the same drop
// are ignored.
std::u16string FirstFileOf(HDROP drop) {
  std::u16string name(DragQueryFileW(drop, 0, nullptr, 0), u'\0');
  name.resize(DragQueryFileW(drop, 0, name.data(), static_cast<UINT>(name.size() + 1)));
  return name;
}

}  // namespace

bool Win32Window::TranslateKeyMessage(UINT message, WPARAM wparam, LPARAM lparam,
                                      Receiver& receiver) {
  const auto detail = static_cast<ULONG_PTR>(lparam);
  KeyEvent event{{this}};
  // For WM_CHAR this is a UTF-16 code unit, for the other two a virtual key code.
  event.key_code = LOWORD(wparam);
  event.repeat_count = LOWORD(detail);
  event.prev_state = detail & kKeyWasDown;
  event.shift_pressed = IsDown(VK_SHIFT);
  event.ctrl_pressed = IsDown(VK_CONTROL);
  event.alt_pressed = IsDown(VK_MENU);
  event.super_pressed = IsDown(VK_LWIN);
  if (message == WM_KEYDOWN) OnKeyDown(event, receiver);
  if (message == WM_KEYUP) OnKeyUp(event, receiver);
  if (message == WM_CHAR) OnKeyChar(event, receiver);
  return event.handled;
}

bool Win32Window::TranslateMouseMessage(UINT message, WPARAM wparam, LPARAM lparam,
                                        Receiver& receiver) {
  const auto packed = static_cast<ULONG_PTR>(lparam);
  // The casts to SHORT keep the sign: 0xFFFF is -1, as happens left of or above the origin.
  POINT client{static_cast<SHORT>(LOWORD(packed)), static_cast<SHORT>(HIWORD(packed))};
  POINT screen = client;
  // Only the wheel's message has screen coordinates.
  if (message == WM_MOUSEWHEEL ? ScreenToClient(hwnd_, &client) : ClientToScreen(hwnd_, &screen)) {
    cursor_.OnMouseAt(screen);
  }

  MouseEvent event{{this}, ButtonOf(message, wparam), client.x, client.y};
  switch (message) {
    case WM_MOUSEMOVE:
      OnMouseMove(event, receiver);
      break;
    case WM_LBUTTONDOWN:
    case WM_RBUTTONDOWN:
    case WM_MBUTTONDOWN:
    case WM_XBUTTONDOWN:
      OnMouseDown(event, receiver);
      break;
    case WM_LBUTTONUP:
    case WM_RBUTTONUP:
    case WM_MBUTTONUP:
    case WM_XBUTTONUP:
      OnMouseUp(event, receiver);
      break;
    case WM_MOUSEWHEEL:
      // The high word is signed, 120 for one notch: 0xFF88 is -120, a notch towards the user.
      event.scroll_y = static_cast<SHORT>(HIWORD(wparam));
      OnMouseWheel(event, receiver);
      break;
  }
  return event.handled;
}

void Win32Window::HandleDrop(HDROP drop, Receiver& receiver) {
  FileDropEvent event{{this}, FirstFileOf(drop)};
  // The path has been copied out by now, since this frees the drop's memory. Doing it before the
  // listeners run releases the drop whatever they do.
  DragFinish(drop);
  if (!event.path.empty()) OnFileDrop(event, receiver);
}

}  // namespace orvane::ui
