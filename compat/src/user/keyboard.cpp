// The keyboard, and the focus that it follows.
#include <errhandlingapi.h>
#include <winerror.h>

#include <utility>

#include "desktop.h"
#include "input.h"
#include "message_queue.h"
#include "polled_keys.h"

namespace compat {
namespace {

// With the lock held. A key that the program saw go down is seen to come up, whatever was pressed
// meanwhile.
bool IsSystemKey(const Desktop& all, const KeyReport& report) {
  // A held key is released the way it was pressed: if A went down alone and Alt followed, A still
  // ends with WM_KEYUP.
  if (!report.is_down && all.keys_reported[report.key]) return !all.keys_plain[report.key];
  // The key itself is compared too, because ReportKey asks before it stores the new state.
  const bool has_alt = all.keys_reported[VK_MENU] || report.key == VK_MENU;
  const bool has_control = all.keys_reported[VK_CONTROL] || report.key == VK_CONTROL;
  return report.key == VK_F10 || (has_alt && !has_control);
}

// With the lock held.
void KeepForPolling(Desktop& all) {
  constexpr size_t kMostKept = 32;
  // The oldest state makes room. Each entry is a full set of keys, so a short press may be lost,
  // but not where the keys ended up.
  if (all.keys_to_poll.size() == kMostKept) all.keys_to_poll.pop_front();
  all.keys_to_poll.push_back(all.keys_plain);
}

// Gives the window that had it.
HWND MoveFocus(HWND window) {
  HWND previous;
  bool ends_capture;
  {
    Desktop& all = desktop();
    std::lock_guard guard(all.lock);
    previous = std::exchange(all.focus, window);
    if (previous == window) return previous;
    // The capture goes with the focus of the window that held it. It is released below, outside
    // the lock, like the messages that follow.
    ends_capture = previous && all.capture == previous;
  }
  if (ends_capture) ReleaseCapture();
  if (previous) SendMessageW(previous, WM_KILLFOCUS, reinterpret_cast<WPARAM>(window), 0);
  if (window) SendMessageW(window, WM_SETFOCUS, reinterpret_cast<WPARAM>(previous), 0);
  return previous;
}

// Gives the window that keys went to.
HWND RedirectKeys(HWND window) {
  {
    std::lock_guard guard(desktop().lock);
    // focus_reported says where keys are posted. It changes at once, while focus waits until the
    // window's thread handles the change.
    if (desktop().focus_reported == window) return window;
  }
  // Must come before the exchange, so that the releases still go to the old window. It locks for
  // itself, hence the two separate guards.
  ReportKeysReleased();
  std::lock_guard guard(desktop().lock);
  // The releases above have just added states here. The next window starts with no keys held and
  // nothing waiting.
  desktop().keys_to_poll.clear();
  desktop().keys_polled.reset();
  return std::exchange(desktop().focus_reported, window);
}

void PostFocusChange(HWND window, bool is_gain) {
  const auto queue = window ? QueueOf(window) : nullptr;
  if (!queue) return;
  queue->PostChange(window, is_gain ? WM_SETFOCUS : WM_KILLFOCUS, [=] {
    // Tested when the change runs, not when it is posted. A window hidden meanwhile gets no focus,
    // and a late loss does not take it from another window.
    if (is_gain ? IsWindowVisible(window) : GetFocus() == window) {
      MoveFocus(is_gain ? window : nullptr);
    }
    // Windows choose their cursor by the focus, and the pointer may be resting.
    if (POINT pointer; GetCursorPos(&pointer) && WindowFromPoint(pointer) == window) {
      AskForCursor(window, WM_MOUSEMOVE);
    }
  });
}

}  // namespace

void ReportKey(const KeyReport& report) {
  HWND window;
  bool was_down, is_system_key;
  {
    Desktop& all = desktop();
    std::lock_guard guard(all.lock);
    window = all.focus_reported;
    // The old state and the kind of key have to be read before the two writes below.
    was_down = all.keys_reported[report.key];
    is_system_key = IsSystemKey(all, report);
    // Key 0 only writes characters, so it is never held.
    all.keys_reported[report.key] = report.is_down && report.key != 0;
    // A key pressed as a plain one stays plain through its repeats, even if Alt joins in; its
    // release clears it.
    all.keys_plain[report.key] = report.is_down && (all.keys_plain[report.key] || !is_system_key);
    // Repeats of a held key add no state to poll.
    if (was_down != report.is_down) KeepForPolling(all);
  }
  // Bits 0 to 15 count repetitions, 30 is the state before, 31 a release.
  const DWORD detail = 1 | DWORD{report.scan_code} << 16 |
                       DWORD{was_down || report.was_down} << 30 | DWORD{!report.is_down} << 31;
  const UINT message = (is_system_key ? WM_SYSKEYDOWN : WM_KEYDOWN) + (report.is_down ? 0 : 1);
  if (report.key != 0) PostInput(window, message, report.key, detail);
  if (is_system_key || !report.is_down) return;
  for (const WCHAR unit : report.characters) PostInput(window, WM_CHAR, unit, detail);
}

void ReportKeysReleased() {
  std::unique_lock guard(desktop().lock);
  // A copy, because ReportKey takes the lock itself and changes the set during the loop.
  const auto held = desktop().keys_reported;
  guard.unlock();
  for (size_t key = 0; key < held.size(); ++key) {
    if (held[key]) ReportKey({.key = static_cast<BYTE>(key), .is_down = false});
  }
}

std::optional<KeySet> PollKeys(const KeySet& watched) {
  if (!display().HasUser()) return std::nullopt;
  Desktop& all = desktop();
  std::lock_guard guard(all.lock);
  // No answer at all, as opposed to an empty set, which means that no watched key is down.
  if (!all.focus_reported) return std::nullopt;
  const KeySet before = all.keys_polled & watched;
  // Moves on until a watched key differs, so a press and release between two polls are both seen.
  // Watching A with {B}, {A, B}, {B} waiting, the first poll gives A and the next gives nothing.
  while (!all.keys_to_poll.empty() && (all.keys_polled & watched) == before) {
    all.keys_polled = all.keys_to_poll.front();
    all.keys_to_poll.pop_front();
  }
  return all.keys_polled & watched;
}

void ReportFocus(HWND window) {
  const HWND previous = RedirectKeys(window);
  if (previous == window) return;
  // Posted first, so windows of one queue see the loss before the gain.
  PostFocusChange(previous, /*is_gain=*/false);
  PostFocusChange(window, /*is_gain=*/true);
}

void ReportCloseRequest(HWND window) {
  PostInput(window, WM_CLOSE, 0, 0);
}

}  // namespace compat

HWND GetFocus() {
  HWND focus;
  {
    std::lock_guard guard(compat::desktop().lock);
    focus = compat::desktop().focus;
  }
  return focus && compat::QueueOf(focus) == compat::MessageQueue::OfThisThread() ? focus : nullptr;
}

HWND SetFocus(HWND handle) {
  if (handle) {
    compat::LockedWindow window(handle);
    if (!window || window->is_message_only) {
      SetLastError(ERROR_INVALID_WINDOW_HANDLE);
      return nullptr;
    }
  }
  // With a user the display is asked, and MoveFocus is not called here. The result is therefore
  // the focus as it stands after the request.
  if (handle && compat::display().HasUser()) {
    compat::display().RequestFocus(handle);
    return GetFocus();
  }
  // Without a user, or to clear the focus, both steps happen now: held keys are released to the
  // old window, then the focus moves and its messages are sent.
  compat::RedirectKeys(handle);
  return compat::MoveFocus(handle);
}

SHORT GetKeyState(int key) {
  std::lock_guard guard(compat::desktop().lock);
  return compat::desktop().keys_down[static_cast<size_t>(key) & 0xFF] ? SHORT{-0x8000} : SHORT{0};
}
