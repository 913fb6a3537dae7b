/*
 * Measures how long it takes to translate a pixel shader of 100 arithmetic instructions, with one
 * or four of them writing colors. The shader is assembled once outside the timed loop; each
 * iteration creates, translates and destroys one translation of it.
 */
#include "../testing/microcode_assembler.h"

#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include <benchmark/benchmark.h>

namespace orvane::graphics {
namespace {

using namespace ucode;  // NOLINT: the programs read better.
using V = AluVectorOpcode;

// A hundred instructions, and what it takes to write so many colors and depth.
void BM_TranslateInterlockPixelShader(benchmark::State& state) {
  const auto color_count = static_cast<uint32_t>(state.range(0));
  std::vector<Instruction> block;
  // Registers 0 and 1 are never written here and match the two interpolators in the mask below.
  // Every other register is written before an instruction reads it.
  for (uint32_t i = 0; i < 100 - color_count; ++i) {
    block.push_back(Alu(Vector(V::kMad, R(2 + i % 4), R(i % 6), C(i), R(1))));
  }
  for (uint32_t i = 0; i < color_count; ++i) {
    block.push_back(Alu(Vector(V::kMul, Color(i), R(2 + i), C(200))));
  }
  AssembledShader shader(ShaderType::kPixel,
                         {Alloc(AllocKind::kInterpolators), ExecEnd(std::move(block))});
  DxbcShaderTranslator translator(0, true, true, false, true, 1, 1);
  const uint64_t modification = PixelShaderModification{.interpolator_mask = 0b11}.bits();
  size_t size = 0;
  for (auto _ : state) {
    Shader::Translation& translation = *shader.GetOrCreateTranslation(modification);
    if (!translator.TranslateAnalyzedShader(translation)) state.SkipWithError("Not valid");
    size = translation.translated_binary().size();
    // Without this, the next iteration would get the same translation back instead of a new one.
    // The size has to be read before.
    shader.DestroyTranslation(modification);
  }
  state.SetItemsProcessed(state.iterations());
  state.counters["bytes"] = static_cast<double>(size);
}
BENCHMARK(BM_TranslateInterlockPixelShader)->Arg(1)->Arg(4);

}  // namespace
}  // namespace orvane::graphics
