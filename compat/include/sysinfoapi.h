// The machine and its clocks.
#pragma once

#include "minwindef.h"

struct SYSTEM_INFO {
  DWORD dwPageSize;
  LPVOID lpMinimumApplicationAddress;
  LPVOID lpMaximumApplicationAddress;
  DWORD_PTR dwActiveProcessorMask;
  DWORD dwNumberOfProcessors;
  DWORD dwAllocationGranularity;
};

struct SYSTEMTIME {
  WORD wYear;
  WORD wMonth;
  WORD wDayOfWeek;
  WORD wDay;
  WORD wHour;
  WORD wMinute;
  WORD wSecond;
  WORD wMilliseconds;
};

// Pages are 4,096 bytes and allocations start at multiples of 65,536, whatever the machine says:
// the guest's address map depends on it.
void GetSystemInfo(SYSTEM_INFO* information);
void GetSystemTimeAsFileTime(FILETIME* time);
ULONGLONG GetTickCount64();
void GetLocalTime(SYSTEMTIME* time);
