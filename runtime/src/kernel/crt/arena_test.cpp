/*
 * Tests the arena through its public functions, first with chosen sizes whose addresses and counts
 * are known, then with a long random run against a simple model. The fixture puts one arena on a
 * page boundary inside a vector; expected addresses follow from that base, the 576 bytes of books
 * and the 16 bytes before each block. Reading the statistics through Stats also checks the
 * invariants.
 */
#include "kernel/crt/arena.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <random>
#include <vector>

#include "testing/long_tests.h"

namespace orvane::kernel::crt {
namespace {

constexpr size_t kBooks = 576;

class ArenaTest : public ::testing::Test {
 protected:
  // Page-aligned, as guest memory is.
  explicit ArenaTest(size_t size = 4 << 20)
      : memory_(size + 4096),
        base_(memory_.data() + (4096 - reinterpret_cast<uintptr_t>(memory_.data()) % 4096)),
        arena_(o1heapInit(base_, size)) {}

  uint8_t* Allocate(size_t amount) { return static_cast<uint8_t*>(o1heapAllocate(arena_, amount)); }
  uint8_t* Reallocate(uint8_t* block, size_t amount) {
    return static_cast<uint8_t*>(o1heapReallocate(arena_, block, amount));
  }
  ArenaStatistics Stats() {
    EXPECT_TRUE(o1heapCheckInvariants(arena_));
    return o1heapGetStats(arena_);
  }
  // One free fragment covers the arena when its largest block can be had.
  void ExpectEmpty() {
    EXPECT_EQ(Stats().allocated, 0u);
    // Raises the peak and the largest request, so a test has to look at those before.
    void* const largest = o1heapAllocate(arena_, o1heapMaxAllocation(arena_));
    EXPECT_EQ(largest, base_ + kBooks + 16);
    o1heapRelease(arena_, largest);
  }

  // The constructor computes `base_` from `memory_` and `arena_` from `base_`, so this order has
  // to stay.
  std::vector<uint8_t> memory_;
  uint8_t* base_;
  ArenaHeader* arena_;
};

TEST_F(ArenaTest, WantsAlignedMemoryWithRoomForAFragment) {
  EXPECT_EQ(o1heapInit(nullptr, 4096), nullptr);
  EXPECT_EQ(o1heapInit(base_ + 8, 4096), nullptr);
  // One byte short of the books and a unit of 32.
  EXPECT_EQ(o1heapInit(base_, 607), nullptr);
  // Aligned to 16 but not to 32, which is enough. It overwrites the books of `arena_`, which must
  // not be used after this.
  ArenaHeader* const smallest = o1heapInit(base_ + 16, 608);
  ASSERT_NE(smallest, nullptr);
  EXPECT_EQ(o1heapGetStats(smallest).capacity, 32u);
  EXPECT_EQ(o1heapMaxAllocation(smallest), 16u);
  EXPECT_EQ(o1heapAllocate(smallest, 17), nullptr);
  EXPECT_NE(o1heapAllocate(smallest, 16), nullptr);
}

TEST_F(ArenaTest, CountsWhatItGivesAndRefuses) {
  EXPECT_EQ(Stats().capacity, 4'193'728u);
  EXPECT_EQ(Allocate(0), nullptr);
  EXPECT_EQ(Stats().out_of_memory_count, 0u);
  EXPECT_EQ(Allocate(1), base_ + 592);
  EXPECT_EQ(Stats().allocated, 32u);
  o1heapRelease(arena_, base_ + 592);
  o1heapRelease(arena_, nullptr);

  EXPECT_EQ(o1heapMaxAllocation(arena_), 2'097'136u);
  // With its header this is one byte over 2 MiB and would need a fragment of 4 MiB, more than
  // there is.
  EXPECT_EQ(Allocate(2'097'137), nullptr);
  // Has to be refused before the header is added, or the sum would wrap around to 15.
  EXPECT_EQ(Allocate(SIZE_MAX), nullptr);
  const ArenaStatistics stats = Stats();
  EXPECT_EQ(stats.out_of_memory_count, 2u);
  EXPECT_EQ(stats.largest_request, SIZE_MAX);
  EXPECT_EQ(stats.peak_allocated, 32u);
  ExpectEmpty();
}

TEST_F(ArenaTest, JoinsNeighboursInWhateverOrderTheyGo) {
  std::array<int, 3> order = {0, 1, 2};
  do {
    // Fragments of 128, 1024 and 32 bytes in a row. Over the six orders, blocks go with free
    // neighbours on neither side, on one and on both.
    uint8_t* const blocks[] = {Allocate(100), Allocate(1000), Allocate(10)};
    for (int i : order) o1heapRelease(arena_, blocks[i]);
    ExpectEmpty();
  } while (std::ranges::next_permutation(order).found);
}

TEST_F(ArenaTest, ReallocatesInPlaceWhereItCan) {
  uint8_t* const first = Allocate(100);  // 128 bytes with its header
  uint8_t* const second = Allocate(100);
  uint8_t* const third = Allocate(100);
  std::memset(second, 7, 100);
  // 40 bytes and the header fit in 64, so the other 64 become a free fragment.
  EXPECT_EQ(Reallocate(second, 40), second);
  EXPECT_EQ(Stats().allocated, 128u + 64 + 128);
  EXPECT_EQ(Reallocate(second, 100), second) << "into the rest that it left";
  EXPECT_EQ(Reallocate(third, 200), third);

  // Only the room before it is free.
  o1heapRelease(arena_, first);
  // 256 bytes are needed: its own 128 and the 128 that `first` left.
  EXPECT_EQ(Reallocate(second, 200), first);
  // The last byte that shrinking to 40 had to keep. From byte 48 on, the free rest had its own
  // links.
  EXPECT_EQ(first[39], 7);
  EXPECT_EQ(Stats().allocated, 256u + 256);

  // Nothing lies before it and `third` is in use behind it, so it has to move.
  uint8_t* const moved = Reallocate(first, 1000);
  EXPECT_GT(moved, third);
  EXPECT_EQ(moved[0], 7);
  EXPECT_EQ(Reallocate(moved, 4 << 20), nullptr);
  EXPECT_EQ(moved[0], 7) << "a refusal leaves the block alone";
  EXPECT_EQ(Reallocate(moved, 0), nullptr);
  EXPECT_EQ(Reallocate(third, 0), nullptr);
  ExpectEmpty();
}

TEST_F(ArenaTest, TellsBlocksFromOtherPointers) {
  uint8_t* const block = Allocate(100);
  uint8_t* const next = Allocate(100);
  // Makes the caller's bytes pass for a used fragment, which `block + 32` then leads to; its
  // `next` is outside the arena. `block + 16` already fails because it is off the unit boundaries.
  std::memset(block, 0xFF, 100);
  EXPECT_TRUE(IsArenaBlock(arena_, block));
  EXPECT_TRUE(IsArenaBlock(arena_, next));
  EXPECT_FALSE(IsArenaBlock(arena_, block + 16));
  EXPECT_FALSE(IsArenaBlock(arena_, block + 32));
  EXPECT_FALSE(IsArenaBlock(arena_, base_));
  o1heapRelease(arena_, next);
  EXPECT_FALSE(IsArenaBlock(arena_, next));
}

// In a small arena, so that it is often full.
class ArenaModelTest : public ArenaTest {
 protected:
  ArenaModelTest() : ArenaTest(64 << 10) {}

  struct Block {
    uint8_t* address;
    size_t size;
    uint8_t pattern;
  };
  void Fill(Block& block) {
    block.pattern = static_cast<uint8_t>(random_());
    std::memset(block.address, block.pattern, block.size);
  }
  static bool Holds(const Block& block, size_t size) {
    return std::all_of(block.address, block.address + size,
                       [&](uint8_t byte) { return byte == block.pattern; });
  }
  // The limit is a power of two from 1 to 8192, each about equally likely, so small sizes are
  // frequent.
  size_t RandomSize() { return 1 + random_() % (1u << random_() % 14); }

  std::minstd_rand random_;
  std::vector<Block> blocks_;
};

TEST_F(ArenaModelTest, KeepsBlocksApartAndWhole) {
  for (int step = 0; step < testing::Rounds(50'000, 5'000'000); ++step) {
    const size_t index = blocks_.empty() ? 0 : random_() % blocks_.size();
    // About half of the steps allocate, and a quarter each release and reallocate, so the arena
    // fills up until it refuses.
    const uint32_t action = random_() % 4;
    if (blocks_.empty() || action < 2) {
      const size_t size = RandomSize();
      if (uint8_t* const address = Allocate(size)) {
        ASSERT_EQ(reinterpret_cast<uintptr_t>(address) % 16, 0u);
        ASSERT_LE(address + size, base_ + (64 << 10));
        blocks_.push_back({address, size, 0});
        Fill(blocks_.back());
      }
    } else if (action == 2) {
      ASSERT_TRUE(Holds(blocks_[index], blocks_[index].size));
      o1heapRelease(arena_, blocks_[index].address);
      blocks_[index] = blocks_.back();
      blocks_.pop_back();
    } else {
      Block& block = blocks_[index];
      const size_t size = RandomSize();
      if (uint8_t* const address = Reallocate(block.address, size)) {
        block.address = address;
        // What both sizes share must have survived, checked before the block gets a new pattern.
        ASSERT_TRUE(Holds(block, std::min(size, block.size)));
        block.size = size;
        Fill(block);
      }
      // After a refusal this shows that the old block is untouched.
      ASSERT_TRUE(Holds(block, block.size));
    }
    uint64_t allocated = 0;
    // The rounding of FragmentSizeFor, worked out from the model alone.
    for (const Block& block : blocks_) allocated += std::bit_ceil(block.size + 16);
    ASSERT_EQ(Stats().allocated, allocated);
  }
  for (const Block& block : blocks_) {
    EXPECT_TRUE(Holds(block, block.size));
    o1heapRelease(arena_, block.address);
  }
  ExpectEmpty();
}

}  // namespace
}  // namespace orvane::kernel::crt
