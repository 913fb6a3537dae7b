// What all threads of the window system share, under one lock: the windows and their classes, the
// focus and the pointer. Window procedures, the display and waits are never entered with it held.
#pragma once

#include <winuser.h>

#include <bitset>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "display.h"

namespace compat {

class MessageQueue;

struct WindowClass {
  ATOM atom;
  std::u16string name;
  WNDCLASSEXW description;
};

struct Window {
  HWND handle;
  std::shared_ptr<MessageQueue> queue;  // of the thread that made it
  std::shared_ptr<const WindowClass> window_class;
  WNDPROC procedure;
  HINSTANCE instance;
  bool is_message_only;
  DWORD style;
  DWORD ex_style;
  RECT bounds;                    // on the screen
  RECT normal_bounds;             // the same while neither minimised nor maximised
  uint64_t placement_number = 1;  // counts what the program has done to bounds and style
  std::u16string text;
  LONG_PTR user_data = 0;
  HICON icons[2] = {};  // small, big
  HMENU menu = nullptr;
  std::map<std::u16string, HANDLE> properties;
  bool accepts_files = false;
  bool needs_paint = false;
  bool knows_its_place = false;  // the first time it is shown it is told in any case
  bool is_being_destroyed = false;

  SIZE ClientSize() const;
};

struct Desktop {
  std::mutex lock;
  std::map<HWND, std::unique_ptr<Window>> windows;  // handles grow and are never used again
  std::vector<std::shared_ptr<const WindowClass>> classes;
  HWND focus = nullptr;           // as of the last message taken
  HWND focus_reported = nullptr;  // where the next key goes
  HWND capture = nullptr;
  POINT pointer{};
  HCURSOR cursor = LoadCursorW(nullptr, IDC_ARROW);
  int cursor_count = 0;                       // the cursor hides below 0
  std::bitset<256> keys_reported;             // as the user holds them
  std::bitset<256> keys_plain;                // of those, the ones that gave a WM_KEYDOWN
  std::bitset<256> keys_down;                 // as of the last message taken
  std::bitset<256> keys_polled;               // as PollKeys last gave them
  std::deque<std::bitset<256>> keys_to_poll;  // what keys_plain has been since

  // With the lock held: nothing refers to the window any more.
  void Erase(HWND window);
};
Desktop& desktop();

// The window behind a handle, with the lock held while this lives. Without such a window it is
// false and ERROR_INVALID_WINDOW_HANDLE the last error.
class LockedWindow {
 public:
  explicit LockedWindow(HWND handle);

  explicit operator bool() const { return window_; }
  Window* operator->() const { return window_; }
  Window& operator*() const { return *window_; }

 private:
  std::lock_guard<std::mutex> guard_;
  Window* window_;
};

// The queue of the window's thread; null when there is no such window.
std::shared_ptr<MessageQueue> QueueOf(HWND window);

// Passes the window's present look on to the display.
void ShowOnDisplay(HWND window);
void ShowIconOnDisplay(HWND window);

}  // namespace compat
