// A top-level window and those who hear of what happens to it. This is the least of one, until the
// real window is there: it opens, closes and passes key presses on, and shows no picture. All of it
// is for the UI thread.
#pragma once

#include <orvane/core/cvar.h>
#include <windows.h>

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

ORVANE_CVAR_DECLARE(bool, fullscreen);

namespace orvane::ui {

class Presenter;
class Window;
class WindowedAppContext;

struct UIEvent {
  Window* target;
};
struct KeyEvent : UIEvent {
  uint16_t key_code;  // a virtual-key code
  bool handled = false;
};

class WindowListener {
 public:
  virtual ~WindowListener() = default;
  virtual void OnClosing(UIEvent&) {}
};

class WindowInputListener {
 public:
  virtual ~WindowInputListener() = default;
  virtual void OnKeyDown(KeyEvent&) {}
};

class Window {
 public:
  // Not open yet. Sizes are in logical pixels.
  static std::unique_ptr<Window> Create(WindowedAppContext& app_context, std::string_view title,
                                        uint32_t default_width, uint32_t default_height);
  ~Window();
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;

  bool Open();
  void SetTitle(std::string_view title);
  void SetFullscreen(bool fullscreen) { fullscreen_ = fullscreen; }
  bool IsFullscreen() const { return fullscreen_; }
  HWND native_window() const { return native_window_; }  // null while it is not open

  void AddListener(WindowListener* listener);
  void RemoveListener(WindowListener* listener);
  // The highest hears of an event first and may keep it from the others.
  void AddInputListener(WindowInputListener* listener, size_t z_order);
  void RemoveInputListener(WindowInputListener* listener);

  void SetPresenter(Presenter* presenter);

 private:
  Window(std::string_view title, uint32_t width, uint32_t height)
      : title_(title), width_(width), height_(height) {}
  static LRESULT CALLBACK WindowClassProc(HWND window, UINT message, WPARAM wparam, LPARAM lparam);
  void Close();
  void PressKey(uint16_t key_code);

  std::string title_;
  uint32_t width_;
  uint32_t height_;
  bool fullscreen_ = false;
  HWND native_window_ = nullptr;
  std::vector<WindowListener*> listeners_;
  std::multimap<size_t, WindowInputListener*> input_listeners_;
  Presenter* presenter_ = nullptr;
};

}  // namespace orvane::ui
