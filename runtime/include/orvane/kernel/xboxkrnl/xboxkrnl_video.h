// What others use of the kernel's video exports.
#pragma once

namespace orvane::runtime {
class ExportResolver;
}
namespace orvane::system {
class KernelState;
}

namespace orvane::kernel::xboxkrnl {

// Makes the variables of the video area, which games import with those of the kernel.
void RegisterVideoExports(runtime::ExportResolver* export_resolver,
                          system::KernelState* kernel_state);

}  // namespace orvane::kernel::xboxkrnl
