// Brings one frame from the GPU to the processor. Lives for one capture, on the thread that wants
// it. Failures are logged.
#pragma once

#include <orvane/ui/d3d12/d3d12_submission_tracker.h>
#include <orvane/ui/d3d12/d3d12_util.h>
#include <orvane/ui/guest_output.h>

namespace orvane::ui::d3d12 {

class GuestOutputReadback {
 public:
  explicit GuestOutputReadback(const D3D12Provider& provider) : provider_(provider) {}

  // Queues the copy; what is submitted later may write the texture again.
  bool Submit(ID3D12Resource* texture);
  // Waits for the copy.
  bool Read(CapturedImage& image);

 private:
  bool Record();

  const D3D12Provider& provider_;
  ComPtr<ID3D12Resource> texture_;
  util::Footprint footprint_{};
  ComPtr<ID3D12Resource> buffer_;
  ComPtr<ID3D12CommandAllocator> allocator_;
  ComPtr<ID3D12GraphicsCommandList> list_;
  D3D12SubmissionTracker submissions_;  // last, so that it waits before the others go
};

}  // namespace orvane::ui::d3d12
