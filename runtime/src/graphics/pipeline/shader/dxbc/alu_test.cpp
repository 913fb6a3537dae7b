#include "graphics/pipeline/shader/testing/export_recorder.h"
#include "graphics/pipeline/shader/testing/guest_shader_runner.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "testing/long_tests.h"

#include <orvane/graphics/shader_interpreter.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>
#include <limits>
#include <random>

namespace orvane::graphics {
namespace {

using namespace ucode;  // NOLINT: the instructions read better.
using ::testing::ElementsAreArray;
using V = AluVectorOpcode;
using S = AluScalarOpcode;

// After the guest's r0 to r2 come its position and point outputs, the vector result in r5, in r6
// the scalar result, the program counter, the predicate and the address register, the loop index in
// r7 and scratch space from r11 up.
std::vector<std::string> GetCode(const Instruction& instruction) {
  const Instruction use_r2 = Alu(Vector(V::kAdd, R(0, "x"), R(2), R(2)));
  AssembledShader shader(ShaderType::kVertex, {Exec({instruction}), ExecEnd(), ExecEnd({use_r2})});
  std::vector<std::string> code = VertexShaderRunner(shader, {.interpolator_mask = 0b1000}).code();
  const auto first = std::find(code.begin(), code.end(), "switch r6.y") + 2;
  const auto last = std::find(first, code.end(), "mov r6.y, l(-1)");
  return {first, last};
}

TEST(ShaderArithmetic, Code) {
  const struct {
    int line;
    Instruction instruction;
    std::vector<std::string> code;
  } kCases[] = {
      // Only where a factor can be 0 and the other one anything.
      {__LINE__, Alu(Vector(V::kMul, R(0), R(1), R(1))), {"mul r5, r1, r1", "mov r0, r5"}},
      {__LINE__,
       Alu(Vector(V::kMul, R(0), R(1), R(1, "xywz"))),
       {"mul r5, r1, r1.xywz", "min r11.zw, |r1.zw|, |r1.wz|", "eq r11.zw, r11.zw, l(0.0)",
        "movc r5.zw, r11.zw, l(0), r5.zw", "mov r0, r5"}},
      {__LINE__,
       Alu(Vector(V::kMul, R(0, "x"), R(1), -R(1))),
       {"mul r5.x, r1.x, -r1.x", "min r11.x, |r1.x|, |r1.x|", "eq r11.x, r11.x, l(0.0)",
        "movc r5.x, r11.x, l(0), r5.x", "mov r0.x, r5.x"}},
      {__LINE__,
       Alu(Vector(V::kMax, R(0, "_y"), R(1), R(1))),
       {"mov r5.y, r1.y", "mov r0.y, r5.y"}},
      {__LINE__,
       Alu(Vector(V::kMax, R(0), R(1), R(1, "xywz"))),
       {"ge r5.zw, r1.zw, r1.wz", "movc r5.zw, r5.zw, r1.zw, r1.wz", "mov r5.xy, r1.xy",
        "mov r0, r5"}},
      {__LINE__,
       Alu(Vector(V::kSetGreater, R(0, "xy"), R(1), R(2))),
       {"lt r5.xy, r2.xy, r1.xy", "and r5.xy, r5.xy, l(0x3F800000)", "mov r0.xy, r5.xy"}},
      {__LINE__,
       Alu(Vector(V::kMax4, R(0, "xy"), R(1, "zxzx"))),
       {"max r5.x, r1.x, r1.z", "mov r0.xy, r5.xx"}},
      {__LINE__, Alu(Vector(V::kMax4, R(0, "x"), R(1, "y"))), {"mov r5.x, r1.y", "mov r0.x, r5.x"}},
      {__LINE__,
       Alu(Vector(V::kPredicateGreaterPush, R(0, ""), R(1), R(2))),
       {"eq r5.y, r1.w, l(0.0)", "lt r5.w, l(0.0), r2.w", "and r6.z, r5.y, r5.w"}},
      // No pixel, nothing to kill.
      {__LINE__,
       Alu(Scalar(S::kKillOne, R(0, "x"), R(1, "y"))),
       {"eq r6.x, r1.y, l(1.0)", "and r6.x, r6.x, l(0x3F800000)", "mov r0.x, r6.x"}},
      // The sign is all that stays of an infinity.
      {__LINE__,
       Alu(Scalar(S::kReciprocalZeroed, R(0, ""), R(1, "x"))),
       {"rcp r6.x, r1.x", "ne r11.x, |r6.x|, l(inf)", "or r11.x, r11.x, l(0x80000000)",
        "and r6.x, r6.x, r11.x"}},
      {__LINE__, Alu(Scalar(S::kMul, R(0, ""), R(1, "x"))), {"mul r6.x, r1.x, r1.x"}},
      {__LINE__, Alu(Scalar(S::kRetainPrevious, R(0, "x"))), {"mov r0.x, r6.x"}},
      {__LINE__, Alu(Vector(V::kMul, R(0, ""), R(1), R(2))), {}},

      // Results. Constants are never clamped.
      {__LINE__,
       Alu(Vector(V::kAdd, Interpolator(3, "x01w"), R(1), R(2)).Saturate()),
       {"add r5.xw, r1.xw, r2.xw", "mov_sat o0.xw, r5.xw", "mov o0.yz, l(0, 1.0)"}},
      {__LINE__, Alu(Vector(V::kFloor, Interpolator(2), R(1))), {"round_ni r5, r1"}},
      {__LINE__,
       Alu(Vector(V::kFloor, PointOutputs("x"), R(1))),
       {"round_ni r5.x, r1.x", "mov r4.x, r5.x", "imax r4.x, cb0[0][8].w, r4.x",
        "imin r4.x, cb0[0][9].w, r4.x"}},
      {__LINE__,
       Alu(Vector(V::kFloor, PointOutputs("_y"), R(1))),
       {"round_ni r5.y, r1.y", "mov r4.y, r5.y"}},
      // Of the constants only those in use are there.
      {__LINE__,
       Alu(Vector(V::kMad, R(0, "x"), Abs(C(70)), Abs(C(5)), Abs(C(1)))),
       {"mul r5.x, |cb1[1][2].x|, |cb1[1][1].x|", "min r11.x, |cb1[1][2].x|, |cb1[1][1].x|",
        "eq r11.x, r11.x, l(0.0)", "movc r5.x, r11.x, l(0), r5.x", "add r5.x, r5.x, |cb1[1][0].x|",
        "mov r0.x, r5.x"}},
      {__LINE__,
       Alu(Vector(V::kFloor, R(0, "x"), C(70).a0())),
       {"round_ni r5.x, cb1[1][r6.w + 70].x", "mov r0.x, r5.x"}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    EXPECT_THAT(GetCode(test.instruction), ElementsAreArray(test.code));
  }
}

// Random arithmetic, translated and run as the host does it, against the interpreter.

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
constexpr uint32_t kLaneCount = GuestShaderRunner::kLaneCount;

// Of the instructions under test: the registers that they may read, from r1 up, the one that each
// half writes, an export and where the constants begin that are different for each lane.
constexpr uint32_t kSourceCount = 5;
constexpr uint32_t kVectorDestination = 4, kScalarDestination = 5, kExport = 6;
constexpr uint32_t kLaneConstants = 64;

bool IsApproximate(S opcode) {
  switch (opcode) {
    case S::kExp:
    case S::kLogClamped:
    case S::kLog:
    case S::kReciprocalClamped:
    case S::kReciprocalZeroed:
    case S::kReciprocal:
    case S::kReciprocalRootClamped:
    case S::kReciprocalRootZeroed:
    case S::kReciprocalRoot:
    case S::kSquareRoot:
    case S::kSin:
    case S::kCos:
      return true;
    default:
      return false;
  }
}

class ShaderArithmeticTest : public ::testing::Test {
 protected:
  ShaderArithmeticTest() {
    interpreter_.SetExportSink(&exports_);
    registers_.Set(reg::SQ_VS_CONST, 255 << 12);
  }

  uint32_t Random() { return static_cast<uint32_t>(random_()); }
  uint32_t Below(uint32_t end) { return Random() % end; }

  float RandomValue() {
    static constexpr float kSpecial[] = {0.0f,   -0.0f,   0x1p-130f, -0x1p-130f, 1.0f,       -1.0f,
                                         0.5f,   2.0f,    -2.5f,     300.0f,     -300.0f,    1e30f,
                                         -1e30f, FLT_MAX, -FLT_MAX,  kInfinity,  -kInfinity, kNaN};
    if (Below(3) == 0) return kSpecial[Below(std::size(kSpecial))];
    if (Below(3) == 0) return static_cast<float>(Below(9)) - 4.0f;
    const float value =
        std::ldexp(static_cast<float>(Below(1 << 24)), static_cast<int>(Below(24)) - 28);
    return Below(2) ? value : -value;
  }

  // Any operation on any operands, writing registers or exporting. What follows others may get
  // NaNs, and must not be one of those that do as they like with them.
  Instruction RandomPair(bool is_first, bool is_last);

  std::mt19937 random_{1};
  RegisterFile registers_;
  ExportRecorder exports_;
  ShaderInterpreter interpreter_{registers_, {}, nullptr};
};

// What a maximum of NaNs or of zeros is, and where on a cube a NaN lies, is not settled.
bool IsSettled(V opcode, float value) {
  if (opcode == V::kMax4) return std::abs(value) >= FLT_MIN;
  return opcode != V::kCube || !std::isnan(value);
}

Instruction ShaderArithmeticTest::RandomPair(bool is_first, bool is_last) {
  for (;;) {
    const auto vector = static_cast<V>(Below(30));
    const auto scalar = static_cast<S>(Below(51));
    if (scalar == static_cast<S>(41)) continue;
    if (!is_first && (vector == V::kMax4 || vector == V::kCube)) continue;
    if (!is_last && IsApproximate(scalar)) continue;

    // Everything but opcodes, registers, exports and predicates is left to chance.
    MicrocodeSlot words = {Random() & 0x00FF0080, Random() & ~(1u << 28), Random() & 0xE0000000};
    words[0] |= static_cast<uint32_t>(scalar) << 26 | (Below(4) ? 0 : Below(4) << 24);
    words[2] |= static_cast<uint32_t>(vector) << 24;
    words[0] |= Below(4) ? kVectorDestination | kScalarDestination << 8
                         : kExport | Below(2) << 14 | 1u << 15;
    for (uint32_t source = 0; source < 3; ++source) {
      const bool is_register = words[2] >> (29 + source) & 1;
      const bool is_loop_indexed = Below(8) == 0;
      const bool is_absolute = Below(2) == 0;
      const uint32_t index =
          is_register ? (1 + Below(kSourceCount)) | is_loop_indexed << 6 | is_absolute << 7
                      : kLaneConstants + Below(4) * kLaneCount;
      words[2] |= index << (8 * source);
    }

    AluRecord record;
    ParseAluInstruction(words, ShaderType::kVertex, record);
    // The scalar half of the translation sees the address that the vector half has just set.
    const bool reads_address = std::ranges::any_of(record.scalar_operands, [](const auto& operand) {
      return operand.addressing == AddressingMode::kAddressRegister;
    });
    if (vector == V::kMaxAddress && reads_address) continue;
    const Instruction pair = {words};
    return is_first || Below(4) ? pair : pair.IfPredicate(Below(2) != 0);
  }
}

TEST_F(ShaderArithmeticTest, RandomPairs) {
  const int rounds = testing::Rounds(300, 100000);
  for (int round = 0; round < rounds; ++round) {
    std::vector<Instruction> block = {
        // The address is the lane's number, and so all that is read is the lane's own.
        Alu(Scalar(S::kMaxAddress, R(6, "___w"), R(0, "x"))),
        Move(R(1), C(kLaneConstants).a0()),
        Move(R(2), C(kLaneConstants + kLaneCount).a0()),
        Move(R(3), C(kLaneConstants + 2 * kLaneCount).a0()),
        Alu(Scalar(S::kSub, R(6, "x"), C(kLaneConstants + 3 * kLaneCount, "xy").a0())),
    };
    const size_t first = block.size();
    const uint32_t last = Below(3);
    for (uint32_t i = 0; i <= last; ++i) block.push_back(RandomPair(i == 0, i == last));
    AluRecord first_pair, last_pair;
    ParseAluInstruction(block[first].words, ShaderType::kVertex, first_pair);
    ParseAluInstruction(block.back().words, ShaderType::kVertex, last_pair);
    // All that they may have changed.
    block.insert(block.end(), {
                                  Move(Interpolator(0), R(kVectorDestination)),
                                  Move(Interpolator(1), R(kScalarDestination)),
                                  Alu(Scalar(S::kRetainPrevious, Interpolator(2, "x"))),
                                  Move(Interpolator(3), C(kLaneConstants * 2).a0()),
                                  Move(Interpolator(4), C(1)).IfPredicate(true),
                                  Move(Interpolator(4), C(2)).IfPredicate(false),
                              });

    const std::vector<uint32_t> words = Program({ExecEnd(block)});
    AssembledShader shader(ShaderType::kVertex, words);
    VertexShaderRunner runner(
        shader, {.interpolator_mask = 0xFFFF, .register_count = 7},
        {.vendor_id = Below(2) ? 0 : GuestShaderRunner::kVendorWithoutSwitch});
    for (uint32_t i = 0; i < runner.floats.size(); ++i) {
      for (uint32_t j = 0; j < 4; ++j) {
        float& value = runner.floats[i][j];
        value = i / kLaneConstants == 1 ? RandomValue() : static_cast<float>(i * 4 + j);
        if (!IsSettled(first_pair.vector_opcode, value)) value = 1.0f;
        registers_.Set(reg::SHADER_CONSTANT_000_X + i * 4 + j, std::bit_cast<uint32_t>(value));
      }
    }
    runner.Run();

    const int64_t tolerance = IsApproximate(last_pair.scalar_opcode) ? 2 : 0;
    interpreter_.SetShader(ShaderType::kVertex, words);
    for (uint32_t lane = 0; lane < kLaneCount; ++lane) {
      interpreter_.temp_registers() = {};
      interpreter_.temp_registers()[0][0] = static_cast<float>(lane);
      exports_.Clear();
      interpreter_.Execute();
      for (uint32_t i = 0; i <= kExport; ++i) {
        const ShaderInterpreter::Float4 expected = exports_.values[i].components;
        const GuestShaderRunner::Vector value = runner.Interpolator(i, lane);
        for (uint32_t j = 0; j < 4; ++j) {
          if (std::isnan(value[j]) && std::isnan(expected[j])) continue;
          ASSERT_LE(GetDistance(value[j], expected[j]), tolerance)
              << shader.ucode_disassembly() << "interpolator " << i << " component " << j
              << " lane " << lane << ": " << value[j] << " instead of " << expected[j];
        }
      }
    }
  }
}

}  // namespace
}  // namespace orvane::graphics
