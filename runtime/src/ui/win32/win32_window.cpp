/*
 * Connects a portable window to a native one in both directions. Requests from the base class
 * become Win32 calls, and messages come through WindowClassProc to HandleMessage, which tells the
 * base class or the cursor. The object's address in the native window's user data is the link
 * between them: it is set at WM_NCCREATE and cleared by DetachNativeWindow. Listeners may close or
 * destroy the window during a call, so a Receiver is asked before members are used again.
 */
#include "ui/win32/win32_window.h"

#include <dwmapi.h>
#include <orvane/core/log.h>
#include <orvane/platform/string.h>
#include <orvane/ui/win32_surface.h>

#include <utility>

#include "ui/win32/win32_menu_item.h"

namespace orvane::ui {
namespace {

constexpr WCHAR kWindowClass[] = u"OrvaneWindowClass";

// No press-and-hold, pen feedback, flicks or smooth scrolling, which all delay input; multi-touch.
constexpr LRESULT kTabletSettings = 0x01098119;
constexpr WCHAR kTabletProperty[] = u"MicrosoftTabletPenServiceProperty";
// HandleMessage answers this query with the same settings that the property carries.
constexpr UINT kTabletGestureQuery = 0x02CC;

// An unset variable gives 0 and an empty one 1, so neither hides the window. Any other value does,
// even "0", which gives 2.
bool StaysHiddenForDebugging() {
  // The size includes the terminator.
  return GetEnvironmentVariableW(u"PYRAL_RECOMP_DEBUG_HIDDEN", nullptr, 0) > 1;
}

// No value means that DefWindowProcW gets the message.
std::optional<LRESULT> ResultIf(bool is_handled, LRESULT result) {
  return is_handled ? std::optional(result) : std::nullopt;
}

}  // namespace

Win32Window::Win32Window(Win32WindowedAppContext& app_context, std::string_view title,
                         uint32_t desired_logical_width, uint32_t desired_logical_height)
    : Window(app_context, title, desired_logical_width, desired_logical_height),
      context_(app_context),
      dpi_(QuerySystemDpi()) {}

Win32Window::~Win32Window() {
  BeginDestruction();
  // The link is cut first, so WM_DESTROY does not come back into an object that is half gone. The
  // icon goes after the window that may show it.
  if (hwnd_) DestroyWindow(DetachNativeWindow());
  if (icon_) DestroyIcon(icon_);
}

bool Win32Window::RegisterWindowClass() {
  // One class serves all windows of the process. A failed registration leaves this false, so the
  // next opening tries again.
  static bool is_registered = false;
  if (is_registered) return true;
  const WNDCLASSEXW window_class{
      .cbSize = sizeof window_class,
      .style = CS_HREDRAW | CS_VREDRAW | CS_OWNDC,
      .lpfnWndProc = &WindowClassProc,
      .hInstance = context_.instance(),
      .hIcon = LoadIconW(context_.instance(), u"MAINICON"),
      .hCursor = cursor_.arrow(),
      .hbrBackground = static_cast<HBRUSH>(GetStockObject(BLACK_BRUSH)),
      .lpszClassName = kWindowClass,
  };
  is_registered = RegisterClassExW(&window_class) != 0;
  if (!is_registered) log::Error(log::core_category(), "RegisterClassEx failed");
  return is_registered;
}

bool Win32Window::CreateNativeWindow() {
  dpi_ = QuerySystemDpi();
  const Size size = DesiredPhysicalSize();
  RECT rect{0, 0, static_cast<LONG>(size.width), static_cast<LONG>(size.height)};
  AdjustRectForFrame(rect, kWindowedStyle, kExtendedStyle);
  hwnd_ = CreateWindowExW(kExtendedStyle, kWindowClass, string::ToUtf16(GetTitle()).c_str(),
                          kWindowedStyle, CW_USEDEFAULT, CW_USEDEFAULT, rect.right - rect.left,
                          rect.bottom - rect.top, nullptr, nullptr, context_.instance(), this);
  if (!hwnd_) log::Error(log::core_category(), "CreateWindowExW failed");
  return hwnd_;
}

void Win32Window::SetNativeAttributes() {
  // Round corners would cut pieces off the game's picture.
  constexpr DWORD kCornerPreference = 33;
  constexpr DWORD kSquareCorners = 1;
  DwmSetWindowAttribute(hwnd_, kCornerPreference, &kSquareCorners, sizeof kSquareCorners);

  const ATOM atom = GlobalAddAtomW(kTabletProperty);
  SetPropW(hwnd_, kTabletProperty, reinterpret_cast<HANDLE>(kTabletSettings));
  GlobalDeleteAtom(atom);

  DragAcceptFiles(hwnd_, TRUE);
  if (icon_) ShowIcon();
}

// False means that no native window came to be. Later steps send messages back into this object
// and may close it, which still counts as opened, hence the early returns with true.
bool Win32Window::OpenImpl() {
  if (!RegisterWindowClass() || !CreateNativeWindow()) return false;
  Receiver receiver(this);
  AdoptWindowDpi();
  SetNativeAttributes();
  MoveToConfiguredMonitor();
  if (IsFullscreen()) EnterFullscreenMode(receiver);
  if (receiver.IsWindowDestroyedOrClosed()) return true;
  // Does nothing in fullscreen, where the window has no menu bar.
  if (GetMainMenu()) ApplyMainMenu(nullptr);
  ShowWindow(hwnd_, StaysHiddenForDebugging() ? SW_HIDE : SW_SHOWNORMAL);
  if (receiver.IsWindowDestroyedOrClosed()) return true;

  // Listeners hear of nothing before the window is open, so these cannot end it.
  RefreshSizeFromPlatform(receiver);
  OnFocusUpdate(GetFocus() == hwnd_, receiver);
  // A capture requested earlier had no native window to apply to.
  if (IsMouseCaptureRequested()) ApplyMouseCapture();
  cursor_.ApplyVisibility();
  return true;
}

// From here on its messages do not reach this object.
HWND Win32Window::DetachNativeWindow() {
  // A hide timer must not outlive the link to the window that it posts to.
  cursor_.DeleteHideTimer();
  // WindowClassProc finds null from now on and passes messages to the default procedure. The
  // caller gets the handle and decides whether to destroy it.
  SetWindowLongPtrW(hwnd_, GWLP_USERDATA, 0);
  return std::exchange(hwnd_, nullptr);
}

void Win32Window::SendCloseRequest() {
  // Sent and not posted, so the closing has been handled when this returns.
  if (hwnd_) SendMessageW(hwnd_, WM_CLOSE, 0, 0);
}

void Win32Window::HandleClose(bool destroys, Receiver& receiver) {
  // A listener that asks to close while it is told of the closing changes nothing.
  if (phase() == Phase::kClosing) return;
  OnBeforeClose(receiver);
  // A listener may have destroyed this object, so no member may be touched before this check.
  if (receiver.IsWindowDestroyed()) return;
  const HWND hwnd = DetachNativeWindow();
  // Skipped for WM_DESTROY, when the system is already destroying the window. For WM_CLOSE the
  // link is gone by now, so the WM_DESTROY that follows does not start a second closing.
  if (destroys) DestroyWindow(hwnd);
  FinishClose();
}

void Win32Window::RequestRepaint() {
  if (hwnd_) InvalidateRect(hwnd_, nullptr, FALSE);
}

void Win32Window::HandlePaint() {
  // While the window is changing itself the painting is put off and just remembered.
  if (own_change_depth_ != 0) {
    is_repaint_pending_ = true;
    return;
  }
  // Comes before the painting, so a repaint that is requested meanwhile stays pending instead of
  // being wiped out.
  ValidateRect(hwnd_, nullptr);
  PaintNow(/*force=*/false);
}

void Win32Window::ApplyTitle() {
  SetWindowTextW(hwnd_, string::ToUtf16(GetTitle()).c_str());
}

void Win32Window::ApplyIcon(std::span<const uint8_t> image, bool) {
  constexpr DWORD kIconFormatVersion = 0x00030000;
  HICON icon = nullptr;
  // An empty image takes the window's own icon away; data that cannot be read as an icon leaves
  // the present one.
  if (!image.empty()) {
    icon = CreateIconFromResourceEx(image.data(), static_cast<DWORD>(image.size()), TRUE,
                                    kIconFormatVersion, 0, 0, LR_DEFAULTSIZE);
    if (!icon) return;
  }
  if (!icon && !icon_) return;
  // The window gets the new icon before the old one is destroyed, so it does not hold a dead
  // handle in between.
  const HICON previous = std::exchange(icon_, icon);
  if (hwnd_) ShowIcon();
  if (previous) DestroyIcon(previous);
}

void Win32Window::ShowIcon() {
  for (const auto& [size, of_class] :
       {std::pair{ICON_BIG, GCLP_HICON}, {ICON_SMALL, GCLP_HICONSM}}) {
    // Without an icon of its own the window goes back to the class's.
    const auto icon =
        icon_ ? reinterpret_cast<ULONG_PTR>(icon_) : GetClassLongPtrW(hwnd_, of_class);
    SendMessageW(hwnd_, WM_SETICON, size, static_cast<LPARAM>(icon));
  }
}

void Win32Window::ApplyMainMenu(MenuItem*) {
  if (!IsFullscreen()) SetMenu(hwnd_, Win32MenuItem::NativeMenuOf(GetMainMenu()));
}

void Win32Window::RedrawMainMenu() {
  if (!IsFullscreen()) DrawMenuBar(hwnd_);
}

void Win32Window::ApplyMouseCapture() {
  SetCapture(hwnd_);
}

void Win32Window::ApplyMouseRelease() {
  // The capture may have passed to another window, which keeps it.
  if (GetCapture() == hwnd_) ReleaseCapture();
}

void Win32Window::ApplyCursorVisibility(CursorVisibility) {
  cursor_.ApplyVisibility();
}

void Win32Window::ApplyFocus() {
  SetFocus(hwnd_);
}

std::unique_ptr<Surface> Win32Window::CreateSurface(uint32_t supported_types) {
  // Null when the caller cannot use a surface made from a window handle.
  if (!(supported_types & Surface::TypeFlag(Surface::kWin32HwndTypeIndex))) return nullptr;
  return std::make_unique<Win32HwndSurface>(context_.instance(), hwnd_);
}

LRESULT CALLBACK Win32Window::WindowClassProc(HWND hwnd, UINT message, WPARAM wparam,
                                              LPARAM lparam) {
  // The first message that carries the pointer given to CreateWindowExW. Those before it find no
  // object, and this one also goes on to DefWindowProcW, whose result lets the creation continue.
  if (message == WM_NCCREATE) {
    auto* const window =
        static_cast<Win32Window*>(reinterpret_cast<const CREATESTRUCTW*>(lparam)->lpCreateParams);
    SetWindowLongPtrW(hwnd, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(window));
    window->hwnd_ = hwnd;  // for the messages that come before CreateWindowExW returns
    if (window->context_.per_monitor_dpi_windows_available()) {
      window->context_.enable_non_client_dpi_scaling()(hwnd);
    }
  } else if (auto* window =
                 reinterpret_cast<Win32Window*>(GetWindowLongPtrW(hwnd, GWLP_USERDATA))) {
    // The object may be gone after this call, so just the local result is used.
    if (const auto result = window->HandleMessage(message, wparam, lparam)) return *result;
  }
  return DefWindowProcW(hwnd, message, wparam, lparam);
}

std::optional<LRESULT> Win32Window::HandleMessage(UINT message, WPARAM wparam, LPARAM lparam) {
  Receiver receiver(this);
  if (message >= WM_KEYFIRST && message <= WM_KEYLAST) {
    return ResultIf(TranslateKeyMessage(message, wparam, lparam, receiver), 0);
  }
  if (message >= WM_MOUSEFIRST && message <= WM_MOUSELAST) {
    return ResultIf(TranslateMouseMessage(message, wparam, lparam, receiver), 0);
  }
  switch (message) {
    case WM_CLOSE:
    case WM_DESTROY:
      // WM_CLOSE destroys the window here, and returning 0 keeps the default procedure from doing
      // it again.
      HandleClose(/*destroys=*/message == WM_CLOSE, receiver);
      return 0;
    case WM_MOVE:
    case WM_DISPLAYCHANGE:
      ReportMonitor(/*old_monitor_potentially_disconnected=*/message == WM_DISPLAYCHANGE);
      // Cases that break let the default procedure act on the message too.
      break;
    case WM_SIZE:
      RefreshSizeFromPlatform(receiver);
      break;
    case WM_DPICHANGED:
      HandleDpiChange(reinterpret_cast<const RECT*>(lparam), receiver);
      break;
    case WM_SETFOCUS:
    case WM_KILLFOCUS:
      OnFocusUpdate(message == WM_SETFOCUS, receiver);
      break;
    case WM_PAINT:
      HandlePaint();
      return 0;
    case WM_ERASEBKGND:
      // With a surface the background is left alone, so black does not flash over the picture.
      // Without one the default paints it black.
      return ResultIf(HasSurface(), 0);
    case WM_SETCURSOR: {
      const auto cause = static_cast<ULONG_PTR>(lparam);
      // The low word is the part of the window under the cursor and the high word the mouse
      // message that caused this. A child window or the frame keeps its own cursor.
      const bool is_inside = reinterpret_cast<HWND>(wparam) == hwnd_ && LOWORD(cause) == HTCLIENT;
      // TRUE ends the search for a cursor; otherwise the class's arrow is set.
      return ResultIf(is_inside && cursor_.OnSetCursor(HIWORD(cause)), TRUE);
    }
    case Win32Cursor::kHideTimerMessage:
      cursor_.OnHideTimer(wparam);
      return 0;
    case WM_MENUCOMMAND:
      // Here lparam is the menu and wparam the position in it, as MNS_NOTIFYBYPOS arranges.
      if (MenuItem* item = Win32MenuItem::FindChosen(reinterpret_cast<HMENU>(lparam), wparam)) {
        item->Invoke();
      }
      break;
    case WM_DROPFILES:
      HandleDrop(reinterpret_cast<HDROP>(wparam), receiver);
      break;
    case kTabletGestureQuery:
      return kTabletSettings;
  }
  return std::nullopt;
}

}  // namespace orvane::ui
