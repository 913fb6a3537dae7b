#include <orvane/core/log.h>
#include <orvane/graphics/command_processor.h>
#include <orvane/graphics/d3d12/d3d12_graphics_system.h>
#include <orvane/ui/d3d12/d3d12_provider.h>

namespace orvane::graphics::d3d12 {
namespace {

// Stands in for the backend: packets run, but nothing is drawn.
class BlindCommandProcessor final : public CommandProcessor {
 public:
  explicit BlindCommandProcessor(GraphicsSystem* system)
      : CommandProcessor(system, system->kernel_state()) {}
  void IssueSwap(uint32_t, uint32_t, uint32_t) override {}
  void TracePlaybackWroteMemory(uint32_t, uint32_t) override {}
  void RestoreEdramSnapshot(const void*) override {}

 private:
  bool SetupContext() override { return true; }
  void ShutdownContext() override {}
  Shader* LoadShader(ShaderType, uint32_t, const uint32_t*, uint32_t) override { return nullptr; }
  bool IssueDraw(xenos::PrimitiveType, uint32_t, const DrawIndexBuffer*, bool) override {
    return true;
  }
  bool IssueCopy() override { return true; }
};

}  // namespace

std::string D3D12GraphicsSystem::GetBackendDescription() const {
  return "Direct3D 12";
}

void D3D12GraphicsSystem::CreateProvider(bool) {
  provider_ = ui::d3d12::D3D12Provider::Create();
}

std::unique_ptr<CommandProcessor> D3D12GraphicsSystem::CreateCommandProcessor() {
  log::Warn(log::gpu_category(), "There is no GPU yet: the game runs without a picture");
  return std::make_unique<BlindCommandProcessor>(this);
}

}  // namespace orvane::graphics::d3d12
