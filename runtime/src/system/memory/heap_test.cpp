/*
 * Exercises a heap of 64 pages of 4 KiB over its own block of host memory, so that results can be
 * checked in the heap's answers as well as in the host's bytes and protections. HeapTest sets up
 * block and heap; HeapStreamTest adds a saved stream, which its tests restore whole, cut short or
 * with one altered entry. Several tests run down a table of cases and expect a refused request to
 * leave the count of free pages alone. The search test builds a far larger heap, and the last test
 * works on the heaps of a whole guest memory.
 */
#include <orvane/core/cvar_declare.h>
#include <orvane/platform/byte_stream.h>
#include <orvane/platform/host_memory.h>
#include <orvane/system/heap.h>

#include <algorithm>
#include <cstring>
#include <ctime>
#include <string>
#include <vector>

#include "testing/captured_log.h"
#include "testing/guest_memory_test.h"

ORVANE_CVAR_DECLARE(bool, scribble_heap);
ORVANE_CVAR_DECLARE(bool, protect_on_release);

namespace orvane::memory {
namespace {

constexpr auto kReserve = MemoryAllocation::kReserve;
constexpr auto kCommit = MemoryAllocation::kCommit;
constexpr auto kBoth = MemoryAllocation::kReserveCommit;
constexpr auto kNone = MemoryProtect::kNone;
constexpr auto kRead = MemoryProtect::kRead;
constexpr auto kReadWrite = MemoryProtect::kReadWrite;

// Goes from guest bits to host access and back. The way back loses what the host cannot express: 5
// returns as kRead, and 7 and 9 both return as kReadWrite.
TEST(MemoryProtect, GivesTheHostsAccess) {
  struct Case {
    // Printed on failure, because an expectation inside a loop reports the loop's line and not the
    // case.
    int line;
    uint32_t protect;
    PageAccess access;
    MemoryProtect back;
  };
  const Case cases[] = {
      {__LINE__, 0, PageAccess::kNoAccess, kNone},
      {__LINE__, 1, PageAccess::kReadOnly, kRead},
      {__LINE__, 2, PageAccess::kNoAccess, kNone},  // writing alone is no access
      {__LINE__, 3, PageAccess::kReadWrite, kReadWrite},
      {__LINE__, 5, PageAccess::kReadOnly, kRead},
      {__LINE__, 7, PageAccess::kReadWrite, kReadWrite},
      {__LINE__, 9, PageAccess::kReadWrite, kReadWrite},
  };
  for (const Case& c : cases) {
    const PageAccess access = ProtectToPageAccess(MemoryProtect{c.protect});
    EXPECT_EQ(access, c.access) << "line " << c.line;
    EXPECT_EQ(PageAccessToProtect(access), c.back) << "line " << c.line;
  }
  // No guest protection in the table leads to the executable kinds, so these are checked on the
  // way back alone.
  EXPECT_EQ(PageAccessToProtect(PageAccess::kExecuteReadOnly), kRead);
  EXPECT_EQ(PageAccessToProtect(PageAccess::kExecuteReadWrite), kReadWrite);
}

// A heap of its own with 64 pages, empty before every test.
class HeapTest : public ::testing::Test {
 protected:
  static constexpr uint32_t kBase = 0x80000000;
  static constexpr uint32_t kPage = 0x1000;
  static constexpr uint32_t kPages = 64;

  // The heap finds host bytes by adding the guest address to its base pointer. With host_ - kBase,
  // address 0x80000000 lands on host_[0].
  HeapTest()
      : host_(static_cast<uint8_t*>(memory::AllocFixed(
            nullptr, kPages * kPage, AllocationType::kReserve, PageAccess::kReadWrite))) {
    heap_.Initialize(nullptr, host_ - kBase, HeapType::kImage, kBase, kPages * kPage, kPage);
  }
  ~HeapTest() override { memory::DeallocFixed(host_, 0, DeallocationType::kRelease); }

  // Also used for addresses outside the heap: Page(64) is 0x80040000, the first one after it.
  static constexpr uint32_t Page(uint32_t page) { return kBase + page * kPage; }
  bool AllocPages(uint32_t first, uint32_t count, MemoryAllocation type = kBoth,
                  MemoryProtect protect = kReadWrite) {
    return heap_.AllocFixed(Page(first), count * kPage, 0, type, protect);
  }
  HeapRegionInfo Info(uint32_t page) {
    HeapRegionInfo info = {};
    EXPECT_TRUE(heap_.QueryRegionInfo(Page(page), &info));
    return info;
  }
  // Compares the running counter with a fresh count of the table at each use, so a counter that
  // drifts is caught in the test that made it drift.
  uint32_t FreePages() {
    EXPECT_EQ(heap_.unreserved_page_count(), heap_.CountFreePages());
    return heap_.CountFreePages();
  }

  uint8_t* host_;
  VirtualHeap heap_;
};

// The taken pages 10, 11 and 60 leave the runs 0 to 9, 12 to 59 and 61 to 63. Four pages from the
// top therefore go to 56, as the last run has just three. Eight pages from page 3 on go to 12, or
// to 16 if the start must be a multiple of 0x8000.
TEST_F(HeapTest, FindsRoomFromEitherEnd) {
  ASSERT_TRUE(AllocPages(10, 2));
  ASSERT_TRUE(AllocPages(60, 1));
  struct Case {
    int line;
    uint32_t low, high;  // pages
    uint32_t size, alignment;
    bool top_down;
    uint32_t expected;  // page; kPages: none
  };
  const Case cases[] = {
      {__LINE__, 0, 63, 1, 0, false, 0},
      {__LINE__, 0, 63, 0, 0, true, 63},  // no size is one page
      {__LINE__, 0, 63, 4 * kPage, 0, true, 56},
      {__LINE__, 0, 63, 4 * kPage, 0x4000, true, 56},
      {__LINE__, 0, 63, 3 * kPage, 0x4000, true, 56},
      {__LINE__, 3, 63, 8 * kPage, 0, false, 12},
      {__LINE__, 3, 63, 8 * kPage, 0x8000, false, 16},
      {__LINE__, 0, 11, 10 * kPage, 0, true, 0},
      {__LINE__, 0, 11, 11 * kPage, 0, true, kPages},
      {__LINE__, 10, 11, kPage, 0, false, kPages},
      {__LINE__, 20, 19, kPage, 0, false, kPages},
      {__LINE__, 0, 63, 0xFFFFF001, 0, false, kPages},  // must not wrap to a small size
      {__LINE__, 0, 63, 0xFFFFFFFF, 0, true, kPages},
      {__LINE__, 0, 63, kPage, 0xFFFFF001, false, kPages},
  };
  const uint32_t free_pages = FreePages();
  for (const Case& c : cases) {
    // Neither 0 nor the start of a page, so the check below shows that the address is written on
    // failure too.
    uint32_t address = 1;
    const bool found = heap_.AllocRange(Page(c.low), Page(c.high), c.size, c.alignment, kReserve,
                                        kReadWrite, c.top_down, &address);
    EXPECT_EQ(found, c.expected != kPages) << "line " << c.line;
    EXPECT_EQ(address, found ? Page(c.expected) : 0) << "line " << c.line;
    if (found) {
      // Given back so that the next case meets the same three runs.
      EXPECT_TRUE(heap_.Release(address)) << "line " << c.line;
    }
    EXPECT_EQ(FreePages(), free_pages) << "line " << c.line;
  }
  uint32_t address;
  // The low bound may lie below the heap. Page(20) + 1 becomes page 21, and as the bound is
  // inclusive, that is the highest page the search can give.
  EXPECT_TRUE(heap_.AllocRange(0, Page(20) + 1, kPage, 0, kReserve, kRead, true, &address));
  EXPECT_EQ(address, Page(21)) << "the high bound is rounded up";
}

// Sizes 0 and 1 both take one page. At page 4 an alignment of 0x4000 turns one byte into four
// pages; page 5 is no multiple of it, so there one byte takes one page. Sizes that would wrap when
// rounded up are refused and take nothing.
TEST_F(HeapTest, AllocatesAtAnAddress) {
  struct Case {
    int line;
    uint32_t address, size, alignment;
    uint32_t pages;  // 0: refused
  };
  const Case cases[] = {
      {__LINE__, Page(3), 1, 0, 1},          {__LINE__, Page(3), 0, 0, 1},
      {__LINE__, Page(4), 1, 0x4000, 4},  // whole units of the alignment
      {__LINE__, Page(5), 1, 0x4000, 1},  // unless the address is not aligned
      {__LINE__, Page(5) + 1, 1, 0, 0},      {__LINE__, Page(63), 2 * kPage, 0, 0},
      {__LINE__, Page(64), 1, 0, 0},         {__LINE__, kBase - kPage, 1, 0, 0},
      {__LINE__, Page(0), 0xFFFFF001, 0, 0}, {__LINE__, Page(0), 0xFFFFFFFF, 0x10000, 0},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(heap_.AllocFixed(c.address, c.size, c.alignment, kBoth, kReadWrite), c.pages != 0)
        << "line " << c.line;
    EXPECT_EQ(FreePages(), kPages - c.pages) << "line " << c.line;
    if (c.pages != 0) heap_.Release(c.address);
  }
}

TEST_F(HeapTest, ReservesOnceAndCommitsAnytime) {
  ASSERT_TRUE(AllocPages(8, 8, kReserve));
  // Page 15 is taken and page 16 is free; the refusal must not leave page 16 reserved.
  EXPECT_FALSE(AllocPages(15, 2, kReserve));
  EXPECT_EQ(Info(16).state, 0u);
  ASSERT_TRUE(AllocPages(9, 2, kCommit, kRead));
  // The commit keeps the region whole but splits the runs: page 8, pages 9 and 10, and the
  // reserved rest.
  EXPECT_EQ(Info(8).region_size, kPage);
  EXPECT_EQ(Info(9).region_size, 2 * kPage);
  EXPECT_EQ(Info(9).allocation_base, Page(8)) << "still one region";
  EXPECT_EQ(Info(9).allocation_size, 8 * kPage);
  EXPECT_EQ(Info(9).state, 3u);
  EXPECT_TRUE(AllocPages(20, 1, kCommit)) << "reserves it as well";
  EXPECT_EQ(Info(20).state, 3u);
  EXPECT_EQ(Info(21).region_size, (kPages - 21) * kPage);
  EXPECT_EQ(Info(21).state, 0u);
}

TEST_F(HeapTest, ReleasesOnlyWhatStartsThere) {
  uint32_t size = 0;
  EXPECT_FALSE(heap_.Release(Page(0))) << "free";
  ASSERT_TRUE(AllocPages(0, 4));
  // Page 1 is taken, but the region starts at page 0, and only that address releases it.
  EXPECT_FALSE(heap_.Release(Page(1)));
  EXPECT_FALSE(heap_.Release(kBase - kPage));
  EXPECT_FALSE(heap_.Release(Page(kPages)));
  EXPECT_TRUE(heap_.Release(Page(0), &size));
  EXPECT_EQ(size, 4 * kPage);
  EXPECT_FALSE(heap_.Release(Page(0))) << "twice";
  EXPECT_EQ(FreePages(), kPages);
}

TEST_F(HeapTest, ReleasesNoPageThatALaterRegionTook) {
  // A commit runs on into free pages, and so makes a region of its own.
  ASSERT_TRUE(AllocPages(0, 8, kReserve));
  // Pages 6 and 7 leave the first region and join the free pages 8 and 9 in a new one.
  ASSERT_TRUE(AllocPages(6, 4, kCommit));
  ASSERT_TRUE(AllocPages(2, 1, kBoth));
  // Frees pages 0, 1, 3, 4 and 5. Page 2 and pages 6 to 9 belong to later regions and stay.
  EXPECT_TRUE(heap_.Release(Page(0)));
  EXPECT_EQ(FreePages(), kPages - 4 - 1);
  EXPECT_EQ(Info(6).region_size, 4 * kPage);
  EXPECT_TRUE(heap_.Release(Page(6)));
  EXPECT_TRUE(heap_.Release(Page(2)));
  EXPECT_EQ(FreePages(), kPages);

  // Put over the start of a larger region, the new one takes the rest along.
  ASSERT_TRUE(AllocPages(0, 8, kReserve));
  ASSERT_TRUE(AllocPages(0, 2, kBoth));
  // Frees all eight pages, although the second allocation asked for two.
  EXPECT_TRUE(heap_.Release(Page(0)));
  EXPECT_EQ(FreePages(), kPages);

  // A region keeps its address when it loses its first page.
  ASSERT_TRUE(AllocPages(8, 8, kReserve));
  ASSERT_TRUE(AllocPages(6, 4, kCommit));
  uint32_t size;
  // The size is still that of the reservation, eight pages, though pages 8 and 9 now belong to the
  // region at page 6 and just 10 to 15 become free.
  EXPECT_TRUE(heap_.Release(Page(8), &size));
  EXPECT_EQ(size, 8 * kPage);
  EXPECT_FALSE(heap_.Release(Page(8)));
  EXPECT_EQ(FreePages(), kPages - 4);
  EXPECT_TRUE(heap_.Release(Page(6)));
  EXPECT_EQ(FreePages(), kPages);
}

// The regions are pages 0 to 3, pages 4 to 7 and page 8. A range of 0x1001 bytes from page 3
// reaches page 4 and so a second region; page 8 is reserved but not committed, and page 20 is
// free.
TEST_F(HeapTest, ProtectsPagesOfOneRegion) {
  ASSERT_TRUE(AllocPages(0, 4, kBoth, kReadWrite | MemoryProtect::kNoCache));
  ASSERT_TRUE(AllocPages(4, 4));
  ASSERT_TRUE(AllocPages(8, 1, kReserve));
  struct Case {
    int line;
    uint32_t address, size;
    bool expected;
  };
  const Case cases[] = {
      {__LINE__, Page(0), 0, false},        {__LINE__, Page(3), kPage + 1, false},
      {__LINE__, Page(8), 1, false},        {__LINE__, Page(20), 1, false},
      {__LINE__, Page(kPages), 1, false},   {__LINE__, Page(0), 0xFFFFFFFF, false},
      {__LINE__, Page(1) + 5, kPage, true},  // touches two pages
  };
  for (const Case& c : cases) {
    MemoryProtect old = kNone;
    EXPECT_EQ(heap_.Protect(c.address, c.size, kRead, &old), c.expected) << "line " << c.line;
    // A refusal leaves the old value alone. On success it lacks kNoCache, which the host does not
    // know.
    EXPECT_EQ(old, c.expected ? kReadWrite : kNone) << "line " << c.line;
  }
  // Only pages 1 and 2 changed, so the region now shows three runs: page 0, pages 1 and 2, and
  // page 3.
  EXPECT_EQ(Info(0).region_size, kPage);
  EXPECT_EQ(Info(1).region_size, 2 * kPage);
  EXPECT_EQ(Info(1).allocation_protect, kReadWrite | MemoryProtect::kNoCache);
  EXPECT_EQ(Info(1).protect, kRead);
  MemoryProtect protect;
  EXPECT_TRUE(heap_.QueryProtect(Page(3), &protect));
  EXPECT_EQ(protect, kReadWrite | MemoryProtect::kNoCache);
  EXPECT_FALSE(heap_.QueryProtect(Page(kPages), &protect));
  EXPECT_EQ(protect, kNone);
}

// The end of a range is inclusive: Page(2) - 1 stays within pages 0 and 1, while Page(2) takes in
// the read-only page and lowers the answer. Page 3 is committed but closed and page 4 merely
// reserved, and both give no access.
TEST_F(HeapTest, TellsWhatARangeAllows) {
  ASSERT_TRUE(AllocPages(0, 2));
  ASSERT_TRUE(AllocPages(2, 1, kBoth, kRead));
  ASSERT_TRUE(AllocPages(3, 1, kBoth, kNone));
  ASSERT_TRUE(AllocPages(4, 1, kReserve));
  ASSERT_TRUE(AllocPages(62, 2));
  struct Case {
    int line;
    uint32_t start, end;
    PageAccess expected;
  };
  const Case cases[] = {
      {__LINE__, Page(0), Page(2) - 1, PageAccess::kReadWrite},
      {__LINE__, Page(0), Page(2), PageAccess::kReadOnly},
      {__LINE__, Page(0), Page(3), PageAccess::kNoAccess},
      {__LINE__, Page(4), Page(4), PageAccess::kNoAccess},  // nothing after it
      {__LINE__, Page(1), Page(0), PageAccess::kNoAccess},
      {__LINE__, Page(62), Page(64) - 1, PageAccess::kReadWrite},
      {__LINE__, Page(62), Page(64), PageAccess::kNoAccess},
      {__LINE__, kBase - 1, Page(0), PageAccess::kNoAccess},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(heap_.QueryRangeAccess(c.start, c.end), c.expected) << "line " << c.line;
  }
}

TEST_F(HeapTest, FindsTheRegionOfAnAddress) {
  ASSERT_TRUE(AllocPages(5, 3));
  uint32_t address = Page(7) + 9, size;
  EXPECT_TRUE(heap_.QueryBaseAndSize(&address, &size));
  EXPECT_EQ(address, 5 * kPage) << "counted from the heap's base";
  EXPECT_EQ(size, 3 * kPage);
  EXPECT_TRUE(heap_.QuerySize(Page(6), &size));
  EXPECT_EQ(size, 3 * kPage);
  // A free page is no error; the query succeeds with size 0.
  EXPECT_TRUE(heap_.QuerySize(Page(8), &size));
  EXPECT_EQ(size, 0u);
  // Set to something other than 0, to show that the failing query writes it.
  size = 1;
  EXPECT_FALSE(heap_.QuerySize(Page(kPages), &size));
  EXPECT_EQ(size, 0u);
  // Unlike the size queries, this one leaves its output as it was when it fails.
  HeapRegionInfo info = {.base_address = 77};
  EXPECT_FALSE(heap_.QueryRegionInfo(Page(kPages), &info));
  EXPECT_EQ(info.base_address, 77u);
}

TEST_F(HeapTest, ScribblesOnlyOverNewPages) {
  // The setting is global, so it is switched off again at the end.
  cvars::scribble_heap() = true;
  ASSERT_TRUE(AllocPages(0, 2, kReserve));
  ASSERT_TRUE(AllocPages(0, 1, kCommit));
  EXPECT_EQ(host_[kPage - 1], 0xCD);
  host_[0] = 1;
  // Page 0 is committed already and must keep the byte written above; page 1 is new and gets the
  // fill.
  ASSERT_TRUE(AllocPages(0, 2, kCommit));
  EXPECT_EQ(host_[0], 1);
  EXPECT_EQ(host_[kPage], 0xCD);
  // Writing alone gives no access on the host, so the fill has to happen before this protection is
  // in force.
  EXPECT_TRUE(AllocPages(2, 1, kBoth, MemoryProtect::kWrite)) << "which lets nobody in";
  cvars::scribble_heap() = false;
}

TEST_F(HeapTest, MayCloseWhatIsReleased) {
  cvars::protect_on_release() = true;
  ASSERT_TRUE(AllocPages(0, 4));
  // Makes page 1 a region of its own. Releasing at page 0 then closes pages 0, 2 and 3 and leaves
  // page 1 open.
  ASSERT_TRUE(AllocPages(1, 1));
  ASSERT_TRUE(heap_.Release(Page(0)));
  cvars::protect_on_release() = false;
  for (uint32_t page = 0; page < 4; ++page) {
    size_t length;
    PageAccess access;
    ASSERT_TRUE(QueryProtect(host_ + page * kPage, &length, &access));
    EXPECT_EQ(access, page == 1 ? PageAccess::kReadWrite : PageAccess::kNoAccess) << page;
  }
}

// A change of protection costs the host a mapping, of which it has few.
TEST_F(HeapTest, ReleasedPagesAreAllAlikeOnTheHost) {
  for (uint32_t page = 0; page < kPages; ++page) {
    constexpr MemoryProtect kProtects[] = {kReadWrite, kRead, kNone};
    // The type repeats every four pages and the protection every three, so any twelve pages in a
    // row hold each pairing once.
    ASSERT_TRUE(AllocPages(page, 1, page % 4 == 3 ? kReserve : kBoth, kProtects[page % 3]));
  }
  for (uint32_t page = 0; page < kPages; ++page) ASSERT_TRUE(heap_.Release(Page(page)));
  size_t length;
  PageAccess access;
  ASSERT_TRUE(QueryProtect(host_, &length, &access));
  // The length is that of the run with equal access; one run over all 64 pages means that the host
  // sees no difference between them.
  EXPECT_EQ(length, kPages * kPage);
  EXPECT_EQ(access, PageAccess::kReadWrite);
}

TEST_F(HeapTest, PrintsItsMap) {
  const testing::CapturedLog log(log::sys_category());
  const std::string line = "error: " + std::string(66, '-');
  heap_.DumpMap();
  EXPECT_EQ(
      log.lines(),
      (std::vector<std::string>{
          line, "error: Heap: 80000000-8003FFFF", line, "error:             Heap Base: 80000000",
          "error:             Heap Size: 262144 (00040000)",
          "error:             Page Size: 4096 (00001000)", "error:            Page Count: 64",
          "error:   Host Address Offset: 0 (00000000)",
          "error:   80000000-8003FFFF - 64 unreserved pages)"}));

  ASSERT_TRUE(AllocPages(1, 2));
  ASSERT_TRUE(AllocPages(3, 1, kReserve, kRead));
  heap_.DumpMap();
  std::vector<std::string> lines = log.lines();
  // The log holds both dumps. The first has eight heading lines and one for the empty heap, the
  // second another eight heading lines before its map.
  lines.erase(lines.begin(), lines.begin() + 9 + 8);
  EXPECT_EQ(lines,
            (std::vector<std::string>{"error:   80000000-80001000      1p       4096b unreserved",
                                      "error:   80001000-80003000      2p       8192b COM RW",
                                      "error:   80003000-80004000      1p       4096b RES R ",
                                      "error:   80004000-8003FFFF - 60 unreserved pages)"}));
}

// Everybody who allocates meanwhile waits for the search.
TEST(HeapSearch, StepsOverWhatIsTaken) {
  constexpr uint32_t kSize = 512 << 20, kPage = 0x1000;
  void* const host =
      memory::AllocFixed(nullptr, kSize, AllocationType::kReserve, PageAccess::kReadWrite);
  ASSERT_NE(host, nullptr);
  VirtualHeap heap;
  heap.Initialize(nullptr, static_cast<uint8_t*>(host), HeapType::kImage, 0, kSize, kPage);
  // This heap starts at address 0, which Release refuses. With that page taken, the search from
  // below never hands it out.
  ASSERT_TRUE(heap.AllocFixed(0, kPage, 0, kReserve, kReadWrite)) << "which nobody may release";
  // The processor time of the fastest round, which does not depend on what else is running.
  const auto measure = [&] {
    std::clock_t fastest = CLOCKS_PER_SEC;
    for (int round = 0; round < 10; ++round) {
      const std::clock_t start = std::clock();
      for (int i = 0; i < 200; ++i) {
        uint32_t address;
        // Odd rounds search from the top and even ones from the bottom, so both directions count.
        EXPECT_TRUE(heap.AllocRange(0, kSize - 1, kPage, 0, kReserve, kReadWrite, i % 2, &address));
        EXPECT_TRUE(heap.Release(address));
      }
      fastest = std::min(fastest, std::clock() - start);
    }
    return fastest;
  };
  const std::clock_t when_empty = measure();
  // Takes pages 1 to 65534, and the next line everything from page 65536 on. Page 65535 is the
  // only one left, so a search from either end must get past half of the table.
  ASSERT_TRUE(heap.AllocFixed(kPage, kSize / 2 - 2 * kPage, 0, kReserve, kReadWrite));
  ASSERT_TRUE(heap.AllocFixed(kSize / 2, kSize / 2, 0, kReserve, kReadWrite));
  // The + 1 keeps the limit above zero when the fastest round took less than one tick of the
  // clock.
  EXPECT_LT(measure(), 1000 * (when_empty + 1));
  memory::DeallocFixed(host, 0, DeallocationType::kRelease);
}

// The constructor saves a heap with one page of each kind: a region of three pages whose middle
// one has its own protection, a committed page closed to all access, and a page that is merely
// reserved.
class HeapStreamTest : public HeapTest {
 protected:
  // Every page as its record, without going through the heap.
  HeapStreamTest() : bytes_(kPages * (8 + kPage)) {
    EXPECT_TRUE(AllocPages(1, 3));
    EXPECT_TRUE(AllocPages(5, 1, kBoth, kNone));
    EXPECT_TRUE(AllocPages(7, 1, kReserve));
    EXPECT_TRUE(heap_.Protect(Page(2), kPage, kRead | MemoryProtect::kWriteCombine));
    host_[1 * kPage] = 11;
    host_[3 * kPage + 5] = 22;
    stream::ByteStream stream(bytes_.data(), bytes_.size());
    EXPECT_TRUE(heap_.Save(&stream));
    // The buffer was sized for 64 committed pages and is cut to what Save wrote, so that the tests
    // can shorten it exactly.
    bytes_.resize(stream.offset());
  }
  // Starts a new stream each time, so tests may alter bytes_ between calls.
  bool Restore() {
    stream::ByteStream stream(bytes_.data(), bytes_.size());
    return heap_.Restore(&stream);
  }

  std::vector<uint8_t> bytes_;
};

TEST_F(HeapStreamTest, RestoresEntriesAndBytes) {
  // Pages 1, 2, 3 and 5 are committed: 64 entries of 8 bytes and four pages make 16896 bytes.
  ASSERT_EQ(bytes_.size(), kPages * 8 + 4 * kPage);
  uint64_t word;  // of page 1
  // Page 0 is free and has an entry without bytes, so the entry of page 1 follows at byte 8.
  std::memcpy(&word, &bytes_[8], sizeof word);
  // The lower half holds the region's first page, 1, and the digit 3 above it the page count. The
  // topmost digit is the state, 3 for reserved and committed.
  EXPECT_EQ(word, 0x3330000300000001u);
  // Table and bytes are wiped, so what is found after Restore can only come from the stream.
  heap_.ClearPageTable();
  std::memset(host_ + kPage, 0xFF, 3 * kPage);
  ASSERT_TRUE(Restore());
  EXPECT_EQ(FreePages(), kPages - 5);
  EXPECT_EQ(host_[1 * kPage], 11);
  EXPECT_EQ(host_[3 * kPage + 5], 22);
  host_[2 * kPage] = 1;  // write-combined pages may be written
  EXPECT_EQ(Info(2).protect, kRead | MemoryProtect::kWriteCombine);
  EXPECT_EQ(Info(5).protect, kNone);
  EXPECT_EQ(Info(7).state, 1u);
  EXPECT_TRUE(heap_.Release(Page(1)));
}

TEST_F(HeapStreamTest, RefusesWhatLeadsOutOfTheTable) {
  const std::vector<uint8_t> good = bytes_;
  struct Case {
    int line;
    size_t length;  // of the stream
    uint64_t word;  // of page 1
  };
  // Three cases cut the stream: by its last byte, within the bytes of page 1, and to nothing. In
  // the others, base 2 lies behind page 1, base 0 with one page ends at 1, and base 1 with 64
  // pages ends at 65 in a table of 64.
  constexpr uint64_t kGood = 0x3330000300000001;
  const Case cases[] = {
      {__LINE__, good.size() - 1, kGood},
      {__LINE__, 8 + 8 + 100, kGood},
      {__LINE__, 0, kGood},
      {__LINE__, good.size(), 0x3330000300000002},  // starts after itself
      {__LINE__, good.size(), 0x3330000100000000},  // ends before itself
      {__LINE__, good.size(), 0x3330004000000001},  // ends past the table
      {__LINE__, good.size(), 0x2330000300000001},  // committed but not reserved
  };
  const uint32_t free_pages = FreePages();
  for (const Case& c : cases) {
    bytes_ = good;
    std::memcpy(&bytes_[8], &c.word, sizeof c.word);
    bytes_.resize(c.length);
    EXPECT_FALSE(Restore()) << "line " << c.line;
    // A refused stream must leave both the table and the bytes as the constructor made them.
    EXPECT_EQ(FreePages(), free_pages) << "line " << c.line;
    EXPECT_EQ(host_[kPage], 11) << "line " << c.line;
  }
  bytes_ = good;
  std::memcpy(&bytes_[8], &kGood, sizeof kGood);
  EXPECT_TRUE(Restore());

  // One byte less than Save needs, so its last write fails and has to be reported.
  stream::ByteStream short_stream(bytes_.data(), bytes_.size() - 1);
  EXPECT_FALSE(heap_.Save(&short_stream));
}

using SystemRegionTest = GuestMemoryTest;

TEST_F(SystemRegionTest, LiesAboveTheGuestsOwnAllocations) {
  uint32_t address;
  BaseHeap* const small_pages = memory_->HeapForType(false, 0x1000);
  ASSERT_TRUE(small_pages->Alloc(1, 0, kBoth, kReadWrite, true, &address));
  EXPECT_EQ(address, 0x30000000u);
  ASSERT_TRUE(small_pages->AllocSystem(1, 0, kBoth, kReadWrite, false, &address));
  EXPECT_EQ(address, 0x30001000u);
  // The first 64 KiB are taken by the start blocks, so the search from below begins at 0x10000.
  ASSERT_TRUE(small_pages->Alloc(1, 0, kBoth, kReadWrite, false, &address));
  EXPECT_EQ(address, 0x10000u);
  EXPECT_FALSE(small_pages->Release(0)) << "address 0 stays";

  BaseHeap* const large_pages = memory_->HeapForType(false, 0x10000);
  ASSERT_TRUE(large_pages->Alloc(1, 0, kBoth, kReadWrite, true, &address));
  EXPECT_EQ(address, 0x70000000u);
  ASSERT_TRUE(large_pages->AllocSystem(1, 0, kBoth, kReadWrite, false, &address));
  EXPECT_EQ(address, 0x6F000000u);
}

}  // namespace
}  // namespace orvane::memory
