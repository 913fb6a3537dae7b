/*
 * Wraps the D3D12 calls that the UI code repeats: creating resources, heaps, root signatures and
 * pipelines, mapping memory, and writing buffer and texture views. The creating functions return a
 * null pointer on failure, and most leave it to the caller to check and log that. The buffer view
 * functions differ in their units, bytes for raw views and elements for typed ones, and meet in
 * two helpers that fill in the descriptor.
 */
#include <orvane/core/log.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <string_view>

namespace orvane::ui::d3d12::util {
namespace {

// Raw views have the format R32_TYPELESS, so D3D12 counts their offset and length in 4-byte words.
constexpr uint32_t kRawElementSize = sizeof(uint32_t);

void CreateBufferSRV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                     ID3D12Resource* buffer, DXGI_FORMAT format, const D3D12_BUFFER_SRV& range) {
  const D3D12_SHADER_RESOURCE_VIEW_DESC view{
      .Format = format,
      .ViewDimension = D3D12_SRV_DIMENSION_BUFFER,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
      .Buffer = range};
  device->CreateShaderResourceView(buffer, &view, handle);
}

void CreateBufferUAV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                     ID3D12Resource* buffer, DXGI_FORMAT format, const D3D12_BUFFER_UAV& range) {
  const D3D12_UNORDERED_ACCESS_VIEW_DESC view{
      .Format = format, .ViewDimension = D3D12_UAV_DIMENSION_BUFFER, .Buffer = range};
  // The null argument is the counter resource, which is needed just for append and consume
  // buffers.
  device->CreateUnorderedAccessView(buffer, nullptr, &view, handle);
}

}  // namespace

// The HRESULT is dropped because a failed call leaves the pointer null, and that is what callers
// test. The null before the IID is the optimized clear value, which D3D12 forbids for buffers.
ComPtr<ID3D12Resource> CreateResource(const D3D12Provider& provider,
                                      const D3D12_HEAP_PROPERTIES& heap,
                                      const D3D12_RESOURCE_DESC& description,
                                      D3D12_RESOURCE_STATES state) {
  ComPtr<ID3D12Resource> resource;
  provider.GetDevice()->CreateCommittedResource(&heap, provider.GetHeapFlagCreateNotZeroed(),
                                                &description, state, nullptr,
                                                IID_PPV_ARGS(&resource));
  return resource;
}

// The heap may hold buffers alone. Devices of resource heap tier 1 cannot mix buffers and textures
// in one heap, so a flag of this kind is required there.
ComPtr<ID3D12Heap> CreateTileHeap(const D3D12Provider& provider, uint64_t size) {
  const D3D12_HEAP_DESC description = {
      .SizeInBytes = size,
      .Properties = kDefaultHeapProperties,
      .Flags = provider.GetHeapFlagCreateNotZeroed() | D3D12_HEAP_FLAG_ALLOW_ONLY_BUFFERS};
  ComPtr<ID3D12Heap> heap;
  if (FAILED(provider.GetDevice()->CreateHeap(&description, IID_PPV_ARGS(&heap)))) return nullptr;
  return heap;
}

// Puts the start of the heap behind a part of a reserved buffer. Tiles are 64 KB and the divisions
// round down, so offset and size must be multiples of that: offset 131072 with size 65536 maps one
// tile, number 2. The update runs on the direct queue, in order with the command lists executed
// there, so work submitted to that queue later sees the new mapping.
void MapTileHeap(const D3D12Provider& provider, ID3D12Resource* buffer, uint64_t offset,
                 ID3D12Heap* heap, uint64_t size) {
  constexpr uint32_t kTileSize = D3D12_TILED_RESOURCE_TILE_SIZE_IN_BYTES;
  const D3D12_TILED_RESOURCE_COORDINATE start = {.X = static_cast<UINT>(offset / kTileSize)};
  const D3D12_TILE_REGION_SIZE region = {.NumTiles = static_cast<UINT>(size / kTileSize)};
  const D3D12_TILE_RANGE_FLAGS range_flags = D3D12_TILE_RANGE_FLAG_NONE;
  const UINT heap_start = 0;
  provider.GetDirectQueue()->UpdateTileMappings(buffer, 1, &start, &region, heap, 1, &range_flags,
                                                &heap_start, &region.NumTiles,
                                                D3D12_TILE_MAPPING_FLAG_NONE);
}

uint8_t* MapForWriting(ID3D12Resource* buffer) {
  // An empty range, with begin and end both 0, declares that the CPU will not read the memory.
  // Passing null instead would mean that it might read the whole buffer.
  constexpr D3D12_RANGE kNothingRead{};
  void* mapping;
  return SUCCEEDED(buffer->Map(0, &kNothingRead, &mapping)) ? static_cast<uint8_t*>(mapping)
                                                            : nullptr;
}

// Works out how subresource 0 of the texture lies in a buffer when copied to offset 0, and how
// large that buffer must be. Rows are padded to 256 bytes, so a picture 100 pixels wide with 4
// bytes per pixel has 400 bytes of data in a row but a pitch of 512. Code that walks the rows has
// to step by the pitch.
Footprint GetFootprint(ID3D12Device* device, ID3D12Resource* texture) {
  const D3D12_RESOURCE_DESC description = texture->GetDesc();
  Footprint footprint{};
  device->GetCopyableFootprints(&description, 0, 1, 0, &footprint.layout, nullptr, nullptr,
                                &footprint.buffer_size);
  return footprint;
}

void Transition(ID3D12GraphicsCommandList* list, ID3D12Resource* resource,
                D3D12_RESOURCE_STATES before, D3D12_RESOURCE_STATES after) {
  const D3D12_RESOURCE_BARRIER barrier = TransitionBarrier(resource, before, after);
  list->ResourceBarrier(1, &barrier);
}

// Serializes the description and creates the signature from the bytes. A serialization failure is
// logged here with the text from D3D12, while a failure of the creation itself gives null with no
// message, so callers log their own.
ComPtr<ID3D12RootSignature> CreateRootSignature(const D3D12Provider& provider,
                                                const D3D12_ROOT_SIGNATURE_DESC& description) {
  ComPtr<ID3DBlob> blob;
  ComPtr<ID3DBlob> error;
  if (FAILED(provider.SerializeRootSignature(&description, D3D_ROOT_SIGNATURE_VERSION_1, &blob,
                                             &error))) {
    log::Error(log::core_category(), "Failed to serialize a root signature");
    if (error) {
      const std::string_view text(static_cast<const char*>(error->GetBufferPointer()),
                                  error->GetBufferSize());
      // The blob usually counts its terminating NUL, which should not reach the log. Without a
      // NUL, find gives npos and substr keeps the whole text. Passing it as an argument keeps
      // braces in it from being read as placeholders.
      log::Error(log::core_category(), "{}", text.substr(0, text.find('\0')));
    }
    return nullptr;
  }
  ComPtr<ID3D12RootSignature> signature;
  provider.GetDevice()->CreateRootSignature(0, blob->GetBufferPointer(), blob->GetBufferSize(),
                                            IID_PPV_ARGS(&signature));
  return signature;
}

ComPtr<ID3D12PipelineState> CreateComputePipeline(ID3D12Device* device, const void* shader,
                                                  size_t shader_size,
                                                  ID3D12RootSignature* root_signature) {
  const D3D12_COMPUTE_PIPELINE_STATE_DESC description{.pRootSignature = root_signature,
                                                      .CS = {shader, shader_size}};
  ComPtr<ID3D12PipelineState> pipeline;
  device->CreateComputePipelineState(&description, IID_PPV_ARGS(&pipeline));
  return pipeline;
}

// Describes a pipeline that draws triangles to one target without blending, depth test or vertex
// buffers, so the vertex shader must make its positions from the vertex number. The result points
// into both shader spans and does not own the signature, so these must live until the pipeline is
// created. Fields left out are zero, which is why the sample mask, write mask, fill mode and
// sample count are set: zero would write nothing or be rejected.
D3D12_GRAPHICS_PIPELINE_STATE_DESC DescribePlainPipeline(ID3D12RootSignature* root_signature,
                                                         std::span<const uint8_t> vertex_shader,
                                                         std::span<const uint8_t> pixel_shader,
                                                         DXGI_FORMAT target_format) {
  return {.pRootSignature = root_signature,
          .VS = Bytecode(vertex_shader),
          .PS = Bytecode(pixel_shader),
          .BlendState = {.RenderTarget = {{.RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL}}},
          .SampleMask = UINT32_MAX,
          .RasterizerState = {.FillMode = D3D12_FILL_MODE_SOLID,
                              .CullMode = D3D12_CULL_MODE_NONE,
                              .DepthClipEnable = TRUE},
          .PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE,
          .NumRenderTargets = 1,
          .RTVFormats = {target_format},
          .SampleDesc = {.Count = 1}};
}

// With the shader-visible flag the heap can be bound to a command list. Without it, the heap has
// CPU handles but no usable GPU handles.
ComPtr<ID3D12DescriptorHeap> CreateDescriptorHeap(ID3D12Device* device,
                                                  D3D12_DESCRIPTOR_HEAP_TYPE type, uint32_t count,
                                                  D3D12_DESCRIPTOR_HEAP_FLAGS flags) {
  const D3D12_DESCRIPTOR_HEAP_DESC description{
      .Type = type, .NumDescriptors = count, .Flags = flags};
  ComPtr<ID3D12DescriptorHeap> heap;
  device->CreateDescriptorHeap(&description, IID_PPV_ARGS(&heap));
  return heap;
}

// Takes size and offset in bytes and turns them into words: size 1024 at offset 256 gives 256
// elements from element 64. Both should be multiples of 4, since a remainder is dropped.
void CreateBufferRawSRV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                        ID3D12Resource* buffer, uint32_t size, uint64_t offset) {
  CreateBufferSRV(device, handle, buffer, DXGI_FORMAT_R32_TYPELESS,
                  {.FirstElement = offset / kRawElementSize,
                   .NumElements = size / kRawElementSize,
                   .Flags = D3D12_BUFFER_SRV_FLAG_RAW});
}

void CreateBufferRawUAV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                        ID3D12Resource* buffer, uint32_t size, uint64_t offset) {
  CreateBufferUAV(device, handle, buffer, DXGI_FORMAT_R32_TYPELESS,
                  {.FirstElement = offset / kRawElementSize,
                   .NumElements = size / kRawElementSize,
                   .Flags = D3D12_BUFFER_UAV_FLAG_RAW});
}

// Here count and start are in elements of the given format, not bytes. For a 4-byte format,
// first_element 16 begins at byte 64.
void CreateBufferTypedSRV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                          ID3D12Resource* buffer, DXGI_FORMAT format, uint32_t element_count,
                          uint64_t first_element) {
  CreateBufferSRV(device, handle, buffer, format,
                  {.FirstElement = first_element, .NumElements = element_count});
}

void CreateBufferTypedUAV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                          ID3D12Resource* buffer, DXGI_FORMAT format, uint32_t element_count,
                          uint64_t first_element) {
  CreateBufferUAV(device, handle, buffer, format,
                  {.FirstElement = first_element, .NumElements = element_count});
}

// Shows the most detailed mip level alone. The component mapping can reorder the channels or
// replace them with 0 or 1 as the shader reads them.
void CreateTexture2DSRV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                        ID3D12Resource* texture, DXGI_FORMAT format, uint32_t component_mapping) {
  const D3D12_SHADER_RESOURCE_VIEW_DESC view{.Format = format,
                                             .ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D,
                                             .Shader4ComponentMapping = component_mapping,
                                             .Texture2D = {.MipLevels = 1}};
  device->CreateShaderResourceView(texture, &view, handle);
}

}  // namespace orvane::ui::d3d12::util
