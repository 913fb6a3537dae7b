// How the runtime holds the systems that have their own folders: graphics, audio and input.
#pragma once

#include <orvane/system/x_status.h>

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
