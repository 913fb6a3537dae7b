// The display on an X server. x11_display.cpp has what the program asks of it, from any thread;
// x11_events.cpp what the server tells, on a thread of its own that sleeps in between.
//
// Where a window is, is never taken from an event: a window manager passes through states that mean
// nothing, and its events may answer requests that later ones have overtaken. Instead it is sent a
// probe, a request that it answers only after all before it. With the answer to the latest probe it
// is at rest, and the server is asked.
#pragma once

#include <bitset>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include "connection.h"
#include "drop_target.h"
#include "keyboard.h"
#include "monitor_list.h"
#include "native_window.h"
#include "user/display.h"

namespace compat::x11 {

class X11Display final : public Display {
 public:
  explicit X11Display(std::unique_ptr<Connection> connection);
  // The event thread: until the connection is lost.
  void ServeEvents();

  bool HasUser() override { return !IsLost(); }
  bool IsLost() override { return connection_->IsLost(); }
  std::vector<Monitor> Monitors() override { return monitors_.Get(); }
  void Show(HWND handle, const Appearance& appearance) override;
  void SetIcon(HWND handle, const Icon& icon) override;
  void Remove(HWND handle) override;
  void ShowPicture(HWND handle, std::span<const uint32_t> pixels, uint32_t width) override;
  void RequestFocus(HWND handle) override;
  void Capture(HWND handle) override;
  void ShowCursor(bool show) override;
  std::optional<POINT> FindPointer() override;
  void MovePointer(POINT position) override;
  void Beep() override;

 private:
  // Holds the lock, and sends at its end what was asked for meanwhile.
  class Turn {
   public:
    explicit Turn(X11Display& display) : display_(display), guard_(display.lock_) {}
    ~Turn() { display_.connection_->Flush(); }

   private:
    X11Display& display_;
    std::lock_guard<std::mutex> guard_;
  };

  // All of these with the lock held.
  NativeWindow* Find(HWND handle);
  HWND HandleOf(xcb_window_t id) const;  // null for what is not ours
  void SendProbe();
  void UpdateGrab();
  void OnEvent(const xcb_generic_event_t& event);
  void OnPointer(const xcb_motion_notify_event_t& event, UINT message, int detail = 0);
  void OnButton(const xcb_button_press_event_t& event, bool is_down);
  void ReleaseButtons(HWND handle);
  void OnExpose(const xcb_expose_event_t& event);
  void OnFocus(const xcb_focus_in_event_t& event, bool is_in);
  void OnConfigure(const xcb_configure_notify_event_t& event);
  void OnPlacementNews(xcb_window_t id);
  void OnClientMessage(const xcb_client_message_event_t& message);

  const std::unique_ptr<Connection> connection_;
  MonitorList monitors_;
  const xcb_cursor_t blank_cursor_;
  const xcb_window_t probe_window_;  // never mapped; a probe is a new width for it

  std::mutex lock_;  // for the rest; before the desktop's
  Keyboard keyboard_;
  DropTarget drop_target_;
  std::map<HWND, NativeWindow> windows_;
  uint16_t probe_width_ = 1;
  bool is_probing_ = false;
  bool shows_cursor_ = true;
  // The number of the request that moves the pointer, until the server reports a later move.
  std::optional<uint32_t> pointer_request_;
  MouseReport last_mouse_report_{};
  std::bitset<256> held_buttons_;  // by the server's numbers
  HWND focus_ = nullptr;
  bool is_keyboard_away_ = false;  // another client has grabbed it
  HWND capture_ = nullptr;         // as the program wants it
  HWND grab_ = nullptr;            // as it is
};

}  // namespace compat::x11
