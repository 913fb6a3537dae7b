// Fills textures: a load shader converts the guest's data into the scratch buffer, from which it is
// copied into the subresources. The texture cache owns it; used on the GPU's own thread.
#pragma once

#include <orvane/graphics/d3d12/services/command_services.h>

#include <array>
#include <span>

#include "graphics/d3d12/texture/d3d12_texture.h"
#include "graphics/d3d12/texture/load_plan.h"

namespace orvane::graphics::d3d12 {

class TextureLoader {
 public:
  using D3D12Texture = D3D12TextureCache::D3D12Texture;

  // Scaled memory is null without a scale.
  TextureLoader(D3D12CommandServices& command_processor, D3D12SharedMemory& shared_memory,
                ScaledResolveMemory* scaled_memory, bool bindless)
      : command_processor_(command_processor),
        shared_memory_(shared_memory),
        scaled_memory_(scaled_memory),
        bindless_(bindless) {}
  // Logs why it failed.
  bool Initialize();

  // Null when there is none.
  ID3D12PipelineState* GetPipeline(LoadShader shader, bool scaled) const;
  // The texture's shader has a pipeline. After a failure the texture is as it was.
  bool Load(D3D12Texture& texture, const LoadPlan& plan);

 private:
  bool CreateRootSignature();
  bool CreatePipeline(LoadShader shader, bool scaled);

  bool Convert(const D3D12Texture& texture, const LoadPlan& plan, ID3D12Resource* buffer);
  void BindSharedMemory(uint32_t element_size_log2, const DescriptorHandles& descriptor);
  bool BindScaledMemory(SharedMemory::Range range, uint32_t element_size_log2,
                        const DescriptorHandles& descriptor);
  void Dispatch(const LoadPlan::StoredLevel& level, uint32_t source_offset, uint32_t layer_count,
                const LoadShaderParams& params);
  void CopyToTexture(D3D12Texture& texture, const LoadPlan& plan, ID3D12Resource* buffer);

  D3D12CommandServices& command_processor_;
  D3D12SharedMemory& shared_memory_;
  ScaledResolveMemory* const scaled_memory_;
  const bool bindless_;
  ComPtr<ID3D12RootSignature> root_signature_;
  // The plain ones, and the scaled ones.
  std::array<std::array<ComPtr<ID3D12PipelineState>, kLoadShaderCount>, 2> pipelines_;
};

}  // namespace orvane::graphics::d3d12
