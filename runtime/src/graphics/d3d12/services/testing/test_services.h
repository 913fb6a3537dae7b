// For the tests of one cache: the command processor's services on a strict device, without packets
// and without the other caches. The test fails on reports of the device. (test_backend.h has the
// whole backend.)
//
//   TestServices services({.bindless = false});
//   D3D12SharedMemory shared_memory(services, memory, trace_writer);
//   services.on_submissions_completed = [&] { shared_memory.CompletedSubmissionUpdated(); };
//   services.BeginSubmission(true);
//   ...
//   shared_memory.UseAs(D3D12_RESOURCE_STATE_COPY_SOURCE);
//   const auto bytes = services.DownloadBuffer(shared_memory.GetBuffer(), start, length);
//
// Call Finish before destroying what the GPU may still use.
#pragma once

#include <orvane/graphics/d3d12/services/command_services.h>
#include <orvane/ui/d3d12/d3d12_provider.h>

#include <functional>

#include "testing/strict_device.h"

namespace orvane::graphics::d3d12 {

struct TestServicesOptions {
  bool bindless = true;
  bool pixel_shader_interlock = false;  // For the root signatures of guest draws.
  compat::DeviceFaults faults = {};
};

// The resource is a copy source once the queued barriers are submitted. Waits for the GPU.
std::vector<uint8_t> DownloadBuffer(D3D12CommandServices& services, ID3D12Resource* buffer,
                                    uint64_t offset, uint64_t size);

// With bindless resources, the null views are written; the test writes those of its caches.
class TestServices : public D3D12CommandServices {
 public:
  explicit TestServices(const TestServicesOptions& options = {});
  ~TestServices() override;

  // Waits for the GPU, and calls the functions below no more.
  void Finish();

  std::vector<uint8_t> DownloadBuffer(ID3D12Resource* buffer, uint64_t offset, uint64_t size) {
    return d3d12::DownloadBuffer(*this, buffer, offset, size);
  }

  using D3D12CommandServices::RequestCapture;
  using D3D12CommandServices::SetDebugMarkersEnabled;

  std::function<void()> on_submission_opened;
  std::function<void()> on_frame_opened;
  std::function<void()> on_frame_closing;
  std::function<void()> on_clear_caches;
  std::function<void()> on_submissions_completed;

 private:
  void OnSubmissionOpened() override { Call(on_submission_opened); }
  void OnFrameOpened() override { Call(on_frame_opened); }
  void OnFrameClosing() override { Call(on_frame_closing); }
  void OnClearCaches() override { Call(on_clear_caches); }
  void OnSubmissionsCompleted() override { Call(on_submissions_completed); }
  void Call(const std::function<void()>& function) const {
    if (function && !is_finished_) function();
  }

  testing::StrictDevices strict_;
  ui::d3d12::D3D12Provider test_provider_;
  bool is_finished_ = false;
};

}  // namespace orvane::graphics::d3d12
