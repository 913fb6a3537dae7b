/*
 * Checks that BitStream copies, peeks and reads bits from the highest of each byte down, stops at
 * the end of its data, and reads back what BitWriter wrote.
 */
#include <gtest/gtest.h>
#include <orvane/core/bit_stream.h>

#include <array>
#include <random>

namespace orvane {
namespace {

TEST(BitStream, CopiesExactlyTheBitsThatAreAskedFor) {
  constexpr uint8_t kBytes[] = {0xA5, 0xFF, 0x3C};
  const struct {
    int line;
    uint32_t offset, count;
    // Bits keep their place within the byte, and those not asked for are 0: from bit 3, 0xA5 gives
    // 0x05, and the next 5 bits of 0xFF give 0xF8.
    std::array<uint8_t, 3> copied;
  } kCases[] = {{__LINE__, 3, 10, {0x05, 0xF8}},
                {__LINE__, 8, 16, {0xFF, 0x3C}},
                {__LINE__, 9, 3, {0x70}},
                {__LINE__, 20, 100, {0x0C}},
                {__LINE__, 100, 1, {}}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.line);
    BitStream stream(kBytes, c.offset);
    std::array<uint8_t, 3> copied = {};
    EXPECT_EQ(stream.Copy(copied.data(), c.count), std::min(c.offset, 24u) % 8);
    EXPECT_EQ(copied, c.copied);
    EXPECT_EQ(stream.offset(), std::min(c.offset + c.count, 24u));
  }
  EXPECT_EQ(BitStream(kBytes, 3).Peek(3), 1u);
  // Only 4 bits are left, 0xC, and zeros fill up the rest.
  EXPECT_EQ(BitStream(kBytes, 20).Peek(8), 0xC0u);
}

TEST(BitStream, ReadsWhatWasWritten) {
  BitWriter writer;
  for (int round = 0; round < 3; ++round) {
    writer.Clear();
    // Two generators with one seed, so the second repeats the numbers without storing them.
    std::mt19937_64 random(round), again(round);
    for (uint32_t count = 0; count <= 57; ++count) writer.Write(random(), count);
    BitStream stream(writer.bytes());
    for (uint32_t count = 0; count <= 57; ++count) {
      ASSERT_EQ(stream.Read(count), again() & ((uint64_t{1} << count) - 1));
    }
  }
}

}  // namespace
}  // namespace orvane
