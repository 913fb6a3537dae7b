// What a new shader costs before it can draw: the analysis, the translation, and what the device on
// the processor does to decode the result.
#include "graphics/pipeline/shader/testing/microcode_assembler.h"

#include <compat/testing/shader_runner.h>
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include <benchmark/benchmark.h>

namespace orvane::graphics {
namespace {

using namespace ucode;  // NOLINT: the programs read better.
using V = AluVectorOpcode;
using S = AluScalarOpcode;

// Counts fetches and ALU instructions; loops and allocations come on top.
constexpr uint32_t kInstructionCount = 100;

// A vertex shader as games have them: attributes, matrices, lighting, a loop.
std::vector<uint32_t> MakeVertexShader() {
  // The offsets count 32-bit words: three for the position, then one for each packed attribute.
  // The mini fetches name no index and no stride, so they have to follow the full fetch.
  const std::vector<Instruction> attributes = {
      VertexFetch(R(1, "xyz1"), R(0, "x"), 0,
                  {.format = VertexFormat::k_32_32_32_FLOAT, .stride = 8}),
      MiniVertexFetch(R(6, "xyz0"), 0, {.format = VertexFormat::k_10_11_11, .offset = 3}),
      MiniVertexFetch(R(7, "xy__"), 0, {.format = VertexFormat::k_16_16_FLOAT, .offset = 4}),
      MiniVertexFetch(R(8), 0, {.format = VertexFormat::k_8_8_8_8, .offset = 5})};
  std::vector<Instruction> transform;
  for (uint32_t row = 0; row < 4; ++row) {
    const char* const kRows[] = {"x", "_y", "__z", "___w"};
    transform.push_back(Alu(Vector(V::kDot4, Position(kRows[row]), R(0), C(row))));
  }
  std::vector<Instruction> lighting;
  // A round adds six instructions, so the loop stops at 102. R(5) gathers the result of every
  // round, and the first interpolator passes it on, so no round is without effect.
  for (uint32_t i = 0; lighting.size() < kInstructionCount; ++i) {
    lighting.push_back(Alu(Vector(V::kAdd, R(2), R(0), -C(i + 10))));
    lighting.push_back(Alu(Vector(V::kDot3, R(3, "x"), R(2), R(2)),
                           Scalar(S::kReciprocalRootClamped, R(4, "x"), R(3, "x"))));
    lighting.push_back(Alu(Vector(V::kMul, R(2, "xyz"), R(2), R(4, "x"))));
    lighting.push_back(Alu(Vector(V::kDot3, R(3, "x"), R(2), R(1))));
    lighting.push_back(Alu(Vector(V::kMax, R(3, "x"), R(3), C(9))));
    lighting.push_back(Alu(Vector(V::kMad, R(5), R(3, "x"), C(i + 30), R(5))));
  }
  // The 4 fetches, the 4 rows of the position and the 2 exports at the end leave 90 of 100, which
  // is 15 whole rounds.
  lighting.resize(kInstructionCount - attributes.size() - transform.size() - 2);
  return Program({Exec(attributes), Exec(transform), LoopStart(0, "end"), Label("body"),
                  Exec(lighting), LoopEnd(0, "body"), Label("end"),
                  Alloc(AllocKind::kInterpolators),
                  ExecEnd({Alu(Vector(V::kMax, Interpolator(0), R(5), R(5)).Saturate()),
                           Move(Interpolator(1), R(1))})});
}

// With the disassembly.
void BM_AnalyzeVertexShader(benchmark::State& state) {
  const std::vector<uint32_t> words = MakeVertexShader();
  StringBuffer buffer;
  for (auto _ : state) {
    // A new shader for each iteration lets the analysis start from nothing; its construction is
    // part of the measured time. The buffer is shared by all iterations.
    Shader shader(ShaderType::kVertex, 0, words.data(), words.size());
    shader.AnalyzeUcode(buffer);
    benchmark::DoNotOptimize(&shader);
  }
  state.SetItemsProcessed(state.iterations() * kInstructionCount);
}
BENCHMARK(BM_AnalyzeVertexShader);

enum class Step { kTranslate, kDecode };

// The translator and the shader are made outside the timed loop, so neither's construction is
// measured. The shader serves all iterations, with a fresh translation for each run of the
// translator.
void Measure(benchmark::State& state, Step step, Shader& shader, uint64_t modification) {
  DxbcShaderTranslator translator(0, true, true, false, true, 1, 1);
  std::vector<uint8_t> container;
  const auto translate = [&] {
    Shader::Translation& translation = *shader.GetOrCreateTranslation(modification);
    if (!translator.TranslateAnalyzedShader(translation)) state.SkipWithError("Not valid");
    // Copied before the translation is destroyed. The destruction lets the next call create the
    // translation again instead of finding it finished.
    container = translation.translated_binary();
    shader.DestroyTranslation(modification);
  };
  // Gives kDecode its container before the timing starts; for kTranslate it is one extra run that
  // is not measured.
  translate();
  for (auto _ : state) {
    if (step == Step::kTranslate) {
      translate();
    } else if (!compat::ShaderRunner(container).error().empty()) {
      state.SkipWithError("Not decoded");
    }
  }
  // An item is a whole shader here, not an instruction as in BM_AnalyzeVertexShader.
  state.SetItemsProcessed(state.iterations());
  state.counters["bytes"] = static_cast<double>(container.size());
}

// What every shader costs besides its instructions.
void EmptyShader(benchmark::State& state, Step step) {
  // Has the same modification as VertexShader, so the difference between the two is what the
  // program itself costs.
  AssembledShader shader(ShaderType::kVertex, {ExecEnd()});
  Measure(state, step, shader, VertexShaderModification{.interpolator_mask = 0b11}.bits());
}
BENCHMARK_CAPTURE(EmptyShader, translate, Step::kTranslate);
BENCHMARK_CAPTURE(EmptyShader, decode, Step::kDecode);

void VertexShader(benchmark::State& state, Step step) {
  AssembledShader shader(ShaderType::kVertex, MakeVertexShader());
  Measure(state, step, shader, VertexShaderModification{.interpolator_mask = 0b11}.bits());
}
BENCHMARK_CAPTURE(VertexShader, translate, Step::kTranslate);
BENCHMARK_CAPTURE(VertexShader, decode, Step::kDecode);

// With what it takes to write that many colors and depth into the embedded framebuffer.
void InterlockPixelShader(benchmark::State& state, Step step) {
  const auto color_count = static_cast<uint32_t>(state.range(0));
  std::vector<Instruction> block;
  // Leaves room for the color writes, so the total stays 100 for any color count. The results
  // cycle through R(2) to R(5), which keeps R(0) and R(1) as they came in.
  for (uint32_t i = 0; i < kInstructionCount - color_count; ++i) {
    block.push_back(Alu(Vector(V::kMad, R(2 + i % 4), R(i % 6), C(i), R(1))));
  }
  for (uint32_t i = 0; i < color_count; ++i) {
    // Four colors read R(2) to R(5), the very registers written above; a fifth would read one that
    // the block never sets.
    block.push_back(Alu(Vector(V::kMul, Color(i), R(2 + i), C(200))));
  }
  AssembledShader shader(ShaderType::kPixel,
                         {Alloc(AllocKind::kInterpolators), ExecEnd(std::move(block))});
  Measure(state, step, shader, PixelShaderModification{.interpolator_mask = 0b11}.bits());
}
// The arguments are color counts. As both programs have 100 instructions, the gap between them
// comes from the three additional colors.
BENCHMARK_CAPTURE(InterlockPixelShader, translate, Step::kTranslate)->Arg(1)->Arg(4);
BENCHMARK_CAPTURE(InterlockPixelShader, decode, Step::kDecode)->Arg(1)->Arg(4);

}  // namespace
}  // namespace orvane::graphics
