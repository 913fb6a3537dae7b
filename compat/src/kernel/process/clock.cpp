#include <profileapi.h>
#include <sysinfoapi.h>
#include <time.h>
#include <timeapi.h>

#include "modules.h"

namespace {

constexpr uint64_t kUnitsPerSecond = 10'000'000;  // of 100 ns
constexpr uint64_t kUnixEpoch = 116'444'736'000'000'000;

uint64_t UnitsOf(clockid_t clock) {
  timespec now;
  clock_gettime(clock, &now);
  return static_cast<uint64_t>(now.tv_sec) * kUnitsPerSecond +
         static_cast<uint64_t>(now.tv_nsec) / 100;
}

// High-resolution timers are always on here, so every resolution that exists is in force.
constexpr UINT kFinestPeriodMs = 1;

const compat::BuiltInModule winmm("winmm.dll", {{"timeBeginPeriod", &timeBeginPeriod},
                                                {"timeEndPeriod", &timeEndPeriod}});

}  // namespace

BOOL QueryPerformanceCounter(LARGE_INTEGER* count) {
  count->QuadPart = static_cast<LONGLONG>(UnitsOf(CLOCK_MONOTONIC));
  return TRUE;
}

BOOL QueryPerformanceFrequency(LARGE_INTEGER* frequency) {
  frequency->QuadPart = kUnitsPerSecond;
  return TRUE;
}

void GetSystemTimeAsFileTime(FILETIME* time) {
  const uint64_t now = UnitsOf(CLOCK_REALTIME) + kUnixEpoch;
  time->dwLowDateTime = static_cast<DWORD>(now);
  time->dwHighDateTime = static_cast<DWORD>(now >> 32);
}

ULONGLONG GetTickCount64() {
  return UnitsOf(CLOCK_BOOTTIME) / (kUnitsPerSecond / 1000);
}

void GetLocalTime(SYSTEMTIME* time) {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  tm local;
  localtime_r(&now.tv_sec, &local);
  *time = {
      .wYear = static_cast<WORD>(local.tm_year + 1900),
      .wMonth = static_cast<WORD>(local.tm_mon + 1),
      .wDayOfWeek = static_cast<WORD>(local.tm_wday),
      .wDay = static_cast<WORD>(local.tm_mday),
      .wHour = static_cast<WORD>(local.tm_hour),
      .wMinute = static_cast<WORD>(local.tm_min),
      .wSecond = static_cast<WORD>(local.tm_sec),
      .wMilliseconds = static_cast<WORD>(now.tv_nsec / 1'000'000),
  };
}

UINT timeBeginPeriod(UINT period_ms) {
  return period_ms >= kFinestPeriodMs ? TIMERR_NOERROR : TIMERR_NOCANDO;
}
UINT timeEndPeriod(UINT period_ms) {
  return timeBeginPeriod(period_ms);
}
