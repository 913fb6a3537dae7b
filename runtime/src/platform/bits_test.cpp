/*
 * Checks zero counts, bit scans and the conversion from float to fixed point with 8 fraction bits.
 */
#include <gtest/gtest.h>
#include <orvane/platform/bits.h>

#include <cmath>
#include <limits>

namespace orvane {
namespace {

TEST(Bits, CountsZeros) {
  EXPECT_EQ(lzcnt(uint16_t{1}), 15u);
  EXPECT_EQ(lzcnt(uint8_t{0}), 8u);
  EXPECT_EQ(lzcnt(int32_t{-1}), 0u);
  EXPECT_EQ(lzcnt(uint64_t{0}), 64u);
  EXPECT_EQ(tzcnt(uint8_t{0}), 8u);
  EXPECT_EQ(tzcnt(uint32_t{0x80}), 7u);
  uint32_t index = 99;
  // Without a set bit the scan fails and leaves the index alone.
  EXPECT_FALSE(bit_scan_forward(uint32_t{0}, &index));
  EXPECT_EQ(index, 99u);
  // 0x80 is bit 7, and the shift moves it up by 32 to 39.
  EXPECT_TRUE(bit_scan_forward(uint64_t{0x80} << 32, &index));
  EXPECT_EQ(index, 39u);
}

// Values are scaled by 256 and ties go to the even neighbour: 2.5 gives 2, 3.5 gives 4. Beyond the
// range they stop at 0x7FFFFF or -0x800000, and NaN gives 0.
TEST(Bits, ConvertsToFixedPoint) {
  const struct {
    int line;
    float value;
    int32_t fixed;
  } rows[] = {
      {__LINE__, 0.0f, 0},
      {__LINE__, 1.0f, 256},
      {__LINE__, 2.5f / 256, 2},
      {__LINE__, 3.5f / 256, 4},
      {__LINE__, -1.5f / 256, -2},
      {__LINE__, 0x1p-9f, 0},
      {__LINE__, 0x1.000002p-9f, 1},
      {__LINE__, 100.123f, 25631},
      {__LINE__, 32768.0f, 0x7FFFFF},
      {__LINE__, 32767.998f, 0x7FFFFF},
      {__LINE__, -32768.0f, -0x800000},
      {__LINE__, -40000.0f, -0x800000},
      {__LINE__, std::numeric_limits<float>::quiet_NaN(), 0},
      {__LINE__, -std::numeric_limits<float>::infinity(), -0x800000},
  };
  for (const auto& row : rows) EXPECT_EQ(FloatToFixed15_8(row.value), row.fixed) << row.line;

  // The C library rounds to even too.
  for (float value = -32767.0f; value < 32767.0f; value += 0.37109375f) {
    // The values stay inside the fixed-point range, as nearbyint does not clamp.
    ASSERT_EQ(FloatToFixed15_8(value), static_cast<int32_t>(std::nearbyint(value * 256.0)))
        << value;
  }
}

}  // namespace
}  // namespace orvane
