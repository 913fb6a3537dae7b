// Where windows are seen. The window system keeps the state of every window and tells its display
// what to show; the display brings in what the user does (input.h). Calls come from any thread,
// never with the desktop's lock held.
//
// This class itself is the headless display: one monitor of 1920 x 1080 pixels, nothing shown, and
// no user. Real ones derive from it.
#pragma once

#include <winuser.h>

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "icon.h"
#include "rectangles.h"

namespace compat {

struct Monitor {
  RECT bounds;
  RECT work_area;
  UINT dpi;
  double refresh_rate = 0;  // in hertz; 0 where it is not known
};

// Of the display's monitor; the usual 60 where that does not say.
double RefreshRateOf(HMONITOR monitor);

// The monitor that shows most of the rectangle or, when none does, the nearest one.
size_t NearestMonitor(const std::vector<Monitor>& monitors, const RECT& rect);

constexpr bool HasFrame(DWORD style) {
  return (style & WS_CAPTION) && !(style & WS_POPUP);
}
// Programs have no call for it: they take the frame away and cover a monitor.
bool IsFullscreen(const std::vector<Monitor>& monitors, const RECT& bounds, DWORD style);

// How a window is to look.
struct Appearance {
  std::u16string title;
  RECT bounds{};
  DWORD style = 0;  // says whether it is visible and wants a frame around it
  DWORD ex_style = 0;
  // Bounds and styles are a request only when this has grown. Otherwise they may lag behind what
  // the user is doing.
  uint64_t placement_number = 0;
  bool accepts_files = false;
};

class Display {
 public:
  static constexpr UINT kDefaultDpi = 96;

  virtual ~Display() = default;

  // Whether somebody may be looking. Then focus and pointer are the desktop's, which reports them.
  virtual bool HasUser() { return false; }
  // Whether the program has lost it, and all of its windows with it.
  virtual bool IsLost() { return false; }
  virtual std::vector<Monitor> Monitors();  // at least one, the primary first

  virtual void Show(HWND, const Appearance&) {}
  virtual void SetIcon(HWND, const Icon&) {}
  virtual void Remove(HWND) {}
  // What a program has drawn for the window's inside: 0xAARRGGBB, the upper left pixel first. The
  // pixels are gone afterwards.
  virtual void ShowPicture(HWND, std::span<const uint32_t> /*pixels*/, uint32_t /*width*/) {}

  virtual void RequestFocus(HWND) {}
  virtual void Capture(HWND) {}  // null ends it
  virtual void ShowCursor(bool /*show*/) {}
  virtual std::optional<POINT> FindPointer() { return std::nullopt; }
  virtual void MovePointer(POINT) {}  // no move from before is reported afterwards
  virtual void Beep() {}
};

// The display of this process: the X server that DISPLAY names, else the headless one.
Display& display();
// For tests, while there are no windows: chooses again at the next use.
void ForgetDisplay();

}  // namespace compat
