/*
 * Supplies the Direct3D 12 provider and command processor of a graphics system, and describes the
 * backend through that processor, or by its plain name while there is none.
 */
#include <orvane/graphics/d3d12/commands/d3d12_command_processor.h>
#include <orvane/graphics/d3d12/d3d12_graphics_system.h>
#include <orvane/ui/d3d12/d3d12_provider.h>

namespace orvane::graphics::d3d12 {

std::string D3D12GraphicsSystem::GetBackendDescription() const {
  // The cast relies on CreateCommandProcessor making no other type.
  const auto* const backend = static_cast<const D3D12CommandProcessor*>(command_processor());
  return backend ? backend->GetBackendDescription() : D3D12CommandProcessor::kBackendName;
}

void D3D12GraphicsSystem::CreateProvider(bool) {
  provider_ = ui::d3d12::D3D12Provider::Create();
}

std::unique_ptr<CommandProcessor> D3D12GraphicsSystem::CreateCommandProcessor() {
  return std::make_unique<D3D12CommandProcessor>(this, kernel_state());
}

}  // namespace orvane::graphics::d3d12
