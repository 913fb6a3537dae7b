/*
 * Checks the heap that serves the guest C runtime, first through its host methods and then through
 * the functions guest code calls. The fixture gives each case its own guest memory and a heap that
 * is unusable until Init binds it to that memory. From there the cases go through allocation,
 * freeing, zeroing and growth by further segments. The last case uses a separate heap that
 * InitGuestHeap sets up.
 */
#include <orvane/kernel/crt/heap.h>
#include <orvane/system/memory.h>

#include <algorithm>
#include <cstring>

#include "testing/captured_log.h"
#include "testing/guest_memory_test.h"

namespace orvane::kernel::crt {
namespace {

class OrvaneHeapTest : public ::testing::Test {
 protected:
  OrvaneHeapTest() { EXPECT_TRUE(memory_.Initialize()); }

  // Where the first block of a segment lies in it.
  static constexpr uint32_t kFirstBlock = 608;

  // The range is half open: from 10 to 100 covers bytes 10 to 99 of the block.
  bool Holds(uint32_t address, uint32_t from, uint32_t to, uint8_t value) const {
    const uint8_t* const bytes = memory_.TranslateVirtual(address);
    return std::all_of(bytes + from, bytes + to, [&](uint8_t byte) { return byte == value; });
  }

  // Declared before heap_, so it is destroyed after the heap that was given its address.
  memory::Memory memory_;
  OrvaneHeap heap_;
};

TEST_F(OrvaneHeapTest, ServesNothingBeforeItsStart) {
  EXPECT_EQ(heap_.Alloc(16, false), 0u);
  heap_.Free(0x1000);
  EXPECT_EQ(heap_.Size(0x1000), OrvaneHeap::kNoSize);
  EXPECT_EQ(heap_.Realloc(0x1000, 16, false), 0u);
  EXPECT_FALSE(heap_.Init(1 << 20, nullptr));
}

TEST_F(OrvaneHeapTest, HandsOutBlocks) {
  ASSERT_TRUE(heap_.Init(1 << 20, &memory_));
  // A request for 1 MB still gets a segment of 4 MB, of which 576 bytes do not count as capacity.
  EXPECT_EQ(heap_.GetStats().capacity, (4u << 20) - 576) << "the smallest segment";
  const uint32_t block = heap_.Alloc(16, false);
  uint32_t segment;
  ASSERT_TRUE(memory_.HeapForAddress(block)->QuerySize(block, &segment));
  EXPECT_EQ(segment, 4u << 20);
  EXPECT_EQ(block % 4096, kFirstBlock);
  EXPECT_EQ(heap_.Size(block), 16u);
  // An empty request gets a real block, counted as one byte, so that its address can be told from
  // failure.
  const uint32_t empty = heap_.Alloc(0, false);
  EXPECT_EQ(heap_.Size(empty), 1u);
  EXPECT_TRUE(heap_.Contains(empty));
  EXPECT_FALSE(heap_.Contains(0x10000));

  // None of these is the start of a live block: null, a foreign address, the end of the block's
  // data and the start of its segment. Freeing them must change nothing.
  heap_.Free(0);
  heap_.Free(0x10000);
  heap_.Free(block + 16);
  heap_.Free(block - kFirstBlock);
  EXPECT_EQ(heap_.Size(block), 16u);
  heap_.Free(block);
  heap_.Free(block);
  EXPECT_EQ(heap_.Size(block), OrvaneHeap::kNoSize);
  heap_.Free(empty);
  EXPECT_EQ(heap_.GetStats().allocated, 0u);
}

TEST_F(OrvaneHeapTest, ZeroesWhatIsNew) {
  ASSERT_TRUE(heap_.Init(1 << 20, &memory_));
  const uint32_t dirty = heap_.Alloc(1000, false);
  // Leaves a pattern behind, so that the next block at this address is zero only if the heap
  // clears it.
  memory_.FillGuest(dirty, 1000, 0xEE);
  heap_.Free(dirty);
  uint32_t block = heap_.Realloc(0, 10, true);
  EXPECT_EQ(block, dirty);
  EXPECT_TRUE(Holds(block, 0, 10, 0));
  memory_.FillGuest(block, 10, 7);
  // Growing from 10 to 100 bytes keeps bytes 0 to 9 and clears just the new ones, 10 to 99.
  block = heap_.Realloc(block, 100, true);
  EXPECT_TRUE(Holds(block, 0, 10, 7));
  EXPECT_TRUE(Holds(block, 10, 100, 0));
  EXPECT_EQ(heap_.Size(block), 100u);
  const uint32_t other = heap_.Realloc(block + 32, 5, false);
  EXPECT_NE(other, 0u) << "an unknown address is a new allocation";
  EXPECT_EQ(heap_.Size(block), 100u);
}

TEST_F(OrvaneHeapTest, GrowsByWhatTheBlockNeeds) {
  const testing::CapturedLog log(log::krnl_category());
  ASSERT_TRUE(heap_.Init(256 << 20, &memory_));
  EXPECT_EQ(log.lines().back(),
            "info: orvanecrt_heap: initialized with 1 segment(s), capacity=255MB");
  memory::BaseHeap& small_pages = *memory_.HeapForType(false, 4096);
  const uint32_t free_pages = small_pages.CountFreePages();

  const uint32_t large = heap_.Alloc(200 << 20, false);
  EXPECT_NE(large, 0u);
  // 200 MB would be less than the first segment's capacity, yet the heap takes 256 MB and one page
  // more: 65536 + 1 pages.
  EXPECT_EQ(free_pages - small_pages.CountFreePages(), (256u << 20) / 4096 + 1);
  // The last two sizes would wrap round 32 bits if 16 bytes were added. A failed Realloc must
  // leave the old block as it was.
  for (const uint32_t too_large : {400u << 20, 0xFFFFFFF0u, 0xFFFFFFFFu}) {
    EXPECT_EQ(heap_.Alloc(too_large, true), 0u);
    EXPECT_EQ(heap_.Realloc(large, too_large, true), 0u);
  }
  EXPECT_EQ(free_pages - small_pages.CountFreePages(), (256u << 20) / 4096 + 1) << "no more";
  EXPECT_EQ(heap_.Size(large), 200u << 20);

  // Blocks may move between segments.
  uint32_t block = heap_.Alloc(100 << 20, false);
  memory_.FillGuest(block, 16, 9);
  heap_.Free(large);
  block = heap_.Realloc(block, 150 << 20, false);
  EXPECT_TRUE(Holds(block, 0, 16, 9));
  heap_.Free(block);
  EXPECT_EQ(heap_.GetStats().allocated, 0u);
}

TEST_F(OrvaneHeapTest, AnswersGuestCode) {
  ASSERT_TRUE(InitGuestHeap(1, &memory_));
  PPCContext ctx = {};
  const auto call = [&](PPCFunc* function, uint64_t r4, uint64_t r5, uint64_t r6 = 0) {
    // The upper half is filled too, so the comparisons show that a result replaces the whole
    // register.
    ctx.r3 = 0xFFFFFFFF12345678;
    ctx.r4 = r4;
    ctx.r5 = r5;
    ctx.r6 = r6;
    function(ctx, memory_.virtual_membase());
    return ctx.r3;
  };
  const uint64_t block = call(orvanecrt_RtlAllocateHeap, 8, 100);
  EXPECT_EQ(block % 4096, kFirstBlock);
  EXPECT_TRUE(Holds(static_cast<uint32_t>(block), 0, 100, 0));
  EXPECT_EQ(call(orvanecrt_RtlSizeHeap, 0, block), 100u);
  EXPECT_EQ(call(orvanecrt_RtlReAllocateHeap, 0, block, 50), block);
  EXPECT_EQ(call(orvanecrt_RtlSizeHeap, 0, block), 50u);
  EXPECT_EQ(call(orvanecrt_RtlFreeHeap, 0, block), 1u);
  // A second free reports success as well; what tells that the block is gone is the size.
  EXPECT_EQ(call(orvanecrt_RtlFreeHeap, 0, block), 1u);
  EXPECT_EQ(call(orvanecrt_RtlSizeHeap, 0, block), 0xFFFFFFFFu);
}

}  // namespace
}  // namespace orvane::kernel::crt
