// Calls of a Direct3D 12 command list, recorded while the guest's commands run and replayed when
// the submission ends. So a draw can name a pipeline that another thread is still creating. The
// command processor owns it and uses it on the GPU's own thread.
//
// The recorders take what the methods of the same name take. Arrays and texts are copied. Objects
// are not held, and must live until the replay.
#pragma once

#include <d3d12.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace orvane::graphics::d3d12 {

class DeferredCommandList {
 public:
  explicit DeferredCommandList(size_t initial_size_bytes = 1 << 20);

  // Keeps the memory.
  void Reset() { stream_.clear(); }
  bool empty() const { return stream_.empty(); }
  size_t size_bytes() const { return stream_.size() * sizeof stream_[0]; }
  // Draws and dispatches are dropped while no pipeline is set, or one that is not there yet.
  // Without the second list, sample positions are dropped too.
  void Execute(ID3D12GraphicsCommandList* command_list,
               ID3D12GraphicsCommandList1* command_list_1) const;

  // Work.
  void ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view, D3D12_CLEAR_FLAGS flags, FLOAT depth,
                             UINT8 stencil, UINT rect_count, const D3D12_RECT* rects);
  void ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view, const FLOAT color[4],
                             UINT rect_count, const D3D12_RECT* rects);
  void ClearUnorderedAccessViewUint(D3D12_GPU_DESCRIPTOR_HANDLE visible_view,
                                    D3D12_CPU_DESCRIPTOR_HANDLE view, ID3D12Resource* resource,
                                    const UINT values[4], UINT rect_count, const D3D12_RECT* rects);
  void CopyBufferRegion(ID3D12Resource* destination, UINT64 destination_offset,
                        ID3D12Resource* source, UINT64 source_offset, UINT64 size);
  void CopyResource(ID3D12Resource* destination, ID3D12Resource* source);
  // Of a whole subresource.
  void CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* destination,
                         const D3D12_TEXTURE_COPY_LOCATION* source);
  void CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* destination, UINT x, UINT y, UINT z,
                         const D3D12_TEXTURE_COPY_LOCATION* source, const D3D12_BOX* source_box);
  void Dispatch(UINT x, UINT y, UINT z);
  void DrawIndexedInstanced(UINT index_count, UINT instance_count, UINT start_index,
                            INT base_vertex, UINT start_instance);
  void DrawInstanced(UINT vertex_count, UINT instance_count, UINT start_vertex,
                     UINT start_instance);
  void BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index);
  void EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index);
  void ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT first, UINT count,
                        ID3D12Resource* destination, UINT64 offset);
  void ResourceBarrier(UINT count, const D3D12_RESOURCE_BARRIER* barriers);

  // State. There is one scissor rectangle and one viewport.
  void IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view);
  void IASetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology);
  void IASetVertexBuffers(UINT first_slot, UINT count, const D3D12_VERTEX_BUFFER_VIEW* views);
  void OMSetBlendFactor(const FLOAT factor[4]);
  void OMSetRenderTargets(UINT count, const D3D12_CPU_DESCRIPTOR_HANDLE* targets, BOOL is_one_range,
                          const D3D12_CPU_DESCRIPTOR_HANDLE* depth_stencil);
  void OMSetStencilRef(UINT reference);
  void RSSetScissorRects(const D3D12_RECT& rect);
  void RSSetViewports(const D3D12_VIEWPORT& viewport);
  void SetPipelineState(ID3D12PipelineState* pipeline);
  // The pipeline that the place holds at the replay.
  void SetPendingPipelineState(const std::atomic<ID3D12PipelineState*>* place);
  void SetSamplePositions(UINT samples_per_pixel, UINT pixel_count,
                          const D3D12_SAMPLE_POSITION* positions);

  // Bindings. Either heap may be null.
  void SetDescriptorHeaps(ID3D12DescriptorHeap* view_heap, ID3D12DescriptorHeap* sampler_heap);
  void SetComputeRootSignature(ID3D12RootSignature* signature);
  void SetGraphicsRootSignature(ID3D12RootSignature* signature);
  void SetComputeRoot32BitConstants(UINT parameter, UINT count, const void* values, UINT first);
  void SetGraphicsRoot32BitConstants(UINT parameter, UINT count, const void* values, UINT first);
  void SetComputeRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE base);
  void SetGraphicsRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE base);
  void SetComputeRootConstantBufferView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address);
  void SetGraphicsRootConstantBufferView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address);
  void SetComputeRootShaderResourceView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address);
  void SetGraphicsRootShaderResourceView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address);
  void SetComputeRootUnorderedAccessView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address);
  void SetGraphicsRootUnorderedAccessView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address);

  // For graphics debuggers.
  void BeginEvent(std::string_view text);
  void EndEvent();
  void SetMarker(std::string_view text);

  // Appends a command and returns its zeroed arguments, which stay in place until the next one. A
  // command that the replay does not know is skipped.
  void* WriteCommand(uint32_t command, size_t argument_size_bytes);

 private:
  enum class Command : uint32_t;
  class Player;

  // The items follow the record.
  template <typename Record, typename Item = std::byte>
  void Write(Command command, const Record& record, std::span<const Item> items = {});
  void WriteText(Command command, std::string_view text);

  std::vector<uint64_t> stream_;  // Each command is a header and its arguments, in whole words.
};

}  // namespace orvane::graphics::d3d12
