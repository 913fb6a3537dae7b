/*
 * Answers the Windows time calls from the host's clocks. Counters and file times are in units of
 * 100 ns, which UnitsOf produces from a given clock; calendar times are built by SystemTimeOf from
 * the C library's broken-down time. The two timer period calls keep no state and are also
 * registered as exports of winmm.dll, for programs that look them up at run time.
 */
#include <profileapi.h>
#include <sysinfoapi.h>
#include <time.h>
#include <timeapi.h>
#include <timezoneapi.h>

#include "kernel/result.h"
#include "modules.h"

namespace {

constexpr uint64_t kUnitsPerSecond = 10'000'000;  // of 100 ns
// The time from 1601, where file times start, to 1970, where the host's clock starts:
// 11,644,473,600 seconds in units of 100 ns.
constexpr uint64_t kUnixEpoch = 116'444'736'000'000'000;

uint64_t UnitsOf(clockid_t clock) {
  timespec now;
  clock_gettime(clock, &now);
  return static_cast<uint64_t>(now.tv_sec) * kUnitsPerSecond +
         static_cast<uint64_t>(now.tv_nsec) / 100;
}

SYSTEMTIME SystemTimeOf(const tm& fields, WORD milliseconds) {
  return {
      .wYear = static_cast<WORD>(fields.tm_year + 1900),
      .wMonth = static_cast<WORD>(fields.tm_mon + 1),
      .wDayOfWeek = static_cast<WORD>(fields.tm_wday),
      .wDay = static_cast<WORD>(fields.tm_mday),
      .wHour = static_cast<WORD>(fields.tm_hour),
      .wMinute = static_cast<WORD>(fields.tm_min),
      .wSecond = static_cast<WORD>(fields.tm_sec),
      .wMilliseconds = milliseconds,
  };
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
  // Has to match the unit of QueryPerformanceCounter, since callers divide one by the other.
  frequency->QuadPart = kUnitsPerSecond;
  return TRUE;
}

void GetSystemTimeAsFileTime(FILETIME* time) {
  const uint64_t now = UnitsOf(CLOCK_REALTIME) + kUnixEpoch;
  time->dwLowDateTime = static_cast<DWORD>(now);
  time->dwHighDateTime = static_cast<DWORD>(now >> 32);
}

ULONGLONG GetTickCount64() {
  // There are 10,000 units in a millisecond. This clock also runs while the machine is suspended,
  // unlike the monotonic one.
  return UnitsOf(CLOCK_BOOTTIME) / (kUnitsPerSecond / 1000);
}

void GetLocalTime(SYSTEMTIME* time) {
  timespec now;
  // One reading serves both the seconds and the milliseconds, so they cannot come from two
  // different moments.
  clock_gettime(CLOCK_REALTIME, &now);
  tm local;
  localtime_r(&now.tv_sec, &local);
  *time = SystemTimeOf(local, static_cast<WORD>(now.tv_nsec / 1'000'000));
}

BOOL FileTimeToSystemTime(const FILETIME* file_time, SYSTEMTIME* system_time) {
  const uint64_t units = uint64_t{file_time->dwHighDateTime} << 32 | file_time->dwLowDateTime;
  if (units > INT64_MAX) return compat::Report(ERROR_INVALID_PARAMETER);
  // Both parts are made signed before the subtraction, so times before 1970 become negative
  // seconds. The epoch is a whole number of seconds, so the fraction of a second can be taken from
  // the units directly: 12,345,678 units are 1 second and 1,234 % 1,000 = 234 ms.
  const time_t seconds = static_cast<time_t>(units / kUnitsPerSecond) -
                         static_cast<time_t>(kUnixEpoch / kUnitsPerSecond);
  tm universal;
  gmtime_r(&seconds, &universal);
  *system_time =
      SystemTimeOf(universal, static_cast<WORD>(units / (kUnitsPerSecond / 1000) % 1000));
  return TRUE;
}

BOOL SystemTimeToTzSpecificLocalTime(const TIME_ZONE_INFORMATION* zone,
                                     const SYSTEMTIME* universal_time, SYSTEMTIME* local_time) {
  constexpr int kFirstYear = 1601;
  tm fields = {.tm_sec = universal_time->wSecond,
               .tm_min = universal_time->wMinute,
               .tm_hour = universal_time->wHour,
               .tm_mday = universal_time->wDay,
               .tm_mon = universal_time->wMonth - 1,
               .tm_year = universal_time->wYear - 1900};
  // Reads the fields as UTC. The weekday given by the caller is not used; localtime_r works it out
  // anew.
  const time_t seconds = timegm(&fields);
  tzset();
  // Only the host's own time zone is supported, so a zone passed in is refused. The year is
  // checked after the conversion, because the shift to local time can move it across the boundary.
  if (zone || !localtime_r(&seconds, &fields) || fields.tm_year + 1900 < kFirstYear) {
    return compat::Report(ERROR_INVALID_PARAMETER);
  }
  *local_time = SystemTimeOf(fields, universal_time->wMilliseconds);
  return TRUE;
}

UINT timeBeginPeriod(UINT period_ms) {
  return period_ms >= kFinestPeriodMs ? TIMERR_NOERROR : TIMERR_NOCANDO;
}
UINT timeEndPeriod(UINT period_ms) {
  return timeBeginPeriod(period_ms);
}
