// The console's debugging library. Games find it loaded, and no function in it.
#pragma once

#include <orvane/system/kernel_module.h>

namespace orvane::kernel::xbdm {

class XbdmModule final : public system::KernelModule {
 public:
  XbdmModule(Runtime* runtime, system::KernelState* kernel_state);
};

}  // namespace orvane::kernel::xbdm
