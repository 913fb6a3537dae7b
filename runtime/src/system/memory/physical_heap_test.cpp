/*
 * Tests how several windows share one parent heap. The fixture builds a parent of 512 MiB and
 * three windows with pages of 64 KiB, 16 MiB and 4 KiB, whose tables are separate from those of
 * memory_ while their addresses lead to the same host pages. The tests allocate, protect and
 * release through one window and look at what the parent and the other windows make of it. At the
 * end the destructor counts the parent's free pages, so a block that is not released fails its
 * test.
 */
#include <gmock/gmock.h>
#include <orvane/core/log.h>
#include <orvane/platform/host_memory.h>
#include <orvane/system/physical_heap.h>

#include <cstring>

#include "testing/captured_log.h"
#include "testing/guest_memory_test.h"

namespace orvane::memory {
namespace {

constexpr auto kReserve = MemoryAllocation::kReserve;
constexpr auto kCommit = MemoryAllocation::kCommit;
constexpr auto kBoth = MemoryAllocation::kReserveCommit;
constexpr auto kRead = MemoryProtect::kRead;
constexpr auto kReadWrite = MemoryProtect::kReadWrite;

// Three windows of their own, with nothing allocated, over the host pages of guest memory.
class PhysicalHeapTest : public GuestMemoryTest {
 protected:
  PhysicalHeapTest() {
    constexpr auto kPhysical = HeapType::kPhysical;
    Memory* const memory = memory_.get();
    uint8_t* const base = memory->virtual_membase();
    parent_.Initialize(memory, memory->physical_membase(), kPhysical, 0, 0x20000000, 0x1000);
    medium_.Initialize(memory, base, kPhysical, 0xA0000000, 0x20000000, 0x10000, &parent_);
    large_.Initialize(memory, base, kPhysical, 0xC0000000, 0x20000000, 0x1000000, &parent_);
    // This window is shifted by one page: 0xE0000000 shows physical 0x1000, and its last page
    // 0xFFCFF000 shows 0x1FD00000.
    small_.Initialize(memory, base, kPhysical, 0xE0000000, 0x1FD00000, 0x1000, &parent_);
  }
  ~PhysicalHeapTest() override {
    EXPECT_EQ(parent_.CountFreePages(), parent_.TotalPageCount() - leaked_);
  }

  VirtualHeap parent_;
  PhysicalHeap medium_, large_, small_;
  uint32_t leaked_ = 0;
};

TEST_F(PhysicalHeapTest, TakesEveryBlockFromItsParent) {
  struct Case {
    int line;
    PhysicalHeap* heap;
    uint32_t size, alignment;
    uint32_t address, physical;
  };
  // The parent is empty in each case, so the block is the highest that fits. In the small window
  // 0x3000 bytes must end at physical 0x1FD00FFF, so they begin at 0x1FCFE000, which shows at
  // 0xFFCFD000.
  const Case cases[] = {
      {__LINE__, &medium_, 1, 0, 0xBFFF0000, 0x1FFF0000},
      {__LINE__, &large_, 1, 0, 0xDF000000, 0x1F000000},
      // The window ends before physical memory does.
      {__LINE__, &small_, 1, 0, 0xFFCFF000, 0x1FD00000},
      {__LINE__, &small_, 0x3000, 0, 0xFFCFD000, 0x1FCFE000},
      {__LINE__, &small_, 1, 0x10000, 0xFFCFF000, 0x1FD00000},
      {__LINE__, &small_, 1, 0x1000000, 0xFEFFF000, 0x1F000000},
      // A block is as large as it was asked to be, however it is aligned.
      {__LINE__, &medium_, 0x10000, 0x100000, 0xBFF00000, 0x1FF00000},
  };
  for (const Case& c : cases) {
    uint32_t address, size;
    ASSERT_TRUE(c.heap->Alloc(c.size, c.alignment, kBoth, kReadWrite, false, &address)) << c.line;
    EXPECT_EQ(address, c.address) << "line " << c.line;
    EXPECT_EQ(ValueOf(c.heap->PhysicalAddressOf(address)), c.physical) << "line " << c.line;
    EXPECT_TRUE(c.heap->QuerySize(address, &size));
    EXPECT_EQ(parent_.CountFreePages(), parent_.TotalPageCount() - size / 0x1000) << c.line;
    EXPECT_TRUE(c.heap->Release(address)) << "line " << c.line;
  }
  uint32_t address;
  ASSERT_TRUE(small_.AllocRange(0, 0xFFFFFFFF, 1, 0, kReserve, kReadWrite, false, &address));
  EXPECT_EQ(address, 0xE0000000u) << "page 0 lies before the window";
  EXPECT_TRUE(small_.Release(address));
  EXPECT_FALSE(small_.AllocRange(0, 0xDFFFFFFF, 1, 0, kBoth, kReadWrite, false, &address));
  // Rounded up to 64 KiB pages the size is 4 GiB, which must be refused and not wrap to 0.
  EXPECT_FALSE(medium_.Alloc(0xFFFFFFFF, 0, kBoth, kReadWrite, false, &address));
}

TEST_F(PhysicalHeapTest, GivesNoPageOutTwice) {
  ASSERT_TRUE(medium_.AllocFixed(0xA4000000, 0x10000, 0, kBoth, kReadWrite));
  // Physical 0x4001000, the second of the block's 16 parent pages.
  EXPECT_FALSE(small_.AllocFixed(0xE4000000, 0x1000, 0, kBoth, kReadWrite));
  EXPECT_FALSE(small_.AllocFixed(0xE4000000, 0x1000, 0, kCommit, kReadWrite));
  EXPECT_FALSE(large_.AllocFixed(0xC4000000, 1, 0, kReserve, kReadWrite));
  // The address shows physical 0x4000000, where the block begins, but small_ has no block there.
  EXPECT_FALSE(small_.Release(0xE3FFF000)) << "another window's block";
  EXPECT_FALSE(medium_.AllocFixed(0xA4000000, 0x10000, 0, kReserve, kReadWrite));
  // kCommit over the block and the free page behind it extends the block to physical 0x401FFFF, so
  // 0xE401F000, which shows 0x4020000, stays free.
  EXPECT_TRUE(medium_.AllocFixed(0xA4000000, 0x20000, 0, kCommit, kReadWrite)) << "grows";
  EXPECT_TRUE(small_.AllocFixed(0xE401F000, 0x1000, 0, kBoth, kReadWrite)) << "beside it";
  EXPECT_TRUE(small_.Release(0xE401F000));
  EXPECT_TRUE(medium_.Release(0xA4000000));
  EXPECT_FALSE(medium_.Release(0xA4000000));
}

TEST_F(PhysicalHeapTest, ReleasesNoOtherWindowsPages) {
  // What is left of a block whose first page went to another one, which is gone.
  ASSERT_TRUE(medium_.AllocFixed(0xA4010000, 0x20000, 0, kReserve, kReadWrite));
  // Takes over the page at 0xA4010000, so after the release the first block is left with the one
  // at 0xA4020000, physical 0x4020000.
  ASSERT_TRUE(medium_.AllocFixed(0xA4000000, 0x20000, 0, kBoth, kReadWrite));
  ASSERT_TRUE(medium_.Release(0xA4000000));
  // A block of another window that begins where the first one did.
  ASSERT_TRUE(small_.AllocFixed(0xE400F000, 0x1000, 0, kBoth, kReadWrite));
  ASSERT_TRUE(small_.Release(0xE400F000));
  EXPECT_FALSE(small_.AllocFixed(0xE401F000, 0x1000, 0, kBoth, kReadWrite)) << "still taken";
  // The rest still answers to the address where its block began, though that page is free by now.
  EXPECT_TRUE(medium_.Release(0xA4010000));
}

TEST_F(PhysicalHeapTest, GivesBackWhatItCannotUse) {
  PhysicalHeap nowhere;  // the host has no memory for it
  nowhere.Initialize(memory_.get(), nullptr, HeapType::kPhysical, 0xA0000000, 0x20000000, 0x10000,
                     &parent_);
  uint32_t address;
  // The parent finds room, but the pin fails without host memory, and AllocRange must hand the
  // pages back. AllocFixed pins first and does not get as far as taking from the parent.
  EXPECT_FALSE(nowhere.Alloc(0x10000, 0, kBoth, kReadWrite, false, &address));
  EXPECT_FALSE(nowhere.AllocFixed(0xA0010000, 0x10000, 0, kBoth, kReadWrite));
  EXPECT_EQ(nowhere.CountFreePages(), nowhere.TotalPageCount());
}

TEST_F(PhysicalHeapTest, KeepsThePhysicalViewOpen) {
  ASSERT_TRUE(medium_.AllocFixed(0xA4000000, 0x10000, 0, kBoth, kReadWrite));
  MemoryProtect old;
  ASSERT_TRUE(medium_.Protect(0xA4000000, 0x10000, kRead, &old));
  EXPECT_EQ(old, kReadWrite);
  EXPECT_TRUE(medium_.Protect(0xA4000000, 0x10000, MemoryProtect::kNone, &old));
  EXPECT_EQ(old, kRead);
  // The parent's table records the protection, yet the host's physical view stays writable.
  EXPECT_TRUE(parent_.QueryProtect(0x4000000, &old));
  EXPECT_EQ(old, MemoryProtect::kNone);
  *memory_->TranslatePhysical(PhysicalAddress{0x4000000}) = 1;  // as the GPU does
  EXPECT_DEATH(*static_cast<volatile uint8_t*>(memory_->TranslateVirtual(0xA4000000)), "");
  EXPECT_TRUE(medium_.Release(0xA4000000));
}

TEST_F(PhysicalHeapTest, SaysWhatItRefusesOrCannotAlign) {
  using ::testing::StartsWith;
  const testing::CapturedLog log(log::sys_category(), LogLevel::kWarn);
  uint32_t address;
  // In the shifted window 0x1FCF0000 is the highest aligned physical address with room for 0x2000
  // bytes. It shows at 0xFFCEF000, hence the warning.
  ASSERT_TRUE(small_.Alloc(0x2000, 0x10000, kBoth, kReadWrite, true, &address));
  EXPECT_FALSE(small_.Release(address + 0x1000));
  EXPECT_TRUE(small_.Release(address));
  EXPECT_FALSE(small_.Protect(address, 0x1000, kRead));
  EXPECT_THAT(log.lines(),
              ::testing::IsSupersetOf(
                  {StartsWith("warning: BaseHeap::AllocFixed clamping alignment from 00010000"),
                   StartsWith("error: PhysicalHeap::Release failed due to parent heap failure"),
                   StartsWith("error: PhysicalHeap::Protect failed due to parent heap failure")}));
}

}  // namespace
}  // namespace orvane::memory
