// Recognises how translated game shaders multiply: the console's product is 0 whenever one factor
// is, even against infinity and NaN, which takes four instructions here.
//
//   mul d, a, b
//   min z, |a|, |b|
//   eq z, z, 0
//   movc d, z, 0, d
#include "program_builder.h"

#include <bit>

namespace compat::shader {

using dxbc::Opcode;
using dxbc::OperandType;

namespace {

// Where one component of an operand comes from, without its modifiers.
bool SameValue(const Operand& a, int a_component, const Operand& b, int b_component) {
  if (a.type != b.type) return false;
  const int a_from = a.swizzle[a_component];
  const int b_from = b.swizzle[b_component];
  if (a.type == OperandType::kImmediate32) return a.immediate[a_from] == b.immediate[b_from];
  return a_from == b_from && a.index_count == b.index_count && a.indices == b.indices;
}

bool IsZero(const Operand& operand, int component) {
  return operand.type == OperandType::kImmediate32 &&
         operand.immediate[operand.swizzle[component]] == 0;
}

bool IsRegister(const Operand& operand, const Operand& temp) {
  return operand.type == OperandType::kTemp && temp.type == OperandType::kTemp &&
         operand.indices[0] == temp.indices[0];
}

}  // namespace

bool ProgramBuilder::BuildGuardedProduct(const Instruction& multiply) {
  const size_t index = instruction_index_;
  if (multiply.opcode != Opcode::kMul || index + 3 >= source_.instructions.size()) return false;
  const Instruction& smaller = source_.instructions[index + 1];
  const Instruction& test = source_.instructions[index + 2];
  const Instruction& choice = source_.instructions[index + 3];
  if (smaller.opcode != Opcode::kMin || test.opcode != Opcode::kEq ||
      choice.opcode != Opcode::kMovC || multiply.saturate || smaller.saturate || test.saturate ||
      choice.saturate) {
    return false;
  }
  const Operand& product = multiply.operands[0];
  const Operand& zeros = smaller.operands[0];
  if (product.type != OperandType::kTemp || zeros.type != OperandType::kTemp ||
      !IsRegister(choice.operands[0], product) || !IsRegister(test.operands[0], zeros) ||
      !IsRegister(test.operands[1], zeros) || !IsRegister(choice.operands[1], zeros) ||
      !IsRegister(choice.operands[3], product) || !choice.operands[1].is_last_use ||
      test.operands[1].IsModified() || choice.operands[1].IsModified() ||
      choice.operands[3].IsModified()) {
    return false;
  }
  // Either the same components of two registers, or one component each.
  const bool is_single = std::popcount(product.mask) == 1 && std::popcount(zeros.mask) == 1;
  if (choice.operands[0].mask != product.mask || test.operands[0].mask != zeros.mask ||
      (!is_single && product.mask != zeros.mask) ||
      (IsRegister(product, zeros) && product.mask & zeros.mask)) {
    return false;
  }
  for (int i = 0; i < 4; ++i) {
    if (!(product.mask >> i & 1)) continue;
    const int zero = is_single ? std::countr_zero(zeros.mask) : i;
    if (test.operands[1].swizzle[zero] != zero || !IsZero(test.operands[2], zero) ||
        choice.operands[1].swizzle[i] != zero || !IsZero(choice.operands[2], i) ||
        choice.operands[3].swizzle[i] != i) {
      return false;
    }
    for (int factor = 1; factor <= 2; ++factor) {
      const Operand& operand = multiply.operands[factor];
      const Operand& size = smaller.operands[factor];
      if (!size.absolute || size.negate || !SameValue(operand, i, size, zero)) return false;
      // The minimum would already see the product.
      if (IsRegister(operand, product) && product.mask >> operand.swizzle[i] & 1) return false;
    }
  }

  Instruction instruction = multiply;
  instruction.operands[0] = choice.operands[0];
  BuildSimple(instruction, Operation::kGuardedMultiply, Operation::kGuardedMultiplyModified,
              Kind::kFloat);
  instruction_index_ += 3;
  return true;
}

}  // namespace compat::shader
