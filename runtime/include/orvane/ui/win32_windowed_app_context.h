// The application context over Win32: the message loop, a hidden window through which other threads
// wake it, and what the windows need to know about the platform.
#pragma once

#include <orvane/ui/windowed_app_context.h>
#include <shellscalingapi.h>
#include <windows.h>

#include <atomic>

namespace orvane::ui {

class Win32WindowedAppContext final : public WindowedAppContext {
 public:
  Win32WindowedAppContext(HINSTANCE instance, int show_command)
      : instance_(instance), show_command_(show_command) {}
  ~Win32WindowedAppContext() override;

  // Once, before anything is queued. False when the hidden window cannot be made.
  bool Initialize();
  // Until somebody quits; returns the exit code.
  int RunMainMessageLoop();

  void WakeUILoop() override;
  void PostQuitToUILoop() override;

  HINSTANCE instance() const { return instance_; }
  int show_command() const { return show_command_; }

  // Not every Windows has them: call those of a group only when it is available.
  bool per_monitor_dpi_query_available() const { return get_dpi_for_monitor_; }
  decltype(&GetDpiForMonitor) get_dpi_for_monitor() const { return get_dpi_for_monitor_; }

  bool per_monitor_dpi_windows_available() const { return per_monitor_dpi_windows_available_; }
  decltype(&AdjustWindowRectExForDpi) adjust_window_rect_ex_for_dpi() const {
    return adjust_window_rect_ex_for_dpi_;
  }
  decltype(&EnableNonClientDpiScaling) enable_non_client_dpi_scaling() const {
    return enable_non_client_dpi_scaling_;
  }
  decltype(&GetDpiForSystem) get_dpi_for_system() const { return get_dpi_for_system_; }
  decltype(&GetDpiForWindow) get_dpi_for_window() const { return get_dpi_for_window_; }

 private:
  void FindDpiFunctions();
  static LRESULT CALLBACK PendingFunctionsWndProc(HWND window, UINT message, WPARAM wparam,
                                                  LPARAM lparam);

  HINSTANCE instance_;
  int show_command_;
  HMODULE shcore_module_ = nullptr;
  HMODULE user32_module_ = nullptr;
  decltype(&GetDpiForMonitor) get_dpi_for_monitor_ = nullptr;
  decltype(&AdjustWindowRectExForDpi) adjust_window_rect_ex_for_dpi_ = nullptr;
  decltype(&EnableNonClientDpiScaling) enable_non_client_dpi_scaling_ = nullptr;
  decltype(&GetDpiForSystem) get_dpi_for_system_ = nullptr;
  decltype(&GetDpiForWindow) get_dpi_for_window_ = nullptr;
  bool per_monitor_dpi_windows_available_ = false;
  std::atomic<HWND> pending_functions_window_ = nullptr;  // null again once it is destroyed
};

}  // namespace orvane::ui
