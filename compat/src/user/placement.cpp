// Where windows are and whether they show.
#include <errhandlingapi.h>
#include <winerror.h>

#include <algorithm>
#include <optional>

#include "desktop.h"
#include "input.h"
#include "kernel/result.h"
#include "message_queue.h"

namespace compat {
namespace {

// The state of a window before a change, to find out what there is to tell.
struct Before {
  // Taken under the lock and before the first change, since Announce finds out what happened by
  // comparing with it.
  explicit Before(const Window& window)
      : bounds(window.bounds), style(window.style), knew_its_place(window.knows_its_place) {}

  RECT bounds;
  DWORD style;
  // Turns true when the window is first shown. Announce then reports size and place even if the
  // numbers are the same.
  bool knew_its_place;
};

// Tells the window what a change did, and the display unless the change is its own.
void Announce(HWND handle, const Before& before, From from = From::kProgram) {
  RECT bounds;
  SIZE size;
  WPARAM kind = SIZE_RESTORED;
  bool moved, resized;
  {
    // What the messages need is copied out in this block, so that the window procedure does not
    // run while the window is locked.
    LockedWindow window(handle);
    if (!window) return;
    bounds = window->bounds;
    size = window->ClientSize();
    if (window->style & WS_MINIMIZE) {
      kind = SIZE_MINIMIZED;
    } else if (window->style & WS_MAXIMIZE) {
      kind = SIZE_MAXIMIZED;
    }
    // A window made at its final bounds and then shown has not changed a number, but must still
    // hear of its first size and place.
    const bool is_first = window->knows_its_place && !before.knew_its_place;
    moved = is_first || bounds.left != before.bounds.left || bounds.top != before.bounds.top;
    // The state bits count as well, because minimizing leaves the bounds alone: the old and new
    // style then differ in WS_MINIMIZE, and WM_SIZE goes out with SIZE_MINIMIZED.
    resized = is_first || WidthOf(bounds) != WidthOf(before.bounds) ||
              HeightOf(bounds) != HeightOf(before.bounds) ||
              ((window->style ^ before.style) & (WS_MINIMIZE | WS_MAXIMIZE));
    // Makes reports about the earlier placement stale, and ApplyPlacement drops them. Changes by
    // the user leave the number alone, so several reports in a row stay valid.
    if (from == From::kProgram && (moved || resized || window->style != before.style)) {
      ++window->placement_number;
    }
    const bool appeared = (window->style & ~before.style) & WS_VISIBLE;
    constexpr UINT kRedraw = CS_HREDRAW | CS_VREDRAW;
    // Appearing always calls for a paint, a new size only if the class asks for it with one of the
    // redraw styles.
    if (appeared || (resized && window->window_class->description.style & kRedraw)) {
      window->needs_paint = true;
      window->queue->Wake();
    }
  }
  if (from == From::kProgram) ShowOnDisplay(handle);
  // Both messages carry the values copied above, even if the handler of WM_SIZE moves the window
  // again. Coordinates are cut to 16 bits each, so a left of -5 travels as 0xFFFB.
  if (resized) SendMessageW(handle, WM_SIZE, kind, MAKELPARAM(size.cx, size.cy));
  if (moved) SendMessageW(handle, WM_MOVE, 0, MAKELPARAM(bounds.left, bounds.top));
}

// The state is 0, WS_MINIMIZE or WS_MAXIMIZE and replaces the one before. Minimizing keeps the
// bounds; maximizing takes the work area and leaves normal_bounds as they are, so that state 0 can
// bring them back.
void SetState(Window& window, DWORD state, const RECT& work_area) {
  window.style = (window.style & ~(WS_MINIMIZE | WS_MAXIMIZE)) | state;
  if (state != WS_MINIMIZE) {
    window.bounds = state == WS_MAXIMIZE ? work_area : window.normal_bounds;
  }
}

// Finds the window's rectangle through GetWindowRect, which locks the window itself, so call this
// before locking. For an unknown handle the rectangle stays empty at 0,0 and the monitor nearest
// to that is used.
RECT WorkAreaFor(HWND handle) {
  RECT bounds{};
  GetWindowRect(handle, &bounds);
  const auto monitors = display().Monitors();
  return monitors[NearestMonitor(monitors, bounds)].work_area;
}

bool Activates(int command) {
  return command != SW_HIDE && command != SW_SHOWNOACTIVATE && command != SW_SHOWNA &&
         command != SW_MINIMIZE;
}

// Carries out what the display reported, once the queue of the window gets to it.
void ApplyPlacement(HWND handle, const PlacementReport& report) {
  std::optional<Before> before;
  {
    LockedWindow window(handle);
    // The program has changed the window since the report was made. With a report numbered 4 and a
    // window now at 5, applying it would undo the program's change.
    if (!window || window->placement_number != report.placement_number) return;
    before.emplace(*window);
    // Must come before SetState, which copies normal_bounds for state 0. For a maximized window
    // the reported bounds serve as the work area instead, and normal_bounds keep the size to
    // restore.
    if (report.state == 0) window->normal_bounds = report.bounds;
    SetState(*window, report.state, report.bounds);
  }
  Announce(handle, *before, From::kUser);
}

}  // namespace

void ReportPlacement(HWND handle, const PlacementReport& report) {
  if (const auto queue = QueueOf(handle)) {
    // The report is copied into the change, as it runs after the caller's own may be gone.
    queue->PostChange(handle, WM_MOVE, [=] { ApplyPlacement(handle, report); });
  }
}

void ReportBounds(HWND handle, const RECT& bounds) {
  PlacementReport report{.bounds = bounds};
  // Takes the number of this moment, so only a change by the program between now and
  // ApplyPlacement makes the report stale. The window is unlocked again at the end of this
  // statement.
  if (const LockedWindow window{handle}) report.placement_number = window->placement_number;
  ReportPlacement(handle, report);
}

}  // namespace compat

// Sends WM_SHOWWINDOW first, then changes style and state under the lock, then announces the
// result and moves the focus. Returns whether the window was visible before, not whether the call
// worked.
BOOL ShowWindow(HWND handle, int command) {
  using namespace compat;
  const RECT work_area = WorkAreaFor(handle);
  const bool show = command != SW_HIDE;
  const bool was_visible = IsWindowVisible(handle);
  if (show != was_visible) SendMessageW(handle, WM_SHOWWINDOW, show, 0);

  std::optional<Before> before;
  bool had_focus;
  {
    LockedWindow window(handle);
    // The handler of WM_SHOWWINDOW may have destroyed the window.
    if (!window) return was_visible;
    before.emplace(*window);
    // Or will have it with the next message, which then finds the window hidden.
    had_focus = desktop().focus == handle || desktop().focus_reported == handle;
    if (show) {
      window->style |= WS_VISIBLE;
      window->knows_its_place = true;
    } else {
      window->style &= ~WS_VISIBLE;
    }
    // SW_SHOW, SW_SHOWNA and SW_HIDE have no case and keep the state: a minimized window shown
    // with SW_SHOW stays minimized.
    switch (command) {
      case SW_SHOWNORMAL:
      case SW_SHOWNOACTIVATE:
      case SW_RESTORE:
      case SW_SHOWDEFAULT:
        SetState(*window, 0, work_area);
        break;
      case SW_SHOWMAXIMIZED:
        SetState(*window, WS_MAXIMIZE, work_area);
        break;
      case SW_SHOWMINIMIZED:
      case SW_MINIMIZE:
        SetState(*window, WS_MINIMIZE, work_area);
        break;
    }
  }
  Announce(handle, *before);
  if (Activates(command)) SetFocus(handle);
  // Does not clash with the line above, since SW_HIDE is not among the commands that activate.
  if (!show && had_focus) SetFocus(nullptr);
  return was_visible;
}

BOOL IsWindowVisible(HWND handle) {
  compat::LockedWindow window(handle);
  // A minimized window counts as visible, because only the style bit is asked.
  return window && window->style & WS_VISIBLE;
}

BOOL SetWindowPos(HWND handle, HWND, int x, int y, int width, int height, UINT flags) {
  using namespace compat;
  std::optional<Before> before;
  {
    LockedWindow window(handle);
    if (!window) return FALSE;
    before.emplace(*window);
    RECT& bounds = window->bounds;
    // The size comes first, since the move below keeps whatever size it finds. From {10, 10, 110,
    // 60}, a size of 200 by 100 gives {10, 10, 210, 110}, and a move to 50, 0 then gives {50, 0,
    // 250, 100}.
    if (!(flags & SWP_NOSIZE)) {
      bounds.right = bounds.left + std::max(width, 0);
      bounds.bottom = bounds.top + std::max(height, 0);
    }
    if (!(flags & SWP_NOMOVE)) {
      bounds = {x, y, x + WidthOf(bounds), y + HeightOf(bounds)};
    }
    // Bounds set while minimized or maximized are not what a restore should return to.
    if (!(window->style & (WS_MINIMIZE | WS_MAXIMIZE))) window->normal_bounds = bounds;
    // A new frame counts as a change even if neither bounds nor style differ here, so older
    // reports from the display are dropped.
    if (flags & SWP_FRAMECHANGED) ++window->placement_number;
  }
  Announce(handle, *before);
  // Hiding wins if both flags are given. ShowWindow makes its own comparison, so the visibility is
  // announced apart from the bounds.
  if (flags & SWP_HIDEWINDOW) {
    ShowWindow(handle, SW_HIDE);
  } else if (flags & SWP_SHOWWINDOW) {
    ShowWindow(handle, flags & SWP_NOACTIVATE ? SW_SHOWNA : SW_SHOW);
  } else if (!(flags & SWP_NOACTIVATE) && IsWindowVisible(handle)) {
    SetFocus(handle);
  }
  return TRUE;
}

BOOL GetWindowPlacement(HWND handle, WINDOWPLACEMENT* placement) {
  if (placement->length != sizeof *placement) return compat::Report(ERROR_INVALID_PARAMETER);
  compat::LockedWindow window(handle);
  if (!window) return FALSE;
  UINT show = SW_SHOWNORMAL;
  if (window->style & WS_MAXIMIZE) show = SW_SHOWMAXIMIZED;
  // Asked last, so that minimized wins if both bits are set.
  if (window->style & WS_MINIMIZE) show = SW_SHOWMINIMIZED;
  *placement = {
      .length = sizeof *placement,
      .showCmd = show,
      .ptMinPosition = {-1, -1},
      .ptMaxPosition = {-1, -1},
      .rcNormalPosition = window->normal_bounds,
  };
  return TRUE;
}

BOOL SetWindowPlacement(HWND handle, const WINDOWPLACEMENT* placement) {
  if (placement->length != sizeof *placement) return compat::Report(ERROR_INVALID_PARAMETER);
  std::optional<compat::Before> before;
  {
    compat::LockedWindow window(handle);
    if (!window) return FALSE;
    before.emplace(*window);
    window->normal_bounds = placement->rcNormalPosition;
    // A minimized or maximized window only remembers the new rectangle. It takes it when a command
    // such as SW_SHOWNORMAL below restores it.
    if (!(window->style & (WS_MINIMIZE | WS_MAXIMIZE))) window->bounds = window->normal_bounds;
  }
  compat::Announce(handle, *before);
  ShowWindow(handle, static_cast<int>(placement->showCmd));
  return TRUE;
}

BOOL GetWindowRect(HWND handle, RECT* rect) {
  compat::LockedWindow window(handle);
  // On failure the rectangle is left untouched; WorkAreaFor relies on that.
  if (window) *rect = window->bounds;
  return static_cast<bool>(window);
}

BOOL GetClientRect(HWND handle, RECT* rect) {
  compat::LockedWindow window(handle);
  if (!window) return FALSE;
  const SIZE size = window->ClientSize();
  *rect = {0, 0, size.cx, size.cy};
  return TRUE;
}

BOOL ClientToScreen(HWND handle, POINT* point) {
  RECT bounds;
  if (!GetWindowRect(handle, &bounds)) return FALSE;
  *point = {point->x + bounds.left, point->y + bounds.top};
  return TRUE;
}

BOOL ScreenToClient(HWND handle, POINT* point) {
  RECT bounds;
  if (!GetWindowRect(handle, &bounds)) return FALSE;
  *point = {point->x - bounds.left, point->y - bounds.top};
  return TRUE;
}

// Leaves the rectangle as it is, in keeping with ClientToScreen, which counts no frame either.
BOOL AdjustWindowRectEx(RECT*, DWORD, BOOL, DWORD) {
  return TRUE;
}

BOOL InvalidateRect(HWND handle, const RECT*, BOOL) {
  compat::LockedWindow window(handle);
  if (!window) return FALSE;
  // Only marks the window and wakes its thread; nothing is painted during this call.
  window->needs_paint = true;
  window->queue->Wake();
  return TRUE;
}

// A window is painted as a whole, so a part of it changes nothing.
BOOL ValidateRect(HWND handle, const RECT* rect) {
  compat::LockedWindow window(handle);
  if (!window) return FALSE;
  const SIZE size = window->ClientSize();
  // For a client area of 800 by 600, {0, 0, 800, 600} or larger clears the mark, while {0, 0, 400,
  // 600} leaves it set. No rectangle means the whole window.
  if (!rect ||
      (rect->left <= 0 && rect->top <= 0 && rect->right >= size.cx && rect->bottom >= size.cy)) {
    window->needs_paint = false;
  }
  return TRUE;
}

BOOL UpdateWindow(HWND handle) {
  bool paint;
  {
    compat::LockedWindow window(handle);
    if (!window) return FALSE;
    paint = window->needs_paint;
  }
  // Goes straight to the window procedure. The mark is not cleared here but by ValidateRect, which
  // DefWindowProcW calls for WM_PAINT.
  if (paint) SendMessageW(handle, WM_PAINT, 0, 0);
  return TRUE;
}
