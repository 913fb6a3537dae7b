// The surface of a Win32 window.
#pragma once

#include <orvane/ui/surface.h>
#include <windows.h>

namespace orvane::ui {

// Copies both handles and destroys neither: it has no destructor of its own, so whoever made the
// window must still destroy it and keep it alive meanwhile.
class Win32HwndSurface final : public Surface {
 public:
  Win32HwndSurface(HINSTANCE instance, HWND hwnd) : instance_(instance), hwnd_(hwnd) {}

  uint32_t GetType() const override { return kWin32HwndTypeIndex; }
  bool GetSize(uint32_t& width, uint32_t& height) const override;

  HINSTANCE instance() const { return instance_; }
  HWND hwnd() const { return hwnd_; }

 private:
  HINSTANCE instance_;
  HWND hwnd_;
};

}  // namespace orvane::ui
