/*
 * Runs small shader programs through the interpreter and compares what they export, or leave in
 * temporary registers, with expected values. A test first fills registers, guest memory and
 * temporaries, then calls Run, which assembles the program, clears the recorded exports and
 * executes it. Temporaries, registers and memory outlast a run, so table rows set up what they
 * read again, and later runs in a test can use what earlier ones left. Rows carry their source
 * line, which SCOPED_TRACE prints when a check fails.
 */
#include <gmock/gmock.h>
#include <orvane/graphics/shader_interpreter.h>
#include <orvane/graphics/trace_writer.h>

#include <bit>
#include <cfloat>
#include <cmath>
#include <cstring>
#include <limits>

#include "graphics/pipeline/shader/testing/export_recorder.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "testing/temp_folder.h"

namespace orvane::graphics {
namespace {

using namespace ucode;  // NOLINT: the programs read better.
using Float4 = ShaderInterpreter::Float4;
using V = AluVectorOpcode;
using S = AluScalarOpcode;

constexpr float kInf = std::numeric_limits<float>::infinity();
constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
// The smallest normal float is 2^-126, so 2^-130 can only be stored as a denormal.
constexpr float kDenormal = 0x1p-130f;

// The same bits, or both not a number.
::testing::AssertionResult Same(const Float4& value, const Float4& expected) {
  for (uint32_t i = 0; i < 4; ++i) {
    if (std::isnan(value[i]) && std::isnan(expected[i])) continue;
    // Comparing bits tells 0 from -0, which == would take for equal; many expected values below
    // depend on that sign. Numbers that are not a number were passed over above, since their bits
    // may differ.
    if (std::bit_cast<uint32_t>(value[i]) != std::bit_cast<uint32_t>(expected[i])) {
      return ::testing::AssertionFailure()
             << "component " << i << " is " << value[i] << " instead of " << expected[i];
    }
  }
  return ::testing::AssertionSuccess();
}

// GoogleTest builds a new fixture for each test, so nothing set here carries over from one test to
// another.
class ShaderInterpreterTest : public ::testing::Test {
 protected:
  ShaderInterpreterTest() {
    interpreter_.SetExportSink(&exports_);
    registers_.Set(reg::SQ_VS_CONST, 255 << 12);
    // The window of pixel shaders starts at constant 256, that of vertex shaders at 0. So C(3) in
    // a pixel shader reads constant 259, as the end of Operands checks.
    registers_.Set(reg::SQ_PS_CONST, 256 | 255 << 12);
  }

  // The assembled words live until Execute has returned. Temporaries are not touched here: a test
  // seeds them before the call and reads them after it.
  void Run(const std::vector<ControlFlow>& program, ShaderType type = ShaderType::kVertex) {
    const std::vector<uint32_t> words = Program(program);
    // Without this, an export of an earlier program could satisfy a check, or make Predicates see
    // one that was never made.
    exports_.Clear();
    interpreter_.SetShader(type, words);
    interpreter_.Execute();
  }

  // Gives a reference into the interpreter itself, so the same call serves to set a register
  // before a run and to read it afterwards.
  Float4& Temp(uint32_t index) { return interpreter_.temp_registers()[index]; }
  // The index counts from the start of the register file's constants, not from the window of a
  // shader type. Each constant takes four registers: constant 7 starts 28 registers in.
  void SetConstant(uint32_t index, const Float4& value) {
    for (uint32_t i = 0; i < 4; ++i) {
      registers_.Set(reg::SHADER_CONSTANT_000_X + 4 * index + i, std::bit_cast<uint32_t>(value[i]));
    }
  }
  // Packs the count into bits 0 to 7, the start into 8 to 15 and the step into 16 to 23. The step
  // goes through uint8_t first, or the sign of a negative one would fill the bits above: -3
  // becomes 0xFD.
  void SetLoop(uint32_t index, uint32_t count, uint32_t start, int8_t step) {
    registers_.Set(reg::SHADER_CONSTANT_LOOP_00 + index,
                   count | start << 8 | uint32_t{static_cast<uint8_t>(step)} << 16);
  }

  std::vector<uint8_t> memory_ = std::vector<uint8_t>(0x4000);
  RegisterFile registers_;
  ExportRecorder exports_;
  // Built from registers_ and memory_, so it has to be declared after them. The null pointer
  // stands in the place of the trace writer, which only TracesWhatItReads supplies.
  ShaderInterpreter interpreter_{registers_, memory_, nullptr};
};

// Each row loads a, b and c into r0 to r2, runs one vector operation on them and compares all four
// components of interpolator 0. All three sources are passed whatever the opcode.
TEST_F(ShaderInterpreterTest, VectorOperations) {
  const Float4 kNumbers = {1.5f, -2.25f, 0.0f, 4.0f};
  const struct {
    int line;
    V opcode;
    // Zero times anything is +0, even with an infinity or NaN, so the last product of the kDot4
    // row adds nothing: 4 + 10 + 18 + 0 = 32. Maximum takes a if a >= b and otherwise b, minimum
    // takes a if a < b and otherwise b. That is why a NaN in a gives b, a NaN in b stays, and of
    // -0 and 0 the maximum is -0 but the minimum 0.
    Float4 a, b, c;
    // The kill rows compare with zero, as their b is empty, and one component that passes turns
    // the whole result to 1. In the cube rows the third component is twice the largest direction
    // with its sign, and the fourth is the face: -4 in x gives -8 and face 5. With equal sizes x
    // comes before the others and w before z, as the rows with three fours and with 3 and -3 show.
    Float4 expected;
  } kCases[] = {
      {__LINE__, V::kAdd, kNumbers, {1, 1, 1, kInf}, {}, {2.5f, -1.25f, 1, kInf}},
      {__LINE__, V::kMul, {0, -0.0f, kNaN, 2}, {kInf, kNaN, 1, -3}, {}, {0, 0, kNaN, -6}},
      {__LINE__, V::kMul, {0x1p-100f, 2}, {0x1p-30f, kDenormal}, {}, {0, 0, 0, 0}},
      {__LINE__, V::kMax, {kNaN, 1, 2, -0.0f}, {1, kNaN, 3, 0}, {}, {1, kNaN, 3, -0.0f}},
      {__LINE__, V::kMin, {kNaN, 1, 2, -0.0f}, {1, kNaN, 3, 0}, {}, {1, kNaN, 2, 0}},
      {__LINE__, V::kSetEqual, {1, 2, kNaN, 0}, {1, 3, kNaN, -0.0f}, {}, {1, 0, 0, 1}},
      {__LINE__, V::kSetGreater, {1, 3, kNaN, 0}, {1, 2, 0, 0}, {}, {0, 1, 0, 0}},
      {__LINE__, V::kSetGreaterEqual, {1, 1, kNaN, 0}, {1, 2, 0, -0.0f}, {}, {1, 0, 0, 1}},
      {__LINE__, V::kSetNotEqual, {1, 1, kNaN, 0}, {1, 2, kNaN, -0.0f}, {}, {0, 1, 1, 0}},
      {__LINE__, V::kFraction, {1.25f, -1.25f, 3, kInf}, {}, {}, {0.25f, 0.75f, 0, kNaN}},
      {__LINE__, V::kTruncate, {1.75f, -1.75f, 3, 0.5f}, {}, {}, {1, -1, 3, 0}},
      {__LINE__, V::kFloor, {1.75f, -1.75f, 3, -0.5f}, {}, {}, {1, -2, 3, -1}},
      {__LINE__, V::kMad, {0, 2, 1, 3}, {kNaN, 3, 1, 0}, {2, 1, -1, 5}, {2, 7, 0, 5}},
      {__LINE__, V::kSelectEqual, {0, -0.0f, 1, kNaN}, {1, 2, 3, 4}, {5, 6, 7, 8}, {1, 2, 7, 8}},
      {__LINE__,
       V::kSelectGreaterEqual,
       {0, -1, 1, kNaN},
       {1, 2, 3, 4},
       {5, 6, 7, 8},
       {1, 6, 3, 8}},
      {__LINE__, V::kSelectGreater, {0, -1, 1, kNaN}, {1, 2, 3, 4}, {5, 6, 7, 8}, {5, 6, 3, 8}},
      {__LINE__, V::kDot4, {1, 2, 3, 0}, {4, 5, 6, kInf}, {}, {32, 32, 32, 32}},
      // The sum is made from the left: the first two cancel out before the third is added.
      {__LINE__, V::kDot3, {0x1p60f, 0x1p60f, 1, 9}, {1, -1, 1, 9}, {}, {1, 1, 1, 1}},
      {__LINE__, V::kDot2Add, {1, 2, 9, 9}, {3, 4, 9, 9}, {10, 9, 9, 9}, {21, 21, 21, 21}},
      {__LINE__, V::kMax4, {1, 4, 3, 2}, {}, {}, {4, 4, 4, 4}},
      {__LINE__, V::kKillGreater, {1, 0, 0, 0}, {}, {}, {1, 1, 1, 1}},
      {__LINE__, V::kKillEqual, {1, 2, 3, 4}, {}, {}, {0, 0, 0, 0}},
      {__LINE__, V::kKillGreaterEqual, {-1, -1, -1, 0}, {}, {}, {1, 1, 1, 1}},
      {__LINE__, V::kKillNotEqual, {0, 0, -0.0f, 0}, {}, {}, {0, 0, 0, 0}},
      {__LINE__, V::kDistance, {9, 2, 3, 9}, {9, 5, 9, 4}, {}, {1, 10, 3, 4}},
      {__LINE__, static_cast<V>(30), kNumbers, kNumbers, {}, {0, 0, 0, 0}},
      // Directions lie in x, z and w.
      {__LINE__, V::kCube, {-4, 9, 2, 3}, {}, {}, {-3, -2, -8, 5}},
      {__LINE__, V::kCube, {4, 9, 4, 4}, {}, {}, {-4, 4, 8, 4}},
      {__LINE__, V::kCube, {1, 9, 3, -3}, {}, {}, {-1, 3, -6, 3}},
      {__LINE__, V::kCube, {1, 9, -3, 2}, {}, {}, {-2, 1, -6, 1}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    Temp(0) = test.a;
    Temp(1) = test.b;
    Temp(2) = test.c;
    Run({ExecEnd({Alu(Vector(test.opcode, Interpolator(0), R(0), R(1), R(2)))})});
    EXPECT_TRUE(Same(exports_.values[0].components, test.expected));
  }
}

TEST_F(ShaderInterpreterTest, ScalarOperations) {
  // The cosine of this float differs from -1 by far less than a float can hold, so the exact
  // comparison with -1 works.
  constexpr float kPi = 3.14159265f;
  // The previous result is 3, unless b says that there is another.
  const struct {
    int line;
    S opcode;
    float a, b;
    // Where the exact result is infinite, the variants differ: the clamped ones give FLT_MAX with
    // the sign of the infinity, the zeroed ones a zero with that sign, and the plain reciprocal
    // and logarithm the infinity itself. For kMulPrevious2, b has to be a usable number, or the
    // result is -FLT_MAX: with b = 1 it is 2 * 3 = 6, with 0 or infinity it is not.
    float expected;
  } kCases[] = {
      {__LINE__, S::kAdd, 1, 2, 3},
      {__LINE__, S::kAddPrevious, 1, 0, 4},
      {__LINE__, S::kMul, 0, kNaN, 0},
      {__LINE__, S::kMulPrevious, 2, 0, 6},
      {__LINE__, S::kMulPrevious2, 2, 1, 6},
      {__LINE__, S::kMulPrevious2, 2, 0, -FLT_MAX},
      {__LINE__, S::kMulPrevious2, 2, kInf, -FLT_MAX},
      {__LINE__, S::kMax, kNaN, 1, 1},
      {__LINE__, S::kMin, 1, 2, 1},
      {__LINE__, S::kSetEqual, -0.0f, 0, 1},
      {__LINE__, S::kSetGreater, 0, 0, 0},
      {__LINE__, S::kSetGreaterEqual, 0, 0, 1},
      {__LINE__, S::kSetNotEqual, kNaN, 0, 1},
      {__LINE__, S::kFraction, -1.25f, 0, 0.75f},
      {__LINE__, S::kTruncate, -1.25f, 0, -1},
      {__LINE__, S::kFloor, -1.25f, 0, -2},
      {__LINE__, S::kExp, 5, 0, 32},
      {__LINE__, S::kLogClamped, 0, 0, -FLT_MAX},
      {__LINE__, S::kLog, 0, 0, -kInf},
      {__LINE__, S::kLog, 32, 0, 5},
      {__LINE__, S::kReciprocalClamped, -0.0f, 0, -FLT_MAX},
      {__LINE__, S::kReciprocalZeroed, 0, 0, 0},
      {__LINE__, S::kReciprocalZeroed, -0.0f, 0, -0.0f},
      {__LINE__, S::kReciprocal, 0, 0, kInf},
      {__LINE__, S::kReciprocalRootClamped, 0, 0, FLT_MAX},
      {__LINE__, S::kReciprocalRootZeroed, 0, 0, 0},
      {__LINE__, S::kReciprocalRoot, 4, 0, 0.5f},
      {__LINE__, S::kSub, 1, 2, -1},
      {__LINE__, S::kSubPrevious, 1, 0, -2},
      {__LINE__, S::kPredicateClear, 1, 0, FLT_MAX},
      {__LINE__, S::kPredicateInvert, 5, 0, 5},
      {__LINE__, S::kPredicateInvert, 0, 0, 1},
      {__LINE__, S::kPredicatePop, 3, 0, 2},
      {__LINE__, S::kPredicateRestore, -0.0f, 0, 0},
      {__LINE__, S::kKillOne, 1, 0, 1},
      {__LINE__, S::kKillGreater, 1, 0, 1},
      {__LINE__, S::kSquareRoot, 9, 0, 3},
      {__LINE__, S::kSin, 0, 0, 0},
      {__LINE__, S::kCos, kPi, 0, -1},
      {__LINE__, S::kRetainPrevious, 1, 0, 3},
      {__LINE__, static_cast<S>(41), 1, 0, 3},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    Temp(0) = {test.a, test.b};
    // Makes the previous result 3 + 0 = 3 in each row; b is just the second component that the
    // tested operation reads.
    Temp(1) = {3, 0};
    // Operations without operands, such as kRetainPrevious, are assembled with no source register
    // at all.
    const bool has_source = GetAluOpcodeInfo(test.opcode).operands != AluScalarOperands::kNone;
    // Both instructions have to be in one program, as the first leaves the previous result that
    // the second may use.
    Run({ExecEnd({Alu(Scalar(S::kAdd, R(2, "x"), R(1, "xy"))),
                  Alu(Scalar(test.opcode, Interpolator(0, "x"),
                             has_source ? std::vector{R(0, "xy")} : std::vector<Register>()))})});
    // The components that are not named are 0, so this also checks that a scalar result masked to
    // x leaves the rest of the export at 0.
    EXPECT_TRUE(Same(exports_.values[0].components, {test.expected}));
  }
  // This operation takes one operand from a constant and the other from a temporary: c7.z - r47.y
  // = 5 - 2 = 3.
  SetConstant(7, {0, 0, 5});
  Temp(47) = {0, 2};
  Run({ExecEnd({Alu(Scalar(S::kSubConstant1, Interpolator(0, "x"), C(7, "z"), R(47, "y")))})});
  EXPECT_TRUE(Same(exports_.values[0].components, {3}));
}

TEST_F(ShaderInterpreterTest, Operands) {
  SetConstant(3, {-1, 2, 3, 4});
  SetConstant(255, {5, 5, 5, 5});
  SetConstant(259, {6, 6, 6, 6});
  const struct {
    int line;
    // A swizzle with fewer than four letters repeats its last one, so "yx" reads y, x, x, x.
    // Negation comes after the absolute value, which is why -Abs turns both denormals into -0.
    Register source;
    Float4 expected;
  } kCases[] = {
      {__LINE__, R(1), {-1, 2, 0, -0.0f}},  // Denormals are zeros with a sign.
      {__LINE__, Abs(R(1)), {1, 2, 0, 0}},      {__LINE__, -Abs(R(1)), {-1, -2, -0.0f, -0.0f}},
      {__LINE__, R(1, "yx"), {2, -1, -1, -1}},  {__LINE__, -C(3), {1, -2, -3, -4}},
      {__LINE__, Abs(C(3, "x")), {1, 1, 1, 1}}, {__LINE__, C(1).a0(), {-1, 2, 3, 4}},
      {__LINE__, C(255).a0(), {0, 0, 0, 0}},  // Outside the window.
      {__LINE__, C(3).aL(), {-1, 2, 3, 4}},   // No loop.
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    // The address comes from w, rounded to the nearest integer: 1.5 gives 2, so C(1).a0() reads
    // constant 3 and C(255).a0() would be constant 257.
    Temp(0) = {0, 0, 0, 1.5f};  // Makes a0 2.
    Temp(1) = {-1, 2, kDenormal, -kDenormal};
    // The empty mask means that the first instruction writes no register and only sets a0, which
    // the move after it then uses.
    Run({ExecEnd(
        {Alu(Vector(V::kMaxAddress, R(0, ""), R(0), R(0))), Move(Interpolator(0), test.source)})});
    EXPECT_TRUE(Same(exports_.values[0].components, test.expected));
  }
  Run({ExecEnd({Move(Color(0), C(3))})}, ShaderType::kPixel);
  EXPECT_TRUE(Same(exports_.values[0].components, {6, 6, 6, 6}));

  // Both halves read a0 before either writes it.
  Temp(0) = {2, 2, 2, 2};
  // The scalar half has to read c3.y, which is 2; with the new a0 it would read c5. It also shows
  // that a0 starts at 0 in each run, since the rows above left it at 2.
  Run({ExecEnd(
      {Alu(Vector(V::kMaxAddress, R(2), R(0), R(0)), Scalar(S::kMax, R(3, "x"), C(3, "yy").a0())),
       Move(Interpolator(0), R(3))})});
  EXPECT_EQ(exports_.values[0].components[0], 2.0f);
}

TEST_F(ShaderInterpreterTest, Results) {
  Temp(1) = {-1, 0.5f, 2, kNaN};
  // The 7 in w has to survive, since no mask below names that component of r2.
  Temp(2) = {7, 7, 7, 7};
  // The scalar half writes last; saturation leaves the previous result as it is.
  Run({ExecEnd({Alu(Vector(V::kMax, R(2, "xyz"), R(1), R(1)).Saturate(),
                    Scalar(S::kAdd, R(2, "x"), R(1, "zz")).Saturate()),
                Alu(Scalar(S::kRetainPrevious, R(3, "x"))), Move(Interpolator(0), R(2)),
                Move(Interpolator(1), R(3))})});
  // The vector half gives x, y and z as 0, 0.5 and 1 after saturation. The scalar half then adds 2
  // + 2 = 4, saturates it to 1 and overwrites x. The previous result is still 4, which the next
  // instruction copies to r3.
  EXPECT_TRUE(Same(exports_.values[0].components, {1, 0.5f, 1, 7}));
  EXPECT_EQ(exports_.values[1].components[0], 4.0f);

  Run({Alloc(AllocKind::kPosition, 1),
       ExecEnd({Alu(Vector(V::kMax, Position("x1_0"), R(1), R(1)).Saturate(),
                    Scalar(S::kAdd, Position("__z"), R(1, "zz")))})});
  // The two halves fill one export together: x is -1 saturated to 0, the mask letters 1 and 0 give
  // y and w, and the scalar half adds z = 4. Constants count as written, so all four mask bits are
  // set.
  EXPECT_TRUE(Same(exports_.values[62].components, {0, 1, 4, 0}));
  EXPECT_EQ(exports_.values[62].mask, 0b1111u);
  EXPECT_THAT(exports_.allocs, ::testing::ElementsAre(std::pair(AllocKind::kPosition, 1u)));
}

TEST_F(ShaderInterpreterTest, VertexFormats) {
  using F = VertexFormat;
  // Components are taken from the lowest bits up: 64, 0, 255 and 128, or 64, 0, -1 and -128 when
  // signed.
  constexpr uint32_t kBytes = 0x80FF0040;
  const struct {
    int line;
    VertexFetchOptions options;
    std::array<uint32_t, 4> words;
    // Signed fractions are divided by 127 and stop at -1, so -128 does not become -128/127. With
    // signed_rf_mode the value is (2 * v + 1) / 255 instead, where 64 gives 129/255 and 0 is not
    // zero. The exponent adjustment of -1 halves the result, also for integers. Components that a
    // format lacks are 0, w included, and so are all of them for an unknown format.
    Float4 expected;
  } kCases[] = {
      {__LINE__, {F::k_8_8_8_8}, {kBytes}, {64 / 255.0f, 0, 1, 128 / 255.0f}},
      {__LINE__,
       {.format = F::k_8_8_8_8, .is_signed = true},
       {kBytes},
       {64 / 127.0f, 0, -1 / 127.0f, -1}},
      {__LINE__,
       {.format = F::k_8_8_8_8, .is_signed = true, .signed_rf_mode = true},
       {kBytes},
       {129 / 255.0f, 1 / 255.0f, -1 / 255.0f, -1}},
      {__LINE__,
       {.format = F::k_8_8_8_8, .exp_adjust = -1, .is_signed = true, .is_integer = true},
       {kBytes},
       {32, 0, -0.5f, -64}},
      {__LINE__,
       {.format = F::k_2_10_10_10, .is_integer = true},
       {1 | 2 << 10 | 3 << 20 | 3u << 30},
       {1, 2, 3, 3}},
      {__LINE__,
       {.format = F::k_10_11_11, .is_integer = true},
       {2047 | 5 << 11 | 1023u << 22},
       {2047, 5, 1023, 0}},
      {__LINE__,
       {.format = F::k_11_11_10, .is_integer = true},
       {1023 | 5 << 10 | 2047u << 21},
       {1023, 5, 2047, 0}},
      {__LINE__,
       {.format = F::k_16_16, .is_signed = true, .is_integer = true},
       {0xFFFF0005},
       {5, -1, 0, 0}},
      {__LINE__,
       {.format = F::k_16_16_16_16, .is_integer = true},
       {0x20001, 0x40003},
       {1, 2, 3, 4}},
      // Neither denormal nor infinite: 0x0001 and 0x7C00.
      {__LINE__, {F::k_16_16_FLOAT}, {0x7C000001}, {0, 65536, 0, 0}},
      {__LINE__, {F::k_16_16_16_16_FLOAT}, {0xC0003C00, 0x80003800}, {1, -2, 0.5f, -0.0f}},
      {__LINE__, {F::k_32}, {0x80000000, 1}, {0.5f, 0, 0, 0}},
      {__LINE__,
       {.format = F::k_32_32, .is_signed = true},
       {0x80000000, 0x40000000},
       {-1, 0.5f, 0, 0}},
      {__LINE__,
       {.format = F::k_32_32_32_32, .is_signed = true, .is_integer = true},
       {1, 2, 3, 0xFFFFFFFF},
       {1, 2, 3, -1}},
      {__LINE__, {F::k_32_FLOAT}, {0x3F800000, 0x3F800000}, {1, 0, 0, 0}},
      {__LINE__, {F::k_32_32_FLOAT}, {1, 0x3F800000, 5}, {0x1p-149f, 1, 0, 0}},
      {__LINE__, {F::k_32_32_32_FLOAT}, {0x3F800000, 0x40000000, 0x7F800000, 5}, {1, 2, kInf, 0}},
      {__LINE__, {F::k_32_32_32_32_FLOAT}, {0x3F800000, 0, 0, 0x40000000}, {1, 0, 0, 2}},
      {__LINE__, {static_cast<F>(5)}, {~0u, ~0u}, {0, 0, 0, 0}},
  };
  constexpr uint32_t kAddress = 0x1000;
  // Each fetch constant takes two registers. The low two bits of the first are not part of the
  // address: they are 3 here and 0 in VertexAddresses, and both read from kAddress.
  registers_.Set(reg::SHADER_CONSTANT_FETCH_00_0 + 2 * 5, kAddress | 3);
  // The buffer is four words long, enough for the largest format. The low two bits choose the byte
  // order, and 0 reads the words just as memcpy stores them.
  registers_.Set(reg::SHADER_CONSTANT_FETCH_00_0 + 2 * 5 + 1, 4 << 2);
  uint8_t* const data = memory_.data() + kAddress;
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    // Copies all four words, so those a row does not name are zero and nothing is left of the row
    // before.
    std::memcpy(data, test.words.data(), 16);
    Temp(0) = {};
    Run({ExecEnd({VertexFetch(R(1), R(0), 5, test.options)})});
    // Looks at the temporary itself, as a move to an export would turn the fetched denormal
    // 0x1p-149 into 0.
    EXPECT_TRUE(Same(Temp(1), test.expected));
  }
}

TEST_F(ShaderInterpreterTest, VertexAddresses) {
  // Word i holds i, in each of the byte orders that vertices come in.
  constexpr uint32_t kAddress = 0x2000;
  constexpr uint32_t kWordCount = 16;
  // Stride and offset count in words, so vertex i is word 2 * i + 1.
  constexpr VertexFetchOptions kWord = {
      .format = VertexFormat::k_32, .stride = 2, .offset = 1, .is_integer = true};
  VertexFetchOptions rounded = kWord;
  rounded.is_index_rounded = true;
  VertexFetchOptions before = kWord;
  before.offset = -3;
  const struct {
    int line;
    float index;
    VertexFetchOptions options;
    // The index is rounded down, or to the nearest with is_index_rounded: 2.75 reads word 2 * 2 +
    // 1 = 5 or 2 * 3 + 1 = 7. With an offset of -3, index 1 asks for word -1 and gets 0. Index 7
    // reads word 15, the last one, and 8 would need word 17. A NaN counts as index 0, which gives
    // word 1.
    float expected;
  } kCases[] = {
      {__LINE__, 3, kWord, 7},  {__LINE__, 2.75f, kWord, 5}, {__LINE__, 2.75f, rounded, 7},
      {__LINE__, 3, before, 3}, {__LINE__, 1, before, 0},  // Before the buffer.
      {__LINE__, 7, kWord, 15}, {__LINE__, 8, kWord, 0},   // Past it.
      {__LINE__, -1, kWord, 0}, {__LINE__, kNaN, kWord, 1},  {__LINE__, kInf, kWord, 0},
  };
  registers_.Set(reg::SHADER_CONSTANT_FETCH_00_0, kAddress);
  uint8_t* const data = memory_.data() + kAddress;
  // Surrounds the buffer with set bits, so a fetch that strays out of it cannot return the
  // expected 0 by chance.
  std::memset(data - 64, 0xFF, 64 + kWordCount * 4 + 64);
  for (uint32_t swap = 0; swap < 4; ++swap) {
    SCOPED_TRACE(swap);
    constexpr uint32_t kFirstByte[] = {0, 1, 3, 2};  // Where the lowest byte lies.
    registers_.Set(reg::SHADER_CONSTANT_FETCH_00_0 + 1, kWordCount << 2 | swap);
    // Clears the bytes of the previous byte order, which lie at other places in each word.
    std::memset(data, 0, kWordCount * 4);
    for (uint32_t i = 0; i < kWordCount; ++i) data[4 * i + kFirstByte[swap]] = i;
    for (const auto& test : kCases) {
      SCOPED_TRACE(test.line);
      // The index is in y, so the fetch has to follow the swizzle of its source.
      Temp(0) = {0, test.index};
      Run({ExecEnd({VertexFetch(R(1), R(0, "y"), 0, test.options)})});
      EXPECT_EQ(Temp(1)[0], test.expected);
    }
  }

  // A mini fetch reads the vertex of the full one before, and only what its own mask names.
  Temp(0) = {2};
  Temp(1) = {9, 9, 9, 9};
  Run({ExecEnd(
      {VertexFetch(R(2, "x"), R(0, "x"), 0, kWord),
       MiniVertexFetch(R(1, "1x_0"), 7,
                       {.format = VertexFormat::k_32, .offset = 3, .is_integer = true})})});
  EXPECT_TRUE(Same(Temp(1), {1, 7, 9, 0}));

  // Group 31 has room for a constant that does not exist.
  Instruction missing = VertexFetch(R(1), R(0), 93, kWord);
  missing.words[0] |= 3 << 25;
  Run({ExecEnd({missing})});
  EXPECT_TRUE(Same(Temp(1), {0, 0, 0, 0}));
}

TEST_F(ShaderInterpreterTest, TextureFetchesGiveConstants) {
  Temp(1) = {9, 9, 9, 9};
  Temp(0) = {5, 5, 5, 5};
  Run({ExecEnd(
      {TextureFetch(R(1, "x1_0"), R(0), 3), SetTextureState(FetchOpcode::kSetLod, R(1))})});
  // The fetched component reads as 0, the mask supplies 1 and 0, and z is kept.
  EXPECT_TRUE(Same(Temp(1), {0, 1, 9, 0}));
  EXPECT_TRUE(Same(Temp(0), {5, 5, 5, 5}));
}

TEST_F(ShaderInterpreterTest, Predicates) {
  // Export i is written when the predicate is set after the operation.
  const struct {
    int line;
    // The predicate is set when the test against zero holds. Pop subtracts 1 first, so 1 sets it
    // and 2 does not. The push operations also look at their first operand: it is 0 in the row
    // that sets the predicate and 1 in the row that does not.
    Instruction set;
    bool expected;
  } kCases[] = {
      {__LINE__, Alu(Scalar(S::kPredicateEqual, R(1, ""), C(0, "x"))), true},
      {__LINE__, Alu(Scalar(S::kPredicateNotEqual, R(1, ""), C(0, "x"))), false},
      {__LINE__, Alu(Scalar(S::kPredicateGreater, R(1, ""), C(0, "y"))), true},
      {__LINE__, Alu(Scalar(S::kPredicateGreaterEqual, R(1, ""), -C(0, "y"))), false},
      {__LINE__, Alu(Scalar(S::kPredicateInvert, R(1, ""), C(0, "y"))), true},
      {__LINE__, Alu(Scalar(S::kPredicatePop, R(1, ""), C(0, "y"))), true},
      {__LINE__, Alu(Scalar(S::kPredicatePop, R(1, ""), C(0, "z"))), false},
      {__LINE__, Alu(Scalar(S::kPredicateRestore, R(1, ""), C(0, "x"))), true},
      {__LINE__, Alu(Vector(V::kPredicateNotEqualPush, R(1, ""), C(0, "x"), C(0, "y"))), true},
      {__LINE__, Alu(Vector(V::kPredicateEqualPush, R(1, ""), C(0, "y"), C(0, "x"))), false},
  };
  SetConstant(0, {0, 1, 2, 3});
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    // Tries the predicate on single instructions, on a clause and on a clause that ends the
    // shader. If it is set, exports 0, 2 and 4 appear; if not, 1 and 3 do, and the end after 3
    // keeps 4 from being reached.
    Run({Exec({test.set, Move(Interpolator(0), C(0)).IfPredicate(true),
               Move(Interpolator(1), C(0)).IfPredicate(false)}),
         Exec({Move(Interpolator(2), C(0))}).IfPredicate(true),
         ExecEnd({Move(Interpolator(3), C(0))}).IfPredicate(false),
         ExecEnd({Move(Interpolator(4), C(0))})});
    const auto set = [&](uint32_t index) { return exports_.values.contains(index); };
    EXPECT_EQ(set(0), test.expected);
    EXPECT_EQ(set(1), !test.expected);
    EXPECT_EQ(set(2), test.expected);
    EXPECT_EQ(set(3), !test.expected);
    EXPECT_EQ(set(4), test.expected);  // An end that is left out does not end the shader.
  }
}

TEST_F(ShaderInterpreterTest, ControlFlow) {
  // r0 counts in steps of 1, r1 sums up what the loop index selects.
  SetConstant(0, {1, 1, 1, 1});
  // Constant 100 + i holds i in x, so what a step adds to r1.x is the loop index itself, and 0
  // outside loops.
  for (uint32_t i = 0; i < 32; ++i) SetConstant(100 + i, Float4{static_cast<float>(i)});
  // The arguments are count, start and step: loop 0 runs with 0, 1, 2, loop 1 not at all, loop 2
  // with 10, 7, 4, 1 and loop 3 twice with 20.
  SetLoop(0, 3, 0, 1);
  SetLoop(1, 0, 0, 1);
  SetLoop(2, 4, 10, -3);
  SetLoop(3, 2, 20, 0);
  // Sets bool 32 + 3 = 35; bool 34 stays false.
  registers_.Set(reg::SHADER_CONSTANT_BOOL_000_031 + 1, 1 << 3);

  const Instruction count = Alu(Vector(V::kAdd, R(0), R(0), C(0)));
  const Instruction sum = Alu(Vector(V::kAdd, R(1), R(1), C(100).aL()));
  const ControlFlow step = Exec({count, sum});
  // Wraps the step in one loop after the other, from the inside out, so the last loop named is the
  // outermost.
  const auto nest = [&](std::initializer_list<uint32_t> loops) {
    std::vector<ControlFlow> program = {step};
    for (const uint32_t loop : loops) {
      // The program grows by four entries with each loop, so its size gives each pair of labels a
      // name of its own: 1, 5, 9 and so on.
      const std::string name = std::to_string(program.size());
      program.insert(program.begin(), {LoopStart(loop, "end" + name), Label("body" + name)});
      program.insert(program.end(), {LoopEnd(loop, "body" + name), Label("end" + name)});
    }
    program.push_back(ExecEnd());
    return program;
  };
  const struct {
    int line;
    std::vector<ControlFlow> program;
    // Four loops of three passes make 81 steps; the innermost runs 27 times and adds 0 + 1 + 2
    // each time, which is 81 as well. The predicate starts out false, so the conditional loop end
    // leaves after one pass. Loop ends and returns that have nothing to end are passed over, and a
    // program that runs out of clauses stops.
    float count, sum;
  } kCases[] = {
      {__LINE__, nest({0}), 3, 0 + 1 + 2},
      {__LINE__, nest({1}), 0, 0},
      {__LINE__, nest({2}), 4, 10 + 7 + 4 + 1},
      {__LINE__, nest({0, 0, 0, 0}), 81, 81},
      // Inside four loops the fifth is left out, with its body.
      {__LINE__, nest({0, 0, 0, 0, 0}), 0, 0},
      // The index is that of the loop around it again once a loop has ended.
      {__LINE__,
       {LoopStart(3, "end"), Label("body"), LoopStart(0, "inner end"), Label("inner"), step,
        LoopEnd(0, "inner"), Label("inner end"), step, LoopEnd(3, "body"), Label("end"), ExecEnd()},
       8,
       2 * (0 + 1 + 2 + 20)},
      // A repeating loop starts with the index of the one around it.
      {__LINE__,
       {LoopStart(3, "end"), Label("body"), LoopStart(0, "inner end", true), Label("inner"), step,
        LoopEnd(0, "inner"), Label("inner end"), LoopEnd(3, "body"), Label("end"), ExecEnd()},
       6,
       2 * (20 + 21 + 22)},
      {__LINE__,
       {LoopStart(0, "end"), Label("body"), step, LoopEnd(0, "body").IfPredicate(false),
        Label("end"), ExecEnd()},
       1,
       0},
      {__LINE__, {LoopEnd(0, "nowhere"), step, ExecEnd(), Label("nowhere")}, 1, 0},
      {__LINE__, {Jump("end"), step, Label("end"), step, ExecEnd()}, 1, 0},
      {__LINE__, {Jump("end").IfBool(35, true), step, Label("end"), ExecEnd()}, 0, 0},
      {__LINE__, {Jump("end").IfBool(35, false), step, Label("end"), ExecEnd()}, 1, 0},
      {__LINE__, {Exec({count}).IfBool(35, true), Exec({count}).IfBool(34, true), ExecEnd()}, 1, 0},
      {__LINE__, {Call("sub"), Call("sub"), ExecEnd(), Label("sub"), step, Return()}, 2, 0},
      // A subroutine that calls itself gets four levels deep, and goes on after each call.
      {__LINE__, {Call("sub"), ExecEnd(), Label("sub"), step, Call("sub"), Return()}, 4, 0},
      {__LINE__, {Return(), step, ExecEnd()}, 1, 0},
      {__LINE__, {step, Nop()}, 1, 0},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    // Both registers add up over a whole program, so they have to start from zero in each row.
    Temp(0) = {};
    Temp(1) = {};
    Run(test.program);
    EXPECT_EQ(Temp(0)[0], test.count);
    EXPECT_EQ(Temp(1)[0], test.sum);
  }

  // What never ends is ended.
  Run({Label("here"), Jump("here")});

  // Registers are indexed too, and wrap.
  SetLoop(0, 1, 5, 0);
  // The index is 5, and there are 64 registers: the source 63 + 5 = 68 wraps to r4, the
  // destination 62 + 5 = 67 to r3.
  Temp(4) = {7};
  Run({LoopStart(0, "end"), Label("body"), Exec({Move(R(62).aL(), R(63).aL())}), LoopEnd(0, "body"),
       Label("end"), ExecEnd()});
  EXPECT_EQ(Temp(3)[0], 7.0f);
}

TEST_F(ShaderInterpreterTest, TracesWhatItReads) {
  const testing::TempFolder folder;
  TraceWriter trace(memory_.data());
  ASSERT_TRUE(trace.Open(folder / "trace", 0));
  registers_.Set(reg::SHADER_CONSTANT_FETCH_00_0, 0x3000);
  registers_.Set(reg::SHADER_CONSTANT_FETCH_00_0 + 1, 3 << 2);
  // The fixture's interpreter has no trace writer, so this one is made with it, over the same
  // registers and memory.
  ShaderInterpreter interpreter(registers_, memory_, &trace);
  // The mask leaves out x, so the first word of the vertex is not read and does not show up in the
  // trace.
  const auto words = Program({ExecEnd({VertexFetch(R(1, "_yzw"), R(0), 0)})});
  interpreter.SetShader(ShaderType::kVertex, words);
  interpreter.Execute();
  // The file is read back next, so the writer has to be finished with it.
  trace.Close();
  // Two of the three words that are asked for lie inside the buffer.
  const std::string file = testing::ReadText(folder / "trace");
  // 48 bytes come before the first record, and each record is 20 bytes followed by the 4 bytes of
  // the word that was read.
  ASSERT_EQ(file.size(), 48u + 2 * (20 + 4));
  uint32_t first[2];
  std::memcpy(first, file.data() + 48, sizeof(first));
  // The second number is the address of the word for y, one word past the start at 0x3000.
  EXPECT_THAT(first, ::testing::ElementsAre(6, 0x3004));
}

}  // namespace
}  // namespace orvane::graphics
