/*
 * Runs command lists on a Direct3D 12 queue and tracks them with a fence. Submit records through a
 * callback, sends the list and returns the fence value that marks its completion; the create
 * methods make the buffers, heaps and signatures for such work. Download wraps a copy to a
 * readback buffer in barriers and reads it through MappedWords. Callers name resource states
 * themselves, since none are tracked here.
 */
#include "test_queue.h"

#include <cstring>

namespace orvane::graphics::d3d12 {

TestQueue::TestQueue() {
  CheckResult(D3D12CreateDevice(nullptr, D3D_FEATURE_LEVEL_11_0, IID_PPV_ARGS(&device_)));
  const D3D12_COMMAND_QUEUE_DESC queue{};
  CheckResult(device_->CreateCommandQueue(&queue, IID_PPV_ARGS(&queue_)));
  CheckResult(device_->CreateFence(0, D3D12_FENCE_FLAG_NONE, IID_PPV_ARGS(&fence_)));
}

Resource TestQueue::Create(const D3D12_RESOURCE_DESC& description, D3D12_HEAP_TYPE type,
                           D3D12_RESOURCE_STATES state, D3D12_HEAP_FLAGS flags) {
  const D3D12_HEAP_PROPERTIES heap = {.Type = type};
  Resource resource;
  CheckResult(device_->CreateCommittedResource(&heap, flags, &description, state, nullptr,
                                               IID_PPV_ARGS(&resource)));
  return resource;
}

Resource TestQueue::Create(const D3D12_RESOURCE_DESC& description, D3D12_RESOURCE_STATES state,
                           D3D12_HEAP_FLAGS flags) {
  return Create(description, D3D12_HEAP_TYPE_DEFAULT, state, flags);
}

Resource TestQueue::CreateUpload(std::span<const std::byte> bytes) {
  const Resource buffer = Create(BufferDescription(bytes.size()), D3D12_HEAP_TYPE_UPLOAD,
                                 D3D12_RESOURCE_STATE_GENERIC_READ, D3D12_HEAP_FLAG_NONE);
  // Just the pointer of the span is used. Its length is rounded down to whole words, 2 for 10
  // bytes, but the copy still writes all 10.
  std::memcpy(MappedWords(buffer).data(), bytes.data(), bytes.size());
  return buffer;
}

Resource TestQueue::CreateReadback(uint64_t size) {
  return Create(BufferDescription(size), D3D12_HEAP_TYPE_READBACK, D3D12_RESOURCE_STATE_COPY_DEST,
                D3D12_HEAP_FLAG_NONE);
}

ComPtr<ID3D12DescriptorHeap> TestQueue::CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE type) {
  D3D12_DESCRIPTOR_HEAP_DESC description = {.Type = type, .NumDescriptors = 1};
  // Views and samplers, the two types below RTV in the enum, are the ones that may be
  // shader-visible. With the flag set, creating an RTV or DSV heap would fail.
  if (type < D3D12_DESCRIPTOR_HEAP_TYPE_RTV) {
    description.Flags = D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE;
  }
  ComPtr<ID3D12DescriptorHeap> heap;
  CheckResult(device_->CreateDescriptorHeap(&description, IID_PPV_ARGS(&heap)));
  return heap;
}

ComPtr<ID3D12RootSignature> TestQueue::CreateSignature(
    std::span<const D3D12_ROOT_PARAMETER> parameters) {
  const D3D12_ROOT_SIGNATURE_DESC description = {
      .NumParameters = static_cast<UINT>(parameters.size()), .pParameters = parameters.data()};
  ComPtr<ID3DBlob> blob;
  CheckResult(
      D3D12SerializeRootSignature(&description, D3D_ROOT_SIGNATURE_VERSION_1, &blob, nullptr));
  ComPtr<ID3D12RootSignature> signature;
  CheckResult(device_->CreateRootSignature(0, blob->GetBufferPointer(), blob->GetBufferSize(),
                                           IID_PPV_ARGS(&signature)));
  return signature;
}

uint64_t TestQueue::Submit(const Record& record) {
  constexpr auto kType = D3D12_COMMAND_LIST_TYPE_DIRECT;
  // An allocator must last until the GPU is done with its commands, so each submission gets a new
  // one, and all are dropped together once the fence has caught up. With submitted_ at 3 and the
  // fence at 2, they are kept.
  if (fence_->GetCompletedValue() == submitted_) allocators_.clear();
  allocators_.emplace_back();
  CheckResult(device_->CreateCommandAllocator(kType, IID_PPV_ARGS(&allocator())));
  // One list serves all, and is reset while what it recorded is still queued.
  CheckResult(list_ ? list_->Reset(allocator().Get(), nullptr)
                    : device_->CreateCommandList(0, kType, allocator().Get(), nullptr,
                                                 IID_PPV_ARGS(&list_)));
  record(*list_.Get());
  CheckResult(list_->Close());
  ID3D12CommandList* const lists[] = {list_.Get()};
  queue_->ExecuteCommandLists(1, lists);
  // Queued behind the list, so the fence reaches this value only after those commands are done.
  CheckResult(queue_->Signal(fence_.Get(), ++submitted_));
  return submitted_;
}

// Reads subresource 0. state must be the current state and not COPY_SOURCE, since a transition
// needs two different states; the resource is returned to it afterwards. Row padding stays in the
// result, unlike in TestDevice::Download: at a pitch of 256 bytes, row 1 starts at word 64.
std::vector<uint32_t> TestQueue::Download(const Resource& resource, D3D12_RESOURCE_STATES state) {
  const D3D12_RESOURCE_DESC description = resource->GetDesc();
  D3D12_TEXTURE_COPY_LOCATION destination = {nullptr, D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT, {}};
  UINT64 size = 0;
  device_->GetCopyableFootprints(&description, 0, 1, 0, &destination.PlacedFootprint, nullptr,
                                 nullptr, &size);
  const Resource readback = CreateReadback(size);
  destination.pResource = readback.Get();
  Run([&](ID3D12GraphicsCommandList& list) {
    Transition(list, resource, state, D3D12_RESOURCE_STATE_COPY_SOURCE);
    if (description.Dimension == D3D12_RESOURCE_DIMENSION_BUFFER) {
      list.CopyBufferRegion(readback.Get(), 0, resource.Get(), 0, size);
    } else {
      const D3D12_TEXTURE_COPY_LOCATION source = {
          resource.Get(), D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX, {}};
      list.CopyTextureRegion(&destination, 0, 0, 0, &source, nullptr);
    }
    Transition(list, resource, D3D12_RESOURCE_STATE_COPY_SOURCE, state);
  });
  const std::span<uint32_t> words = MappedWords(readback);
  return {words.begin(), words.end()};
}

void Transition(ID3D12GraphicsCommandList& list, const Resource& resource,
                D3D12_RESOURCE_STATES before, D3D12_RESOURCE_STATES after) {
  D3D12_RESOURCE_BARRIER barrier{};
  barrier.Type = D3D12_RESOURCE_BARRIER_TYPE_TRANSITION;
  barrier.Transition = {resource.Get(), D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES, before, after};
  list.ResourceBarrier(1, &barrier);
}

// The buffer must be in an upload or readback heap. It stays mapped, and the span points into its
// memory, so the caller has to keep the buffer for as long as the span is used.
std::span<uint32_t> MappedWords(const Resource& buffer) {
  void* memory = nullptr;
  CheckResult(buffer->Map(0, nullptr, &memory));
  return {static_cast<uint32_t*>(memory), buffer->GetDesc().Width / sizeof(uint32_t)};
}

}  // namespace orvane::graphics::d3d12
