// A device and a queue that are used as a graphics card wants it, so that they may be strict:
// resources have the states they are asked for, and nothing counts as done before its fence says
// so.
#pragma once

#include <deque>
#include <functional>
#include <span>
#include <vector>

#include "test_resources.h"

namespace orvane::graphics::d3d12 {

class TestQueue {
 public:
  using Record = std::function<void(ID3D12GraphicsCommandList& list)>;

  TestQueue();
  ~TestQueue() { Await(submitted_); }

  ID3D12Device* operator->() const { return device_.Get(); }
  ID3D12Device* device() const { return device_.Get(); }
  ID3D12CommandQueue* queue() const { return queue_.Get(); }
  ID3D12Fence* fence() const { return fence_.Get(); }
  // Of the last submission.
  ComPtr<ID3D12CommandAllocator>& allocator() { return allocators_.back(); }

  Resource Create(const D3D12_RESOURCE_DESC& description, D3D12_RESOURCE_STATES state,
                  D3D12_HEAP_FLAGS flags = D3D12_HEAP_FLAG_NONE);
  Resource CreateUpload(std::span<const std::byte> bytes);
  template <typename T>
  Resource CreateUpload(const std::vector<T>& values) {
    return CreateUpload(std::as_bytes(std::span(values)));
  }
  Resource CreateReadback(uint64_t size);
  // With one descriptor of that type, visible to shaders where it can be.
  ComPtr<ID3D12DescriptorHeap> CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE type);
  ComPtr<ID3D12RootSignature> CreateSignature(std::span<const D3D12_ROOT_PARAMETER> parameters);

  // Returns the fence value that follows the list.
  uint64_t Submit(const Record& record);
  void Await(uint64_t value) { fence_->SetEventOnCompletion(value, nullptr); }
  void Run(const Record& record) { Await(Submit(record)); }

  // Of a buffer, or of a texture whose rows have a multiple of 256 bytes. It returns to its state.
  std::vector<uint32_t> Download(const Resource& resource, D3D12_RESOURCE_STATES state);

 private:
  Resource Create(const D3D12_RESOURCE_DESC& description, D3D12_HEAP_TYPE type,
                  D3D12_RESOURCE_STATES state, D3D12_HEAP_FLAGS flags);

  ComPtr<ID3D12Device> device_;
  ComPtr<ID3D12CommandQueue> queue_;
  ComPtr<ID3D12Fence> fence_;
  std::deque<ComPtr<ID3D12CommandAllocator>> allocators_;
  ComPtr<ID3D12GraphicsCommandList> list_;
  uint64_t submitted_ = 0;
};

void Transition(ID3D12GraphicsCommandList& list, const Resource& resource,
                D3D12_RESOURCE_STATES before, D3D12_RESOURCE_STATES after);

// Of an upload or readback buffer.
std::span<uint32_t> MappedWords(const Resource& buffer);

}  // namespace orvane::graphics::d3d12
