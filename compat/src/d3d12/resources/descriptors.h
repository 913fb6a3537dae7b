// Descriptors and the heaps that hold them. The handles that the interface gives out are simply
// their addresses.
#pragma once

#include <variant>
#include <vector>

#include "d3d12/device_object.h"
#include "d3d12/shader/resources.h"
#include "d3d12/texture/view.h"

namespace compat::d3d12 {

class Resource;
struct Format;

// One level of a texture to draw to; null for a target that swallows everything.
struct TargetView {
  Resource* texture = nullptr;
  const Format* format = nullptr;
  uint32_t level = 0;
};

using Descriptor =
    std::variant<std::monostate, shader::BufferView, TextureView, shader::Sampler, TargetView>;

class DescriptorHeap final : public DeviceObject<ID3D12DescriptorHeap, ID3D12Pageable> {
 public:
  static HRESULT Create(const D3D12_DESCRIPTOR_HEAP_DESC* description, REFIID id, void** heap);

  D3D12_CPU_DESCRIPTOR_HANDLE GetCPUDescriptorHandleForHeapStart() override {
    return {reinterpret_cast<SIZE_T>(descriptors_.data())};
  }
  D3D12_GPU_DESCRIPTOR_HANDLE GetGPUDescriptorHandleForHeapStart() override {
    return {is_visible_ ? reinterpret_cast<UINT64>(descriptors_.data()) : 0};
  }

  // From the handle to the end of the heap; empty for handles of other heaps.
  std::span<const Descriptor> From(uint64_t handle) const;

 private:
  DescriptorHeap(UINT count, bool is_visible) : descriptors_(count), is_visible_(is_visible) {}

  std::vector<Descriptor> descriptors_;
  const bool is_visible_;
};

// Writes through a handle; without one the fault is reported.
void WriteDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle, const Descriptor& descriptor);
TargetView ReadTarget(D3D12_CPU_DESCRIPTOR_HANDLE handle);

// What the descriptions say. Unsound ones are reported, and become views of nothing.
Descriptor MakeShaderResourceView(Resource* resource,
                                  const D3D12_SHADER_RESOURCE_VIEW_DESC* description);
Descriptor MakeUnorderedAccessView(Resource* resource,
                                   const D3D12_UNORDERED_ACCESS_VIEW_DESC* description);
TargetView MakeRenderTargetView(Resource* resource,
                                const D3D12_RENDER_TARGET_VIEW_DESC* description);
TargetView MakeDepthStencilView(Resource* resource,
                                const D3D12_DEPTH_STENCIL_VIEW_DESC* description);
shader::Sampler MakeSampler(const D3D12_SAMPLER_DESC& description);

}  // namespace compat::d3d12
