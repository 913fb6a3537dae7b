// The window on Win32. win32_window.cpp makes it and routes its messages,
// win32_window_placement.cpp has sizes, DPI and fullscreen, win32_window_input.cpp keys, mouse and
// drops.
#pragma once

#include <orvane/ui/win32_windowed_app_context.h>
#include <orvane/ui/window.h>
#include <shellapi.h>
#include <windows.h>

#include <optional>

#include "ui/win32/win32_cursor.h"

namespace orvane::ui {

class Win32Window final : public Window {
 public:
  Win32Window(Win32WindowedAppContext& app_context, std::string_view title,
              uint32_t desired_logical_width, uint32_t desired_logical_height);
  ~Win32Window() override;

  void* GetNativeWindowHandle() const override { return hwnd_; }
  uint32_t GetCurrentDpi() const override { return dpi_; }
  void SendCloseRequest() override;
  void RequestRepaint() override;

 private:
  static constexpr DWORD kWindowedStyle = WS_OVERLAPPEDWINDOW | WS_CLIPCHILDREN | WS_CLIPSIBLINGS;
  static constexpr DWORD kExtendedStyle = WS_EX_APPWINDOW | WS_EX_CONTROLPARENT;

  struct Size {
    uint32_t width;
    uint32_t height;
  };
  // What leaving fullscreen goes back to.
  struct Windowed {
    uint32_t dpi;
    WINDOWPLACEMENT placement;
    Size client_size;
  };

  bool OpenImpl() override;
  void ApplyFullscreen(bool fullscreen) override;
  void ApplyTitle() override;
  void ApplyIcon(std::span<const uint8_t> image, bool can_apply_now) override;
  void ApplyMainMenu(MenuItem* old_menu) override;
  void RedrawMainMenu() override;
  void ApplyMouseCapture() override;
  void ApplyMouseRelease() override;
  void ApplyCursorVisibility(CursorVisibility old_visibility) override;
  void ApplyFocus() override;
  std::unique_ptr<Surface> CreateSurface(uint32_t supported_types) override;

  bool RegisterWindowClass();
  bool CreateNativeWindow();
  void SetNativeAttributes();
  void ShowIcon();
  HWND DetachNativeWindow();
  static LRESULT CALLBACK WindowClassProc(HWND hwnd, UINT message, WPARAM wparam, LPARAM lparam);
  // Without a result the message goes on to the default procedure.
  std::optional<LRESULT> HandleMessage(UINT message, WPARAM wparam, LPARAM lparam);
  void HandleClose(bool destroys, Receiver& receiver);
  void HandlePaint();

  uint32_t QuerySystemDpi() const;
  uint32_t QueryWindowDpi() const;
  void AdjustRectForFrame(RECT& rect, DWORD style, DWORD extended_style) const;
  Size FrameSize() const;  // what the present styles add to the client area
  Size RestoredClientSize(const WINDOWPLACEMENT& placement) const;
  void SetRestoredClientSize(WINDOWPLACEMENT& placement, Size size) const;
  Size DesiredPhysicalSize() const;
  void AdoptWindowDpi();
  void MoveToConfiguredMonitor();
  void ReportMonitor(bool old_monitor_potentially_disconnected);
  void RefreshDesiredSize();
  void RefreshSizeFromPlatform(Receiver& receiver);
  void HandleDpiChange(const RECT* suggested_rect, Receiver& receiver);
  void BeginOwnChange() { ++own_change_depth_; }
  void EndOwnChange(Receiver& receiver);
  void SetFramed(bool framed, Receiver& receiver);
  void EnterFullscreenMode(Receiver& receiver);
  void LeaveFullscreenMode(Receiver& receiver);

  // Whether a listener has handled it.
  bool TranslateKeyMessage(UINT message, WPARAM wparam, LPARAM lparam, Receiver& receiver);
  bool TranslateMouseMessage(UINT message, WPARAM wparam, LPARAM lparam, Receiver& receiver);
  void HandleDrop(HDROP drop, Receiver& receiver);

  Win32WindowedAppContext& context_;
  HWND hwnd_ = nullptr;
  HICON icon_ = nullptr;  // null while the class's is used
  uint32_t dpi_;
  Win32Cursor cursor_{*this};
  Windowed before_fullscreen_{};

  // A change of several steps ends in one new size and one repaint.
  uint32_t own_change_depth_ = 0;
  bool is_size_refresh_pending_ = false;
  bool is_repaint_pending_ = false;
};

}  // namespace orvane::ui
