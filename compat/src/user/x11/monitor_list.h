// The server's monitors, kept up to date by the event thread. Any thread may read them.
#pragma once

#include <mutex>
#include <vector>

#include "connection.h"
#include "user/display.h"

namespace compat::x11 {

class MonitorList {
 public:
  explicit MonitorList(Connection& connection);

  std::vector<Monitor> Get();
  // Takes any event, and reports what has changed.
  void OnEvent(const xcb_generic_event_t& event);

 private:
  bool IsNews(const xcb_generic_event_t& event);
  std::vector<Monitor> Read();
  std::vector<RECT> ReadBounds();
  std::optional<RECT> ReadWorkArea();
  UINT ReadDpi();
  double ReadRefreshRate(const RECT& bounds);

  Connection& connection_;
  uint8_t screen_change_event_ = 0;  // 0 without RandR

  std::mutex lock_;
  std::vector<Monitor> monitors_;
};

}  // namespace compat::x11
