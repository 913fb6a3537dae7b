/*
 * Answers the token calls a program makes to raise its scheduling priority: a token is an empty
 * object behind a handle, one privilege name is known, and a request to enable privileges succeeds
 * but is reported as not assigned.
 */
#include <errhandlingapi.h>
#include <securitybaseapi.h>
#include <winerror.h>

#include <string_view>

#include "kernel/handles.h"
#include "kernel/result.h"

namespace {

class Token : public compat::KernelObject {};

constexpr LUID kIncreaseBasePriority{.LowPart = 14};

}  // namespace

// Nobody asks about other processes.
BOOL OpenProcessToken(HANDLE, DWORD, HANDLE* token) {
  *token = compat::OpenHandle(std::make_shared<Token>());
  return TRUE;
}

BOOL LookupPrivilegeValueW(LPCWSTR, LPCWSTR name, LUID* id) {
  if (std::u16string_view(name) != SE_INC_BASE_PRIORITY_NAME) {
    return compat::Report(ERROR_NO_SUCH_PRIVILEGE);
  }
  *id = kIncreaseBasePriority;
  return TRUE;
}

BOOL AdjustTokenPrivileges(HANDLE token, BOOL disable_all, const TOKEN_PRIVILEGES* wanted, DWORD,
                           TOKEN_PRIVILEGES*, DWORD*) {
  if (!compat::FindObject<Token>(token)) return FALSE;
  const bool asks = !disable_all && wanted && wanted->PrivilegeCount != 0;
  // TRUE alone does not mean granted. Callers tell the two cases apart by the last error, so
  // success has to set it too.
  SetLastError(asks ? ERROR_NOT_ALL_ASSIGNED : ERROR_SUCCESS);
  return TRUE;
}
