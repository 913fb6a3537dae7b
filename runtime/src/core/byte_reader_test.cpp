/*
 * Checks that ByteReader gives values in either byte order and nothing for a range that leaves its
 * bytes, and that the big-endian field types keep their byte order in memory.
 */
#include <gtest/gtest.h>
#include <orvane/core/byte_reader.h>

namespace orvane {
namespace {

TEST(ByteReader, RefusesWhatDoesNotLieInside) {
  const uint8_t bytes[] = {0x12, 0x34, 0x56, 0x78, 'a', 'b', 0, 'c'};
  const ByteReader reader(bytes);

  EXPECT_EQ(reader.Big<uint32_t>(0), 0x12345678u);
  EXPECT_EQ(reader.Little<uint16_t>(1), 0x5634u);
  EXPECT_EQ(reader.Big<uint8_t>(7), 'c');
  EXPECT_FALSE(reader.Big<uint32_t>(5));
  EXPECT_FALSE(reader.Big<uint8_t>(8));
  EXPECT_FALSE(reader.Big<uint32_t>(~uint64_t{0}));
  // 4 plus this size wraps around to 1, so a check of the plain sum would let it pass.
  EXPECT_FALSE(reader.Slice(4, ~uint64_t{0} - 2));
  EXPECT_TRUE(reader.Slice(8, 0));
  EXPECT_EQ(reader.Text(4), "ab");
  EXPECT_FALSE(reader.Text(7)) << "a text without its end";
}

TEST(EndianStore, KeepsBigEndianBytes) {
  struct Record {
    uint8_t pad;
    be_u32 word;
    be_f32 number;
  };
  // 1 + 4 + 4: the fields need no padding, even at odd offsets.
  static_assert(sizeof(Record) == 9);
  Record record{};
  record.word = 0x12345678;
  record.word += 1;
  record.number = 1.0f;
  const auto* bytes = reinterpret_cast<const uint8_t*>(&record);
  EXPECT_EQ(bytes[1], 0x12);
  EXPECT_EQ(bytes[4], 0x79);
  EXPECT_EQ(bytes[5], 0x3F);
  EXPECT_EQ(record.number, 1.0f);
}

}  // namespace
}  // namespace orvane
