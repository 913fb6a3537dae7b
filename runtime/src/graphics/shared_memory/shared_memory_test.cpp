/*
 * Checks the page bookkeeping of SharedMemory against a subclass that records uploads and
 * allocations instead of doing them. Most expectations have the same form: change some state by a
 * guest write, a GPU write or a snapshot, then request a range and compare the runs of pages that
 * had to be uploaded. Since recorded runs are taken and emptied by each request helper, an
 * expectation covers its own request alone. Guest writes go through real memory in the fixture's
 * block, so they also exercise the physical watches.
 */
#include <gmock/gmock.h>

#include <future>
#include <list>
#include <random>

#include "testing/physical_block_test.h"
#include "testing/recording_shared_memory.h"

namespace orvane::graphics {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using Range = SharedMemory::Range;
using Runs = std::vector<BitRun>;

// The first address past the buffer.
constexpr uint32_t kEnd = SharedMemory::kBufferSize;

struct Fired {
  int by_cpu = 0;
  int by_gpu = 0;
};

class SharedMemoryTest : public PhysicalBlockTest {
 protected:
  // Page 0x4000, a multiple of 64, so the block starts at the first bit of a bitmap word and the
  // runs below can be counted from there.
  static constexpr uint32_t kFirst = kBlock / kPage;

  // What it takes to make the range valid.
  Runs Request(uint32_t start, uint32_t length) {
    EXPECT_TRUE(shared_.RequestRange(start, length));
    return shared_.TakeUploadedPages();
  }
  // The counter is handed over as a bare pointer, so it has to outlive the watch, which ends by
  // firing, by being removed or by shutdown.
  SharedMemory::WatchHandle Watch(uint32_t start, uint32_t length, Fired& fired) {
    const auto count = [](const SharedMemory::Lock& lock, void*, void* data, uint64_t,
                          bool by_gpu) {
      EXPECT_TRUE(lock.mutex()->IsHeldByCaller());
      ++(by_gpu ? static_cast<Fired*>(data)->by_gpu : static_cast<Fired*>(data)->by_cpu);
    };
    return shared_.WatchMemoryRange(start, length, count, nullptr, &fired, 0);
  }

  RecordingSharedMemory shared_{*memory_};
};

TEST_F(SharedMemoryTest, UploadsEachInvalidPageOnce) {
  const struct {
    int line;
    std::vector<Range> ranges;
    std::optional<Runs> pages;  // Nothing: refused.
  } cases[] = {
      {__LINE__, {}, Runs{}},
      {__LINE__, {{kEnd, 0}, {~0u, 0}, {5, 0}}, Runs{}},
      {__LINE__, {{0, 1}, {kEnd, 1}}, std::nullopt},
      {__LINE__, {{kEnd - kPage, 2 * kPage}}, std::nullopt},
      {__LINE__, {{kPage, ~0u}}, std::nullopt},
      {__LINE__, {{kEnd - 1, 1}}, Runs{{kEnd / kPage - 1, 1}}},
      {__LINE__, {{kPage, kPage}, {0, kPage}}, Runs{{0, 2}}},
      {__LINE__, {{0, 3 * kPage}, {kPage, 100}}, Runs{{0, 3}}},
      {__LINE__, {{0, kPage}, {kPage + 1, 10}}, Runs{{0, 2}}},
      {__LINE__, {{0, 10}, {20, 10}, {40, kPage}}, Runs{{0, 2}}},
      {__LINE__, {{200 * kPage, 1}, {63 * kPage + 1, kPage}}, Runs{{63, 2}, {200, 1}}},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.line);
    shared_.InvalidateAllPages();
    // The same request twice: the second must find the pages valid and upload nothing, while a
    // refused one is refused again.
    for (const Runs& expected : {test.pages.value_or(Runs{}), Runs{}}) {
      EXPECT_EQ(shared_.RequestRanges(test.ranges), test.pages.has_value());
      EXPECT_EQ(shared_.TakeUploadedPages(), expected);
    }
  }
  // The last case left pages 63, 64 and 200 valid, so what remains is 0 to 62, 65 to 199 and 201
  // to 299.
  EXPECT_EQ(Request(0, 300 * kPage), (Runs{{0, 63}, {65, 135}, {201, 99}}));
}

TEST_F(SharedMemoryTest, ValidPagesAreRequestedWithoutTheLock) {
  // With sparse memory, the check for backing has to do without the lock as well.
  shared_.InitializeSparseHostGpuMemory(22);
  Request(kBlock, kBlockSize);
  // Declared before the lock, hence destroyed after it. If the request does block, the mutex is
  // released before the future's destructor waits for the thread.
  std::future<bool> request;
  const std::lock_guard region(runtime::GetGlobalCriticalMutex());
  request =
      std::async(std::launch::async, [&] { return shared_.RequestRange(kBlock, kBlockSize); });
  EXPECT_EQ(request.wait_for(std::chrono::seconds(60)), std::future_status::ready);
}

TEST_F(SharedMemoryTest, AWriteTakesItsNeighboursAlongUpToGpuWrittenPages) {
  for (size_t window = 0; window < kWindows.size(); ++window) {
    shared_.InvalidateAllPages();
    Request(kBlock, 256 * kPage);
    // No page is GPU-written yet, so the whole word goes, pages 64 to 127.
    Write(kBlock + 70 * kPage, 1, window);
    EXPECT_EQ(Request(kBlock, 256 * kPage), (Runs{{kFirst + 64, 64}}));

    shared_.RangeWrittenByGpu(kBlock + 74 * kPage, 1);
    shared_.RangeWrittenByGpu(kBlock + 104 * kPage, 1);
    Write(kBlock + 84 * kPage, 1, window);
    // Stopped on both sides, by pages 74 and 104: 75 to 103 are 29 pages.
    EXPECT_EQ(Request(kBlock, 256 * kPage), (Runs{{kFirst + 75, 29}}));
    // The written page is GPU-written itself and is given up nevertheless. Nothing stops the run
    // above it now, so it reaches from 75 to 127.
    Write(kBlock + 104 * kPage, 1, window);
    EXPECT_EQ(Request(kBlock, 256 * kPage), (Runs{{kFirst + 75, 53}}));
  }
  // An exact range is not widened to the word, just to whole pages: 0x1000 bytes from offset 5
  // touch two.
  EXPECT_EQ(shared_.MemoryInvalidationCallback(kBlock + 5, kPage, true),
            std::pair(kBlock, 2 * kPage));
  EXPECT_EQ(shared_.MemoryInvalidationCallback(kBlock + 9 * kPage, 0, false), std::pair(0u, ~0u));
  EXPECT_EQ(shared_.MemoryInvalidationCallback(kEnd, 1, false), std::pair(0u, ~0u));
  EXPECT_EQ(shared_.MemoryInvalidationCallback(kEnd - 1, ~0u, true),
            std::pair(kEnd - kPage, kPage));
  EXPECT_EQ(Request(kBlock, 256 * kPage), (Runs{{kFirst, 2}}));
}

TEST_F(SharedMemoryTest, SparseUnitsAreAllocatedOnceAndRetriedAfterAFailure) {
  constexpr uint32_t kUnit = 1 << 22;
  shared_.InitializeSparseHostGpuMemory(22);
  Request(kUnit, 0x10);
  // In the same 4 MiB unit as the request before, so no second allocation follows.
  Request(kUnit + 0x10000, 0x10);
  EXPECT_EQ(shared_.TakeAllocatedUnits(), (Runs{{1, 1}}));
  shared_.is_out_of_memory = true;
  // From the last byte of unit 0 to the first of unit 3. Unit 1 has its memory already, which
  // leaves 0 and then 2 to 3 to allocate.
  EXPECT_FALSE(shared_.RequestRange(kUnit - 1, 2 * kUnit + 2));
  shared_.is_out_of_memory = false;
  Request(kUnit - 1, 2 * kUnit + 2);
  EXPECT_EQ(shared_.TakeAllocatedUnits(), (Runs{{0, 1}, {2, 2}}));
  // Valid, but without memory so far.
  shared_.RangeWrittenByGpu(kEnd - 1, 1);
  // The GPU's write made the page valid, so there is nothing to upload, but the request must still
  // see to the memory behind it.
  EXPECT_THAT(Request(kEnd - 1, 1), IsEmpty());
  EXPECT_EQ(shared_.TakeAllocatedUnits(), (Runs{{127, 1}}));
}

TEST_F(SharedMemoryTest, SnapshotsKeepGpuWrittenPagesAndNeverReviveOverwrittenOnes) {
  Request(kBlock, 4 * kPage);
  shared_.UpdateValidPageSnapshot();
  EXPECT_THAT(Request(kBlock, 4 * kPage), IsEmpty()) << "Nothing has changed";
  // Makes the group dirty, so the next snapshot switches bitmaps and keeps this page alone of the
  // four.
  shared_.RangeWrittenByGpu(kBlock + kPage, kPage);
  shared_.UpdateValidPageSnapshot();
  EXPECT_EQ(Request(kBlock, 4 * kPage), (Runs{{kFirst, 1}, {kFirst + 2, 2}}));
  // The other buffer still has these pages as valid.
  Write(kBlock + 3 * kPage);
  shared_.UpdateValidPageSnapshot();
  EXPECT_EQ(Request(kBlock + kPage, 3 * kPage), (Runs{{kFirst + 2, 2}}));
}

TEST_F(SharedMemoryTest, WhatTheGpuWroteElsewhereComesOnceItIsRequested) {
  std::vector<Range> brought;
  bool is_possible = true;
  std::function<void()> meanwhile = [] {};
  // Notes what is fetched, and runs meanwhile at the point where the mutex is released.
  shared_.SetBringHere([&](Range pages) {
    if (is_possible) brought.push_back(pages);
    meanwhile();
    return is_possible;
  });
  const Range pages = {kBlock + kPage, 2 * kPage};
  Request(kBlock, 4 * kPage);
  shared_.RangeWrittenElsewhere(pages.start, pages.length);
  Write(kBlock + 3 * kPage);
  // The first switches bitmaps and drops page 0, which was merely uploaded. The second finds
  // nothing dirty.
  for (int i = 0; i < 2; ++i) shared_.UpdateValidPageSnapshot();
  is_possible = false;
  // A failed fetch ends the request before its uploads, which is why pages 0 and 3 are still due
  // below.
  EXPECT_FALSE(shared_.RequestRange(kBlock, 4 * kPage));
  is_possible = true;
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(Request(kBlock, 4 * kPage), (i == 0 ? Runs{{kFirst, 1}, {kFirst + 3, 1}} : Runs{}));
    EXPECT_THAT(brought, ElementsAre(pages));
  }

  // Once more, while the other buffer still has these pages as valid. The next snapshot takes it,
  // since there is something new elsewhere.
  for (int i = 0; i < 2; ++i) shared_.UpdateValidPageSnapshot();
  shared_.RangeWrittenElsewhere(pages.start, pages.length);
  // In group 8, while the block is in group 4. This write alone would make the snapshot switch
  // bitmaps without copying the block's group, and the old valid bits would return.
  shared_.RangeWrittenByGpu(kBlock + (64 << 20), 1);
  shared_.UpdateValidPageSnapshot();
  Request(pages.start, pages.length);
  EXPECT_THAT(brought, ElementsAre(pages, pages));

  // A write of the CPU is newer, whenever it comes. The last one takes its neighbour along.
  shared_.RangeWrittenElsewhere(pages.start, pages.length);
  Write(pages.start);
  EXPECT_EQ(Request(pages.start, 1), (Runs{{kFirst + 1, 1}}));
  // Page 2 loses its GPU-written bit during its own fetch, so it is not marked valid afterwards
  // but uploaded, together with page 1.
  meanwhile = [&] { Write(pages.last()); };
  EXPECT_EQ(Request(pages.start, pages.length), (Runs{{kFirst + 1, 2}}));
}

TEST_F(SharedMemoryTest, ClearingAndShuttingDownFireEveryWatch) {
  Fired cleared, shut_down;
  Request(kBlock, 2 * kPage);
  shared_.RangeWrittenByGpu(kBlock, 1);
  Watch(kEnd - 1, ~0u, cleared);
  shared_.ClearCache();
  // Page 0 is GPU-written and outlives the clearing, page 1 does not.
  EXPECT_EQ(Request(kBlock, 2 * kPage), (Runs{{kFirst + 1, 1}}));
  Watch(0, kEnd, shut_down);
  shared_.ShutdownCommon();
  // Fired by the clearing, and not once more by the shutdown.
  EXPECT_EQ(std::pair(cleared.by_cpu, cleared.by_gpu), std::pair(0, 1));
  EXPECT_EQ(std::pair(shut_down.by_cpu, shut_down.by_gpu), std::pair(1, 0));
  EXPECT_EQ(Watch(kEnd, 1, cleared), nullptr);
  EXPECT_EQ(Watch(0, 0, cleared), nullptr);
}

TEST_F(SharedMemoryTest, WatchesFireOnceAsInAModel) {
  struct Model {
    Range range;
    SharedMemory::WatchHandle handle;
    // The list keeps its elements in place, so the pointer to fired stays good while watches are
    // added.
    Fired fired, expected;
  };
  std::mt19937 random(1);
  const auto random_range = [&] {
    // Mostly up to three pages, but one in four may be up to 9 MiB long, to span many pages.
    return Range{static_cast<uint32_t>(random() % (64 << 20)),
                 static_cast<uint32_t>(1 + random() % (random() % 4 ? 3 * kPage : 9 << 20))};
  };
  std::list<Model> watches;
  for (int step = 0; step < 3000; ++step) {
    Model& added = watches.emplace_back(Model{random_range()});
    added.handle = Watch(added.range.start, added.range.length, added.fired);
    if (Model& any = *std::next(watches.begin(), random() % watches.size()); any.handle) {
      shared_.UnwatchMemoryRange(std::exchange(any.handle, nullptr));
    }
    if (random() % 4) continue;
    const Range written = random_range();
    const bool by_gpu = random() % 2;
    if (by_gpu) {
      shared_.RangeWrittenByGpu(written.start, written.length);
    } else {
      // Exact, so that the model need not know about widening.
      shared_.MemoryInvalidationCallback(written.start, written.length, true);
    }
    for (Model& watch : watches) {
      // Watches cover whole pages, so page numbers are compared instead of addresses.
      if (watch.handle && watch.range.start / kPage <= written.last() / kPage &&
          watch.range.last() / kPage >= written.start / kPage) {
        // A watch fires once: without its handle, later writes leave the expected counts alone.
        watch.handle = nullptr;
        watch.expected = {!by_gpu, by_gpu};
      }
      ASSERT_TRUE(watch.fired.by_cpu == watch.expected.by_cpu &&
                  watch.fired.by_gpu == watch.expected.by_gpu)
          << step;
    }
  }
  // The counters die with this function, before the fixture's shared memory, whose destructor
  // would otherwise fire the remaining watches into them.
  shared_.ShutdownCommon();
}

TEST_F(SharedMemoryTest, TraceDownloadsAreTheGpuWrittenPagesAndTheRestIsInvalidated) {
  std::vector<Range> told;
  Request(kBlock, 200 * kPage);
  shared_.RangeWrittenByGpu(kBlock + 60 * kPage, 10 * kPage);
  // The length is cut at the end of the buffer, which leaves the last page.
  shared_.RangeWrittenByGpu(kEnd - kPage, ~0u);
  const auto watch = shared_.RegisterGlobalWatch(
      [](const SharedMemory::Lock&, void* ranges, uint32_t first, uint32_t last, bool) {
        static_cast<std::vector<Range>*>(ranges)->push_back({first, last - first + 1});
      },
      &told);
  shared_.PrepareForTraceDownload();
  shared_.UnregisterGlobalWatch(watch);
  // After the watch is unregistered, so it must not show up in told.
  Write(kBlock);
  EXPECT_THAT(told,
              ElementsAre(Range{kBlock, 60 * kPage}, Range{kBlock + 70 * kPage, 130 * kPage}));
  EXPECT_THAT(shared_.trace_download_ranges(),
              ElementsAre(Range{kBlock + 60 * kPage, 10 * kPage}, Range{kEnd - kPage, kPage}));
  EXPECT_EQ(Request(kBlock, 200 * kPage), (Runs{{kFirst, 60}, {kFirst + 70, 130}}));
}

TEST_F(SharedMemoryTest, NoSnapshotHidesAPageFromATrace) {
  Request(kBlock, kPage);
  shared_.RangeWrittenByGpu(0, 1);
  // Switches bitmaps for group 0. The block's page, in group 4, stays valid in the one that is now
  // spare.
  shared_.UpdateValidPageSnapshot();
  shared_.PrepareForTraceDownload();
  shared_.RangeWrittenByGpu(kPage, 1);
  // Switches back to that bitmap. Had the trace not made each group dirty, the page would be valid
  // again and its upload would be missing from the trace.
  shared_.UpdateValidPageSnapshot();
  EXPECT_EQ(Request(kBlock, kPage), (Runs{{kFirst, 1}}));
}

}  // namespace
}  // namespace orvane::graphics
