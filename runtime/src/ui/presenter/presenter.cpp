#include <orvane/core/cvar.h>
#include <orvane/ui/presenter.h>
#include <orvane/ui/surface.h>
#include <orvane/ui/window.h>
#include <windows.h>

#include <utility>

#include "ui/presenter/guest_output_mailbox.h"
#include "ui/presenter/paint_flow.h"
#include "ui/presenter/paint_pacer.h"
#include "ui/presenter/ui_drawer_set.h"

ORVANE_CVAR(bool, host_present_from_non_ui_thread, true, "UI/Presenter",
            "Allow presentation from non-UI thread");
ORVANE_CVAR(std::string, present_effect, "bilinear", "UI/Presenter",
            "Guest output effect: bilinear")
    .allowed({"bilinear"})
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);
ORVANE_CVAR(bool, present_dither, false, "UI/Presenter",
            "Enable output dithering in the final present pass")
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);
ORVANE_CVAR(bool, present_allow_overscan_cutoff, false, "UI/Presenter",
            "Allow overscan cutoff based on safe area settings")
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);

namespace orvane::ui {

Presenter::Presenter(DeviceLostCallback on_device_lost)
    : on_device_lost_(std::move(on_device_lost)),
      mailbox_(std::make_unique<GuestOutputMailbox>()),
      drawers_(std::make_unique<UIDrawerSet>()),
      pacer_(std::make_unique<PaintPacer>()) {}

Presenter::~Presenter() {
  // Forgotten first, so that the window's answer finds nothing to disconnect: the subclass is gone.
  if (Window* const window = std::exchange(window_, nullptr)) window->SetPresenter(nullptr);
}

bool Presenter::InitializeCommonSurfaceIndependent() {
  settings_ = {.allow_overscan_cutoff = cvars::present_allow_overscan_cutoff(),
               .effect = PaintEffect::kBilinear,
               .dither = cvars::present_dither()};
  pacer_->Start();
  return true;
}

// Frames.

bool Presenter::RefreshGuestOutput(uint32_t frontbuffer_width, uint32_t frontbuffer_height,
                                   uint32_t display_aspect_ratio_x, uint32_t display_aspect_ratio_y,
                                   const Refresher& refresher) {
  GuestOutputInfo info{frontbuffer_width, frontbuffer_height, display_aspect_ratio_x,
                       display_aspect_ratio_y};
  if (info.IsValid()) {
    if (!RefreshGuestOutputImpl(mailbox_->writable_slot(), frontbuffer_width, frontbuffer_height,
                                refresher, info.is_8bpc)) {
      return false;
    }
  } else if (!has_guest_output_) {
    return false;
  }
  has_guest_output_ = info.IsValid();
  mailbox_->Publish(info);
  ShowNewGuestOutput();
  return has_guest_output_;
}

void Presenter::ShowNewGuestOutput() {
  PresentResult result = PresentResult::kNotPresented;
  {
    const std::lock_guard lock(paint_mutex_);
    if (paint_thread_mode_ == PaintThreadMode::kNone) return;
    const auto can_paint_here = [this] {
      return paint_thread_mode_ == PaintThreadMode::kRefreshingThread &&
             connection_ == SurfaceConnection::kPaintable;
    };
    if (can_paint_here()) result = PaintAndPresent(/*execute_ui_drawers=*/false);
    // The paint may have shown that the UI thread has to connect again.
    if (!can_paint_here()) RequestPaintViaWindow(Pacing::kUnpaced);
  }
  ReportDeviceLoss(result, /*from_ui_thread=*/false);
}

Presenter::AcquiredGuestOutput Presenter::AcquireGuestOutput() {
  std::unique_lock lock(mailbox_->reader_mutex());
  const uint32_t slot = mailbox_->Acquire();
  return {std::move(lock), slot, mailbox_->info(slot)};
}

GuestOutputPaintFlow Presenter::GetGuestOutputPaintFlow(const GuestOutputInfo& info,
                                                        uint32_t render_target_width,
                                                        uint32_t render_target_height) const {
  return PlanGuestOutputPaint(info, {connection_width_, connection_height_},
                              {render_target_width, render_target_height}, settings_);
}

// Painting.

void Presenter::PaintFromUIThread(bool force_paint) {
  if (!surface_ || !pacer_->monitor()) return;
  const bool had_drawers = !drawers_->empty();
  const bool was_requested = is_paint_requested_.exchange(false);

  is_ui_paint_requested_while_painting_ = false;
  PresentResult result = PresentResult::kNotPresented;
  if (force_paint || had_drawers || was_requested) result = TakeOverAndPaint(had_drawers);
  if (paint_thread_mode_ != PaintThreadMode::kNone) SetPaintThreadMode(GetDesiredPaintThreadMode());
  if (ReportDeviceLoss(result, /*from_ui_thread=*/true)) return;

  if (connection_ == SurfaceConnection::kOutdated) {
    RequestPaintViaWindow(Pacing::kUnpaced);
  } else if (paint_thread_mode_ == PaintThreadMode::kNone) {
    return;
  } else if (drawers_->empty()) {
    if (had_drawers) RequestPaintViaWindow(Pacing::kUnpaced);  // what they drew is still to be seen
  } else if (is_ui_paint_requested_while_painting_) {
    RequestPaintViaWindow(Pacing::kPaced);
  }
}

Presenter::PresentResult Presenter::TakeOverAndPaint(bool execute_ui_drawers) {
  TakePaintingFromRefreshingThread();
  if (connection_ == SurfaceConnection::kOutdated) RefreshSurfaceConnectionFromUIThread();
  PresentResult result = PresentResult::kNotPresented;
  if (connection_ == SurfaceConnection::kPaintable) {
    SetPaintThreadMode(PaintThreadMode::kUIThread);
    pacer_->WaitForUIPaintTick();
    is_painting_ = true;
    result = PaintAndPresent(execute_ui_drawers);
    is_painting_ = false;
  }
  if (connection_ != SurfaceConnection::kPaintable) SetPaintThreadMode(PaintThreadMode::kNone);
  return result;
}

Presenter::PresentResult Presenter::PaintAndPresent(bool execute_ui_drawers) {
  const PresentResult result = PaintAndPresentImpl(execute_ui_drawers);
  // A connection that has never been optimal would not become so by making it again.
  if (result == PresentResult::kConnectionOutdated ||
      (result == PresentResult::kPresentedSuboptimal && has_painted_optimally_)) {
    connection_ = SurfaceConnection::kOutdated;
  } else if (result == PresentResult::kPresented) {
    has_painted_optimally_ = true;
  }
  return result;
}

bool Presenter::ReportDeviceLoss(PresentResult result, bool from_ui_thread) const {
  if (result != PresentResult::kDeviceRemoved && result != PresentResult::kDeviceReset) {
    return false;
  }
  if (on_device_lost_) on_device_lost_(result == PresentResult::kDeviceReset, from_ui_thread);
  return true;
}

void Presenter::RequestPaintViaWindow(Pacing pacing) {
  if (!surface_) return;
  if (pacing == Pacing::kUnpaced) pacer_->LetNextPaintPass();
  is_paint_requested_ = true;
  window_->RequestRepaint();
}

// The window and its surface.

void Presenter::SetWindowSurfaceFromUIThread(Window* window, Surface* surface) {
  if (window == window_ && (!window || surface == surface_)) return;
  if (surface_) DetachSurface();
  if (window != window_) {
    if (Window* const old_window = std::exchange(window_, nullptr)) {
      old_window->SetPresenter(nullptr);
    }
    window_ = window;
  }
  if (!window_ || !surface) return;
  surface_ = surface;
  UpdateSurfaceMonitorFromUIThread(/*old_monitor_potentially_disconnected=*/true);
  ReconnectAndRepaint();
}

void Presenter::OnSurfaceResizeFromUIThread() {
  if (!surface_) return;
  TakePaintingFromRefreshingThread();
  ReconnectAndRepaint();
}

void Presenter::OnSurfaceMonitorUpdateFromUIThread(bool old_monitor_potentially_disconnected) {
  if (!surface_) return;
  const bool was_nowhere = !pacer_->monitor();
  UpdateSurfaceMonitorFromUIThread(old_monitor_potentially_disconnected);
  // Paints were dropped meanwhile.
  if (was_nowhere && pacer_->monitor()) RequestPaintViaWindow(Pacing::kUnpaced);
}

void Presenter::DetachSurface() {
  SetPaintThreadMode(PaintThreadMode::kNone);
  Disconnect();
  surface_ = nullptr;
  UpdateSurfaceMonitorFromUIThread(/*old_monitor_potentially_disconnected=*/true);
}

bool Presenter::IsConnected() const {
  return connection_ == SurfaceConnection::kPaintable ||
         connection_ == SurfaceConnection::kOutdated;
}

void Presenter::Disconnect() {
  if (IsConnected()) DisconnectPaintingFromSurfaceFromUIThreadImpl();
  connection_ = SurfaceConnection::kUnconnected;
  is_vsync_implicit_ = false;
  connection_width_ = connection_height_ = 0;
}

bool Presenter::RefreshSurfaceConnectionFromUIThread() {
  if (connection_ == SurfaceConnection::kUnusable) return false;
  uint32_t width = 0, height = 0;
  if (!surface_->GetSize(width, height) || width == 0 || height == 0) {
    Disconnect();
    return false;
  }
  const bool was_connected = IsConnected();
  bool is_vsync_implicit = false;
  const ConnectResult result = ConnectOrReconnectPaintingToSurfaceFromUIThread(
      *surface_, width, height, connection_ == SurfaceConnection::kPaintable, is_vsync_implicit);
  if (result == ConnectResult::kFailedRetryLater ||
      result == ConnectResult::kFailedSurfaceUnusable) {
    connection_ = result == ConnectResult::kFailedRetryLater ? SurfaceConnection::kUnconnected
                                                             : SurfaceConnection::kUnusable;
    return false;
  }
  connection_ = SurfaceConnection::kPaintable;
  has_painted_optimally_ = false;
  is_vsync_implicit_ = is_vsync_implicit;
  connection_width_ = width;
  connection_height_ = height;
  return result == ConnectResult::kConnectedContentsLost || !was_connected;
}

void Presenter::ReconnectAndRepaint() {
  if (is_painting_) {
    // A drawer has resized or reopened the window. The paint still needs its buffer and its view.
    connection_ = SurfaceConnection::kOutdated;
    return;
  }
  const bool needs_paint = RefreshSurfaceConnectionFromUIThread();
  SetPaintThreadMode(GetDesiredPaintThreadMode());
  if (needs_paint) RequestPaintViaWindow(Pacing::kUnpaced);
}

void Presenter::UpdateSurfaceMonitorFromUIThread(bool old_monitor_potentially_disconnected) {
  const auto handle = surface_ ? static_cast<HWND>(window_->GetNativeWindowHandle()) : nullptr;
  const HMONITOR monitor = handle ? MonitorFromWindow(handle, MONITOR_DEFAULTTONULL) : nullptr;
  if (old_monitor_potentially_disconnected || monitor != pacer_->monitor()) {
    pacer_->SetMonitor(monitor);
  }
}

// Drawers.

void Presenter::AddUIDrawerFromUIThread(UIDrawer* drawer, size_t z_order) {
  if (drawers_->Add(drawer, z_order)) UpdateUIDrawersPaintMode();
}

void Presenter::RemoveUIDrawerFromUIThread(UIDrawer* drawer) {
  if (drawers_->Remove(drawer)) UpdateUIDrawersPaintMode();
}

void Presenter::RequestUIPaintFromUIThread() {
  if (is_painting_) {
    is_ui_paint_requested_while_painting_ = true;
  } else if (!drawers_->empty() && paint_thread_mode_ != PaintThreadMode::kNone) {
    RequestPaintViaWindow(Pacing::kPaced);
  }
}

void Presenter::DrawUIDrawers(UIDrawContext& context) {
  drawers_->Draw(context);
}

void Presenter::UpdateUIDrawersPaintMode() {
  if (is_painting_) {
    is_ui_paint_requested_while_painting_ = true;
  } else if (paint_thread_mode_ != PaintThreadMode::kNone) {
    SetPaintThreadMode(GetDesiredPaintThreadMode());
    RequestPaintViaWindow(Pacing::kUnpaced);
  }
}

// Who paints.

Presenter::PaintThreadMode Presenter::GetDesiredPaintThreadMode() const {
  if (connection_ != SurfaceConnection::kPaintable) return PaintThreadMode::kNone;
  // The game must not be made to wait for the monitor, and drawers live on the UI thread.
  return cvars::host_present_from_non_ui_thread() && !is_vsync_implicit_ && drawers_->empty()
             ? PaintThreadMode::kRefreshingThread
             : PaintThreadMode::kUIThread;
}

void Presenter::SetPaintThreadMode(PaintThreadMode mode) {
  if (mode != paint_thread_mode_) {
    const std::lock_guard lock(paint_mutex_);
    paint_thread_mode_ = mode;
  }
  UpdateTickThreadRunning();
}

void Presenter::TakePaintingFromRefreshingThread() {
  if (paint_thread_mode_ == PaintThreadMode::kRefreshingThread) {
    SetPaintThreadMode(PaintThreadMode::kUIThread);
  }
}

void Presenter::UpdateTickThreadRunning() {
  pacer_->SetPacing(!is_vsync_implicit_ && paint_thread_mode_ != PaintThreadMode::kNone &&
                    !drawers_->empty());
}

}  // namespace orvane::ui
