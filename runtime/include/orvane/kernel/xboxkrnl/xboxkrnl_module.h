// The console's kernel as a library that games import from, with the variables that it shows them.
#pragma once

#include <orvane/platform/high_resolution_timer.h>
#include <orvane/system/kernel_module.h>

#include <memory>

namespace orvane::kernel::xboxkrnl {

class XboxkrnlModule final : public system::KernelModule {
 public:
  XboxkrnlModule(Runtime* runtime, system::KernelState* kernel_state);

 private:
  void AddMonitors();
  void AddConsoleInformation();
  void AddCommandLine();
  void AddTimeStampBundle();
  void MapKernelRecords();

  std::unique_ptr<thread::HighResolutionTimer> tick_timer_;
};

}  // namespace orvane::kernel::xboxkrnl
