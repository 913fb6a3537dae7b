/*
 * Tests the conversion from steady to system time, and timers set in their various forms, with and
 * without callbacks. Plain waits show that a timer became due. They are not alertable, so a
 * callback stays queued until AlertableSleep() lets it run on the same thread, which is why the
 * counters here need no lock.
 */
#include <gtest/gtest.h>
#include <orvane/platform/clock.h>
#include <orvane/platform/thread.h>
#include <orvane/platform/timer.h>

#include <chrono>
#include <limits>

namespace orvane::thread {
namespace {

using std::chrono::nanoseconds;

constexpr int64_t kMillisecond = 10'000;  // in system time

TEST(Timer, SteadyTimesRoundDownToSystemTime) {
  struct Case {
    int line;
    int64_t nanoseconds_from_now;
    int64_t system_time;
  };
  constexpr int64_t kNow = 1'000'000;
  // 150 ns is 1.5 units and rounds down to 1, while -150 ns rounds down to -2, not to -1 as
  // cutting off the fraction would.
  const Case cases[] = {
      {__LINE__, 150, kNow + 1}, {__LINE__, -150, kNow - 2}, {__LINE__, -100, kNow - 1},
      {__LINE__, 99, kNow},      {__LINE__, -1, kNow - 1},   {__LINE__, 0, kNow},
  };
  // Not a whole number of 100 ns units, so only the distance may be rounded. For 99 ns, rounding
  // both times first would give 1'234'568 - 1'234'567 = 1 instead of 0.
  const Timer::SteadyTime steady_now{nanoseconds(123'456'789)};
  for (const Case& c : cases) {
    EXPECT_EQ(ToSystemTime(steady_now + nanoseconds(c.nanoseconds_from_now), steady_now, kNow),
              c.system_time)
        << "line " << c.line;
  }
}

TEST(Timer, EveryFormOfDueTimeFires) {
  // A successful wait resets this kind of timer, so one firing cannot satisfy the next check.
  const auto timer = Timer::CreateSynchronizationTimer();
  const auto now = static_cast<int64_t>(Clock::QueryHostSystemTime());
  const auto steady_now = std::chrono::steady_clock::now();
  constexpr int64_t kLongAgo = std::numeric_limits<int64_t>::min();
  const auto fires = [&](bool is_armed) {
    return is_armed && Wait(timer.get(), false, 10'000) == WaitResult::kSuccess;
  };
  EXPECT_TRUE(fires(timer->SetOnceAfter(kMillisecond, {})));
  EXPECT_TRUE(fires(timer->SetOnceAt(steady_now, {})));
  EXPECT_TRUE(fires(timer->SetOnceAt(now + kMillisecond, {})));
  // Neither may be taken for a time that counts from now.
  EXPECT_TRUE(fires(timer->SetOnceAfter(kLongAgo, {})));
  EXPECT_TRUE(fires(timer->SetOnceAt(Timer::SteadyTime::min(), {})));
  // This is 1'000 seconds before the clock's start. Read as a relative time it would be 1'000
  // seconds ahead, far beyond the ten-second wait.
  EXPECT_TRUE(fires(timer->SetOnceAt(-1'000'000 * kMillisecond, {})));
  EXPECT_TRUE(fires(timer->SetRepeatingAfter(0, 1, {})));
  // Waits again without setting the timer, which only a repeating one can satisfy.
  EXPECT_TRUE(fires(true));
  EXPECT_TRUE(timer->Cancel());
  // The sum must stop at the largest time. Wrapped around, it would be negative and the timer due
  // at once.
  timer->SetOnceAfter(std::numeric_limits<int64_t>::max(), {});
  EXPECT_EQ(Wait(timer.get(), false, 2), WaitResult::kTimeout);
}

TEST(Timer, CallbackRunsWhenTheArmingThreadWaitsAlertably) {
  const auto timer = Timer::CreateManualResetTimer();
  int runs = 0;
  ASSERT_TRUE(timer->SetOnceAfter(0, [&] { ++runs; }));
  // The timer is signalled, but this wait is not alertable, so the callback remains queued.
  EXPECT_EQ(Wait(timer.get(), false), WaitResult::kSuccess);
  EXPECT_EQ(runs, 0);
  EXPECT_TRUE(AlertableSleep(10'000'000));
  EXPECT_EQ(runs, 1);

  ASSERT_TRUE(timer->SetOnceAfter(0, [&] { ++runs; }));
  EXPECT_EQ(Wait(timer.get(), false), WaitResult::kSuccess);
  ASSERT_TRUE(timer->SetOnceAfter(0, {}));  // drops the callback
  EXPECT_EQ(Wait(timer.get(), false), WaitResult::kSuccess);
  EXPECT_FALSE(AlertableSleep(0));
  EXPECT_EQ(runs, 1);
}

TEST(Timer, CallbackMayArmOrDestroyItsTimer) {
  auto timer = Timer::CreateSynchronizationTimer();
  int runs = 0;
  ASSERT_TRUE(timer->SetOnceAfter(0, [&] {
    ++runs;
    timer->SetOnceAfter(0, [&] {
      ++runs;
      // Destroys the timer while its callback runs, which works because RunCallback() holds its
      // own copy of the callback and a share in the record.
      timer = nullptr;
    });
  }));
  while (timer) ASSERT_TRUE(AlertableSleep(10'000'000));
  EXPECT_EQ(runs, 2);

  timer = Timer::CreateSynchronizationTimer();
  ASSERT_TRUE(timer->SetOnceAfter(0, [&] { ++runs; }));
  EXPECT_EQ(Wait(timer.get(), false), WaitResult::kSuccess);
  timer = nullptr;  // takes the queued call back
  EXPECT_FALSE(AlertableSleep(0));
  EXPECT_EQ(runs, 2);
}

}  // namespace
}  // namespace orvane::thread
