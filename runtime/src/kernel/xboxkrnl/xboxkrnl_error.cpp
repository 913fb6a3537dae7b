// The kernel's status codes as the error codes of the system library.
#include <orvane/kernel/xboxkrnl/xboxkrnl_threading.h>
#include <winerror.h>

#include <algorithm>
#include <iterator>

namespace orvane::kernel::xboxkrnl {
namespace {

struct Row {
  X_STATUS status;
  uint32_t error;
};
// Searched from the top, so a status should have only one row. Errors may repeat: two statuses
// give ERROR_FILE_NOT_FOUND, so the table cannot be read backwards.
constexpr Row kErrors[] = {
    {X_STATUS_TIMEOUT, ERROR_TIMEOUT},
    {X_STATUS_PENDING, ERROR_IO_PENDING},
    {X_STATUS_NO_MORE_FILES, ERROR_NO_MORE_FILES},
    {X_STATUS_UNSUCCESSFUL, ERROR_GEN_FAILURE},
    {X_STATUS_NOT_IMPLEMENTED, ERROR_INVALID_FUNCTION},
    {X_STATUS_ACCESS_VIOLATION, ERROR_NOACCESS},
    {X_STATUS_INVALID_HANDLE, ERROR_INVALID_HANDLE},
    {X_STATUS_INVALID_PARAMETER, ERROR_INVALID_PARAMETER},
    {X_STATUS_NO_SUCH_FILE, ERROR_FILE_NOT_FOUND},
    {X_STATUS_END_OF_FILE, ERROR_HANDLE_EOF},
    {X_STATUS_NO_MEMORY, ERROR_NOT_ENOUGH_MEMORY},
    {X_STATUS_ACCESS_DENIED, ERROR_ACCESS_DENIED},
    {X_STATUS_OBJECT_NAME_NOT_FOUND, ERROR_FILE_NOT_FOUND},
    {X_STATUS_OBJECT_NAME_COLLISION, ERROR_ALREADY_EXISTS},
    {X_STATUS_MUTANT_NOT_OWNED, ERROR_NOT_OWNER},
    {X_STATUS_NOT_FOUND, ERROR_NOT_FOUND},
};

// Bit 29, which marks codes that an application defines for itself.
constexpr uint32_t kDefinedByCustomer = 0x20000000;
constexpr uint32_t kFacility = 0x0FFF0000;
constexpr uint32_t kWin32Facility = 0x00070000;

}  // namespace

uint32_t brRtlNtStatusToDosError(X_STATUS status) {
  // Success and an application's own codes are returned as they are, since the table has no rows
  // for them.
  if (status == X_STATUS_SUCCESS || status & kDefinedByCustomer) return status;
  // An error wrapped as an HRESULT is unwrapped without the table: 0x80070057 has facility 7 and
  // gives 0x57, which is 87.
  if ((status & kFacility) == kWin32Facility) return status & 0xFFFF;
  const auto* const row = std::ranges::find(kErrors, status, &Row::status);
  // A status without a row gets this one error, so the original code is lost to the caller.
  return row != std::end(kErrors) ? row->error : ERROR_MR_MID_NOT_FOUND;
}

}  // namespace orvane::kernel::xboxkrnl
