// A device for tests, with the usual steps in one call each. All shaders get the same root
// signature: constants at b0, views at t0 to t7 and u0 to u7, samplers at s0 to s3, all of space 0.
//
//   TestDevice device;
//   Canvas canvas(device, 64, 64);
//   canvas.Draw({.vertex = ..., .pixel = ..., .vertex_count = 3});
//   canvas.Pixels()
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "test_resources.h"

namespace orvane::graphics::d3d12 {

using Shader = std::vector<uint8_t>;

class TestDevice {
 public:
  static constexpr uint32_t kViewCount = 8;
  static constexpr uint32_t kSamplerCount = 4;

  // 0 workers stand for one per processor.
  explicit TestDevice(int workers = 0);

  ID3D12Device* operator->() const { return device_.Get(); }
  ID3D12Device* Get() const { return device_.Get(); }
  ID3D12CommandQueue* queue() const { return queue_.Get(); }
  ID3D12RootSignature* signature() const { return signature_.Get(); }

  Resource Create(const D3D12_RESOURCE_DESC& description,
                  D3D12_HEAP_TYPE heap = D3D12_HEAP_TYPE_DEFAULT);
  // Bytes in a buffer that shaders may also write.
  Resource CreateBuffer(std::span<const uint8_t> bytes);
  template <typename T>
  Resource CreateBuffer(const std::vector<T>& values) {
    return CreateBuffer(
        std::span(reinterpret_cast<const uint8_t*>(values.data()), values.size() * sizeof(T)));
  }

  // Rows follow each other without gaps, in blocks where the format has them.
  void Upload(ID3D12Resource* texture, uint32_t subresource, std::span<const uint8_t> bytes);
  std::vector<uint8_t> Download(ID3D12Resource* resource, uint32_t subresource = 0);

  // The descriptors that all draws and dispatches see.
  D3D12_CPU_DESCRIPTOR_HANDLE ShaderView(uint32_t register_index) const;
  D3D12_CPU_DESCRIPTOR_HANDLE WritableView(uint32_t register_index) const;
  D3D12_CPU_DESCRIPTOR_HANDLE SamplerPlace(uint32_t register_index) const;
  // For other root signatures: first all of t0 to t7, then all of u0 to u7.
  D3D12_GPU_DESCRIPTOR_HANDLE view_table() const {
    return views_->GetGPUDescriptorHandleForHeapStart();
  }
  void SetTexture(uint32_t register_index, ID3D12Resource* texture);
  void SetRawBuffer(uint32_t register_index, ID3D12Resource* buffer);
  void SetWritableRawBuffer(uint32_t register_index, ID3D12Resource* buffer);
  void SetWritableWords(uint32_t register_index, ID3D12Resource* buffer);
  void SetSampler(uint32_t register_index, const D3D12_SAMPLER_DESC& description);
  void SetConstants(std::vector<uint32_t> words) { constants_ = std::move(words); }

  // Records commands with root signature, descriptors and constants already set, and has them
  // carried out.
  void Run(const std::function<void(ID3D12GraphicsCommandList& list)>& record);

  void Dispatch(const Shader& shader, uint32_t x, uint32_t y = 1, uint32_t z = 1);

 private:
  ComPtr<ID3D12Device> device_;
  ComPtr<ID3D12CommandQueue> queue_;
  ComPtr<ID3D12CommandAllocator> allocator_;
  ComPtr<ID3D12GraphicsCommandList> list_;
  ComPtr<ID3D12RootSignature> signature_;
  ComPtr<ID3D12DescriptorHeap> views_;
  ComPtr<ID3D12DescriptorHeap> samplers_;
  std::vector<uint32_t> constants_ = std::vector<uint32_t>(16);
};

struct DrawDescription {
  std::span<const uint8_t> vertex;
  std::span<const uint8_t> pixel = {};
  std::span<const uint8_t> geometry = {};
  D3D12_PRIMITIVE_TOPOLOGY topology = D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST;
  uint32_t vertex_count = 0;
  std::vector<uint16_t> indices = {};  // Draws these instead, when there are any.
  // Changes what else pipelines have.
  std::function<void(D3D12_GRAPHICS_PIPELINE_STATE_DESC&)> change = {};
  std::function<void(ID3D12GraphicsCommandList&)> before = {};
};

// A render target to draw on, black at first.
class Canvas {
 public:
  Canvas(TestDevice& device, uint32_t width, uint32_t height,
         DXGI_FORMAT format = DXGI_FORMAT_R8G8B8A8_UNORM, uint32_t samples = 1);

  void Draw(const DrawDescription& draw);
  // Several without anything between them.
  void Draw(std::span<const DrawDescription> draws);

  // Row by row, the upper left one first.
  std::vector<uint32_t> Pixels();

  ID3D12Resource* texture() const { return texture_.Get(); }
  D3D12_CPU_DESCRIPTOR_HANDLE view() const;
  // With a depth buffer drawn to and tested as the pipelines say.
  void AddDepthBuffer(DXGI_FORMAT format);
  ID3D12Resource* depth_buffer() const { return depth_buffer_.Get(); }
  D3D12_CPU_DESCRIPTOR_HANDLE depth_view() const;

 private:
  ComPtr<ID3D12PipelineState> CreatePipeline(const DrawDescription& draw);

  TestDevice& device_;
  const uint32_t width_;
  const uint32_t height_;
  const DXGI_FORMAT format_;
  const uint32_t samples_;
  Resource texture_;
  ComPtr<ID3D12DescriptorHeap> targets_;
  Resource depth_buffer_;
  DXGI_FORMAT depth_format_ = DXGI_FORMAT_UNKNOWN;
  ComPtr<ID3D12DescriptorHeap> depth_targets_;
};

}  // namespace orvane::graphics::d3d12
