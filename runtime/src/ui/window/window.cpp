// What the application sets on a window. Its life and its events are in window_events.cpp.
#include <orvane/ui/presenter.h>
#include <orvane/ui/window.h>

#include <utility>

namespace orvane::ui {

// GCC 14 takes the pointer for one that outlives the receiver.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdangling-pointer"
WindowDestructionReceiver::WindowDestructionReceiver(Window* window)
    : window_(window), previous_(std::exchange(window->innermost_receiver_, this)) {}
#pragma GCC diagnostic pop

// Receivers form a stack through previous_, so they must end in the reverse order of their making.
// Once the window is gone there is nothing to put back.
WindowDestructionReceiver::~WindowDestructionReceiver() {
  if (window_) window_->innermost_receiver_ = previous_;
}

// A window in the middle of opening does not count as closed, so Open can ask this right after
// OpenImpl.
bool WindowDestructionReceiver::IsWindowDestroyedOrClosed() const {
  return !window_ || !(window_->phase_ == Window::Phase::kOpening || window_->IsOpen());
}

Window::Window(WindowedAppContext& app_context, std::string_view title,
               uint32_t desired_logical_width, uint32_t desired_logical_height)
    : app_context_(app_context),
      desired_width_(desired_logical_width),
      desired_height_(desired_logical_height),
      title_(title) {}

// Tells the receivers on the stack that the window is gone. Callers further up that hold one can
// then stop before they touch a member.
Window::~Window() {
  BeginDestruction();
  SetPresenter(nullptr);
  for (Receiver* receiver = innermost_receiver_; receiver; receiver = receiver->previous_) {
    receiver->window_ = nullptr;
  }
}

// May run more than once: with the surface already gone, a second call changes nothing.
void Window::BeginDestruction() {
  phase_ = Phase::kDestroying;
  RebuildPresenterSurface(/*create=*/false);
}

// Rounds up: 101 from 96 to 120 DPI is (12120 + 95) / 96 = 127, where the exact value is 126.25.
// The product is taken in 64 bits so that it can't overflow; from_dpi must not be 0.
uint32_t Window::ConvertSize(uint32_t size, uint32_t from_dpi, uint32_t to_dpi) {
  return static_cast<uint32_t>((uint64_t{size} * to_dpi + from_dpi - 1) / from_dpi);
}

// A current DPI of 0 means that it is unknown. The reference takes its place, which also keeps 0
// out of the division in SizeToLogical.
uint32_t Window::UsableDpi() const {
  const uint32_t dpi = GetCurrentDpi();
  return dpi != 0 ? dpi : GetReferenceDpi();
}

uint32_t Window::SizeToPhysical(uint32_t logical) const {
  return ConvertSize(logical, GetReferenceDpi(), UsableDpi());
}

uint32_t Window::SizeToLogical(uint32_t physical) const {
  return ConvertSize(physical, UsableDpi(), GetReferenceDpi());
}

void Window::OnDesiredLogicalSizeUpdate(uint32_t width, uint32_t height) {
  desired_width_ = width;
  desired_height_ = height;
}

// The wish is stored even while the window is closed; the platform hears of it only on a change in
// an open window.
void Window::SetFullscreen(bool fullscreen) {
  if (std::exchange(fullscreen_, fullscreen) != fullscreen && IsOpen()) ApplyFullscreen(fullscreen);
}

void Window::SetTitle(std::string_view title) {
  if (title == title_) return;
  title_ = title;
  if (IsOpen()) ApplyTitle();
}

void Window::SetIcon(const void* bytes, size_t size) {
  // Null bytes give an empty icon, whatever the size says.
  ApplyIcon({static_cast<const uint8_t*>(bytes), bytes ? size : 0}, IsOpen());
}

void Window::SetMainMenu(std::unique_ptr<MenuItem> menu) {
  if (menu == main_menu_) return;
  // The old menu lives until the end of this method, so ApplyMainMenu can still work with it while
  // main_menu_ is already the new one.
  const std::unique_ptr<MenuItem> old_menu = std::exchange(main_menu_, std::move(menu));
  if (IsOpen()) ApplyMainMenu(old_menu.get());
}

void Window::RefreshMainMenu() {
  if (main_menu_ && IsOpen()) RedrawMainMenu();
}

void Window::SetMainMenuEnabled(bool enabled) {
  if (!main_menu_) return;
  // Guards against the window being destroyed while the items change.
  Receiver receiver(this);
  main_menu_->EnableItems(enabled);
  if (!receiver.IsWindowDestroyed()) RefreshMainMenu();
}

// Requests are counted, so two captures need two releases before the mouse is let go.
void Window::CaptureMouse() {
  ++mouse_capture_requests_;
  // Every time, since the platform may have taken the capture away.
  if (IsOpen()) ApplyMouseCapture();
}

void Window::ReleaseMouse() {
  // An extra release is ignored; the unsigned count would wrap around.
  if (mouse_capture_requests_ == 0) return;
  if (--mouse_capture_requests_ == 0 && IsOpen()) ApplyMouseRelease();
}

void Window::SetCursorVisibility(CursorVisibility visibility) {
  const CursorVisibility old_visibility = std::exchange(cursor_visibility_, visibility);
  if (old_visibility != visibility && IsOpen()) ApplyCursorVisibility(old_visibility);
}

void Window::RequestFocus() {
  if (IsOpen() && !has_focus_) ApplyFocus();
}

void Window::SetPresenter(Presenter* presenter) {
  if (presenter == presenter_) return;
  // The old presenter must let go of the surface before the reset destroys it.
  if (presenter_) presenter_->SetWindowSurfaceFromUIThread(nullptr, nullptr);
  surface_.reset();
  presenter_ = presenter;
  if (!presenter_) return;
  if (phase_ == Phase::kOpen) surface_ = CreateSurface(presenter_->GetSupportedSurfaceTypes());
  // The presenter learns its window even when there is no surface yet; RebuildPresenterSurface
  // brings one once the window is open.
  presenter_->SetWindowSurfaceFromUIThread(this, surface_.get());
}

// Unlike SetPresenter, this keeps the presenter tied to the window and changes just the surface.
void Window::RebuildPresenterSurface(bool create) {
  if (!presenter_) return;
  if (surface_) presenter_->SetWindowSurfaceFromUIThread(this, nullptr);
  surface_.reset();
  if (!create || phase_ != Phase::kOpen) return;
  surface_ = CreateSurface(presenter_->GetSupportedSurfaceTypes());
  if (surface_) presenter_->SetWindowSurfaceFromUIThread(this, surface_.get());
}

void Window::OnMonitorUpdate(MonitorUpdateEvent& event) {
  // A surface exists only along with a presenter, so this test covers both.
  if (!surface_) return;
  presenter_->OnSurfaceMonitorUpdateFromUIThread(event.old_monitor_potentially_disconnected);
}

void Window::PaintNow(bool force) {
  // A paint requested from inside a paint is dropped.
  if (is_painting_ || !surface_) return;
  Receiver receiver(this);
  is_painting_ = true;
  presenter_->PaintFromUIThread(force);
  // Painting may destroy the window, and then the flag is gone with it.
  if (!receiver.IsWindowDestroyed()) is_painting_ = false;
}

}  // namespace orvane::ui
