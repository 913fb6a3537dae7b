// The backend's own compute work has one shape: root constants at b0, then one table per view.
#pragma once

#include <orvane/graphics/d3d12/services/command_services.h>

#include <initializer_list>
#include <span>

namespace orvane::graphics::d3d12 {

class ComputePass {
 public:
  struct View {
    D3D12_DESCRIPTOR_RANGE_TYPE type;
    uint32_t register_index;
  };

  explicit ComputePass(D3D12CommandServices& services) : services_(services) {}

  bool CreateRootSignature(uint32_t constant_count, std::initializer_list<View> views,
                           const D3D12_STATIC_SAMPLER_DESC* sampler = nullptr);
  // Null on failure.
  ComPtr<ID3D12PipelineState> CreatePipeline(std::span<const uint8_t> shader) const;

  // Submits the queued barriers first. The views are in the order of the root signature.
  void Dispatch(ID3D12PipelineState* pipeline, const void* constants,
                std::initializer_list<DescriptorHandles> views, uint32_t groups_x,
                uint32_t groups_y) const;

 private:
  D3D12CommandServices& services_;
  ComPtr<ID3D12RootSignature> root_signature_;
  uint32_t constant_count_ = 0;
};

}  // namespace orvane::graphics::d3d12
