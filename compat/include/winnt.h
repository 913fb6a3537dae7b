// Constants and records of memory, files and processor exceptions.
#pragma once

#include "minwindef.h"

// Page protections.
inline constexpr DWORD PAGE_NOACCESS = 0x01;
inline constexpr DWORD PAGE_READONLY = 0x02;
inline constexpr DWORD PAGE_READWRITE = 0x04;
inline constexpr DWORD PAGE_EXECUTE_READ = 0x20;
inline constexpr DWORD PAGE_EXECUTE_READWRITE = 0x40;
// A flag added to one of the protections above, not one by itself. The first access raises
// EXCEPTION_GUARD_PAGE and takes the flag off that page.
inline constexpr DWORD PAGE_GUARD = 0x100;

// Allocation.
inline constexpr DWORD MEM_COMMIT = 0x1000;
// Claims addresses only; they cannot be touched until MEM_COMMIT backs them.
inline constexpr DWORD MEM_RESERVE = 0x2000;
inline constexpr DWORD MEM_DECOMMIT = 0x4000;
inline constexpr DWORD MEM_RELEASE = 0x8000;
inline constexpr DWORD MEM_FREE = 0x10000;
inline constexpr DWORD MEM_PRIVATE = 0x20000;
inline constexpr DWORD MEM_MAPPED = 0x40000;

// File mappings.
inline constexpr DWORD SEC_RESERVE = 0x4000000;
inline constexpr DWORD SEC_COMMIT = 0x8000000;

// File access and attributes.
inline constexpr DWORD GENERIC_READ = 0x80000000;
inline constexpr DWORD GENERIC_WRITE = 0x40000000;
inline constexpr DWORD GENERIC_EXECUTE = 0x20000000;
inline constexpr DWORD GENERIC_ALL = 0x10000000;
inline constexpr DWORD FILE_READ_DATA = 1;
inline constexpr DWORD FILE_WRITE_DATA = 2;
inline constexpr DWORD FILE_APPEND_DATA = 4;
inline constexpr DWORD FILE_SHARE_READ = 1;
inline constexpr DWORD FILE_SHARE_WRITE = 2;
inline constexpr DWORD FILE_SHARE_DELETE = 4;
inline constexpr DWORD FILE_ATTRIBUTE_READONLY = 0x1;
inline constexpr DWORD FILE_ATTRIBUTE_HIDDEN = 0x2;
inline constexpr DWORD FILE_ATTRIBUTE_DIRECTORY = 0x10;
inline constexpr DWORD FILE_ATTRIBUTE_NORMAL = 0x80;

struct LUID {
  DWORD LowPart;
  LONG HighPart;
};

// Exceptions.
inline constexpr DWORD EXCEPTION_GUARD_PAGE = 0x80000001;
inline constexpr DWORD EXCEPTION_ACCESS_VIOLATION = 0xC0000005;
inline constexpr DWORD EXCEPTION_IN_PAGE_ERROR = 0xC0000006;
inline constexpr DWORD EXCEPTION_ILLEGAL_INSTRUCTION = 0xC000001D;
inline constexpr DWORD EXCEPTION_FLT_DIVIDE_BY_ZERO = 0xC000008E;
inline constexpr DWORD EXCEPTION_INT_DIVIDE_BY_ZERO = 0xC0000094;
inline constexpr DWORD EXCEPTION_STACK_OVERFLOW = 0xC00000FD;
inline constexpr DWORD EXCEPTION_NONCONTINUABLE = 1;
inline constexpr LONG EXCEPTION_EXECUTE_HANDLER = 1;
inline constexpr LONG EXCEPTION_CONTINUE_SEARCH = 0;
// As a vectored handler's answer, this resumes the thread with the registers in the CONTEXT,
// including changes the handler made; EXCEPTION_CONTINUE_SEARCH passes the exception on.
inline constexpr LONG EXCEPTION_CONTINUE_EXECUTION = -1;
inline constexpr DWORD EXCEPTION_MAXIMUM_PARAMETERS = 15;

struct EXCEPTION_RECORD {
  DWORD ExceptionCode;
  DWORD ExceptionFlags;
  EXCEPTION_RECORD* ExceptionRecord;
  PVOID ExceptionAddress;
  DWORD NumberParameters;
  // Only the first NumberParameters entries count. For an access violation, entry 0 tells the kind
  // of access (0 read, 1 write, 8 execute) and entry 1 the address.
  ULONG_PTR ExceptionInformation[EXCEPTION_MAXIMUM_PARAMETERS];
};

struct alignas(16) M128A {
  ULONGLONG Low;
  LONGLONG High;
};

// The registers of a faulting thread. The general registers are in the order of their numbers.
struct CONTEXT {
  DWORD MxCsr;
  DWORD EFlags;
  // Encoding order, not alphabetical: Rcx is 1, Rdx 2 and Rbx 3. Keep it when editing, or register
  // numbers no longer match positions.
  DWORD64 Rax, Rcx, Rdx, Rbx, Rsp, Rbp, Rsi, Rdi;
  DWORD64 R8, R9, R10, R11, R12, R13, R14, R15;
  DWORD64 Rip;
  // Starts at byte 144 (8 for the two DWORDs, 136 for seventeen registers), a multiple of 16, so
  // M128A's alignment adds no padding.
  M128A Xmm[16];
};

// Both records belong together: what happened, and the registers at that moment.
struct EXCEPTION_POINTERS {
  EXCEPTION_RECORD* ExceptionRecord;
  CONTEXT* ContextRecord;
};

using PVECTORED_EXCEPTION_HANDLER = LONG (*)(EXCEPTION_POINTERS*);
