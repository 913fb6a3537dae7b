/*
 * Names the xbdm module and fills its export table when the module is constructed.
 */
#include <orvane/kernel/export_tables.h>
#include <orvane/kernel/xbdm/xbdm_module.h>

namespace orvane::kernel::xbdm {

XbdmModule::XbdmModule(Runtime*, system::KernelState* kernel_state)
    : KernelModule(kernel_state, "br:\\xbdm.xex") {
  BuildExportTable(Library::kXbdm, export_resolver());
}

}  // namespace orvane::kernel::xbdm
