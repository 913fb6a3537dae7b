// Draws the contents of tiles from the render targets that had them into those that have claimed
// them. Transfers with the same pipeline and sources make one draw.
#pragma once

#include <orvane/ui/d3d12/d3d12_upload_buffer_pool.h>

#include <span>
#include <vector>

#include "host_depth_store.h"
#include "host_targets.h"
#include "transfer_pipelines.h"

namespace orvane::graphics::d3d12 {

class Transfers {
 public:
  using Claim = RenderTargetCache::Claim;

  Transfers(RenderTargetContext& context, HostTargets& targets);
  bool Initialize() { return host_depth_store_.Initialize() && pipelines_.Initialize(); }
  void CompletedSubmissionUpdated();

  // Leaves the cutout alone. What lacks descriptors, memory or a pipeline is not drawn.
  void Perform(std::span<const Claim> claims, const TransferRectangle& cutout = {});

  // A bit for each TransferMode that has been drawn.
  uint32_t drawn_modes() const { return drawn_modes_; }

 private:
  struct Invocation {
    TransferShaderKey key;
    RenderTargetCache::Transfer transfer;
  };

  bool PrepareSources(std::span<const Claim> claims);
  void TransitionSources(const RenderTargetCache::Transfer& transfer,
                         const RenderTargetCache::RenderTarget* dest);
  void Draw(const Claim& claim, const TransferRectangle& cutout);
  void ListInvocations(const Claim& claim, bool with_stencil_bits);
  // Replaces rects_.
  void ListRects(std::span<const Invocation> invocations, RenderTargetKey dest,
                 const TransferRectangle& cutout);
  bool BindVertices();
  void BindArguments(const Invocation& invocation, RenderTargetKey dest);
  void DrawBatch(std::span<const Invocation> batch, D3D12RenderTarget& dest,
                 const TransferRectangle& cutout);

  RenderTargetContext& context_;
  HostTargets& targets_;
  HostDepthStore host_depth_store_;
  TransferPipelines pipelines_;
  ui::d3d12::D3D12UploadBufferPool vertex_pool_;
  uint32_t drawn_modes_ = 0;

  // Of the call at hand; here so that they keep their memory.
  std::vector<Invocation> invocations_;
  std::vector<D3D12_RECT> rects_;
};

}  // namespace orvane::graphics::d3d12
