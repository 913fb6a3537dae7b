#include "desktop.h"

#include <errhandlingapi.h>
#include <winerror.h>

#include <algorithm>

namespace compat {
namespace {

// Of two rectangles: what they share, or how far apart they are.
int64_t Overlap(const RECT& a, const RECT& b) {
  const int64_t width = std::min(a.right, b.right) - std::max(a.left, b.left);
  const int64_t height = std::min(a.bottom, b.bottom) - std::max(a.top, b.top);
  if (width > 0 && height > 0) return width * height;
  return std::min<int64_t>(width, 0) + std::min<int64_t>(height, 0);
}

}  // namespace

Desktop& desktop() {
  static Desktop& instance = *new Desktop;
  return instance;
}

SIZE Window::ClientSize() const {
  if (style & WS_MINIMIZE) return {0, 0};
  return {bounds.right - bounds.left, bounds.bottom - bounds.top};
}

LockedWindow::LockedWindow(HWND handle) : guard_(desktop().lock), window_(nullptr) {
  const auto found = desktop().windows.find(handle);
  if (found != desktop().windows.end()) {
    window_ = found->second.get();
  } else {
    SetLastError(ERROR_INVALID_WINDOW_HANDLE);
  }
}

size_t NearestMonitor(const std::vector<Monitor>& monitors, const RECT& rect) {
  const auto nearest = std::ranges::max_element(
      monitors, {}, [&](const Monitor& monitor) { return Overlap(monitor.bounds, rect); });
  return static_cast<size_t>(nearest - monitors.begin());
}

void ShowOnDisplay(HWND handle) {
  Appearance appearance;
  {
    LockedWindow window(handle);
    if (!window || window->is_message_only) return;
    appearance = {window->text, window->bounds, window->style};
  }
  display().Show(handle, appearance);
}

}  // namespace compat
