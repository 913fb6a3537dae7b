// What a presenter draws into: the platform's name for the inside of a window. The window owns it
// while it is open and has a presenter.
#pragma once

#include <cstdint>

namespace orvane::ui {

class Surface {
 public:
  static constexpr uint32_t kWin32HwndTypeIndex = 2;
  // Presenters announce the types that they can use as a mask of these.
  static constexpr uint32_t TypeFlag(uint32_t type_index) { return 1u << type_index; }

  virtual ~Surface() = default;
  Surface(const Surface&) = delete;
  Surface& operator=(const Surface&) = delete;

  virtual uint32_t GetType() const = 0;
  // In physical pixels; 0 x 0 while the window is minimised. Failure leaves both as they are.
  virtual bool GetSize(uint32_t& width, uint32_t& height) const = 0;

 protected:
  Surface() = default;
};

}  // namespace orvane::ui
