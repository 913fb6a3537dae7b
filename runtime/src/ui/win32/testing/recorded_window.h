// A window for tests that writes down its events as short texts, such as "down 41 shift" or
// "press 1 at 10,20". The thread that makes it is the UI thread.
#pragma once

#include <fmt/format.h>
#include <orvane/platform/filesystem.h>
#include <orvane/ui/win32_windowed_app_context.h>
#include <orvane/ui/window.h>

#include <algorithm>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace orvane::ui::testing {

using Events = std::vector<std::string>;

// Keeps one list of texts in order of arrival, from both listener interfaces. Tests compare these
// texts exactly, so a change of format here changes what they expect.
class RecordedWindow final : public WindowListener, public WindowInputListener {
 public:
  explicit RecordedWindow(std::string_view title = "Recorded", uint32_t width = 640,
                          uint32_t height = 480) {
    // The context must be ready before a window is made on it. Listening starts before the test
    // opens the window, so the events of the opening are recorded too.
    context_.Initialize();
    window_ = Window::Create(context_, title, width, height);
    window_->AddListener(this);
    window_->AddInputListener(this, 0);
  }

  // The arrow reaches the window and the dot reaches the record, as in window_->Open() and
  // window_.Take().
  Window* operator->() const { return window_.get(); }
  HWND hwnd() const { return static_cast<HWND>(window_->GetNativeWindowHandle()); }

  // Compares whole texts: "down 41" does not find "down 41 shift".
  bool Has(std::string_view event) const { return std::ranges::count(events_, event) != 0; }
  // Forgets all; gives those that begin with the text.
  Events Take(std::string_view beginning = "") {
    // Take("focus") leaves out "no focus", since the text must stand at the start.
    std::erase_if(events_, [&](const std::string& event) { return !event.starts_with(beginning); });
    return std::exchange(events_, {});
  }

 private:
  void OnOpened(UISetupEvent&) override { events_.push_back("opened"); }
  void OnClosing(UIEvent&) override { events_.push_back("closing"); }
  void OnGotFocus(UISetupEvent&) override { events_.push_back("focus"); }
  void OnLostFocus(UISetupEvent&) override { events_.push_back("no focus"); }
  void OnDpiChanged(UISetupEvent&) override {
    // Asks the window and not the event, so the text shows what the window answers while listeners
    // are being told.
    events_.push_back(fmt::format("dpi {}", window_->GetCurrentDpi()));
  }
  void OnResize(UISetupEvent&) override {
    events_.push_back(fmt::format("size {}x{}", window_->GetActualPhysicalWidth(),
                                  window_->GetActualPhysicalHeight()));
  }
  void OnFileDrop(FileDropEvent& event) override {
    events_.push_back("drop " + filesystem::PathToUtf8(event.path));
  }

  void OnKeyDown(KeyEvent& event) override {
    // A key that was down before is a repeat. The code has at least two hexadecimal digits: 13
    // gives "0D".
    events_.push_back(fmt::format("{} {:02X}{}{}{}", event.prev_state ? "again" : "down",
                                  event.key_code, event.shift_pressed ? " shift" : "",
                                  event.ctrl_pressed ? " ctrl" : "",
                                  event.alt_pressed ? " alt" : ""));
  }
  void OnKeyUp(KeyEvent& event) override {
    // Leaves out the modifiers, so "up 41" matches whether or not Shift is held.
    events_.push_back(fmt::format("up {:02X}", event.key_code));
  }
  void OnKeyChar(KeyEvent& event) override {
    // Here the code is a character: a small a gives "text 61", and two digits are a minimum, so
    // Cyrillic gives "text 446".
    events_.push_back(fmt::format("text {:02X}", event.key_code));
  }

  // The detail is a button's number or the distance of the wheel.
  void Record(std::string_view what, int32_t detail, const MouseEvent& event) {
    events_.push_back(fmt::format("{} {} at {},{}", what, detail, event.x, event.y));
  }
  void OnMouseDown(MouseEvent& event) override { Record("press", int32_t(event.button), event); }
  void OnMouseUp(MouseEvent& event) override { Record("release", int32_t(event.button), event); }
  void OnMouseWheel(MouseEvent& event) override { Record("wheel", event.scroll_y, event); }
  void OnMouseMove(MouseEvent& event) override {
    events_.push_back(fmt::format("move {},{}", event.x, event.y));
  }

  Win32WindowedAppContext context_{GetModuleHandleW(nullptr), SW_SHOWNORMAL};
  Events events_;
  // Declared last and so destroyed first: events during its destruction still find the list, and
  // the context outlives it.
  std::unique_ptr<Window> window_;
};

}  // namespace orvane::ui::testing
