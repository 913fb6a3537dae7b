#include <kernel/export_stubs.h>
#include <orvane/kernel/xboxkrnl/xboxkrnl_rtl.h>
#include <orvane/kernel/xboxkrnl/xboxkrnl_video.h>
#include <orvane/system/kernel_state.h>

#include "xboxkrnl_variables.h"

namespace orvane::kernel::xboxkrnl {

XBOXKRNL_VIDEO_STUBS;

void RegisterVideoExports(runtime::ExportResolver* export_resolver,
                          system::KernelState* kernel_state) {
  constexpr uint32_t kGpuClockInMHz = 500;
  constexpr uint32_t kSpinCount = 10'000;
  const auto add = [&](uint16_t ordinal, uint32_t size) {
    return AddVariable(*export_resolver, *kernel_state->memory(), ordinal, size,
                       memory::SystemHeap::kPhysical);
  };
  add(0x1BE, 4);                                                 // VdGlobalDevice
  add(0x1BF, 4);                                                 // VdGlobalXamDevice
  StoreBigEndian<uint32_t>(add(0x1C0, 4).host, kGpuClockInMHz);  // VdGpuClockInMHz
  const auto lock = add(0x1C1, sizeof(X_RTL_CRITICAL_SECTION));  // VdHSIOCalibrationLock
  brRtlInitializeCriticalSectionAndSpinCount(reinterpret_cast<X_RTL_CRITICAL_SECTION*>(lock.host),
                                             lock.guest_address, kSpinCount);
}

}  // namespace orvane::kernel::xboxkrnl
