/*
 * Runs the UI thread's message loop and wakes it through a message-only window. Initialize has to
 * succeed first: it looks up the DPI functions that this Windows may lack and makes the window,
 * which gets its context as user data. WakeUILoop posts a message there, and the window procedure
 * then runs the pending functions on the thread that made the window. If the window is destroyed,
 * the procedure clears the shared handle and quits the loop.
 */
#include <orvane/ui/win32_windowed_app_context.h>

namespace orvane::ui {
namespace {

constexpr WCHAR kWindowClass[] = u"OrvanePendingFunctionsWindowClass";
constexpr UINT kPendingFunctions = WM_USER;

// A missing module or function leaves the pointer null, and the result says whether it was found.
template <typename Function>
bool Find(HMODULE module, const char* name, Function& function) {
  function = module ? reinterpret_cast<Function>(GetProcAddress(module, name)) : nullptr;
  return function;
}

}  // namespace

Win32WindowedAppContext::~Win32WindowedAppContext() {
  // WM_DESTROY arrives within this call and its handler uses the context, so the window goes while
  // the members still exist.
  if (const HWND window = pending_functions_window_) DestroyWindow(window);
  if (user32_module_) FreeLibrary(user32_module_);
  if (shcore_module_) FreeLibrary(shcore_module_);
}

void Win32WindowedAppContext::FindDpiFunctions() {
  shcore_module_ = LoadLibraryW(u"SHCore.dll");
  Find(shcore_module_, "GetDpiForMonitor", get_dpi_for_monitor_);

  user32_module_ = LoadLibraryW(u"user32.dll");
  // The single & evaluates each lookup, so every pointer is set even if an earlier function is
  // missing. The flag is true only if all four were found.
  per_monitor_dpi_windows_available_ =
      Find(user32_module_, "AdjustWindowRectExForDpi", adjust_window_rect_ex_for_dpi_) &
      Find(user32_module_, "EnableNonClientDpiScaling", enable_non_client_dpi_scaling_) &
      Find(user32_module_, "GetDpiForSystem", get_dpi_for_system_) &
      Find(user32_module_, "GetDpiForWindow", get_dpi_for_window_);
}

bool Win32WindowedAppContext::Initialize() {
  FindDpiFunctions();

  // A window class is registered once for the process, so a second context uses the one that is
  // there. After a failure the next call tries again.
  static bool is_class_registered = false;
  if (!is_class_registered) {
    const WNDCLASSEXW window_class{
        .cbSize = sizeof window_class,
        .lpfnWndProc = &PendingFunctionsWndProc,
        .hInstance = instance_,
        .lpszClassName = kWindowClass,
    };
    is_class_registered = RegisterClassExW(&window_class) != 0;
    if (!is_class_registered) return false;
  }
  pending_functions_window_ = CreateWindowExW(
      0, kWindowClass, u"Orvane Pending Functions", WS_OVERLAPPED, CW_USEDEFAULT, CW_USEDEFAULT,
      CW_USEDEFAULT, CW_USEDEFAULT, HWND_MESSAGE, nullptr, instance_, this);
  return pending_functions_window_ != nullptr;
}

LRESULT CALLBACK Win32WindowedAppContext::PendingFunctionsWndProc(HWND window, UINT message,
                                                                  WPARAM wparam, LPARAM lparam) {
  if (message == WM_CLOSE) return 0;  // it stays as long as its context
  if (message == WM_NCCREATE) {
    // The last argument of CreateWindowExW arrives here. A message that comes earlier finds no
    // context and gets the default handling.
    const auto* creation = reinterpret_cast<const CREATESTRUCTW*>(lparam);
    SetWindowLongPtrW(window, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(creation->lpCreateParams));
    return DefWindowProcW(window, message, wparam, lparam);
  }
  auto* const context =
      reinterpret_cast<Win32WindowedAppContext*>(GetWindowLongPtrW(window, GWLP_USERDATA));
  if (context && message == kPendingFunctions) {
    context->ExecutePendingFunctionsFromUIThread(false);
    return 0;
  }
  if (context && message == WM_DESTROY) {
    // Ends the retries in WakeUILoop and keeps the destructor from destroying the window again.
    context->pending_functions_window_ = nullptr;
    context->QuitFromUIThread();
  }
  return DefWindowProcW(window, message, wparam, lparam);
}

void Win32WindowedAppContext::WakeUILoop() {
  // The queue may be full for a moment.
  while (const HWND window = pending_functions_window_) {
    if (PostMessageW(window, kPendingFunctions, 0, 0)) return;
    Sleep(1);
  }
}

void Win32WindowedAppContext::PostQuitToUILoop() {
  PostQuitMessage(exit_code());
}

int Win32WindowedAppContext::RunMainMessageLoop() {
  while (!HasQuitFromUIThread()) {
    MSG message;
    // The result is positive for a message, 0 for WM_QUIT, whose wParam is the exit code, and -1
    // for an error, which ends the loop with exit code 1.
    const BOOL result = GetMessageW(&message, nullptr, 0, 0);
    if (result > 0) {
      TranslateMessage(&message);
      DispatchMessageW(&message);
    } else {
      QuitFromUIThread(result < 0 ? 1 : static_cast<int>(message.wParam));
    }
  }
  return exit_code();
}

}  // namespace orvane::ui
