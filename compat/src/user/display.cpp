/*
 * Chooses the display of the process and compares rectangles with its monitors. The first call of
 * display() tries the X server and falls back to the headless base class; later calls return the
 * same object until ForgetDisplay clears the choice.
 */
#include "display.h"

#include <algorithm>
#include <memory>
#include <mutex>

#include "user/x11/open_display.h"

namespace compat {
namespace {

// Of two rectangles: what they share, or how far apart they are.
int64_t Overlap(const RECT& a, const RECT& b) {
  const int64_t width = std::min(a.right, b.right) - std::max(a.left, b.left);
  const int64_t height = std::min(a.bottom, b.bottom) - std::max(a.top, b.top);
  // Shared area counts as positive and gaps as negative, so any overlap beats any distance.
  // Rectangles 10 pixels apart across and 20 down give -30; ones that merely touch give 0.
  if (width > 0 && height > 0) return width * height;
  return std::min<int64_t>(width, 0) + std::min<int64_t>(height, 0);
}

// No display is ever destroyed: threads use them until the process has ended.
struct Displays {
  std::mutex lock;
  std::vector<std::unique_ptr<Display>> all;
  Display* current = nullptr;
};
Displays& displays() {
  static Displays& instance = *new Displays;
  return instance;
}

}  // namespace

// On a tie the first monitor wins, which is the primary one in the order Monitors() gives. The
// list must not be empty where the result is used as an index.
size_t NearestMonitor(const std::vector<Monitor>& monitors, const RECT& rect) {
  const auto nearest = std::ranges::max_element(
      monitors, {}, [&](const Monitor& monitor) { return Overlap(monitor.bounds, rect); });
  return static_cast<size_t>(nearest - monitors.begin());
}

bool IsFullscreen(const std::vector<Monitor>& monitors, const RECT& bounds, DWORD style) {
  return !HasFrame(style) && AreEqual(monitors[NearestMonitor(monitors, bounds)].bounds, bounds);
}

std::vector<Monitor> Display::Monitors() {
  constexpr RECT kBounds{0, 0, 1920, 1080};
  return {{.bounds = kBounds, .work_area = kBounds, .dpi = kDefaultDpi}};
}

Display& display() {
  auto& [lock, all, current] = displays();
  std::lock_guard guard(lock);
  if (!current) {
    // Opened with the lock held, so threads that arrive together get one display.
    std::unique_ptr<Display> real = x11::OpenDisplay();
    current = all.emplace_back(real ? std::move(real) : std::make_unique<Display>()).get();
  }
  return *current;
}

void ForgetDisplay() {
  std::lock_guard guard(displays().lock);
  // The old display stays in the list, so references to it remain valid.
  displays().current = nullptr;
}

}  // namespace compat
