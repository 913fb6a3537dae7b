/*
 * Counts once which instruction sets this processor offers and hands out that many from the front
 * of a list that runs from oldest to newest. Each step requires the one before, so AVX-512 without
 * AVX2 and F16C counts as SSE4.1.
 */
#include "instruction_set.h"

#include <cstdlib>
#include <string_view>

namespace compat::shader {
namespace {

size_t CountInstructionSets() {
  const char* const variable = std::getenv("VEYRA_D3D12_VECTORS");
  const std::string_view limit = variable ? variable : "";
  const bool has_avx2 = __builtin_cpu_supports("avx2") && __builtin_cpu_supports("f16c");
  if (!has_avx2 || limit == "sse41") return 1;
  const bool has_avx512 = __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512dq") &&
                          __builtin_cpu_supports("avx512bw") && __builtin_cpu_supports("avx512vl");
  return !has_avx512 || limit == "avx2" ? 2 : 3;
}

}  // namespace

std::span<const InstructionSet> AvailableInstructionSets() {
  using enum InstructionSet;
  static constexpr InstructionSet kAll[] = {kSse41, kAvx2, kAvx512};
  // Settled at the first call; changing the environment variable later has no effect.
  static const size_t count = CountInstructionSets();
  return std::span(kAll).first(count);
}

}  // namespace compat::shader
