// The device itself: it makes all the other objects.
#pragma once

#include <memory>

#include "com/object.h"
#include "command_queue.h"

namespace compat::d3d12 {

// Keeps no list of what it has made: its one member is the engine, and everything else is worked
// out for each call. Methods that return a new object start with BeginCreation and so fail once
// the device is removed. Those that write descriptors, compute sizes or answer questions do not,
// and go on working.
class Device final : public ComObject<ID3D12Device, ID3D12Object> {
 public:
  Device();

  // Overridden because one interface, the data about a removal, depends on the state of the engine
  // and not just on the type of this object.
  HRESULT QueryInterface(REFIID id, void** object) override;
  // The name is accepted and dropped, unlike in DeviceObject, which keeps it.
  HRESULT SetName(LPCWSTR) override { return S_OK; }
  HRESULT CreateCommandQueue(const D3D12_COMMAND_QUEUE_DESC* description, REFIID id,
                             void** queue) override;
  HRESULT CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE type, REFIID id,
                                 void** allocator) override;
  HRESULT CreateGraphicsPipelineState(const D3D12_GRAPHICS_PIPELINE_STATE_DESC* description,
                                      REFIID id, void** state) override;
  HRESULT CreateComputePipelineState(const D3D12_COMPUTE_PIPELINE_STATE_DESC* description,
                                     REFIID id, void** state) override;
  // The allocator is required and the initial state optional. Bundles are refused, and the node
  // mask is ignored.
  HRESULT CreateCommandList(UINT node_mask, D3D12_COMMAND_LIST_TYPE type,
                            ID3D12CommandAllocator* allocator, ID3D12PipelineState* initial_state,
                            REFIID id, void** list) override;
  // `size` must be exactly that of the structure belonging to `feature`. An unknown feature gives
  // E_INVALIDARG.
  HRESULT CheckFeatureSupport(D3D12_FEATURE feature, void* data, UINT size) override;
  HRESULT CreateDescriptorHeap(const D3D12_DESCRIPTOR_HEAP_DESC* description, REFIID id,
                               void** heap) override;
  UINT GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE type) override;
  HRESULT CreateRootSignature(UINT node_mask, const void* blob, SIZE_T size, REFIID id,
                              void** signature) override;
  void CreateShaderResourceView(ID3D12Resource* resource,
                                const D3D12_SHADER_RESOURCE_VIEW_DESC* description,
                                D3D12_CPU_DESCRIPTOR_HANDLE destination) override;
  // A counter is reported and otherwise ignored.
  void CreateUnorderedAccessView(ID3D12Resource* resource, ID3D12Resource* counter,
                                 const D3D12_UNORDERED_ACCESS_VIEW_DESC* description,
                                 D3D12_CPU_DESCRIPTOR_HANDLE destination) override;
  void CreateRenderTargetView(ID3D12Resource* resource,
                              const D3D12_RENDER_TARGET_VIEW_DESC* description,
                              D3D12_CPU_DESCRIPTOR_HANDLE destination) override;
  void CreateDepthStencilView(ID3D12Resource* resource,
                              const D3D12_DEPTH_STENCIL_VIEW_DESC* description,
                              D3D12_CPU_DESCRIPTOR_HANDLE destination) override;
  void CreateSampler(const D3D12_SAMPLER_DESC* description,
                     D3D12_CPU_DESCRIPTOR_HANDLE destination) override;
  // Copies `count` consecutive descriptors. If either handle is null, it reports that and copies
  // nothing, even for a count of 0.
  void CopyDescriptorsSimple(UINT count, D3D12_CPU_DESCRIPTOR_HANDLE destination,
                             D3D12_CPU_DESCRIPTOR_HANDLE source,
                             D3D12_DESCRIPTOR_HEAP_TYPE type) override;
  // A count of 0 gives a size of 0. The visible mask is ignored.
  D3D12_RESOURCE_ALLOCATION_INFO GetResourceAllocationInfo(
      UINT visible_mask, UINT count, const D3D12_RESOURCE_DESC* descriptions) override;
  // Of the heap flags only D3D12_HEAP_FLAG_CREATE_NOT_ZEROED is looked at here, and only when the
  // engine is strict.
  HRESULT CreateCommittedResource(const D3D12_HEAP_PROPERTIES* heap_properties,
                                  D3D12_HEAP_FLAGS heap_flags,
                                  const D3D12_RESOURCE_DESC* description,
                                  D3D12_RESOURCE_STATES initial_state,
                                  const D3D12_CLEAR_VALUE* clear_value, REFIID id,
                                  void** resource) override;
  HRESULT CreateHeap(const D3D12_HEAP_DESC* description, REFIID id, void** heap) override;
  // The clear value is ignored, whereas CreateCommittedResource passes its own on.
  HRESULT CreateReservedResource(const D3D12_RESOURCE_DESC* description,
                                 D3D12_RESOURCE_STATES initial_state,
                                 const D3D12_CLEAR_VALUE* clear_value, REFIID id,
                                 void** resource) override;
  HRESULT CreateFence(UINT64 initial_value, D3D12_FENCE_FLAGS flags, REFIID id,
                      void** fence) override;
  // S_OK as long as the engine knows of no removal.
  HRESULT GetDeviceRemovedReason() override;
  // Pure arithmetic on the description, passed on to FindFootprints.
  void GetCopyableFootprints(const D3D12_RESOURCE_DESC* description, UINT first_subresource,
                             UINT subresource_count, UINT64 base_offset,
                             D3D12_PLACED_SUBRESOURCE_FOOTPRINT* layouts, UINT* row_counts,
                             UINT64* row_sizes, UINT64* total_size) override;
  HRESULT CreateQueryHeap(const D3D12_QUERY_HEAP_DESC* description, REFIID id,
                          void** heap) override;

 private:
  // Every creation begins with this. A failure has emptied `object`.
  HRESULT BeginCreation(void** object) const;
  // Refers into the engine, so the reference must not be kept beyond the engine's life.
  const DeviceFaults& faults() const { return engine_->faults(); }

  // Shared because queues and fences are given it too. The pointer is const: a device keeps one
  // engine all its life, so a removal is final unless the engine itself takes it back.
  const std::shared_ptr<Engine> engine_;
};

}  // namespace compat::d3d12
