/*
 * Checks that FairLock serves threads in order of arrival, a returning holder last.
 */
#include "fair_lock.h"

#include <gmock/gmock.h>

#include <mutex>
#include <thread>
#include <vector>

namespace compat::d3d12 {
namespace {

TEST(FairLock, WhoComesStraightBackStandsAtTheEnd) {
  FairLock lock;
  std::vector<uint32_t> order;
  const auto enter = [&](uint32_t who) {
    const std::lock_guard guard(lock);
    order.push_back(who);
  };
  std::vector<std::jthread> waiters;
  lock.lock();
  // Each thread must stand in line before the next starts: for who = 2, line_length() has to reach
  // 3, holder included.
  for (uint32_t who = 1; who <= 4; ++who) {
    waiters.emplace_back(enter, who);
    while (lock.line_length() <= who) std::this_thread::yield();
  }
  lock.unlock();
  enter(0);
  EXPECT_THAT(order, testing::ElementsAre(1, 2, 3, 4, 0));
}

}  // namespace
}  // namespace compat::d3d12
