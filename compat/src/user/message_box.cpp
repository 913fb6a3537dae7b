// The message box: a window like any other, with a message loop of its own on the calling thread.
#include <winuser.h>

#include <cstdio>
#include <optional>

#include "display.h"
#include "kernel/text.h"
#include "message_box_picture.h"

namespace compat {
namespace {

// The bit of lParam that ReportKey sets for a key that was already down.
constexpr LPARAM kKeyWasDown = 1 << 30;

class Box {
 public:
  Box(std::string text, LPCWSTR caption, UINT type)
      : text_(std::move(text)), icon_(type & MB_ICONMASK), picture_(Draw()) {
    // Registered once, by the first box; later boxes share the class.
    static const ATOM window_class = [] {
      const WNDCLASSEXW description{.cbSize = sizeof description,
                                    .lpfnWndProc = &DefWindowProcW,
                                    .hIcon = LoadIconW(nullptr, u"MAINICON"),
                                    .hCursor = LoadCursorW(nullptr, IDC_ARROW),
                                    .lpszClassName = u"MessageBox"};
      return RegisterClassExW(&description);
    }();
    window_ = CreateWindowExW(
        WS_EX_DLGMODALFRAME | (type & MB_TOPMOST ? WS_EX_TOPMOST : 0),
        MAKEINTRESOURCEW(window_class), caption, WS_CAPTION | WS_SYSMENU | WS_VISIBLE,
        CW_USEDEFAULT, CW_USEDEFAULT, static_cast<int>(picture_.image.width),
        static_cast<int>(picture_.image.height), nullptr, nullptr, nullptr, nullptr);
  }
  // Also fine if the user has already closed the window, as the call then merely fails.
  ~Box() { DestroyWindow(window_); }

  // The thread's other windows hear nothing until it is over: that is what makes it modal.
  void Run() {
    std::optional<int> exit_code;
    // IsWindow comes first because WM_CLOSE makes DefWindowProcW destroy the window, and no
    // message would follow. GetMessageW gives 0 for WM_QUIT, which keeps the loop going; only an
    // error, -1, ends it.
    for (MSG message; IsWindow(window_) && GetMessageW(&message, window_, 0, 0) >= 0;) {
      // The box stays open until it is answered. The quit is remembered and posted again
      // afterwards for the program's own loop, which would otherwise never see it.
      if (message.message == WM_QUIT) exit_code = static_cast<int>(message.wParam);
      // Dispatched first, so that for WM_PAINT the default procedure has marked the window as
      // painted before Ends shows the picture.
      DispatchMessageW(&message);
      if (Ends(message)) break;
    }
    if (exit_code) PostQuitMessage(*exit_code);
  }

 private:
  MessageBoxPicture Draw() const {
    return DrawMessageBox(text_, icon_, GetDpiForSystem(), is_pressed_);
  }

  bool IsOnButton(const MSG& message) const {
    const auto packed = static_cast<ULONG_PTR>(message.lParam);
    // The casts to SHORT keep the sign: 0xFFFF is -1, a point left of or above the window, not
    // 65535.
    return Contains(picture_.button,
                    {static_cast<SHORT>(LOWORD(packed)), static_cast<SHORT>(HIWORD(packed))});
  }

  void SetPressed(bool is_pressed) {
    is_pressed_ = is_pressed;
    picture_ = Draw();
    // Leads to a WM_PAINT, upon which Ends shows the new picture.
    InvalidateRect(window_, nullptr, FALSE);
  }

  bool Ends(const MSG& message) {
    switch (message.message) {
      case WM_PAINT:
        display().ShowPicture(window_, picture_.image.pixels, picture_.image.width);
        break;
      case WM_KEYDOWN:
        // One still held from before does not answer: nobody has read the text yet.
        return !(message.lParam & kKeyWasDown) &&
               (message.wParam == VK_RETURN || message.wParam == VK_ESCAPE ||
                message.wParam == VK_SPACE);
      case WM_LBUTTONDOWN:
        SetPressed(IsOnButton(message));
        break;
      case WM_LBUTTONUP:
        // A click counts only if it began and ended on the button; letting go elsewhere cancels
        // it.
        if (is_pressed_ && IsOnButton(message)) return true;
        SetPressed(false);
        break;
    }
    return false;
  }

  const std::string text_;
  const UINT icon_;
  bool is_pressed_ = false;
  // Has to stay below the three members above: they are initialized in the order of declaration,
  // and Draw reads them.
  MessageBoxPicture picture_;
  HWND window_;
};

}  // namespace
}  // namespace compat

int MessageBoxW(HWND, LPCWSTR text, LPCWSTR caption, UINT type) {
  const std::string message = compat::ToUtf8(text ? text : u"");
  // Printed in any case, so the text is not lost when there is no user to see a box.
  std::fprintf(stderr, "%s: %s\n", compat::ToUtf8(caption ? caption : u"").c_str(),
               message.c_str());
  // Blocks until the box is closed. Every way of closing it leads to the same IDOK.
  if (compat::display().HasUser()) compat::Box(message, caption, type).Run();
  return IDOK;
}

BOOL MessageBeep(UINT) {
  compat::display().Beep();
  return TRUE;
}
