#include <orvane/kernel/export_tables.h>
#include <orvane/kernel/xam/xam_module.h>
#include <orvane/kernel/xam/xam_party.h>

namespace orvane::kernel::xam {

constinit std::atomic<int32_t> active_dialog_count{0};

XamModule::XamModule(Runtime*, system::KernelState* kernel_state)
    : KernelModule(kernel_state, "br:\\xam.xex") {
  XamModuleInitNoOp();
  BuildExportTable(Library::kXam, export_resolver());
}

}  // namespace orvane::kernel::xam
