// How the commands of a deferred command list lie in its stream.
#pragma once

#include <orvane/graphics/d3d12/deferred_command_list.h>

#include <array>

namespace orvane::graphics::d3d12 {

// The number goes into the header of each command. Recording and replay use the names, so the
// order is free, but a new kind needs a case in Player::Route. The test takes 41 for a number
// without a kind and must change when one is added.
enum class DeferredCommandList::Command : uint32_t {
  kClearDepthStencilView,
  kClearRenderTargetView,
  kClearUnorderedAccessViewUint,
  kCopyBufferRegion,
  kCopyResource,
  kCopyTexture,
  kCopyTextureRegion,
  kDispatch,
  kDrawIndexedInstanced,
  kDrawInstanced,
  kBeginQuery,
  kEndQuery,
  kResolveQueryData,
  kIASetIndexBuffer,
  kIASetPrimitiveTopology,
  kIASetVertexBuffers,
  kOMSetBlendFactor,
  kOMSetRenderTargets,
  kOMSetStencilRef,
  kResourceBarrier,
  kRSSetScissorRects,
  kRSSetViewports,
  kSetComputeRoot32BitConstants,
  kSetGraphicsRoot32BitConstants,
  kSetComputeRootConstantBufferView,
  kSetGraphicsRootConstantBufferView,
  kSetComputeRootDescriptorTable,
  kSetGraphicsRootDescriptorTable,
  kSetComputeRootShaderResourceView,
  kSetGraphicsRootShaderResourceView,
  kSetComputeRootSignature,
  kSetGraphicsRootSignature,
  kSetComputeRootUnorderedAccessView,
  kSetGraphicsRootUnorderedAccessView,
  kSetDescriptorHeaps,
  kSetPipelineState,
  kSetPendingPipelineState,
  kSetSamplePositions,
  kBeginEvent,
  kEndEvent,
  kSetMarker,
};

// Commands of a single value have no record of their own. Where a record has a count, that many
// items follow it.
namespace deferred {

// Exactly the 64 bits of one stream word, which the bit casts on both sides require.
struct Header {
  uint32_t command;
  // Length of the arguments in 64-bit words, rounded up, without this header.
  uint32_t argument_words;
};

struct ClearDepthStencil {
  D3D12_CPU_DESCRIPTOR_HANDLE view;
  D3D12_CLEAR_FLAGS flags;
  FLOAT depth;
  UINT8 stencil;
  UINT rect_count;
};

struct ClearRenderTarget {
  D3D12_CPU_DESCRIPTOR_HANDLE view;
  std::array<FLOAT, 4> color;
  UINT rect_count;
};

// The padding at the end counts as well: on a 64-bit build the fields take 44 bytes but the record
// 48, and the rectangles start at 48.
struct ClearUnorderedAccess {
  D3D12_GPU_DESCRIPTOR_HANDLE visible_view;
  D3D12_CPU_DESCRIPTOR_HANDLE view;
  ID3D12Resource* resource;
  std::array<UINT, 4> values;
  UINT rect_count;
};

struct CopyBuffer {
  ID3D12Resource* destination;
  UINT64 destination_offset;
  ID3D12Resource* source;
  UINT64 source_offset;
  UINT64 size;
};

struct CopyResource {
  ID3D12Resource* destination;
  ID3D12Resource* source;
};

struct CopyTexture {
  D3D12_TEXTURE_COPY_LOCATION destination;
  D3D12_TEXTURE_COPY_LOCATION source;
};

struct CopyTextureRegion {
  D3D12_TEXTURE_COPY_LOCATION destination;
  UINT x, y, z;
  D3D12_TEXTURE_COPY_LOCATION source;
  D3D12_BOX source_box;
  // Tells a missing box from one that is all zero.
  bool has_source_box;
};

struct Dispatch {
  UINT x, y, z;
};

struct DrawIndexed {
  UINT index_count;
  UINT instance_count;
  UINT start_index;
  INT base_vertex;
  UINT start_instance;
};

struct Draw {
  UINT vertex_count;
  UINT instance_count;
  UINT start_vertex;
  UINT start_instance;
};

struct Query {
  ID3D12QueryHeap* heap;
  D3D12_QUERY_TYPE type;
  UINT index;
};

struct ResolveQueries {
  ID3D12QueryHeap* heap;
  D3D12_QUERY_TYPE type;
  UINT first;
  // How many queries to resolve. No items follow, despite the count.
  UINT query_count;
  ID3D12Resource* destination;
  UINT64 offset;
};

struct VertexBuffers {
  UINT first_slot;
  UINT count;
};

// Has room for all eight handles that Direct3D allows, so unlike the other lists nothing follows
// it.
struct RenderTargets {
  UINT8 target_count;
  // When set, only the first handle is filled, while the count still gives the number of targets.
  bool is_one_range;
  bool has_depth_stencil;
  std::array<D3D12_CPU_DESCRIPTOR_HANDLE, 8> targets;
  D3D12_CPU_DESCRIPTOR_HANDLE depth_stencil;
};

// The barriers behind it hold pointers and need their alignment. A bare UINT would end after 4
// bytes, and the check in Write would refuse it.
struct alignas(D3D12_RESOURCE_BARRIER) Barriers {
  UINT count;
};

struct RootConstants {
  UINT parameter;
  UINT count;
  // Offset of the first constant within the root parameter; the values behind the record start at
  // their own beginning.
  UINT first;
};

struct RootView {
  UINT parameter;
  D3D12_GPU_VIRTUAL_ADDRESS address;
};

struct RootTable {
  UINT parameter;
  D3D12_GPU_DESCRIPTOR_HANDLE base;
};

struct DescriptorHeaps {
  ID3D12DescriptorHeap* view_heap;
  ID3D12DescriptorHeap* sampler_heap;
};

// Followed by the product of both counts, not by either alone.
struct SamplePositions {
  UINT samples_per_pixel;
  UINT pixel_count;
};

// Followed by the characters and a zero.
struct Text {
  // Characters only; the zero is not counted.
  UINT length;
};

}  // namespace deferred
}  // namespace orvane::graphics::d3d12
