// The presenter over Direct3D 12. Its work goes to the provider's one queue, as does the GPU's, so
// the order of submission is all that makes a paint come after the frame that it shows.
//
//   presenter->RefreshGuestOutput(width, height, 16, 9, [&](auto& context) {
//     ID3D12Resource* const texture =
//         static_cast<D3D12Presenter::D3D12GuestOutputRefreshContext&>(context).texture();
//     ...  // from kGuestOutputState, write it, back to that state, and submit
//     return true;
//   });
#pragma once

#include <orvane/ui/d3d12/d3d12_api.h>
#include <orvane/ui/d3d12/d3d12_submission_tracker.h>
#include <orvane/ui/presenter.h>

#include <array>
#include <cstdint>
#include <memory>

namespace orvane::ui::d3d12 {

class D3D12Provider;
class GuestOutputPainter;
class SwapChain;

class D3D12UIDrawContext final : public UIDrawContext {
 public:
  D3D12UIDrawContext(Presenter& presenter, uint32_t render_target_width,
                     uint32_t render_target_height, ID3D12GraphicsCommandList* command_list,
                     uint64_t current_submission, uint64_t completed_submission)
      : UIDrawContext(presenter, render_target_width, render_target_height),
        command_list_(command_list),
        current_submission_(current_submission),
        completed_submission_(completed_submission) {}

  // The render target is set.
  ID3D12GraphicsCommandList* command_list() const { return command_list_.Get(); }
  // Paints with drawers are numbered, so that drawers know when they may reuse their memory.
  uint64_t current_submission() const { return current_submission_; }
  uint64_t completed_submission() const { return completed_submission_; }

 private:
  const ComPtr<ID3D12GraphicsCommandList> command_list_;
  const uint64_t current_submission_;
  const uint64_t completed_submission_;
};

class D3D12Presenter final : public Presenter {
 public:
  static constexpr DXGI_FORMAT kGuestOutputFormat = DXGI_FORMAT_R10G10B10A2_UNORM;
  // In which a refresher finds the texture, and leaves it.
  static constexpr D3D12_RESOURCE_STATES kGuestOutputState =
      D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE;
  static constexpr DXGI_FORMAT kSwapChainFormat = DXGI_FORMAT_B8G8R8A8_UNORM;

  class D3D12GuestOutputRefreshContext final : public GuestOutputRefreshContext {
   public:
    D3D12GuestOutputRefreshContext(bool& is_8bpc, ID3D12Resource* texture)
        : GuestOutputRefreshContext(is_8bpc), texture_(texture) {}

    // Of exactly the frame's size; allows unordered access. Its contents are undefined.
    ID3D12Resource* texture() const { return texture_.Get(); }

   private:
    const ComPtr<ID3D12Resource> texture_;
  };

  D3D12Presenter(DeviceLostCallback on_device_lost, const D3D12Provider& provider);
  ~D3D12Presenter() override;
  bool InitializeSurfaceIndependent();

  uint32_t GetSupportedSurfaceTypes() const override;
  bool CaptureGuestOutput(CapturedImage& image) override;

  void AwaitUISubmissionCompletionFromUIThread(uint64_t submission) {
    ui_submissions_.AwaitSubmissionCompletion(submission);
  }

 private:
  static constexpr uint32_t kPaintsInFlight = 3;

  struct GuestOutputSlot {
    uint64_t last_refresh = 0;
    ComPtr<ID3D12Resource> texture;
  };

  ConnectResult ConnectOrReconnectPaintingToSurfaceFromUIThread(Surface& surface, uint32_t width,
                                                                uint32_t height, bool was_paintable,
                                                                bool& is_vsync_implicit) override;
  void DisconnectPaintingFromSurfaceFromUIThreadImpl() override;
  bool RefreshGuestOutputImpl(uint32_t slot, uint32_t frontbuffer_width,
                              uint32_t frontbuffer_height, const Refresher& refresher,
                              bool& is_8bpc) override;
  PresentResult PaintAndPresentImpl(bool execute_ui_drawers) override;

  bool CreateCommandList();
  void Paint(bool execute_ui_drawers);
  void AwaitPaintsAndPresents();

  const D3D12Provider& provider_;

  // The producer's; a reader takes the texture of the slot that it has acquired.
  std::array<GuestOutputSlot, kMailboxSlotCount> slots_;
  D3D12SubmissionTracker refreshes_;

  // These belong to the thread that paints.
  D3D12SubmissionTracker paints_;
  D3D12SubmissionTracker presents_;
  D3D12SubmissionTracker ui_submissions_;
  std::array<ComPtr<ID3D12CommandAllocator>, kPaintsInFlight> allocators_;
  ComPtr<ID3D12GraphicsCommandList> command_list_;
  const std::unique_ptr<GuestOutputPainter> painter_;
  const std::unique_ptr<SwapChain> swap_chain_;
};

}  // namespace orvane::ui::d3d12
