/*
 * Checks the conversions that DxbcShaderTranslator emits for packed colors, depths and gamma, by
 * running them and comparing the results with the CPU functions in xenos or with words written out
 * by hand. Single components go through Convert, which wraps a lambda in a small vertex shader and
 * runs it over a list of words. Whole colors go through RunColor, which builds a pixel shader and
 * hands it the format in the system constants. Both have the finished container checked before
 * they run it. The last test compares instruction text instead of results.
 */
#include <orvane/dxbc/shader_writer.h>
#include <orvane/graphics/registers/value_conversions.h>

#include "dxbc/testing/checker.h"
#include "dxbc/testing/reader.h"
#include "dxbc/testing/runner.h"
#include "graphics/pipeline/shader/testing/test_translator.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include <random>

namespace orvane::graphics {
namespace {

using dxbc::Assembler;
using dxbc::CheckContainer;
using dxbc::Dest;
using dxbc::OperandType;
using dxbc::Scalar;
using dxbc::ShaderRunner;
using dxbc::Src;
using testing::IsEmpty;

constexpr uint32_t kLanes = ShaderRunner::kLaneCount;

// Bits and Value reinterpret and do not convert, so NaN and the sign of zero reach the shader as
// they are. Bits(1.0f) is 0x3F800000.
uint32_t Bits(float value) {
  return std::bit_cast<uint32_t>(value);
}
float Value(uint32_t bits) {
  return std::bit_cast<float>(bits);
}

// Runs a conversion of one component for every word.
std::vector<uint32_t> Convert(
    const std::vector<uint32_t>& words,
    const std::function<void(Assembler&, Scalar target, Scalar source, Scalar temp)>& conversion) {
  dxbc::ShaderWriter shader(dxbc::ProgramType::kVertex);
  const dxbc::UInt input = shader.Input<uint32_t>({"WORD", 0, 1});
  dxbc::Variable<uint32_t> output = shader.Output<uint32_t>({"WORD", 0, 1});
  // One register holds everything: x is the target, y the source and z the temporary. That leaves
  // w for lambdas that use temp.Next().
  const dxbc::Variable<uint32_t> temps = shader.Var(dxbc::UInt(0, 0, 0, 0));
  dxbc::Variable<uint32_t> source = temps("y");
  // Conversions in place write to their source, and an input register cannot be written, so they
  // work on a copy.
  source = input;
  conversion(shader.assembler(), {temps.temp(), 0}, {temps.temp(), 1}, {temps.temp(), 2});
  output = temps("x");
  const std::vector<uint8_t> container = shader.Finish();
  EXPECT_THAT(CheckContainer(container), IsEmpty());

  ShaderRunner runner(container);
  std::vector<uint32_t> results;
  for (size_t first = 0; first < words.size(); first += kLanes) {
    const auto count = static_cast<uint32_t>(std::min<size_t>(kLanes, words.size() - first));
    for (uint32_t i = 0; i < count; ++i) {
      runner.Input(OperandType::kInput, 0, 0, i) = words[first + i];
    }
    // Only the lanes that got a word take part: 5 words give the mask 0b11111. The last batch is
    // often smaller than the others.
    runner.Run((1u << count) - 1);
    for (uint32_t i = 0; i < count; ++i) {
      // Lanes are read back in order, so results[i] belongs to words[i]. The tests index both
      // alike.
      results.push_back(runner.Output(OperandType::kOutput, 0, 0, i));
    }
  }
  return results;
}

// `count` is the bound and not the number of words: Range(10, 4) gives 0, 4 and 8.
std::vector<uint32_t> Range(uint32_t count, uint32_t step = 1) {
  std::vector<uint32_t> words;
  for (uint32_t i = 0; i < count; i += step) words.push_back(i);
  return words;
}

TEST(EdramFormats, DecodesEverySmallFloat) {
  const std::vector<uint32_t> small = Range(1024);
  for (const uint32_t offset : {0u, 20u}) {
    std::vector<uint32_t> packed;
    // Ones fill the bits below the value, to show whether they leak into the result: 1 at offset
    // 20 becomes 0x1FFFFF. At offset 0 there is nothing to fill.
    for (const uint32_t word : small) packed.push_back(word << offset | ((1u << offset) - 1));
    const auto decoded = Convert(packed, [=](Assembler& a, Scalar target, Scalar source, Scalar t) {
      DxbcShaderTranslator::Float7e3To32(a, target, source, offset, target, t);
    });
    // In place, with the exponent where the packed value was.
    const auto in_place =
        Convert(packed, [=](Assembler& a, Scalar target, Scalar source, Scalar t) {
          DxbcShaderTranslator::Float7e3To32(a, source, source, offset, source, t);
          a.OpMov(target, source);
        });
    for (uint32_t i = 0; i < 1024; ++i) {
      ASSERT_EQ(Value(decoded[i]), xenos::Float7e3To32(i)) << i;
      ASSERT_EQ(in_place[i], decoded[i]) << i;
    }
  }

  // Steps of 1021 give some 16,400 depths across the whole 24-bit range, and as the step is odd,
  // the low bits vary too.
  std::vector<uint32_t> depths = Range(1 << 24, 1021);
  // Codes below 64 have a zero exponent, so they are denormal and must be shifted until they have
  // a leading one. 0xFFFFFF, added below, is the largest code.
  const std::vector<uint32_t> smallest = Range(64);
  depths.insert(depths.end(), smallest.begin(), smallest.end());
  depths.push_back(0xFFFFFF);
  for (const bool halve : {false, true}) {
    const auto decoded = Convert(depths, [=](Assembler& a, Scalar target, Scalar source, Scalar t) {
      DxbcShaderTranslator::Depth20e4To32(a, target, source, 0, target, t, halve);
    });
    for (size_t i = 0; i < depths.size(); ++i) {
      // Halving changes nothing but the exponent, so even these results can be compared exactly.
      ASSERT_EQ(Value(decoded[i]), xenos::Float20e4To32(depths[i]) * (halve ? 0.5f : 1.0f))
          << depths[i];
    }
  }
}

// The nearest of the values that the format has; between two, the even one.
uint32_t Nearest7e3(float value) {
  // Tries all 1024 codes in rising order. On a tie an even code replaces the one before it and an
  // odd one does not, so 1.00390625, midway between 0x180 and 0x181, gives 0x180.
  uint32_t nearest = 0;
  double distance = 1e9;
  for (uint32_t i = 0; i < 1024; ++i) {
    const double difference = std::fabs(double{xenos::Float7e3To32(i)} - double{value});
    if (difference < distance || (difference == distance && i % 2 == 0)) {
      nearest = i;
      distance = difference;
    }
  }
  return nearest;
}

TEST(EdramFormats, Encodes7e3) {
  // Both zeros, then the edges. 2^-10 is half the smallest step and goes to 0. 0.2490234375 lies
  // between the largest denormal code, 127, and the smallest normal one, 128, and goes to 128. The
  // two ties above 1.0 go down to 0x180 and up to 0x182. 31.875 is the largest value, 0x3FF.
  std::vector<uint32_t> words = {0,
                                 Bits(-0.0f),
                                 Bits(0.0009765625f),
                                 Bits(0.2490234375f),
                                 Bits(1.00390625f),
                                 Bits(1.01171875f),
                                 Bits(31.875f)};
  // `next` is the neighbor below. Each round adds an exact value, the midpoint and a value a
  // little closer to the neighbor. Steps of 3 alternate odd and even codes, so ties go both up and
  // down.
  for (uint32_t i = 1; i < 1024; i += 3) {
    const float value = xenos::Float7e3To32(i), next = xenos::Float7e3To32(i - 1);
    words.push_back(Bits(value));
    words.push_back(Bits((value + next) / 2));
    words.push_back(Bits(value * 0.4f + next * 0.6f));
  }
  const auto encoded = Convert(words, [](Assembler& a, Scalar target, Scalar source, Scalar temp) {
    DxbcShaderTranslator::PreClampedFloat32To7e3(a, target, source, temp);
  });
  for (size_t i = 0; i < words.size(); ++i) {
    ASSERT_EQ(encoded[i], Nearest7e3(Value(words[i]))) << Value(words[i]);
  }

  const float kInfinity = std::numeric_limits<float>::infinity();
  // NaN and negative numbers must give 0, and 32.0 and infinity the largest code. 1.0 is in range:
  // 0x3F800000 plus 0xC2000000 wraps to 0x01800000, whose bits from 16 up are 0x180.
  const std::vector<uint32_t> outside = {Bits(std::numeric_limits<float>::quiet_NaN()),
                                         Bits(-1.0f),
                                         Bits(-kInfinity),
                                         Bits(32.0f),
                                         Bits(kInfinity),
                                         Bits(1.0f)};
  EXPECT_THAT(Convert(outside,
                      [](Assembler& a, Scalar, Scalar source, Scalar temp) {
                        // Converts in place, so the result is in y and has to be moved to x, where
                        // Convert looks for it.
                        DxbcShaderTranslator::UnclampedFloat32To7e3(a, source, source, temp);
                        a.OpMov(Dest::R(source.temp, "x"), source);
                      }),
              testing::ElementsAre(0, 0, 0, 0x3FF, 0x3FF, 0x180));
}

TEST(EdramFormats, EncodesDepth) {
  // The distance between 1.0 and the next float. Depth keeps 20 bits of fraction, so its own step
  // there is eight of these.
  const float kStep = std::ldexp(1.0f, -23);
  // 4 and 12 steps above 1.0 lie midway between two depths, the first just above an even code and
  // the second above an odd one, so they tell ways of rounding a tie apart. 2^-34 is the smallest
  // denormal depth and 2^-14 the smallest normal one.
  std::vector<uint32_t> words = {0,
                                 Bits(1.0f),
                                 Bits(1.0f + 4 * kStep),
                                 Bits(1.0f + 12 * kStep),
                                 Bits(std::ldexp(1.0f, -34)),
                                 Bits(std::ldexp(1.0f, -14)),
                                 Bits(0x1.FFFFEp0f)};
  // The fixed seed gives the same depths in every run.
  std::mt19937 random(1);
  for (int i = 0; i < 4000; ++i) {
    // 24 random bits fit a float exactly. The exponent puts them below 1.0, and in later rounds as
    // far down as below 2^-19, where depths are denormal.
    words.push_back(Bits(std::ldexp(static_cast<float>(random() >> 8), -24 - i % 20)));
  }
  for (const bool round : {false, true}) {
    for (const bool halved : {false, true}) {
      const auto encoded =
          Convert(words, [=](Assembler& a, Scalar target, Scalar source, Scalar temp) {
            // A depth halved beforehand, with the encoder told so, must give the code of the whole
            // depth. That is why one expected value serves both.
            if (halved) a.OpMul(source, source, Src::L(0.5f));
            DxbcShaderTranslator::PreClampedDepthTo20e4(a, target, source, temp, round, halved);
          });
      for (size_t i = 0; i < words.size(); ++i) {
        ASSERT_EQ(encoded[i], xenos::Float32To20e4(Value(words[i]), round)) << Value(words[i]);
      }
    }
  }
  // Negative zero has its sign bit set, which must not end up in the code.
  EXPECT_THAT(Convert({Bits(-0.0f)},
                      [](Assembler& a, Scalar target, Scalar source, Scalar temp) {
                        DxbcShaderTranslator::PreClampedDepthTo20e4(a, target, source, temp, true,
                                                                    false);
                      }),
              testing::ElementsAre(0));
}

TEST(EdramFormats, Gamma) {
  // Two values outside 0 to 1 check the clamping. The 10-bit and 8-bit levels that follow include
  // the points where the segments of the curve meet.
  std::vector<uint32_t> words = {Bits(1.5f), Bits(-0.5f)};
  for (uint32_t i = 0; i < 1024; ++i) words.push_back(Bits(static_cast<float>(i) / 1023));
  for (uint32_t i = 0; i < 256; ++i) words.push_back(Bits(static_cast<float>(i) / 255));
  const auto linear = Convert(words, [](Assembler& a, Scalar target, Scalar source, Scalar temp) {
    DxbcShaderTranslator::PWLGammaToLinear(a, target, source, false, temp, temp.Next());
  });
  const auto in_place = Convert(words, [](Assembler& a, Scalar target, Scalar source, Scalar temp) {
    // The caller saturates this time, and target and source are one register. The bits must still
    // equal those of the conversion above.
    a.OpMov(target, source, dxbc::Saturate::kYes);
    DxbcShaderTranslator::PWLGammaToLinear(a, target, target, true, temp, temp.Next());
  });
  const auto gamma = Convert(words, [](Assembler& a, Scalar target, Scalar source, Scalar temp) {
    // LinearToPWLGamma does not clamp, so the source is saturated first. The target doubles as its
    // first temporary.
    a.OpMov(source, source, dxbc::Saturate::kYes);
    DxbcShaderTranslator::LinearToPWLGamma(a, target, source, target, temp);
  });
  for (size_t i = 0; i < words.size(); ++i) {
    ASSERT_EQ(Value(linear[i]), xenos::PWLGammaToLinear(Value(words[i]))) << Value(words[i]);
    ASSERT_EQ(in_place[i], linear[i]);
    ASSERT_EQ(Value(gamma[i]), xenos::LinearToPWLGamma(Value(words[i]))) << Value(words[i]);
  }
}

// Packs or unpacks a color in a pixel shader: v0 in, o0 out.
std::array<uint32_t, 4> RunColor(ColorRenderTargetFormat format, const std::array<uint32_t, 4>& in,
                                 bool pack) {
  // Differs from target 0, the one the shader declares as written, so the format has to be looked
  // up by the number passed in.
  constexpr uint32_t kTarget = 2;
  AnalyzedShader shader(ShaderType::kPixel,
                        {.register_static_address_bound = 1, .color_targets_written = 1});
  TestTranslator translator;
  const auto container = translator.Write(
      shader, PixelShaderModification{.interpolator_mask = 1}.bits(), [&](TestTranslator& t) {
        const uint32_t color = t.PushSystemTemp(0b1111), packed = t.PushSystemTemp(0b1111),
                       scratch = t.PushSystemTemp(0b1111);
        t.code_assembler_.OpMov(Dest::R(pack ? color : packed), Src::V(0));
        if (pack) {
          // The two words start at component y, so they arrive in out[1] and out[2]. Unpacking
          // takes them from the same place.
          t.EmitPsiPackColor(kTarget, color, {packed, 1}, {scratch, 0}, {scratch, 3});
        } else {
          t.EmitPsiUnpackColor(kTarget, {packed, 1}, color, {scratch, 0}, {scratch, 3});
        }
        t.code_assembler_.OpMov(Dest::O(0), Src::R(pack ? packed : color));
      });
  EXPECT_THAT(CheckContainer(container), IsEmpty());

  SystemConstants constants;
  constants.br_edram_rt_format_flags[kTarget] = GetEdramRTFormatFlags(format);
  ShaderRunner runner(container);
  // The shader reads its system constants from buffer 0, as 32-bit words.
  runner.constants[0].resize(sizeof constants / 4);
  std::memcpy(runner.constants[0].data(), &constants, sizeof constants);
  for (uint32_t i = 0; i < 4; ++i) runner.Input(OperandType::kInput, 0, i, 0) = in[i];
  runner.Run(1);
  std::array<uint32_t, 4> out;
  for (uint32_t i = 0; i < 4; ++i) out[i] = runner.Output(OperandType::kOutput, 0, i, 0);
  return out;
}

TEST(EdramFormats, PackedColors) {
  using enum ColorRenderTargetFormat;
  using Color = std::array<float, 4>;
  const struct {
    // Identifies the case in the trace of a failure, since all of them share one loop.
    int line;
    ColorRenderTargetFormat format;
    // The 9.0 in some cases stands in channels that the format lacks and must leave no trace.
    Color color;
    // The second word is zero where a case lists only one. In k_8_8_8_8, 0.5 * 255 is 127.5 and
    // becomes 128, or 0x80, and 0.2 becomes 51, or 0x33: together 0x330080FF. In the gamma case
    // 516/1023 lies in the top segment: 516 / 8 is cut to 64, and 128 more make 192, or 0xC0.
    std::array<uint32_t, 2> packed;
    // Need not equal the input: 0.5 comes back as 128/255, and blue and alpha that the format
    // lacks come back as 0 and 1.
    Color unpacked;
  } kCases[] = {
      {__LINE__,
       k_8_8_8_8,
       {1.0f, 0.5f, 0.0f, 0.2f},
       {0x330080FF},
       {1.0f, 128.0f / 255, 0.0f, 51.0f / 255}},
      {__LINE__,
       k_8_8_8_8_GAMMA,
       {1.0f, 516.0f / 1023, 0.0f, 0.2f},
       {0x3300C0FF},
       {1.0f, 516.0f / 1023, 0.0f, 51.0f / 255}},
      {__LINE__,
       k_2_10_10_10,
       {1.0f, 0.0f, 512.0f / 1023, 1.0f / 3},
       {0x600003FF},
       {1.0f, 0.0f, 512.0f / 1023, 1.0f / 3}},
      {__LINE__,
       k_2_10_10_10_AS_10_10_10_10,
       {0.0f, 1.0f, 0.0f, 1.0f},
       {0xC00FFC00},
       {0.0f, 1.0f, 0.0f, 1.0f}},
      {__LINE__,
       k_2_10_10_10_FLOAT,
       {31.875f, 1.0f, 0.125f, 1.0f},
       {0xC40603FF},
       {31.875f, 1.0f, 0.125f, 1.0f}},
      {__LINE__,
       k_2_10_10_10_FLOAT_AS_16_16_16_16,
       {0.25f, 0.0f, 0.0f, 0.0f},
       {0x80},
       {0.25f, 0.0f, 0.0f, 0.0f}},
      {__LINE__, k_16_16, {32.0f, -32.0f, 9.0f, 9.0f}, {0x80017FFF}, {32.0f, -32.0f, 0.0f, 1.0f}},
      {__LINE__,
       k_16_16_16_16,
       {32.0f, -32.0f, 0.0f, 32.0f},
       {0x80017FFF, 0x7FFF0000},
       {32.0f, -32.0f, 0.0f, 32.0f}},
      {__LINE__, k_16_16_FLOAT, {1.0f, -2.0f, 9.0f, 9.0f}, {0xC0003C00}, {1.0f, -2.0f, 0.0f, 1.0f}},
      {__LINE__,
       k_16_16_16_16_FLOAT,
       {1.0f, -2.0f, 0.5f, 65504.0f},
       {0xC0003C00, 0x7BFF3800},
       {1.0f, -2.0f, 0.5f, 65504.0f}},
      {__LINE__, k_32_FLOAT, {0.1f, 0.0f, 9.0f, 9.0f}, {Bits(0.1f)}, {0.1f, 0.0f, 0.0f, 1.0f}},
      {__LINE__,
       k_32_32_FLOAT,
       {0.1f, -5.5f, 9.0f, 9.0f},
       {Bits(0.1f), Bits(-5.5f)},
       {0.1f, -5.5f, 0.0f, 1.0f}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    const auto packed =
        RunColor(test.format, std::bit_cast<std::array<uint32_t, 4>>(test.color), true);
    EXPECT_EQ(packed[1], test.packed[0]) << std::hex << packed[1];
    EXPECT_EQ(packed[2], test.packed[1]) << std::hex << packed[2];
    // Starts from the expected words and not from those just packed, so that a failure in packing
    // does not spread to this check.
    const auto unpacked =
        std::bit_cast<Color>(RunColor(test.format, {0, test.packed[0], test.packed[1], 0}, false));
    for (size_t i = 0; i < 4; ++i) EXPECT_FLOAT_EQ(unpacked[i], test.unpacked[i]) << i;
  }
}

// Conversions that other code counts on being exactly so.
TEST(EdramFormats, Instructions) {
  std::vector<uint32_t> code;
  dxbc::Statistics statistics{};
  Assembler a(code, statistics);
  // Target, source and temporary are different components, so a mix-up would show in the text.
  // 0.125 has the exponent 124 and is shifted by 125 - 124 = 1: 0x800000 becomes 0x400000, which
  // gives the code 0x40. The shift is capped at 24 because ushr looks only at the low five bits of
  // its count.
  DxbcShaderTranslator::PreClampedFloat32To7e3(a, {0, 0}, {1, 3}, {2, 1});
  EXPECT_THAT(
      dxbc::CodeToText(code),
      testing::ElementsAre("ilt r2.y, r1.w, l(0x3E800000)", "if_nz r2.y", "ushr r2.y, r1.w, l(23)",
                           "iadd r2.y, l(125), -r2.y", "umin r2.y, r2.y, l(24)",
                           "bfi r0.x, l(9), l(23), l(1), r1.w", "ushr r0.x, r0.x, r2.y", "else",
                           "iadd r0.x, r1.w, l(0xC2000000)", "endif",
                           "ubfe r2.y, l(1), l(16), r0.x", "iadd r0.x, r0.x, l(32767)",
                           "iadd r0.x, r0.x, r2.y", "ubfe r0.x, l(10), l(16), r0.x"));
  // The assembler goes on writing into the same vector, so it is emptied to leave just the second
  // conversion.
  code.clear();
  // Exponent and packed value share r1.x. For code 0xF00000 the exponent is 15, and 15 * 0x800000
  // + 0x37800000 is 0x3F000000, the half of 1.0. For zero the exponent becomes -111, which cancels
  // the constant and gives 0.
  DxbcShaderTranslator::Depth20e4To32(a, Dest::Of(OperandType::kOutputDepth), {1, 0}, 8, {1, 0},
                                      {1, 1}, true);
  EXPECT_THAT(dxbc::CodeToText(code),
              testing::ElementsAre("ubfe r1.y, l(20), l(8), r1.x", "ubfe r1.x, l(4), l(28), r1.x",
                                   "if_z r1.x", "if_nz r1.y", "firstbit_hi r1.x, r1.y",
                                   "iadd r1.x, r1.x, l(-11)", "ishl r1.y, r1.y, r1.x",
                                   "iadd r1.x, l(1), -r1.x", "else", "mov r1.x, l(-111)", "endif",
                                   "endif", "imad r1.x, r1.x, l(0x800000), l(0x37800000)",
                                   "bfi oDepth, l(20), l(3), r1.y, r1.x"));
}

}  // namespace
}  // namespace orvane::graphics
