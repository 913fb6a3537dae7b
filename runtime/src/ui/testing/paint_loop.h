// For tests that paint into a window of their own thread.
#pragma once

#include <orvane/ui/ui_drawer.h>
#include <windows.h>

#include <functional>
#include <utility>

namespace orvane::testing {

// Dispatches what has arrived, up to and including the first paint. Whether there was one.
inline bool DispatchOnePaint() {
  for (MSG message; PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE);) {
    TranslateMessage(&message);
    DispatchMessageW(&message);
    if (message.message == WM_PAINT) return true;
  }
  return false;
}

// Until nobody asks for a paint any more; never while a dialog is open.
inline void DispatchAllPaints() {
  while (DispatchOnePaint()) {
  }
}

// Of the window's inside.
inline void Resize(HWND window, int width, int height) {
  RECT outside, inside;
  GetWindowRect(window, &outside);
  GetClientRect(window, &inside);
  SetWindowPos(window, nullptr, 0, 0, width + (outside.right - outside.left) - inside.right,
               height + (outside.bottom - outside.top) - inside.bottom, SWP_NOMOVE | SWP_NOZORDER);
}

struct FunctionDrawer final : ui::UIDrawer {
  explicit FunctionDrawer(std::function<void(ui::UIDrawContext&)> function = [](auto&) {})
      : draw(std::move(function)) {}
  void Draw(ui::UIDrawContext& context) override { draw(context); }

  std::function<void(ui::UIDrawContext&)> draw;
};

}  // namespace orvane::testing
