/*
 * Pins down the exact words that the assembler produces for DXBC shader code. Nearly all tests are
 * tables of cases: a lambda emits one instruction, and Check compares the words with literal ones.
 * The last test instead emits a whole sequence through one assembler and compares the statistics
 * gathered on the way. In an instruction's first word, the low bits are the opcode and bits 24 to
 * 30 the length in words, that word included, so an operand that grows changes the first word too.
 */
#include <orvane/dxbc/assembler.h>

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <string>

namespace orvane::graphics::dxbc {
namespace {

using Words = std::vector<uint32_t>;

// Failures show tokens in hex, as the cases write them, where a vector of words would be printed
// in decimal.
std::string Text(const Words& words) {
  std::string text;
  for (const uint32_t word : words) text += fmt::format("{:08X} ", word);
  return text;
}

struct Case {
  // Where the case is written. All cases fail at the same EXPECT_EQ, so this is what tells them
  // apart.
  int line;
  std::function<void(Assembler&)> emit;
  Words words;
};

// Each case gets an empty vector and a new assembler, so cases can't affect each other and their
// order doesn't matter. The statistics are only there for the constructor.
void Check(std::initializer_list<Case> cases) {
  for (const Case& test : cases) {
    SCOPED_TRACE(test.line);
    Words code;
    Statistics statistics{};
    Assembler assembler(code, statistics);
    test.emit(assembler);
    EXPECT_EQ(Text(code), Text(test.words));
  }
}

// The low bits of an operand token hold its component count and how components are chosen, and
// bits 4 to 11 the choice itself. 0x00100E46 has the swizzle E4, two bits per position from the
// lowest: x, y, z, w. Writing "yw" from "xyzw" gives D5 instead, which is y, y, y, w. A write of
// one component selects a single one, so 0x0010002A reads z. A sign or absolute value sets the top
// bit and adds a word: 0x41 negates, 0xC1 negates the absolute value.
TEST(Assembler, Operands) {
  Check({
      {__LINE__,
       [](auto& a) { a.OpMov(Dest::O(0), Src::R(0)); },
       {0x05000036, 0x001020F2, 0, 0x00100E46, 0}},
      // One component is selected, not swizzled.
      {__LINE__,
       [](auto& a) { a.OpMul(Dest::R(0, "x"), Src::R(0, "xzzz"), Src::L(2.0f)); },
       {0x07000038, 0x00100012, 0, 0x0010000A, 0, 0x00004001, 0x40000000}},
      {__LINE__,
       [](auto& a) { a.OpMov(Dest::R(1, "y"), Src::R(2, "xzzz")); },
       {0x05000036, 0x00100022, 1, 0x0010002A, 2}},
      // Positions that are not read repeat the first one that is.
      {__LINE__,
       [](auto& a) { a.OpMov(Dest::R(1, "yw"), Src::R(2, "xyzw")); },
       {0x05000036, 0x001000A2, 1, 0x00100D56, 2}},
      {__LINE__,
       [](auto& a) { a.OpMov(Dest::R(0, "x"), -Src::R(3).x().Abs()); },
       {0x06000036, 0x00100012, 0, 0x8010000A, 0x000000C1, 3}},
      {__LINE__,
       [](auto& a) { a.OpMov(Dest::R(0, "x"), -Src::R(3).x()); },
       {0x06000036, 0x00100012, 0, 0x8010000A, 0x00000041, 3}},
      // Nothing is written: no components.
      {__LINE__,
       [](auto& a) { a.OpMov(Dest::R(0, 0), Src::R(0)); },
       {0x05000036, 0x00100000, 0, 0x0010000A, 0}},
      // An output of one component has none to choose.
      {__LINE__,
       [](auto& a) { a.OpMov(Dest::Of(OperandType::kOutputDepth), Src::R(0).z()); },
       {0x04000036, 0x0000C001, 0x0010002A, 0}},
      {__LINE__,
       [](auto& a) { a.OpMov(Dest::R(0, "xy"), Src::Of(OperandType::kOutputDepth)); },
       {0x04000036, 0x00100032, 0, 0x0000C006}},
  });
}

// An immediate takes one word when one component is needed and four otherwise, which is why the
// first case is 5 words long and the second 8. With four, the swizzle is already applied to the
// values and the token keeps the plain E4, with zeros where nothing is read. The absolute value
// comes before the negation, and 0x80000000 wraps to itself in both.
TEST(Assembler, ImmediateValues) {
  // Four different values, so the expected words show which component was taken: 0x40400000 is
  // 3.0, the z.
  const Src kCounting = Src::L(1.0f, 2.0f, 3.0f, 4.0f);
  Check({
      {__LINE__,
       [&](auto& a) { a.OpMov(Dest::R(0, "z"), kCounting); },
       {0x05000036, 0x00100042, 0, 0x00004001, 0x40400000}},
      {__LINE__,
       [&](auto& a) { a.OpMov(Dest::R(0, "xz"), kCounting("wzyx")); },
       {0x08000036, 0x00100052, 0, 0x00004E46, 0x40800000, 0, 0x40000000, 0}},
      // The sign goes into the value: by bit for floats, by arithmetic for integers.
      {__LINE__,
       [](auto& a) { a.OpMov(Dest::R(0, "x"), -Src::L(1.0f)); },
       {0x05000036, 0x00100012, 0, 0x00004001, 0xBF800000}},
      {__LINE__,
       [](auto& a) { a.OpIAdd(Dest::R(0, "x"), Src::R(0), Src::L(-5).Abs()); },
       {0x0700001E, 0x00100012, 0, 0x0010000A, 0, 0x00004001, 5}},
      {__LINE__,
       [](auto& a) { a.OpIAdd(Dest::R(0, "x"), Src::R(0), -Src::L(0x80000000u).Abs()); },
       {0x0700001E, 0x00100012, 0, 0x0010000A, 0, 0x00004001, 0x80000000}},
  });
}

// An index can be a number, a register component or the sum of both, and the operand token has a
// three-bit kind for each index. For the second index, 0x0420300A says register only and
// 0x0620300A number plus register. The number comes before the register's own operand, and an
// offset of 0 is left out, which saves a word: 7 against 8. Relative(3, 2, 4) is thus 4, then
// r3.z.
TEST(Assembler, Indices) {
  Check({
      {__LINE__,
       [](auto& a) { a.OpMov(Dest::R(0, "x"), Src::X(0, Index::Relative(3, 2))); },
       {0x07000036, 0x00100012, 0, 0x0420300A, 0, 0x0010002A, 3}},
      {__LINE__,
       [](auto& a) { a.OpMov(Dest::R(0, "x"), Src::X(0, Index::Relative(3, 2, 4))); },
       {0x08000036, 0x00100012, 0, 0x0620300A, 0, 4, 0x0010002A, 3}},
      {__LINE__,
       [](auto& a) { a.OpMov(Dest::R(0), Src::CB(0, 1, 7)); },
       {0x07000036, 0x001000F2, 0, 0x00308E46, 0, 1, 7}},
      {__LINE__,
       [](auto& a) { a.OpMov(Dest::R(0), Src::CB(2, 1, Index::Relative(5, 3, 7))); },
       {0x09000036, 0x001000F2, 0, 0x30308E46, 2, 1, 7, 0x0010003A, 5}},
  });
}

// Conditions and case labels are scalars, so one component is selected even from a full register:
// x by default, y for "yxxx". Bit 18 of the first word is the only difference between testing for
// nonzero, 0x0304001F, and for zero, 0x0300001F.
TEST(Assembler, Flow) {
  Check({
      {__LINE__, [](auto& a) { a.OpElse(); }, {0x01000012}},
      {__LINE__, [](auto& a) { a.OpEndIf(); }, {0x01000015}},
      {__LINE__, [](auto& a) { a.OpRet(); }, {0x0100003E}},
      {__LINE__,
       [](auto& a) { a.OpIf(When::kNonZero, Src::R(0, "yxxx")); },
       {0x0304001F, 0x0010001A, 0}},
      {__LINE__, [](auto& a) { a.OpIf(When::kZero, Src::R(0)); }, {0x0300001F, 0x0010000A, 0}},
      {__LINE__, [](auto& a) { a.OpCase(Src::L(3)); }, {0x03000006, 0x00004001, 3}},
      {__LINE__,
       [](auto& a) { a.OpDiscard(When::kNonZero, Src::L(0xFFFFFFFF)); },
       {0x0304000D, 0x00004001, 0xFFFFFFFF}},
      {__LINE__, [](auto& a) { a.OpEmitStream(Dest::Stream(0)); }, {0x03000075, 0x00110000, 0}},
  });
}

TEST(Assembler, TexturesAndMemory) {
  Check({
      {__LINE__,
       [](auto& a) {
         // The 3 is how many address components are read. Only x, y and z of r1 count, so the
         // fourth position repeats x and the swizzle is 24. The loads below with 2 and 1
         // components get 04 and 55 in the same way.
         a.OpSampleL(Dest::R(0), Src::R(1), 3, Src::T(2, 1), Src::S(0, 0), Src::L(0.0f));
       },
       {0x0D000048, 0x001000F2, 0, 0x00100246, 1, 0x00207E46, 2, 1, 0x00206000, 0, 0, 0x00004001,
        0}},
      // Texel offsets are in an extended token, four bits each.
      {__LINE__,
       [](auto& a) { a.OpLd(Dest::R(0, "x"), Src::R(1), 2, Src::T(0, 0), {.u = -1, .v = 2}); },
       {0x8900002D, 0x00005E01, 0x00100012, 0, 0x00100046, 1, 0x00207E46, 0, 0}},
      {__LINE__,
       [](auto& a) { a.OpLdUAVTyped(Dest::R(0, "x"), Src::R(1, "yyyy"), 1, Src::U(0, 1)); },
       {0x080000A3, 0x00100012, 0, 0x00100556, 1, 0x0021E006, 0, 1}},
      {__LINE__,
       [](auto& a) { a.OpStoreUAVTyped(Dest::U(0, 1), Src::L(7), 1, Src::R(1).z()); },
       {0x0B0000A4, 0x0021E0F2, 0, 1, 0x00004E46, 7, 0, 0, 0, 0x00100AA6, 1}},
      // Two words into the upper half of a register.
      {__LINE__,
       [](auto& a) { a.OpLdRaw(Dest::R(0, "zw"), Src::R(1).w(), Src::T(0, 0)); },
       {0x080000A5, 0x001000C2, 0, 0x0010003A, 1, 0x00207046, 0, 0}},
      {__LINE__,
       [](auto& a) { a.OpStoreRaw(Dest::U(0, 0, "xy"), Src::R(1), Src::R(2)); },
       {0x080000A6, 0x0021E032, 0, 0, 0x0010000A, 1, 0x00100046, 2}},
      {__LINE__,
       [](auto& a) { a.OpAtomicOr(Dest::U(0, 0, 0), Src::R(1), Src::R(2).y()); },
       {0x080000AA, 0x0021E000, 0, 0, 0x0010000A, 1, 0x0010001A, 2}},
  });
}

// Resource declarations give an identifier with the first and last register of a range, and end
// with the register space. Comments have their own layout: the opcode, then the length in words
// including these two, then the text with its terminating zero, filled up to a whole word with
// 0xAB. "abc" fits in one word, while "exec" needs a second one just for the zero. An empty
// comment emits nothing at all.
TEST(Assembler, Declarations) {
  // Identifier 0, from register 0 to the last one given. 0xFFFFFFFF as the last makes the range
  // unbounded.
  const auto range = [](OperandType type, uint32_t last) { return Src::Range(type, 0, 0, last); };
  Check({
      {__LINE__, [](auto& a) { a.OpDclTemps(2); }, {0x02000068, 2}},
      {__LINE__,
       [&](auto& a) { a.OpDclConstantBuffer(range(OperandType::kConstantBuffer, 0), 29); },
       {0x07000059, 0x00308E46, 0, 0, 0, 29, 0}},
      {__LINE__,
       [&](auto& a) { a.OpDclConstantBuffer(range(OperandType::kConstantBuffer, 0), 1, 0, true); },
       {0x07000859, 0x00308E46, 0, 0, 0, 1, 0}},
      {__LINE__,
       [&](auto& a) { a.OpDclSampler(range(OperandType::kSampler, 0xFFFFFFFF)); },
       {0x0600005A, 0x00306E46, 0, 0, 0xFFFFFFFF, 0}},
      {__LINE__,
       [&](auto& a) {
         // The return type is repeated for four components, four bits each: float is 5, so 0x5555.
         // The dimension goes into the first word from bit 11 up: 3 for a 2D texture gives 0x1800.
         a.OpDclResource(ResourceDimension::kTexture2D, range(OperandType::kResource, 0),
                         ReturnTypeToken(ReturnType::kFloat));
       },
       {0x07001858, 0x00307E46, 0, 0, 0, 0x00005555, 0}},
      {__LINE__,
       [&](auto& a) {
         // The flag is combined with the dimension in the first word: 0x20000 for rasterizer
         // ordering, 0x800 for a buffer.
         a.OpDclUnorderedAccessViewTyped(ResourceDimension::kBuffer, ::dxbc::kUavRasterizerOrdered,
                                         range(OperandType::kUnorderedAccessView, 0),
                                         ReturnTypeToken(ReturnType::kUInt));
       },
       {0x0702089C, 0x0031EE46, 0, 0, 0, 0x00004444, 0}},
      {__LINE__,
       [](auto& a) {
         // The interpolation mode also starts at bit 11, so 4 becomes 0x2000. The system value is
         // a word of its own after the operand.
         a.OpDclInputPSSIV(InterpolationMode::kLinearNoPerspective, Dest::V(1, "xy"),
                           SystemValue::kPosition);
       },
       {0x04002064, 0x00101032, 1, 1}},
      {__LINE__,
       [](auto& a) { a.OpDclInput(Dest::Of(OperandType::kInputCoverageMask)); },
       {0x0200005F, 0x00023001}},
      {__LINE__,
       [](auto& a) { a.OpDclInput(Dest::V(3, 0, "xyzw")); },
       {0x0400005F, 0x002010F2, 3, 0}},
      {__LINE__, [](auto& a) { a.OpDclIndexableTemp(0, 64, 4); }, {0x04000069, 0, 64, 4}},
      {__LINE__, [](auto& a) { a.OpDclThreadGroup(8, 4, 1); }, {0x0400009B, 8, 4, 1}},
      {__LINE__, [](auto& a) { a.OpDclTessDomain(::dxbc::TessDomain::kQuad); }, {0x01001895}},
      {__LINE__, [](auto& a) { a.Comment("abc"); }, {53, 3, 0x00636261}},
      {__LINE__, [](auto& a) { a.Comment("exec"); }, {53, 4, 0x63657865, 0xABABAB00}},
      {__LINE__, [](auto& a) { a.Comment(""); }, {}},
  });
}

// Covers each kind of instruction that is counted apart. Most kinds occur once, so that a counter
// bumped by the wrong emitter shows up as a difference.
TEST(Assembler, Statistics) {
  Words code;
  Statistics statistics{};
  Assembler a(code, statistics);
  a.OpDclTemps(3);
  a.OpDclInput(Dest::V(0));
  a.OpDclOutputSIV(Dest::O(0), SystemValue::kPosition);
  a.OpAdd(Dest::R(0), Src::R(0), Src::R(0));
  a.OpIBfe(Dest::R(0), Src::L(8), Src::L(0), Src::R(0));
  // The null destination drops the remainder.
  a.OpUDiv(Dest::R(0), Dest::Null(), Src::R(0), Src::L(3));
  a.OpMov(Dest::R(0), Src::R(1));
  // A write to an indexable temporary counts as an array instruction and not as a mov, so the two
  // OpMov calls give one of each.
  a.OpMov(Dest::X(0, 1), Src::R(1));
  a.OpMovC(Dest::R(0), Src::R(0), Src::R(1), Src::R(2));
  a.OpUToF(Dest::R(0), Src::R(1));
  a.OpIf(When::kZero, Src::R(0));
  a.OpElse();
  a.OpEndIf();
  a.OpLoop();
  a.OpBreak();
  a.OpEndLoop();
  a.OpLdRaw(Dest::R(0), Src::R(0), Src::T(0, 0));
  a.OpStoreRaw(Dest::U(0, 0), Src::R(0), Src::R(0));
  a.OpAtomicAnd(Dest::U(0, 0, 0), Src::R(0), Src::R(0));
  a.OpRet();
  // Only the generic emitters leave the class to their caller.
  a.EmitAluOp2Src(Opcode::kAdd, 0, Dest::R(0), Src::R(0), Src::R(0));

  // Starts from zero, so counters that are not set below must stay untouched.
  Statistics expected{};
  // The 17 calls from OpAdd to OpRet and the generic one. Declarations are not instructions.
  expected.instruction_count = 18;
  // This is the operand of OpDclTemps, which is not in dcl_count: the 2 there are the input and
  // the output.
  expected.temp_register_count = 3;
  expected.dcl_count = 2;
  expected.float_instruction_count = 1;
  expected.int_instruction_count = 1;
  expected.uint_instruction_count = 1;
  expected.static_flow_control_count = 1;
  expected.dynamic_flow_control_count = 2;
  expected.array_instruction_count = 1;
  expected.mov_instruction_count = 1;
  expected.movc_instruction_count = 1;
  expected.conversion_instruction_count = 1;
  expected.texture_load_instructions = 1;
  expected.interlocked_instructions = 1;
  expected.texture_store_instructions = 1;
  // Comparing as words covers all the counters at once, and a mismatch is reported by its
  // position.
  EXPECT_THAT(statistics.words(), testing::ElementsAreArray(expected.words()));
}

}  // namespace
}  // namespace orvane::graphics::dxbc
