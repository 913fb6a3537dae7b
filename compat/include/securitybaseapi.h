// Privileges of the process. None is ever granted here; programs go on without.
#pragma once

#include "winnt.h"

inline constexpr DWORD TOKEN_ADJUST_PRIVILEGES = 0x20;
inline constexpr DWORD TOKEN_QUERY = 0x8;
inline constexpr DWORD SE_PRIVILEGE_ENABLED = 2;
#define SE_INC_BASE_PRIORITY_NAME u"SeIncreaseBasePriorityPrivilege"

struct LUID_AND_ATTRIBUTES {
  LUID Luid;
  DWORD Attributes;
};
struct TOKEN_PRIVILEGES {
  DWORD PrivilegeCount;
  LUID_AND_ATTRIBUTES Privileges[1];
};

BOOL OpenProcessToken(HANDLE process, DWORD access, HANDLE* token);
BOOL LookupPrivilegeValueW(LPCWSTR system, LPCWSTR name, LUID* id);
// Succeeds with ERROR_NOT_ALL_ASSIGNED as the last error when a privilege was asked for.
BOOL AdjustTokenPrivileges(HANDLE token, BOOL disable_all, const TOKEN_PRIVILEGES* wanted,
                           DWORD length, TOKEN_PRIVILEGES* previous, DWORD* previous_length);
