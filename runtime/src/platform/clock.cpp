#include <orvane/platform/clock.h>
#include <windows.h>

namespace orvane {

uint64_t Clock::HostTickFrequency() {
  static const uint64_t frequency = [] {
    LARGE_INTEGER value;
    QueryPerformanceFrequency(&value);
    return static_cast<uint64_t>(value.QuadPart);
  }();
  return frequency;
}

uint64_t Clock::HostTickCount() {
  LARGE_INTEGER count;
  return QueryPerformanceCounter(&count) ? static_cast<uint64_t>(count.QuadPart) : 0;
}

uint64_t Clock::QueryHostSystemTime() {
  FILETIME time;
  GetSystemTimeAsFileTime(&time);
  return uint64_t{time.dwHighDateTime} << 32 | time.dwLowDateTime;
}

uint64_t Clock::QueryHostUptimeMillis() {
  return HostTickCount() * 1000 / HostTickFrequency();
}

}  // namespace orvane
