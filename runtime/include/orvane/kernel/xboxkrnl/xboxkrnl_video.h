// What others use of the kernel's video exports.
#pragma once

#include <orvane/graphics/video_mode.h>
#include <orvane/system/mapped_ptr.h>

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

// For the guest's records; the host asks graphics::QueryVideoMode.
void VdQueryVideoMode_entry(MappedPtr<graphics::X_VIDEO_MODE> mode);

// These reach the runtime's graphics system, and do nothing without one.
void VdSetGraphicsInterruptCallback_entry(u32 routine, u32 data);
void VdInitializeRingBuffer_entry(u32 ring_base, u32 size_log2);
void VdEnableRingBufferRPtrWriteBack_entry(u32 address, u32 block_size_log2);

}  // namespace orvane::kernel::xboxkrnl
