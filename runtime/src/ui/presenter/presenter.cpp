/*
 * Shows the newest guest frame in a window, with drawers on top, and decides which of two threads
 * paints. RefreshGuestOutput() fills a mailbox slot and publishes it; the refreshing thread then
 * paints it itself under paint_mutex_, or asks the window for a repaint that arrives in
 * PaintFromUIThread(). The choice lives in state_, which the UI thread switches under the mutex,
 * while a paint may only mark the connection outdated. Connections, monitors and drawers belong to
 * the UI thread, which takes painting to itself before it connects again and then hands it on by
 * ChoosePainter().
 */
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

// Read whenever a painter is chosen, so a change takes effect with the next resize, drawer change
// or paint on the UI thread.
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
  // Copied once here, so later changes to these flags do not reach a running presenter.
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
  // An invalid frame clears the picture, but only once: for widths 0, 1, 0, 0 the first and the
  // last return early, and the third is published so that the old picture is painted over.
  GuestOutputInfo info{frontbuffer_width, frontbuffer_height, display_aspect_ratio_x,
                       display_aspect_ratio_y};
  if (info.IsValid()) {
    // On failure nothing is published, so the last good frame stays the newest and can still be
    // painted.
    if (!RefreshGuestOutputImpl(mailbox_->writable_slot(), frontbuffer_width, frontbuffer_height,
                                refresher, info.is_8bpc)) {
      return false;
    }
  } else if (!has_guest_output_) {
    return false;
  }
  has_guest_output_ = info.IsValid();
  // Must come before the paint, which takes its frame from the mailbox and not from here.
  mailbox_->Publish(info);
  ShowNewGuestOutput();
  return has_guest_output_;
}

// Runs on the refreshing thread. Without a usable connection it does nothing, and the frame waits
// in the mailbox until a new connection is painted.
void Presenter::ShowNewGuestOutput() {
  PresentResult result = PresentResult::kNotPresented;
  {
    const std::lock_guard lock(paint_mutex_);
    if (state_ == PaintState::kRefreshingThread) result = PaintAndPresent(/*with_drawers=*/false);
    // Not an else: a paint just above may have found the connection outdated, and only the UI
    // thread can make it again.
    if (state_ == PaintState::kUIThread || state_ == PaintState::kOutdated) {
      RequestPaintViaWindow(Pacing::kUnpaced);
    }
  }
  // Reported after the lock is released, so a long callback does not keep the UI thread waiting in
  // Enter() or LetPaint().
  ReportDeviceLoss(result, /*from_ui_thread=*/false);
}

// The lock moves out with the result, so the reader mutex stays held for as long as the caller
// keeps that result.
Presenter::AcquiredGuestOutput Presenter::AcquireGuestOutput() {
  std::unique_lock lock(mailbox_->reader_mutex());
  const uint32_t slot = mailbox_->Acquire();
  return {std::move(lock), slot, mailbox_->info(slot)};
}

GuestOutputPaintFlow Presenter::GetGuestOutputPaintFlow(const GuestOutputInfo& info,
                                                        uint32_t render_target_width,
                                                        uint32_t render_target_height) const {
  return PlanGuestOutputPaint(info, connection_.size, {render_target_width, render_target_height},
                              settings_);
}

// Painting.

void Presenter::PaintFromUIThread(bool force_paint) {
  // Off all monitors the request flag is left set, and OnSurfaceMonitorUpdateFromUIThread() asks
  // again when a monitor is back.
  if (!surface_ || !pacer_->monitor()) return;
  // Taken before the paint, because drawers may add or remove themselves while they draw.
  const bool had_drawers = !drawers_->empty();
  // Cleared before the paint, so that a request made during it survives and is passed to the
  // window at the end.
  const bool was_requested = is_paint_requested_.exchange(false);
  PresentResult result = PresentResult::kNotPresented;
  if (force_paint || had_drawers || was_requested) {
    // Waits for a running paint of the other thread, which may leave the connection outdated;
    // hence the state is looked at again below.
    LetPaint(PaintState::kUIThread);
    if (state_ == PaintState::kOutdated) Connect();
    if (state_ == PaintState::kUIThread) {
      pacer_->WaitForUIPaintTick();
      is_painting_ = true;
      result = PaintAndPresent(had_drawers);
      is_painting_ = false;
    }
  }
  LetPaint(ChoosePainter());
  // After a reported loss nothing more is requested, since another paint would meet the same lost
  // device.
  if (ReportDeviceLoss(result, /*from_ui_thread=*/true)) return;

  // What the last drawers have left is to be painted over.
  const bool is_stale = IsPaintable() && had_drawers && drawers_->empty();
  if (state_ == PaintState::kOutdated || is_stale) {
    RequestPaintViaWindow(Pacing::kUnpaced);
  } else if (IsPaintable() && is_paint_requested_) {
    window_->RequestRepaint();  // again, since the window paints nothing during a paint
  }
}

// The refreshing thread calls this with paint_mutex_ held, the UI thread without it, relying on
// the state to keep the other thread from painting.
Presenter::PresentResult Presenter::PaintAndPresent(bool with_drawers) {
  const PresentResult result = PaintAndPresentImpl(with_drawers);
  // A connection that has never been optimal would not become so by making it again.
  const bool is_outdated =
      result == PresentResult::kConnectionOutdated ||
      (result == PresentResult::kPresentedSuboptimal && connection_.has_been_optimal);
  // If a drawer has detached the surface during the paint, the state is no longer paintable and
  // must not be turned back into a connected one.
  if (is_outdated && IsPaintable()) state_ = PaintState::kOutdated;
  if (result == PresentResult::kPresented) connection_.has_been_optimal = true;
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
  // For changes that should show at once; paced requests wait for the monitor's tick in
  // PaintFromUIThread().
  if (pacing == Pacing::kUnpaced) pacer_->LetNextPaintPass();
  is_paint_requested_ = true;
  window_->RequestRepaint();
}

// The window and its surface.

void Presenter::SetWindowSurfaceFromUIThread(Window* window, Surface* surface) {
  // A null window is the same whatever the surface. This also ends the call that the old window
  // may make back from SetPresenter(nullptr) below, where window_ is already null.
  if (window == window_ && (!window || surface == surface_)) return;
  if (surface_) {
    Disconnect(PaintState::kUnconnected);
    surface_ = nullptr;
    UpdateSurfaceMonitorFromUIThread(/*old_monitor_potentially_disconnected=*/true);
  }
  if (window != window_) {
    if (Window* const old_window = std::exchange(window_, nullptr)) {
      old_window->SetPresenter(nullptr);
    }
    window_ = window;
  }
  if (!window_ || !surface) return;
  surface_ = surface;
  UpdateSurfaceMonitorFromUIThread(/*old_monitor_potentially_disconnected=*/true);
  OnSurfaceResizeFromUIThread();
}

void Presenter::OnSurfaceResizeFromUIThread() {
  if (!surface_) return;
  if (is_painting_) {
    // A drawer has resized or reopened the window. The paint still needs its buffer and its view.
    Enter(PaintState::kOutdated);
    return;
  }
  // Keeps the refreshing thread from painting while the connection is being replaced.
  LetPaint(PaintState::kUIThread);
  const bool needs_paint = Connect();
  LetPaint(ChoosePainter());
  if (needs_paint) RequestPaintViaWindow(Pacing::kUnpaced);
}

void Presenter::OnSurfaceMonitorUpdateFromUIThread(bool old_monitor_potentially_disconnected) {
  if (!surface_) return;
  const bool was_nowhere = !pacer_->monitor();
  UpdateSurfaceMonitorFromUIThread(old_monitor_potentially_disconnected);
  // Paints were dropped meanwhile.
  if (was_nowhere && pacer_->monitor()) RequestPaintViaWindow(Pacing::kUnpaced);
}

bool Presenter::Connect() {
  // Lasts until another surface is set, because only Disconnect(kUnconnected) leads out of this
  // state.
  if (state_ == PaintState::kUnusable) return false;
  uint32_t width = 0, height = 0;
  if (!surface_->GetSize(width, height) || width == 0 || height == 0) {
    Disconnect(PaintState::kMinimized);
    return false;
  }
  const bool was_connected = IsConnected();
  bool is_vsync_implicit = false;
  const ConnectResult result = ConnectOrReconnectPaintingToSurfaceFromUIThread(
      *surface_, width, height, IsPaintable(), is_vsync_implicit);
  if (result == ConnectResult::kFailedRetryLater ||
      result == ConnectResult::kFailedSurfaceUnusable) {
    Enter(result == ConnectResult::kFailedRetryLater ? PaintState::kUnconnected
                                                     : PaintState::kUnusable);
    return false;
  }
  // Set before Enter(), whose pacing depends on is_vsync_implicit. Replacing the whole struct also
  // drops what was known of the old connection's quality.
  connection_ = {.size = {width, height}, .is_vsync_implicit = is_vsync_implicit};
  Enter(PaintState::kUIThread);
  // A surface that was connected and has kept its contents needs no new paint.
  return result == ConnectResult::kConnectedContentsLost || !was_connected;
}

void Presenter::Disconnect(PaintState next_state) {
  const bool was_connected = IsConnected();
  // The state changes first: Enter() waits for a running paint and prevents the next, so the
  // implementation can let go of the surface unused.
  Enter(next_state);
  if (was_connected) DisconnectPaintingFromSurfaceFromUIThreadImpl();
  connection_ = {};
}

void Presenter::UpdateSurfaceMonitorFromUIThread(bool old_monitor_potentially_disconnected) {
  const auto handle = surface_ ? static_cast<HWND>(window_->GetNativeWindowHandle()) : nullptr;
  // Null when the window touches no monitor, which stops painting on the UI thread.
  const HMONITOR monitor = handle ? MonitorFromWindow(handle, MONITOR_DEFAULTTONULL) : nullptr;
  // A monitor that may have been disconnected is set again even if its handle is the same.
  if (old_monitor_potentially_disconnected || monitor != pacer_->monitor()) {
    pacer_->SetMonitor(monitor);
  }
}

// Drawers.

void Presenter::AddUIDrawerFromUIThread(UIDrawer* drawer, size_t z_order) {
  if (drawers_->Add(drawer, z_order)) OnDrawersChanged();
}

void Presenter::RemoveUIDrawerFromUIThread(UIDrawer* drawer) {
  if (drawers_->Remove(drawer)) OnDrawersChanged();
}

void Presenter::RequestUIPaintFromUIThread() {
  if (IsPaintable() && !drawers_->empty()) RequestPaintViaWindow(Pacing::kPaced);
}

void Presenter::DrawUIDrawers(UIDrawContext& context) {
  drawers_->Draw(context);
}

void Presenter::OnDrawersChanged() {
  if (!IsPaintable()) return;
  // The running paint must keep its state, or the other thread could start painting beside it.
  // PaintFromUIThread() chooses the painter afterwards.
  if (is_painting_) {
    RequestPaintViaWindow(Pacing::kPaced);
  } else {
    LetPaint(ChoosePainter());
    RequestPaintViaWindow(Pacing::kUnpaced);
  }
}

// The state.

bool Presenter::IsPaintable() const {
  // Read once, so both comparisons see the same state even if the other thread marks the
  // connection outdated meanwhile.
  const PaintState state = state_;
  return state == PaintState::kUIThread || state == PaintState::kRefreshingThread;
}

bool Presenter::IsConnected() const {
  // An outdated connection still holds the surface and has to be released. The order matters: the
  // refreshing thread can turn paintable into outdated between the two reads, and the other way
  // round that would look unconnected.
  return IsPaintable() || state_ == PaintState::kOutdated;
}

Presenter::PaintState Presenter::ChoosePainter() const {
  // The game must not be made to wait for the monitor, and drawers live on the UI thread.
  return cvars::host_present_from_non_ui_thread() && !connection_.is_vsync_implicit &&
                 drawers_->empty()
             ? PaintState::kRefreshingThread
             : PaintState::kUIThread;
}

// A paint on the UI thread does not hold the lock, so drawers may cause a call to this while they
// draw.
void Presenter::Enter(PaintState state) {
  {
    const std::lock_guard lock(paint_mutex_);
    state_ = state;
  }
  UpdatePacing();
}

void Presenter::LetPaint(PaintState painter) {
  // Does nothing to a state that is not paintable, so an outdated or minimized connection is never
  // declared usable here.
  if (IsPaintable() && state_ != painter) {
    // This waits for a paint of the refreshing thread, after which the connection may be outdated.
    const std::lock_guard lock(paint_mutex_);
    if (IsPaintable()) state_ = painter;
  }
  // Needed even if the painter stays the same, since the set of drawers may have become empty or
  // not.
  UpdatePacing();
}

void Presenter::UpdatePacing() {
  // Ticks are needed only for drawers that ask for repaints of their own; an implicit vsync
  // already holds paints back.
  pacer_->SetPacing(IsPaintable() && !connection_.is_vsync_implicit && !drawers_->empty());
}

}  // namespace orvane::ui
