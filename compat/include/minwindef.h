// Basic Windows types. Widths are the interface's own: DWORD, LONG and HRESULT are 32 bits,
// WCHAR is a UTF-16 unit.
#pragma once

#include <cstddef>
#include <cstdint>

using BOOL = int32_t;
using BYTE = uint8_t;
using WORD = uint16_t;
using DWORD = uint32_t;
using LONG = int32_t;
using ULONG = uint32_t;
using UINT = uint32_t;
using INT = int32_t;
using USHORT = uint16_t;
using SHORT = int16_t;
using CHAR = char;
using WCHAR = char16_t;
using FLOAT = float;
using INT8 = int8_t;
using UINT8 = uint8_t;
using UINT16 = uint16_t;
using INT32 = int32_t;
using UINT32 = uint32_t;
using INT64 = int64_t;
using UINT64 = uint64_t;
using LONGLONG = int64_t;
using ULONGLONG = uint64_t;
using DWORD64 = uint64_t;
using ULONG_PTR = uintptr_t;
using LONG_PTR = intptr_t;
using UINT_PTR = uintptr_t;
using INT_PTR = intptr_t;
using DWORD_PTR = uintptr_t;
using SIZE_T = size_t;
using HRESULT = int32_t;
using ATOM = WORD;

using PVOID = void*;
using LPVOID = void*;
using LPCVOID = const void*;
using LPDWORD = DWORD*;
using LPSTR = char*;
using LPCSTR = const char*;
using LPWSTR = WCHAR*;
using LPCWSTR = const WCHAR*;

using HANDLE = void*;
using HMODULE = struct HINSTANCE__*;
using HINSTANCE = HMODULE;
using HRSRC = struct HRSRC__*;
using HGLOBAL = void*;
using HLOCAL = void*;
using FARPROC = void (*)();

#define WINAPI
#define CALLBACK
#define FALSE 0
#define TRUE 1
// All bits are set, so this is not null and a plain null test misses it. It is a macro because a
// reinterpret_cast can't initialize a constexpr value.
#define INVALID_HANDLE_VALUE (reinterpret_cast<HANDLE>(intptr_t{-1}))

// Counts the closing NUL, which leaves 259 units for the path itself.
inline constexpr DWORD MAX_PATH = 260;

// Both members share the same 8 bytes, low half first: a QuadPart of 0x100000002 reads as LowPart
// 2 and HighPart 1. HighPart is signed because it carries the sign of the whole.
union LARGE_INTEGER {
  struct {
    DWORD LowPart;
    LONG HighPart;
  } u;
  LONGLONG QuadPart;
};

// Join the halves as high << 32 | low before comparing or subtracting. Aligned to 4 bytes only, so
// it must not be read through a 64-bit pointer.
struct FILETIME {
  DWORD dwLowDateTime;
  DWORD dwHighDateTime;
};

// Accepted wherever the interface takes one; nothing reads it.
struct SECURITY_ATTRIBUTES;
