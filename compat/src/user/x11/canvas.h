// Puts pictures into one window: unscaled, at the top left, the rest black. Any thread may, also
// when the window is gone. It keeps the last one: a server forgets what is covered, and cuts off
// what comes before the window manager has made room for it, while programs present a picture only
// once.
#pragma once

#include <xcb/shm.h>

#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "connection.h"

namespace compat::x11 {

class Canvas {
 public:
  Canvas(Connection& connection, xcb_window_t window);
  ~Canvas();
  Canvas(const Canvas&) = delete;
  Canvas& operator=(const Canvas&) = delete;

  void Show(std::span<const uint32_t> pixels, uint32_t width);
  void ShowAgain();

 private:
  bool CanShareMemory() const;
  bool ShareMemory(size_t size);
  void ReleaseMemory();
  size_t OffsetOfHalf() const { return half_ * (memory_.size() / 2); }
  void PutThroughSocket();
  void Put();

  Connection& connection_;
  const xcb_window_t window_;
  const xcb_gcontext_t context_;

  std::mutex lock_;  // for the rest
  uint16_t width_ = 0;
  uint16_t height_ = 0;
  bool shares_memory_;
  std::vector<uint32_t> unshared_picture_;
  std::span<std::byte> memory_;
  xcb_shm_seg_t segment_ = XCB_NONE;
  // Pictures take turns in the halves of the memory: one is written while the server reads the
  // other. With the reply to a half's receipt, a request sent after its picture, the server is
  // through with it.
  std::optional<xcb_get_input_focus_cookie_t> receipts_[2];
  size_t half_ = 0;
};

}  // namespace compat::x11
