/*
 * Compares the text of operands of several kinds, and of one register range, with what a listing
 * should show.
 */
#include <compat/shader_text.h>
#include <gtest/gtest.h>

namespace compat {
namespace {

using dxbc::OperandType;

TEST(ShaderText, Operands) {
  constexpr auto kImmediate = OperandType::kImmediate32;
  const struct {
    // All rows share one loop, so each carries its place to tell which one failed.
    int line;
    // Members that a row leaves out keep their defaults; without a stated kind each value is
    // guessed by itself, so 0x3F000000 and 7 become 0.5 and 7.
    ShaderOperand operand;
    const char* text;
  } kCases[] = {
      {__LINE__, {.type = OperandType::kTemp, .indices = {{3}}, .components = "xyzw"}, "r3"},
      {__LINE__,
       {.type = OperandType::kTemp,
        .indices = {{3}},
        .components = "wzyx",
        .absolute = true,
        .negate = true},
       "-|r3.wzyx|"},
      {__LINE__, {.type = OperandType::kInput, .indices = {{2}, {1}}}, "v[2][1]"},
      {__LINE__,
       {.type = OperandType::kImmediateConstantBuffer, .indices = {{5, true, 1, 2}}},
       "icb[r1.z + 5]"},
      {__LINE__, {.type = OperandType::kOutputDepth}, "oDepth"},
      // The same bits as different kinds of numbers
      {__LINE__, {.type = kImmediate, .values = {0x3F000000, 7}}, "l(0.5, 7)"},
      {__LINE__,
       {.type = kImmediate, .values = {0x3F000000, 7}, .numbers = ShaderNumbers::kIntegers},
       "l(0x3F000000, 7)"},
      {__LINE__,
       {.type = kImmediate,
        .values = {0x3F000000, 0x47C35000, 0x60AD78EC, 0x80000000},
        .numbers = ShaderNumbers::kFloats},
       "l(0.5, 100000.0, 1e+20, -0.0)"},
      {__LINE__, {.type = kImmediate, .values = {0xFF00FF00, 0xFF00FF00}}, "l(0xFF00FF00)"},
  };
  for (const auto& test : kCases) EXPECT_EQ(ToText(test.operand), test.text) << test.line;
  // An end without limit is printed as a star; any other would be a number, as in t2[5:9].
  EXPECT_EQ(RangeToText(OperandType::kResource, 2, 5, dxbc::kUnboundedRange), "t2[5:*]");
}

}  // namespace
}  // namespace compat
