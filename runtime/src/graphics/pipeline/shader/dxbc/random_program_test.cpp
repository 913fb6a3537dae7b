// Whole programs of the guest, made up at random: loops, jumps and conditions around arithmetic,
// vertex fetches and exports, memory included. What the translation leaves has to be what the
// interpreter finds.
#include "graphics/pipeline/shader/testing/export_recorder.h"
#include "graphics/pipeline/shader/testing/guest_shader_runner.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "testing/long_tests.h"

#include <orvane/graphics/shader_interpreter.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <random>
#include <string>
#include <string_view>
#include <vector>

namespace orvane::graphics {
namespace {

using namespace ucode;  // NOLINT: the programs read better.
using V = AluVectorOpcode;
using S = AluScalarOpcode;

constexpr uint32_t kLaneCount = GuestShaderRunner::kLaneCount;
constexpr uint32_t kLoopCount = 8, kBoolCount = 4;

// Programs compute with these. Loop indices lead up from them, and so never to the lane's number.
constexpr uint32_t kFirstRegister = 8, kRegisterCount = 8;

// Vertices lie in front of what is exported: eight streams with room for eight elements a lane.
constexpr uint32_t kVertexBuffer = 5, kVertexWords = 0x100;
constexpr uint32_t kStep = 1, kFirstStream = 2, kStreamCount = 8, kElementsPerStream = 8;
constexpr uint32_t kElementsPerLane = kStreamCount * kElementsPerStream;
constexpr uint32_t kMemoryWords = kVertexWords + 4 * kElementsPerLane * kLaneCount;

// Results are compared without tolerance, so functions that a host may approximate, such as roots
// and sines, stay out. The first check is a range and also leaves out whatever the enumeration
// holds between kExp and kReciprocalRoot.
bool IsExact(S opcode) {
  const bool is_power = opcode >= S::kExp && opcode <= S::kReciprocalRoot;
  return !is_power && opcode != S::kSquareRoot && opcode != S::kSin && opcode != S::kCos &&
         opcode != static_cast<S>(41);
}

// Collects control flow in program_ and assembles it at the end. Each writer is good for one
// Write(), since a second would append to the first program.
class ProgramWriter {
 public:
  explicit ProgramWriter(std::mt19937& random) : random_(random) {}

  std::vector<uint32_t> Write() {
    // A mini fetch names no index and goes on from the last full fetch, so the program opens with
    // an unconditional full one.
    Add(Exec({VertexFetch(R(8), R(0, "x"), kVertexBuffer),
              MiniVertexFetch(R(9), kVertexBuffer, {.offset = 4}), StreamAddress()}));
    Items(0);
    // The end makes state comparable: registers 8 to 15 go to interpolators 0 to 7. The rest shows
    // through its effect: the previous scalar result in 8, the address register in 9 through the
    // constant it picks, the predicate in 10 through whether that is written.
    std::vector<Instruction> results;
    for (uint32_t i = 0; i < kRegisterCount; ++i) {
      results.push_back(Move(Interpolator(i), R(kFirstRegister + i)));
    }
    results.push_back(Alu(Scalar(S::kRetainPrevious, Interpolator(8, "x"))));
    results.push_back(Move(Interpolator(9), C(70).a0()));
    results.push_back(Move(Interpolator(10), C(70)).IfPredicate(true));
    Add(Exec(results));
    Add(ExecEnd());
    return Program(program_);
  }

 private:
  uint32_t Below(uint32_t end) { return static_cast<uint32_t>(random_()) % end; }
  bool OneIn(uint32_t count) { return Below(count) == 0; }
  void Add(const ControlFlow& flow) { program_.push_back(flow); }
  std::string NewLabel() { return std::to_string(label_count_++); }

  Register AnyRegister(std::string_view components = "xyzw") {
    const Register any = R(kFirstRegister + Below(kRegisterCount), components);
    return OneIn(4) ? any.aL() : any;
  }
  template <typename T>
  T MaybeIfPredicate(const T& conditional) {
    return OneIn(3) ? conditional.IfPredicate(OneIn(2)) : conditional;
  }
  ControlFlow MaybeIf(const ControlFlow& flow) {
    return OneIn(3) ? flow.IfBool(Below(kBoolCount), OneIn(2)) : MaybeIfPredicate(flow);
  }

  // Writes one to three items. At most three loops nest, as kinds 0 to 2 become plain blocks at
  // depth 3. Jumps can still nest there, but two items on average with one jump in ten make 0.2
  // further calls, so the recursion dies out.
  void Items(uint32_t depth) {
    for (uint32_t i = 1 + Below(3); i; --i) {
      const uint32_t kind = Below(10);
      if (kind < 3 && depth < 3) {
        const std::string start = NewLabel(), end = NewLabel();
        const uint32_t constant = Below(kLoopCount);
        Add(LoopStart(constant, end, OneIn(4)));
        Add(Label(start));
        Items(depth + 1);
        Add(MaybeIfPredicate(LoopEnd(constant, start)));
        Add(Label(end));
      } else if (kind == 3) {
        const std::string end = NewLabel();
        // Jumps lead only forward, over what this call writes, so they cannot keep a program from
        // ending. Passing at least 2 lets the skipped part hold at most one more level of loops.
        Add(MaybeIf(Jump(end)));
        Items(std::max(depth, 2u));
        Add(Label(end));
      } else if (kind == 4) {
        Add(Alloc(static_cast<AllocKind>(Below(4))));
        Add(MaybeIf(Exec({StreamAddress()})));
      } else if (kind == 5 && OneIn(3)) {
        // An early end always hangs on the predicate, so later items can still be reached. It
        // skips the moves at the end of Write, so R(8) is exported here to leave something to
        // compare.
        Add(ExecEnd({Move(Interpolator(0), R(8)), AnyInstruction()}).IfPredicate(OneIn(2)));
      } else {
        std::vector<Instruction> block;
        for (uint32_t j = 1 + Below(6); j; --j) block.push_back(AnyInstruction());
        Add(MaybeIf(Exec(block)));
      }
    }
  }

  // Multiplies the lane number by {0, 64, 0, 0} and adds a stream constant, so only the second
  // component moves: lane 3 with the third stream gives element 3 * 64 + 2 * 8 = 208. This needs
  // R(0) to keep the lane number.
  Instruction StreamAddress() {
    return Alu(Vector(V::kMad, ExportAddress(), R(0, "x"), C(kStep),
                      C(kFirstStream + Below(kStreamCount))));
  }

  Instruction AnyInstruction() {
    constexpr std::string_view kMasks[] = {"xyzw", "x___", "_yz_", "x_zw"};
    switch (Below(8)) {
      case 0:
      case 1:
        return MaybeIfPredicate(Move(ExportData(Below(5), kMasks[Below(4)]), AnyRegister()));
      case 2: {
        const VertexFetchOptions options = {.stride = Below(8),
                                            .offset = static_cast<int32_t>(Below(16))};
        return MaybeIfPredicate(
            OneIn(2) ? VertexFetch(AnyRegister("y1xw"), R(0, "x"), kVertexBuffer, options)
                     : MiniVertexFetch(AnyRegister("_zw0"), kVertexBuffer, options));
      }
      default:
        return MaybeIfPredicate(Arithmetic());
    }
  }

  // Everything but opcodes, registers, exports and predicates is left to chance.
  Instruction Arithmetic() {
    for (;;) {
      const auto vector = static_cast<V>(Below(30));
      const auto scalar = static_cast<S>(Below(51));
      // What a maximum of NaNs or of zeros is, and where on a cube a NaN lies, is not settled.
      if (!IsExact(scalar) || vector == V::kMax4 || vector == V::kCube) continue;
      const auto any_register = [&] {
        return (kFirstRegister + Below(kRegisterCount)) | uint32_t{OneIn(6)} << 6;
      };
      constexpr uint32_t kExport = 1u << 15;
      // Bit 28 of the second word stays clear because MaybeIfPredicate adds the condition later.
      // The top three bits of the third word choose between register and constant for each source.
      MicrocodeSlot words = {Below(1 << 24) & 0x00FF0080,
                             static_cast<uint32_t>(random_()) & ~(1u << 28), Below(8) << 29};
      // One in eight exports to interpolators 11 to 14, since the moves at the end of Write could
      // cover up what was put in 0 to 10.
      words[0] |= static_cast<uint32_t>(scalar) << 26 | (OneIn(4) ? Below(4) << 24 : 0) |
                  (OneIn(8) ? kExport | (11 + Below(4)) : any_register() | any_register() << 8);
      words[2] |= static_cast<uint32_t>(vector) << 24;
      for (uint32_t source = 0; source < 3; ++source) {
        const bool is_register = words[2] >> (29 + source) & 1;
        // Constants are drawn from 64 to 127, away from the step and the streams in 1 to 9, whose
        // bits are meant for addresses.
        words[2] |= (is_register ? any_register() | Below(2) << 7 : 64 + Below(64)) << 8 * source;
      }
      AluRecord record;
      ParseAluInstruction(words, ShaderType::kVertex, record);
      // The scalar half of the translation sees the address that the vector half has just set.
      const bool reads_address =
          std::ranges::any_of(record.scalar_operands, [](const OperandRecord& operand) {
            return operand.addressing == AddressingMode::kAddressRegister;
          });
      if (vector != V::kMaxAddress || !reads_address) return {words};
    }
  }

  std::mt19937& random_;
  uint32_t label_count_ = 0;
  std::vector<ControlFlow> program_;
};

// Keeps exports to memory until an alloc or the end of the program sends them off.
class MemoryRecorder : public ExportRecorder {
 public:
  // What was exported so far belongs to the old address, so it is sent before that address is
  // dropped. Other kinds of alloc send too but keep the address.
  void AllocExport(AllocKind kind, uint32_t) override {
    Send();
    if (kind == AllocKind::kMemExport) values.erase(kAddress);
  }
  // Elements are whole vectors.
  void Send() {
    // An address that was never set comes out as zeros, and its first word then makes the loop
    // drop the data. The stream constants have bit 30 set there, so theirs is never zero.
    const auto address = std::bit_cast<std::array<uint32_t, 4>>(values[kAddress].components);
    for (uint32_t i = 0; i < 5; ++i) {
      const auto data = values.find(kAddress + 1 + i);
      if (data == values.end()) continue;
      if (address[0]) {
        // The mask strips the float's exponent and leaves the element number: with 208 in the
        // address, data 1 lands in element 209, at word 256 + 836 = 1092.
        const uint32_t element = (address[1] & 0x7FFFFF) + i;
        std::ranges::copy(data->second.components, memory.begin() + kVertexWords + 4 * element);
      }
      values.erase(data);
    }
  }

  std::vector<float> memory = std::vector<float>(kMemoryWords);

 private:
  static constexpr uint32_t kAddress = 32;
};

// Runs each program on both sides from the same constants, vertices and lane numbers. The
// interpreter takes the lanes one after another, which cannot change the outcome because each lane
// exports to its own 64 elements.
TEST(ShaderTranslation, RandomPrograms) {
  std::mt19937 random(1);
  const auto below = [&](uint32_t end) { return static_cast<uint32_t>(random()) % end; };
  const int rounds = testing::Rounds(500, 100000);
  for (int round = 0; round < rounds; ++round) {
    const std::vector<uint32_t> words = ProgramWriter(random).Write();
    AssembledShader shader(ShaderType::kVertex, words);
    VertexShaderRunner runner(
        shader, {.interpolator_mask = 0xFFFF, .register_count = 64},
        {.vendor_id = round % 2 ? 0 : GuestShaderRunner::kVendorWithoutSwitch});

    // Quarters from -2 to 2, such as 7 / 4 - 2 = -0.25, are exact in binary. The step and the
    // streams overwrite their constants afterwards, so this has to come first.
    for (auto& constant : runner.floats) {
      for (float& value : constant) value = static_cast<float>(below(17)) / 4 - 2;
    }
    runner.floats[kStep] = {0, kElementsPerLane};
    for (uint32_t i = 0; i < kStreamCount; ++i) {
      // As a float the marker is 2 to the power of 23, where neighbouring values lie 1 apart, so
      // adding a small whole number changes just the low bits. The third stream holds 8388608 +
      // 16, and adding 192 for lane 3 leaves 208 in the mantissa.
      constexpr uint32_t kMarker = 0x96u << 23, kFourFloats = 38 << 8;
      runner.floats[kFirstStream + i] = std::bit_cast<GuestShaderRunner::Vector>(
          std::array<uint32_t, 4>{1u << 30 | kVertexWords, kMarker | i * kElementsPerStream,
                                  kMarker | kFourFloats, kMarker | kElementsPerLane * kLaneCount});
    }
    // None of the parts is negative, so loop indices only lead up from the first register.
    for (uint32_t i = 0; i < kLoopCount; ++i) {
      runner.loops[i] = runner.Loop(below(4), below(3), static_cast<int32_t>(below(3)));
    }
    runner.bools[0] = below(1 << kBoolCount);
    runner.fetches[2 * kVertexBuffer] = 0b11;
    runner.fetches[2 * kVertexBuffer + 1] = kVertexWords << 2;
    MemoryRecorder exports;
    std::generate_n(exports.memory.begin(), kVertexWords,
                    [&] { return static_cast<float>(below(33)) / 8 - 2; });
    runner.system.br_flags |= kSharedMemoryIsUav;
    std::vector<uint32_t>& memory = runner.host().views[0].words;
    for (const float value : exports.memory) memory.push_back(std::bit_cast<uint32_t>(value));

    RegisterFile registers;
    registers.Set(reg::SQ_VS_CONST, 255 << 12);
    for (uint32_t i = 0; i < 4 * runner.floats.size(); ++i) {
      registers.Set(reg::SHADER_CONSTANT_000_X + i,
                    std::bit_cast<uint32_t>(runner.floats[i / 4][i % 4]));
    }
    for (uint32_t i = 0; i < kLoopCount; ++i) {
      registers.Set(reg::SHADER_CONSTANT_LOOP_00 + i, runner.loops[i]);
    }
    registers.Set(reg::SHADER_CONSTANT_BOOL_000_031, runner.bools[0]);
    for (uint32_t i = 2 * kVertexBuffer; i < 2 * kVertexBuffer + 2; ++i) {
      registers.Set(reg::SHADER_CONSTANT_FETCH_00_0 + i, runner.fetches[i]);
    }
    const std::vector<uint32_t> vertices(memory.begin(), memory.begin() + kVertexWords);
    ShaderInterpreter interpreter(
        registers, {reinterpret_cast<const uint8_t*>(vertices.data()), 4 * vertices.size()},
        nullptr);
    interpreter.SetExportSink(&exports);
    interpreter.SetShader(ShaderType::kVertex, words);

    runner.Run();
    const auto is_same = [](float a, float b) {
      return (std::isnan(a) && std::isnan(b)) || GetDistance(a, b) == 0;
    };
    for (uint32_t lane = 0; lane < kLaneCount; ++lane) {
      // The recorder and the registers serve lane after lane, so both start over here. The
      // recorder's memory stays, as it gathers the exports of every lane.
      exports.values.clear();
      interpreter.temp_registers() = {};
      interpreter.temp_registers()[0][0] = static_cast<float>(lane);
      interpreter.Execute();
      exports.Send();
      for (uint32_t i = 0; i < 4 * 16; ++i) {
        const float value = runner.Interpolator(i / 4, lane)[i % 4];
        // An interpolator that the program never exported reads as zero through operator[], so the
        // runner has to yield zero for it too.
        const float expected = exports.values[i / 4].components[i % 4];
        ASSERT_TRUE(is_same(value, expected))
            << shader.ucode_disassembly() << "interpolator " << i / 4 << " component " << i % 4
            << " lane " << lane << ": " << value << " instead of " << expected;
      }
    }
    // Vertices and elements that no lane wrote are compared as well, which catches stray writes.
    for (uint32_t i = 0; i < kMemoryWords; ++i) {
      const auto value = std::bit_cast<float>(memory[i]);
      ASSERT_TRUE(is_same(value, exports.memory[i]))
          << shader.ucode_disassembly() << "word " << i << ": " << value << " instead of "
          << exports.memory[i];
    }
  }
}

}  // namespace
}  // namespace orvane::graphics
