/*
 * Merges a copy into the instruction that made its value. ForwardResults goes through the live
 * instructions in order and remembers the last one it kept; where IsOnlyMoved accepts the next
 * one, Redirect gives the producer the copy's destination and the copy dies. Last uses and dead
 * marks have to be current, since both decide what is merged.
 */
#include "forwarding.h"

#include <bit>

namespace compat::shader {
namespace {

using dxbc::Opcode;
using dxbc::OperandType;

bool IsPlainRegister(const Operand& operand) {
  return (operand.type == OperandType::kTemp || operand.type == OperandType::kOutput) &&
         operand.index_count == 1 && !operand.indices[0].is_relative;
}

// Whether all that becomes of the result is this copy.
bool IsOnlyMoved(const Instruction& producer, const Instruction& move) {
  const Operand& result = producer.operands[0];
  const Operand& target = move.operands[0];
  const Operand& source = move.operands[1];
  if (move.opcode != Opcode::kMov || move.saturate || !IsPlainRegister(target) ||
      !source.is_last_use || source.IsModified() || !IsSameTemp(source, result) ||
      GetOpcodeInfo(producer.opcode).destination_count != 1 || HasEffects(producer.opcode) ||
      // One value for several components is cheaper moved than made again.
      std::popcount(target.mask) != std::popcount(result.mask)) {
    return false;
  }
  const bool may_turn = IsByComponent(producer.opcode);
  for (int i = 0; i < 4; ++i) {
    if (!(target.mask >> i & 1)) continue;
    const int from = source.swizzle[i];
    // An instruction that does not work by component has its results in fixed places: its x can go
    // to the target's x, but not to its y.
    if (!(result.mask >> from & 1) || (from != i && !may_turn)) return false;
  }
  return true;
}

}  // namespace

bool IsSameTemp(const Operand& a, const Operand& b) {
  return a.type == OperandType::kTemp && b.type == OperandType::kTemp &&
         a.indices[0] == b.indices[0];
}

void ForwardResults(ShaderCode& code) {
  Instruction* previous = nullptr;
  for (Instruction& instruction : code.instructions) {
    if (instruction.is_dead) continue;
    if (previous && IsOnlyMoved(*previous, instruction)) {
      Redirect(*previous, instruction.operands[0], instruction.operands[1]);
      instruction.is_dead = true;
      instruction.operands[0].mask = 0;
    } else {
      previous = &instruction;
    }
  }
}

void Redirect(Instruction& instruction, const Operand& destination, const Operand& reader) {
  instruction.operands[0] = destination;
  if (!IsByComponent(instruction.opcode)) return;
  for (int i = 1; i < instruction.operand_count; ++i) {
    Operand& source = instruction.operands[i];
    // The old swizzle has to stay whole while the new one is written. For a reader r0.yx, a source
    // r1.xy becomes r1.yx, and the second step still needs the old x.
    const auto swizzle = source.swizzle;
    for (int component = 0; component < 4; ++component) {
      source.swizzle[component] = swizzle[reader.swizzle[component]];
    }
  }
}

}  // namespace compat::shader
