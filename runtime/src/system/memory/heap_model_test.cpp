// Random calls to heaps, against a model that looks at every page.
#include <orvane/platform/host_memory.h>
#include <orvane/system/heap.h>

#include <algorithm>
#include <random>
#include <vector>

#include "testing/guest_memory_test.h"
#include "testing/long_tests.h"

namespace orvane::memory {
namespace {

using Random = std::minstd_rand;

// Step picks from this table and the next by a remainder of 3 and 4, which must match their
// lengths.
constexpr MemoryAllocation kTypes[] = {MemoryAllocation::kReserve, MemoryAllocation::kCommit,
                                       MemoryAllocation::kReserveCommit};
constexpr MemoryProtect kProtects[] = {MemoryProtect::kNone, MemoryProtect::kRead,
                                       MemoryProtect::kReadWrite,
                                       MemoryProtect::kRead | MemoryProtect::kWriteCombine};

// A heap of 48 pages and its model, which are asked and told the same.
class HeapModel {
 public:
  static constexpr uint32_t kBase = 0x90000000;
  static constexpr uint32_t kPage = 0x1000;
  // Few enough that blocks of up to 12 pages keep running into each other.
  static constexpr uint32_t kPages = 48;

  HeapModel()
      : host_(static_cast<uint8_t*>(memory::AllocFixed(
            nullptr, kPages * kPage, AllocationType::kReserve, PageAccess::kReadWrite))) {
    // The base pointer is moved back by kBase, so that guest address kBase lands on the first byte
    // of host_. The type is not kPhysical, as a physical heap would keep its host pages writable
    // and Check could not compare their access.
    heap_.Initialize(nullptr, host_ - kBase, HeapType::kImage, kBase, kPages * kPage, kPage);
  }
  ~HeapModel() { memory::DeallocFixed(host_, 0, DeallocationType::kRelease); }

  void Step(Random& random) {
    const uint32_t first = random() % kPages;
    // At least one page and never past the end of the heap, so every range passed on is valid by
    // its bounds.
    const uint32_t count = 1 + random() % std::min(kPages - first, 12u);
    const MemoryAllocation type = kTypes[random() % 3];
    const MemoryProtect protect = kProtects[random() % 4];
    switch (random() % 6) {
      case 0:
        return Search(first, count, 1u << random() % 4, random() % 2, type, protect);
      case 1:
        return Place(first, count, type, protect);
      case 2:
        return Decommit(first, count);
      case 3:
        return Protect(first, count, protect);
      // Two of the six cases release, because many of these calls find no region at the page and
      // free nothing.
      default:
        return Release(first);
    }
  }

  // Compares the count of free pages, then each page's state, region and protection in the heap,
  // its access on the host and its first byte. Writable pages then get a new byte, so that a later
  // call that harms their contents is noticed at the next check.
  void Check(Random& random) {
    const auto free_count = std::ranges::count(pages_, false, &Page::is_reserved);
    ASSERT_EQ(heap_.unreserved_page_count(), free_count);
    for (uint32_t page = 0; page < kPages; ++page) {
      const Page& expected = pages_[page];
      HeapRegionInfo info;
      ASSERT_TRUE(heap_.QueryRegionInfo(AddressOf(page), &info));
      // Bit 0 stands for reserved and bit 1 for committed: 3 is both, 1 is reserved only and 0 is
      // free.
      ASSERT_EQ(info.state, expected.is_reserved ? expected.is_committed ? 3u : 1u : 0u);
      if (expected.is_reserved) {
        ASSERT_EQ(info.allocation_base, AddressOf(expected.region));
        ASSERT_EQ(info.protect, expected.protect);
      }
      uint8_t* const byte = host_ + page * kPage;
      size_t length;
      PageAccess access;
      ASSERT_TRUE(QueryProtect(byte, &length, &access));
      ASSERT_EQ(access, expected.access);
      // Reading the byte of a page without access would fault.
      if (access != PageAccess::kNoAccess) {
        ASSERT_EQ(*byte, expected.value) << page;
      }
      if (access == PageAccess::kReadWrite) *byte = pages_[page].value = random() & 0xFF;
    }
  }

 private:
  struct Page {
    bool is_reserved = false;
    bool is_committed = false;
    // First page of the region it was reserved with. It is left over when the page is freed, so it
    // counts only together with is_reserved.
    uint32_t region = 0;
    MemoryProtect protect = MemoryProtect::kNone;
    PageAccess access = PageAccess::kNoAccess;  // on the host
    // What Check last wrote to the first byte; 0 before that, as in fresh host memory.
    uint8_t value = 0;
  };

  static uint32_t AddressOf(uint32_t page) { return kBase + page * kPage; }
  bool IsFree(uint32_t first, uint32_t count) const {
    return std::none_of(&pages_[first], &pages_[first] + count,
                        [](const Page& page) { return page.is_reserved; });
  }
  void Take(uint32_t first, uint32_t count, bool makes_region, bool commits,
            MemoryProtect protect) {
    for (uint32_t page = first; page < first + count; ++page) {
      Page& taken = pages_[page];
      // A commit within reserved pages leaves them in their regions.
      if (makes_region) taken.region = first;
      taken.is_reserved = true;
      taken.is_committed = commits;
      taken.protect = protect;
      // A plain reserve does not reach the host, so the page keeps the access it had, be it from
      // the start or from an earlier release.
      if (commits) taken.access = ProtectToPageAccess(protect);
    }
  }

  // Finds the expected block by trying every aligned start, where the heap skips from obstacle to
  // obstacle; both must settle on the same page. AllocRange adds kReserve to the type, so a hit
  // makes a new region even for kCommit.
  void Search(uint32_t low, uint32_t span, uint32_t alignment, bool top_down, MemoryAllocation type,
              MemoryProtect protect) {
    // Never more than the span: 1 page for a span of 1, 2 for 2, and 7 for 12.
    const uint32_t count = 1 + span / 2;
    const auto round_up = [&](uint32_t page) {
      return (page + alignment - 1) / alignment * alignment;
    };
    // The heap rounds the upper bound up as well and then cuts it at its last page. With low 5,
    // span 10 and alignment 4, the search covers pages 8 to 16, so that 6 pages fit at 8 but not
    // at 12.
    const uint32_t high = std::min(round_up(low + span - 1), kPages - 1);
    // One past the last page, which stands for no block found.
    uint32_t expected = kPages;
    for (uint32_t start = round_up(low); start + count <= high + 1; start += alignment) {
      if (!IsFree(start, count)) continue;
      expected = start;
      // Going from the bottom, the first hit is the answer; from the top it is the last one, so
      // the loop runs on.
      if (!top_down) break;
    }
    uint32_t address;
    const bool found = heap_.AllocRange(AddressOf(low), AddressOf(low + span - 1), count * kPage,
                                        alignment * kPage, type, protect, top_down, &address);
    ASSERT_EQ(found, expected != kPages);
    if (!found) return;
    ASSERT_EQ(address, AddressOf(expected));
    Take(expected, count, true, Has(type, MemoryAllocation::kCommit), protect);
  }

  void Place(uint32_t first, uint32_t count, MemoryAllocation type, MemoryProtect protect) {
    const bool commits = Has(type, MemoryAllocation::kCommit);
    const bool any_free = std::any_of(&pages_[first], &pages_[first] + count,
                                      [](const Page& page) { return !page.is_reserved; });
    // A commit over pages that are all reserved keeps their regions. With a free page among them,
    // the heap turns it into a reserve and commit of the whole range.
    const bool makes_region = type != MemoryAllocation::kCommit || any_free;
    // Only a plain reserve can be refused here, when a page is already taken.
    const bool expected = commits || IsFree(first, count);
    ASSERT_EQ(heap_.AllocFixed(AddressOf(first), count * kPage, 0, type, protect), expected);
    if (expected) Take(first, count, makes_region, commits, protect);
  }

  void Decommit(uint32_t first, uint32_t count) {
    ASSERT_TRUE(heap_.Decommit(AddressOf(first), count * kPage));
    // Access and value stay as they are, because the heap leaves the host pages alone. For free
    // pages nothing changes.
    for (uint32_t page = first; page < first + count; ++page) pages_[page].is_committed = false;
  }

  void Protect(uint32_t first, uint32_t count, MemoryProtect protect) {
    // The heap must refuse unless all the pages are committed and lie in one region, and a refusal
    // must change nothing.
    const bool expected = std::all_of(
        &pages_[first], &pages_[first] + count,
        [&](const Page& page) { return page.is_committed && page.region == pages_[first].region; });
    ASSERT_EQ(heap_.Protect(AddressOf(first), count * kPage, protect), expected);
    if (!expected) return;
    for (uint32_t page = first; page < first + count; ++page) {
      pages_[page].protect = protect;
      pages_[page].access = ProtectToPageAccess(protect);
    }
  }

  // Looks through all pages, as a region may have lost its first page or some in the middle to
  // later blocks. What is left of it is still released by the address it began at.
  void Release(uint32_t first) {
    bool expected = false;
    for (Page& page : pages_) {
      if (!page.is_reserved || page.region != first) continue;
      page.is_reserved = page.is_committed = false;
      // With protect_on_release off, Free commits the pages again for reading and writing.
      page.access = PageAccess::kReadWrite;
      expected = true;
    }
    ASSERT_EQ(heap_.Release(AddressOf(first)), expected);
  }

  uint8_t* host_;
  VirtualHeap heap_;
  std::vector<Page> pages_{kPages};
};

TEST(HeapModel, AgreesWithEveryPage) {
  HeapModel model;
  // The fixed seed repeats the same run, so that the step named by a failure can be reached again.
  Random random(1);
  const int steps = testing::Rounds(50'000, 1'000'000);
  for (int step = 0; step < steps; ++step) {
    SCOPED_TRACE(step);
    ASSERT_NO_FATAL_FAILURE(model.Step(random));
    // Not after every step, since it asks the host about each of the 48 pages.
    if (step % 16 == 0) {
      ASSERT_NO_FATAL_FAILURE(model.Check(random));
    }
  }
}

// All heaps of guest memory at once. Blocks know what they hold; a byte of real memory may belong
// to one of them only, whatever addresses it is seen at.
class AllHeapsTest : public GuestMemoryTest {
 protected:
  struct Block {
    BaseHeap* heap;
    uint32_t address;
    uint32_t size;
    // Different for each block, so that a word written through another block is recognized.
    uint64_t pattern;
    std::vector<bool> is_committed;  // by pages of the heap
    std::vector<MemoryProtect> protects;
  };
  struct Range {
    uint32_t low, high;
    uint32_t largest;  // pages
  };
  // Both image heaps show the same memory, and nothing keeps them apart but their users.
  static constexpr Range kRanges[] = {
      {0x00010000, 0x2FFFFFFF, 300}, {0x40000000, 0x6FFFFFFF, 40}, {0x80040000, 0x86FFFFFF, 40},
      {0x98000000, 0x9FFFFFFF, 300}, {0xA0000000, 0xBFFFFFFF, 40}, {0xC0000000, 0xDFFFFFFF, 2},
      {0xE0000000, 0xFFCFFFFF, 300},
  };

  // One flag for each 4 KiB: 0x100000 for the 4 GiB of addresses, and behind them 0x20000 for 512
  // MiB of physical memory.
  AllHeapsTest() : owners_(0x120000, false) {}

  uint32_t PageSizeOf(const Block& block) const { return block.heap->page_size(); }

  // The page of the mapping that the guest page shows.
  size_t RealPage(uint32_t address) const {
    // Physical memory is counted from 4 GiB on, so that all views of it give the same page:
    // physical address 0x1000 is page 0x100001. The value 0xFFFFFFFF marks an address that is not
    // physical. Of the rest, the upper image heap is moved onto the lower one, 0x98000000 to page
    // 0x88000.
    const PhysicalAddress physical = memory_->PhysicalAddressOf(address);
    if (physical != PhysicalAddress{0xFFFFFFFF}) return (0x100000000 + ValueOf(physical)) >> 12;
    return (address >= 0x90000000 ? address - 0x10000000 : address) >> 12;
  }
  void SetOwned(const Block& block, bool owned) {
    const size_t first = RealPage(block.address);
    for (size_t page = first; page < first + block.size / 0x1000; ++page) {
      // Catches both errors: taking a page that some block still owns and giving back one that
      // none does. The size is counted in 4 KiB whatever the heap's page size, so a page of 64 KiB
      // sets 16 flags.
      ASSERT_NE(owners_[page], owned) << std::hex << block.address;
      owners_[page] = owned;
    }
  }

  void Allocate(Random& random) {
    const Range& range = kRanges[random() % std::size(kRanges)];
    Block block = {.heap = memory_->HeapForAddress(range.low), .pattern = ++last_pattern_};
    const uint32_t pages = 1 + random() % range.largest;
    // One block in four is only reserved, and Change may commit its pages later.
    const MemoryAllocation type =
        random() % 4 ? MemoryAllocation::kReserveCommit : MemoryAllocation::kReserve;
    block.size = pages * PageSizeOf(block);
    // Alignments run from 0x1000 to 0x20000, some of them below the page size of the heap.
    if (!block.heap->AllocRange(range.low, range.high, block.size, 0x1000u << random() % 6, type,
                                MemoryProtect::kReadWrite, random() % 2, &block.address)) {
      ++refused_;
      return;
    }
    ASSERT_NO_FATAL_FAILURE(SetOwned(block, true));
    block.is_committed.assign(pages, type != MemoryAllocation::kReserve);
    block.protects.assign(pages, MemoryProtect::kReadWrite);
    Fill(block, 0, pages);
    blocks_.push_back(std::move(block));
  }

  uint64_t* WordOf(const Block& block, uint32_t page) const {
    return memory_->TranslateVirtual<uint64_t>(block.address + page * PageSizeOf(block));
  }
  // Marks each page that can be written with its block and its number: page 2 of pattern 3 gets
  // 0x300000002. Blocks are committed as writable and filled at once, so a committed page always
  // holds its word, even when it is made read-only later.
  void Fill(const Block& block, uint32_t first, uint32_t count) {
    for (uint32_t page = first; page < first + count; ++page) {
      if (!block.is_committed[page] || !AllowsWriting(block.protects[page])) continue;
      *WordOf(block, page) = block.pattern << 32 | page;
    }
  }
  void Check(const Block& block) {
    for (uint32_t page = 0; page < block.is_committed.size(); ++page) {
      if (!block.is_committed[page] || block.protects[page] == MemoryProtect::kNone) continue;
      ASSERT_EQ(*WordOf(block, page), block.pattern << 32 | page) << std::hex << block.address;
    }
  }

  void Change(Block& block, Random& random) {
    const auto pages = static_cast<uint32_t>(block.is_committed.size());
    const uint32_t first = random() % pages;
    const uint32_t count = 1 + random() % (pages - first);
    const uint32_t address = block.address + first * PageSizeOf(block);
    const uint32_t size = count * PageSizeOf(block);
    const auto begin = block.is_committed.begin() + first;
    switch (random() % 3) {
      case 0:
        // The range is reserved already, so this makes no new region and the block can still be
        // released as a whole.
        ASSERT_TRUE(block.heap->AllocFixed(address, size, 0, MemoryAllocation::kCommit,
                                           MemoryProtect::kReadWrite));
        std::fill_n(block.protects.begin() + first, count, MemoryProtect::kReadWrite);
        // Runs while is_committed still has the old flags: pages committed before must have kept
        // their words, and the new ones have none yet. The protections are updated first, so that
        // pages that could not be read until now are checked too.
        ASSERT_NO_FATAL_FAILURE(Check(block));  // committing again keeps the bytes
        std::fill_n(begin, count, true);
        return Fill(block, first, count);
      case 1:
        ASSERT_TRUE(block.heap->Decommit(address, size));
        std::fill_n(begin, count, false);
        return;
      default: {
        const MemoryProtect protect = kProtects[random() % 4];
        // The heap must refuse to protect a range with a page that is not committed.
        const bool expected = std::all_of(begin, begin + count, [](bool it) { return it; });
        ASSERT_EQ(block.heap->Protect(address, size, protect), expected);
        if (expected) std::fill_n(block.protects.begin() + first, count, protect);
      }
    }
  }

  void Release(size_t index) {
    Block& block = blocks_[index];
    // Before the release, after which the pages may go to another block.
    ASSERT_NO_FATAL_FAILURE(Check(block));
    uint32_t size;
    ASSERT_TRUE(block.heap->Release(block.address, &size));
    ASSERT_EQ(size, block.size);
    ASSERT_NO_FATAL_FAILURE(SetOwned(block, false));
    // The order of blocks does not matter, so the last one fills the gap. The block's address is
    // needed up to here, for SetOwned.
    std::swap(block, blocks_.back());
    blocks_.pop_back();
  }

  std::vector<uint32_t> FreePages() {
    std::vector<uint32_t> counts = {memory_->physical_heap()->CountFreePages()};
    for (const Range& range : kRanges) {
      BaseHeap* const heap = memory_->HeapForAddress(range.low);
      // The count from the page table must agree with the one kept up along the way.
      EXPECT_EQ(heap->CountFreePages(), heap->unreserved_page_count());
      counts.push_back(heap->CountFreePages());
    }
    return counts;
  }

  std::vector<bool> owners_;  // by pages of the mapping
  std::vector<Block> blocks_;
  // Counted up before use, so no pattern is 0 and an empty page cannot pass for page 0 of a block.
  uint64_t last_pattern_ = 0;
  int refused_ = 0;
};

TEST_F(AllHeapsTest, KeepBlocksApartAndWhole) {
  const std::vector<uint32_t> free_pages = FreePages();
  Random random(2);
  const int steps = testing::Rounds(20'000, 1'000'000);
  for (int step = 0; step < steps; ++step) {
    SCOPED_TRACE(step);
    const size_t index = blocks_.empty() ? 0 : random() % blocks_.size();
    const uint32_t action = random() % 8;
    // Of eight actions three allocate, two release and three change, so that the number of blocks
    // grows. From 400 on, the allocating ones release instead.
    if (blocks_.empty() || (action < 3 && blocks_.size() < 400)) {
      ASSERT_NO_FATAL_FAILURE(Allocate(random));
    } else if (action < 5) {
      ASSERT_NO_FATAL_FAILURE(Release(index));
    } else {
      ASSERT_NO_FATAL_FAILURE(Change(blocks_[index], random));
    }
  }
  while (!blocks_.empty()) ASSERT_NO_FATAL_FAILURE(Release(blocks_.size() - 1));
  // With every block gone, each heap must have as many free pages as at the start.
  EXPECT_EQ(FreePages(), free_pages);
  // If more than one step in twenty were refused, the test would have worked with too few blocks
  // to mean much.
  EXPECT_LT(refused_, steps / 20);
}

}  // namespace
}  // namespace orvane::memory
