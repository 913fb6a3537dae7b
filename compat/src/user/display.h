// Where windows are seen. The window system keeps the state of every window and tells its display
// what to show; the display brings in what the user does (input.h). Calls come from any thread,
// never with the desktop's lock held.
#pragma once

#include <winuser.h>

#include <memory>
#include <span>
#include <string>
#include <vector>

namespace compat {

struct Monitor {
  RECT bounds;
  RECT work_area;
  UINT dpi;
};

// How a window is to look.
struct Appearance {
  std::u16string title;
  RECT bounds;
  DWORD style;  // says whether it is visible and wants a frame around it
};

class Display {
 public:
  virtual ~Display() = default;

  virtual std::vector<Monitor> Monitors() = 0;  // at least one, the primary first
  virtual void Show(HWND window, const Appearance& appearance) = 0;
  virtual void Remove(HWND window) = 0;
  // What a program has drawn for the whole of the window's inside: 0xAARRGGBB, the upper left pixel
  // first. The pixels are gone afterwards.
  virtual void ShowPicture(HWND, std::span<const uint32_t> /*pixels*/, uint32_t /*width*/) {}
  virtual void ShowCursor(bool show) = 0;
  virtual int ShowMessageBox(const std::u16string& text, const std::u16string& caption,
                             UINT type) = 0;
  virtual void Beep() {}
};

// The display of this process.
Display& display();

// Shows nothing: one monitor of 1920 x 1080 pixels and no user. Message boxes go to the error
// stream.
std::unique_ptr<Display> MakeHeadlessDisplay();

}  // namespace compat
