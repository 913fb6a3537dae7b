/*
 * Builds small shaders, decodes them and runs them in the executor, then compares its output lanes
 * with a table of known results or with a reference implementation. The table kCases also names
 * the opcodes for the test over combinations of special values, and counts towards the check that
 * no opcode lacks a test. Single instructions are checked with Evaluate and sequences with
 * ReferenceLane, since the executor may treat neighbouring instructions together. The runs are
 * repeated for the available instruction sets, and Agree compares results under the rules of an
 * opcode.
 */
#include "d3d12/shader/engine/executor.h"
#include "d3d12/shader/testing/reference.h"
#include "d3d12/shader/testing/test_resources.h"

#include <gtest/gtest.h>

#include <bit>
#include <set>

namespace compat::shader::testing {
namespace {

// Registers hold bare bits, so float values are written as their bits: F(1) is 0x3F800000.
constexpr uint32_t F(float value) {
  return std::bit_cast<uint32_t>(value);
}

constexpr uint32_t kTrue = 0xFFFFFFFF;
constexpr uint32_t kNan = 0x7FC00000;
constexpr uint32_t kInfinity = 0x7F800000;
constexpr uint32_t kNegative = 0x80000000;
// The smallest denormal. Arithmetic takes it as zero, as in the rows for kAdd and kDiv, while kMov
// and kMovC keep its bits.
constexpr uint32_t kDenormal = 0x00000001;
constexpr uint32_t kGreatest = 0x7F7FFFFF;

// One instruction with its sources and results. The arrays are filled from the front, and the rest
// is zero; the second result counts only for opcodes with two destinations, such as kSinCos, kIMul
// and kUDiv.
struct Case {
  int line;
  Opcode opcode;
  std::array<uint32_t, 4> sources;
  std::array<uint32_t, 2> expected;
};

// Rows of one opcode must stay together: AgreesWithTheReference drops a repeated opcode only when
// it follows itself. Shift counts use their low five bits, so 3 shifted by 33 is 6. A bit field
// that passes the top ends there: 16 bits from bit 24 of 0x87654321 give 0x87. Integer division by
// zero sets all bits of both results, while float division gives infinity or NaN.
const Case kCases[] = {
    {__LINE__, Opcode::kAdd, {F(1.5f), F(2.25f)}, {F(3.75f)}},
    {__LINE__, Opcode::kAdd, {F(1), F(-1)}, {0}},
    {__LINE__, Opcode::kAdd, {kDenormal, kDenormal}, {0}},
    {__LINE__, Opcode::kAdd, {kInfinity, kInfinity | kNegative}, {kNan}},
    {__LINE__, Opcode::kMul, {F(3), F(-0.5f)}, {F(-1.5f)}},
    {__LINE__, Opcode::kMul, {kNegative, F(5)}, {kNegative}},
    {__LINE__, Opcode::kMul, {0x00800000, F(0.5f)}, {0}},  // Too small for a normal number.
    {__LINE__, Opcode::kMul, {0, kInfinity}, {kNan}},
    // The exact product has more digits than the rounded one, which fusing would show.
    {__LINE__, Opcode::kMad, {0x3F800001, 0x3F800001, 0xBF800002}, {0}},
    {__LINE__, Opcode::kDiv, {F(1), F(3)}, {0x3EAAAAAB}},
    {__LINE__, Opcode::kDiv, {F(-1), 0}, {kInfinity | kNegative}},
    {__LINE__, Opcode::kDiv, {0, 0}, {kNan}},
    {__LINE__, Opcode::kDiv, {F(1), kDenormal}, {kInfinity}},

    {__LINE__, Opcode::kMax, {F(3), kNan}, {F(3)}},
    {__LINE__, Opcode::kMax, {kNan, F(3)}, {F(3)}},
    {__LINE__, Opcode::kMax, {kNan, kNan}, {kNan}},
    {__LINE__, Opcode::kMax, {kNegative, 0}, {0}},
    {__LINE__, Opcode::kMax, {0, kNegative}, {0}},
    {__LINE__, Opcode::kMax, {kNegative, kNegative}, {kNegative}},
    {__LINE__, Opcode::kMax, {F(-2), F(-3)}, {F(-2)}},
    {__LINE__, Opcode::kMin, {F(3), kNan}, {F(3)}},
    {__LINE__, Opcode::kMin, {kNan, F(3)}, {F(3)}},
    {__LINE__, Opcode::kMin, {kNegative, 0}, {kNegative}},
    {__LINE__, Opcode::kMin, {0, kNegative}, {kNegative}},
    {__LINE__, Opcode::kMin, {F(-2), F(-3)}, {F(-3)}},

    {__LINE__, Opcode::kEq, {0, kNegative}, {kTrue}},
    {__LINE__, Opcode::kEq, {kNan, kNan}, {0}},
    {__LINE__, Opcode::kEq, {kDenormal, 0}, {kTrue}},
    {__LINE__, Opcode::kNe, {kNan, kNan}, {kTrue}},
    {__LINE__, Opcode::kNe, {F(1), F(1)}, {0}},
    {__LINE__, Opcode::kLt, {F(1), F(2)}, {kTrue}},
    {__LINE__, Opcode::kLt, {kNan, F(2)}, {0}},
    {__LINE__, Opcode::kLt, {0, kDenormal}, {0}},
    {__LINE__, Opcode::kGe, {F(2), F(2)}, {kTrue}},
    {__LINE__, Opcode::kGe, {F(2), kNan}, {0}},

    {__LINE__, Opcode::kFrc, {F(-1.25f)}, {F(0.75f)}},
    {__LINE__, Opcode::kRoundNe, {F(2.5f)}, {F(2)}},
    {__LINE__, Opcode::kRoundNe, {F(-0.25f)}, {kNegative}},
    {__LINE__, Opcode::kRoundNi, {F(-1.5f)}, {F(-2)}},
    {__LINE__, Opcode::kRoundPi, {F(1.5f)}, {F(2)}},
    {__LINE__, Opcode::kRoundZ, {F(-1.5f)}, {F(-1)}},
    {__LINE__, Opcode::kSqrt, {F(9)}, {F(3)}},
    {__LINE__, Opcode::kSqrt, {F(-1)}, {kNan}},
    {__LINE__, Opcode::kRsq, {F(16)}, {F(0.25f)}},
    {__LINE__, Opcode::kRsq, {0}, {kInfinity}},
    {__LINE__, Opcode::kRcp, {F(4)}, {F(0.25f)}},
    {__LINE__, Opcode::kRcp, {kNegative}, {kInfinity | kNegative}},
    {__LINE__, Opcode::kRcp, {kGreatest}, {0}},
    {__LINE__, Opcode::kExp, {0}, {F(1)}},
    {__LINE__, Opcode::kExp, {F(-3)}, {F(0.125f)}},
    {__LINE__, Opcode::kExp, {F(200)}, {kInfinity}},
    {__LINE__, Opcode::kExp, {F(-130)}, {0}},
    {__LINE__, Opcode::kExp, {kInfinity | kNegative}, {0}},
    {__LINE__, Opcode::kExp, {kNan}, {kNan}},
    {__LINE__, Opcode::kLog, {F(8)}, {F(3)}},
    {__LINE__, Opcode::kLog, {F(1)}, {0}},
    {__LINE__, Opcode::kLog, {kNegative}, {kInfinity | kNegative}},
    {__LINE__, Opcode::kLog, {kDenormal}, {kInfinity | kNegative}},
    {__LINE__, Opcode::kLog, {F(-1)}, {kNan}},
    {__LINE__, Opcode::kLog, {kInfinity}, {kInfinity}},
    {__LINE__, Opcode::kSinCos, {0}, {0, F(1)}},
    {__LINE__, Opcode::kSinCos, {F(0.5f)}, {0x3EF57744, 0x3F60A940}},
    {__LINE__, Opcode::kSinCos, {kInfinity}, {kNan, kNan}},

    {__LINE__, Opcode::kFToI, {F(-2.9f)}, {static_cast<uint32_t>(-2)}},
    {__LINE__, Opcode::kFToI, {kNan}, {0}},
    {__LINE__, Opcode::kFToI, {F(3e9f)}, {0x7FFFFFFF}},
    {__LINE__, Opcode::kFToI, {F(-3e9f)}, {0x80000000}},
    {__LINE__, Opcode::kFToU, {F(3e9f)}, {3000000000}},
    {__LINE__, Opcode::kFToU, {F(5e9f)}, {0xFFFFFFFF}},
    {__LINE__, Opcode::kFToU, {F(-1)}, {0}},
    {__LINE__, Opcode::kFToU, {kNan}, {0}},
    {__LINE__, Opcode::kIToF, {static_cast<uint32_t>(-7)}, {F(-7)}},
    {__LINE__, Opcode::kUToF, {0xFFFFFFFF}, {F(4294967296.0f)}},
    {__LINE__, Opcode::kUToF, {0x80000081}, {0x4F000001}},  // Rounded once, upwards.
    {__LINE__, Opcode::kF32ToF16, {F(1)}, {0x3C00}},
    {__LINE__, Opcode::kF32ToF16, {F(65520)}, {0x7C00}},
    {__LINE__, Opcode::kF32ToF16, {F(0x1p-24f)}, {1}},
    {__LINE__, Opcode::kF32ToF16, {F(0x1p-25f)}, {0}},
    {__LINE__, Opcode::kF16ToF32, {0xABCD3C00}, {F(1)}},
    {__LINE__, Opcode::kF16ToF32, {0x8001}, {F(-0x1p-24f)}},
    {__LINE__, Opcode::kF16ToF32, {0x7C00}, {kInfinity}},

    {__LINE__, Opcode::kMov, {kDenormal}, {kDenormal}},
    {__LINE__, Opcode::kMovC, {kNegative, 1, 2}, {1}},
    {__LINE__, Opcode::kMovC, {0, 1, kDenormal}, {kDenormal}},
    {__LINE__, Opcode::kAnd, {0xFF00FF00, 0x0FF00FF0}, {0x0F000F00}},
    {__LINE__, Opcode::kOr, {0xFF00FF00, 0x0FF00FF0}, {0xFFF0FFF0}},
    {__LINE__, Opcode::kXor, {0xFF00FF00, 0x0FF00FF0}, {0xF0F0F0F0}},
    {__LINE__, Opcode::kNot, {0x0000FFFF}, {0xFFFF0000}},
    {__LINE__, Opcode::kIAdd, {0xFFFFFFFF, 2}, {1}},
    {__LINE__, Opcode::kINeg, {5}, {static_cast<uint32_t>(-5)}},
    {__LINE__, Opcode::kIMad, {static_cast<uint32_t>(-3), 5, 1}, {static_cast<uint32_t>(-14)}},
    {__LINE__, Opcode::kUMad, {0x10000, 0x10000, 7}, {7}},
    {__LINE__, Opcode::kIMul, {static_cast<uint32_t>(-2), 3}, {0xFFFFFFFF, 0xFFFFFFFA}},
    {__LINE__, Opcode::kUMul, {0xFFFFFFFF, 0xFFFFFFFF}, {0xFFFFFFFE, 1}},
    {__LINE__, Opcode::kUDiv, {0xFFFFFFFF, 0x280000}, {1638, 1048575}},
    {__LINE__, Opcode::kUDiv, {0xFFFFFFFE, 0xFFFFFFFF}, {0, 0xFFFFFFFE}},
    {__LINE__, Opcode::kUDiv, {7, 0}, {0xFFFFFFFF, 0xFFFFFFFF}},
    {__LINE__, Opcode::kIEq, {kNan, kNan}, {kTrue}},
    {__LINE__, Opcode::kINe, {0, kNegative}, {kTrue}},
    {__LINE__, Opcode::kILt, {0x80000000, 0}, {kTrue}},
    {__LINE__, Opcode::kIGe, {0x80000000, 0}, {0}},
    {__LINE__, Opcode::kULt, {0x80000000, 0}, {0}},
    {__LINE__, Opcode::kUGe, {0x80000000, 0x80000000}, {kTrue}},
    {__LINE__, Opcode::kIMin, {0xFFFFFFFF, 1}, {0xFFFFFFFF}},
    {__LINE__, Opcode::kIMax, {0xFFFFFFFF, 1}, {1}},
    {__LINE__, Opcode::kUMin, {0xFFFFFFFF, 1}, {1}},
    {__LINE__, Opcode::kUMax, {0xFFFFFFFF, 1}, {0xFFFFFFFF}},
    {__LINE__, Opcode::kIShl, {3, 33}, {6}},
    {__LINE__, Opcode::kUShr, {0x80000000, 31}, {1}},
    {__LINE__, Opcode::kIShr, {0x80000000, 31}, {0xFFFFFFFF}},
    {__LINE__, Opcode::kUBfe, {8, 16, 0x12345678}, {0x34}},
    {__LINE__, Opcode::kUBfe, {0, 4, 0xFFFFFFFF}, {0}},
    {__LINE__, Opcode::kUBfe, {16, 24, 0x87654321}, {0x87}},
    {__LINE__, Opcode::kIBfe, {8, 0, 0x80}, {0xFFFFFF80}},
    {__LINE__, Opcode::kIBfe, {1, 31, 0x80000000}, {0xFFFFFFFF}},
    {__LINE__, Opcode::kIBfe, {16, 24, 0x87654321}, {0xFFFFFF87}},
    {__LINE__, Opcode::kBfi, {8, 4, 0xFFF, 0x12345678}, {0x12345FF8}},
    {__LINE__, Opcode::kBfi, {31, 1, 3, 1}, {7}},
    {__LINE__, Opcode::kBfi, {0, 8, 0xFF, 0x1234}, {0x1234}},
    {__LINE__, Opcode::kFirstBitHi, {0x00800000}, {8}},
    {__LINE__, Opcode::kFirstBitHi, {0}, {0xFFFFFFFF}},
    {__LINE__, Opcode::kFirstBitLo, {0x00800000}, {23}},
    {__LINE__, Opcode::kFirstBitLo, {0}, {0xFFFFFFFF}},
    {__LINE__, Opcode::kBfRev, {0x00000005}, {0xA0000000}},
};

// Returns null on failure, with the decoder's message recorded. Callers assert on the result
// themselves, since ASSERT_TRUE works only in functions that return nothing.
std::shared_ptr<const Program> Decode(const TestShader& shader) {
  std::string error;
  auto program = DecodeProgram(shader.Container(), error);
  EXPECT_TRUE(program) << error;
  return program;
}

// One instruction on registers 0 and up; results in 4 and 5.
TestInstruction MakeInstruction(Opcode opcode, std::string_view mask,
                                const std::vector<TestOperand>& sources) {
  // Operands are the destinations and then the sources. An opcode with two results writes the
  // second to register 5 under the same mask.
  TestInstruction instruction{opcode, {Temp(4, mask)}};
  if (GetOpcodeInfo(opcode).destination_count == 2) {
    instruction.operands.push_back(Temp(5, mask));
  }
  instruction.operands.insert(instruction.operands.end(), sources.begin(), sources.end());
  return instruction;
}

// Checks each row twice: against Evaluate, which finds a wrong row or reference, and then in the
// executor, with the sources in registers and as immediates.
TEST(Arithmetic, GivesTheExpectedResults) {
  for (const Case& row : kCases) {
    SCOPED_TRACE(::testing::Message() << "line " << row.line);
    const OpcodeInfo& info = GetOpcodeInfo(row.opcode);
    const auto reference = Evaluate(row.opcode, row.sources);
    for (int i = 0; i < info.destination_count; ++i) {
      EXPECT_TRUE(Agree(row.opcode, row.expected[i], reference[i])) << std::hex << reference[i];
    }
    // Immediates take shorter ways through the executor than registers do.
    for (const bool immediate : {false, true}) {
      TestShader shader(dxbc::ProgramType::kVertex);
      // Registers 0 to 3 are for sources, 4 and 5 for results.
      shader.Temps(6).Output(0).Output(1);
      std::vector<TestOperand> sources;
      for (int i = 0; i < info.source_count; ++i) {
        shader.Add(Opcode::kMov, {Temp(i), Value(row.sources[i])});
        sources.push_back(immediate ? Value(row.sources[i]) : Temp(i, "x"));
      }
      // Only y is written although register sources come from x, so a result that lands in the
      // wrong component shows.
      shader.Add(MakeInstruction(row.opcode, "y", sources));
      shader.Add(Opcode::kMov, {Out(0), Temp(4)}).Add(Opcode::kMov, {Out(1), Temp(5)});
      shader.Add(Opcode::kRet);
      const auto program = Decode(shader);
      ASSERT_TRUE(program);
      for (const InstructionSet set : AvailableInstructionSets()) {
        TestResources resources;
        Executor executor(set);
        executor.Bind(program, resources);
        executor.Run(kAllLanes, kAllLanes);
        for (int i = 0; i < info.destination_count; ++i) {
          // Component 1 is the y written above. All lanes have the same sources, so lane 5 stands
          // for the rest.
          const auto place = program->FindOutput(OperandType::kOutput, i, 1);
          const uint32_t result = executor.lanes(place).words[5];
          EXPECT_TRUE(Agree(row.opcode, row.expected[i], result)) << std::hex << result;
        }
      }
    }
  }
}

// Every instruction over all combinations of special values, for one to four components, with all
// lanes running and with some.
TEST(Arithmetic, AgreesWithTheReference) {
  // Special floats and integers for opcodes with one or two sources: 24 values give up to 24 * 24
  // = 576 rows.
  const std::vector<uint32_t> kValues = {
      0,          kNegative,  kDenormal,  0x807FFFFF, F(1),      F(-1),      F(0.5f),    F(2.5f),
      F(-3.75f),  F(1e-20f),  F(1e10f),   F(-4e9f),   kGreatest, kInfinity,  0xFF800000, kNan,
      0x7FFFFFFF, 0xFFFFFFFF, 0x80000001, 31,         32,        0x12345678, 0x00FF8000, 3};
  // Three sources need a shorter list: 11 values give 1331 rows, where 24 would give 13824.
  const std::vector<uint32_t> kFewValues = {0,          kNegative, kDenormal, F(1),
                                            F(-2.5f),   kNan,      kInfinity, 5,
                                            0xFFFFFFF0, F(1e30f),  0x3F800001};
  // Widths and offsets of bit fields, including some at and beyond the limit of 32. For kBfi that
  // makes 9 * 9 * 11 * 11 = 9801 rows.
  const std::vector<uint32_t> kBitCounts = {0, 1, 8, 16, 24, 31, 32, 40, 0xFFFFFFFF};
  std::vector<Opcode> opcodes;
  for (const Case& row : kCases) {
    if (opcodes.empty() || opcodes.back() != row.opcode) opcodes.push_back(row.opcode);
  }
  for (const Opcode opcode : opcodes) {
    const OpcodeInfo& info = GetOpcodeInfo(opcode);
    SCOPED_TRACE(info.name);
    const bool counts_bits =
        opcode == Opcode::kUBfe || opcode == Opcode::kIBfe || opcode == Opcode::kBfi;
    // Starts with one row of zeros; each source then replaces every row by one copy per value.
    // Sources that the opcode lacks stay zero.
    std::vector<std::array<uint32_t, 4>> rows = {{}};
    for (int i = 0; i < info.source_count; ++i) {
      const auto& values = counts_bits && i < 2    ? kBitCounts
                           : info.source_count > 2 ? kFewValues
                                                   : kValues;
      std::vector<std::array<uint32_t, 4>> longer;
      for (auto row : rows) {
        for (const uint32_t value : values) {
          row[i] = value;
          longer.push_back(row);
        }
      }
      rows = std::move(longer);
    }
    int variant = 0;
    for (const std::string_view mask : {"x", "yw", "xyz", "xyzw"}) {
      // Every second mask runs under an if: "yw" and "xyzw".
      const bool some_lanes = variant++ % 2;
      TestShader shader(dxbc::ProgramType::kVertex);
      shader.Temps(6).Output(0).Output(1);
      std::vector<TestOperand> sources;
      for (int i = 0; i < info.source_count; ++i) {
        shader.Input(i);
        sources.push_back(In(i, "xyzw"));
      }
      shader.Input(4);
      // Presets both results with 77, so that a write to a masked component or in a skipped lane
      // shows.
      shader.Add(Opcode::kMov, {Temp(4), Value(77u)}).Add(Opcode::kMov, {Temp(5), Value(77u)});
      if (some_lanes) shader.Add(Opcode::kIf, {In(4, "x")});
      shader.Add(MakeInstruction(opcode, mask, sources));
      if (some_lanes) shader.Add(Opcode::kEndIf);
      shader.Add(Opcode::kMov, {Out(0), Temp(4)}).Add(Opcode::kMov, {Out(1), Temp(5)});
      shader.Add(Opcode::kRet);
      const auto program = Decode(shader);
      ASSERT_TRUE(program);
      for (const InstructionSet set : AvailableInstructionSets()) {
        TestResources resources;
        Executor executor(set);
        executor.Bind(program, resources);
        // Steps through the rows by one batch of lanes, and the last batch may wrap to the first
        // rows. Component x alone already meets every row.
        for (size_t first = 0; first < rows.size(); first += kLaneCount) {
          // Each component starts at another row.
          const auto row_of = [&](int lane, int component) -> const auto& {
            // With first 0, lane 2 takes row 2 in x and row 9 in y, so the components of one
            // instruction get different sources.
            return rows[(first + lane + component * 7) % rows.size()];
          };
          for (int lane = 0; lane < kLaneCount; ++lane) {
            for (int i = 0; i < info.source_count * 4; ++i) {
              executor.lanes(program->FindInput(OperandType::kInput, i / 4, i % 4)).words[lane] =
                  row_of(lane, i % 4)[i / 4];
            }
            // Lanes 1, 4, 7 and so on get 0 and skip the if. Shaders without the if declare this
            // input too, so it can be set for all.
            executor.lanes(program->FindInput(OperandType::kInput, 4, 0)).words[lane] =
                lane % 3 != 1;
          }
          executor.Run(kAllLanes, kAllLanes);
          // One index goes over lanes, then components, then destinations: kLaneCount * 6 + 2 is
          // lane 2, component 2 of destination 1.
          for (int i = 0; i < info.destination_count * 4 * kLaneCount; ++i) {
            const int lane = i % kLaneCount;
            const int component = i / kLaneCount % 4;
            const int destination = i / kLaneCount / 4;
            const bool is_written =
                mask.find("xyzw"[component]) != mask.npos && !(some_lanes && lane % 3 == 1);
            const auto& row = row_of(lane, component);
            // Evaluate works on one component at a time, so each has its own row.
            const uint32_t expected = is_written ? Evaluate(opcode, row)[destination] : 77;
            const uint32_t result =
                executor.lanes(program->FindOutput(OperandType::kOutput, destination, component))
                    .words[lane];
            // The 77 is compared as a move, since no arithmetic should have touched it.
            // ASSERT_TRUE leaves at the first mismatch; one fault could otherwise fail in
            // thousands of rows.
            ASSERT_TRUE(Agree(is_written ? opcode : Opcode::kMov, expected, result))
                << std::hex << result << " for " << expected << " from " << row[0] << " " << row[1]
                << " " << row[2] << " " << row[3] << ", instruction set " << static_cast<int>(set);
          }
        }
      }
    }
  }
}

// Instructions between registers 0 and 1, which are the inputs, and registers 4 and 5, which the
// outputs take.
struct Sequence {
  // Names the row in failures, as all rows share the expectation in CompareWithReference.
  int line;
  std::vector<TestInstruction> instructions;
};

// Runs the sequence in the executor and, lane by lane, in ReferenceLane, and compares all eight
// output components. Registers 2 and 3 are free for the sequence's own use.
void CompareWithReference(const Sequence& row) {
  TestShader shader(dxbc::ProgramType::kVertex);
  shader.ConstantBuffer(1).Temps(6).Input(0).Input(1).Output(0).Output(1);
  shader.Add(Opcode::kMov, {Temp(0), In(0)}).Add(Opcode::kMov, {Temp(1), In(1)});
  // Register 4 starts with input 1 turned by one component, so sequences that write only part of
  // it, or read it first, have known values there.
  shader.Add(Opcode::kMov, {Temp(4), In(1, "yzwx")});
  for (const TestInstruction& instruction : row.instructions) shader.Add(instruction);
  shader.Add(Opcode::kMov, {Out(0), Temp(4)}).Add(Opcode::kMov, {Out(1), Temp(5)});
  shader.Add(Opcode::kRet);
  const auto program = Decode(shader);
  ASSERT_TRUE(program);

  const uint32_t values[] = {0,         kNegative, kDenormal, F(2),      F(-3),
                             kInfinity, kNan,      F(1e9f),   0x3F800001};
  const auto input = [&](int lane, int i) {
    // 4 and 9 share no factor, so the eight inputs of a lane are eight different entries, and
    // lanes 0 to 8 give one input all nine. Lane 1 has for input 2 the index (5 + 8 + 0) % 9 = 4,
    // which is F(-3).
    return values[(lane * 5 + i * 4 + lane / 9) % std::size(values)];
  };
  TestResources resources;
  // Makes three registers of four constants each. Zeros of both signs, a denormal, infinity and
  // NaN are among them, as these are the values with rules of their own.
  resources.constants[1] = {0,    F(5), kInfinity, kNan,      kInfinity, 0,
                            F(1), kNan, kNegative, kDenormal, F(-3),     F(1)};
  for (const InstructionSet set : AvailableInstructionSets()) {
    Executor executor(set);
    executor.Bind(program, resources);
    for (int lane = 0; lane < kLaneCount; ++lane) {
      for (int i = 0; i < 8; ++i) {
        executor.lanes(program->FindInput(OperandType::kInput, i / 4, i % 4)).words[lane] =
            input(lane, i);
      }
    }
    executor.Run(kAllLanes, kAllLanes);
    for (int lane = 0; lane < kLaneCount; ++lane) {
      // A new reference for each lane, so that no register keeps values of the lane before.
      ReferenceLane reference(shader);
      reference.constants[1] = resources.constants[1];
      for (int i = 0; i < 8; ++i) reference.inputs[i / 4][i % 4] = input(lane, i);
      reference.Run();
      for (int i = 0; i < 8; ++i) {
        const Place place = program->FindOutput(OperandType::kOutput, i / 4, i % 4);
        EXPECT_TRUE(
            Agree(Opcode::kMul, reference.outputs[i / 4][i % 4], executor.lanes(place).words[lane]))
            << "line " << row.line << ", lane " << lane << ", output " << i;
      }
    }
  }
}

// The order of a float sum shows in its rounding: (2 + 1e9) - 1e9 is 0, as floats near 1e9 are 64
// apart, while 2 + (1e9 - 1e9) is 2. The executor must match the reference's order also with
// swizzled, negated or absolute sources, and when the result overwrites a source.
TEST(Arithmetic, DotProductsAddFromTheLeft) {
  const Sequence cases[] = {
      {__LINE__, {{Opcode::kDp2, {Temp(4), Temp(0), Temp(1)}}}},
      {__LINE__, {{Opcode::kDp3, {Temp(4, "yz"), Temp(0, "wzyx"), -Temp(1)}}}},
      {__LINE__, {{Opcode::kDp4, {Temp(4, "w"), Temp(0), Absolute(Temp(1))}}}},
      {__LINE__,
       {{Opcode::kDp4, {Temp(0, "x"), Temp(0), Constant(1, {0})}},
        {Opcode::kMov, {Temp(5, "y"), Temp(0, "x")}}}},
      {__LINE__, {{Opcode::kDp4, {Temp(4), Temp(0), Temp(0)}, true}}},
  };
  for (const Sequence& row : cases) CompareWithReference(row);
}

// The executor looks at limits that all lanes share, since most need no care.
TEST(Arithmetic, LimitsKeepTheRulesForZerosAndNan) {
  // Two opcodes, three constant registers and five swizzles make 30 sequences. A swizzle such as
  // "xxxx" gives all components one limit, while "xyzw" mixes different limits in one instruction.
  for (const Opcode opcode : {Opcode::kMin, Opcode::kMax}) {
    for (uint32_t i = 0; i < 3; ++i) {
      for (const std::string_view swizzle : {"xxxx", "yyyy", "zzzz", "wwww", "xyzw"}) {
        // All 30 share one __LINE__, so the trace names the opcode, register and swizzle.
        SCOPED_TRACE(::testing::Message() << GetOpcodeInfo(opcode).name << i << swizzle);
        const TestOperand limit = Constant(1, {i}, swizzle);
        CompareWithReference(
            {__LINE__,
             {{opcode, {Temp(4), Temp(0), limit}}, {opcode, {Temp(5, "yz"), Temp(1), limit}}}});
      }
    }
  }
}

// Products with a rule of their own for zeros, as the executor knows them.
std::vector<TestInstruction> GuardedProduct(const TestOperand& d, const TestOperand& z,
                                            const TestOperand& a, const TestOperand& b) {
  // Multiplies a and b into d, but gives 0 when a factor is zero. For 0 and infinity, kMul gives
  // NaN, the smaller size is 0, kEq gives true and kMovC puts 0 into d. For 2 and -3 the smaller
  // size is 2, so d keeps -6. z holds the test and must not overlap d.
  const TestOperand zero = Value(0.0f);
  TestOperand size_a = Absolute(a);
  TestOperand size_b = Absolute(b);
  // Sizes must not be negative: for factors 2 and 0, the smaller of -2 and 0 would be -2 and hide
  // the zero.
  size_a.negate = size_b.negate = false;
  return {{Opcode::kMul, {d, a, b}},
          {Opcode::kMin, {z, size_a, size_b}},
          {Opcode::kEq, {z, z, zero}},
          {Opcode::kMovC, {d, z, zero, d}}};
}

// The executor takes four instructions for one where they make such a product; also where they only
// look like it.
TEST(Arithmetic, ProductsKeepTheirRuleForZeros) {
  // Where d is also a factor, the test sees the product in its place: 0 times infinity becomes
  // NaN, the smaller of NaN and infinity is infinity, and so the NaN stays. Taking the four
  // instructions for one guarded product would give 0 there.
  std::vector<Sequence> cases = {
      {__LINE__, GuardedProduct(Temp(4), Temp(5), Temp(0), Temp(1, "wzyx"))},
      {__LINE__, GuardedProduct(Temp(4, "x"), Temp(4, "z"), Temp(0, "y"), Temp(1, "w"))},
      {__LINE__, GuardedProduct(Temp(4), Temp(5), -Temp(0), Absolute(Constant(1, {1})))},
      {__LINE__, GuardedProduct(Temp(4), Temp(5), Constant(1, {0}), Constant(1, {1}))},
      {__LINE__, GuardedProduct(Temp(4), Temp(5), Temp(0), Constant(1, {0, 2, 0}))},
      // Overwrites a factor before the test.
      {__LINE__, GuardedProduct(Temp(4, "x"), Temp(5, "x"), Temp(4, "x"), Temp(0, "y"))},
      {__LINE__, GuardedProduct(Temp(4), Temp(5), Temp(4, "yzwx"), Temp(0))},
  };
  // Adds a well-formed product and returns its instructions to be altered. The reference holds
  // only until the next call, as the elements may move when cases grows; each line below uses it
  // at once.
  const auto change = [&](int line) -> std::vector<TestInstruction>& {
    cases.push_back({line, GuardedProduct(Temp(4), Temp(3), Temp(0), Temp(1))});
    return cases.back().instructions;
  };
  // For y, the zero test now looks at x of register 1, which is not the factor.
  change(__LINE__)[1].operands[2] = Absolute(Temp(1, "xxzw"));
  // Gives 1 in place of 0 for a zero factor.
  change(__LINE__)[3].operands[2] = Value(1.0f);
  change(__LINE__)[0].saturate = true;
  // Reads the test's result afterwards, so register 3 must really hold it.
  change(__LINE__).push_back({Opcode::kMov, {Temp(5), Temp(3)}});
  // From here on the next instruction reads the product: in another order, as a term of a sum, and
  // with the sum going back to register 4.
  change(__LINE__).push_back({Opcode::kMov, {Temp(5), Temp(4, "wzyx")}});
  change(__LINE__).push_back({Opcode::kAdd, {Temp(5), Temp(4, "yxwz"), -Temp(1)}});
  change(__LINE__).push_back({Opcode::kAdd, {Temp(4), Temp(0), Temp(4)}});
  for (const Sequence& row : cases) CompareWithReference(row);
}

// A result that only the next instruction reads takes no way through its register.
TEST(Arithmetic, ResultsReachTheInstructionsBehindThem) {
  // Register 3 is no output, so a product shows only through the instructions behind it.
  const TestInstruction product{Opcode::kMul, {Temp(3), Temp(0), Temp(1)}};
  const TestInstruction limited{Opcode::kMul, {Temp(3), Temp(0), Temp(1)}, true};
  // Writes x and z only; the rows with it read no other component of register 3.
  const TestInstruction part{Opcode::kMul, {Temp(3, "xz"), Temp(0), Temp(1, "wzyx")}};
  // Where a later kMov reads register 3 again, the product must be stored after all: in one row a
  // sum uses x and y of it, and the move behind reads z and w. Other rows read it twice in one
  // instruction, overwrite it, or take the second result of kUDiv.
  const Sequence cases[] = {
      {__LINE__, {product, {Opcode::kAdd, {Temp(4), Temp(3), Temp(1, "yzwx")}}}},
      {__LINE__, {product, {Opcode::kAdd, {Temp(4), Temp(0), Temp(3)}}}},
      {__LINE__, {product, {Opcode::kAdd, {Temp(4), Temp(0), Temp(3, "wxxy")}, true}}},
      {__LINE__, {product, {Opcode::kAdd, {Temp(4), Temp(3), Temp(3)}}}},
      {__LINE__, {product, {Opcode::kAdd, {Temp(4), Temp(3), Temp(3, "yxwz")}}}},
      {__LINE__, {product, {Opcode::kAdd, {Temp(4), -Temp(3), Temp(0)}}}},
      {__LINE__,
       {product, {Opcode::kAdd, {Temp(3), Temp(3), Temp(0)}}, {Opcode::kMov, {Temp(5), Temp(3)}}}},
      {__LINE__,
       {product, {Opcode::kAdd, {Temp(4), Temp(3), Temp(0)}}, {Opcode::kMov, {Temp(5), Temp(3)}}}},
      {__LINE__,
       {product,
        {Opcode::kAdd, {Temp(4, "xy"), Temp(3), Temp(0)}},
        {Opcode::kMov, {Temp(5), Temp(3, "zwzw")}}}},
      {__LINE__, {limited, {Opcode::kAdd, {Temp(4), Temp(3), Temp(1)}}}},
      {__LINE__, {part, {Opcode::kAdd, {Temp(4, "xy"), Temp(3, "zxxx"), Temp(1)}}}},
      {__LINE__, {part, {Opcode::kAdd, {Temp(4, "xy"), Temp(3, "xxxx"), Temp(1)}}}},
      {__LINE__, {part, {Opcode::kAdd, {Temp(4, "xz"), Temp(3), Temp(4, "zyxw")}}}},

      {__LINE__, {product, {Opcode::kMov, {Temp(4), Temp(3, "wzyx")}}}},
      {__LINE__, {product, {Opcode::kMov, {Temp(4), Temp(3)}, true}}},
      {__LINE__, {product, {Opcode::kMov, {Temp(4), -Temp(3)}}}},
      {__LINE__, {product, {Opcode::kMov, {Temp(4), Temp(3, "xxxx")}}}},
      {__LINE__, {limited, {Opcode::kMov, {Temp(4), Temp(3, "wzyx")}}}},
      {__LINE__, {part, {Opcode::kMov, {Temp(4, "yw"), Temp(3, "xxxz")}}}},
      {__LINE__, {product, {Opcode::kMov, {Temp(4), Temp(3)}}, {Opcode::kMov, {Temp(5), Temp(3)}}}},
      {__LINE__,
       {{Opcode::kUDiv, {Temp(2), Temp(3), Temp(0), Temp(1)}},
        {Opcode::kMov, {Temp(4), Temp(3)}},
        {Opcode::kMov, {Temp(5), Temp(2)}}}},
  };
  for (const Sequence& row : cases) CompareWithReference(row);
}

// Instructions of other kinds than arithmetic have cases in the tests of the control flow and of
// the stages.
TEST(Arithmetic, EveryInstructionHasCases) {
  // Opcodes without a row in kCases. A new opcode needs a row there or an entry here, or this test
  // fails. The dot products are tested above, by sequences.
  const std::set<Opcode> elsewhere = {
      Opcode::kDp2,           Opcode::kDp3,
      Opcode::kDp4,           Opcode::kIf,
      Opcode::kElse,          Opcode::kEndIf,
      Opcode::kLoop,          Opcode::kEndLoop,
      Opcode::kSwitch,        Opcode::kCase,
      Opcode::kDefault,       Opcode::kEndSwitch,
      Opcode::kBreak,         Opcode::kContinue,
      Opcode::kRet,           Opcode::kRetC,
      Opcode::kDiscard,       Opcode::kDerivRtxCoarse,
      Opcode::kDerivRtxFine,  Opcode::kDerivRtyCoarse,
      Opcode::kDerivRtyFine,  Opcode::kEmitStream,
      Opcode::kCutStream,     Opcode::kLd,
      Opcode::kLdMs,          Opcode::kLdRaw,
      Opcode::kLdUavTyped,    Opcode::kStoreRaw,
      Opcode::kStoreUavTyped, Opcode::kAtomicAnd,
      Opcode::kAtomicOr,      Opcode::kSampleL,
      Opcode::kSampleD,       Opcode::kLod,
  };
  std::set<Opcode> tested = elsewhere;
  for (const Case& row : kCases) tested.insert(row.opcode);
  // Goes over 256 numbers, where one without a name is no opcode. The comparison works both ways,
  // so an entry whose number has no name fails as well.
  for (uint32_t i = 0; i < 256; ++i) {
    const char* const name = GetOpcodeInfo(static_cast<Opcode>(i)).name;
    EXPECT_EQ(name != nullptr, tested.contains(static_cast<Opcode>(i))) << i << " " << name;
  }
}

}  // namespace
}  // namespace compat::shader::testing
