// Instructions per second of one core, counted per lane, against the one-lane reference on the same
// shader.
#include "executor.h"
#include "testing/reference.h"
#include "testing/test_resources.h"

#include <benchmark/benchmark.h>

namespace compat::shader::testing {
namespace {

constexpr OperandType kView = OperandType::kUnorderedAccessView;

// What translated game shaders are made of: dot products whose factors of zero win over infinity.
TestShader GuestArithmetic() {
  TestShader shader(dxbc::ProgramType::kPixel);
  shader.ConstantBuffer(1).Input(0).Input(1).Output(0).Temps(8);
  for (uint32_t i = 0; i < 4; ++i) shader.Add(Opcode::kMov, {Temp(i), In(i % 2)});
  // Each round adds a product to register b, which is register a of the next round, so the rounds
  // depend on one another. In round 3, a is 3 and b wraps around to 0.
  for (uint32_t i = 0; i < 6; ++i) {
    const uint32_t a = i % 4;
    const uint32_t b = (i + 1) % 4;
    // The smaller absolute factor is zero when either factor is, and then kMovC puts 0 in place of
    // the product. Otherwise zero times infinity would give NaN and spread through the sums. The
    // last four steps put the larger of a.x and b.y into a.w, held between 0.5 and the constant's
    // w.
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

// What they end with: packing colours and testing them against words of memory, one component at a
// time, with many branches that all pixels take the same way.
TestShader OutputMerger() {
  TestShader shader(dxbc::ProgramType::kPixel);
  shader.ConstantBuffer(1)
      .Resource(kView, 1, dxbc::ResourceDimension::kBuffer)
      .Input(0)
      .Input(1)
      .Output(0)
      .Temps(8);
  // FillConstants sets this to 0xF, one bit for each of the four samples, so every outer branch is
  // taken.
  const TestOperand flags = Constant(1, {0}, "x");
  shader.Add(Opcode::kMov, {Temp(0), In(0)}).Add(Opcode::kMov, {Temp(1), In(1)});
  for (uint32_t sample = 0; sample < 4; ++sample) {
    // Two components become bytes: 0.4 and 0.5 give 102.5 and 128.0, cut to 0x66 and 0x80, which
    // kBfi joins to 0x8066. Comparing with memory yields 0x8000 or 0x20000. The constant 0x28000
    // has both bits, so the store runs either way and the kElse side does not.
    shader.Add(Opcode::kAnd, {Temp(2, "x"), flags, Value(1u << sample)})
        .Add(Opcode::kIf, {Temp(2, "x")})
        .Add(Opcode::kMad, {Temp(3, "x"), Temp(1, "x"), Value(255.0f), Value(0.5f)})
        .Add(Opcode::kFToU, {Temp(4, "x"), Temp(3, "x")})
        .Add(Opcode::kMad, {Temp(3, "x"), Temp(1, "y"), Value(255.0f), Value(0.5f)})
        .Add(Opcode::kFToU, {Temp(3, "x"), Temp(3, "x")})
        .Add(Opcode::kBfi, {Temp(4, "x"), Value(8u), Value(8u), Temp(3, "x"), Temp(4, "x")})
        .Add(Opcode::kLdUavTyped, {Temp(2, "x"), Temp(0, "x"), View(kView, 1)})
        .Add(Opcode::kUShr, {Temp(2, "y"), Temp(2, "x"), Value(8u)})
        .Add(Opcode::kIAdd, {Temp(2, "z"), Temp(4, "x"), -Temp(2, "y")})
        .Add(Opcode::kILt, {Temp(2, "w"), Temp(2, "z"), Value(0u)})
        .Add(Opcode::kMovC, {Temp(2, "w"), Temp(2, "w"), Value(0x8000u), Value(0x20000u)})
        .Add(Opcode::kAnd, {Temp(2, "z"), Temp(2, "w"), Constant(1, {0}, "y")})
        .Add(Opcode::kIf, {Temp(2, "z")})
        .Add(Opcode::kStoreUavTyped, {View(kView, 1), Temp(0, "x"), Temp(4, "x")})
        .Add(Opcode::kElse)
        .Add(Opcode::kAnd, {Temp(0, "y"), Temp(0, "y"), Value(~(1u << sample))})
        .Add(Opcode::kEndIf)
        .Add(Opcode::kEndIf)
        .Add(Opcode::kIAdd, {Temp(0, "x"), Temp(0, "x"), Value(80u)});
  }
  return shader.Add(Opcode::kMov, {Out(0), Temp(0)}).Add(Opcode::kRet);
}

// Indexed by the benchmarks' argument. RunExecutor's count needs shaders whose path does not
// depend on their inputs.
TestShader (*const kShaders[])() = {GuestArithmetic, OutputMerger};

// Component 0 is the lane's number as an integer, since OutputMerger uses it as an address. The
// others hold the bits of floats: component 5 is 0.5.
uint32_t Input(int lane, int i) {
  return i == 0 ? lane : std::bit_cast<uint32_t>(0.1f * static_cast<float>(i));
}

void FillConstants(std::vector<uint32_t>& constants) {
  constants.assign(64, std::bit_cast<uint32_t>(0.75f));
  constants[0] = 0xF;
  constants[1] = 0x28000;
}

void BM_Reference(benchmark::State& state) {
  const TestShader shader = kShaders[state.range(0)]();
  std::vector<uint32_t> constants;
  FillConstants(constants);
  std::vector<uint32_t> memory(4096);
  ReferenceLane lane(shader);
  lane.constants[1] = constants;
  lane.memory = memory;
  for (auto _ : state) {
    for (int i = 0; i < 8; ++i) lane.inputs[i / 4][i % 4] = Input(0, i);
    lane.Run();
    benchmark::DoNotOptimize(lane.outputs[0][0]);
  }
  // Not multiplied by the iterations, so the count has to grow with each Run. RunExecutor
  // multiplies because its reference runs once.
  state.SetItemsProcessed(static_cast<int64_t>(lane.instruction_count));
}

void RunExecutor(benchmark::State& state, Executor::Processor processor) {
  const TestShader shader = kShaders[state.range(0)]();
  std::string error;
  const auto program = DecodeProgram(shader.Container(), error);
  TestResources resources;
  FillConstants(resources.constants[1]);
  resources.memory.assign(4096, 0);
  Executor executor(processor);
  executor.Bind(program, resources);
  for (int i = 0; i < 8 * kLaneCount; ++i) {
    executor.lanes(program->FindInput(OperandType::kInput, i / 64, i % 4))
        .words[i / 4 % kLaneCount] = Input(i / 4 % kLaneCount, i / 64 * 4 + i % 4);
  }
  for (auto _ : state) {
    executor.Run(kAllLanes, kAllLanes);
    benchmark::ClobberMemory();
  }
  // One run outside the timed loop tells how many instructions a lane takes. It needs no inputs:
  // GuestArithmetic has no branches, and those of OutputMerger go the same way for any input.
  ReferenceLane reference(shader);
  reference.constants[1] = resources.constants[1];
  reference.memory = resources.memory;
  reference.Run();
  state.SetItemsProcessed(state.iterations() * kLaneCount *
                          static_cast<int64_t>(reference.instruction_count));
}

void BM_Sse41(benchmark::State& state) {
  RunExecutor(state, Executor::Processor::kSse41);
}
void BM_Best(benchmark::State& state) {
  RunExecutor(state, Executor::Processor::kBest);
}

BENCHMARK(BM_Reference)->Arg(0)->Arg(1);
BENCHMARK(BM_Sse41)->Arg(0)->Arg(1);
BENCHMARK(BM_Best)->Arg(0)->Arg(1);

}  // namespace
}  // namespace compat::shader::testing
