/*
 * Checks on real guest memory how images, the start block and function tables keep out of each
 * other's way. An image in the heap at 0x80000000 or the one at 0x90000000 displaces the same
 * start block, which has to be back once the last image in its range is released.
 */
#include <orvane/core/endian.h>
#include <orvane/system/image_memory.h>

#include <algorithm>

#include "testing/guest_memory_test.h"

namespace orvane::runtime {
namespace {

class ImageMemoryTest : public memory::GuestMemoryTest {
 protected:
  static bool HasStartBlock() {
    memory::HeapRegionInfo region;
    // The word from the block's contents matters too, since an image of the same size could lie
    // there.
    return memory_->HeapForAddress(0x80000000)->QueryRegionInfo(0x80000000, &region) &&
           region.state == 3 && region.allocation_size == 0x40000 &&
           LoadBigEndian<uint32_t>(memory_->TranslateVirtual(0x8000001C)) == 0x2A6E3F38;
  }
};

TEST_F(ImageMemoryTest, TakesThePlaceOfTheStartBlockForAWhile) {
  ASSERT_TRUE(HasStartBlock());
  for (const uint32_t address : {0x80000000, 0x80030000, 0x90000000, 0x9003F000}) {
    SCOPED_TRACE(address);
    ImageMemory image(memory_.get());
    ASSERT_TRUE(image.Allocate(address, 0x40000));
    std::ranges::fill(image.Bytes(address, 0x40000), 0xFF);
    EXPECT_FALSE(HasStartBlock());
    ImageMemory other(memory_.get());
    EXPECT_FALSE(other.Allocate(0x80000000, 0x40000)) << "an image does not give way";
    image.Release();
    EXPECT_TRUE(HasStartBlock());
  }
  ImageMemory image(memory_.get());
  EXPECT_FALSE(image.Allocate(0x80000000, 0x10010000)) << "larger than its heap";
  EXPECT_TRUE(HasStartBlock());

  ImageMemory neighbour(memory_.get());
  EXPECT_TRUE(image.Allocate(0x80000000, 0x10000));
  EXPECT_TRUE(neighbour.Allocate(0x90020000, 0x1000));
  // The neighbour lies 0x20000 into the other heap, still within the block's 0x40000 bytes, so the
  // block can't return yet.
  image.Release();
  EXPECT_FALSE(HasStartBlock());
  neighbour.Release();
  EXPECT_TRUE(HasStartBlock());
}

// A table of host functions after another image, at an address of the other heap.
TEST_F(ImageMemoryTest, StaysClearOfFunctionTables) {
  constexpr uint32_t kImage = 0x82000000;
  constexpr uint32_t kTable = kImage + 0x20000;
  const auto add_table = [] {
    return memory_->InitializeFunctionTable(kImage + 0x10000, 0x1000, kImage, 0x20000);
  };
  ImageMemory image(memory_.get());
  // This is 0x92021000, which corresponds to 0x82021000 in the other heap, 0x1000 into the table's
  // place. Whichever comes first keeps the other out.
  ASSERT_TRUE(image.Allocate(kTable + 0x10001000, 0x1000));
  EXPECT_FALSE(add_table());
  image.Release();
  ASSERT_TRUE(add_table());
  EXPECT_FALSE(image.Allocate(kTable + 0x10001000, 0x1000));
  memory_->HeapForAddress(kTable)->Release(kTable);
  EXPECT_FALSE(image.Allocate(kTable + 0x10001000, 0x1000)) << "though the guest freed its pages";
}

}  // namespace
}  // namespace orvane::runtime
