// Monitors and their scaling.
#include <dwmapi.h>
#include <errhandlingapi.h>
#include <shellscalingapi.h>
#include <winerror.h>

#include "desktop.h"
#include "input.h"
#include "kernel/process/modules.h"
#include "kernel/result.h"
#include "message_queue.h"

namespace compat {
namespace {

// Monitors are known by their position in the display's list, counted from 1.
HMONITOR HandleOf(size_t index) {
  // Position 0 becomes 1, so a null handle never names a monitor.
  return reinterpret_cast<HMONITOR>(index + 1);
}
// Returns a pointer into the caller's list, so the caller has to keep that list while it uses the
// monitor.
const Monitor* MonitorOf(const std::vector<Monitor>& monitors, HMONITOR handle) {
  // A null handle wraps round to the largest index and fails the check below like other unknown
  // ones.
  const size_t index = reinterpret_cast<size_t>(handle) - 1;
  if (index < monitors.size()) return &monitors[index];
  SetLastError(ERROR_INVALID_MONITOR_HANDLE);
  return nullptr;
}

const BuiltInModule user32("user32.dll",
                           {
                               {"AdjustWindowRectExForDpi", &AdjustWindowRectExForDpi},
                               {"EnableNonClientDpiScaling", &EnableNonClientDpiScaling},
                               {"GetDpiForSystem", &GetDpiForSystem},
                               {"GetDpiForWindow", &GetDpiForWindow},
                           });
const BuiltInModule shcore("SHCore.dll", {{"GetDpiForMonitor", &GetDpiForMonitor}});

// Has `tell` run for each window on that window's own thread. The windows are collected first and
// posted to after the lock is released, since PostChange takes the lock itself.
void TellAllWindows(UINT message, const std::function<void(HWND)>& tell) {
  std::vector<std::pair<HWND, std::shared_ptr<MessageQueue>>> windows;
  {
    std::lock_guard guard(desktop().lock);
    for (const auto& [handle, window] : desktop().windows) {
      if (!window->is_message_only) windows.emplace_back(handle, window->queue);
    }
  }
  for (const auto& [handle, queue] : windows)
    queue->PostChange(handle, message, std::bind(tell, handle));
}

// The suggested rectangle keeps the logical size, unless the window's size is its monitor's.
void TellDpi(HWND window, UINT old_dpi, UINT dpi) {
  RECT rect;
  // The window may have gone between the posting of the change and its turn.
  if (!GetWindowRect(window, &rect)) return;
  const auto style = static_cast<DWORD>(GetWindowLongPtrW(window, GWL_STYLE));
  if (!(style & WS_MAXIMIZE) && !IsFullscreen(display().Monitors(), rect, style)) {
    const auto scale = [&](LONG length) {
      // Adding half the divisor rounds to the nearest: from 96 to 144 DPI, 301 becomes (43344 +
      // 48) / 96 = 452. The product is reckoned in 64 bits so that it cannot overflow.
      return static_cast<LONG>((int64_t{length} * dpi + old_dpi / 2) / old_dpi);
    };
    rect = RectAt({rect.left, rect.top}, {scale(WidthOf(rect)), scale(HeightOf(rect))});
  }
  const auto both = MAKELPARAM(static_cast<LONG>(dpi), static_cast<LONG>(dpi));
  // The message points to `rect` on this stack, which holds because SendMessageW returns only
  // after the procedure has.
  SendMessageW(window, WM_DPICHANGED, static_cast<WPARAM>(both), reinterpret_cast<LPARAM>(&rect));
}

}  // namespace

double RefreshRateOf(HMONITOR handle) {
  constexpr double kUsual = 60, kLeast = 10;
  const auto monitors = display().Monitors();
  const Monitor* const monitor = MonitorOf(monitors, handle);
  // An unknown monitor, or one that reports less than 10, counts as 60, so callers never get 0 to
  // divide by.
  return monitor && monitor->refresh_rate >= kLeast ? monitor->refresh_rate : kUsual;
}

void ReportMonitorChange() {
  TellAllWindows(WM_DISPLAYCHANGE, [](HWND window) {
    constexpr WPARAM kBitsPerPixel = 32;
    // The size is read when the window's thread gets to the change, not when it was posted.
    SendMessageW(window, WM_DISPLAYCHANGE, kBitsPerPixel,
                 MAKELPARAM(GetSystemMetrics(SM_CXSCREEN), GetSystemMetrics(SM_CYSCREEN)));
  });
}

void ReportDpiChange(UINT old_dpi, UINT dpi) {
  // Copies both values, as the function runs after this call has returned. `old_dpi` must not be
  // 0, because TellDpi divides by it.
  TellAllWindows(WM_DPICHANGED, [=](HWND window) { TellDpi(window, old_dpi, dpi); });
}

}  // namespace compat

BOOL EnumDisplayMonitors(HDC, const RECT*, MONITORENUMPROC callback, LPARAM data) {
  const auto monitors = compat::display().Monitors();
  for (size_t i = 0; i < monitors.size(); ++i) {
    // The callback gets a copy of the bounds, so writing to it does not alter the list. Returning
    // FALSE ends the enumeration.
    RECT bounds = monitors[i].bounds;
    if (!callback(compat::HandleOf(i), nullptr, &bounds, data)) return FALSE;
  }
  return TRUE;
}

BOOL GetMonitorInfoW(HMONITOR handle, MONITORINFO* information) {
  const auto monitors = compat::display().Monitors();
  const compat::Monitor* monitor = compat::MonitorOf(monitors, handle);
  if (!monitor) return FALSE;
  // Just the plain structure is filled; a caller that gives the size of a longer one is refused.
  if (information->cbSize != sizeof *information) return compat::Report(ERROR_INVALID_PARAMETER);
  *information = {
      .cbSize = sizeof *information,
      .rcMonitor = monitor->bounds,
      .rcWork = monitor->work_area,
      .dwFlags = handle == compat::HandleOf(0) ? MONITORINFOF_PRIMARY : 0,
  };
  return TRUE;
}

HMONITOR MonitorFromWindow(HWND handle, DWORD flags) {
  if (RECT bounds; GetWindowRect(handle, &bounds)) {
    const auto monitors = compat::display().Monitors();
    const size_t nearest = compat::NearestMonitor(monitors, bounds);
    // A window that touches no monitor still gets the nearest if asked for. Otherwise, as for a
    // handle without a rectangle, the flags choose between null and the first monitor.
    if (flags == MONITOR_DEFAULTTONEAREST ||
        compat::Intersection(monitors[nearest].bounds, bounds)) {
      return compat::HandleOf(nearest);
    }
  }
  return flags == MONITOR_DEFAULTTONULL ? nullptr : compat::HandleOf(0);
}

int GetSystemMetrics(int index) {
  // The first monitor in the list stands for the primary one, so the list must not be empty.
  const RECT bounds = compat::display().Monitors().front().bounds;
  switch (index) {
    case SM_CXSCREEN:
      return bounds.right - bounds.left;
    case SM_CYSCREEN:
      return bounds.bottom - bounds.top;
    default:
      return 0;
  }
}

BOOL SetProcessDpiAwarenessContext(DPI_AWARENESS_CONTEXT) {
  return TRUE;
}
// The DPI has no influence: the result is that of AdjustWindowRectEx.
BOOL AdjustWindowRectExForDpi(RECT* rect, DWORD style, BOOL has_menu, DWORD ex_style, UINT) {
  return AdjustWindowRectEx(rect, style, has_menu, ex_style);
}
// Changes nothing and just tells whether the window exists.
BOOL EnableNonClientDpiScaling(HWND handle) {
  return IsWindow(handle);
}

UINT GetDpiForSystem() {
  return compat::display().Monitors().front().dpi;
}

// The DPI is that of the monitor nearest to the window, so it can change as the window moves; 0
// means that the window has no rectangle to go by.
UINT GetDpiForWindow(HWND handle) {
  RECT bounds;
  if (!GetWindowRect(handle, &bounds)) return 0;
  const auto monitors = compat::display().Monitors();
  return monitors[compat::NearestMonitor(monitors, bounds)].dpi;
}

// The kind of DPI asked for makes no difference, and both directions get the same value. On
// failure the outputs are left as they were.
HRESULT GetDpiForMonitor(HMONITOR handle, MONITOR_DPI_TYPE, UINT* dpi_x, UINT* dpi_y) {
  const auto monitors = compat::display().Monitors();
  const compat::Monitor* monitor = compat::MonitorOf(monitors, handle);
  if (!monitor) return E_INVALIDARG;
  *dpi_x = *dpi_y = monitor->dpi;
  return S_OK;
}

// Refuses every attribute with the error for composition being off.
HRESULT DwmSetWindowAttribute(HWND, DWORD, LPCVOID, DWORD) {
  return DWM_E_COMPOSITIONDISABLED;
}
