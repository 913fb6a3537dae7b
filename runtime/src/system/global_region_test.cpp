/*
 * Tests the process-wide lock for recursion, for exclusion between threads and for its behavior
 * when a thread that uses it is suspended. All tests share the one lock, so each has to leave it
 * free.
 */
#include <gtest/gtest.h>
#include <orvane/system/global_region.h>
#include <windows.h>

#include <mutex>
#include <thread>
#include <vector>

namespace orvane::runtime {
namespace {

TEST(GlobalRegion, IsRecursiveAndExclusive) {
  GlobalCriticalMutex& region = GetGlobalCriticalMutex();
  // A plain int on purpose: if two threads were ever inside together, increments could be lost and
  // the sum would fall short of 40000.
  int guarded = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < 5000; ++round) {
        std::lock_guard outer(region);
        // The thread owns the lock already, so even an attempt that does not wait must succeed.
        std::unique_lock inner(region, std::try_to_lock);
        ASSERT_TRUE(inner);
        ++guarded;
      }
    });
  }
  threads.clear();
  EXPECT_EQ(guarded, 8 * 5000);
  EXPECT_FALSE(region.IsHeldByCaller());
}

TEST(GlobalRegion, IsRefusedToOthersUntilTheLastUnlock) {
  GlobalCriticalMutex& region = GetGlobalCriticalMutex();
  const auto is_free_for_others = [&] {
    bool is_free = false;
    // Tried from another thread, because the owner itself would get in by recursion.
    std::jthread([&] {
      is_free = region.try_lock();
      if (is_free) region.unlock();
    }).join();
    return is_free;
  };
  region.lock();
  region.lock();
  EXPECT_FALSE(is_free_for_others());
  region.unlock();
  // One of two locks is undone; the region must stay closed until the second unlock.
  EXPECT_FALSE(is_free_for_others());
  region.unlock();
  EXPECT_TRUE(is_free_for_others());
}

// Suspending a thread while holding what it needs must not hang.
TEST(GlobalRegion, SuspendingInsideItOnlyAsks) {
  GlobalCriticalMutex& region = GetGlobalCriticalMutex();
  const auto use_region = [](LPVOID) -> DWORD {
    for (;;) {
      { std::lock_guard guard(GetGlobalCriticalMutex()); }
      Sleep(0);
      Sleep(1);
    }
  };
  const HANDLE thread = CreateThread(nullptr, 0, use_region, nullptr, 0, nullptr);
  for (int i = 0; i < 20; ++i) {
    {
      std::lock_guard guard(region);
      // The result is the suspend count before the call. The other thread may be waiting for the
      // region at this moment, so the call must return without waiting for it to get there.
      EXPECT_EQ(SuspendThread(thread), 0u);
    }
    EXPECT_EQ(ResumeThread(thread), 1u);
  }
  // The thread loops forever and can end no other way.
  EXPECT_TRUE(TerminateThread(thread, 0));
  EXPECT_EQ(WaitForSingleObject(thread, 10'000), WAIT_OBJECT_0);
  CloseHandle(thread);
}

}  // namespace
}  // namespace orvane::runtime
