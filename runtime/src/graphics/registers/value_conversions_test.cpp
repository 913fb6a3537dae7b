/*
 * Tests the gamma curves, the small float formats and the format tables. Gamma is checked at its
 * ends and at segment points, the small floats against a formula built with ldexp, and the tables
 * by their entries.
 */
#include <orvane/graphics/registers/format_info.h>
#include <orvane/graphics/registers/value_conversions.h>

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace orvane::graphics::xenos {
namespace {

constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();

TEST(ValueConversions, Gamma) {
  EXPECT_EQ(PWLGammaToLinear(0.0f), 0.0f);
  EXPECT_EQ(PWLGammaToLinear(1.0f), 1.0f);
  EXPECT_EQ(PWLGammaToLinear(7.0f), 1.0f);
  EXPECT_EQ(PWLGammaToLinear(kNaN), 0.0f);
  // 192 / 255 is the first value of the top segment, so a wrong comparison at the border would
  // show here.
  EXPECT_FLOAT_EQ(PWLGammaToLinear(192.0f / 255), 516.0f / 1023);
  EXPECT_FLOAT_EQ(PWLGammaToLinear(128.0f / 255), 257.0f / 1023);
  EXPECT_EQ(LinearToPWLGamma(1.0f), 1.0f);
  EXPECT_EQ(LinearToPWLGamma(-1.0f), 0.0f);
  EXPECT_EQ(LinearToPWLGamma(kNaN), 0.0f);
}

// Every value against the definition of its format.
TEST(ValueConversions, SmallFloats) {
  for (uint32_t value = 0; value < 1024; ++value) {
    const int exponent = static_cast<int>(value >> 7);
    const float mantissa = static_cast<float>(value & 0x7F) / 128;
    // Exponent 0 has no implied one and uses the scale of exponent 1, so the values run on without
    // a jump.
    const float expected =
        exponent ? std::ldexp(1 + mantissa, exponent - 3) : std::ldexp(mantissa, -2);
    ASSERT_EQ(Float7e3To32(value), expected) << value;
    // Bits above the ten of the format must be ignored.
    ASSERT_EQ(Float7e3To32(value | 0xFFFFFC00), expected) << value;
  }
  // A step of 4099 keeps the run short, and being odd it also varies the low bits.
  for (uint32_t value = 0; value < 1 << 24; value += 4099) {
    const int exponent = static_cast<int>(value >> 20);
    const float mantissa = static_cast<float>(value & 0xFFFFF) / (1 << 20);
    const float expected =
        exponent ? std::ldexp(1 + mantissa, exponent - 15) : std::ldexp(mantissa, -14);
    ASSERT_EQ(Float20e4To32(value), expected) << value;
    // The float holds the value exactly, so both rounding modes must return it.
    ASSERT_EQ(Float32To20e4(expected, true), value);
    ASSERT_EQ(Float32To20e4(expected, false), value);
  }
  // The largest value is 2 - 2^-20, so 2.0 is clamped to it.
  EXPECT_EQ(Float32To20e4(2.0f, true), 0xFFFFFFu);
  EXPECT_EQ(Float32To20e4(-1.0f, true), 0u);
  EXPECT_EQ(Float32To20e4(kNaN, true), 0u);
  // Halves between two values go to the even one, or down.
  const float kStep = std::ldexp(1.0f, -23);
  // Eight float steps at 1.0 make one step of the small format, so 4 is a half and 12 is one and a
  // half.
  EXPECT_EQ(Float32To20e4(1.0f + 4 * kStep, true), 0xF00000u);
  EXPECT_EQ(Float32To20e4(1.0f + 12 * kStep, true), 0xF00002u);
  EXPECT_EQ(Float32To20e4(1.0f + 12 * kStep, false), 0xF00001u);
}

TEST(ValueConversions, Formats) {
  EXPECT_STREQ(GetColorRenderTargetFormatName(12), "k_2_10_10_10_FLOAT_AS_16_16_16_16");
  // 8 is a gap below the named 12.
  EXPECT_STREQ(GetColorRenderTargetFormatName(8), "kUnknown");
  EXPECT_STREQ(GetColorRenderTargetFormatName(16), "kUnknown");
  EXPECT_STREQ(GetDepthRenderTargetFormatName(1), "kD24FS8");
  EXPECT_STREQ(GetDepthRenderTargetFormatName(2), "kUnknown");

  // Entry i must describe format i, as the lookup goes by number.
  for (uint32_t i = 0; i < 64; ++i) EXPECT_EQ(FormatInfo::Get(i)->format, i);
  EXPECT_STREQ(FormatInfo::Get(18)->name, "k_DXT1");
  EXPECT_EQ(FormatInfo::Get(18)->type, FormatType::kCompressed);
  EXPECT_EQ(FormatInfo::Get(57)->bits_per_pixel, 96u);

  const struct {
    uint32_t format, value;
  } kFlags[] = {{0, 96},  {1, 97},  {2, 98}, {10, 106}, {3, 67},  {12, 76},
                {4, 100}, {5, 117}, {6, 6},  {7, 23},   {14, 14}, {15, 31}};
  for (const auto& [format, value] : kFlags) {
    EXPECT_EQ(GetEdramRTFormatFlags(static_cast<ColorRenderTargetFormat>(format)), value);
  }
}

}  // namespace
}  // namespace orvane::graphics::xenos
