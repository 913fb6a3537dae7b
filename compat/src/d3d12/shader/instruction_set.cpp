#include "instruction_set.h"

namespace compat::shader {

std::span<const InstructionSet> AvailableInstructionSets() {
  static constexpr InstructionSet kAll[] = {InstructionSet::kSse41, InstructionSet::kAvx2};
  static const bool has_avx2 = __builtin_cpu_supports("avx2") && __builtin_cpu_supports("f16c");
  return std::span(kAll).first(has_avx2 ? 2 : 1);
}

}  // namespace compat::shader
