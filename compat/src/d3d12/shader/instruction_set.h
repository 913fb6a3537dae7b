// What the processor can calculate with. The code for vectors exists once for each of these; see
// vector.h.
#pragma once

#include <span>

namespace compat::shader {

enum class InstructionSet { kSse41, kAvx2 };

// Those of this processor, the best one last.
std::span<const InstructionSet> AvailableInstructionSets();
inline InstructionSet BestInstructionSet() {
  return AvailableInstructionSets().back();
}

}  // namespace compat::shader
