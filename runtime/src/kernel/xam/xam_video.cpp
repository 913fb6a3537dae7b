// The display, as the system library describes it.
#include <kernel/export_stubs.h>
#include <orvane/kernel/xboxkrnl/xboxkrnl_video.h>

#include "kernel/xam/export_support.h"

namespace orvane::kernel::xam {

void XGetVideoMode_entry(MappedPtr<graphics::X_VIDEO_MODE> mode) {
  if (mode) xboxkrnl::VdQueryVideoMode_entry(mode);
}
ORVANE_EXPORT(XGetVideoMode);

ORVANE_EXPORT_CONSTANT(XGetVideoCapabilities, 0);

}  // namespace orvane::kernel::xam

XAM_VIDEO_STUBS;
