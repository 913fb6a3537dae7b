/*
 * Checks that the global region excludes other threads, can be entered again by its owner, and is
 * not left locked by a thread that is suspended or terminated. The last two tests rely on stops
 * being put off: one aimed at a thread inside the region takes effect after it has left. Counters
 * in the sample show whether a section was cut short.
 */
#include <compat/thread_control.h>
#include <gtest/gtest.h>
#include <orvane/ppc/global_region.h>
#include <windows.h>

#include <mutex>
#include <thread>
#include <vector>

#include "ppc/testing/interrupt_section_sample.h"

namespace orvane::runtime {
namespace {

TEST(GlobalRegion, IsRecursiveAndExclusive) {
  GlobalCriticalMutex& region = GetGlobalCriticalMutex();
  // A plain int, so increments could get lost without exclusion.
  int guarded = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < 5000; ++round) {
        std::lock_guard outer(region);
        std::unique_lock inner(region, std::try_to_lock);
        ASSERT_TRUE(inner);
        ++guarded;
      }
    });
  }
  // Joins the threads, so that guarded is complete when it is read.
  threads.clear();
  EXPECT_EQ(guarded, 8 * 5000);
  EXPECT_FALSE(region.IsHeldByCaller());
}

TEST(GlobalRegion, IsRefusedToOthersUntilTheLastUnlock) {
  GlobalCriticalMutex& region = GetGlobalCriticalMutex();
  const auto is_free_for_others = [&] {
    bool is_free = false;
    // Needs a thread of its own, as the owner's try_lock would succeed.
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
      // The thread may be waiting for the region at this moment, so the call must return without
      // waiting for it to stop. It gives the earlier suspend count, 0 here and 1 on resuming.
      EXPECT_EQ(SuspendThread(thread), 0u);
    }
    EXPECT_EQ(ResumeThread(thread), 1u);
  }
  EXPECT_TRUE(TerminateThread(thread, 0));
  EXPECT_EQ(WaitForSingleObject(thread, 10'000), WAIT_OBJECT_0);
  CloseHandle(thread);
}

// A guest thread that is paused or ended leaves no section half done.
TEST(GlobalRegion, NobodyStopsWhileHoldingIt) {
  using interrupt_section_sample::State;
  compat::RegisterStoppableCode(interrupt_section_sample::__start_interrupt_section_sample,
                                interrupt_section_sample::__stop_interrupt_section_sample);
  const auto run = [](LPVOID state) -> DWORD {
    interrupt_section_sample::Run(*static_cast<State*>(state));
    return 0;
  };
  for (int round = 0; round < 40; ++round) {
    State states[3];
    HANDLE threads[3];
    for (int i = 0; i < 3; ++i) threads[i] = CreateThread(nullptr, 0, run, &states[i], 0, nullptr);
    // The thread may be writing the counter meanwhile.
    const auto sections = [&] { return __atomic_load_n(&states[0].sections, __ATOMIC_RELAXED); };
    while (sections() == 0) SwitchToThread();
    ASSERT_EQ(SuspendThread(threads[0]), 0u);
    {
      // One that sleeps at the region's door stops only when it is through.
      std::lock_guard guard(GetGlobalCriticalMutex());
      EXPECT_EQ(states[0].sections, states[0].finished_sections);
    }
    for (HANDLE thread : threads) ASSERT_TRUE(TerminateThread(thread, 0));
    // The threads write into states, so they must be gone before the round ends.
    ASSERT_EQ(WaitForMultipleObjectsEx(3, threads, TRUE, 20'000, FALSE), WAIT_OBJECT_0);
    for (HANDLE thread : threads) CloseHandle(thread);
    for (const State& state : states) EXPECT_EQ(state.sections, state.finished_sections);
    EXPECT_EQ(interrupt_disable_depth, 0);
    // try_to_lock makes a region that a dead thread still holds a failure instead of a hang.
    std::unique_lock free(GetGlobalCriticalMutex(), std::try_to_lock);
    ASSERT_TRUE(free);
  }
}

}  // namespace
}  // namespace orvane::runtime
