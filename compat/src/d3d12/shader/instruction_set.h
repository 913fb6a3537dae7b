// What the processor can calculate with. The code for vectors exists once for each of these; see
// vector/vector.h.
#pragma once

#include <span>

namespace compat::shader {

enum class InstructionSet { kSse41, kAvx2, kAvx512 };

// Those of this processor, the best one last. VEYRA_D3D12_VECTORS, as sse41 or avx2, leaves out the
// newer ones.
std::span<const InstructionSet> AvailableInstructionSets();
inline InstructionSet BestInstructionSet() {
  return AvailableInstructionSets().back();
}

// Of the forms that something has, the one for that instruction set.
template <typename T>
T FormFor(InstructionSet set, T sse41, T avx2, T avx512) {
  return set == InstructionSet::kAvx512 ? avx512 : set == InstructionSet::kAvx2 ? avx2 : sse41;
}

}  // namespace compat::shader
