// The host's clocks. Any thread may read them.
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
};

}  // namespace orvane
