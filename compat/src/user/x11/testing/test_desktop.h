// A desktop of its own for a test: an X server without a screen and a window manager, with a user
// who does as told. Link the area compat_test_desktop. This header needs none of X11's.
//
// While it lives, DISPLAY names it: windows of this process open there, and so do those of programs
// that the test starts. Make it before the windows and destroy it after them. All other tests run
// without DISPLAY.
//
//   compat::TestDesktop desktop;
//   window->Open();
//   const auto id = desktop.AwaitWindow("Title");
//   desktop.Press("shift+a");
//   ASSERT_TRUE(compat::Await([&] { return text == u"A"; }));
//   desktop.SaveScreenshot(id, "window.png");
//
// The window manager is openbox, or the command in VEYRA_WINDOW_MANAGER, such as metacity.
//
// What goes wrong with the desktop itself throws std::runtime_error.
#pragma once

#include <compat/image.h>
#include <windef.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

namespace compat {
namespace x11 {
class Connection;
}

// Dispatches the calling thread's messages until the condition holds. False after three minutes.
[[nodiscard]] bool Await(const std::function<bool()>& condition);

struct TestDesktopOptions {
  SIZE size{1920, 1080};
  int depth = 24;
  bool has_window_manager = true;
  bool has_shared_memory = true;
};

class TestDesktop {
 public:
  using WindowId = uint32_t;  // the server's, as its tools take it

  explicit TestDesktop(const TestDesktopOptions& options = {});
  ~TestDesktop();
  TestDesktop(const TestDesktop&) = delete;
  TestDesktop& operator=(const TestDesktop&) = delete;

  const std::string& name() const { return name_; }  // the value of DISPLAY
  // A shell command, such as xdotool, wmctrl, xprop, xrandr or setxkbmap; gives its output.
  std::string Run(const std::string& command) const;
  // As when the user's session crashes.
  void EndServer();
  // A window manager that is as slow as the test likes, and one that crashes.
  void PauseWindowManager() const;
  void ResumeWindowManager() const;
  // Until it is through with all that the server has sent it so far.
  void AwaitWindowManager() const;
  void EndWindowManager();

  // A window that shows and whose title begins with that, or 0.
  WindowId FindWindow(std::string_view title) const;
  // Awaits it, and that it or a window inside it has the focus.
  WindowId AwaitWindow(std::string_view title) const;
  WindowId FocusedWindow() const;
  RECT BoundsOf(WindowId window) const;                          // of its inside, on the screen
  bool HasState(WindowId window, std::string_view state) const;  // "_NET_WM_STATE_FULLSCREEN"

  // Keys as xdotool names them, one after the other: "Return", "alt+F4", "a b c".
  void Press(const std::string& keys) const;
  // Presses the keys again and again until a program asks for the clipboard. The text arrives once,
  // after all of those keys and before any later ones.
  void Paste(std::string_view text, const std::string& keys) const;
  // Positions are within the window. Buttons: 1 left, 2 middle, 3 right, 4 and 5 the wheel.
  void MovePointer(WindowId window, POINT position) const;
  void Click(WindowId window, POINT position, int button = 1) const;
  void Close(WindowId window) const;  // by its close button
  // Drags a text/uri-list onto it. Whether the window took it.
  bool Drop(WindowId window, std::string_view uri_list) const;

  // What the server shows of the window, which must lie on the screen; of all of it for 0. Opaque.
  Image Screenshot(WindowId window = 0) const;
  void SaveScreenshot(WindowId window, const std::string& png_path) const;
  uint32_t PixelAt(WindowId window, POINT position) const;  // 0xRRGGBB
  bool IsCursorVisible() const;

 private:
  // A process that ends with this, or with the test's if that crashes.
  class Child;

  void StartServer(const TestDesktopOptions& options);
  void StartWindowManager();
  WindowId FindWindowBelow(WindowId parent, std::string_view title) const;
  Image ReadPixels(WindowId window, const RECT& area) const;

  std::string name_;
  std::unique_ptr<Child> server_;
  std::unique_ptr<Child> window_manager_;
  std::unique_ptr<x11::Connection> connection_;
};

}  // namespace compat
