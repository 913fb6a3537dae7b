// Hands recorded commands to the direct queue and knows how far the GPU has come with them. The
// fence value of a submission is its index. For the "GPU Commands" thread.
#pragma once

#include <orvane/platform/event.h>
#include <orvane/ui/d3d12/d3d12_api.h>

#include <cstdint>
#include <deque>
#include <memory>

namespace orvane::graphics::d3d12 {

class DeferredCommandList;

class Submissions {
 public:
  // Logs why it failed.
  bool Initialize(ID3D12Device* device, ID3D12CommandQueue* queue);

  uint64_t current() const { return submission_current_; }
  uint64_t completed() const { return submission_completed_; }

  // Submit needs an allocator that the GPU is done with.
  bool PrepareAllocator();
  void Submit(const DeferredCommandList& commands);

  // Waits for that submission; true when more are complete than were known to be.
  bool Await(uint64_t submission);

  // Work that was put on the queue outside a command list, such as tile mappings.
  void NoteQueueOperations() { queue_operations_pending_ = true; }
  void AwaitQueueOperations();

  void QueueForDeletion(ComPtr<ID3D12Resource> resource);
  // The GPU must be idle.
  void ClearCommandAllocatorCache() { command_allocators_.clear(); }

 private:
  struct CommandAllocatorEntry {
    ComPtr<ID3D12CommandAllocator> allocator;
    uint64_t last_submission;
  };
  struct RetiredResource {
    ComPtr<ID3D12Resource> resource;
    uint64_t last_submission;
  };

  bool WaitFor(ID3D12Fence* fence, uint64_t value);

  ID3D12Device* device_ = nullptr;
  ID3D12CommandQueue* queue_ = nullptr;
  // Outlives the fences, which may refer to it.
  std::unique_ptr<thread::Event> fence_completion_event_;
  ComPtr<ID3D12Fence> submission_fence_;
  ComPtr<ID3D12Fence> queue_operations_fence_;
  // Both with the oldest use first.
  std::deque<CommandAllocatorEntry> command_allocators_;
  std::deque<RetiredResource> resources_for_deletion_;
  ComPtr<ID3D12GraphicsCommandList> command_list_;
  ComPtr<ID3D12GraphicsCommandList1> command_list_1_;  // Null where the runtime lacks it.

  uint64_t submission_current_ = 1;
  uint64_t submission_completed_ = 0;
  uint64_t queue_operations_fence_last_ = 0;
  bool queue_operations_pending_ = false;
};

}  // namespace orvane::graphics::d3d12
