/*
 * Keeps a list of monitors with their bounds, work area, DPI and refresh rate, read from the
 * server. The constructor selects the events that tell of changes and reads the list once; later
 * OnEvent lets IsNews pick the relevant events, reads everything again, swaps the list and reports
 * the differences. The lock covers just the list, so Get can copy it from other threads without
 * waiting for the server. RandR is optional: without it the root window counts as the one monitor.
 */
#include "monitor_list.h"

#include <xcb/randr.h>

#include <algorithm>
#include <cmath>
#include <span>
#include <sstream>
#include <utility>

#include "user/input.h"

namespace compat::x11 {

MonitorList::MonitorList(Connection& connection) : connection_(connection) {
  xcb_connection_t* const xcb = connection_.xcb();
  const uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY | XCB_EVENT_MASK_PROPERTY_CHANGE;
  // This replaces the whole event mask that our connection has on the root window, so other events
  // wanted from there must be added to this one.
  xcb_change_window_attributes(xcb, connection_.root(), XCB_CW_EVENT_MASK, &events);
  const auto* const randr = xcb_get_extension_data(xcb, &xcb_randr_id);
  if (randr && randr->present) {
    connection_.Await(xcb_randr_query_version_reply, xcb_randr_query_version(xcb, 1, 5));
    xcb_randr_select_input(xcb, connection_.root(), XCB_RANDR_NOTIFY_MASK_SCREEN_CHANGE);
    screen_change_event_ = randr->first_event + XCB_RANDR_SCREEN_CHANGE_NOTIFY;
  }
  // Read after the events are selected, so that a change in between is not missed.
  monitors_ = Read();
}

std::vector<Monitor> MonitorList::Get() {
  std::lock_guard guard(lock_);
  return monitors_;
}

std::vector<RECT> MonitorList::ReadBounds() {
  std::vector<RECT> bounds;
  Owned<xcb_randr_get_monitors_reply_t> reply;
  if (screen_change_event_ != 0) {
    reply = connection_.Await(
        xcb_randr_get_monitors_reply,
        xcb_randr_get_monitors(connection_.xcb(), connection_.root(), /*get_active=*/true));
  }
  if (reply) {
    for (auto next = xcb_randr_get_monitors_monitors_iterator(reply.get()); next.rem;
         xcb_randr_monitor_info_next(&next)) {
      const xcb_randr_monitor_info_t& monitor = *next.data;
      // The primary monitor goes to the front and the others keep the server's order.
      bounds.insert(monitor.primary ? bounds.begin() : bounds.end(),
                    RectAt({monitor.x, monitor.y}, {monitor.width, monitor.height}));
    }
  }
  if (bounds.empty()) {
    // The list is never empty, which OnEvent needs when it calls front(). If even the root
    // window's size is unknown, one pixel stands in.
    bounds.push_back(connection_.BoundsOf(connection_.root()).value_or(RECT{0, 0, 1, 1}));
  }
  return bounds;
}

// One rectangle over all monitors, for each virtual desktop.
std::optional<RECT> MonitorList::ReadWorkArea() {
  const auto areas = connection_.GetWords(connection_.root(), "_NET_WORKAREA");
  const auto current = connection_.GetWords(connection_.root(), "_NET_CURRENT_DESKTOP");
  // Four words for each desktop, so those of desktop 1 start at word 4.
  const size_t first = current.empty() ? 0 : size_t{current[0]} * 4;
  if (areas.size() < first + 4) return std::nullopt;
  // Going through 16 bits brings the sign back: 0xFFFFFFF6 is -10.
  const auto at = [&](size_t i) { return LONG{static_cast<int16_t>(areas[first + i])}; };
  return RectAt({at(0), at(1)}, {at(2), at(3)});
}

UINT MonitorList::ReadDpi() {
  constexpr std::string_view kName = "Xft.dpi:";
  constexpr double kLeast = 24, kMost = 960;
  std::istringstream resources(connection_.GetText(connection_.root(), "RESOURCE_MANAGER"));
  for (std::string line; std::getline(resources, line);) {
    if (!line.starts_with(kName)) continue;
    // strtod skips the blank or tab after the colon and gives 0 for what is no number. That is
    // below kLeast, so the search goes on.
    const double dpi = std::strtod(line.c_str() + kName.size(), nullptr);
    if (dpi >= kLeast && dpi <= kMost) return static_cast<UINT>(std::lround(dpi));
  }
  return Display::kDefaultDpi;
}

// Of the controller that scans that part of the screen out.
double MonitorList::ReadRefreshRate(const RECT& bounds) {
  // Here and below, 0 means that the rate is unknown.
  if (screen_change_event_ == 0) return 0;
  xcb_connection_t* const xcb = connection_.xcb();
  const auto screen =
      connection_.Await(xcb_randr_get_screen_resources_current_reply,
                        xcb_randr_get_screen_resources_current(xcb, connection_.root()));
  if (!screen) return 0;
  const std::span modes(xcb_randr_get_screen_resources_current_modes(screen.get()),
                        screen->num_modes);
  for (const xcb_randr_crtc_t id :
       std::span(xcb_randr_get_screen_resources_current_crtcs(screen.get()), screen->num_crtcs)) {
    const auto crtc = connection_.Await(xcb_randr_get_crtc_info_reply,
                                        xcb_randr_get_crtc_info(xcb, id, screen->config_timestamp));
    if (!crtc || !Intersection(RectAt({crtc->x, crtc->y}, {crtc->width, crtc->height}), bounds))
      continue;
    const auto mode = std::ranges::find(modes, crtc->mode, &xcb_randr_mode_info_t::id);
    // The totals are divisors, so a mode without them is passed over.
    if (mode == modes.end() || mode->htotal == 0 || mode->vtotal == 0) continue;
    // Pixels per second over the pixels of a whole frame, blanking included: 148500000 / 2200 /
    // 1125 is 60.
    double rate = static_cast<double>(mode->dot_clock) / mode->htotal / mode->vtotal;
    // An interlaced frame is shown as two fields, so 30 frames count as 60.
    if (mode->mode_flags & XCB_RANDR_MODE_FLAG_INTERLACE) rate *= 2;
    if (mode->mode_flags & XCB_RANDR_MODE_FLAG_DOUBLE_SCAN) rate /= 2;
    return rate;
  }
  return 0;
}

std::vector<Monitor> MonitorList::Read() {
  const std::optional<RECT> work_area = ReadWorkArea();
  const UINT dpi = ReadDpi();
  std::vector<Monitor> monitors;
  for (const RECT& bounds : ReadBounds()) {
    // The shared work area is cut to each monitor: 3840x1040 over two of 1920x1080 leaves
    // 1920x1040 on both. A monitor that it does not touch keeps its full bounds.
    monitors.push_back({bounds, Intersection(bounds, work_area.value_or(bounds)).value_or(bounds),
                        dpi, ReadRefreshRate(bounds)});
  }
  return monitors;
}

bool MonitorList::IsNews(const xcb_generic_event_t& event) {
  switch (TypeOf(event)) {
    case XCB_CONFIGURE_NOTIFY:
      // Our own windows send this event too, and reading again costs several round trips.
      return As<xcb_configure_notify_event_t>(event).window == connection_.root();
    case XCB_PROPERTY_NOTIFY: {
      const auto& change = As<xcb_property_notify_event_t>(event);
      return change.window == connection_.root() &&
             (change.atom == XCB_ATOM_RESOURCE_MANAGER ||
              change.atom == connection_.Atom("_NET_WORKAREA") ||
              change.atom == connection_.Atom("_NET_CURRENT_DESKTOP"));
    }
    default:
      return screen_change_event_ != 0 && TypeOf(event) == screen_change_event_;
  }
}

void MonitorList::OnEvent(const xcb_generic_event_t& event) {
  if (!IsNews(event)) return;
  const std::vector<Monitor> now = Read();
  // Without a connection the values just read are mere fallbacks, so the last good list stays.
  if (connection_.IsLost()) return;
  std::unique_lock guard(lock_);
  const std::vector<Monitor> before = std::exchange(monitors_, now);
  // Released before the reports, since a receiver that calls Get on this thread would otherwise
  // block for good.
  guard.unlock();
  // Compares the number of monitors as well as their bounds. A new work area or refresh rate is
  // stored without a report.
  if (!std::ranges::equal(before, now, &AreEqual, &Monitor::bounds, &Monitor::bounds)) {
    ReportMonitorChange();
  }
  // Read gives all monitors the same DPI, so the first speaks for them all.
  if (before.front().dpi != now.front().dpi) ReportDpiChange(before.front().dpi, now.front().dpi);
}

}  // namespace compat::x11
