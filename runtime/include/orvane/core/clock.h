// The guest's clocks: a time base of GuestTickFrequency ticks per second, and system time and
// uptime derived from it. Process-wide; any thread may read.
#pragma once

#include <cstdint>

namespace orvane {

class Clock {
 public:
  static uint64_t HostTickFrequency();
  static uint64_t HostTickCount();

  static uint64_t GuestTickFrequency();
  static void SetGuestTickFrequency(uint64_t ticks_per_second);
  static double GuestTimeScalar();
  static void SetGuestTimeScalar(double scalar);
  static void SetGuestSystemTimeBase(uint64_t time);

  // Both are the same count, which never decreases; translated code calls the second.
  static uint64_t GuestTickCount();
  static uint64_t ReadGuestTimeBase();
  // In units of 100 ns since 1601.
  static uint64_t GuestSystemTime();
  static uint64_t GuestUptimeMillis();

  static uint32_t ScaleGuestMillis(uint32_t milliseconds);
  static void ScaleGuestTimeval(int32_t* seconds, int32_t* microseconds);
};

}  // namespace orvane
