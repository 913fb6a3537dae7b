#include <gtest/gtest.h>
#include <orvane/platform/fence.h>
#include <orvane/platform/thread.h>

#include <atomic>

namespace orvane::thread {
namespace {

TEST(Fence, OneSignalReleasesEverybodyAndIsUsedUp) {
  Fence fence;
  std::atomic<int> begun = 0, released = 0;
  // Returns when the thread waits: that is where it can be suspended.
  const auto start_waiter = [&] {
    const int earlier = begun;
    auto thread = Thread::Create({}, [&] {
      ++begun;
      fence.Wait();
      ++released;
    });
    while (begun == earlier) MaybeYield();
    EXPECT_TRUE(thread->Suspend());
    EXPECT_TRUE(thread->Resume());
    return thread;
  };
  const auto first = start_waiter(), second = start_waiter();
  EXPECT_EQ(released, 0);
  fence.Signal();
  Wait(first.get(), false);
  Wait(second.get(), false);

  const auto third = start_waiter();
  EXPECT_EQ(released, 2) << "the signal went with the last waiter";
  fence.Signal();
  Wait(third.get(), false);

  const auto ended = start_waiter();
  EXPECT_TRUE(ended->Terminate(0));
  fence.Signal();  // at about the same time
  Wait(ended.get(), false);
  fence.Wait();  // a signal waits for the first who comes
}

}  // namespace
}  // namespace orvane::thread
