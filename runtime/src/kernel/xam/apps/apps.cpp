/*
 * Creates the four apps that answer guest messages and hands them to the kernel state's app
 * manager, which takes ownership. Messages can reach them once this has run.
 */
#include <orvane/kernel/xam/apps.h>
#include <orvane/system/kernel_state.h>

#include "xam_app.h"
#include "xgi/xgi_app.h"
#include "xlivebase_app.h"
#include "xmp_app.h"

namespace orvane::kernel::xam::apps {

void RegisterApps(system::KernelState* kernel_state) {
  system::xam::AppManager& manager = *kernel_state->app_manager();
  manager.RegisterApp(std::make_unique<XmpApp>(kernel_state));
  manager.RegisterApp(std::make_unique<XgiApp>(kernel_state));
  manager.RegisterApp(std::make_unique<XLiveBaseApp>(kernel_state));
  manager.RegisterApp(std::make_unique<XamApp>(kernel_state));
}

}  // namespace orvane::kernel::xam::apps
