/*
 * Holds the one Desktop that all threads share and looks up windows in it under its lock. What
 * goes to the display is first copied with the lock held, then passed on after the inner block has
 * released it.
 */
#include "desktop.h"

#include <errhandlingapi.h>
#include <winerror.h>

namespace compat {

Desktop& desktop() {
  // Never destroyed, so threads still running while the process exits can go on using it.
  static Desktop& instance = *new Desktop;
  return instance;
}

SIZE Window::ClientSize() const {
  if (style & WS_MINIMIZE) return {0, 0};
  return {WidthOf(bounds), HeightOf(bounds)};
}

// Takes the lock before the lookup and keeps it even when nothing is found. The mutex is not
// recursive, so a thread must not make a second one while the first lives.
LockedWindow::LockedWindow(HWND handle) : guard_(desktop().lock), window_(nullptr) {
  const auto found = desktop().windows.find(handle);
  if (found != desktop().windows.end()) {
    window_ = found->second.get();
  } else {
    SetLastError(ERROR_INVALID_WINDOW_HANDLE);
  }
}

void Desktop::Erase(HWND window) {
  for (HWND* const role : {&focus, &focus_reported, &capture}) {
    if (*role == window) *role = nullptr;
  }
  windows.erase(window);
}

// Returns a shared pointer copied under the lock, so the queue stays valid if the window is erased
// afterwards.
std::shared_ptr<MessageQueue> QueueOf(HWND handle) {
  LockedWindow window(handle);
  return window ? window->queue : nullptr;
}

void ShowOnDisplay(HWND handle) {
  Appearance appearance;
  {
    LockedWindow window(handle);
    if (!window || window->is_message_only) return;
    appearance = {.title = window->text,
                  .bounds = window->bounds,
                  .style = window->style,
                  .ex_style = window->ex_style,
                  .placement_number = window->placement_number,
                  .accepts_files = window->accepts_files};
  }
  display().Show(handle, appearance);
}

void ShowIconOnDisplay(HWND handle) {
  Icon icon;
  {
    LockedWindow window(handle);
    if (!window || window->is_message_only) return;
    // The first icon that is set wins: big, small, then the class's. With none, the display gets
    // an empty Icon.
    for (const HICON candidate : {window->icons[ICON_BIG], window->icons[ICON_SMALL],
                                  window->window_class->description.hIcon}) {
      if (!candidate) continue;
      icon = IconOf(candidate);
      break;
    }
  }
  display().SetIcon(handle, icon);
}

}  // namespace compat
