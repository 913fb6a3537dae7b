// When submissions and frames open and close, and what is recycled then.
#include <orvane/graphics/d3d12/services/command_services.h>

#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_upload_buffer_pool.h>

#include "graphics/d3d12/services/bindful_heaps.h"
#include "graphics/d3d12/services/bindless_heaps.h"
#include "graphics/d3d12/services/command_list_state.h"
#include "graphics/d3d12/services/device_removal.h"
#include "graphics/d3d12/services/submissions.h"

namespace orvane::graphics::d3d12 {

// Counts up by one with each submission, so the number returned belongs to the open submission or,
// with none open, to the next one.
uint64_t D3D12CommandServices::GetCurrentSubmission() const {
  return submissions_->current();
}

uint64_t D3D12CommandServices::GetCompletedSubmission() const {
  return submissions_->completed();
}

// Returns false when nothing can be recorded. Work that is not the guest's opens a submission but
// no frame, so the first guest command still passes the second check, and its frame joins the
// submission already open.
bool D3D12CommandServices::BeginSubmission(bool is_guest_command) {
  if (device_removed_) return false;
  const bool opening_frame = is_guest_command && !frame_open_;
  if (submission_open_ && !opening_frame) return true;
  if (!CheckDevice()) return false;

  if (opening_frame) {
    AwaitFrameSlot();
  } else {
    CheckSubmissionFence(0);
  }
  if (!submission_open_) OpenSubmission();
  if (opening_frame) OpenFrame();
  return true;
}

bool D3D12CommandServices::EndSubmission(bool is_swap) {
  // A failure leaves the submission and the frame open, so the caller can try to end them again.
  if (submission_open_ && !submissions_->PrepareAllocator()) return false;
  const bool closing_frame = is_swap && frame_open_;
  if (closing_frame) OnFrameClosing();
  if (submission_open_) {
    OnSubmissionClosing();
    SubmitBarriers();
    submissions_->Submit(*deferred_command_list_);
    submission_open_ = false;
  }
  if (closing_frame) CloseFrame();
  return true;
}

// A number not yet submitted means all work: the open submission is ended first, and the wait is
// then for the last one submitted. If ending fails, current() is still the open one, and only
// those before it are awaited.
void D3D12CommandServices::CheckSubmissionFence(uint64_t await_submission) {
  if (await_submission >= submissions_->current()) {
    EndSubmission(false);
    submissions_->AwaitQueueOperations();
    await_submission = submissions_->current() - 1;
  }
  if (!submissions_->Await(await_submission)) return;
  if (bindless_heaps_) bindless_heaps_->CompletedSubmissionUpdated();
  OnSubmissionsCompleted();
}

bool D3D12CommandServices::AwaitAllQueueOperationsCompletion() {
  CheckSubmissionFence(submissions_->current());
  // With submission 2 open and unable to end, a completed() of 1 passes the second test, so the
  // first is needed.
  return !submission_open_ && submissions_->completed() >= submissions_->current() - 1;
}

void D3D12CommandServices::NotifyQueueOperationsDoneDirectly() {
  submissions_->NoteQueueOperations();
}

void D3D12CommandServices::QueueForDeletion(ComPtr<ID3D12Resource> resource) {
  submissions_->QueueForDeletion(std::move(resource));
}

bool D3D12CommandServices::CheckDevice() {
  const HRESULT reason = provider_->GetDevice()->GetDeviceRemovedReason();
  if (SUCCEEDED(reason)) return true;
  // Stays set, so BeginSubmission gives up early from now on and does not log the removal again.
  device_removed_ = true;
  LogDeviceRemovalDiagnostics(provider_->GetDevice(), reason);
  OnDeviceRemoved(reason);
  return false;
}

// The slot of frame_current_ still holds the last submission of the frame kQueueFrames earlier.
// With three slots, frame 5 reads slot 2, written by frame 2, and so waits for that frame.
void D3D12CommandServices::AwaitFrameSlot() {
  const auto last_submission_of = [this](uint64_t frame) {
    return closed_frame_submissions_[frame % kQueueFrames];
  };
  CheckSubmissionFence(last_submission_of(frame_current_));
  frame_completed_ = frame_current_ > kQueueFrames ? frame_current_ - kQueueFrames : 0;
  // Stops short of frame_current_, whose slot has an older frame's number and would pass as
  // completed.
  while (frame_completed_ + 1 < frame_current_ &&
         last_submission_of(frame_completed_ + 1) <= submissions_->completed()) {
    ++frame_completed_;
  }
}

void D3D12CommandServices::OpenSubmission() {
  submission_open_ = true;
  deferred_command_list_->Reset();
  // A new list has no state set, so the setters must record again.
  list_state_->Forget();
  if (bindless_heaps_) bindless_heaps_->Bind();
  OnSubmissionOpened();
}

void D3D12CommandServices::OpenFrame() {
  frame_open_ = true;
  constant_buffer_pool_->Reclaim(frame_completed_);
  if (bindful_heaps_) bindful_heaps_->Reclaim();
  // Takes the request, so one request captures one frame at most.
  capturing_ = capture_requested_.exchange(false) && provider_->GetGraphicsAnalysis();
  if (capturing_) provider_->GetGraphicsAnalysis()->BeginCapture();
  OnFrameOpened();
}

void D3D12CommandServices::CloseFrame() {
  OnFrameClosed();
  if (std::exchange(capturing_, false)) provider_->GetGraphicsAnalysis()->EndCapture();
  frame_open_ = false;
  // Right only after Submit, when current() - 1 is the frame's last submission.
  closed_frame_submissions_[frame_current_++ % kQueueFrames] = submissions_->current() - 1;
  // A failed wait leaves the request set for the next frame's end.
  if (cache_clear_requested_ && AwaitAllQueueOperationsCompletion()) ClearCachesNow();
}

void D3D12CommandServices::ClearCachesNow() {
  cache_clear_requested_ = false;
  submissions_->ClearCommandAllocatorCache();
  scratch_ = {};
  if (bindless_heaps_) bindless_heaps_->ClearCache();
  if (bindful_heaps_) bindful_heaps_->ClearCache();
  constant_buffer_pool_->ClearCache();
  OnClearCaches();
}

}  // namespace orvane::graphics::d3d12
