// Records commands; the queue carries them out.
#pragma once

#include "command_stream.h"
#include "d3d12/pipeline/pipeline.h"
#include "device_object.h"
#include "engine.h"

namespace compat::d3d12 {

// Holds the commands of the lists that were recorded with it, from their execution until the engine
// has carried them out.
class CommandAllocator final : public DeviceObject<ID3D12CommandAllocator, ID3D12Pageable> {
 public:
  // One recording with its memory. It is kept apart from the list, so that the list can be reset
  // or released while the engine still has this recording to run.
  struct Commands {
    // Null when the list was given none. Allocate doesn't clear it; the constructor and Reset of
    // the list set it right after.
    PipelineState* initial_state = nullptr;
    CommandStream<Processor> stream;
    // Counts works, not lists. Atomic, because a work may be dropped on another thread than the
    // one that asks for the count.
    std::atomic<int> queued_count = 0;
  };

  // Fails with E_FAIL while work is queued. It changes nothing in either case, so it can be tried
  // again later.
  HRESULT Reset() override;

  // Empty ones, used before where possible.
  std::shared_ptr<Commands> Allocate();

 private:
  // Private, so that the object ends through its reference count and not by a delete from outside.
  ~CommandAllocator() override;

  bool HasQueuedWork() const;

  // Shared, so that an early release is a report, not a crash.
  std::vector<std::shared_ptr<Commands>> commands_;
};

// Is either open or closed. A new list is open and takes commands; Close ends that, and only then
// does the queue accept it; Reset opens it again with fresh Commands. Array and structure
// arguments are copied at the call, while resources, heaps, pipelines and signatures are kept as
// bare pointers, which the caller must keep alive until the work is done.
class CommandList final : public DeviceObject<ID3D12GraphicsCommandList, ID3D12CommandList> {
 public:
  // The initial state may be null.
  CommandList(CommandAllocator& allocator, PipelineState* initial_state);

  // The queue asks this before MakeWork, since an open list could still add to the stream while it
  // is being run.
  bool is_closed() const { return is_closed_; }
  // What has been recorded, whatever becomes of the list.
  Engine::Work MakeWork() const;

  // Fails only if the list is closed already. Commands that were dropped with a report don't make
  // it fail.
  HRESULT Close() override;
  // Needs a closed list and an allocator, which may be another one than before. Works made earlier
  // keep their own hold on the old Commands.
  HRESULT Reset(ID3D12CommandAllocator* allocator, ID3D12PipelineState* initial_state) override;

  void DrawInstanced(UINT vertex_count, UINT instance_count, UINT start_vertex,
                     UINT start_instance) override;
  void DrawIndexedInstanced(UINT index_count, UINT instance_count, UINT start_index,
                            INT base_vertex, UINT start_instance) override;
  void Dispatch(UINT x, UINT y, UINT z) override;

  void CopyBufferRegion(ID3D12Resource* destination, UINT64 destination_offset,
                        ID3D12Resource* source, UINT64 source_offset, UINT64 size) override;
  void CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* destination, UINT x, UINT y, UINT z,
                         const D3D12_TEXTURE_COPY_LOCATION* source, const D3D12_BOX* box) override;
  void CopyResource(ID3D12Resource* destination, ID3D12Resource* source) override;

  void IASetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology) override;
  void RSSetViewports(UINT count, const D3D12_VIEWPORT* viewports) override;
  void RSSetScissorRects(UINT count, const D3D12_RECT* rects) override;
  void OMSetBlendFactor(const FLOAT factor[4]) override;
  void OMSetStencilRef(UINT reference) override;
  void SetPipelineState(ID3D12PipelineState* state) override;
  void ResourceBarrier(UINT count, const D3D12_RESOURCE_BARRIER* barriers) override;
  void SetDescriptorHeaps(UINT count, ID3D12DescriptorHeap* const* heaps) override;

  void SetComputeRootSignature(ID3D12RootSignature* signature) override;
  void SetGraphicsRootSignature(ID3D12RootSignature* signature) override;
  void SetComputeRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) override;
  void SetGraphicsRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) override;
  void SetComputeRoot32BitConstants(UINT parameter, UINT count, const void* values,
                                    UINT first) override;
  void SetGraphicsRoot32BitConstants(UINT parameter, UINT count, const void* values,
                                     UINT first) override;
  void SetComputeRootConstantBufferView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS) override;
  void SetGraphicsRootConstantBufferView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS) override;
  void SetComputeRootShaderResourceView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS) override;
  void SetGraphicsRootShaderResourceView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS) override;
  void SetComputeRootUnorderedAccessView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS) override;
  void SetGraphicsRootUnorderedAccessView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS) override;

  void IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view) override;
  void IASetVertexBuffers(UINT first_slot, UINT count,
                          const D3D12_VERTEX_BUFFER_VIEW* views) override;
  // Reads the descriptors during the call, so their handles have to be valid then.
  void OMSetRenderTargets(UINT count, const D3D12_CPU_DESCRIPTOR_HANDLE* targets, BOOL is_one_range,
                          const D3D12_CPU_DESCRIPTOR_HANDLE* depth_stencil) override;

  void ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view, D3D12_CLEAR_FLAGS flags, FLOAT depth,
                             UINT8 stencil, UINT count, const D3D12_RECT* rects) override;
  void ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view, const FLOAT color[4], UINT count,
                             const D3D12_RECT* rects) override;
  void ClearUnorderedAccessViewUint(D3D12_GPU_DESCRIPTOR_HANDLE visible_view,
                                    D3D12_CPU_DESCRIPTOR_HANDLE view, ID3D12Resource* resource,
                                    const UINT values[4], UINT count,
                                    const D3D12_RECT* rects) override;

  void BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) override;
  void EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) override;
  // Writes 8 bytes for each query, one after the other from the offset on. The ranges are checked
  // when the command runs, not at the call.
  void ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT first, UINT count,
                        ID3D12Resource* destination, UINT64 offset) override;

  void SetMarker(UINT metadata, const void* data, UINT size) override;
  void BeginEvent(UINT metadata, const void* data, UINT size) override;
  void EndEvent() override;

 private:
  using Bind = Processor::Bind;

  // Defined in the source file, so it can be used only there. A command is called with a
  // Processor&, possibly several times, and must not change what it captured.
  template <typename Command>
  void Record(const Command& command);
  // This and the next three each serve a compute and a graphics method, which differ only in the
  // Bind they pass.
  void RecordSignature(Bind bind, ID3D12RootSignature* signature);
  void RecordTable(Bind bind, UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE base);
  // The values are read as 32-bit words, so there must be count * 4 bytes of them.
  void RecordConstants(Bind bind, UINT parameter, UINT count, const void* values, UINT first);
  void RecordAddress(Bind bind, UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address);

  // Set by Close and cleared by Reset, once the new Commands are in place.
  bool is_closed_ = false;
  // Filled by the constructor and replaced by Reset. Holding it keeps the allocator from giving
  // the same Commands to another list.
  std::shared_ptr<CommandAllocator::Commands> commands_;
};

}  // namespace compat::d3d12
