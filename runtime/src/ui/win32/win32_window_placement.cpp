// Where a Win32 window is and how large: DPI, monitors and fullscreen.
#include <algorithm>
#include <utility>
#include <vector>

#include "ui/win32/win32_menu_item.h"
#include "ui/win32/win32_window.h"

namespace orvane::ui {
namespace {

LONG WidthOf(const RECT& rect) {
  return rect.right - rect.left;
}
LONG HeightOf(const RECT& rect) {
  return rect.bottom - rect.top;
}

// The length has to be filled in before the call, or Windows refuses the structure. The same holds
// for cbSize below.
std::optional<WINDOWPLACEMENT> PlacementOf(HWND hwnd) {
  WINDOWPLACEMENT placement{.length = sizeof placement};
  return GetWindowPlacement(hwnd, &placement) ? std::optional(placement) : std::nullopt;
}

std::optional<MONITORINFO> InformationOf(HMONITOR monitor) {
  MONITORINFO information{.cbSize = sizeof information};
  return GetMonitorInfoW(monitor, &information) ? std::optional(information) : std::nullopt;
}

DWORD StyleOf(HWND hwnd, int index) {
  return static_cast<DWORD>(GetWindowLongPtrW(hwnd, index));
}

// EnumDisplayMonitors hands the vector through as an LPARAM. Returning TRUE makes it go on to the
// next monitor.
BOOL CALLBACK CollectMonitor(HMONITOR monitor, HDC, RECT*, LPARAM monitors) {
  reinterpret_cast<std::vector<HMONITOR>*>(monitors)->push_back(monitor);
  return TRUE;
}

}  // namespace

// Without the per-monitor functions the DPI is read from the screen's device context, and without
// that it is the reference DPI.
uint32_t Win32Window::QuerySystemDpi() const {
  if (context_.per_monitor_dpi_windows_available()) return context_.get_dpi_for_system()();
  const HDC screen = GetDC(nullptr);
  if (!screen) return GetReferenceDpi();
  const int dpi = GetDeviceCaps(screen, LOGPIXELSX);
  ReleaseDC(nullptr, screen);
  return static_cast<uint32_t>(dpi);
}

// Asks the most exact source there is: the window itself, then the nearest monitor, then the
// system. Before the window exists only the system's answer is possible.
uint32_t Win32Window::QueryWindowDpi() const {
  if (hwnd_ && context_.per_monitor_dpi_windows_available()) {
    return context_.get_dpi_for_window()(hwnd_);
  }
  if (hwnd_ && context_.per_monitor_dpi_query_available()) {
    const HMONITOR monitor = MonitorFromWindow(hwnd_, MONITOR_DEFAULTTONEAREST);
    UINT x, y;
    if (SUCCEEDED(context_.get_dpi_for_monitor()(monitor, MDT_EFFECTIVE_DPI, &x, &y))) return x;
  }
  return QuerySystemDpi();
}

// Grows a client rectangle to that of the whole window. It calculates with dpi_, so a new DPI has
// to be stored there before sizes are asked for.
void Win32Window::AdjustRectForFrame(RECT& rect, DWORD style, DWORD extended_style) const {
  const bool has_menu = GetMainMenu();
  if (context_.per_monitor_dpi_windows_available()) {
    context_.adjust_window_rect_ex_for_dpi()(&rect, style, has_menu, extended_style, dpi_);
  } else {
    AdjustWindowRectEx(&rect, style, has_menu, extended_style);
  }
}

Win32Window::Size Win32Window::FrameSize() const {
  // An empty client area grows to just the frame: if it becomes -8, -31, 8, 8, the frame adds 16
  // by 39. The styles are read from the window, so the answer changes once SetFramed has run.
  RECT insets{};
  AdjustRectForFrame(insets, StyleOf(hwnd_, GWL_STYLE), StyleOf(hwnd_, GWL_EXSTYLE));
  return {static_cast<uint32_t>(WidthOf(insets)), static_cast<uint32_t>(HeightOf(insets))};
}

Win32Window::Size Win32Window::RestoredClientSize(const WINDOWPLACEMENT& placement) const {
  const auto inside = [](LONG length, uint32_t frame) {
    // The subtraction is done in 64 bits and stops at zero: a length of 10 with a frame of 16
    // gives 0, where unsigned arithmetic would wrap to a huge size.
    return static_cast<uint32_t>(std::max<int64_t>(int64_t{length} - frame, 0));
  };
  const Size frame = FrameSize();
  return {inside(WidthOf(placement.rcNormalPosition), frame.width),
          inside(HeightOf(placement.rcNormalPosition), frame.height)};
}

// The inverse of RestoredClientSize: the top left corner stays and the other one moves to fit the
// client area plus the present frame.
void Win32Window::SetRestoredClientSize(WINDOWPLACEMENT& placement, Size size) const {
  const Size frame = FrameSize();
  RECT& rect = placement.rcNormalPosition;
  rect.right = rect.left + static_cast<LONG>(size.width + frame.width);
  rect.bottom = rect.top + static_cast<LONG>(size.height + frame.height);
}

Win32Window::Size Win32Window::DesiredPhysicalSize() const {
  return {SizeToPhysical(GetDesiredLogicalWidth()), SizeToPhysical(GetDesiredLogicalHeight())};
}

// A new window was sized for the system's DPI, which need not be that of its monitor.
void Win32Window::AdoptWindowDpi() {
  const uint32_t dpi = QueryWindowDpi();
  // The exchange stores the new DPI before anything is measured, as the frame below is calculated
  // with it. An unchanged DPI needs no resizing.
  if (std::exchange(dpi_, dpi) == dpi) return;
  if (auto placement = PlacementOf(hwnd_)) {
    SetRestoredClientSize(*placement, DesiredPhysicalSize());
    // SetWindowPlacement also applies a show state; hiding keeps the window from appearing at this
    // point.
    placement->showCmd = SW_HIDE;
    SetWindowPlacement(hwnd_, &*placement);
  }
}

// Monitors are counted from 1 in the order of enumeration. Zero, a negative number or one beyond
// the last monitor leaves the window where it is.
void Win32Window::MoveToConfiguredMonitor() {
  const int32_t number = cvars::monitor();
  if (number <= 0) return;
  std::vector<HMONITOR> monitors;
  EnumDisplayMonitors(nullptr, nullptr, &CollectMonitor, reinterpret_cast<LPARAM>(&monitors));
  if (static_cast<size_t>(number) > monitors.size()) return;
  const auto monitor = InformationOf(monitors[static_cast<size_t>(number) - 1]);
  RECT window;
  if (!monitor || !GetWindowRect(hwnd_, &window)) return;
  const RECT& work = monitor->rcWork;
  // Centres the window in the work area: 1920 wide with a window of 1296 gives an offset of 312. A
  // window that is larger gets a negative offset and sticks out on both sides alike.
  SetWindowPos(hwnd_, nullptr, work.left + (WidthOf(work) - WidthOf(window)) / 2,
               work.top + (HeightOf(work) - HeightOf(window)) / 2, 0, 0,
               SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
}

void Win32Window::ReportMonitor(bool old_monitor_potentially_disconnected) {
  MonitorUpdateEvent event{{{this}}, old_monitor_potentially_disconnected};
  OnMonitorUpdate(event);
}

// Uses the restored rectangle and not the present one, so that a maximized or minimized window
// keeps the size it will return to.
void Win32Window::RefreshDesiredSize() {
  const auto placement = PlacementOf(hwnd_);
  if (!placement) return;
  const Size size = RestoredClientSize(*placement);
  OnDesiredLogicalSizeUpdate(SizeToLogical(size.width), SizeToLogical(size.height));
}

void Win32Window::RefreshSizeFromPlatform(Receiver& receiver) {
  // During a change of several steps the call is only noted, and EndOwnChange repeats it once the
  // depth is back at zero.
  is_size_refresh_pending_ = own_change_depth_ != 0;
  if (is_size_refresh_pending_ || !hwnd_) return;
  ReportMonitor(/*old_monitor_potentially_disconnected=*/false);
  // The fullscreen size must not replace the desired one, which is for the window with its frame.
  if (!IsFullscreen()) RefreshDesiredSize();
  if (RECT client; GetClientRect(hwnd_, &client)) {
    // A client rectangle starts at 0, 0, so its right and bottom are the width and height.
    OnActualSizeUpdate(static_cast<uint32_t>(client.right), static_cast<uint32_t>(client.bottom),
                       receiver);
  }
}

void Win32Window::HandleDpiChange(const RECT* suggested_rect, Receiver& receiver) {
  dpi_ = QueryWindowDpi();
  UISetupEvent event{{this}};
  // Listeners hear of the DPI before the window is resized. They may close or destroy it, hence
  // the check before hwnd_ is used again.
  OnDpiChanged(event, receiver);
  if (receiver.IsWindowDestroyedOrClosed() || !suggested_rect) return;
  SetWindowPos(hwnd_, nullptr, suggested_rect->left, suggested_rect->top, WidthOf(*suggested_rect),
               HeightOf(*suggested_rect), SWP_NOZORDER | SWP_NOACTIVATE);
}

void Win32Window::EndOwnChange(Receiver& receiver) {
  // The receiver is asked first, because after a destruction not even the counter may be touched.
  // With nested changes only the outermost goes on: a depth of 2 drops to 1 and returns.
  if (receiver.IsWindowDestroyed() || --own_change_depth_ != 0) return;
  if (is_size_refresh_pending_) RefreshSizeFromPlatform(receiver);
  // The refresh runs listeners, so the window may be gone by now.
  if (receiver.IsWindowDestroyed()) return;
  if (std::exchange(is_repaint_pending_, false) && HasSurface()) RequestRepaint();
}

// Gives the window its frame and menu bar, or takes them away.
void Win32Window::SetFramed(bool framed, Receiver& receiver) {
  // Only the frame's bits are cleared or set; others, such as visibility, stay. Windows goes on
  // using the old frame until a SetWindowPos with SWP_FRAMECHANGED, which both callers do
  // afterwards.
  const DWORD frameless = StyleOf(hwnd_, GWL_STYLE) & ~WS_OVERLAPPEDWINDOW;
  SetWindowLongPtrW(hwnd_, GWL_STYLE, framed ? frameless | WS_OVERLAPPEDWINDOW : frameless);
  if (receiver.IsWindowDestroyedOrClosed() || !GetMainMenu()) return;
  SetMenu(hwnd_, framed ? Win32MenuItem::NativeMenuOf(GetMainMenu()) : nullptr);
}

void Win32Window::EnterFullscreenMode(Receiver& receiver) {
  const auto placement = PlacementOf(hwnd_);
  const auto monitor = InformationOf(MonitorFromWindow(hwnd_, MONITOR_DEFAULTTONEAREST));
  // Both answers are fetched before anything is altered, so a refusal leaves the window as it was.
  if (!placement || !monitor) {
    OnFullscreenRefused();
    return;
  }
  // This has to come before SetFramed: the client size is found by subtracting the frame that the
  // window has now.
  before_fullscreen_ = {dpi_, *placement, RestoredClientSize(*placement)};
  BeginOwnChange();
  SetFramed(false, receiver);
  if (!receiver.IsWindowDestroyedOrClosed()) {
    const RECT& screen = monitor->rcMonitor;
    SetWindowPos(hwnd_, HWND_TOP, screen.left, screen.top, WidthOf(screen), HeightOf(screen),
                 SWP_NOOWNERZORDER | SWP_FRAMECHANGED);
  }
  EndOwnChange(receiver);
}

void Win32Window::LeaveFullscreenMode(Receiver& receiver) {
  BeginOwnChange();
  // The frame comes back first, since SetRestoredClientSize adds the size of the present one.
  SetFramed(true, receiver);
  if (!receiver.IsWindowDestroyedOrClosed()) {
    auto [old_dpi, placement, size] = before_fullscreen_;
    dpi_ = QueryWindowDpi();
    // The window may have changed monitors or scaling while fullscreen. The client size is then
    // converted and a frame for the new DPI added, as scaling the old outer rectangle would scale
    // the frame too.
    if (dpi_ != old_dpi) {
      SetRestoredClientSize(placement, {ConvertSize(size.width, old_dpi, dpi_),
                                        ConvertSize(size.height, old_dpi, dpi_)});
    }
    // The saved show state would make a hidden window visible.
    if (!IsWindowVisible(hwnd_)) placement.showCmd = SW_HIDE;
    SetWindowPlacement(hwnd_, &placement);
  }
  if (!receiver.IsWindowDestroyedOrClosed()) {
    // Neither moves nor resizes; it only makes Windows work out the frame again for the styles set
    // above.
    SetWindowPos(hwnd_, nullptr, 0, 0, 0, 0,
                 SWP_NOSIZE | SWP_NOMOVE | SWP_NOZORDER | SWP_FRAMECHANGED | SWP_NOOWNERZORDER);
  }
  EndOwnChange(receiver);
}

void Win32Window::ApplyFullscreen(bool fullscreen) {
  Receiver receiver(this);
  fullscreen ? EnterFullscreenMode(receiver) : LeaveFullscreenMode(receiver);
}

}  // namespace orvane::ui
