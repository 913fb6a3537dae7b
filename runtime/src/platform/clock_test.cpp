#include <gtest/gtest.h>
#include <orvane/platform/clock.h>

#include <chrono>
#include <thread>

namespace orvane {
namespace {

TEST(Clock, KeepsTheHostsTime) {
  using namespace std::chrono;
  constexpr uint64_t kUnixEpoch = 116'444'736'000'000'000;
  const auto unix_seconds = duration_cast<seconds>(system_clock::now().time_since_epoch()).count();
  const uint64_t system_seconds = (Clock::QueryHostSystemTime() - kUnixEpoch) / 10'000'000;
  EXPECT_LE(system_seconds - static_cast<uint64_t>(unix_seconds), 1u);

  const auto start = steady_clock::now();
  const uint64_t ticks = Clock::HostTickCount();
  const uint64_t uptime = Clock::QueryHostUptimeMillis();
  std::this_thread::sleep_for(20ms);
  const uint64_t uptime_passed = Clock::QueryHostUptimeMillis() - uptime;
  const uint64_t ticks_passed = Clock::QueryHostTickCount() - ticks;
  const auto passed =
      static_cast<uint64_t>(duration_cast<milliseconds>(steady_clock::now() - start).count());
  EXPECT_GE(uptime_passed, 20u);
  EXPECT_LE(uptime_passed, passed + 2);
  EXPECT_GE(ticks_passed, Clock::QueryHostTickFrequency() / 50);
}

}  // namespace
}  // namespace orvane
