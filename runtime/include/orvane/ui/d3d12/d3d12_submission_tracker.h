// Numbers what one user puts on a queue, from 1, and knows how far the GPU has come. What was used
// in a submission may be reused or freed once that has completed. One thread at a time.
#pragma once

#include <orvane/platform/event.h>
#include <orvane/ui/d3d12/d3d12_api.h>

#include <cstdint>
#include <memory>

namespace orvane::ui::d3d12 {

class D3D12SubmissionTracker {
 public:
  D3D12SubmissionTracker() = default;
  ~D3D12SubmissionTracker() { Shutdown(); }

  // May be called again for another queue; the numbers go on.
  bool Initialize(ID3D12Device* device, ID3D12CommandQueue* queue);
  // Waits for all submissions first.
  void Shutdown();

  // The one that is still open.
  uint64_t GetCurrentSubmission() const { return current_; }
  uint64_t GetCompletedSubmission() const;

  // Ends the current submission, after the caller has executed its lists.
  bool NextSubmission();

  // For one that has not ended, waits for all that have and gives false.
  bool AwaitSubmissionCompletion(uint64_t submission);
  bool AwaitAllSubmissionsCompletion() { return AwaitSubmissionCompletion(current_ - 1); }

 private:
  bool SignalEndedSubmissions();

  uint64_t current_ = 1;
  uint64_t last_signal_queued_ = 0;
  std::unique_ptr<thread::Event> completion_event_;
  ComPtr<ID3D12Fence> fence_;
  ComPtr<ID3D12CommandQueue> queue_;
};

}  // namespace orvane::ui::d3d12
