/*
 * Numbers the submissions to a queue and tells through a fence which of them the GPU has finished.
 * current_ is the submission still open, so the last ended one is current_ - 1. NextSubmission
 * ends it and queues a signal of its number, and waiting compares the fence value with the number
 * asked for.
 */
#include <orvane/core/log.h>
#include <orvane/ui/d3d12/d3d12_submission_tracker.h>

#include <algorithm>

namespace orvane::ui::d3d12 {

bool D3D12SubmissionTracker::Initialize(ID3D12Device* device, ID3D12CommandQueue* queue) {
  Shutdown();
  completion_event_ = thread::Event::CreateAutoResetEvent(false);
  if (!completion_event_) {
    log::Error(log::core_category(),
               "D3D12SubmissionTracker: Failed to create the fence completion event");
    return false;
  }
  // Starting at current_ - 1 makes earlier submissions count as complete: with current_ at 5 the
  // fence starts at 4.
  if (FAILED(device->CreateFence(current_ - 1, D3D12_FENCE_FLAG_NONE, IID_PPV_ARGS(&fence_)))) {
    log::Error(log::core_category(), "D3D12SubmissionTracker: Failed to create the fence");
    Shutdown();
    return false;
  }
  queue_ = queue;
  last_signal_queued_ = current_ - 1;
  return true;
}

void D3D12SubmissionTracker::Shutdown() {
  AwaitAllSubmissionsCompletion();
  queue_.Reset();
  fence_.Reset();
  completion_event_.reset();
}

uint64_t D3D12SubmissionTracker::GetCompletedSubmission() const {
  return fence_ ? fence_->GetCompletedValue() : current_ - 1;
}

bool D3D12SubmissionTracker::NextSubmission() {
  // The number advances even if the signal fails. A later signal carries the newest ended number,
  // which covers the skipped ones.
  ++current_;
  return SignalEndedSubmissions();
}

bool D3D12SubmissionTracker::AwaitSubmissionCompletion(uint64_t submission) {
  if (!fence_) return false;
  // A signal that failed is tried again. Waiting for one that was never queued would not end.
  if (submission > last_signal_queued_) SignalEndedSubmissions();
  const uint64_t awaited = std::min(submission, last_signal_queued_);
  if (fence_->GetCompletedValue() < awaited &&
      (FAILED(fence_->SetEventOnCompletion(awaited, completion_event_->GetNativeHandle())) ||
       thread::Wait(completion_event_.get(), false) != thread::WaitResult::kSuccess)) {
    return false;
  }
  // With current_ at 5, a wait for 5 waits for 4 at most and returns false, because 5 has not
  // ended.
  return awaited == submission;
}

bool D3D12SubmissionTracker::SignalEndedSubmissions() {
  const uint64_t last_ended = current_ - 1;
  if (last_signal_queued_ >= last_ended) return true;
  if (!queue_ || FAILED(queue_->Signal(fence_.Get(), last_ended))) return false;
  last_signal_queued_ = last_ended;
  return true;
}

}  // namespace orvane::ui::d3d12
