// How the runtime holds the systems that have their own folders: graphics, audio and input.
#pragma once

#include <orvane/core/x_status.h>

#include <cstdint>
#include <string>

namespace orvane::runtime {
class FunctionDispatcher;
}
namespace orvane::ui {
class WindowedAppContext;
}

namespace orvane::system {

class KernelState;

class IGraphicsSystem {
 public:
  virtual ~IGraphicsSystem() = default;
  // The graphics provider and the presenter.
  virtual X_STATUS SetupPresentation(ui::WindowedAppContext* app_context) = 0;
  // The emulated GPU with its registers and interrupts.
  virtual X_STATUS SetupGuestGpu(runtime::FunctionDispatcher* function_dispatcher,
                                 KernelState* kernel_state) = 0;
  virtual bool HasPresenter() const = 0;
  virtual void Shutdown() = 0;

  virtual std::string GetBackendDescription() const = 0;
  // What the game sets up through the video exports. The first two addresses are physical ones.
  virtual void InitializeRingBuffer(uint32_t ring_base, uint32_t size_log2) = 0;
  virtual void EnableReadPointerWriteBack(uint32_t address, uint32_t block_size_log2) = 0;
  virtual void SetInterruptCallback(uint32_t callback, uint32_t user_data) = 0;
  // The GPU's thread does these later.
  virtual void ClearCaches() = 0;
  virtual void InvalidateGpuMemory() = 0;
};

class IAudioSystem {
 public:
  virtual ~IAudioSystem() = default;
  virtual X_STATUS Setup(KernelState* kernel_state) = 0;
  virtual void Shutdown() = 0;
};

class IInputSystem {
 public:
  virtual ~IInputSystem() = default;
  virtual X_STATUS Setup() = 0;
  virtual void Shutdown() = 0;
};

}  // namespace orvane::system
