// Puts the game's picture, and what is drawn over it, into a window. The graphics system owns it.
//
// One thread, always the same, hands in frames with RefreshGuestOutput. They go through a mailbox
// of three images, so a slow window makes frames be skipped and never makes the game wait. While
// nothing is drawn over the picture, that thread also paints and presents each frame itself. With
// drawers, painting moves to the UI thread, and is paced by the monitor where no frames come.
//
// It works without a window too: frames are then only kept, for CaptureGuestOutput.
#pragma once

#include <orvane/ui/guest_output.h>
#include <orvane/ui/ui_drawer.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>

namespace orvane::ui {

class GuestOutputMailbox;
class PaintPacer;
class Surface;
class UIDrawerSet;
class Window;

class Presenter {
 public:
  // `is_responsible`: it was the presenter's own work that lost the device.
  using DeviceLostCallback = std::function<void(bool is_responsible, bool from_ui_thread)>;

  // Where a frame is written to. Each kind of presenter adds its image.
  class GuestOutputRefreshContext {
   public:
    virtual ~GuestOutputRefreshContext() = default;
    // A frame with no more than 8 bits per channel needs no dithering at its own size.
    void SetIs8bpc(bool is_8bpc) { is_8bpc_ = is_8bpc; }

   protected:
    explicit GuestOutputRefreshContext(bool& is_8bpc) : is_8bpc_(is_8bpc) {}

   private:
    bool& is_8bpc_;
  };
  // Submits the work that writes the frame before it returns; false if it could not.
  using Refresher = std::function<bool(GuestOutputRefreshContext&)>;

  virtual ~Presenter();
  Presenter(const Presenter&) = delete;
  Presenter& operator=(const Presenter&) = delete;

  // Whether there is a new frame now. A zero among the numbers takes the picture away.
  bool RefreshGuestOutput(uint32_t frontbuffer_width, uint32_t frontbuffer_height,
                          uint32_t display_aspect_ratio_x, uint32_t display_aspect_ratio_y,
                          const Refresher& refresher);
  // Nobody sees the frames now, but the newest is shown as soon as the window comes back. From any
  // thread.
  bool IsWindowMinimized() const { return state_ == PaintState::kMinimized; }
  // The newest frame, at its own size; false when there is none. From any thread.
  virtual bool CaptureGuestOutput(CapturedImage& image) = 0;

  // For the window.

  // Bit n stands for surfaces of type n.
  virtual uint32_t GetSupportedSurfaceTypes() const = 0;
  // A window that is not open has no surface. Null takes the presenter off the window that it had.
  void SetWindowSurfaceFromUIThread(Window* window, Surface* surface);
  void OnSurfaceResizeFromUIThread();
  void OnSurfaceMonitorUpdateFromUIThread(bool old_monitor_potentially_disconnected);
  // Unless forced, does nothing when nobody has asked for it and there are no drawers.
  void PaintFromUIThread(bool force_paint = false);

  // For drawers, who may also call these while they draw. The highest z-order is drawn last.

  void AddUIDrawerFromUIThread(UIDrawer* drawer, size_t z_order);
  void RemoveUIDrawerFromUIThread(UIDrawer* drawer);
  void RequestUIPaintFromUIThread();

 protected:
  enum class PresentResult {
    kPresented,
    kPresentedSuboptimal,  // the connection no longer fits the surface well
    kNotPresented,
    kConnectionOutdated,  // not presented; the UI thread must connect again
    kDeviceRemoved,
    kDeviceReset,  // by this presenter's work
  };
  enum class ConnectResult {
    kConnected,
    kConnectedContentsLost,
    kFailedRetryLater,
    kFailedSurfaceUnusable,
  };
  // The newest frame. While the lock is held, no other reader moves on to a newer one, which would
  // give this slot back to the producer: hold it until the work that reads the image is submitted.
  struct AcquiredGuestOutput {
    std::unique_lock<std::mutex> lock;
    uint32_t slot;
    GuestOutputInfo info;  // not valid when there is no frame
  };

  explicit Presenter(DeviceLostCallback on_device_lost);
  // The last step of a subclass's own set-up.
  bool InitializeCommonSurfaceIndependent();

  AcquiredGuestOutput AcquireGuestOutput();
  // These two are for PaintAndPresentImpl.
  GuestOutputPaintFlow GetGuestOutputPaintFlow(const GuestOutputInfo& info,
                                               uint32_t render_target_width,
                                               uint32_t render_target_height) const;
  void DrawUIDrawers(UIDrawContext& context);

  // `is_vsync_implicit`: presenting waits for the monitor by itself.
  virtual ConnectResult ConnectOrReconnectPaintingToSurfaceFromUIThread(
      Surface& surface, uint32_t width, uint32_t height, bool was_paintable,
      bool& is_vsync_implicit) = 0;
  virtual void DisconnectPaintingFromSurfaceFromUIThreadImpl() = 0;
  // Makes the slot's image fit the size and runs the refresher on it.
  virtual bool RefreshGuestOutputImpl(uint32_t slot, uint32_t frontbuffer_width,
                                      uint32_t frontbuffer_height, const Refresher& refresher,
                                      bool& is_8bpc) = 0;
  // Only while connected, and never on two threads at once.
  virtual PresentResult PaintAndPresentImpl(bool execute_ui_drawers) = 0;

 private:
  // Who paints, if anybody can. A surface starts as kUnconnected; Connect makes it kUIThread, from
  // where LetPaint passes the painting on to the refreshing thread and takes it back.
  //
  // Only the UI thread changes the state, but for one case: whoever paints may find that the
  // connection no longer fits, and leaves it as kOutdated. The next paint of the UI thread then
  // connects again.
  enum class PaintState {
    kUnconnected,       // nobody; tried again at the surface's next event
    kMinimized,         // the same, and the window has no size
    kUnusable,          // nobody, as long as the window has this surface
    kOutdated,          // nobody before the UI thread has connected again
    kUIThread,          // the UI thread, when the window is asked to repaint
    kRefreshingThread,  // the thread that hands in the frames, each of them at once
  };
  struct Connection {
    PixelSize size{};
    bool is_vsync_implicit = false;
    bool has_been_optimal = false;
  };
  enum class Pacing { kPaced, kUnpaced };

  void ShowNewGuestOutput();
  PresentResult PaintAndPresent(bool with_drawers);
  bool ReportDeviceLoss(PresentResult result, bool from_ui_thread) const;
  // Not for a window without a surface.
  void RequestPaintViaWindow(Pacing pacing);
  void OnDrawersChanged();
  void UpdateSurfaceMonitorFromUIThread(bool old_monitor_potentially_disconnected);

  // These are the UI thread's ways from state to state.

  // Whether a paint is needed now.
  bool Connect();
  void Disconnect(PaintState next_state);
  // One of the two threads. Does nothing when nobody can paint.
  void LetPaint(PaintState painter);
  void Enter(PaintState state);

  bool IsPaintable() const;  // by one of the two threads
  bool IsConnected() const;
  PaintState ChoosePainter() const;
  void UpdatePacing();

  const DeviceLostCallback on_device_lost_;
  GuestOutputPaintSettings settings_;  // constant once the presenter is set up
  const std::unique_ptr<GuestOutputMailbox> mailbox_;
  bool has_guest_output_ = false;  // the producer's

  // The refreshing thread holds this while it paints or asks for a paint, and the UI thread while
  // it changes the state. So a change waits for the paint.
  std::mutex paint_mutex_;
  std::atomic<PaintState> state_ = PaintState::kUnconnected;
  std::atomic<bool> is_paint_requested_ = false;

  // These change only while nobody can paint.
  Window* window_ = nullptr;
  Surface* surface_ = nullptr;

  Connection connection_;  // for the thread that paints

  // The rest is the UI thread's.

  // Drawers may call anything during a paint. Until it is over, nobody connects again, and the
  // painting stays with the UI thread.
  bool is_painting_ = false;
  const std::unique_ptr<UIDrawerSet> drawers_;
  const std::unique_ptr<PaintPacer> pacer_;
};

}  // namespace orvane::ui
