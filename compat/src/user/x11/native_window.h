// One of our windows on the server, and what its window manager is told about it. The display owns
// it and calls it under its lock.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "canvas.h"
#include "connection.h"
#include "user/display.h"
#include "user/input.h"

namespace compat::x11 {

class NativeWindow {
 public:
  static constexpr uint16_t kPointerEvents =
      XCB_EVENT_MASK_BUTTON_PRESS | XCB_EVENT_MASK_BUTTON_RELEASE | XCB_EVENT_MASK_POINTER_MOTION |
      XCB_EVENT_MASK_ENTER_WINDOW;

  NativeWindow(Connection& connection, const RECT& bounds);
  ~NativeWindow();
  NativeWindow(const NativeWindow&) = delete;
  NativeWindow& operator=(const NativeWindow&) = delete;

  xcb_window_t id() const { return id_; }
  const std::shared_ptr<Canvas>& canvas() const { return canvas_; }

  // True when it has asked for another place or state.
  bool Show(const Appearance& appearance, const std::vector<Monitor>& monitors);
  void SetIcon(const Icon& icon);
  void SetCursor(xcb_cursor_t cursor);
  void RequestFocus();
  // Asks the server. Nothing while the window is hidden.
  std::optional<PlacementReport> ReadPlacement();

 private:
  // What a window manager is asked for.
  struct Placement {
    RECT bounds{};
    bool is_visible = false;
    bool has_frame = true;
    bool is_resizable = true;
    bool is_minimized = false;
    bool is_maximized = false;
    bool is_cut = false;  // the place is not the program's own choice
    bool is_fullscreen = false;
    bool is_topmost = false;
    bool is_dialog = false;
  };

  void MakeFit(Placement& wanted, const RECT& area) const;
  void SetTitle(const std::u16string& title);
  void SetHints(const Placement& wanted);
  void Map(const Placement& wanted);
  void Withdraw();
  void Change(const Placement& wanted);
  void MoveTo(const RECT& bounds);
  void AskForState(bool is_on, std::string_view state, std::string_view second_state = {});

  Connection& connection_;
  const xcb_window_t id_;
  const std::shared_ptr<Canvas> canvas_;  // a presenting thread may hold it longer
  std::optional<std::u16string> title_;
  bool accepts_files_ = false;
  uint64_t placement_number_ = 0;
  Placement placement_;  // as last asked for or read
};

}  // namespace compat::x11
