/*
 * Shows the guest output and the user interface in a window through Direct3D 12. A refresh writes
 * the texture of a slot; a paint draws the acquired slot to the back buffer, lets the UI drawers
 * draw over it, and then the buffer is presented. Four trackers on the one direct queue count
 * paints, presents, refreshes and UI paints apart, so that a wait covers just the work that uses
 * an object. Paints and presents are awaited before the swap chain is resized or destroyed.
 */
#include <orvane/core/log.h>
#include <orvane/ui/d3d12/d3d12_presenter.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>
#include <orvane/ui/win32_surface.h>

#include <utility>

#include "ui/d3d12/guest_output_painter.h"
#include "ui/d3d12/guest_output_readback.h"
#include "ui/d3d12/swap_chain.h"
#include "ui/presenter/diagnostic_capture.h"

namespace orvane::ui::d3d12 {
namespace {

constinit DiagnosticCapture diagnostic_capture;  // one frame for the whole process

}  // namespace

D3D12Presenter::D3D12Presenter(DeviceLostCallback on_device_lost, const D3D12Provider& provider)
    : Presenter(std::move(on_device_lost)),
      provider_(provider),
      painter_(std::make_unique<GuestOutputPainter>(provider, paints_)),
      swap_chain_(std::make_unique<SwapChain>(provider)) {}

D3D12Presenter::~D3D12Presenter() {
  // The allocators, the list and the swap chain are released after this body, so the device has to
  // be done with them first.
  AwaitPaintsAndPresents();
  refreshes_.Shutdown();
  ui_submissions_.Shutdown();
}

bool D3D12Presenter::InitializeSurfaceIndependent() {
  // The trackers come first, and the painter was given one of them. The chain below stops at the
  // first step that fails.
  for (D3D12SubmissionTracker* tracker : {&paints_, &presents_, &refreshes_, &ui_submissions_}) {
    if (!tracker->Initialize(provider_.GetDevice(), provider_.GetDirectQueue())) return false;
  }
  return painter_->Initialize() && CreateCommandList() && swap_chain_->Initialize() &&
         InitializeCommonSurfaceIndependent();
}

// One list is enough, since it can be reset as soon as it has been submitted. An allocator cannot
// be reset until the device has finished with its commands, so there are several.
bool D3D12Presenter::CreateCommandList() {
  ID3D12Device* const device = provider_.GetDevice();
  for (ComPtr<ID3D12CommandAllocator>& allocator : allocators_) {
    if (FAILED(device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT,
                                              IID_PPV_ARGS(&allocator)))) {
      log::Error(
          log::core_category(),
          "D3D12Presenter: Failed to create a command allocator for drawing to a swap chain");
      return false;
    }
  }
  if (FAILED(device->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, allocators_[0].Get(),
                                       nullptr, IID_PPV_ARGS(&command_list_)))) {
    log::Error(log::core_category(),
               "D3D12Presenter: Failed to create the command list for drawing to a swap chain");
    return false;
  }
  // A new list is open for recording, and Paint begins with a Reset, which needs a closed one.
  command_list_->Close();
  return true;
}

uint32_t D3D12Presenter::GetSupportedSurfaceTypes() const {
  return Surface::TypeFlag(Surface::kWin32HwndTypeIndex);
}

bool D3D12Presenter::CaptureGuestOutput(CapturedImage& image) {
  GuestOutputReadback readback(provider_);
  {
    // The acquired output holds the mailbox's lock, so the block ends before Read and the lock is
    // held for the submission only. Without a valid output there is nothing to capture, and the
    // result is false.
    const AcquiredGuestOutput output = AcquireGuestOutput();
    if (!output.info.IsValid() || !readback.Submit(slots_[output.slot].texture.Get())) return false;
  }
  return readback.Read(image);
}

Presenter::ConnectResult D3D12Presenter::ConnectOrReconnectPaintingToSurfaceFromUIThread(
    Surface& surface, uint32_t width, uint32_t height, bool was_paintable,
    bool& is_vsync_implicit) {
  is_vsync_implicit = false;
  const PixelSize size{width, height};
  // If painting was not possible before, even a swap chain of the right size goes through Resize
  // below.
  if (was_paintable && swap_chain_->Fits(size)) return ConnectResult::kConnected;
  if (swap_chain_->exists()) {
    // DXGI cannot resize buffers that the device still uses. If Resize fails, control goes on to
    // Create.
    AwaitPaintsAndPresents();
    if (swap_chain_->Resize(size)) return ConnectResult::kConnectedContentsLost;
  }
  if (surface.GetType() != Surface::kWin32HwndTypeIndex) {
    log::Error(
        log::core_category(),
        "D3D12Presenter: Tried to create a swap chain for an unsupported Brindle surface type");
    return ConnectResult::kFailedSurfaceUnusable;
  }
  return swap_chain_->Create(static_cast<Win32HwndSurface&>(surface).hwnd(), size)
             ? ConnectResult::kConnectedContentsLost
             : ConnectResult::kFailedRetryLater;
}

void D3D12Presenter::DisconnectPaintingFromSurfaceFromUIThreadImpl() {
  AwaitPaintsAndPresents();
  swap_chain_->Destroy();
}

bool D3D12Presenter::RefreshGuestOutputImpl(uint32_t slot_index, uint32_t width, uint32_t height,
                                            const Refresher& refresher, bool& is_8bpc) {
  GuestOutputSlot& slot = slots_[slot_index];
  // A texture of the same size is used again. One of 1280x720 asked for 1920x1080 is dropped here
  // and made anew below.
  if (slot.texture) {
    const D3D12_RESOURCE_DESC description = slot.texture->GetDesc();
    if (description.Width != width || description.Height != height) {
      // Paints that still read it have references of their own.
      refreshes_.AwaitSubmissionCompletion(slot.last_refresh);
      slot.texture.Reset();
    }
  }
  if (!slot.texture) {
    slot.texture =
        util::CreateResource(provider_, util::kDefaultHeapProperties,
                             util::DescribeTexture2D(width, height, kGuestOutputFormat,
                                                     D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS),
                             kGuestOutputState);
  }
  // The slot stays empty after a failure, so the next refresh of it tries the creation again.
  if (!slot.texture) {
    log::Error(log::core_category(),
               "D3D12Presenter: Failed to create the guest output {}x{} texture", width, height);
    return false;
  }
  D3D12GuestOutputRefreshContext context(is_8bpc, slot.texture.Get());
  const bool is_refreshed = refresher(context);
  // Even a refresher that fails may have submitted something.
  slot.last_refresh = refreshes_.GetCurrentSubmission();
  // This moves the current number on, so last_refresh has to be taken before it. In the other
  // order, a change of size would wait for a refresh that has not been submitted yet.
  refreshes_.NextSubmission();
  return is_refreshed;
}

Presenter::PresentResult D3D12Presenter::PaintAndPresentImpl(bool execute_ui_drawers) {
  Paint(execute_ui_drawers);
  // A UI drawer may have closed the window during Paint, and then there is nothing to present.
  if (!swap_chain_->exists()) return PresentResult::kNotPresented;
  const HRESULT result = swap_chain_->Present();
  // Counted even if Present failed, as the result is looked at only below.
  presents_.NextSubmission();
  diagnostic_capture.CaptureGuestOutputForDiagnostics(*this);

  if (result == DXGI_ERROR_DEVICE_REMOVED) return PresentResult::kDeviceRemoved;
  if (result == DXGI_ERROR_DEVICE_RESET) return PresentResult::kDeviceReset;
  // Success codes other than S_OK, such as DXGI_STATUS_OCCLUDED, count as presented too.
  return SUCCEEDED(result) ? PresentResult::kPresented : PresentResult::kNotPresented;
}

void D3D12Presenter::Paint(bool execute_ui_drawers) {
  const uint64_t paint = paints_.GetCurrentSubmission();
  // Waits for the paint that last used the same allocator. If kPaintsInFlight were 3, paint 5
  // would wait for paint 2, as both use allocator 2. The first paints have no predecessor to wait
  // for.
  if (paint > kPaintsInFlight) paints_.AwaitSubmissionCompletion(paint - kPaintsInFlight);
  ID3D12CommandAllocator* const allocator = allocators_[paint % kPaintsInFlight].Get();
  allocator->Reset();

  ID3D12GraphicsCommandList* const list = command_list_.Get();
  const SwapChain::BackBuffer target = swap_chain_->GetBackBuffer();
  const uint32_t width = target.size.width, height = target.size.height;
  // May run twice in a paint. Both recordings go into the same allocator, which is not reset
  // between them because the device may still be reading the first. Reset clears the state of the
  // list, so the render target is set again, and the buffer returns to the present state each
  // time, where the next recording or Present expects it.
  const auto submit = [&](const auto& record) {
    list->Reset(allocator, nullptr);
    util::Transition(list, target.texture.Get(), D3D12_RESOURCE_STATE_PRESENT,
                     D3D12_RESOURCE_STATE_RENDER_TARGET);
    list->OMSetRenderTargets(1, &target.view, TRUE, nullptr);
    record();
    util::Transition(list, target.texture.Get(), D3D12_RESOURCE_STATE_RENDER_TARGET,
                     D3D12_RESOURCE_STATE_PRESENT);
    list->Close();
    util::Execute(provider_.GetDirectQueue(), list);
  };
  {
    // Submitted by itself, so that drawers, who may do anything, run without the mailbox's lock.
    const AcquiredGuestOutput output = AcquireGuestOutput();
    submit([&] {
      // The painter is called without a valid output too, with a null texture.
      painter_->Paint(list, GetGuestOutputPaintFlow(output.info, width, height),
                      output.info.IsValid() ? slots_[output.slot].texture.Get() : nullptr, target);
    });
  }
  if (execute_ui_drawers) {
    // Drawers get the numbers of the UI submissions, not of the paints. By them a drawer can tell
    // which of its resources the device may still read.
    D3D12UIDrawContext context(*this, width, height, list, ui_submissions_.GetCurrentSubmission(),
                               ui_submissions_.GetCompletedSubmission());
    submit([&] { DrawUIDrawers(context); });
    ui_submissions_.NextSubmission();
  }
  // One number covers both submissions, since they share the allocator.
  paints_.NextSubmission();
  // A drawer may have closed the window; then this is the last reference to the target.
  if (!swap_chain_->exists()) paints_.AwaitAllSubmissionsCompletion();
}

void D3D12Presenter::AwaitPaintsAndPresents() {
  // Presents need a wait of their own: Present is called after the paint's number has been closed,
  // so completed paints say nothing about it.
  presents_.AwaitAllSubmissionsCompletion();
  paints_.AwaitAllSubmissionsCompletion();
}

}  // namespace orvane::ui::d3d12
