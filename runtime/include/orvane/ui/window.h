// A top-level window, whatever the platform. The application owns it; everything but
// RequestRepaint is for the UI thread.
//
//   auto window = Window::Create(context, "Title", 1280, 720);
//   window->AddListener(this);
//   window->Open();
//
// A window may be closed and opened again. Title, icon, menu, fullscreen, capture, cursor,
// listeners and presenter may be set at any time and outlast a closing.
//
// Whatever can reach a listener can end in the window's deletion. Code that needs the window after
// such a call asks a WindowDestructionReceiver first.
//
// Logical pixels are those of a 96 DPI screen; physical ones are the screen's own.
#pragma once

#include <orvane/core/cvar_declare.h>
#include <orvane/ui/menu_item.h>
#include <orvane/ui/surface.h>
#include <orvane/ui/window_listener.h>

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>

ORVANE_CVAR_DECLARE(int32_t, window_width);
ORVANE_CVAR_DECLARE(int32_t, window_height);
ORVANE_CVAR_DECLARE(bool, fullscreen);
ORVANE_CVAR_DECLARE(int32_t, monitor);

namespace orvane::ui {

class Presenter;
class WindowedAppContext;

// Lives on the stack around calls that may delete the window, and knows whether they did.
class WindowDestructionReceiver {
 public:
  explicit WindowDestructionReceiver(Window* window);
  ~WindowDestructionReceiver();
  WindowDestructionReceiver(const WindowDestructionReceiver&) = delete;
  WindowDestructionReceiver& operator=(const WindowDestructionReceiver&) = delete;

  bool IsWindowDestroyed() const { return !window_; }
  bool IsWindowDestroyedOrClosed() const;

 private:
  friend class Window;

  Window* window_;
  WindowDestructionReceiver* previous_;
};

class Window {
 public:
  enum class Phase : uint32_t {
    kClosed,
    kOpening,
    kOpen,
    kClosing,                 // the listeners are being told
    kClosedTearingDown,       // the platform's window is being released
    kClosedAwaitingDispatch,  // cannot be opened again before the dispatches on the stack are over
    kDestroying,
  };

  enum class CursorVisibility : uint32_t {
    kVisible,
    kAutoHide,  // shown for a while after the mouse was used
    kHidden,
  };

  // Not open yet. The size, in logical pixels, is used where the configuration names none.
  static std::unique_ptr<Window> Create(WindowedAppContext& app_context, std::string_view title,
                                        uint32_t default_width, uint32_t default_height);
  // Listeners are not told.
  virtual ~Window();
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;

  WindowedAppContext& app_context() const { return app_context_; }
  Phase phase() const { return phase_; }
  virtual void* GetNativeWindowHandle() const { return nullptr; }  // null while it is closed

  // False only when the platform's window cannot be made. Does nothing unless the phase is kClosed.
  bool Open();
  // As if the user closed it. On Win32 all of that happens inside the call.
  virtual void SendCloseRequest() = 0;

  // One that is added during a dispatch hears of that event too.
  void AddListener(WindowListener* listener);
  void RemoveListener(WindowListener* listener);
  // Adding it again moves it to the new z-order. One that is added during a dispatch hears of that
  // event if its z-order is lower than that of the one being told.
  void AddInputListener(WindowInputListener* listener, size_t z_order);
  void RemoveInputListener(WindowInputListener* listener);

  virtual uint32_t GetReferenceDpi() const { return 96; }
  virtual uint32_t GetCurrentDpi() const { return GetReferenceDpi(); }
  // Both round up.
  uint32_t SizeToPhysical(uint32_t logical) const;
  uint32_t SizeToLogical(uint32_t physical) const;

  // Of the client area, as last reported: 0 before opening and while minimised.
  uint32_t GetActualPhysicalWidth() const { return physical_width_; }
  uint32_t GetActualPhysicalHeight() const { return physical_height_; }
  uint32_t GetActualLogicalWidth() const { return SizeToLogical(physical_width_); }
  uint32_t GetActualLogicalHeight() const { return SizeToLogical(physical_height_); }
  // What it opens with. Follows the user's resizing.
  uint32_t GetDesiredLogicalWidth() const { return desired_width_; }
  uint32_t GetDesiredLogicalHeight() const { return desired_height_; }

  bool IsFullscreen() const { return fullscreen_; }
  void SetFullscreen(bool fullscreen);

  const std::string& GetTitle() const { return title_; }
  void SetTitle(std::string_view title);
  // A PNG or an icon's bitmap; nothing stands for the program's own icon.
  void SetIcon(const void* bytes, size_t size);

  MenuItem* GetMainMenu() const { return main_menu_.get(); }
  void SetMainMenu(std::unique_ptr<MenuItem> menu);
  void RefreshMainMenu();  // after changing its items
  void SetMainMenuEnabled(bool enabled);

  // Mouse events arrive from outside the window too, until every capture has had its release.
  void CaptureMouse();
  void ReleaseMouse();
  bool IsMouseCaptureRequested() const { return mouse_capture_requests_ != 0; }

  // Holds over the client area while the window has the focus.
  CursorVisibility GetCursorVisibility() const { return cursor_visibility_; }
  void SetCursorVisibility(CursorVisibility visibility);

  bool HasFocus() const { return has_focus_; }
  void RequestFocus();

  // Not owned; null takes it off. It has a surface whenever the window is open.
  void SetPresenter(Presenter* presenter);
  // The presenter's PaintFromUIThread will be called soon. From any thread, while the presenter has
  // the surface.
  virtual void RequestRepaint() = 0;

 protected:
  using Receiver = WindowDestructionReceiver;

  Window(WindowedAppContext& app_context, std::string_view title, uint32_t desired_logical_width,
         uint32_t desired_logical_height);

  // What the platform does. OpenImpl applies all that was set before; the others, except ApplyIcon,
  // are called only while the window is open.
  virtual bool OpenImpl() = 0;
  virtual void ApplyFullscreen(bool /*fullscreen*/) {}
  virtual void ApplyTitle() {}
  virtual void ApplyIcon(std::span<const uint8_t> /*image*/, bool /*can_apply_now*/) {}
  virtual void ApplyMainMenu(MenuItem* /*old_menu*/) {}
  virtual void RedrawMainMenu() {}
  virtual void ApplyMouseCapture() {}
  virtual void ApplyMouseRelease() {}
  virtual void ApplyCursorVisibility(CursorVisibility /*old_visibility*/) {}
  virtual void ApplyFocus() {}
  virtual std::unique_ptr<Surface> CreateSurface(uint32_t supported_types) = 0;

  // What the platform reports.
  void OnBeforeClose(Receiver& receiver);
  void FinishClose();       // the platform's window is gone
  void BeginDestruction();  // first thing in the platform's destructor
  void OnDpiChanged(UISetupEvent& event, Receiver& receiver);
  void OnDesiredLogicalSizeUpdate(uint32_t width, uint32_t height);
  bool OnActualSizeUpdate(uint32_t width, uint32_t height,
                          Receiver& receiver);  // whether it is new
  void OnFullscreenRefused() { fullscreen_ = false; }
  void OnFocusUpdate(bool focused, Receiver& receiver);
  void OnFileDrop(FileDropEvent& event, Receiver& receiver);
  void OnMonitorUpdate(MonitorUpdateEvent& event);
  void PaintNow(bool force);
  void OnKeyDown(KeyEvent& event, Receiver& receiver);
  void OnKeyUp(KeyEvent& event, Receiver& receiver);
  void OnKeyChar(KeyEvent& event, Receiver& receiver);
  void OnMouseDown(MouseEvent& event, Receiver& receiver);
  void OnMouseMove(MouseEvent& event, Receiver& receiver);
  void OnMouseUp(MouseEvent& event, Receiver& receiver);
  void OnMouseWheel(MouseEvent& event, Receiver& receiver);
  void OnTouchEvent(TouchEvent& event, Receiver& receiver);

  bool HasSurface() const { return surface_ != nullptr; }
  static uint32_t ConvertSize(uint32_t size, uint32_t from_dpi, uint32_t to_dpi);

 private:
  friend class WindowDestructionReceiver;
  class Dispatch;

  // Listeners are kept under keys that are never used again. A dispatch remembers the key it has
  // come to, and so keeps its place whatever is added or removed meanwhile.
  struct InputKey {
    size_t z_order;
    uint64_t serial;
    auto operator<=>(const InputKey&) const = default;
  };

  bool IsOpen() const { return phase_ == Phase::kOpen || phase_ == Phase::kClosing; }
  uint32_t UsableDpi() const;
  template <typename Event>
  void SendEventToListeners(void (WindowListener::*handler)(Event&), Event& event,
                            Receiver& receiver);
  template <typename Event>
  void SendEventToInputListeners(void (WindowInputListener::*handler)(Event&), Event& event,
                                 Receiver& receiver);
  void RebuildPresenterSurface(bool create);

  WindowedAppContext& app_context_;
  Phase phase_ = Phase::kClosed;
  Receiver* innermost_receiver_ = nullptr;

  std::map<uint64_t, WindowListener*> listeners_;
  std::map<InputKey, WindowInputListener*> input_listeners_;
  uint64_t last_serial_ = 0;
  uint32_t dispatch_depth_ = 0;

  uint32_t desired_width_;
  uint32_t desired_height_;
  uint32_t physical_width_ = 0;
  uint32_t physical_height_ = 0;
  bool fullscreen_ = false;
  std::string title_;
  std::unique_ptr<MenuItem> main_menu_;
  uint32_t mouse_capture_requests_ = 0;
  CursorVisibility cursor_visibility_ = CursorVisibility::kVisible;
  bool has_focus_ = false;

  Presenter* presenter_ = nullptr;
  std::unique_ptr<Surface> surface_;
  bool is_painting_ = false;
};

}  // namespace orvane::ui
