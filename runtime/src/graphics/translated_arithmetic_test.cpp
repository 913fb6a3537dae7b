// Random arithmetic, translated and run as the host does it, against the interpreter.
#include <gmock/gmock.h>
#include <orvane/graphics/shader_interpreter.h>

#include <bit>
#include <cfloat>
#include <cmath>
#include <limits>
#include <random>

#include "graphics/pipeline/shader/testing/export_recorder.h"
#include "graphics/pipeline/shader/testing/guest_shader_runner.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "testing/long_tests.h"

namespace orvane::graphics {
namespace {

using namespace ucode;  // NOLINT: the programs read better.
using V = AluVectorOpcode;
using S = AluScalarOpcode;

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

class TranslatedArithmeticTest : public ::testing::Test {
 protected:
  TranslatedArithmeticTest() {
    interpreter_.SetExportSink(&exports_);
    registers_[reg::SQ_VS_CONST] = 255 << 12;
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

Instruction TranslatedArithmeticTest::RandomPair(bool is_first, bool is_last) {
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

TEST_F(TranslatedArithmeticTest, RandomPairs) {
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
        registers_[reg::SHADER_CONSTANT_000_X + i * 4 + j] = std::bit_cast<uint32_t>(value);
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
