// Records the game's picture, and the bars around it, into a render target. The presenter owns it;
// it is used by the thread that paints.
#pragma once

#include <orvane/ui/d3d12/d3d12_api.h>
#include <orvane/ui/d3d12/d3d12_submission_tracker.h>
#include <orvane/ui/guest_output.h>

#include <array>
#include <cstdint>

#include "ui/d3d12/presentation_shaders.h"
#include "ui/d3d12/swap_chain.h"

namespace orvane::ui::d3d12 {

class D3D12Provider;

class GuestOutputPainter {
 public:
  // `paints` numbers the lists that are recorded into.
  GuestOutputPainter(const D3D12Provider& provider, D3D12SubmissionTracker& paints)
      : provider_(provider), paints_(paints) {}
  bool Initialize();

  // The target is set already. The texture may be null where the flow has no pass; it is kept alive
  // until the GPU has read it.
  void Paint(ID3D12GraphicsCommandList* list, const GuestOutputPaintFlow& flow,
             ID3D12Resource* texture, const SwapChain::BackBuffer& target);

 private:
  // One for each image of the mailbox, so that none is written while the frames keep their size.
  struct View {
    ComPtr<ID3D12Resource> texture;
    uint64_t last_paint = 0;
  };

  bool CreateRootSignature();
  bool CreatePipelines();
  D3D12_GPU_DESCRIPTOR_HANDLE UseView(ID3D12Resource* texture);
  void ReleaseReplacedTextures(ID3D12Resource* current);
  void Draw(ID3D12GraphicsCommandList* list, const GuestOutputPaintFlow::Pass& pass,
            ID3D12Resource* texture, PixelSize target);

  const D3D12Provider& provider_;
  D3D12SubmissionTracker& paints_;
  ComPtr<ID3D12RootSignature> root_signature_;
  ComPtr<ID3D12PipelineState> pipelines_[static_cast<size_t>(PaintEffect::kCount)]
                                        [static_cast<size_t>(PixelSamples::kCount)];
  ComPtr<ID3D12DescriptorHeap> view_heap_;
  std::array<View, kMailboxSlotCount> views_;
};

}  // namespace orvane::ui::d3d12
