/*
 * Reports the size of a window's client area, whose left and top are zero, so right and bottom are
 * the width and height.
 */
#include <orvane/ui/win32_surface.h>

namespace orvane::ui {

bool Win32HwndSurface::GetSize(uint32_t& width, uint32_t& height) const {
  RECT client;
  if (!GetClientRect(hwnd_, &client)) return false;
  width = static_cast<uint32_t>(client.right);
  height = static_cast<uint32_t>(client.bottom);
  return true;
}

}  // namespace orvane::ui
