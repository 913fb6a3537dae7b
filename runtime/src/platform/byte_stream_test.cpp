/*
 * Checks that a stream gives back what was written, strings included, and that it stops for good
 * once an access would pass the end.
 */
#include <gtest/gtest.h>
#include <orvane/platform/byte_stream.h>

namespace orvane::stream {
namespace {

TEST(ByteStream, ReadsBackWhatItWrote) {
  uint8_t buffer[64] = {};
  ByteStream out(buffer, sizeof buffer, 2);
  out.Write(uint32_t{0x12345678});
  out.Write("abc");
  out.Write(std::u16string(u"\u20AC"));
  out.Write(uint8_t{9});
  // Strings carry a 4-byte length in front, so the offset ends at 20.
  EXPECT_EQ(out.offset(), 2u + 4 + (4 + 3) + (4 + 2) + 1);
  // Numbers are stored with their lowest byte first.
  EXPECT_EQ(buffer[2], 0x78);
  EXPECT_EQ(buffer[6], 3);

  ByteStream in(buffer, sizeof buffer, 2);
  EXPECT_EQ(in.Read<uint32_t>(), 0x12345678u);
  EXPECT_EQ(in.Read<std::string>(), "abc");
  EXPECT_EQ(in.Read<std::u16string>(), u"\u20AC");
  EXPECT_EQ(in.Read<uint8_t>(), 9);
  EXPECT_TRUE(in.ok());
}

TEST(ByteStream, EndsAtAnAccessThatPassesTheEnd) {
  uint8_t buffer[] = {0xFF, 0xFF, 0xFF, 0xFF, 'a', 'b'};
  ByteStream text(buffer, sizeof buffer);
  EXPECT_EQ(text.Read<std::string>(), "") << "a length of 4 GiB is not allocated";
  EXPECT_FALSE(text.ok());
  EXPECT_EQ(text.Read<uint8_t>(), 0) << "it has ended";

  ByteStream out(buffer, sizeof buffer, 3);
  EXPECT_EQ(out.Write(buffer, 4), 0u);
  EXPECT_FALSE(out.ok());
  EXPECT_EQ(out.offset(), 3u);
  EXPECT_EQ(buffer[3], 0xFF);

  // Offset 7 lies beyond the 6 bytes. Were it not tested first, 6 - 7 would wrap to an enormous
  // remainder.
  ByteStream past(buffer, sizeof buffer, 7);
  EXPECT_EQ(past.Read<uint8_t>(), 0);
  EXPECT_FALSE(past.ok());
}

}  // namespace
}  // namespace orvane::stream
