#include <gtest/gtest.h>
#include <orvane/platform/high_resolution_timer.h>

#include <atomic>
#include <thread>

namespace orvane::thread {
namespace {

using std::chrono::milliseconds;

TEST(HighResolutionTimer, CallsUntilItIsDestroyed) {
  std::atomic<int> calls{0};
  const auto start = std::chrono::steady_clock::now();
  auto timer = HighResolutionTimer::CreatePeriodic(milliseconds(2), [&] { ++calls; });
  for (int i = 0; i < 20'000 && calls < 5; ++i) std::this_thread::sleep_for(milliseconds(1));
  EXPECT_GE(calls, 5);
  EXPECT_GE(std::chrono::steady_clock::now() - start, milliseconds(8));
  timer.reset();
  const int last = calls;
  std::this_thread::sleep_for(milliseconds(6));
  EXPECT_EQ(calls, last);
}

}  // namespace
}  // namespace orvane::thread
