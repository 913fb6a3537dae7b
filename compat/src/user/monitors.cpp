// Monitors, their scaling, and message boxes: what the display itself answers.
#include <dwmapi.h>
#include <errhandlingapi.h>
#include <shellscalingapi.h>
#include <winerror.h>

#include "desktop.h"
#include "kernel/process/modules.h"
#include "kernel/result.h"

namespace compat {
namespace {

// Monitors are known by their position in the display's list, counted from 1.
HMONITOR HandleOf(size_t index) {
  return reinterpret_cast<HMONITOR>(index + 1);
}
const Monitor* MonitorOf(const std::vector<Monitor>& monitors, HMONITOR handle) {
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

}  // namespace
}  // namespace compat

BOOL EnumDisplayMonitors(HDC, const RECT*, MONITORENUMPROC callback, LPARAM data) {
  const auto monitors = compat::display().Monitors();
  for (size_t i = 0; i < monitors.size(); ++i) {
    RECT bounds = monitors[i].bounds;
    if (!callback(compat::HandleOf(i), nullptr, &bounds, data)) return FALSE;
  }
  return TRUE;
}

BOOL GetMonitorInfoW(HMONITOR handle, MONITORINFO* information) {
  const auto monitors = compat::display().Monitors();
  const compat::Monitor* monitor = compat::MonitorOf(monitors, handle);
  if (!monitor) return FALSE;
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
  RECT bounds;
  if (!GetWindowRect(handle, &bounds)) {
    return flags == MONITOR_DEFAULTTONULL ? nullptr : compat::HandleOf(0);
  }
  return compat::HandleOf(compat::NearestMonitor(compat::display().Monitors(), bounds));
}

int GetSystemMetrics(int index) {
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
BOOL AdjustWindowRectExForDpi(RECT* rect, DWORD style, BOOL has_menu, DWORD ex_style, UINT) {
  return AdjustWindowRectEx(rect, style, has_menu, ex_style);
}
BOOL EnableNonClientDpiScaling(HWND handle) {
  return IsWindow(handle);
}

UINT GetDpiForSystem() {
  return compat::display().Monitors().front().dpi;
}

UINT GetDpiForWindow(HWND handle) {
  RECT bounds;
  if (!GetWindowRect(handle, &bounds)) return 0;
  const auto monitors = compat::display().Monitors();
  return monitors[compat::NearestMonitor(monitors, bounds)].dpi;
}

HRESULT GetDpiForMonitor(HMONITOR handle, MONITOR_DPI_TYPE, UINT* dpi_x, UINT* dpi_y) {
  const auto monitors = compat::display().Monitors();
  const compat::Monitor* monitor = compat::MonitorOf(monitors, handle);
  if (!monitor) return E_INVALIDARG;
  *dpi_x = *dpi_y = monitor->dpi;
  return S_OK;
}

int MessageBoxW(HWND, LPCWSTR text, LPCWSTR caption, UINT type) {
  return compat::display().ShowMessageBox(text ? text : u"", caption ? caption : u"", type);
}

BOOL MessageBeep(UINT) {
  compat::display().Beep();
  return TRUE;
}

HRESULT DwmSetWindowAttribute(HWND, DWORD, LPCVOID, DWORD) {
  return DWM_E_COMPOSITIONDISABLED;
}
