// Status codes, results and handles as the console's kernel and system library give them.
#pragma once

#include <cstdint>

namespace orvane {

using X_STATUS = uint32_t;
using X_RESULT = uint32_t;
using X_HANDLE = uint32_t;

// Success is a value whose two top bits are clear; informational codes count as failure.
constexpr bool XSucceeded(X_STATUS status) {
  // One comparison tests both bits, as any value with bit 30 or 31 set is at least 0x40000000.
  // X_STATUS_PENDING (0x103) therefore passes, while X_STATUS_TIMER_RESUME_IGNORED (0x40000025)
  // does not.
  return status < 0x40000000;
}
constexpr bool XFailed(X_STATUS status) {
  return !XSucceeded(status);
}

inline constexpr X_STATUS X_STATUS_SUCCESS = 0x00000000;
// From here to X_STATUS_PENDING the codes are not 0 and still pass XSucceeded. A caller that must
// tell a timeout or a pending operation from completion has to compare with the code itself.
inline constexpr X_STATUS X_STATUS_ABANDONED_WAIT_0 = 0x00000080;
inline constexpr X_STATUS X_STATUS_USER_APC = 0x000000C0;
inline constexpr X_STATUS X_STATUS_TIMEOUT = 0x00000102;
inline constexpr X_STATUS X_STATUS_PENDING = 0x00000103;
inline constexpr X_STATUS X_STATUS_TIMER_RESUME_IGNORED = 0x40000025;
// Top bits 10, a warning: the ordinary end of a listing also makes XFailed true, so loops look for
// this code before they treat it as an error.
inline constexpr X_STATUS X_STATUS_NO_MORE_FILES = 0x80000006;
inline constexpr X_STATUS X_STATUS_UNSUCCESSFUL = 0xC0000001;
inline constexpr X_STATUS X_STATUS_NOT_IMPLEMENTED = 0xC0000002;
inline constexpr X_STATUS X_STATUS_ACCESS_VIOLATION = 0xC0000005;
inline constexpr X_STATUS X_STATUS_INVALID_HANDLE = 0xC0000008;
inline constexpr X_STATUS X_STATUS_INVALID_PARAMETER = 0xC000000D;
inline constexpr X_STATUS X_STATUS_NO_SUCH_FILE = 0xC000000F;
inline constexpr X_STATUS X_STATUS_END_OF_FILE = 0xC0000011;
inline constexpr X_STATUS X_STATUS_NO_MEMORY = 0xC0000017;
inline constexpr X_STATUS X_STATUS_ACCESS_DENIED = 0xC0000022;
inline constexpr X_STATUS X_STATUS_OBJECT_NAME_INVALID = 0xC0000033;
inline constexpr X_STATUS X_STATUS_OBJECT_NAME_NOT_FOUND = 0xC0000034;
inline constexpr X_STATUS X_STATUS_OBJECT_NAME_COLLISION = 0xC0000035;
inline constexpr X_STATUS X_STATUS_OBJECT_PATH_NOT_FOUND = 0xC000003A;
inline constexpr X_STATUS X_STATUS_MUTANT_NOT_OWNED = 0xC0000046;
inline constexpr X_STATUS X_STATUS_PROCEDURE_NOT_FOUND = 0xC000007A;
inline constexpr X_STATUS X_STATUS_FILE_IS_A_DIRECTORY = 0xC00000BA;
inline constexpr X_STATUS X_STATUS_NOT_SAME_DEVICE = 0xC00000D4;
inline constexpr X_STATUS X_STATUS_NOT_A_DIRECTORY = 0xC0000103;
inline constexpr X_STATUS X_STATUS_DLL_NOT_FOUND = 0xC0000135;
inline constexpr X_STATUS X_STATUS_NOT_FOUND = 0xC0000225;
inline constexpr X_STATUS X_STATUS_DRIVER_ENTRYPOINT_NOT_FOUND = 0xC0000263;

// Results are small positive numbers, and only 0 is success. XSucceeded must not be asked about
// them: X_ERROR_ACCESS_DENIED is 5 and would pass. The compiler does not notice, since both types
// are uint32_t.
inline constexpr X_RESULT X_ERROR_SUCCESS = 0;
inline constexpr X_RESULT X_ERROR_FILE_NOT_FOUND = 2;
inline constexpr X_RESULT X_ERROR_PATH_NOT_FOUND = 3;
inline constexpr X_RESULT X_ERROR_ACCESS_DENIED = 5;
inline constexpr X_RESULT X_ERROR_INVALID_HANDLE = 6;
inline constexpr X_RESULT X_ERROR_NO_MORE_FILES = 18;
inline constexpr X_RESULT X_ERROR_INVALID_PARAMETER = 87;
inline constexpr X_RESULT X_ERROR_INSUFFICIENT_BUFFER = 122;
inline constexpr X_RESULT X_ERROR_BAD_ARGUMENTS = 160;
inline constexpr X_RESULT X_ERROR_ALREADY_EXISTS = 183;
inline constexpr X_RESULT X_ERROR_IO_INCOMPLETE = 996;
inline constexpr X_RESULT X_ERROR_IO_PENDING = 997;
inline constexpr X_RESULT X_ERROR_DEVICE_NOT_CONNECTED = 1167;
inline constexpr X_RESULT X_ERROR_NOT_FOUND = 1168;
inline constexpr X_RESULT X_ERROR_CANCELLED = 1223;
inline constexpr X_RESULT X_ERROR_NO_SUCH_USER = 1317;
inline constexpr X_RESULT X_ERROR_FUNCTION_FAILED = 1627;
inline constexpr X_RESULT X_ERROR_EMPTY = 4306;

// The same result as calls that return an HRESULT give it.
constexpr X_RESULT HResultOf(X_RESULT result) {
  // Success stays 0, because 0x80070000 would read as a failure. X_ERROR_INVALID_PARAMETER, 87 or
  // 0x57, becomes 0x80070057. The OR keeps the code intact only if it fits in the low 16 bits; a
  // value already converted comes back unchanged.
  return result == X_ERROR_SUCCESS ? result : 0x80070000 | result;
}

}  // namespace orvane
