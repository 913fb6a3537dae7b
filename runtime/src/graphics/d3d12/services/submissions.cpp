/*
 * Plays a deferred command list into one reused Direct3D 12 command list, executes it and follows
 * the GPU through fences. PrepareAllocator must have succeeded before Submit, which takes the
 * allocator at the front and puts it back at the end under the index of the submission. Await
 * brings the completed index up to date, and with it decides which allocators may be used again
 * and which retired resources are let go. Queue operations outside command lists have a fence and
 * a counter of their own.
 */
#include "graphics/d3d12/services/submissions.h"

#include <orvane/graphics/d3d12/deferred_command_list.h>

#include "graphics/d3d12/services/fail.h"

namespace orvane::graphics::d3d12 {

bool Submissions::Initialize(ID3D12Device* device, ID3D12CommandQueue* queue) {
  device_ = device;
  queue_ = queue;
  fence_completion_event_ = thread::Event::CreateAutoResetEvent(false);
  if (!fence_completion_event_) return Fail("Failed to create the fence completion event");
  if (FAILED(device->CreateFence(0, D3D12_FENCE_FLAG_NONE, IID_PPV_ARGS(&submission_fence_)))) {
    return Fail("Failed to create the submission fence");
  }
  if (FAILED(
          device->CreateFence(0, D3D12_FENCE_FLAG_NONE, IID_PPV_ARGS(&queue_operations_fence_)))) {
    return Fail(
        "Failed to create the fence for awaiting queue operations done since the latest "
        "submission");
  }
  // The command list can't be created without an allocator. This one stays at the front with last
  // submission 0, so it also serves the first Submit.
  if (!PrepareAllocator()) return false;
  if (FAILED(device->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT,
                                       command_allocators_.front().allocator.Get(), nullptr,
                                       IID_PPV_ARGS(&command_list_)))) {
    return Fail("Failed to create the graphics command list");
  }
  // A new list is open for recording, while Submit begins with a Reset, which needs a closed one.
  command_list_->Close();
  command_list_.As(&command_list_1_);
  return true;
}

// The front has the oldest use, so if the GPU still needs that one, a new allocator is made. With
// 4 completed and the front last used by 5, the new one goes in front with 0, which counts as
// done.
bool Submissions::PrepareAllocator() {
  if (!command_allocators_.empty() &&
      command_allocators_.front().last_submission <= submission_completed_) {
    return true;
  }
  ComPtr<ID3D12CommandAllocator> allocator;
  if (FAILED(device_->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT,
                                             IID_PPV_ARGS(&allocator)))) {
    return Fail("Failed to create a command allocator");
  }
  command_allocators_.push_front({std::move(allocator), 0});
  return true;
}

void Submissions::Submit(const DeferredCommandList& commands) {
  ComPtr<ID3D12CommandAllocator> allocator = std::move(command_allocators_.front().allocator);
  command_allocators_.pop_front();
  allocator->Reset();
  command_list_->Reset(allocator.Get(), nullptr);
  commands.Execute(command_list_.Get(), command_list_1_.Get());
  command_list_->Close();
  // Always alone: the caches rely on the full barrier between two calls.
  ID3D12CommandList* const list = command_list_.Get();
  queue_->ExecuteCommandLists(1, &list);
  command_allocators_.push_back({std::move(allocator), submission_current_});
  // Signalled after the list, so the fence reaches this index once the commands are done. That
  // covers queue operations made earlier too, hence nothing is pending any more.
  queue_->Signal(submission_fence_.Get(), submission_current_++);
  queue_operations_pending_ = false;
}

bool Submissions::Await(uint64_t submission) {
  const uint64_t before = submission_completed_;
  submission_completed_ = submission_fence_->GetCompletedValue();
  // A submission that the fence has already passed isn't waited for, so Await(0) merely polls.
  if (submission_completed_ < submission && WaitFor(submission_fence_.Get(), submission)) {
    submission_completed_ = submission_fence_->GetCompletedValue();
  }
  if (submission_completed_ < submission)
    Fail("Failed to await a submission completion Direct3D 12 fence");
  // A resource carries the index that was current when it was retired: one queued while 7 was
  // current goes when the fence reaches 7.
  while (!resources_for_deletion_.empty() &&
         resources_for_deletion_.front().last_submission <= submission_completed_) {
    resources_for_deletion_.pop_front();
  }
  return submission_completed_ > before;
}

void Submissions::AwaitQueueOperations() {
  if (!std::exchange(queue_operations_pending_, false)) return;
  if (SUCCEEDED(queue_->Signal(queue_operations_fence_.Get(), ++queue_operations_fence_last_))) {
    WaitFor(queue_operations_fence_.Get(), queue_operations_fence_last_);
  }
}

void Submissions::QueueForDeletion(ComPtr<ID3D12Resource> resource) {
  if (resource) resources_for_deletion_.push_back({std::move(resource), submission_current_});
}

// Both fences share the event. It resets itself when a wait ends, so the next wait starts
// unsignalled.
bool Submissions::WaitFor(ID3D12Fence* fence, uint64_t value) {
  if (FAILED(fence->SetEventOnCompletion(value, fence_completion_event_->GetNativeHandle()))) {
    return false;
  }
  thread::Wait(fence_completion_event_.get(), false);
  return true;
}

}  // namespace orvane::graphics::d3d12
