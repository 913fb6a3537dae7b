#include <algorithm>

#include "user/input.h"
#include "x11_display.h"

namespace compat::x11 {
namespace {

struct Button {
  xcb_button_t number;
  UINT down;
  UINT up;
  int detail = 0;
};
// A notch of the wheel is a press and a release. Buttons 6 and 7 turn it sideways.
constexpr Button kButtons[] = {
    {1, WM_LBUTTONDOWN, WM_LBUTTONUP},           {2, WM_MBUTTONDOWN, WM_MBUTTONUP},
    {3, WM_RBUTTONDOWN, WM_RBUTTONUP},           {4, WM_MOUSEWHEEL, WM_NULL, WHEEL_DELTA},
    {5, WM_MOUSEWHEEL, WM_NULL, -WHEEL_DELTA},   {8, WM_XBUTTONDOWN, WM_XBUTTONUP, XBUTTON1},
    {9, WM_XBUTTONDOWN, WM_XBUTTONUP, XBUTTON2},
};

}  // namespace

void X11Display::ServeEvents() {
  while (const Owned<xcb_generic_event_t> event{xcb_wait_for_event(connection_->xcb())}) {
    const Turn turn(*this);
    monitors_.OnEvent(*event);
    OnEvent(*event);
  }
  std::lock_guard guard(lock_);
  for (const auto& [handle, window] : windows_) ReportCloseRequest(handle);
}

void X11Display::OnEvent(const xcb_generic_event_t& event) {
  switch (const uint8_t type = TypeOf(event)) {
    case XCB_KEY_PRESS:
    case XCB_KEY_RELEASE:
      return keyboard_.OnKey(As<xcb_key_press_event_t>(event), type == XCB_KEY_PRESS);
    case XCB_KEYMAP_NOTIFY:  // follows the focus, and the pointer, into a window
      if (focus_ && !is_keyboard_away_) keyboard_.OnHeldKeys(As<xcb_keymap_notify_event_t>(event));
      return;
    case XCB_BUTTON_PRESS:
    case XCB_BUTTON_RELEASE:
      return OnButton(As<xcb_button_press_event_t>(event), type == XCB_BUTTON_PRESS);
    case XCB_ENTER_NOTIFY:
      // Others come with the beginning and the end of grabs, when nothing has moved.
      if (As<xcb_enter_notify_event_t>(event).mode != XCB_NOTIFY_MODE_NORMAL) return;
      [[fallthrough]];
    case XCB_MOTION_NOTIFY:
      if (pointer_request_ && static_cast<int32_t>(event.full_sequence - *pointer_request_) < 0)
        return;
      pointer_request_.reset();
      return OnPointer(As<xcb_motion_notify_event_t>(event), WM_MOUSEMOVE);
    case XCB_FOCUS_IN:
    case XCB_FOCUS_OUT:
      return OnFocus(As<xcb_focus_in_event_t>(event), type == XCB_FOCUS_IN);
    case XCB_EXPOSE:
      return OnExpose(As<xcb_expose_event_t>(event));
    case XCB_CONFIGURE_NOTIFY:
      return OnConfigure(As<xcb_configure_notify_event_t>(event));
    case XCB_MAP_NOTIFY:
      return OnPlacementNews(As<xcb_map_notify_event_t>(event).window);
    case XCB_REPARENT_NOTIFY:  // a window manager that has gone takes its answer with it
      if (HandleOf(As<xcb_reparent_notify_event_t>(event).window)) SendProbe();
      return;
    case XCB_DESTROY_NOTIFY:  // by somebody else, if it is still known
      return ReportCloseRequest(HandleOf(As<xcb_destroy_notify_event_t>(event).window));
    case XCB_PROPERTY_NOTIFY: {
      const auto& change = As<xcb_property_notify_event_t>(event);
      if (change.atom == connection_->Atom("_NET_WM_STATE")) OnPlacementNews(change.window);
      return;
    }
    case XCB_CLIENT_MESSAGE:
      return OnClientMessage(As<xcb_client_message_event_t>(event));
    case XCB_SELECTION_NOTIFY: {
      const auto& answer = As<xcb_selection_notify_event_t>(event);
      auto files = drop_target_.TakeFiles(answer);
      if (!files.empty()) ReportDrop(HandleOf(answer.requestor), std::move(files));
      return;
    }
    default:
      return keyboard_.OnOtherEvent(event);
  }
}

// Events of buttons and of entering begin as those of motion do.
void X11Display::OnPointer(const xcb_motion_notify_event_t& event, UINT message, int detail) {
  UpdateGrab();
  last_mouse_report_ = {.window = HandleOf(event.event),
                        .position = {event.event_x, event.event_y},
                        .screen_position = {event.root_x, event.root_y},
                        .message = message,
                        .detail = detail};
  ReportMouse(last_mouse_report_);
}

void X11Display::OnButton(const xcb_button_press_event_t& event, bool is_down) {
  const Button* const button = std::ranges::find(kButtons, event.detail, &Button::number);
  if (button == std::end(kButtons)) return;
  const UINT message = is_down ? button->down : button->up;
  if (message == WM_NULL || (!is_down && !held_buttons_[event.detail])) return;
  held_buttons_[event.detail] = is_down && button->up != WM_NULL;
  OnPointer(reinterpret_cast<const xcb_motion_notify_event_t&>(event), message, button->detail);
}

// The window's grab ends with its keyboard, and the real releases then go elsewhere.
void X11Display::ReleaseButtons(HWND handle) {
  MouseReport report = last_mouse_report_;
  if (report.window != handle) return;
  for (const Button& button : kButtons) {
    if (!held_buttons_[button.number]) continue;
    report.message = button.up;
    report.detail = button.detail;
    ReportMouse(report);
  }
  held_buttons_.reset();
}

void X11Display::OnExpose(const xcb_expose_event_t& event) {
  const HWND handle = HandleOf(event.window);
  if (!handle || event.count != 0) return;  // more are on their way
  Find(handle)->canvas()->ShowAgain();
  InvalidateRect(handle, nullptr, FALSE);
}

void X11Display::OnFocus(const xcb_focus_in_event_t& event, bool is_in) {
  const HWND handle = HandleOf(event.event);
  if (!handle || event.detail == XCB_NOTIFY_DETAIL_POINTER) return;
  if (is_in) {
    focus_ = handle;
    is_keyboard_away_ = event.mode == XCB_NOTIFY_MODE_WHILE_GRABBED;
    ReportFocus(handle);
  } else if (handle == focus_) {
    // A grab, such as the window manager's during Alt+Tab, takes the keys but not yet the focus.
    keyboard_.OnKeyboardLost();
    ReleaseButtons(handle);
    is_keyboard_away_ = true;
    if (event.mode != XCB_NOTIFY_MODE_GRAB) {
      focus_ = nullptr;
      ReportFocus(nullptr);
    }
  }
  UpdateGrab();
}

void X11Display::OnConfigure(const xcb_configure_notify_event_t& event) {
  if (event.window != probe_window_) return OnPlacementNews(event.window);
  if (event.width != probe_width_) return;
  is_probing_ = false;
  for (auto& [handle, window] : windows_) {
    if (const auto placement = window.ReadPlacement()) ReportPlacement(handle, *placement);
  }
}

// A probe that is on its way will see this too.
void X11Display::OnPlacementNews(xcb_window_t id) {
  if (HandleOf(id) && !is_probing_) SendProbe();
}

void X11Display::OnClientMessage(const xcb_client_message_event_t& message) {
  const HWND handle = HandleOf(message.window);
  if (!handle || message.format != 32) return;
  if (message.type != connection_->Atom("WM_PROTOCOLS")) return drop_target_.OnMessage(message);
  if (message.data.data32[0] == connection_->Atom("WM_DELETE_WINDOW")) ReportCloseRequest(handle);
}

}  // namespace compat::x11
