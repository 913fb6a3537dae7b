/*
 * Tests that writes to watched physical pages are reported through whichever window they come, and
 * that no watcher is left with an outdated copy. WriteWatchTest records each report in reports_
 * and replies with what answer_ says; a test closes pages with Watch, writes, and takes the
 * reports. Mirror and Writer serve the tests with several threads: Mirror trusts its copies of
 * pages until a report, Writers change the originals, and Check compares both at the end. The last
 * tests split the protection of pages until the host has no mappings left, and skip themselves
 * where that does not happen.
 */
#include <gmock/gmock.h>
#include <orvane/core/cvar.h>
#include <orvane/platform/host_memory.h>
#include <orvane/ppc/global_region.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <functional>
#include <mutex>
#include <random>
#include <thread>
#include <vector>

#include "testing/captured_log.h"
#include "testing/guest_memory_test.h"
#include "testing/long_tests.h"

namespace orvane::memory {
namespace {

using Random = std::minstd_rand;
using ::testing::ElementsAre;
using ::testing::StartsWith;

constexpr auto kCommit = MemoryAllocation::kCommit;
constexpr auto kBoth = MemoryAllocation::kReserveCommit;
constexpr auto kRead = MemoryProtect::kRead;
constexpr auto kReadWrite = MemoryProtect::kReadWrite;
constexpr uint32_t kPage = 0x1000;
constexpr uint32_t kUnlimited = 0xFFFFFFFF;

struct Report {
  uint32_t start, length;
  bool exact;
  bool operator==(const Report&) const = default;
};

class WriteWatchTest : public GuestMemoryTest {
 protected:
  static constexpr uint32_t kBlock = 0xA4000000;
  static constexpr uint32_t kPhysical = 0x4000000;
  static constexpr uint32_t kBlockSize = 0x1000000;

  WriteWatchTest() {
    // Allocated before the callback exists, because the commit itself is reported and would stand
    // among the first reports of the test.
    EXPECT_TRUE(Heap().AllocFixed(kBlock, kBlockSize, 0, kBoth, kReadWrite));
    handle_ = memory_->AddPhysicalWatchCallback(
        [](void* test, uint32_t start, uint32_t length, bool exact) {
          auto* const self = static_cast<WriteWatchTest*>(test);
          self->reports_.push_back({start, length, exact});
          return self->answer_(start, length);
        },
        this);
  }
  ~WriteWatchTest() override {
    // Gone before the release, which would report to it. The result of Release is not checked, as
    // a test may have released the block itself.
    memory_->RemovePhysicalWatchCallback(handle_);
    Heap().Release(kBlock);
  }

  static BaseHeap& Heap() { return *memory_->HeapForAddress(kBlock); }
  // The offset is into the block: physical 0x4000000 here and 0xA4000000 in Write lead to the same
  // byte.
  static void Watch(uint32_t offset, uint32_t length) {
    memory_->WatchPhysicalRange(PhysicalAddress{kPhysical + offset}, length, true, false);
  }
  static void Write(uint32_t offset) {
    *static_cast<volatile uint8_t*>(memory_->TranslateVirtual(kBlock + offset)) = 1;
  }
  // Asks the host, since a watch closes a page there and leaves the guest's protection in the
  // heap's table alone.
  static PageAccess HostAccess(uint32_t address) {
    size_t length;
    PageAccess access;
    EXPECT_TRUE(QueryProtect(memory_->TranslateVirtual(address), &length, &access));
    return access;
  }
  std::vector<Report> TakeReports() { return std::exchange(reports_, {}); }

  std::vector<Report> reports_;
  std::function<std::pair<uint32_t, uint32_t>(uint32_t, uint32_t)> answer_ =
      [](uint32_t start, uint32_t length) { return std::pair(start, length); };
  void* handle_;
};

TEST_F(WriteWatchTest, TellsOfTheFirstWriteToAPage) {
  Watch(kPage + 5, kPage);  // touches two pages
  Write(0);
  Write(3 * kPage);
  EXPECT_TRUE(reports_.empty());
  Write(kPage + 9);
  Write(kPage + 10);
  EXPECT_EQ(TakeReports(), (std::vector<Report>{{kPhysical + kPage, kPage, false}}));
  EXPECT_EQ(*memory_->TranslateVirtual(kBlock + kPage + 9), 1);
  Write(2 * kPage);
  EXPECT_EQ(TakeReports().size(), 1u);

  memory_->WatchPhysicalRange(PhysicalAddress{kPhysical}, kPage, false, true);
  EXPECT_EQ(HostAccess(kBlock), PageAccess::kReadWrite) << "nothing to watch for";
}

TEST_F(WriteWatchTest, SeesWritesThroughEveryWindow) {
  for (int round = 0; round < 2; ++round) {
    // The window at 0xE0000000 is shifted by a page, so physical 0x4000000 is at 0xE3FFF000 there.
    for (const uint32_t window : {0xA0000000, 0xC0000000, 0xE0000000 - kPage}) {
      Watch(0, 2 * kPage);
      *memory_->TranslateVirtual<volatile uint8_t>(window + kPhysical + 7) = 1;
      EXPECT_EQ(TakeReports(), (std::vector<Report>{{kPhysical, kPage, false}}))
          << std::hex << window;
    }
  }
}

TEST_F(WriteWatchTest, SeesThemAlsoWhenReleasedPagesAreProtected) {
  ASSERT_TRUE(cvar::SetFlagByName("protect_on_release", "true"));
  // The block belongs to the 64 KiB window and is free in these two, so MayGuestWrite has to ask
  // the parent for them.
  for (const uint32_t address : {0xC0000000 + kPhysical, 0xE0000000 + kPhysical - kPage}) {
    Watch(0, kPage);
    *static_cast<volatile uint8_t*>(memory_->TranslateVirtual(address)) = 1;
    EXPECT_THAT(TakeReports(), ElementsAre(Report{kPhysical, kPage, false}));
  }
  cvar::SetFlagByName("protect_on_release", "false");
}

TEST_F(WriteWatchTest, UnwatchesAsFarAsAllWatchersAgree) {
  struct Case {
    int line;
    uint32_t start, length;  // what the watcher lets go
    uint32_t first, last;    // pages that are open after a write to page 2000
  };
  constexpr uint32_t kWritten = 2000;  // never beyond its aligned 4 MiB
  constexpr uint32_t kPages = kBlockSize / kPage;
  const auto at = [](uint32_t page) { return kPhysical + page * kPage; };
  // Page 2000 lies in the aligned pages 1024 to 2047. A watcher that lets go of 64 pages from 1990
  // would reach 2053, but the opening ends at 2047.
  const Case cases[] = {
      {__LINE__, at(kWritten), kPage, kWritten, kWritten},
      {__LINE__, at(1990), 64 * kPage, 1990, 2047},
      {__LINE__, at(1990), 1, 1990, kWritten},  // the written page goes in any case
      {__LINE__, at(kWritten), 0, kWritten, kWritten},
      {__LINE__, 0, kUnlimited, 1024, 2047},
      {__LINE__, at(kWritten), kUnlimited, kWritten, 2047},
  };
  for (const Case& c : cases) {
    // Pages that an earlier case left closed keep their watch, so each case starts with the whole
    // block closed.
    Watch(0, kBlockSize);
    answer_ = [&](uint32_t, uint32_t) { return std::pair(c.start, c.length); };
    Write(kWritten * kPage);
    for (uint32_t page = 0; page < kPages; ++page) {
      const bool is_open = page >= c.first && page <= c.last;
      ASSERT_EQ(HostAccess(kBlock + page * kPage),
                is_open ? PageAccess::kReadWrite : PageAccess::kReadOnly)
          << "line " << c.line << ", page " << page;
    }
  }
}

// The cases share one block and build on each other: the fourth takes writing away, which is no
// news to a watcher, and the fifth gives it back.
TEST_F(WriteWatchTest, TellsOfAllThatMakesPagesWritable) {
  const Report all = {kPhysical, 0x10000, true};
  struct Case {
    int line;
    std::function<bool()> change;
    std::vector<Report> expected;
  };
  const Case cases[] = {
      {__LINE__, [] { return Heap().Protect(kBlock + 5, 1, kReadWrite); }, {all}},
      {__LINE__,
       [] { return Heap().Protect(kBlock, 1, kRead | MemoryProtect::kWriteCombine); },
       {all}},
      {__LINE__, [] { return Heap().AllocFixed(kBlock, 0, 0, kCommit, kReadWrite); }, {all}},
      {__LINE__, [] { return Heap().Protect(kBlock, 0x10000, kRead); }, {}},
      {__LINE__, [] { return Heap().Protect(kBlock, 0x10000, kReadWrite); }, {all}},
  };
  for (const Case& c : cases) {
    Watch(0, 0x10000);
    TakeReports();
    EXPECT_TRUE(c.change()) << "line " << c.line;
    EXPECT_EQ(TakeReports(), c.expected) << "line " << c.line;
    // Watched again, the next write is seen.
    if (!c.expected.empty()) {
      Watch(0, 0x10000);
      Write(0x8000);
      EXPECT_EQ(TakeReports().size(), 1u) << "line " << c.line;
    }
  }
  Watch(0, 0x10000);
  EXPECT_TRUE(Heap().Decommit(kBlock, 0x2000));
  EXPECT_EQ(TakeReports(), (std::vector<Report>{{kPhysical, 0x2000, true}}));
  // The pages decommitted above are no longer watched, but one watched page in the block is enough
  // for the whole block to be reported.
  EXPECT_TRUE(Heap().Release(kBlock));
  EXPECT_EQ(TakeReports(), (std::vector<Report>{{kPhysical, kBlockSize, true}}));
  EXPECT_EQ(HostAccess(kBlock + 0x8000), PageAccess::kReadWrite);
}

TEST_F(WriteWatchTest, LeavesPagesAloneThatTheGuestMayNotWrite) {
  ASSERT_TRUE(Heap().Protect(kBlock + 0x10000, 0x10000, kRead));
  TakeReports();
  // The middle 64 KiB are read-only for the guest and get no watch, so a write there has none to
  // end.
  Watch(0, 0x30000);
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  EXPECT_FALSE(memory_->TriggerPhysicalWatchCallbacks(kBlock + 0x10000, 0x10000, true, true, true));
  EXPECT_FALSE(memory_->TriggerPhysicalWatchCallbacks(kBlock, 1, false, true, true)) << "a read";
  EXPECT_FALSE(memory_->TriggerPhysicalWatchCallbacks(0x40000000, 1, true, true, true));
  EXPECT_TRUE(reports_.empty());
  // From 0xF000 to 0x20FFF: the last page of the first part, the whole read-only part and one page
  // of the third. The report covers the full range, but only what the guest may write is opened.
  EXPECT_TRUE(memory_->TriggerPhysicalWatchCallbacks(kBlock + 0xF000, 0x12000, true, true, true));
  EXPECT_EQ(TakeReports(), (std::vector<Report>{{kPhysical + 0xF000, 0x12000, true}}));
  EXPECT_EQ(HostAccess(kBlock + 0xF000), PageAccess::kReadWrite);
  EXPECT_EQ(HostAccess(kBlock + 0x10000), PageAccess::kReadOnly);
  EXPECT_EQ(HostAccess(kBlock + 0x20000), PageAccess::kReadWrite);
  EXPECT_EQ(HostAccess(kBlock + 0x21000), PageAccess::kReadOnly) << "still watched";
}

TEST_F(WriteWatchTest, RepairsOnlyPagesThatTheGuestMayWrite) {
  const testing::CapturedLog log(log::sys_category());
  // Closes a page on the host behind the heap's back: no watch is on it and the guest may write,
  // so the fault must end with the page open and a warning in the log.
  ASSERT_TRUE(Protect(memory_->TranslateVirtual(kBlock), kPage, PageAccess::kReadOnly));
  Write(5);
  EXPECT_TRUE(reports_.empty());
  EXPECT_THAT(log.lines(), ElementsAre(StartsWith("warning: Recovered stale physical page "
                                                  "protection for guest A4000005 (host ")));
  ASSERT_TRUE(Heap().Protect(kBlock, kPage, kRead));
  EXPECT_DEATH(Write(5), "");
  EXPECT_DEATH(*static_cast<volatile uint8_t*>(memory_->TranslateVirtual(0x40000000)) = 1, "");
}

TEST_F(WriteWatchTest, ForgetsAWatcherOnce) {
  void* const second = memory_->AddPhysicalWatchCallback(
      [](void*, uint32_t, uint32_t, bool) { return std::pair(0u, kUnlimited); }, nullptr);
  memory_->RemovePhysicalWatchCallback(handle_);
  memory_->RemovePhysicalWatchCallback(handle_);
  memory_->RemovePhysicalWatchCallback(nullptr);
  Watch(0, kPage);
  Write(0);
  EXPECT_TRUE(reports_.empty());
  memory_->RemovePhysicalWatchCallback(second);
  // With no watcher left nobody narrows the range, so the write opens its whole aligned 4 MiB, up
  // to offset 0x3FFFFF.
  Watch(0, 0x800000);
  Write(0);
  EXPECT_EQ(HostAccess(kBlock + 0x3FF000), PageAccess::kReadWrite) << "nobody objects";
  EXPECT_EQ(HostAccess(kBlock + 0x400000), PageAccess::kReadOnly);
}

// The GPU's copy of memory lets go of 256 KiB around a write.
std::pair<uint32_t, uint32_t> AnswerAsTheGpu(uint32_t start, uint32_t length) {
  constexpr uint32_t kUnit = 0x40000;
  const uint32_t first = start & ~(kUnit - 1);
  return {first, ((start + length + kUnit - 1) & ~(kUnit - 1)) - first};
}

TEST_F(WriteWatchTest, RewritingMuchMemoryCostsFewFaults) {
  answer_ = AnswerAsTheGpu;
  Watch(0, kBlockSize);
  // From here 8 MiB touch 33 units of 256 KiB, each good for one fault. Without widening it would
  // be one for each of 2048 pages.
  constexpr uint32_t kStart = 0x11000;  // not at the start of a unit
  std::memset(memory_->TranslateVirtual(kBlock + kStart), 1, 8 << 20);
  EXPECT_LE(reports_.size(), 33u);
  EXPECT_GE(reports_.size(), 32u);
}

// Copies of the beginnings of physical pages, as the GPU keeps them: valid until somebody reports a
// write.
class Mirror {
 public:
  static constexpr uint32_t kPages = Memory::kPhysicalSize / kPage;
  static constexpr uint32_t kSample = 64;

  explicit Mirror(Memory* memory)
      : memory_(memory), is_valid_(kPages), copies_(size_t{kPages} * kSample) {
    handle_ = memory->AddPhysicalWatchCallback(
        [](void* mirror, uint32_t start, uint32_t length, bool exact) {
          return static_cast<Mirror*>(mirror)->Invalidate(start, length, exact);
        },
        this);
  }
  ~Mirror() { memory_->RemovePhysicalWatchCallback(handle_); }

  // The order matters. A page must count as valid before it is watched, or a report that comes
  // between would be overwritten, and it must be watched before it is copied, or a write after the
  // copy could go unseen.
  void Copy(uint32_t first, uint32_t count) {
    {
      std::lock_guard region(runtime::GetGlobalCriticalMutex());
      std::fill_n(is_valid_.begin() + first, count, 1);
    }
    memory_->WatchPhysicalRange(PhysicalAddress{first * kPage}, count * kPage, true, false);
    for (uint32_t page = first; page < first + count; ++page) {
      std::memcpy(&copies_[size_t{page} * kSample], Original(page), kSample);
    }
  }

  // Counts valid pages and fails on those that are not what they were copied from.
  uint32_t Check() {
    // Takes no lock, so it must run when no writer does.
    uint32_t valid = 0;
    for (uint32_t page = 0; page < kPages; ++page) {
      if (!is_valid_[page]) continue;
      ++valid;
      if (std::memcmp(&copies_[size_t{page} * kSample], Original(page), kSample) != 0) {
        ADD_FAILURE() << "page " << std::hex << page;
        break;
      }
    }
    return valid;
  }

  int times_given_up() const { return times_given_up_; }

 private:
  const uint8_t* Original(uint32_t page) const {
    return memory_->TranslatePhysical(PhysicalAddress{page * kPage});
  }
  std::pair<uint32_t, uint32_t> Invalidate(uint32_t start, uint32_t length, bool exact) {
    // A report of the whole of physical memory means that the watches were given up.
    if (length == Memory::kPhysicalSize) ++times_given_up_;
    constexpr uint32_t kUnit = 16 * kPage;
    if (!exact) {
      // Must come before start is rounded down. A write of one page at 0x4011000 becomes 0x10000
      // bytes from 0x4010000.
      length = (start % kUnit + length + kUnit - 1) / kUnit * kUnit;
      start -= start % kUnit;
    }
    std::fill_n(is_valid_.begin() + start / kPage, (length + kPage - 1) / kPage, 0);
    // What is returned may be opened unobserved, so it must not exceed what was just marked
    // invalid.
    return {start, length};
  }

  Memory* memory_;
  void* handle_;
  std::vector<uint8_t> is_valid_;
  std::vector<uint8_t> copies_;
  int times_given_up_ = 0;
};

// Writes to its own block through all of the windows, and does with it what games do.
class Writer {
 public:
  // The block moves about in a range that others share.
  Writer(Memory* memory, uint32_t start, uint32_t length, uint32_t size, uint32_t seed,
         uint32_t writes_per_change = 1000)
      : heap_(*memory->HeapForAddress(start)),
        memory_(memory),
        low_(start),
        high_(start + length - kPage),
        size_(size),
        writes_per_change_(writes_per_change),
        random_(seed) {
    Allocate();
  }
  ~Writer() { heap_.Release(block_); }

  void Step() {
    const uint32_t page = heap_.page_size();
    const uint32_t first = random_() % (size_ / page);
    const uint32_t address = block_ + first * page;
    const uint32_t size = page * (1 + random_() % std::min(size_ / page - first, 8u));
    // Three of the 3 * writes_per_change_ numbers change the block and the others write, so on
    // average one step in writes_per_change_ is a change.
    switch (random_() % (3 * writes_per_change_)) {
      case 0:
        EXPECT_TRUE(heap_.Protect(address, size, kRead));
        // Opening the pages again undoes their watches, so copies of them must be given up even
        // before the next write.
        EXPECT_TRUE(heap_.Protect(address, size, kReadWrite));
        break;
      case 1:
        EXPECT_TRUE(heap_.AllocFixed(address, size, 0, kCommit, kReadWrite));
        break;
      case 2:
        EXPECT_TRUE(heap_.Release(block_));
        Allocate();
        break;
      default: {
        const uint32_t where = block_ + random_() % (size_ / kPage) * kPage;
        const uint32_t window = 0xA0000000 + random_() % 3 * 0x20000000;
        // The host's windows are not shifted, so the physical address is added as it is for the
        // three of them. The write stays in the first 64 bytes of the page, which is what Mirror
        // compares.
        auto* const sample = reinterpret_cast<volatile uint32_t*>(
            memory_->virtual_membase() + window + ValueOf(heap_.PhysicalAddressOf(where)));
        sample[random_() % (Mirror::kSample / 4)] = random_();
      }
    }
  }

 private:
  void Allocate() {
    // Top-down or bottom-up at random, so that blocks can land where another writer's was before.
    EXPECT_TRUE(heap_.AllocRange(low_, high_, size_, 0, kBoth, kReadWrite, random_() % 2, &block_));
  }

  BaseHeap& heap_;
  Memory* memory_;
  uint32_t low_, high_, size_, writes_per_change_;
  Random random_;
  uint32_t block_ = 0;
};

using MirrorTest = GuestMemoryTest;

// Six threads share the writers and let them write while the copier runs its steps.
void RunWriters(std::vector<std::unique_ptr<Writer>>& writers, int steps,
                const std::function<void()>& copier_step) {
  constexpr size_t kThreads = 6;
  std::atomic<bool> done = false;
  std::vector<std::thread> threads;
  for (size_t thread = 0; thread < kThreads; ++thread) {
    threads.emplace_back([&, thread] {
      // Thread 1 takes the writers 1, 7, 13 and so on and then starts over. A writer thus belongs
      // to one thread and needs no lock of its own. There must be at least as many writers as
      // threads.
      for (size_t i = thread; !done; i = i + kThreads < writers.size() ? i + kThreads : thread) {
        writers[i]->Step();
      }
    });
  }
  for (int step = 0; step < steps; ++step) copier_step();
  done = true;
  for (std::thread& thread : threads) thread.join();
}

TEST_F(MirrorTest, NeverKeepsAnOldCopy) {
  Mirror mirror(memory_.get());
  constexpr uint32_t kFirst = 0x10000, kCount = 0x2000;  // 32 MiB from physical 0x10000000
  std::vector<std::unique_ptr<Writer>> writers;
  for (uint32_t seed = 1; seed <= 4; ++seed) {
    // Both windows show physical 0x10000000 here, so blocks of different page sizes move through
    // the same 16 MiB.
    const uint32_t window = seed % 2 ? 0xB0000000 : 0xF0000000 - kPage;
    writers.push_back(std::make_unique<Writer>(memory_.get(), window, 0x1000000, 0x200000, seed));
  }
  for (uint32_t seed = 5; seed <= 6; ++seed) {
    writers.push_back(
        std::make_unique<Writer>(memory_.get(), 0xD1000000, 0x2000000, 0x1000000, seed));
  }
  Random random(7);
  RunWriters(writers, testing::Rounds(1'000, 200'000), [&] {
    const uint32_t first = random() % kCount;
    mirror.Copy(kFirst + first, 1 + random() % std::min(kCount - first, 64u));
  });
  EXPECT_GT(mirror.Check(), 0u);
}

#ifndef __SANITIZE_ADDRESS__  // which needs mappings of its own all the time

// More alternating pages than the host can protect on their own.
TEST_F(MirrorTest, NeverKeepsAnOldCopyWhenTheHostRunsOutOfMappings) {
  Mirror mirror(memory_.get());
  std::vector<std::unique_ptr<Writer>> writers;
  constexpr uint32_t kFirst = 0x1000, kPages = 0x1D400;  // all that is free in physical memory
  constexpr uint32_t kBlocks = 64, kSize = kPages / kBlocks * kPage;
  for (uint32_t i = 0; i < kBlocks; ++i) {
    // One page is taken off because of the window's shift: the first block is at 0xE0FFF000 and
    // shows physical page 0x1000. Each range is as large as its block, so a block that is released
    // comes back to the same place.
    const uint32_t start = 0xE0000000 + (kFirst - 1) * kPage + i * kSize;
    writers.push_back(
        std::make_unique<Writer>(memory_.get(), start, kSize, kSize, i + 1, 1'000'000));
  }
  uint32_t step = 0;
  // Every other page, so that a watched page is a run of its own between open ones. The steps wrap
  // around after 0xEA00 copies.
  const auto copy_every_other = [&] { mirror.Copy(kFirst + 2 * step++ % kPages, 1); };
  const uint32_t copies = testing::Rounds(kPages / 4, kPages / 2);
  while (step < copies) copy_every_other();
  RunWriters(writers, testing::Rounds(3'000, 500'000), copy_every_other);
  EXPECT_GT(mirror.Check(), 0u);
  if (mirror.times_given_up() == 0) GTEST_SKIP() << "the host has room enough";
}

// The host refuses to split a long run of watched pages.
TEST_F(WriteWatchTest, GivesUpAllWatchesForRoomOnTheHost) {
  BaseHeap& small_pages = *memory_->HeapForType(true, kPage);
  constexpr uint32_t kStart = 0xE6000000 - kPage, kStartPage = 0x6000, kPages = 0x13000;
  ASSERT_TRUE(small_pages.AllocFixed(kStart, kPages * kPage, 0, kBoth, kReadWrite));
  TakeReports();
  // Room in advance, so that recording the report allocates nothing while the host is short of
  // mappings.
  reports_.reserve(100);
  const Report everything = {0, Memory::kPhysicalSize, true};

  // Something to lose: a watch far from those that exhaust the host, looked at again below.
  Watch(0, kBlockSize);
  for (uint32_t page = 0; page < kPages && reports_.empty(); page += 2) {
    memory_->WatchPhysicalRange(PhysicalAddress{(kStartPage + page) * kPage}, 1, true, false);
  }
  if (reports_.empty()) {
    small_pages.Release(kStart);
    GTEST_SKIP() << "the host has room enough";
  }
  EXPECT_EQ(TakeReports(), std::vector<Report>{everything});
  EXPECT_EQ(HostAccess(kBlock), PageAccess::kReadWrite);

  // Nor does it when a write has to open some of them.
  Watch(0, kBlockSize);
  // Closes pages on the host directly, without watches, until it refuses.
  const auto protect_alternating = [&] {
    for (uint32_t page = kStartPage; page < kStartPage + kPages; page += 2) {
      for (const uint32_t window : {0xA0000000, 0xC0000000, 0xE0000000}) {
        uint8_t* const host_page = memory_->virtual_membase() + window + page * kPage;
        if (!Protect(host_page, kPage, PageAccess::kReadOnly)) return;
      }
    }
  };
  protect_alternating();
  // Opening one page in the middle would split the closed run in three, for which there is no
  // room. The watcher first hears of the write and then of the loss of everything.
  Write(kBlockSize / 2);
  EXPECT_EQ(TakeReports(),
            (std::vector<Report>{{kPhysical + kBlockSize / 2, kPage, false}, everything}));
  // No watch was on this page; ending all watches opens whatever the guest may write.
  EXPECT_EQ(HostAccess(kStart), PageAccess::kReadWrite);
  EXPECT_TRUE(small_pages.Release(kStart));
}

TEST_F(WriteWatchTest, GivesUpAllWatchesForOtherMemory) {
  // Returns the page it would have tried next, which tells how much the host can bear.
  const auto watch_every_other = [&](uint32_t end) {
    uint32_t page = 0x1000;
    for (; page < end && reports_.empty(); page += 2) {
      memory_->WatchPhysicalRange(PhysicalAddress{page * kPage}, 1, true, false);
    }
    return page;
  };
  uint32_t end = 0;
  for (int round = 0; round < 2; ++round) {  // the first takes away what earlier tests have left
    end = watch_every_other(Memory::kPhysicalSize / kPage);
    if (TakeReports().empty()) {
      memory_->EndAllWatches();
      GTEST_SKIP() << "the host has room enough";
    }
  }
  // Ten watched pages fewer than last time, which must fit without a report and leave the host
  // little room.
  watch_every_other(end - 20);  // almost as many
  EXPECT_TRUE(reports_.empty());
  std::vector<uint32_t> records;
  for (int i = 0; i < 100; ++i) {
    records.push_back(memory_->SystemAlloc(1, 2 * kPage));  // apart, each a run of its own
    ASSERT_NE(records.back(), 0u) << i;
  }
  EXPECT_EQ(TakeReports(), (std::vector<Report>{{0, Memory::kPhysicalSize, true}}));
  for (const uint32_t record : records) memory_->SystemFree(record);
}

#endif

}  // namespace
}  // namespace orvane::memory
