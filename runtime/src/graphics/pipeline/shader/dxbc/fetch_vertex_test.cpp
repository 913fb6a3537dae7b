/*
 * Checks translated vertex fetches in three ways: their results against the shader interpreter,
 * the text of their load instructions, and what a constant that does not exist gives. For the
 * comparison the same program, constants and memory go to both sides, so whatever is set on the
 * runner has to be set in the interpreter's registers too. The random choices come from one
 * generator with a fixed seed, so adding or moving a call to it changes all the cases after it.
 */
#include "graphics/pipeline/shader/testing/export_recorder.h"
#include "graphics/pipeline/shader/testing/guest_shader_runner.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"

#include <orvane/graphics/shader_interpreter.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>

namespace orvane::graphics {
namespace {

using namespace ucode;  // NOLINT: the programs read better.
using testing::ElementsAre;
using V = AluVectorOpcode;

constexpr uint32_t kLaneCount = GuestShaderRunner::kLaneCount;

// Each order undoes itself, so the function that a fetch would apply also prepares the memory for
// it. Mode 1 makes 0x22114433 of 0x11223344, mode 2 0x44332211, and mode 3 0x33441122.
uint32_t SwapWord(uint32_t word, uint32_t mode) {
  uint8_t bytes[4], swapped[4];
  std::memcpy(bytes, &word, 4);
  constexpr uint32_t kOrders[4][4] = {{0, 1, 2, 3}, {1, 0, 3, 2}, {3, 2, 1, 0}, {2, 3, 0, 1}};
  for (uint32_t i = 0; i < 4; ++i) swapped[i] = bytes[kOrders[mode][i]];
  std::memcpy(&word, swapped, 4);
  return word;
}

// The console has neither denormal nor infinite halves; the host has.
uint32_t AvoidSpecialHalf(uint32_t half) {
  const uint32_t exponent = half >> 10 & 0x1F;
  // Zeros have an exponent of 0 as well, so they also become 0x3C00, which is 1.0.
  return exponent && exponent != 31 ? half : 0x3C00;
}

class VertexFetchTest : public ::testing::Test {
 protected:
  static constexpr uint32_t kBufferWords = 4096;

  VertexFetchTest() { interpreter_.SetExportSink(&exports_); }

  // The end must not be 0, since it is a divisor.
  uint32_t Below(uint32_t end) { return static_cast<uint32_t>(random_()) % end; }

  // Buffer i is in byte order i.
  void FillMemory(VertexFormat format) {
    for (uint32_t i = 0; i < memory_.size(); ++i) {
      uint32_t word = static_cast<uint32_t>(random_());
      switch (format) {
        case VertexFormat::k_16_16_FLOAT:
        case VertexFormat::k_16_16_16_16_FLOAT:
          word = AvoidSpecialHalf(word & 0xFFFF) | AvoidSpecialHalf(word >> 16) << 16;
          break;
        case VertexFormat::k_32_FLOAT:
        case VertexFormat::k_32_32_FLOAT:
        case VertexFormat::k_32_32_32_FLOAT:
        case VertexFormat::k_32_32_32_32_FLOAT:
          // Forces the exponent field into 112 to 127, so magnitudes lie from 2^-15 to just below
          // 2. Even scaled by 2^-32 or 2^31 they stay normal floats.
          word = (word & 0x87FFFFFF) | 0x38000000;
          break;
        default: {
          // The ends of the ranges.
          constexpr uint32_t kCorners[] = {0,          0xFFFFFFFF, 0x80000000,
                                           0x7FFFFFFF, 0x80808080, 0x81817F7F,
                                           0x80008000, 0x80017FFF, 0x20080200};
          // Among them are -128 in all four bytes, the pair -32767 and 32767 in halves, and, as
          // 0x20080200, -512 in all three 10-bit fields. Plain random words would seldom hit the
          // clamp at -1.
          if (Below(4) == 0) word = kCorners[Below(std::size(kCorners))];
          break;
        }
      }
      memory_[i] = SwapWord(word, i / kBufferWords);
    }
  }

  std::string RandomDestination() {
    std::string letters;
    // Three in four letters are components, which may repeat. The rest are constants and
    // components that are not written.
    for (uint32_t i = 0; i < 4; ++i) letters += "xyzwxyzwxyzw01__"[Below(16)];
    return letters;
  }

  VertexFetchOptions RandomOptions(VertexFormat format) {
    return {.format = format,
            .stride = Below(4) ? Below(12) : 0,
            .offset = static_cast<int32_t>(Below(64)) - 32,
            .exp_adjust = Below(2) ? 0 : static_cast<int32_t>(Below(64)) - 32,
            .is_signed = Below(2) != 0,
            .is_integer = Below(2) != 0,
            .signed_rf_mode = Below(2) != 0,
            .is_index_rounded = Below(2) != 0};
  }

  std::mt19937 random_{1};
  // The interpreter keeps a pointer into this, so it must be declared first and never resized;
  // FillMemory writes in place.
  std::vector<uint32_t> memory_ = std::vector<uint32_t>(4 * kBufferWords);
  RegisterFile registers_;
  ExportRecorder exports_;
  ShaderInterpreter interpreter_{
      registers_, {reinterpret_cast<const uint8_t*>(memory_.data()), memory_.size() * 4}, nullptr};
};

// Every format in every byte order, with all else left to chance, against the interpreter.
TEST_F(VertexFetchTest, Formats) {
  constexpr uint32_t kFetchCount = 15;
  constexpr int kRounds = 8;
  // The index is lane * 0.5 + 40. Starting at 40 keeps negative offsets inside the memory: with a
  // stride of 1 and an offset of -32 the first word read is 8.
  const Instruction index = Alu(Vector(V::kMad, R(0, "x"), R(0), C(0, "x"), C(0, "y")));
  for (const VertexFormat format : kVertexFormats) {
    for (int round = 0; round < kRounds; ++round) {
      std::vector<Instruction> block = {index};
      // Registers may also be an array.
      const Register source = round % 4 == 0 ? R(0, "x").aL() : R(0, "x");
      uint32_t stride = 0;
      for (uint32_t i = 0; i < kFetchCount; ++i) {
        VertexFetchOptions options = RandomOptions(format);
        // A mini fetch is of the buffer that the full one before it went to.
        const bool is_mini = i && Below(3) == 0;
        if (!is_mini) stride = options.stride;
        if (!stride) options.offset = std::abs(options.offset);  // Nothing comes before it.
        block.push_back(
            is_mini ? MiniVertexFetch(R(i + 1, RandomDestination()), Below(4), options)
                    : VertexFetch(R(i + 1, RandomDestination()), source, 40 + Below(4), options));
      }
      for (uint32_t i = 0; i < kFetchCount; ++i) {
        block.push_back(Move(Interpolator(i), R(i + 1)));
      }
      const std::vector<uint32_t> words =
          Program({Exec(block), Alloc(AllocKind::kPosition), ExecEnd({Move(Position(), R(1))})});
      AssembledShader shader(ShaderType::kVertex, words);
      // One register for the index and one for each fetch. The rounds also vary the register
      // array, the vendor and the binding of shared memory in different rhythms, so that they meet
      // in several combinations.
      VertexShaderRunner runner(
          shader, {.interpolator_mask = 0xFFFF, .register_count = kFetchCount + 1},
          {.vendor_id = round % 2 ? GuestShaderRunner::kVendorWithoutSwitch : 0});

      FillMemory(format);
      // Indices with halves, which are rounded or cut.
      runner.floats[0] = {0.5f, 40.0f};
      registers_.Set(reg::SHADER_CONSTANT_000_X, std::bit_cast<uint32_t>(0.5f));
      registers_.Set(reg::SHADER_CONSTANT_000_X + 1, std::bit_cast<uint32_t>(40.0f));
      registers_.Set(reg::SQ_VS_CONST, 255 << 12);
      for (uint32_t i = 0; i < 4; ++i) {
        const uint32_t start = i * kBufferWords * 4;
        // The two lowest bits of the address are set on purpose: they must be masked off. Those of
        // the second word are the byte order.
        const uint32_t constant[] = {start | 0b11, kBufferWords << 2 | i};
        for (uint32_t j = 0; j < 2; ++j) {
          runner.fetches[2 * (40 + i) + j] = constant[j];
          registers_.Set(reg::SHADER_CONSTANT_FETCH_00_0 + 2 * (40 + i) + j, constant[j]);
        }
      }
      if (round % 3) {
        runner.system.br_flags |= kSharedMemoryIsUav;
        runner.host().views[0].words = memory_;
      } else {
        runner.host().resources[0].words = memory_;
      }
      runner.Run();

      interpreter_.SetShader(ShaderType::kVertex, words);
      for (uint32_t lane = 0; lane < kLaneCount; ++lane) {
        // The program overwrites r0 with its index, so the registers have to be set anew for each
        // lane.
        interpreter_.temp_registers() = {};
        interpreter_.temp_registers()[0][0] = static_cast<float>(lane);
        exports_.Clear();
        interpreter_.Execute();
        for (uint32_t i = 0; i <= kFetchCount; ++i) {
          const bool is_position = i == kFetchCount;
          const auto value = is_position ? runner.Position(lane) : runner.Interpolator(i, lane);
          for (uint32_t j = 0; j < 4; ++j) {
            const float expected = exports_.values[is_position ? 62 : i].components[j];
            ASSERT_LE(GetDistance(value[j], expected), 2)
                << shader.ucode_disassembly() << "interpolator " << i << " component " << j
                << " lane " << lane << ": " << value[j] << " instead of " << expected;
          }
        }
      }
    }
  }
}

// Only words that the result takes something from are loaded, as many at once as lie side by side.
// The result is in r3, the address in r8, and r9 is scratch space.
TEST(VertexFetch, Loads) {
  const VertexFormat four_floats = VertexFormat::k_32_32_32_32_FLOAT;
  const struct {
    int line;
    VertexFormat format;
    int32_t offset;
    std::string destination;
    std::vector<std::string> loads;
  } kCases[] = {
      {__LINE__, VertexFormat::k_16_16, 0, "xyzw", {"ld_raw r3.x, r8.w, t0[0].x"}},
      {__LINE__, four_floats, 0, "xyzw", {"ld_raw r3, r8.w, t0[0]"}},
      {__LINE__,
       four_floats,
       0,
       "x1z_",
       {"ld_raw r3.x, r8.w, t0[0].x", "iadd r3.w, r8.w, l(8)", "ld_raw r3.z, r3.w, t0[0].x"}},
      {__LINE__, four_floats, 0, "wz__", {"ld_raw r9.xy, r3.w, t0[0].xy", "mov r3.zw, r9.xy"}},
      {__LINE__, four_floats, -3, "w___", {"ld_raw r3.w, r8.w, t0[0].x"}},
      {__LINE__, four_floats, 0, "01__", {}},
      {__LINE__, VertexFormat::k_32_FLOAT, 0, "yzw_", {}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    AssembledShader shader(
        ShaderType::kVertex,
        {ExecEnd({MiniVertexFetch(R(0, test.destination), 0,
                                  {.format = test.format, .offset = test.offset})})});
    const std::vector<std::string> code = VertexShaderRunner(shader, {}).code();
    std::vector<std::string> loads;
    // Skips what comes before the guest's program, where other instructions could look like loads.
    const auto program = std::ranges::find(code, "switch r4.y");
    const auto end = std::find(program, code.end(), "continue");
    const auto condition = std::find(program, end, "if_z r3.x");
    // Only the branch for the resource is taken, since the other has the same loads. The first
    // addition comes before the condition and is not in the list, which is why "wz__" starts with
    // r3.w. Without a condition nothing was loaded, and the list stays empty.
    if (condition != end) loads.assign(condition + 1, std::find(condition, end, "else"));
    EXPECT_EQ(loads, test.loads);
  }
}

// The instruction has room for one constant more than there are.
TEST(VertexFetch, MissingConstant) {
  // The number is 3 * 31 + 0 in two fields. Setting the second to 3 makes it 96, one past the last
  // constant.
  Instruction fetch = VertexFetch(R(1), R(0, "x"), 93);
  fetch.words[0] |= 3 << 25;
  // r1 and r2 are fetched from constant 0 first, so the zeros expected below show that the fetch
  // with the missing constant and the mini fetch after it do write their destinations.
  AssembledShader shader(
      ShaderType::kVertex,
      {ExecEnd({VertexFetch(R(1), R(0, "x"), 0), VertexFetch(R(2), R(0, "x"), 0), fetch,
                MiniVertexFetch(R(2), 0), Alu(Vector(V::kAdd, Interpolator(0), R(1), R(2)))})});
  VertexShaderRunner runner(shader, {.interpolator_mask = 1});
  runner.host().resources[0].words.assign(100, std::bit_cast<uint32_t>(1.0f));
  runner.Run();
  EXPECT_THAT(runner.Interpolator(0, 3), ElementsAre(0, 0, 0, 0));
}

}  // namespace
}  // namespace orvane::graphics
