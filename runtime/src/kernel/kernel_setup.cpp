/*
 * Prepares a kernel state for a guest: first the apps that answer messages, then the three library
 * modules, whose exports and variables can be looked up from then on.
 */
#include <orvane/kernel/kernel_setup.h>
#include <orvane/kernel/xam/apps.h>
#include <orvane/kernel/xam/xam_module.h>
#include <orvane/kernel/xbdm/xbdm_module.h>
#include <orvane/kernel/xboxkrnl/xboxkrnl_module.h>
#include <orvane/system/kernel_state.h>

namespace orvane {

void DefaultKernelSetup(Runtime*, system::KernelState* kernel_state) {
  kernel::xam::apps::RegisterApps(kernel_state);
  kernel_state->LoadKernelModule<kernel::xboxkrnl::XboxkrnlModule>();
  kernel_state->LoadKernelModule<kernel::xam::XamModule>();
  kernel_state->LoadKernelModule<kernel::xbdm::XbdmModule>();
}

}  // namespace orvane
