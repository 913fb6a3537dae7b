/*
 * Sets up the real D3D12 backend for tests and gives them ways to wait for it and read its
 * picture. BackendEnvironment is the first base of TestBackend, so the devices and configuration
 * variables are ready before the GPU is created and last until it is gone. Commands then run on
 * the GPU thread, and Settle and the empty call in the constructor go through that thread as well.
 */
#include "graphics/d3d12/commands/testing/test_backend.h"

#include <orvane/core/cvar.h>
#include <orvane/ui/d3d12/d3d12_provider.h>

#include <cstring>
#include <thread>

#include "graphics/d3d12/commands/draw/draw_recorder.h"

namespace orvane::graphics::d3d12 {
namespace {

class TestGraphicsSystem final : public GraphicsSystem {
 public:
  explicit TestGraphicsSystem(bool has_presenter) {
    if (has_presenter) {
      // No window is passed. Without this call the system has no presenter, which is what
      // has_presenter = false is for.
      EXPECT_EQ(SetupPresentation(nullptr), X_STATUS_SUCCESS);
    }
  }
  std::string GetBackendDescription() const override { return "Test"; }

 private:
  void CreateProvider(bool) override { provider_ = ui::d3d12::D3D12Provider::Create(); }
  std::unique_ptr<CommandProcessor> CreateCommandProcessor() override {
    return std::make_unique<TestCommandProcessor>(this, kernel_state());
  }
};

}  // namespace

// Names a parameterized case: the defaults give "rtv bindless 1x1 creation 0". Faults, settings
// and a missing presenter are not told apart.
std::ostream& operator<<(std::ostream& out, const BackendOptions& options) {
  return out << (options.interlock ? "rov" : "rtv")
             << (options.bindless ? " bindless " : " bindful ") << options.scale_x << 'x'
             << options.scale_y << " creation " << static_cast<int>(options.pipeline_creation)
             << (options.is_strict ? "" : " lenient");
}

std::vector<BackendOptions> AllBackends() {
  return {{}, {.bindless = false}, {.interlock = true}, {.bindless = false, .interlock = true}};
}

// Forgetting comes before the draw, so that it has to bind everything itself. The hook runs last
// and finds failed_draws already up to date. The result is passed on unchanged.
bool TestCommandProcessor::IssueDraw(xenos::PrimitiveType primitive, uint32_t count,
                                     const DrawIndexBuffer* indices, bool is_major_mode_explicit) {
  if (forgets_everything) draws().ForgetEverythingForTesting();
  const bool is_drawn =
      D3D12CommandProcessor::IssueDraw(primitive, count, indices, is_major_mode_explicit);
  failed_draws += !is_drawn;
  if (after_draw) after_draw();
  return is_drawn;
}

BackendEnvironment::BackendEnvironment(const BackendOptions& options)
    : devices_(options.faults, options.is_strict) {
  using Creation = BackendOptions::Creation;
  const auto text = [](bool value) { return value ? "true" : "false"; };
  // Only kAtOnce does without creation threads. The other two share the asynchronous set-up and
  // differ in whether a submission waits for the pipelines.
  const bool at_once = options.pipeline_creation == Creation::kAtOnce;
  Configure("d3d12_bindless", text(options.bindless));
  Configure("render_target_path_d3d12", options.interlock ? "rov" : "rtv");
  Configure("draw_resolution_scale_x", std::to_string(options.scale_x));
  Configure("draw_resolution_scale_y", std::to_string(options.scale_y));
  Configure("async_shader_compilation", text(!at_once));
  Configure("d3d12_pipeline_creation_threads", at_once ? "0" : "2");
  Configure("d3d12_async_pipeline_wait_at_submission",
            text(options.pipeline_creation == Creation::kAwaitedAtSubmission));
  Configure("readback_resolve", "full");
  // Applied last, so a test's setting wins over the ones above, such as that of readback_resolve.
  for (const auto& [name, value] : options.settings) Configure(name, value);
}

BackendEnvironment::~BackendEnvironment() {
  for (const std::string& name : changed_variables_) cvar::ResetFlag(name);
}

// Also for use in the middle of a test. The names are a set, so a variable changed many times is
// reset once.
void BackendEnvironment::Configure(const std::string& name, const std::string& value) {
  const cvar::InitOverrideScope early_enough;
  EXPECT_TRUE(cvar::SetFlagByName(name, value)) << name << " = " << value;
  changed_variables_.insert(name);
}

TestBackend::TestBackend(const BackendOptions& options)
    : BackendEnvironment(options),
      TestGpu(std::make_unique<TestGraphicsSystem>(options.has_presenter)) {
  OnGpuThread([] {});  // After its set-up.
}

void TestBackend::Settle() {
  // Holding the GPU thread keeps it from starting new work meanwhile. Pipelines come first, then
  // the wait for the queues. There is no time limit: creation that never ends hangs the test.
  OnGpuThread([this] {
    while (backend().caches().pipelines->IsCreatingPipelines())
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    EXPECT_TRUE(backend().AwaitAllQueueOperationsCompletion());
  });
}

TestBackend::Picture TestBackend::Presented() {
  ui::CapturedImage image;
  if (!graphics().presenter()->CaptureGuestOutput(image)) return {};
  Picture picture = {image.width, image.height, std::vector<uint32_t>(image.width * image.height)};
  // Rows of the image are stride bytes apart, which may be more than width * 4. Copying them one
  // by one packs them, so that pixel (x, y) is at y * width + x.
  for (uint32_t y = 0; y < image.height; ++y) {
    std::memcpy(&picture.pixels[y * image.width], &image.data[y * image.stride], image.width * 4);
  }
  return picture;
}

}  // namespace orvane::graphics::d3d12
