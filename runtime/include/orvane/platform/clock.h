// The host's clocks and the guest's, which follow from them. Any thread may read them.
#pragma once

#include <cstdint>

namespace orvane {

class Clock {
 public:
  // The high-resolution counter, and how often it counts in a second. The count is 0 when it cannot
  // be read.
  static uint64_t HostTickFrequency();
  static uint64_t HostTickCount();
  static uint64_t QueryHostTickFrequency() { return HostTickFrequency(); }
  static uint64_t QueryHostTickCount() { return HostTickCount(); }

  // Now, in units of 100 ns since the start of 1601, UTC.
  static uint64_t QueryHostSystemTime();
  // By the high-resolution counter; never decreases.
  static uint64_t QueryHostUptimeMillis();

  // The guest's time base. It never decreases and does not begin at 0. Until the frequency is set
  // it counts as the host does.
  static uint64_t GuestTickFrequency();
  static uint64_t GuestTickCount();
  static uint64_t ReadGuestTimeBase();  // the same, for translated code

  // In units of 100 ns since the start of 1601, UTC.
  static uint64_t GuestSystemTime();
  // At most 0xFFFFFFFF, which is reached after 49.7 days.
  static uint64_t GuestUptimeMillis();

  // For start-up only. The scalar makes the guest's time pass faster or slower than the host's.
  static void SetGuestTickFrequency(uint64_t ticks_per_second);
  static void SetGuestTimeScalar(double scalar);
  static double GuestTimeScalar();
  // The guest's system time when its tick count was 0.
  static void SetGuestSystemTimeBase(uint64_t time);
  // Sets the base so that the guest's system time is the host's now.
  static void SynchronizeGuestSystemTime();

  // Guest timeouts in host time. One without a limit stays without.
  static uint32_t ScaleGuestMillis(uint32_t milliseconds);
  // Whole seconds may remain in the microseconds.
  static void ScaleGuestTimeval(int32_t* seconds, int32_t* microseconds);
};

}  // namespace orvane
