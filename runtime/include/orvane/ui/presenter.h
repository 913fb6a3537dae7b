// Puts the game's picture, and what is drawn over it, into a window. So far this is only what the
// application needs to know of it.
#pragma once

#include <cstddef>
#include <cstdint>

namespace orvane::ui {

class Surface;
class Window;

// Draws over the game's picture.
class UIDrawer {
 protected:
  ~UIDrawer() = default;
};

class Presenter {
 public:
  virtual ~Presenter() = default;
  // Null takes it off its window.
  virtual void SetWindowSurfaceFromUIThread(Window* window, Surface* surface) = 0;
  virtual uint32_t GetSupportedSurfaceTypes() const { return 0; }
  virtual void OnSurfaceMonitorUpdateFromUIThread(bool /*old_monitor_potentially_disconnected*/) {}
  virtual void OnSurfaceResizeFromUIThread() {}
  virtual void PaintFromUIThread(bool /*force*/) {}
  virtual void AddUIDrawerFromUIThread(UIDrawer* drawer, size_t z_order) = 0;
  virtual void RemoveUIDrawerFromUIThread(UIDrawer* drawer) = 0;
};

}  // namespace orvane::ui
