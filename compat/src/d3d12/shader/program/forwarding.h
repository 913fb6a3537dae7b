// Saves results the trip through a register that only the next instruction reads.
#pragma once

#include "d3d12/shader/shader_code.h"

namespace compat::shader {

// The same temporary register, whatever the components.
bool IsSameTemp(const Operand& a, const Operand& b);

// Results that the next instruction only moves are written there at once. Needs Lifetimes.
void ForwardResults(ShaderCode& code);

// Has an instruction that works by component write what the reader would read of its result.
void Redirect(Instruction& instruction, const Operand& destination, const Operand& reader);

}  // namespace compat::shader
