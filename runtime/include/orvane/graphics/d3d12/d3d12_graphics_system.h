// The console's GPU over Direct3D 12.
#pragma once

#include <orvane/graphics/graphics_system.h>

namespace orvane::graphics::d3d12 {

// Supplies the Direct3D 12 parts to the base class; the factories are private, so callers reach
// them through it.
class D3D12GraphicsSystem final : public GraphicsSystem {
 public:
  std::string GetBackendDescription() const override;

 private:
  // Has to make a D3D12Provider, because D3D12CommandProcessor relies on the system's provider
  // being one.
  void CreateProvider(bool is_for_presentation) override;
  std::unique_ptr<CommandProcessor> CreateCommandProcessor() override;
};

}  // namespace orvane::graphics::d3d12
