/*
 * Checks the guest memory map from outside: how its views alias, how addresses translate, which
 * blocks exist from the start, and how system allocations and function tables come and go. The
 * tests on the fixture use its memory_, while the configuration test builds its own Memory objects
 * because it changes a setting before initialization. Many checks run over tables whose rows carry
 * __LINE__, so that a failure names its row. Tests that allocate give the memory back before they
 * end.
 */
#include <orvane/core/cvar_declare.h>
#include <orvane/system/memory.h>

#include <array>
#include <cstring>

#include "testing/guest_memory_test.h"

ORVANE_CVAR_DECLARE(bool, protect_zero);

namespace orvane::memory {
namespace {

using MemoryTest = GuestMemoryTest;

constexpr auto kBoth = MemoryAllocation::kReserveCommit;
constexpr auto kReadWrite = MemoryProtect::kReadWrite;

// Writes through one view and reads through another. The offsets count host bytes and need 64
// bits, because the physical view starts beyond 4 GB.
TEST_F(MemoryTest, ShowsTheSameBytesThroughItsViews) {
  uint8_t* const base = memory_->virtual_membase();
  struct Case {
    int line;
    uint64_t written;  // from the host address of guest address 0
    uint64_t read;
  };
  const Case cases[] = {
      {__LINE__, 0x80000010, 0x90000010},  {__LINE__, 0xA0001000, 0xC0001000},
      {__LINE__, 0xA0001000, 0x7F001000},  {__LINE__, 0xA0001000, 0xE0001000},
      {__LINE__, 0xA0001000, 0x100001000}, {__LINE__, 0xBFFFFFFF, 0x11FFFFFFF},
      {__LINE__, 0xE1234567, 0x101234567},
  };
  uint8_t value = 0;
  for (const Case& c : cases) {
    // Each row writes a new number, starting at 1. Four rows share physical byte 0x1000, so a
    // repeated value could pass on what an earlier row had left there.
    base[c.written] = ++value;
    EXPECT_EQ(base[c.read], value) << "line " << c.line;
  }
}

TEST_F(MemoryTest, TranslatesAddresses) {
  BaseHeap* const none = nullptr;
  constexpr uint32_t kNotPhysical = 0xFFFFFFFF;
  struct Case {
    int line;
    uint32_t address;
    BaseHeap* heap;
    uint64_t host_offset;
    uint32_t physical;
  };
  // The window at 0xE0000000 is shifted by one 4 KB page in host and physical memory. Its last
  // address, 0xFFCFFFFF, therefore lies at host offset 0xFFD00FFF and physical address 0x1FD00FFF.
  // Addresses without a heap are translated without the shift.
  const Case cases[] = {
      {__LINE__, 0, memory_->HeapForType(false, 0x1000), 0, kNotPhysical},
      {__LINE__, 0x3FFFFFFF, memory_->HeapForType(false, 0x1000), 0x3FFFFFFF, kNotPhysical},
      {__LINE__, 0x40000000, memory_->HeapForType(false, 0x10000), 0x40000000, kNotPhysical},
      {__LINE__, 0x7EFFFFFF, memory_->HeapForType(false, 0x1000000), 0x7EFFFFFF, kNotPhysical},
      {__LINE__, 0x7F800000, none, 0x7F800000, kNotPhysical},
      {__LINE__, 0xA0000100, memory_->HeapForType(true, 0x10000), 0xA0000100, 0x100},
      {__LINE__, 0xDFFFFFFF, memory_->HeapForType(true, 0x1000000), 0xDFFFFFFF, 0x1FFFFFFF},
      {__LINE__, 0xE0000000, memory_->HeapForType(true, 0x1000), 0xE0001000, 0x1000},
      {__LINE__, 0xFFCFFFFF, memory_->HeapForType(true, 0x1000), 0xFFD00FFF, 0x1FD00FFF},
      {__LINE__, 0xFFD00000, none, 0xFFD00000, kNotPhysical},
      {__LINE__, 0xFFFFFFFF, none, 0xFFFFFFFF, kNotPhysical},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(memory_->HeapForAddress(c.address), c.heap) << "line " << c.line;
    uint8_t* const host = memory_->TranslateVirtual(c.address);
    EXPECT_EQ(host, memory_->virtual_membase() + c.host_offset) << "line " << c.line;
    // Without a heap the way back is ambiguous: guest 0xFFD00000 gets host offset 0xFFD00000, but
    // so does guest 0xFFCFF000 after its shift by 0x1000.
    if (c.heap) {
      EXPECT_EQ(memory_->HostToGuest(host), c.address) << "line " << c.line;
    }
    EXPECT_EQ(ValueOf(memory_->PhysicalAddressOf(c.address)), c.physical) << "line " << c.line;
    if (c.physical != kNotPhysical) {
      EXPECT_EQ(memory_->TranslatePhysical(PhysicalAddress{c.physical}),
                memory_->physical_membase() + c.physical)
          << "line " << c.line;
    }
  }
}

TEST_F(MemoryTest, KnowsWhichRangesAreInOnePiece) {
  struct Case {
    int line;
    uint32_t address;
    uint64_t length;
    bool expected;
  };
  // A range may cross from one window into the next if the host bytes are adjacent, as at
  // 0xA0000000. At 0xE0000000 the shift leaves a gap of 0x1000. An empty range still needs a valid
  // start, and the last row has a length that would become 0 in 32 bits.
  const Case cases[] = {
      {__LINE__, 0, 0x7F000000, true},
      {__LINE__, 0, 0x7F000001, false},
      {__LINE__, 0x7F000000, 0, false},
      {__LINE__, 0x9FFFFFFF, 2, true},
      {__LINE__, 0xDFFFFFFF, 1, true},
      {__LINE__, 0xDFFFFFFF, 2, false},  // the host addresses do not follow each other
      {__LINE__, 0xE0000000, 0x1FD00000, true},
      {__LINE__, 0xFFCFFFFF, 2, false},
      {__LINE__, 0xFFFFFFFF, 1, false},
      {__LINE__, 0x80000000, 0x100000000, false},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(memory_->IsGuestRange(c.address, c.length), c.expected) << "line " << c.line;
  }
}

TEST_F(MemoryTest, StartsWithItsFixedBlocks) {
  struct Case {
    int line;
    BaseHeap* heap;
    uint32_t address, size, state;
    MemoryProtect protect;
  };
  // The block at physical 0x1FCB0000 ends at 0x1FFF0000, exactly where another one begins, yet
  // each must be reported as its own region. It also appears in the window at 0xA0000000, as
  // 0xBFCB0000.
  const Case cases[] = {
      {__LINE__, memory_->HeapForAddress(0), 0, 0x10000, 3, MemoryProtect::kNone},
      {__LINE__, memory_->physical_heap(), 0x1FFF0000, 0x10000, 1, MemoryProtect::kNone},
      {__LINE__, memory_->physical_heap(), 0, 0x1000000, 3, kReadWrite},
      {__LINE__, memory_->HeapForAddress(0xC0000000), 0xC0000000, 0x1000000, 3, kReadWrite},
      {__LINE__, memory_->HeapForAddress(0xA0000000), 0xBFCB0000, 0x340000, 1,
       MemoryProtect::kNone},
      {__LINE__, memory_->physical_heap(), 0x1FCB0000, 0x340000, 1, MemoryProtect::kNone},
      {__LINE__, memory_->HeapForAddress(0x80000000), 0x80000000, 0x40000, 3, kReadWrite},
  };
  for (const Case& c : cases) {
    HeapRegionInfo info;
    // The checks below read info, so a failed query has to end the test here.
    ASSERT_TRUE(c.heap->QueryRegionInfo(c.address, &info)) << "line " << c.line;
    EXPECT_EQ(info.allocation_base, c.address) << "line " << c.line;
    EXPECT_EQ(info.region_size, c.size) << "line " << c.line;
    EXPECT_EQ(info.state, c.state) << "line " << c.line;
    EXPECT_EQ(info.protect, c.protect) << "line " << c.line;
  }
  EXPECT_EQ(LoadBigEndian<uint32_t>(memory_->TranslateVirtual(0x8000001C)), 0x2A6E3F38u);
  // Byte 0xFFFF is the last one of the closed block at 0. The volatile access keeps the compiler
  // from dropping a read whose result is unused.
  EXPECT_DEATH(*static_cast<volatile uint8_t*>(memory_->TranslateVirtual(0xFFFF)), "");
}

TEST(MemoryConfiguration, TheZeroPageMayBeOpen) {
  // Has to be set before Initialize, which sets up the block at address 0.
  cvars::protect_zero() = false;
  Memory memory;
  const bool initialized = memory.Initialize();
  // Restored before the first assertion, because a failing ASSERT leaves the function and later
  // tests would then run with the block open.
  cvars::protect_zero() = true;
  ASSERT_TRUE(initialized);
  EXPECT_EQ(*memory.TranslateVirtual<uint64_t>(0xFFF8), 0u);
  // The first Memory is still alive and holds the registered handler, so this one cannot install
  // its own.
  Memory second;
  EXPECT_FALSE(second.Initialize()) << "one handler of faults for the whole process";
}

TEST_F(MemoryTest, AllocatesZeroedSystemRecords) {
  const uint32_t first = memory_->SystemAlloc(100, 32);
  EXPECT_EQ(first, 0x30000000u);
  // Dirties the record so that the zeros read after the second allocation must come from clearing.
  // The same address has to return, or the check would look at other memory.
  std::memset(memory_->TranslateVirtual(first), 0xEE, 100);
  memory_->SystemFree(first);
  const uint32_t again = memory_->SystemAlloc(100, 32);
  EXPECT_EQ(again, first);
  EXPECT_EQ(*memory_->TranslateVirtual<uint64_t>(again), 0u);
  memory_->SystemFree(again);

  const uint32_t physical = memory_->SystemAlloc(100, 256, SystemHeap::kPhysical);
  // Guest 0xFFCAE000 is physical 0x1FCAF000 because of the window's shift, which is the 4 KB page
  // directly below the block at 0x1FCB0000.
  EXPECT_EQ(physical, 0xFFCAE000u) << "the highest page below the block of the start";
  memory_->SystemFree(physical);
  // A size this close to 4 GB must fail with 0 rather than wrap to a small one when it is rounded
  // up.
  EXPECT_EQ(memory_->SystemAlloc(0xFFFFFFFF, 4), 0u);
  // Freeing 0, or an address where no block was allocated, must return without harm.
  memory_->SystemFree(0);
  memory_->SystemFree(0x7F000000);
}

TEST_F(MemoryTest, FindsWords) {
  const uint32_t block = memory_->SystemAlloc(0x1000, 0);
  const std::array<uint32_t, 2> words = {0x11223344, 0x55667788};
  // The words are copied in host order, so the search compares them without swapping bytes.
  std::memcpy(memory_->TranslateVirtual(block + 0x100), words.data(), sizeof words);
  EXPECT_EQ(memory_->SearchWords(block, block + 0x1000, words), block + 0x100);
  // The end limits where a match may start, not where it ends: the second word lies at block +
  // 0x104, outside the range, and the match still counts. With the end at block + 0x100 it does
  // not.
  EXPECT_EQ(memory_->SearchWords(block, block + 0x104, words), block + 0x100);
  EXPECT_EQ(memory_->SearchWords(block, block + 0x100, words), 0u);
  // A reversed range, an empty pattern and a range at the very top of the address space all give
  // 0, the last without wrapping round.
  EXPECT_EQ(memory_->SearchWords(block + 0x1000, block, words), 0u);
  EXPECT_EQ(memory_->SearchWords(block, block + 0x1000, {}), 0u);
  EXPECT_EQ(memory_->SearchWords(0xFFFFFFFC, 0xFFFFFFFF, words), 0u);
  memory_->SystemFree(block);
}

TEST_F(MemoryTest, SumsWhatHeapsHold) {
  BaseHeap* const heaps[] = {memory_->HeapForType(true, 0x1000),
                             memory_->HeapForType(true, 0x10000),
                             memory_->HeapForType(true, 0x1000000)};
  const Memory::HeapStatistics sum = Memory::SumHeapStatistics(heaps);
  // Counts add up pages of different sizes: none in the 4 KB heap, 0x34 of 64 KB for the block of
  // 0x340000 bytes, and one of 16 MB.
  EXPECT_EQ(sum.reserved_pages, 0u + 0x34 + 1);
  EXPECT_EQ(sum.unreserved_pages, 0x1FD00u + 0x2000 - 0x34 + 32 - 1);
  EXPECT_EQ(sum.reserved_bytes, 0x340000u + 0x1000000);
  // Unlike the counts above, this one is in units of 4 KB, so 0x1340000 bytes make 0x1340 pages.
  EXPECT_EQ(sum.used_pages, sum.reserved_bytes / 4096);
}

// The table starts where the image ends, at 0x82000000 + 0xD20000. Each 4 bytes of code get an
// 8-byte host pointer, and 0x10000 bytes beyond the code are covered too: (0x727A00 + 0x10000) * 2
// = 0xE6F400.
TEST_F(MemoryTest, KeepsFunctionTablesBehindTheImage) {
  constexpr uint32_t kCode = 0x82180000, kCodeSize = 0x727A00, kTable = 0x82D20000;
  const auto initialize = [&] {
    return memory_->InitializeFunctionTable(kCode, kCodeSize, 0x82000000, 0xD20000);
  };
  EXPECT_FALSE(memory_->HasFunctionTables());
  ASSERT_TRUE(initialize());
  EXPECT_FALSE(initialize()) << "its place is taken";
  uint32_t size;
  EXPECT_TRUE(memory_->HeapForAddress(kTable)->QuerySize(kTable, &size));
  EXPECT_EQ(size, 0xE70000u) << "0xE6F400 bytes, in whole pages";

  int function;
  struct Case {
    int line;
    uint32_t address;
    uint32_t slot;  // 0: refused
  };
  // The slot is kTable plus twice the distance from kCode. Refused are addresses off a 4-byte
  // boundary, below the code, or past the extra 0x10000 bytes.
  const Case cases[] = {
      {__LINE__, kCode, kTable},
      {__LINE__, kCode + 4, kTable + 8},
      {__LINE__, kCode + 2, 0},
      {__LINE__, kCode - 4, 0},
      {__LINE__, kCode + kCodeSize + 0xFFFC, kTable + 0xE6F400 - 8},
      {__LINE__, kCode + kCodeSize + 0x10000, 0},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(memory_->SetFunctionTableEntry(c.address, &function), c.slot != 0) << c.line;
    if (c.slot) {
      EXPECT_EQ(*memory_->TranslateVirtual<int*>(c.slot), &function) << c.line;
    }
  }
  // A null function is accepted and clears the slot.
  EXPECT_TRUE(memory_->SetFunctionTableEntry(kCode, nullptr));
  EXPECT_EQ(*memory_->TranslateVirtual<void*>(kTable), nullptr);

  EXPECT_TRUE(memory_->TouchesFunctionTable(kTable + 0xE6F3FF, 1));
  // The allocation runs on to 0xE70000, but the bytes added by rounding do not count as table.
  EXPECT_FALSE(memory_->TouchesFunctionTable(kTable + 0xE6F400, 1));
  EXPECT_FALSE(memory_->TouchesFunctionTable(0x82000000, 0xD20000));
  // 0x92000000 shows the same memory as 0x82000000, and the one byte beyond 0xD20000 reaches the
  // first byte of the table.
  EXPECT_TRUE(memory_->TouchesFunctionTable(0x92000000, 0xD20001)) << "the same memory";

  // A table is found by the exact start of its code, not by an address inside it.
  EXPECT_FALSE(memory_->DestroyFunctionTable(kCode + 4));
  EXPECT_TRUE(memory_->DestroyFunctionTable(kCode));
  EXPECT_FALSE(memory_->HasFunctionTables());
  // Doubling this size overflows 32 bits. The refusal must also leave nothing allocated, since the
  // next call needs the same place.
  EXPECT_FALSE(memory_->InitializeFunctionTable(kCode, 0xFFFFFFFF, 0x82000000, 0xD20000));
  ASSERT_TRUE(initialize()) << "the memory was given back";
  EXPECT_TRUE(memory_->DestroyFunctionTable(kCode));
}

}  // namespace
}  // namespace orvane::memory
