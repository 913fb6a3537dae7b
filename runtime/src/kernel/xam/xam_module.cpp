/*
 * Sets up the xam.xex module: the constructor fills its export table and creates the holder of
 * retired results, and Current later finds the module by name through the kernel state, where it
 * must be registered by then.
 */
#include <orvane/kernel/export_tables.h>
#include <orvane/kernel/xam/retired_results.h>
#include <orvane/kernel/xam/xam_module.h>
#include <orvane/kernel/xam/xam_party.h>
#include <orvane/system/kernel_state.h>

namespace orvane::kernel::xam {

constinit std::atomic<int32_t> active_dialog_count{0};

XamModule::XamModule(Runtime*, system::KernelState* kernel_state)
    : KernelModule(kernel_state, "br:\\xam.xex"),
      retired_statistics_(std::make_shared<RetiredResults>(kernel_state->memory())) {
  XamModuleInitNoOp();
  BuildExportTable(Library::kXam, export_resolver());
}

XamModule* XamModule::Current() {
  // The cast relies on that name belonging to a XamModule.
  return static_cast<XamModule*>(system::kernel_state()->GetKernelModule("xam.xex").get());
}

}  // namespace orvane::kernel::xam
