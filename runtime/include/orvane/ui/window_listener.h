// Those who hear of what happens to a window, on the UI thread. The window does not own them. From
// inside a call they may do anything to it: add and remove listeners, close it, delete it.
#pragma once

#include <orvane/ui/ui_event.h>

namespace orvane::ui {

// All are told, in the order in which they were added.
class WindowListener {
 public:
  virtual ~WindowListener() = default;

  // Followed by OnDpiChanged, OnResize and, if the window has the focus, OnGotFocus.
  virtual void OnOpened(UISetupEvent&) {}
  virtual void OnClosing(UIEvent&) {}
  virtual void OnDpiChanged(UISetupEvent&) {}
  virtual void OnResize(UISetupEvent&) {}
  virtual void OnGotFocus(UISetupEvent&) {}
  virtual void OnLostFocus(UISetupEvent&) {}
  virtual void OnFileDrop(FileDropEvent&) {}
};

// Told from the highest z-order down, of equals the latest first, until one sets `handled`.
class WindowInputListener {
 public:
  virtual ~WindowInputListener() = default;

  // Combinations with Alt, and F10, belong to the platform and do not arrive.
  virtual void OnKeyDown(KeyEvent&) {}
  virtual void OnKeyUp(KeyEvent&) {}
  virtual void OnKeyChar(KeyEvent&) {}
  virtual void OnMouseDown(MouseEvent&) {}
  virtual void OnMouseMove(MouseEvent&) {}
  virtual void OnMouseUp(MouseEvent&) {}
  virtual void OnMouseWheel(MouseEvent&) {}
  virtual void OnTouchEvent(TouchEvent&) {}
};

}  // namespace orvane::ui
