// What everybody who uses the device needs, in one call each. No state; any thread.
//
// Functions that make something give null on failure and, unless they say so, leave the message to
// the caller, who knows what it was for.
#pragma once

#include <orvane/ui/d3d12/d3d12_api.h>

#include <cstddef>
#include <cstdint>
#include <span>

namespace orvane::ui::d3d12 {
class D3D12Provider;
}

namespace orvane::ui::d3d12::util {

inline constexpr D3D12_HEAP_PROPERTIES kDefaultHeapProperties{.Type = D3D12_HEAP_TYPE_DEFAULT};
inline constexpr D3D12_HEAP_PROPERTIES kUploadHeapProperties{.Type = D3D12_HEAP_TYPE_UPLOAD};
inline constexpr D3D12_HEAP_PROPERTIES kReadbackHeapProperties{.Type = D3D12_HEAP_TYPE_READBACK};

// Resources.

constexpr D3D12_RESOURCE_DESC DescribeBuffer(
    uint64_t size, D3D12_RESOURCE_FLAGS flags = D3D12_RESOURCE_FLAG_NONE) {
  return {.Dimension = D3D12_RESOURCE_DIMENSION_BUFFER,
          .Width = size,
          .Height = 1,
          .DepthOrArraySize = 1,
          .MipLevels = 1,
          .SampleDesc = {.Count = 1},
          .Layout = D3D12_TEXTURE_LAYOUT_ROW_MAJOR,
          .Flags = flags};
}
// With one layer, one mip level and one sample.
constexpr D3D12_RESOURCE_DESC DescribeTexture2D(
    uint32_t width, uint32_t height, DXGI_FORMAT format,
    D3D12_RESOURCE_FLAGS flags = D3D12_RESOURCE_FLAG_NONE) {
  return {.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE2D,
          .Width = width,
          .Height = height,
          .DepthOrArraySize = 1,
          .MipLevels = 1,
          .Format = format,
          .SampleDesc = {.Count = 1},
          .Flags = flags};
}
// A committed resource whose first contents are undefined.
ComPtr<ID3D12Resource> CreateResource(const D3D12Provider& provider,
                                      const D3D12_HEAP_PROPERTIES& heap,
                                      const D3D12_RESOURCE_DESC& description,
                                      D3D12_RESOURCE_STATES state);
// Memory for tiled buffers, and its place in one; a heap may have places in several. Sizes and
// offsets are bytes, in whole tiles. The mapping goes on the direct queue at once.
ComPtr<ID3D12Heap> CreateTileHeap(const D3D12Provider& provider, uint64_t size);
void MapTileHeap(const D3D12Provider& provider, ID3D12Resource* buffer, uint64_t offset,
                 ID3D12Heap* heap, uint64_t size);
// All of an upload buffer, to be written only.
uint8_t* MapForWriting(ID3D12Resource* buffer);

// How the first subresource of a texture lies in a buffer.
struct Footprint {
  D3D12_PLACED_SUBRESOURCE_FOOTPRINT layout;
  uint64_t buffer_size;
};
Footprint GetFootprint(ID3D12Device* device, ID3D12Resource* texture);

constexpr D3D12_TEXTURE_COPY_LOCATION InTexture(ID3D12Resource* texture, uint32_t subresource = 0) {
  return {.pResource = texture,
          .Type = D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX,
          .SubresourceIndex = subresource};
}
constexpr D3D12_TEXTURE_COPY_LOCATION InBuffer(ID3D12Resource* buffer,
                                               const D3D12_PLACED_SUBRESOURCE_FOOTPRINT& layout) {
  return {.pResource = buffer,
          .Type = D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT,
          .PlacedFootprint = layout};
}

constexpr D3D12_RESOURCE_BARRIER TransitionBarrier(
    ID3D12Resource* resource, D3D12_RESOURCE_STATES before, D3D12_RESOURCE_STATES after,
    uint32_t subresource = D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES) {
  return {.Type = D3D12_RESOURCE_BARRIER_TYPE_TRANSITION,
          .Transition = {resource, subresource, before, after}};
}
void Transition(ID3D12GraphicsCommandList* list, ID3D12Resource* resource,
                D3D12_RESOURCE_STATES before, D3D12_RESOURCE_STATES after);
// The list is closed.
inline void Execute(ID3D12CommandQueue* queue, ID3D12CommandList* list) {
  queue->ExecuteCommandLists(1, &list);
}

// Root signatures and pipelines. Registers are those of space 0.

template <typename Constants>
inline constexpr uint32_t kWordCount = sizeof(Constants) / sizeof(uint32_t);
constexpr D3D12_ROOT_PARAMETER RootConstants(
    uint32_t register_index, uint32_t word_count,
    D3D12_SHADER_VISIBILITY visibility = D3D12_SHADER_VISIBILITY_ALL) {
  return {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS,
          .Constants = {register_index, 0, word_count},
          .ShaderVisibility = visibility};
}
// The range must live until the signature is made.
constexpr D3D12_ROOT_PARAMETER RootTable(
    const D3D12_DESCRIPTOR_RANGE* range,
    D3D12_SHADER_VISIBILITY visibility = D3D12_SHADER_VISIBILITY_ALL) {
  return {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
          .DescriptorTable = {1, range},
          .ShaderVisibility = visibility};
}
// Logs what is wrong with a description.
ComPtr<ID3D12RootSignature> CreateRootSignature(const D3D12Provider& provider,
                                                const D3D12_ROOT_SIGNATURE_DESC& description);

constexpr D3D12_SHADER_BYTECODE Bytecode(std::span<const uint8_t> shader) {
  return {shader.data(), shader.size()};
}
ComPtr<ID3D12PipelineState> CreateComputePipeline(ID3D12Device* device, const void* shader,
                                                  size_t shader_size,
                                                  ID3D12RootSignature* root_signature);
// Triangles into one render target of one sample: no culling, no blending, no depth.
D3D12_GRAPHICS_PIPELINE_STATE_DESC DescribePlainPipeline(ID3D12RootSignature* root_signature,
                                                         std::span<const uint8_t> vertex_shader,
                                                         std::span<const uint8_t> pixel_shader,
                                                         DXGI_FORMAT target_format);

// Descriptors.

ComPtr<ID3D12DescriptorHeap> CreateDescriptorHeap(
    ID3D12Device* device, D3D12_DESCRIPTOR_HEAP_TYPE type, uint32_t count,
    D3D12_DESCRIPTOR_HEAP_FLAGS flags = D3D12_DESCRIPTOR_HEAP_FLAG_NONE);

// Size and offset are bytes, in multiples of 4. Without a buffer, the view is a null view.
void CreateBufferRawSRV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                        ID3D12Resource* buffer, uint32_t size, uint64_t offset = 0);
void CreateBufferRawUAV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                        ID3D12Resource* buffer, uint32_t size, uint64_t offset = 0);
void CreateBufferTypedSRV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                          ID3D12Resource* buffer, DXGI_FORMAT format, uint32_t element_count,
                          uint64_t first_element = 0);
void CreateBufferTypedUAV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                          ID3D12Resource* buffer, DXGI_FORMAT format, uint32_t element_count,
                          uint64_t first_element = 0);
// Of the first mip level.
void CreateTexture2DSRV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                        ID3D12Resource* texture, DXGI_FORMAT format,
                        uint32_t component_mapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING);

}  // namespace orvane::ui::d3d12::util
