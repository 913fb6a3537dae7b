/*
 * Checks how reads split at the end of the buffer and that bytes written at any offset come back
 * unchanged.
 */
#include <gtest/gtest.h>
#include <orvane/core/ring_buffer.h>

#include <array>
#include <numeric>

namespace orvane {
namespace {

TEST(RingBufferTest, RangesSplitAtTheEnd) {
  struct Case {
    uint32_t count, first_length, second_length;
    bool wraps;
    uint32_t offset_after;
  };
  uint8_t bytes[16]{};
  // The buffer holds 16 bytes and reading starts at 12. A count of 20 is cut to 16, which gives 4
  // + 12 and leads back to offset 12.
  for (const Case& row : {Case{3, 3, 0, false, 15}, Case{4, 4, 0, true, 0}, Case{8, 4, 4, true, 4},
                          Case{20, 4, 12, true, 12}, Case{0, 0, 0, false, 12}}) {
    SCOPED_TRACE(row.count);
    RingBuffer ring(bytes, sizeof bytes);
    // Lies past the capacity and has to come out as 12.
    ring.set_read_offset(16 + 12);
    const RingBuffer::ReadRange range = ring.BeginRead(row.count);
    EXPECT_EQ(range.first, row.count ? bytes + 12 : nullptr);
    EXPECT_EQ(range.second, row.wraps ? bytes : nullptr);
    EXPECT_EQ(range.first_length, row.first_length);
    EXPECT_EQ(range.second_length, row.second_length);
    ring.EndRead(range);
    EXPECT_EQ(ring.read_offset(), row.offset_after);
  }
}

TEST(RingBufferTest, WhatIsWrittenAnywhereIsReadBack) {
  std::array<uint8_t, 10> written;
  std::iota(written.begin(), written.end(), uint8_t{1});
  // Ten bytes in 13 wrap from start 4 on, and from start 10 the four bytes of the integer are
  // split as well.
  for (uint32_t start = 0; start < 13; ++start) {
    uint8_t bytes[13]{};
    RingBuffer ring(bytes, sizeof bytes);
    ring.AdvanceRead(start);
    ring.AdvanceWrite(start);
    EXPECT_EQ(ring.Write(written.data(), written.size()), 10u);
    EXPECT_EQ(ring.read_count(), 10u);
    EXPECT_EQ(ring.ReadBigEndian<uint32_t>(), 0x01020304u);
    std::array<uint8_t, 6> rest{};
    EXPECT_EQ(ring.Read(rest.data(), rest.size()), 6u);
    EXPECT_EQ(rest, (std::array<uint8_t, 6>{5, 6, 7, 8, 9, 10}));
    EXPECT_TRUE(ring.empty());
  }
}

}  // namespace
}  // namespace orvane
