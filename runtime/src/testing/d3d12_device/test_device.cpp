/*
 * Sets up a Direct3D 12 device with one queue, one command list and one fixed root signature, and
 * makes single calls of uploads, readbacks, dispatches and draws. Views, samplers and constants
 * are set beforehand and stay until replaced; TestDevice::Run binds them, lets a callback record,
 * and submits. CreateBuffer, Upload, Download, Dispatch and Canvas::Draw go through Run, so a
 * callback must not call them. Canvas adds a render target, an optional depth buffer and a new
 * pipeline for each draw.
 */
#include "test_device.h"

#include <compat/device.h>
#include <gtest/gtest.h>

#include <cstring>
#include <stdexcept>

namespace orvane::graphics::d3d12 {
namespace {

enum RootParameter : UINT { kConstants, kViews, kSamplers };

// An empty shader becomes a null pointer with length 0, which leaves the stage out of the
// pipeline. The data pointer of an empty span need not be null.
D3D12_SHADER_BYTECODE Code(std::span<const uint8_t> shader) {
  return {shader.empty() ? nullptr : shader.data(), shader.size()};
}

}  // namespace

void CheckResult(HRESULT result) {
  if (FAILED(result)) throw std::runtime_error(compat::LastDeviceMessage());
}

// Direct3D requires these fixed values for buffers, including the format, which stays at zero,
// DXGI_FORMAT_UNKNOWN. The width is in bytes.
D3D12_RESOURCE_DESC BufferDescription(uint64_t size, D3D12_RESOURCE_FLAGS flags) {
  return {.Dimension = D3D12_RESOURCE_DIMENSION_BUFFER,
          .Width = size,
          .Height = 1,
          .DepthOrArraySize = 1,
          .MipLevels = 1,
          .SampleDesc = {1, 0},
          .Layout = D3D12_TEXTURE_LAYOUT_ROW_MAJOR,
          .Flags = flags};
}

D3D12_RESOURCE_DESC TextureDescription(uint32_t width, uint32_t height, DXGI_FORMAT format,
                                       D3D12_RESOURCE_FLAGS flags) {
  return {.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE2D,
          .Width = width,
          .Height = height,
          .DepthOrArraySize = 1,
          .MipLevels = 1,
          .Format = format,
          .SampleDesc = {1, 0},
          .Flags = flags};
}

// MaxLOD has to be set: left at zero, it would limit sampling to the most detailed mip level.
D3D12_SAMPLER_DESC SamplerDescription(D3D12_FILTER filter, D3D12_TEXTURE_ADDRESS_MODE mode) {
  return {.Filter = filter,
          .AddressU = mode,
          .AddressV = mode,
          .AddressW = mode,
          .MaxAnisotropy = 1,
          .ComparisonFunc = D3D12_COMPARISON_FUNC_NEVER,
          .MaxLOD = D3D12_FLOAT32_MAX};
}

TestDevice::TestDevice(int workers) {
  // The worker count is set outside the device, so it goes in before creation and back to 0
  // afterwards, so as not to carry over to devices created later.
  compat::SetDeviceWorkerCount(workers);
  CheckResult(D3D12CreateDevice(nullptr, D3D_FEATURE_LEVEL_11_0, IID_PPV_ARGS(&device_)));
  compat::SetDeviceWorkerCount(0);
  const D3D12_COMMAND_QUEUE_DESC queue{};
  CheckResult(device_->CreateCommandQueue(&queue, IID_PPV_ARGS(&queue_)));
  CheckResult(
      device_->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT, IID_PPV_ARGS(&allocator_)));
  CheckResult(device_->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, allocator_.Get(),
                                         nullptr, IID_PPV_ARGS(&list_)));
  // Command lists are created open, but Run begins with Reset, which needs a closed one.
  CheckResult(list_->Close());

  // Both ranges share one table. The last field is the offset in it: t0 to t7 take slots 0 to 7,
  // u0 to u7 slots 8 to 15. WritableView counts on this.
  const D3D12_DESCRIPTOR_RANGE views[] = {
      {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, kViewCount, 0, 0, 0},
      {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, kViewCount, 0, 0, kViewCount}};
  const D3D12_DESCRIPTOR_RANGE samplers = {D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, kSamplerCount, 0, 0,
                                           0};
  // The zeroes matter: type 0 is a descriptor table and visibility 0 is all stages, so the two
  // table entries below set neither.
  D3D12_ROOT_PARAMETER parameters[3]{};
  parameters[kConstants].ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS;
  // This fixes the size at the initial 16 words of constants_. Run passes constants_.size(), so
  // SetConstants must not get more than 16.
  parameters[kConstants].Constants = {0, 0, static_cast<UINT>(constants_.size())};
  parameters[kViews].DescriptorTable = {2, views};
  parameters[kSamplers].DescriptorTable = {1, &samplers};
  const D3D12_ROOT_SIGNATURE_DESC signature = {
      3, parameters, 0, nullptr, D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT};
  ComPtr<ID3DBlob> blob;
  CheckResult(
      D3D12SerializeRootSignature(&signature, D3D_ROOT_SIGNATURE_VERSION_1, &blob, nullptr));
  CheckResult(device_->CreateRootSignature(0, blob->GetBufferPointer(), blob->GetBufferSize(),
                                           IID_PPV_ARGS(&signature_)));

  D3D12_DESCRIPTOR_HEAP_DESC heap = {D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 2 * kViewCount,
                                     D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE, 0};
  CheckResult(device_->CreateDescriptorHeap(&heap, IID_PPV_ARGS(&views_)));
  heap.Type = D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER;
  heap.NumDescriptors = kSamplerCount;
  CheckResult(device_->CreateDescriptorHeap(&heap, IID_PPV_ARGS(&samplers_)));
}

Resource TestDevice::Create(const D3D12_RESOURCE_DESC& description, D3D12_HEAP_TYPE type) {
  const D3D12_HEAP_PROPERTIES heap = {.Type = type};
  // Direct3D demands GENERIC_READ for upload heaps and COPY_DEST for readback heaps. Default-heap
  // resources also start in COPY_DEST, ready to be filled.
  const D3D12_RESOURCE_STATES state = type == D3D12_HEAP_TYPE_UPLOAD
                                          ? D3D12_RESOURCE_STATE_GENERIC_READ
                                          : D3D12_RESOURCE_STATE_COPY_DEST;
  Resource resource;
  CheckResult(device_->CreateCommittedResource(&heap, D3D12_HEAP_FLAG_NONE, &description, state,
                                               nullptr, IID_PPV_ARGS(&resource)));
  return resource;
}

// The CPU can't map default-heap memory, so the bytes go through an upload buffer. CopyResource
// needs equal sizes, which is why both descriptions use bytes.size().
Resource TestDevice::CreateBuffer(std::span<const uint8_t> bytes) {
  const Resource upload = Create(BufferDescription(bytes.size()), D3D12_HEAP_TYPE_UPLOAD);
  const Resource buffer =
      Create(BufferDescription(bytes.size(), D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS));
  void* memory = nullptr;
  CheckResult(upload->Map(0, nullptr, &memory));
  std::memcpy(memory, bytes.data(), bytes.size());
  Run([&](ID3D12GraphicsCommandList& list) { list.CopyResource(buffer.Get(), upload.Get()); });
  return buffer;
}

// Spreads tightly packed rows out to the row pitch that copies need, a multiple of 256 bytes, then
// copies them into one subresource. For an R8G8B8A8 texture 4 texels wide, row_size is 16 and
// RowPitch 256, so row 2 moves from byte 32 to byte 512.
void TestDevice::Upload(ID3D12Resource* texture, uint32_t subresource,
                        std::span<const uint8_t> bytes) {
  const D3D12_RESOURCE_DESC description = texture->GetDesc();
  D3D12_PLACED_SUBRESOURCE_FOOTPRINT layout;
  UINT row_count;
  UINT64 row_size, size;
  device_->GetCopyableFootprints(&description, subresource, 1, 0, &layout, &row_count, &row_size,
                                 &size);
  const Resource upload = Create(BufferDescription(size), D3D12_HEAP_TYPE_UPLOAD);
  void* memory = nullptr;
  CheckResult(upload->Map(0, nullptr, &memory));
  // In block-compressed formats row_count counts rows of blocks: a height of 8 texels gives 2.
  // Depth slices follow each other, so one index covers them.
  const size_t rows = size_t{row_count} * layout.Footprint.Depth;
  // A mismatch records a test failure and returns from this method alone, before anything is
  // copied to the texture; the caller goes on.
  ASSERT_EQ(bytes.size(), rows * row_size);
  for (size_t i = 0; i < rows; ++i) {
    std::memcpy(static_cast<uint8_t*>(memory) + i * layout.Footprint.RowPitch,
                bytes.data() + i * row_size, row_size);
  }
  D3D12_TEXTURE_COPY_LOCATION source = {upload.Get(), D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT, {}};
  source.PlacedFootprint = layout;
  D3D12_TEXTURE_COPY_LOCATION destination = {
      texture, D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX, {}};
  destination.SubresourceIndex = subresource;
  Run([&](ID3D12GraphicsCommandList& list) {
    list.CopyTextureRegion(&destination, 0, 0, 0, &source, nullptr);
  });
}

// The reverse of Upload: drops the padding between rows. A 3 by 2 R8G8B8A8 texture has rows of 12
// bytes and gives 24 bytes.
std::vector<uint8_t> TestDevice::Download(ID3D12Resource* resource, uint32_t subresource) {
  const D3D12_RESOURCE_DESC description = resource->GetDesc();
  D3D12_PLACED_SUBRESOURCE_FOOTPRINT layout;
  UINT row_count;
  UINT64 row_size, size;
  device_->GetCopyableFootprints(&description, subresource, 1, 0, &layout, &row_count, &row_size,
                                 &size);
  const Resource readback = Create(BufferDescription(size), D3D12_HEAP_TYPE_READBACK);
  Run([&](ID3D12GraphicsCommandList& list) {
    // Buffers can't be copied by subresource index. Their footprint is a single row of the full
    // width, so the loop below runs once for them.
    if (description.Dimension == D3D12_RESOURCE_DIMENSION_BUFFER) {
      list.CopyBufferRegion(readback.Get(), 0, resource, 0, size);
      return;
    }
    D3D12_TEXTURE_COPY_LOCATION source = {resource, D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX, {}};
    source.SubresourceIndex = subresource;
    D3D12_TEXTURE_COPY_LOCATION destination = {
        readback.Get(), D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT, {}};
    destination.PlacedFootprint = layout;
    list.CopyTextureRegion(&destination, 0, 0, 0, &source, nullptr);
  });
  void* memory = nullptr;
  CheckResult(readback->Map(0, nullptr, &memory));
  std::vector<uint8_t> bytes;
  for (size_t i = 0; i < size_t{row_count} * layout.Footprint.Depth; ++i) {
    const auto* row = static_cast<const uint8_t*>(memory) + i * layout.Footprint.RowPitch;
    bytes.insert(bytes.end(), row, row + row_size);
  }
  return bytes;
}

// register_index must be below kViewCount, as slot 8 already belongs to u0. The distance between
// slots depends on the device and has to be queried.
D3D12_CPU_DESCRIPTOR_HANDLE TestDevice::ShaderView(uint32_t register_index) const {
  const UINT size =
      device_->GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
  return {views_->GetCPUDescriptorHandleForHeapStart().ptr + register_index * size};
}
D3D12_CPU_DESCRIPTOR_HANDLE TestDevice::WritableView(uint32_t register_index) const {
  return ShaderView(kViewCount + register_index);
}
D3D12_CPU_DESCRIPTOR_HANDLE TestDevice::SamplerPlace(uint32_t register_index) const {
  const UINT size = device_->GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER);
  return {samplers_->GetCPUDescriptorHandleForHeapStart().ptr + register_index * size};
}

void TestDevice::SetTexture(uint32_t register_index, ID3D12Resource* texture) {
  const D3D12_RESOURCE_DESC description = texture->GetDesc();
  D3D12_SHADER_RESOURCE_VIEW_DESC view{};
  view.Format = description.Format;
  view.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
  // Comes first because multisampled textures have the 2D dimension too and would end up in the
  // last case. They have no mip levels to set.
  if (description.SampleDesc.Count > 1) {
    view.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2DMS;
  } else if (description.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE3D) {
    view.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE3D;
    view.Texture3D.MipLevels = ~0u;
  } else {
    view.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D;
    view.Texture2D.MipLevels = ~0u;
  }
  device_->CreateShaderResourceView(texture, &view, ShaderView(register_index));
}

void TestDevice::SetRawBuffer(uint32_t register_index, ID3D12Resource* buffer) {
  D3D12_SHADER_RESOURCE_VIEW_DESC view{};
  view.Format = DXGI_FORMAT_R32_TYPELESS;
  view.ViewDimension = D3D12_SRV_DIMENSION_BUFFER;
  view.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
  // Raw views need the typeless 32-bit format and count in words: 64 bytes give 16 elements. A
  // remainder of less than four bytes stays outside the view.
  view.Buffer = {0, static_cast<UINT>(buffer->GetDesc().Width / 4), 0, D3D12_BUFFER_SRV_FLAG_RAW};
  device_->CreateShaderResourceView(buffer, &view, ShaderView(register_index));
}

// The buffer must allow unordered access, as those from CreateBuffer do. SetWritableWords fills
// the same slots, so the later call for a register wins.
void TestDevice::SetWritableRawBuffer(uint32_t register_index, ID3D12Resource* buffer) {
  D3D12_UNORDERED_ACCESS_VIEW_DESC view{};
  view.Format = DXGI_FORMAT_R32_TYPELESS;
  view.ViewDimension = D3D12_UAV_DIMENSION_BUFFER;
  view.Buffer = {0, static_cast<UINT>(buffer->GetDesc().Width / 4), 0, 0,
                 D3D12_BUFFER_UAV_FLAG_RAW};
  device_->CreateUnorderedAccessView(buffer, nullptr, &view, WritableView(register_index));
}

// Shaders index this typed view by word, while the raw view takes byte addresses: word 3 here is
// byte 12 there.
void TestDevice::SetWritableWords(uint32_t register_index, ID3D12Resource* buffer) {
  D3D12_UNORDERED_ACCESS_VIEW_DESC view{};
  view.Format = DXGI_FORMAT_R32_UINT;
  view.ViewDimension = D3D12_UAV_DIMENSION_BUFFER;
  view.Buffer = {0, static_cast<UINT>(buffer->GetDesc().Width / 4), 0, 0,
                 D3D12_BUFFER_UAV_FLAG_NONE};
  device_->CreateUnorderedAccessView(buffer, nullptr, &view, WritableView(register_index));
}

void TestDevice::SetSampler(uint32_t register_index, const D3D12_SAMPLER_DESC& description) {
  device_->CreateSampler(&description, SamplerPlace(register_index));
}

// The one allocator and list are reset on each call, so record must not lead back into Run: the
// list would still be open. Command lists don't keep resources alive, so callers hold theirs in
// variables that outlast the call.
void TestDevice::Run(const std::function<void(ID3D12GraphicsCommandList& list)>& record) {
  CheckResult(allocator_->Reset());
  CheckResult(list_->Reset(allocator_.Get(), nullptr));
  ID3D12DescriptorHeap* const heaps[] = {views_.Get(), samplers_.Get()};
  list_->SetDescriptorHeaps(2, heaps);
  const D3D12_GPU_DESCRIPTOR_HANDLE views = views_->GetGPUDescriptorHandleForHeapStart();
  const D3D12_GPU_DESCRIPTOR_HANDLE samplers = samplers_->GetGPUDescriptorHandleForHeapStart();
  const auto count = static_cast<UINT>(constants_.size());
  // Setting a root signature drops earlier bindings, so it comes before constants and tables.
  // Graphics and compute bindings are separate; filling both lets record draw as well as dispatch.
  list_->SetGraphicsRootSignature(signature_.Get());
  list_->SetGraphicsRoot32BitConstants(kConstants, count, constants_.data(), 0);
  list_->SetGraphicsRootDescriptorTable(kViews, views);
  list_->SetGraphicsRootDescriptorTable(kSamplers, samplers);
  list_->SetComputeRootSignature(signature_.Get());
  list_->SetComputeRoot32BitConstants(kConstants, count, constants_.data(), 0);
  list_->SetComputeRootDescriptorTable(kViews, views);
  list_->SetComputeRootDescriptorTable(kSamplers, samplers);
  record(*list_.Get());
  CheckResult(list_->Close());
  ID3D12CommandList* const lists[] = {list_.Get()};
  queue_->ExecuteCommandLists(1, lists);
}

// x, y and z count thread groups, not threads: with numthreads(8, 8, 1), an x of 2 runs 16 threads
// across.
void TestDevice::Dispatch(const Shader& shader, uint32_t x, uint32_t y, uint32_t z) {
  const D3D12_COMPUTE_PIPELINE_STATE_DESC description = {.pRootSignature = signature_.Get(),
                                                         .CS = Code(shader)};
  ComPtr<ID3D12PipelineState> pipeline;
  CheckResult(device_->CreateComputePipelineState(&description, IID_PPV_ARGS(&pipeline)));
  Run([&](ID3D12GraphicsCommandList& list) {
    list.SetPipelineState(pipeline.Get());
    list.Dispatch(x, y, z);
  });
}

Canvas::Canvas(TestDevice& device, uint32_t width, uint32_t height, DXGI_FORMAT format,
               uint32_t samples)
    : device_(device), width_(width), height_(height), format_(format), samples_(samples) {
  D3D12_RESOURCE_DESC description =
      TextureDescription(width, height, format, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET);
  description.SampleDesc.Count = samples;
  texture_ = device.Create(description);
  const D3D12_DESCRIPTOR_HEAP_DESC heap = {.Type = D3D12_DESCRIPTOR_HEAP_TYPE_RTV,
                                           .NumDescriptors = 1};
  CheckResult(device->CreateDescriptorHeap(&heap, IID_PPV_ARGS(&targets_)));
  device->CreateRenderTargetView(texture_.Get(), nullptr, view());
}

D3D12_CPU_DESCRIPTOR_HANDLE Canvas::view() const {
  return targets_->GetCPUDescriptorHandleForHeapStart();
}
D3D12_CPU_DESCRIPTOR_HANDLE Canvas::depth_view() const {
  return depth_targets_->GetCPUDescriptorHandleForHeapStart();
}

// Pipelines take depth_format_ when created, so this affects later draws. Even then depth testing
// and writing stay off until a draw's change function enables them in DepthStencilState.
void Canvas::AddDepthBuffer(DXGI_FORMAT format) {
  D3D12_RESOURCE_DESC description =
      TextureDescription(width_, height_, format, D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL);
  description.SampleDesc.Count = samples_;
  depth_buffer_ = device_.Create(description);
  depth_format_ = format;
  const D3D12_DESCRIPTOR_HEAP_DESC heap = {.Type = D3D12_DESCRIPTOR_HEAP_TYPE_DSV,
                                           .NumDescriptors = 1};
  CheckResult(device_->CreateDescriptorHeap(&heap, IID_PPV_ARGS(&depth_targets_)));
  device_->CreateDepthStencilView(depth_buffer_.Get(), nullptr, depth_view());
}

// The zeroed description leaves blending, depth test and input layout off. Vertex shaders
// therefore work from the vertex index, unless change adds a layout and before binds vertex
// buffers.
ComPtr<ID3D12PipelineState> Canvas::CreatePipeline(const DrawDescription& draw) {
  D3D12_GRAPHICS_PIPELINE_STATE_DESC description{};
  description.pRootSignature = device_.signature();
  description.VS = Code(draw.vertex);
  description.PS = Code(draw.pixel);
  description.GS = Code(draw.geometry);
  description.BlendState.RenderTarget[0].RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL;
  // A zero mask would discard all samples, and zero is no valid FillMode or CullMode.
  description.SampleMask = ~0u;
  description.RasterizerState.FillMode = D3D12_FILL_MODE_SOLID;
  description.RasterizerState.CullMode = D3D12_CULL_MODE_NONE;
  description.RasterizerState.DepthClipEnable = TRUE;
  description.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE;
  description.NumRenderTargets = 1;
  description.RTVFormats[0] = format_;
  description.DSVFormat = depth_format_;
  description.SampleDesc.Count = samples_;
  if (draw.change) draw.change(description);
  ComPtr<ID3D12PipelineState> pipeline;
  CheckResult(device_->CreateGraphicsPipelineState(&description, IID_PPV_ARGS(&pipeline)));
  return pipeline;
}

void Canvas::Draw(const DrawDescription& draw) {
  Draw({&draw, 1});
}

// Pipelines and index buffers are made before recording starts, because CreateBuffer calls Run
// itself and would reset the list halfway. Both vectors outlive the Run call that uses their
// contents.
void Canvas::Draw(std::span<const DrawDescription> draws) {
  std::vector<ComPtr<ID3D12PipelineState>> pipelines;
  std::vector<Resource> index_buffers;
  for (const DrawDescription& draw : draws) {
    pipelines.push_back(CreatePipeline(draw));
    // A draw without indices adds an empty Resource, so that position i means the same draw in
    // both vectors and in draws.
    index_buffers.push_back(draw.indices.empty() ? Resource() : device_.CreateBuffer(draw.indices));
  }
  device_.Run([&](ID3D12GraphicsCommandList& list) {
    const D3D12_VIEWPORT viewport = {0, 0, static_cast<float>(width_), static_cast<float>(height_),
                                     0, 1};
    const D3D12_RECT scissor = {0, 0, static_cast<LONG>(width_), static_cast<LONG>(height_)};
    const D3D12_CPU_DESCRIPTOR_HANDLE target = view();
    // Without a depth buffer depth_view() would go through a null heap pointer. The target merely
    // fills the variable then, as null is passed below.
    const D3D12_CPU_DESCRIPTOR_HANDLE depth = depth_buffer_ ? depth_view() : target;
    list.RSSetViewports(1, &viewport);
    list.RSSetScissorRects(1, &scissor);
    list.OMSetRenderTargets(1, &target, FALSE, depth_buffer_ ? &depth : nullptr);
    for (size_t i = 0; i < draws.size(); ++i) {
      const DrawDescription& draw = draws[i];
      list.SetPipelineState(pipelines[i].Get());
      list.IASetPrimitiveTopology(draw.topology);
      // Comes after pipeline and topology, so it can replace them. Other state it sets, such as a
      // scissor rectangle, carries over to later draws in this list.
      if (draw.before) draw.before(list);
      if (draw.indices.empty()) {
        list.DrawInstanced(draw.vertex_count, 1, 0, 0);
        continue;
      }
      const D3D12_INDEX_BUFFER_VIEW indices = {index_buffers[i]->GetGPUVirtualAddress(),
                                               static_cast<UINT>(draw.indices.size() * 2),
                                               DXGI_FORMAT_R16_UINT};
      list.IASetIndexBuffer(&indices);
      list.DrawIndexedInstanced(static_cast<UINT>(draw.indices.size()), 1, 0, 0, 0);
    }
  });
}

// Packs four bytes into each word, so on a little-endian machine opaque red in R8G8B8A8 reads
// 0xFF0000FF. Formats with four bytes per texel give one word per pixel; the byte total must be a
// multiple of four.
std::vector<uint32_t> Canvas::Pixels() {
  const std::vector<uint8_t> bytes = device_.Download(texture_.Get());
  std::vector<uint32_t> pixels(bytes.size() / sizeof(uint32_t));
  std::memcpy(pixels.data(), bytes.data(), bytes.size());
  return pixels;
}

}  // namespace orvane::graphics::d3d12
