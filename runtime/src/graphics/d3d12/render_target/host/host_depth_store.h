// A transfer cannot read the depth target that it draws to. Where it needs that target's own host
// depth, the floats are first put aside in the EDRAM buffer, which holds nothing of value between
// dumps.
#pragma once

#include <array>

#include "host_targets.h"

namespace orvane::graphics::d3d12 {

class HostDepthStore {
 public:
  explicit HostDepthStore(RenderTargetContext& context) : context_(context) {}
  bool Initialize();

  // For the transfers of the claim that name its own target.
  void Store(const RenderTargetCache::Claim& claim, const TransferRectangle& cutout);

 private:
  bool Bind(D3D12RenderTarget& target);

  RenderTargetContext& context_;
  ComPtr<ID3D12RootSignature> root_signature_;
  std::array<ComPtr<ID3D12PipelineState>, 3> pipelines_;  // By the samples.
};

}  // namespace orvane::graphics::d3d12
