// Stands in for the real GPU; see its header.
#include <orvane/core/log.h>
#include <orvane/graphics/d3d12/d3d12_graphics_system.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/memory.h>

namespace orvane::graphics::d3d12 {

X_STATUS D3D12GraphicsSystem::SetupGuestGpu(runtime::FunctionDispatcher* function_dispatcher,
                                            system::KernelState*) {
  constexpr uint32_t kRegisters = 0x7FC80000;
  log::Warn(log::gpu_category(), "There is no GPU yet: the game runs without a picture");
  const bool is_mapped = function_dispatcher->memory()->AddVirtualMappedRange(
      kRegisters, 0xFFFF0000, 0xFFFF, this,
      [](void*, void* system, uint32_t address) {
        return static_cast<D3D12GraphicsSystem*>(system)->ReadRegister(address);
      },
      [](void*, void* system, uint32_t address, uint32_t value) {
        static_cast<D3D12GraphicsSystem*>(system)->WriteRegister(address, value);
      });
  return is_mapped ? X_STATUS_SUCCESS : X_STATUS_UNSUCCESSFUL;
}

}  // namespace orvane::graphics::d3d12
