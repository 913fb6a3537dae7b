// Clears a rectangle of a host render target to what the guest's bits mean in its format.
#pragma once

#include <array>

#include "host_targets.h"

namespace orvane::graphics::d3d12 {

class HostClears {
 public:
  HostClears(RenderTargetContext& context, HostTargets& targets)
      : context_(context), targets_(targets) {}
  bool Initialize();

  // The first word of a sample is the low half of `bits`.
  void Clear(D3D12RenderTarget& target, const TransferRectangle& rectangle, uint64_t bits);

 private:
  // For words that no float equals; clears take floats even for views of integers.
  void DrawBits(D3D12RenderTarget& target, const D3D12_RECT& rect, uint64_t bits);

  RenderTargetContext& context_;
  HostTargets& targets_;
  ComPtr<ID3D12RootSignature> root_signature_;
  // For one word and for two, by the samples.
  std::array<std::array<ComPtr<ID3D12PipelineState>, 3>, 2> pipelines_;
};

}  // namespace orvane::graphics::d3d12
