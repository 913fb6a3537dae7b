// The root signatures of transfers, and their pipelines, each made when it is first needed.
#pragma once

#include <array>
#include <span>
#include <unordered_map>
#include <vector>

#include "graphics/d3d12/render_target/cache_context.h"
#include "graphics/d3d12/render_target/shaders/target_shaders.h"

namespace orvane::graphics::d3d12 {

class TransferPipelines {
 public:
  explicit TransferPipelines(RenderTargetContext& context) : context_(context) {}
  bool Initialize();

  ID3D12RootSignature* GetRootSignature(TransferShaderKey key) const {
    return root_signatures_[key.root_signature(context_.settings)].Get();
  }
  // One, or one for each stencil bit. None, said once, when they cannot be made.
  std::span<const ComPtr<ID3D12PipelineState>> GetOrCreateTransferPipelines(TransferShaderKey key);

 private:
  using Pipelines = std::vector<ComPtr<ID3D12PipelineState>>;

  Pipelines Create(TransferShaderKey key);

  RenderTargetContext& context_;
  std::vector<uint8_t> vertex_shader_;
  std::array<ComPtr<ID3D12RootSignature>, std::size(kTransferRootSignatures)> root_signatures_;
  std::unordered_map<uint32_t, Pipelines> transfer_pipelines_;
};

}  // namespace orvane::graphics::d3d12
