/*
 * Measures the interpreter on a vertex shader of 100 instructions in a single clause, counting
 * instructions as the items processed.
 */
#include <benchmark/benchmark.h>
#include <orvane/graphics/shader_interpreter.h>

#include "graphics/pipeline/shader/testing/microcode_assembler.h"

namespace orvane::graphics {
namespace {

using namespace ucode;  // NOLINT: the programs read better.
using V = AluVectorOpcode;
using S = AluScalarOpcode;

constexpr int kInstructionCount = 100;

// A vertex shader as games have them: a few fetches, then arithmetic, half of it in pairs.
std::vector<uint32_t> MakeProgram() {
  std::vector<Instruction> block;
  for (uint32_t i = 0; i < 5; ++i) block.push_back(VertexFetch(R(i), R(0), i, {.offset = 4}));
  // Adds two at a time from 5 on, so it stops at 101. The resize below cuts that to 99, which
  // leaves room for the export as number 100.
  while (block.size() < kInstructionCount) {
    block.push_back(Alu(Vector(V::kMad, R(5, "xyz"), R(1), C(7, "x"), R(5))));
    block.push_back(Alu(Vector(V::kDot4, R(6, "x"), R(1), C(3)),
                        Scalar(S::kReciprocal, R(7, "___w"), -R(2, "w"))));
  }
  block.resize(kInstructionCount - 1);
  block.push_back(Alu(Vector(V::kMax, Position(), R(5), R(5))));
  return Program({ExecEnd(block)});
}

void BM_Interpreter(benchmark::State& state) {
  const std::vector<uint32_t> words = MakeProgram();
  const std::vector<uint8_t> memory(4096);
  const RegisterFile registers;
  ShaderInterpreter interpreter(registers, memory, nullptr);
  interpreter.SetShader(ShaderType::kVertex, words);
  // Only the first run parses the arithmetic instructions; later ones find the records that
  // GetAluRecord has kept.
  for (auto _ : state) interpreter.Execute();
  state.SetItemsProcessed(state.iterations() * kInstructionCount);
}
BENCHMARK(BM_Interpreter);

}  // namespace
}  // namespace orvane::graphics
