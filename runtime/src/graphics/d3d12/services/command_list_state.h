// What the open submission's command list has been told, so that nothing is recorded twice. For the
// "GPU Commands" thread.
#pragma once

#include <d3d12.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <optional>

namespace orvane::graphics::d3d12 {

class DeferredCommandList;

class CommandListState {
 public:
  // Guest draws have no more.
  static constexpr uint32_t kMaxRootParameters = 10;

  explicit CommandListState(DeferredCommandList& list) : list_(list) {}

  // Everything is recorded again, as a new submission needs it.
  void Forget() { known_ = {}; }

  void SetViewport(const D3D12_VIEWPORT& viewport);
  void SetScissorRect(const D3D12_RECT& rect);
  void SetBlendFactor(const std::array<float, 4>& factor);
  void SetStencilReference(uint32_t reference);
  void SetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology);
  void SetPipeline(ID3D12PipelineState* pipeline);
  // One of the pipeline cache's, which may not exist before the submission ends.
  void SetPendingPipeline(const std::atomic<ID3D12PipelineState*>* place);

  void SetDescriptorHeaps(ID3D12DescriptorHeap* views, ID3D12DescriptorHeap* samplers);
  ID3D12DescriptorHeap* view_heap() const { return known_.view_heap; }
  ID3D12DescriptorHeap* sampler_heap() const { return known_.sampler_heap; }

  void SetGraphicsRootSignature(ID3D12RootSignature* signature);
  // For those who set root parameters on the list itself.
  void ForgetRootParameters() { known_.root_parameters = {}; }
  void SetRootConstantBuffer(uint32_t parameter, D3D12_GPU_VIRTUAL_ADDRESS address) {
    if (known_.root_parameters[parameter] != address) RecordConstantBuffer(parameter, address);
  }
  void SetRootTable(uint32_t parameter, D3D12_GPU_DESCRIPTOR_HANDLE table) {
    if (known_.root_parameters[parameter] != table.ptr) RecordTable(parameter, table);
  }

 private:
  struct Known {
    std::optional<D3D12_VIEWPORT> viewport;
    std::optional<D3D12_RECT> scissor;
    std::optional<std::array<uint32_t, 4>> blend_factor_bits;
    std::optional<uint32_t> stencil_reference;
    D3D12_PRIMITIVE_TOPOLOGY topology = D3D_PRIMITIVE_TOPOLOGY_UNDEFINED;
    const void* pipeline = nullptr;  // Of either kind.
    ID3D12DescriptorHeap* view_heap = nullptr;
    ID3D12DescriptorHeap* sampler_heap = nullptr;
    ID3D12RootSignature* root_signature = nullptr;
    std::array<uint64_t, kMaxRootParameters>
        root_parameters{};  // Addresses and handles; none is 0.
  };

  void RecordConstantBuffer(uint32_t parameter, D3D12_GPU_VIRTUAL_ADDRESS address);
  void RecordTable(uint32_t parameter, D3D12_GPU_DESCRIPTOR_HANDLE table);

  DeferredCommandList& list_;
  Known known_;
};

}  // namespace orvane::graphics::d3d12
