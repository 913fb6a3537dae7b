#include <gtest/gtest.h>
#include <orvane/platform/fence.h>

#include <atomic>
#include <chrono>
#include <thread>

namespace orvane::thread {
namespace {

TEST(Fence, OneSignalReleasesEverybodyAndIsUsedUp) {
  using namespace std::chrono_literals;
  Fence fence;
  std::atomic<int> released = 0;
  std::thread first([&] { fence.Wait(), ++released; });
  std::thread second([&] { fence.Wait(), ++released; });
  std::this_thread::sleep_for(10ms);
  EXPECT_EQ(released, 0);
  fence.Signal();
  first.join();
  second.join();

  std::thread third([&] { fence.Wait(), ++released; });
  std::this_thread::sleep_for(10ms);
  EXPECT_EQ(released, 2) << "the signal went with the last waiter";
  fence.Signal();
  third.join();

  fence.Signal();
  fence.Wait();  // a signal waits for the first who comes
}

}  // namespace
}  // namespace orvane::thread
