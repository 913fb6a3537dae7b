#include <kernel/export_stubs.h>

namespace orvane::kernel::xboxkrnl {

XBOXKRNL_VIDEO_STUBS;

}  // namespace orvane::kernel::xboxkrnl
