/*
 * Tests the guest clock against the real host clock, so most expectations are ranges rather than
 * exact values. The clock is shared by the whole process, and the fixture therefore puts
 * frequency, scalar and cvar back around each test. A Moment encloses a guest reading between two
 * host readings, and two Moments give the least and the most host time that can lie between their
 * guest readings. Timeouts depend on no clock reading and are compared exactly.
 */
#include <gtest/gtest.h>
#include <orvane/core/cvar_declare.h>
#include <orvane/platform/clock.h>

#include <chrono>
#include <thread>
#include <vector>

#include "testing/long_tests.h"

ORVANE_CVAR_DECLARE(bool, clock_no_scaling);

namespace orvane {
namespace {

class GuestClockTest : public ::testing::Test {
 protected:
  // The frequency comes first because setting it also takes over the counting mode; the base is
  // synchronized last, from the elapsed time in that mode.
  GuestClockTest() {
    Clock::SetGuestTickFrequency(50'000'000);
    Clock::SetGuestTimeScalar(1.0);
    Clock::SynchronizeGuestSystemTime();
  }
  ~GuestClockTest() override {
    // Must be reset before the two calls below: the first copies it into the clock, and the second
    // does nothing while it is true.
    cvars::clock_no_scaling() = false;
    Clock::SetGuestTickFrequency(50'000'000);
    Clock::SetGuestTimeScalar(1.0);
  }

  // A moment on the host's clock and on the guest's, which lies between two readings of the host's.
  struct Moment {
    // Members are initialized in the order of their declaration, so reordering these three would
    // break the bracket.
    uint64_t host_before = Clock::HostTickCount();
    uint64_t guest = Clock::GuestTickCount();
    uint64_t host_after = Clock::HostTickCount();
  };
};

TEST_F(GuestClockTest, CountsInStepWithTheHost) {
  const double guest_per_host = 50e6 / static_cast<double>(Clock::HostTickFrequency());
  const struct {
    int line;
    double scalar;
    double rate;  // one decimal of the scalar, or of its inverse, counts
  } kCases[] = {{__LINE__, 1.0, 1.0},
                {__LINE__, 2.0, 2.0},
                {__LINE__, 1.25, 1.2},
                {__LINE__, 0.5, 0.5},
                {__LINE__, 0.3, 10.0 / 33}};
  for (const auto& c : kCases) {
    Clock::SetGuestTimeScalar(c.scalar);
    EXPECT_EQ(Clock::GuestTimeScalar(), c.scalar);
    const Moment start;
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    const Moment end;
    const auto ticks = static_cast<double>(end.guest - start.guest);
    const double ticks_per_host = guest_per_host * c.rate;
    // The inner host readings give the shortest possible interval and the outer ones the longest.
    // One tick of slack on either side allows for rounding down.
    EXPECT_GE(ticks + 1, (end.host_before - start.host_after) * ticks_per_host) << c.line;
    EXPECT_LE(ticks - 1, (end.host_after - start.host_before) * ticks_per_host) << c.line;
  }
}

TEST_F(GuestClockTest, StartsWithTheHostsSystemTime) {
  // As if the program had been running for long.
  Clock::SetGuestTimeScalar(100'000);
  // At this scalar a millisecond of sleep is worth 100 seconds of guest time, far more than the
  // tolerance below.
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
  // Adds the slept time to the count while the high scalar still applies; otherwise the next
  // reading would count it at 1.0.
  Clock::GuestTickCount();
  Clock::SetGuestTimeScalar(1.0);
  Clock::SynchronizeGuestSystemTime();
  constexpr uint64_t kSecond = 10'000'000;
  const uint64_t before = Clock::QueryHostSystemTime();
  const uint64_t guest = Clock::GuestSystemTime();
  // Synchronizing must have taken those 100 seconds out of the base. The guest may lag by less
  // than a second or lead by less than ten.
  EXPECT_GT(guest + kSecond, before);
  EXPECT_LT(guest, Clock::QueryHostSystemTime() + 10 * kSecond);
}

TEST_F(GuestClockTest, CountsItsUptimeFromTheBase) {
  // With a base of 0 the system time is the elapsed time alone, so dividing it by 10'000 gives
  // milliseconds to compare with the uptime.
  Clock::SetGuestSystemTimeBase(0);
  const uint64_t before = Clock::GuestSystemTime() / 10'000;
  const uint64_t uptime = Clock::GuestUptimeMillis();
  EXPECT_GE(uptime, before);
  EXPECT_LE(uptime, Clock::GuestSystemTime() / 10'000);
}

// Or else its milliseconds would stand still on a host that has been up for 50 days.
TEST_F(GuestClockTest, UptimeBeginsWithTheGameThatFollowsTheHost) {
  cvars::clock_no_scaling() = true;
  // Set again only to make the clock take over the cvar changed above.
  Clock::SetGuestTickFrequency(50'000'000);
  const uint64_t start = Clock::QueryHostSystemTime();
  Clock::SynchronizeGuestSystemTime();
  const uint64_t uptime = Clock::GuestUptimeMillis();
  // The base was taken after start, so the uptime cannot exceed the host time passed since then.
  EXPECT_LE(uptime, (Clock::QueryHostSystemTime() - start) / 10'000);
}

TEST_F(GuestClockTest, NeverRunsBackwards) {
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    // Each thread compares only its own successive readings. Four at once make it likely that some
    // find the lock taken and return another thread's count. The threads are joined when the
    // vector is destroyed.
    threads.emplace_back([] {
      uint64_t latest = 0;
      for (int n = 0; n < 20'000; ++n) {
        const uint64_t now = Clock::ReadGuestTimeBase();
        ASSERT_GE(now, latest);
        latest = now;
      }
    });
  }
}

TEST_F(GuestClockTest, TakesAnotherWayToCountOnlyAtStartUp) {
  // A whole number when the host's frequency divides 50 MHz, such as 5 at 10 MHz.
  const uint64_t guest_per_host = 50'000'000 / Clock::HostTickFrequency();
  for (const bool at_start : {false, true}) {
    cvars::clock_no_scaling() = at_start;
    Clock::SetGuestTickFrequency(50'000'000);
    const Moment start;
    if (at_start) {
      // A clock that follows the host shows the host's count times the ratio, not merely the same
      // progress.
      EXPECT_GE(start.guest, start.host_before * guest_per_host);
      EXPECT_LE(start.guest, start.host_after * guest_per_host);
    }
    // Changes the cvar without setting the frequency, so the clock must go on counting as before.
    // A switch between the two ways would make the difference below jump by about the host's whole
    // tick count.
    cvars::clock_no_scaling() = !at_start;
    const Moment end;
    EXPECT_LE(end.guest - start.guest, (end.host_after - start.host_before) * guest_per_host);
  }
}

TEST_F(GuestClockTest, ScalesTimeouts) {
  const struct {
    int line;
    double scalar;
    uint32_t milliseconds;
    uint32_t scaled;
  } kCases[] = {
      {__LINE__, 2.0, 0, 0},
      {__LINE__, 2.0, 0xFFFFFFFF, 0xFFFFFFFF},
      {__LINE__, 2.0, 0xF0000000, 0xFFFFFFFF},
      {__LINE__, 2.0, 15, 30},
      {__LINE__, 0.5, 15, 7},
      {__LINE__, 1.0, 0xFFFFFFFE, 0xFFFFFFFE},
  };
  // 0 and 0xFFFFFFFF pass unscaled, 0xF0000000 is capped when doubled, and 15 at 0.5 is cut from
  // 7.5 to 7.
  for (const auto& c : kCases) {
    Clock::SetGuestTimeScalar(c.scalar);
    EXPECT_EQ(Clock::ScaleGuestMillis(c.milliseconds), c.scaled) << "line " << c.line;
  }
  Clock::SetGuestTimeScalar(2.0);
  // Timeouts read the cvar at each call, so no new frequency is needed for it to take effect.
  cvars::clock_no_scaling() = true;
  EXPECT_EQ(Clock::ScaleGuestMillis(15), 15u);
}

TEST_F(GuestClockTest, ScalesSecondsAndMicroseconds) {
  const struct {
    int line;
    double scalar;
    int32_t seconds, microseconds;
    int32_t scaled_seconds, scaled_microseconds;
  } kCases[] = {
      {__LINE__, 2.0, 1, 999'999, 2, 1'999'998},
      {__LINE__, 4.0, 1, 2'000'000'000, 8'004, 0},
      {__LINE__, 1.0, -1, -5, -1, -5},
  };
  // In the second case 8'000'000'000 microseconds add 8'000 to the 4 scaled seconds and leave 0.
  // The negative pair must come back as it was.
  for (const auto& c : kCases) {
    Clock::SetGuestTimeScalar(c.scalar);
    int32_t seconds = c.seconds, microseconds = c.microseconds;
    Clock::ScaleGuestTimeval(&seconds, &microseconds);
    EXPECT_EQ(seconds, c.scaled_seconds) << "line " << c.line;
    EXPECT_EQ(microseconds, c.scaled_microseconds) << "line " << c.line;
  }
}

TEST_F(GuestClockTest, ManyReadersDoNotMakeItFast) {
  const Moment start;
  std::vector<std::jthread> readers;
  for (int i = 0; i < 6; ++i) {
    // If readers that overlap each added the same host interval, the count would pass the upper
    // bound at the end.
    readers.emplace_back([reads = testing::Rounds(1'000'000, 100'000'000) / 6] {
      for (int read = 0; read < reads; ++read) Clock::GuestTickCount();
    });
  }
  // Destroying the threads joins them, so all reads are done before the closing Moment is taken.
  readers.clear();
  const Moment end;
  const uint64_t guest_per_host = 50'000'000 / Clock::HostTickFrequency();
  EXPECT_GE(end.guest - start.guest, (end.host_before - start.host_after) * guest_per_host);
  EXPECT_LE(end.guest - start.guest, (end.host_after - start.host_before) * guest_per_host);
}

}  // namespace
}  // namespace orvane
