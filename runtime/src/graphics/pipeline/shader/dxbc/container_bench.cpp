/*
 * Measures how long an empty bindless vertex shader takes to become a whole container, and reports
 * the size of the last container in bytes.
 */
#include "test_translator.h"

#include <benchmark/benchmark.h>

namespace orvane::graphics {
namespace {

// What every translation costs besides its instructions.
void BM_EmptyTranslation(benchmark::State& state) {
  AnalyzedShader shader(ShaderType::kVertex, {.register_static_address_bound = 8});
  TestTranslator translator({.bindless = true});
  size_t size = 0;
  for (auto _ : state) size = translator.Write(shader, 0xFFFF).size();
  state.counters["bytes"] = static_cast<double>(size);
}
BENCHMARK(BM_EmptyTranslation);

}  // namespace
}  // namespace orvane::graphics
