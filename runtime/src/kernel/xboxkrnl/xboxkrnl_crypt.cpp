#include <kernel/export_stubs.h>

namespace orvane::kernel::xboxkrnl {

XBOXKRNL_CRYPT_STUBS;

}  // namespace orvane::kernel::xboxkrnl
