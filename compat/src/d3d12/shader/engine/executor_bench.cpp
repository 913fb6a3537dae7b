// Instructions per second of one core, counted per lane, against the one-lane reference on the same
// shader.
#include "d3d12/shader/testing/reference.h"
#include "d3d12/shader/testing/test_resources.h"
#include "executor.h"

#include <benchmark/benchmark.h>

namespace compat::shader::testing {
namespace {

constexpr OperandType kView = OperandType::kUnorderedAccessView;

// What translated game shaders are made of: dot products whose factors of zero win over infinity.
TestShader GuestArithmetic() {
  TestShader shader(dxbc::ProgramType::kPixel);
  shader.ConstantBuffer(1).Input(0).Input(1).Output(0).Temps(8);
  for (uint32_t i = 0; i < 4; ++i) shader.Add(Opcode::kMov, {Temp(i), In(i % 2)});
  for (uint32_t i = 0; i < 6; ++i) {
    // The pair moves on by one each round, so a round starts from the register that the last one
    // wrote and none can be left out.
    const uint32_t a = i % 4;
    const uint32_t b = (i + 1) % 4;
    // The smaller magnitude is 0 just when a factor is 0. Then 0 replaces the product, which for 0
    // times infinity would be NaN.
    shader.Add(Opcode::kMul, {Temp(4), Temp(a), Constant(1, {i})})
        .Add(Opcode::kMin, {Temp(5), Absolute(Temp(a)), Absolute(Constant(1, {i}))})
        .Add(Opcode::kEq, {Temp(5), Temp(5), Value(0.0f)})
        .Add(Opcode::kMovC, {Temp(4), Temp(5), Value(0.0f), Temp(4)})
        .Add(Opcode::kAdd, {Temp(4), Temp(4), Temp(b)})
        .Add(Opcode::kMov, {Temp(b, "xyz"), Temp(4)})
        .Add(Opcode::kGe, {Temp(6, "x"), Temp(a, "x"), Temp(b, "y")})
        .Add(Opcode::kMovC, {Temp(6, "x"), Temp(6, "x"), Temp(a, "x"), Temp(b, "y")})
        .Add(Opcode::kMax, {Temp(a, "w"), Temp(6, "x"), Value(0.5f)})
        .Add(Opcode::kMin, {Temp(a, "w"), Temp(a, "w"), Constant(1, {i}, "w")});
  }
  return shader.Add(Opcode::kMov, {Out(0), Temp(0)}).Add(Opcode::kRet);
}

// The frame around such a shader where it keeps colours and depth in a buffer of its own:
// addresses, coverage, the depth test before the shader and the colours after it, each for up to
// four samples.
class FramebufferShader {
 public:
  // The steps depend on each other through registers: Addresses sets the state, DepthTest takes
  // failed samples out of its coverage, and ColorWrite stores for those that are left.
  TestShader Write() {
    shader_.ConstantBuffer(0)
        .ConstantBuffer(1)
        .Resource(kView, 1, dxbc::ResourceDimension::kBuffer)
        .Input(0)
        .Input(1)
        .Output(0)
        .Temps(16);
    Addresses();
    DepthTest();
    shader_.Add(Opcode::kMov, {color_, In(0)});
    for (uint32_t i = 0; i < 4; ++i) Product(i);
    ColorWrite();
    return shader_.Add(Opcode::kMov, {Out(0), state_}).Add(Opcode::kRet);
  }

  static std::vector<uint32_t> Constants() {
    std::vector<uint32_t> words(29 * 4);
    // 0x4000 turns the test on. 0x38000 is one bit each for less, equal and greater, so every
    // comparison passes. 0x40000 takes the new depth and 0x100000 stores it before the colours are
    // worked out.
    words[0] = 0x4000 | 0x38000 | 0x40000 | 0x100000;  // Depth passes, is written, at once.
    // Words in a row of tiles, then the start of the depth values. Both are used in Addresses.
    words[14 * 4 + 1] = 1280 * 16;
    words[14 * 4 + 2] = 1280 * 512;
    for (int i = 0; i < 4; ++i) words[15 * 4 + i] = std::bit_cast<uint32_t>(1.0f);
    // The format, one of the cases of the switch in ColorWrite. Bit 16 is not set in it, which
    // selects the narrow address.
    words[20 * 4] = 96;
    words[21 * 4 + 2] = words[21 * 4 + 3] = std::bit_cast<uint32_t>(1.0f);
    words[27 * 4] = 0x00010001;
    return words;
  }

 private:
  static TestOperand System(uint32_t vector, std::string_view components) {
    return Constant(0, {vector}, components);
  }
  // Carried through all steps: x is the coverage, with postponed depth writes from bit 4 on; y is
  // the address of the current sample; z and w are the colour's addresses for narrow and wide
  // formats.
  static TestOperand State(std::string_view components) { return Temp(10, components); }
  static TestOperand T(std::string_view components) { return Temp(11, components); }
  static TestOperand U(std::string_view components) { return Temp(12, components); }
  // One component for each sample, kept for ColorWrite in case the depth is stored late.
  static TestOperand Depth(std::string_view components) { return Temp(13, components); }

  FramebufferShader& Add(Opcode opcode, std::vector<TestOperand> operands = {}) {
    shader_.Add(opcode, std::move(operands));
    return *this;
  }
  // With `nonzero` false the block is entered when the condition is 0.
  FramebufferShader& If(const TestOperand& condition, bool nonzero = true) {
    shader_.Add({Opcode::kIf, {condition}, false, nonzero});
    return *this;
  }

  // Word addresses from the pixel's position. With the constants above, pixel (100, 20) gets 22100
  // in z, 43880 in w and 677500 in y.
  void Addresses() {
    Add(Opcode::kFToU, {State("xy"), In(1)});
    Add(Opcode::kIShl, {State("xy"), State("xyzw"), System(13, "yzzz")});
    // z and w become the number of the tile, x and y the position within its 40 by 16 pixels:
    // (100, 20) is tile (2, 1) and position (20, 4).
    Add(Opcode::kUDiv, {State("zw"), State("xy"), State("xyxy"), Values(40, 16, 40, 16)});
    Add(Opcode::kUMul, {Null(), State("y"), State("y"), Value(80u)});
    Add(Opcode::kUMul, {Null(), State("w"), State("w"), System(14, "y")});
    // Two of these tiles, side by side, share a block of 80 by 16 = 1280 words. The lowest bit of
    // z tells which half a pixel is in.
    Add(Opcode::kUShr, {T("x"), State("z"), Value(1u)});
    Add(Opcode::kUMad, {T("x"), T("x"), Value(1280u), State("y")});
    Add(Opcode::kIAdd, {T("x"), State("w"), T("x")});
    Add(Opcode::kUMad, {State("y"), State("z"), Value(1280u), State("y")});
    Add(Opcode::kUMad, {State("w"), State("w"), Value(2u), State("y")});
    Add(Opcode::kUMad, {State("w"), State("x"), Value(2u), State("w")});
    Add(Opcode::kAnd, {State("y"), State("z"), Value(1u)});
    Add(Opcode::kUMad, {State("z"), State("y"), Value(40u), State("x")});
    Add(Opcode::kIAdd, {State("z"), T("x"), State("z")});
    // Depth has the halves of a block the other way round: the left one moves 40 words on, the
    // right one 40 back.
    Add(Opcode::kMovC, {State("y"), State("y"), Value(-40), Value(40)});
    Add(Opcode::kIAdd, {State("y"), State("z"), State("y")});
    Add(Opcode::kIAdd, {State("y"), State("y"), System(14, "z")});
    // The remainder wraps addresses at the size of the memory, kMemorySize.
    Add(Opcode::kUDiv, {Null(), State("y"), State("y"), Value(0x280000u)});
    // One sample: only the lowest bit of the coverage.
    If(System(13, "y")).Add(Opcode::kMov, {State("x"), In(1, "w")}).Add(Opcode::kElse);
    Add(Opcode::kUBfe, {State("x"), Value(1u), Value(3u), In(1, "w")});
    // Bits 0 and 3 of the coverage become bits 0 and 1: 0b1001 turns into 0b11, and the 1 that
    // Input provides stays 1.
    Add(Opcode::kBfi, {State("x"), Value(31u), Value(1u), State("x"), In(1, "w")});
    Add(Opcode::kEndIf);
  }

  // For each covered sample: works out the new depth, compares it with the stored one, and either
  // keeps the sample or clears its bit in the coverage. Stored words have the depth in the upper
  // 24 bits, and their low byte is preserved.
  void DepthTest() {
    const TestOperand flags = System(0, "x");
    Add(Opcode::kAnd, {T("x"), flags, Value(0x4000u)}).If(T("x"));
    Add(Opcode::kMax, {T("z"), Absolute(In(0, "x")), Absolute(In(0, "y"))});
    Add(Opcode::kMad, {T("z"), T("z"), System(16, "x"), System(16, "y")});
    Add(Opcode::kAdd, {T("z"), T("z"), In(1, "z")});
    for (uint32_t sample = 0; sample < 4; ++sample) {
      const TestOperand depth = Depth(std::string_view("xyzw").substr(sample, 1));
      Add(Opcode::kAnd, {T("w"), State("x"), Value(1u << sample)}).If(T("w"));
      Add(Opcode::kMad, {depth, In(0, "x"), Value(-0.125f), T("z")});
      shader_.Add({Opcode::kMovC, {depth, System(13, "z"), depth, T("z")}, true});
      Add(Opcode::kAnd, {U("x"), flags, Value(64u)}).If(U("x")).Add(Opcode::kElse);
      // Depth as a 24-bit integer: 0.25 becomes 4194303.75 and is rounded to 0x400000.
      Add(Opcode::kMul, {depth, depth, Value(16777215.0f)});
      Add(Opcode::kRoundNe, {depth, depth}).Add(Opcode::kFToU, {depth, depth});
      Add(Opcode::kEndIf);
      Add(Opcode::kLdUavTyped, {U("x"), State("y"), View(kView, 1)});
      Add(Opcode::kUShr, {U("y"), U("x"), Value(8u)});
      // The sign of new minus old picks the flag to look at: 0x8000 if less, 0x10000 if equal,
      // 0x20000 if greater. The sample passes if that flag is set.
      Add(Opcode::kIAdd, {U("z"), depth, -U("y")});
      Add(Opcode::kILt, {U("w"), U("z"), Value(0u)});
      Add(Opcode::kMovC, {U("w"), U("w"), Value(0x8000u), Value(0x20000u)});
      Add(Opcode::kMovC, {U("z"), U("z"), U("w"), Value(0x10000u)});
      Add(Opcode::kAnd, {U("z"), U("z"), flags}).If(U("z"));
      Add(Opcode::kAnd, {U("z"), flags, Value(0x40000u)});
      // Without the flag for writing, the old depth takes the place of the new one, so the
      // comparison before the store finds no change.
      Add(Opcode::kMovC, {depth, U("z"), depth, U("y")}).Add(Opcode::kElse);
      Add(Opcode::kAnd, {State("x"), State("x"), Value(~(1u << sample))}).Add(Opcode::kEndIf);
      // Puts the depth above the old low byte: 0x400000 over a word of 0 is 0x40000000.
      Add(Opcode::kBfi, {depth, Value(24u), Value(8u), depth, U("x")});
      Add(Opcode::kAnd, {U("y"), flags, Value(0x80000u)}).If(U("y")).Add(Opcode::kEndIf);
      // Entered for a sample that failed. It restores the upper 24 bits of the old word, and with
      // the low byte already the same nothing is stored.
      Add(Opcode::kAnd, {U("y"), State("x"), Value(1u << sample)}).If(U("y"), false);
      Add(Opcode::kBfi, {depth, Value(8u), Value(0u), depth, U("x")}).Add(Opcode::kEndIf);
      // Only a changed word is stored. The memory lasts from run to run, so after the first one
      // the benchmark finds its own depth here and skips the store.
      Add(Opcode::kINe, {U("x"), depth, U("x")}).If(U("x"));
      Add(Opcode::kAnd, {U("x"), flags, Value(0x100000u)}).If(U("x"));
      Add(Opcode::kStoreUavTyped, {View(kView, 1), State("y"), depth}).Add(Opcode::kElse);
      // Leaves a mark for ColorWrite, which stores the depth after the shader.
      Add(Opcode::kOr, {State("x"), State("x"), Value(16u << sample)}).Add(Opcode::kEndIf);
      Add(Opcode::kEndIf).Add(Opcode::kEndIf);
      // The steps of 80, -79, 80 visit the samples at offsets 0, 80, 1 and 81: two in one row, two
      // in the next.
      Add(Opcode::kIAdd, {State("y"), State("y"), Value(sample % 2 ? -79 : 80)});
    }
    Add(Opcode::kEndIf);
  }

  // One multiplication and addition with the same rule for zeros as in GuestArithmetic. Each
  // result is the colour that the next call starts from.
  void Product(uint32_t vector) {
    const TestOperand factor = Constant(1, {vector});
    Add(Opcode::kMul, {Temp(0), color_, factor});
    Add(Opcode::kMin, {Temp(1), Absolute(color_), Absolute(factor)});
    Add(Opcode::kEq, {Temp(1), Temp(1), Value(0.0f)});
    Add(Opcode::kMovC, {Temp(0), Temp(1), Value(0.0f), Temp(0)});
    Add(Opcode::kAdd, {Temp(0), Temp(0), In(0)}).Add(Opcode::kMov, {color_, Temp(0)});
  }

  void ColorWrite() {
    const TestOperand format = System(20, "x");
    const TestOperand blending = System(27, "x");
    for (uint32_t sample = 0; sample < 4; ++sample) {
      // Set only where DepthTest postponed the store; with the constants above that never happens.
      Add(Opcode::kAnd, {T("x"), State("x"), Value(16u << sample)}).If(T("x"));
      Add(Opcode::kStoreUavTyped,
          {View(kView, 1), State("y"), Depth(std::string_view("xyzw").substr(sample, 1))});
      Add(Opcode::kEndIf).Add(Opcode::kIAdd, {State("y"), State("y"), Value(1u)});
    }
    // Zero only if both words have all bits set. Then, or if no sample is covered, the rest is
    // skipped.
    Add(Opcode::kAnd, {T("x"), System(25, "x"), System(25, "y")})
        .Add(Opcode::kNot, {T("x"), T("x")});
    Add(Opcode::kMovC, {T("x"), T("x"), State("x"), Value(0u)}).If(T("x"));
    Add(Opcode::kMul, {color_, color_, System(15, "x")});
    Add(Opcode::kAnd, {State("y"), format, Value(16u)});
    // Bit 16 of the format selects the wide address in w over the narrow one in z.
    Add(Opcode::kMovC, {State("y"), State("y"), State("w"), State("z")});
    Add(Opcode::kIAdd, {State("y"), State("y"), System(19, "x")});
    Add(Opcode::kUDiv, {Null(), State("y"), State("y"), Value(0x280000u)});
    Add(Opcode::kIEq, {T("x"), blending, Value(0x00010001u)}).If(T("x"));
    // The lower limits are in x and y, the upper ones in z and w, the second of each for alpha.
    // Here they are 0 and 1, which keeps each component below within 8 bits.
    Add(Opcode::kMax, {color_, color_, System(21, "xxxy")});
    Add(Opcode::kMin, {color_, color_, System(21, "zzzw")});
    Add(Opcode::kMov, {T("y"), Value(0u)}).Add(Opcode::kSwitch, {format});
    // Format 98 leaves the 0 that T.y was given and packs nothing; 96 packs four bytes.
    Add(Opcode::kCase, {Value(98u)}).Add(Opcode::kBreak).Add(Opcode::kCase, {Value(96u)});
    for (uint32_t i = 0; i < 4; ++i) {
      const TestOperand component = Temp(14, std::string_view("xyzw").substr(i, 1));
      // Adding a half before the fraction is cut off rounds to the nearest: 0.5 becomes 128 and
      // 1.0 becomes 255. The first component starts the word, and the others go in at bits 8, 16
      // and 24.
      Add(Opcode::kMad, {T("z"), component, Value(255.0f), Value(0.5f)});
      Add(Opcode::kFToU, {i ? T("z") : T("x"), T("z")});
      if (i) Add(Opcode::kBfi, {T("x"), Value(8u), Value(i * 8), T("z"), T("x")});
    }
    Add(Opcode::kBreak).Add(Opcode::kEndSwitch).Add(Opcode::kEndIf);
    for (uint32_t sample = 0; sample < 4; ++sample) {
      Add(Opcode::kAnd, {T("z"), State("x"), Value(1u << sample)}).If(T("z"));
      Add(Opcode::kOr, {T("z"), System(25, "x"), System(25, "y")});
      // The old colour is loaded unless nothing is masked and blending is 0x00010001. That is the
      // case here, so the benchmark stores without a load.
      Add(Opcode::kMovC, {T("z"), T("z"), Value(0u), blending});
      Add(Opcode::kINe, {T("z"), T("z"), Value(0x00010001u)}).If(T("z"));
      Add(Opcode::kLdUavTyped, {T("z"), State("y"), View(kView, 1)}).Add(Opcode::kEndIf);
      Add(Opcode::kStoreUavTyped, {View(kView, 1), State("y"), T("x")});
      Add(Opcode::kAnd, {T("z"), format, Value(16u)}).If(T("z")).Add(Opcode::kEndIf);
      Add(Opcode::kEndIf).Add(Opcode::kIAdd, {State("y"), State("y"), Value(80u)});
    }
    Add(Opcode::kEndIf);
  }

  TestShader shader_{dxbc::ProgramType::kPixel};
  const TestOperand state_ = Temp(10);
  const TestOperand color_ = Temp(14);
};

TestShader Framebuffer() {
  return FramebufferShader().Write();
}

TestShader (*const kShaders[])() = {GuestArithmetic, Framebuffer};

// Colours, then positions with the coverage in the fourth component.
uint32_t Input(int lane, int i) {
  // Four lanes in a row form a square of 2 by 2 pixels: lane 6 is at x = 2, y = 1.
  const uint32_t x = lane / 4 * 2 + lane % 2;
  const uint32_t y = lane / 2 % 2;
  const float values[] = {0.1f, 0.2f, 0.3f, 0.4f, x + 100.5f, y + 20.5f, 0.25f, 0};
  // The coverage is an integer; the others are the bits of floats.
  return i == 7 ? 1 : std::bit_cast<uint32_t>(values[i]);
}

// In words. Has to match the divisor in the shader's addresses.
constexpr size_t kMemorySize = 0x280000;

void BM_Reference(benchmark::State& state) {
  const TestShader shader = kShaders[state.range(0)]();
  const auto system = FramebufferShader::Constants();
  const std::vector<uint32_t> constants(64, std::bit_cast<uint32_t>(0.75f));
  std::vector<uint32_t> memory(kMemorySize);
  ReferenceLane lane(shader);
  lane.constants[0] = system;
  lane.constants[1] = constants;
  lane.memory = memory;
  for (auto _ : state) {
    for (int i = 0; i < 8; ++i) lane.inputs[i / 4][i % 4] = Input(0, i);
    lane.Run();
    benchmark::DoNotOptimize(lane.outputs[0][0]);
  }
  // The count is taken as the sum over all runs of the loop, while RunExecutor multiplies that of
  // a single run.
  state.SetItemsProcessed(static_cast<int64_t>(lane.instruction_count));
}

void RunExecutor(benchmark::State& state, InstructionSet set) {
  const TestShader shader = kShaders[state.range(0)]();
  std::string error;
  const auto program = DecodeProgram(shader.Container(), error);
  TestResources resources;
  resources.constants[0] = FramebufferShader::Constants();
  resources.constants[1].assign(64, std::bit_cast<uint32_t>(0.75f));
  resources.memory.assign(kMemorySize, 0);
  Executor executor(set);
  executor.Bind(program, resources);
  // After Bind, which zeroes the inputs of a new program, and once for all runs. With 64 lanes, i
  // = 261 is input 1, component 1, lane 1.
  for (int i = 0; i < 8 * kLaneCount; ++i) {
    executor.lanes(program->FindInput(OperandType::kInput, i / (4 * kLaneCount), i % 4))
        .words[i / 4 % kLaneCount] = Input(i / 4 % kLaneCount, i / (4 * kLaneCount) * 4 + i % 4);
  }
  for (auto _ : state) {
    executor.Run(kAllLanes, kAllLanes);
    benchmark::ClobberMemory();
  }
  // Runs one lane outside the timed loop, just to count instructions. It starts from the memory
  // that the executor left, so it takes the path of the later runs and not that of the first.
  ReferenceLane reference(shader);
  reference.constants[0] = resources.constants[0];
  reference.constants[1] = resources.constants[1];
  reference.memory = resources.memory;
  for (int i = 0; i < 8; ++i) reference.inputs[i / 4][i % 4] = Input(0, i);
  reference.Run();
  // Counts every lane like lane 0, whose inputs the reference was given. Lanes differ in their
  // position alone.
  state.SetItemsProcessed(state.iterations() * kLaneCount *
                          static_cast<int64_t>(reference.instruction_count));
}

void BM_Executor(benchmark::State& state) {
  const auto set = static_cast<InstructionSet>(state.range(1));
  // Relies on the sets being in ascending order, so that a greater one than the best is not
  // available.
  if (set > BestInstructionSet()) return state.SkipWithError("Not on this processor");
  RunExecutor(state, set);
}

BENCHMARK(BM_Reference)->Arg(0)->Arg(1);
// The first argument is an index into kShaders, the second the value of an InstructionSet.
BENCHMARK(BM_Executor)->ArgNames({"shader", "set"})->ArgsProduct({{0, 1}, {0, 1}});

}  // namespace
}  // namespace compat::shader::testing
