#include <kernel/export_stubs.h>
#include <orvane/kernel/xam/xam_party.h>

XAM_PARTY_STUBS;

namespace orvane::kernel::xam {

void XamModuleInitNoOp() {}

}  // namespace orvane::kernel::xam
