// Virtual memory and file mappings.
#pragma once

#include "winnt.h"

inline constexpr DWORD FILE_MAP_WRITE = 0x2;
inline constexpr DWORD FILE_MAP_READ = 0x4;
inline constexpr DWORD FILE_MAP_EXECUTE = 0x20;
// Contains the write and read bits, 0x2 and 0x4, but not 0x20; a view that runs code must add
// FILE_MAP_EXECUTE.
inline constexpr DWORD FILE_MAP_ALL_ACCESS = 0xF001F;

struct MEMORY_BASIC_INFORMATION {
  PVOID BaseAddress;
  PVOID AllocationBase;
  DWORD AllocationProtect;
  SIZE_T RegionSize;
  DWORD State;
  DWORD Protect;
  DWORD Type;
};

LPVOID VirtualAlloc(LPVOID address, SIZE_T size, DWORD allocation_type, DWORD protect);
// With MEM_RELEASE the size must be 0 and the address the one that VirtualAlloc returned.
BOOL VirtualFree(LPVOID address, SIZE_T size, DWORD free_type);
BOOL VirtualProtect(LPVOID address, SIZE_T size, DWORD protect, DWORD* old_protect);
// Knows the memory that came from here; all other memory reads as free. This and VirtualProtect may
// be called inside an exception handler.
SIZE_T VirtualQuery(LPCVOID address, MEMORY_BASIC_INFORMATION* information, SIZE_T length);

// The size is split into 32-bit halves: 6 GiB, 0x180000000, is passed as high 1 and low
// 0x80000000.
HANDLE CreateFileMappingW(HANDLE file, SECURITY_ATTRIBUTES* security, DWORD protect,
                          DWORD maximum_size_high, DWORD maximum_size_low, LPCWSTR name);
HANDLE CreateFileMappingA(HANDLE file, SECURITY_ATTRIBUTES* security, DWORD protect,
                          DWORD maximum_size_high, DWORD maximum_size_low, LPCSTR name);
// The offset is split in the same way and must be a multiple of the allocation granularity.
LPVOID MapViewOfFile(HANDLE mapping, DWORD access, DWORD offset_high, DWORD offset_low,
                     SIZE_T size);
LPVOID MapViewOfFileEx(HANDLE mapping, DWORD access, DWORD offset_high, DWORD offset_low,
                       SIZE_T size, LPVOID address);
// Takes the start of the view, not the mapping's handle, which is closed separately.
BOOL UnmapViewOfFile(LPCVOID address);
BOOL FlushViewOfFile(LPCVOID address, SIZE_T size);
