// The console's GPU over Direct3D 12. Until the real one is there, this has only the registers: a
// game can read and write them, but nothing draws and no interrupt comes.
#pragma once

#include <orvane/graphics/graphics_system.h>
#include <orvane/graphics/register_file.h>

namespace orvane::graphics::d3d12 {

class D3D12GraphicsSystem final : public GraphicsSystem {
 public:
  X_STATUS SetupPresentation(ui::WindowedAppContext*) override { return X_STATUS_SUCCESS; }
  X_STATUS SetupGuestGpu(runtime::FunctionDispatcher* function_dispatcher,
                         system::KernelState* kernel_state) override;
  void InitializeShaderStorage(const std::filesystem::path&, uint32_t, bool) override {}

  uint32_t ReadRegister(uint32_t address) const { return registers_[IndexOf(address)]; }
  void WriteRegister(uint32_t address, uint32_t value) { registers_.Set(IndexOf(address), value); }

 private:
  static uint32_t IndexOf(uint32_t address) { return (address >> 2) & 0x3FFF; }

  RegisterFile registers_;
};

}  // namespace orvane::graphics::d3d12
