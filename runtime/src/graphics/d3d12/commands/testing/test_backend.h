// The whole GPU on a strict device, fed through its ring: test_gpu.h with the real backend and a
// presenter without a window. The test fails on reports of the device.
//
//   TestBackend gpu({.interlock = true, .settings = {{"native_2x_msaa", "false"}}});
//   const cmd::Texture frame = gpu.arena().Allocate({.width = 64, .height = 64});
//   gpu.Run(gpu.NewStream().Set(cmd::Target{64, 64}). ... .Resolve(frame).Swap(frame));
//   gpu.arena().ReadTexels(frame);  // Resolves are read back in full unless the settings say no.
//   gpu.Presented();
#pragma once

#include <orvane/graphics/d3d12/commands/d3d12_command_processor.h>

#include <ostream>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "graphics/testing/test_gpu.h"
#include "testing/strict_device.h"

namespace orvane::graphics::d3d12 {

struct BackendOptions {
  enum class Creation { kAtOnce, kInBackground, kAwaitedAtSubmission };

  bool bindless = true;
  bool interlock = false;
  uint32_t scale_x = 1;
  uint32_t scale_y = 1;
  Creation pipeline_creation = Creation::kAtOnce;
  bool is_strict = true;
  bool has_presenter = true;
  compat::DeviceFaults faults = {};
  // Configuration variables by name. They go back to their defaults with the backend.
  std::vector<std::pair<std::string, std::string>> settings = {};
};
std::ostream& operator<<(std::ostream& out, const BackendOptions& options);

// Both render target paths with both binding models.
std::vector<BackendOptions> AllBackends();

// Its members are the GPU thread's; tests use them while the ring is idle.
class TestCommandProcessor final : public D3D12CommandProcessor {
 public:
  using D3D12CommandProcessor::caches;
  using D3D12CommandProcessor::D3D12CommandProcessor;
  using D3D12CommandProcessor::SetupContext;
  using D3D12CommandProcessor::ShutdownContext;

  // No draw profits from what earlier ones have bound or worked out.
  bool forgets_everything = false;
  uint32_t failed_draws = 0;  // Resolves among them.
  // Runs after every draw.
  std::function<void()> after_draw;

 private:
  bool IssueDraw(xenos::PrimitiveType primitive, uint32_t count, const DrawIndexBuffer* indices,
                 bool is_major_mode_explicit) override;
};

// What has to be there before the GPU, and stay until it is gone.
class BackendEnvironment {
 public:
  explicit BackendEnvironment(const BackendOptions& options);
  ~BackendEnvironment();

  void Configure(const std::string& name, const std::string& value);

 private:
  testing::StrictDevices devices_;
  std::set<std::string> changed_variables_;
};

class TestBackend : public BackendEnvironment, public cmd::TestGpu {
 public:
  explicit TestBackend(const BackendOptions& options = {});

  TestCommandProcessor& backend() { return static_cast<TestCommandProcessor&>(processor()); }

  // Waits until the device has done everything, and no pipeline is being created.
  void Settle();

  struct Picture {
    uint32_t width = 0;
    uint32_t height = 0;
    std::vector<uint32_t> pixels;  // 0xAABBGGRR, the upper left one first.
  };
  // The presenter's newest frame; empty before the first.
  Picture Presented();
};

}  // namespace orvane::graphics::d3d12
