#include <kernel/export_stubs.h>

namespace orvane::kernel::xboxkrnl {

XBOXKRNL_AUDIO_STUBS;

}  // namespace orvane::kernel::xboxkrnl
