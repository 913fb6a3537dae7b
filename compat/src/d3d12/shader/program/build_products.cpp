// Products, with the steps that often follow them.
//
// The console's product is 0 whenever one factor is, even against infinity and NaN. Translated game
// shaders say so in four instructions:
//
//   mul d, a, b
//   min z, |a|, |b|
//   eq z, z, 0
//   movc d, z, 0, d
//
// And most products are added to something at once. Both roundings stay: nothing is fused.
#include "forwarding.h"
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

// Whether the operand reads components that the destination writes.
bool Reads(const Operand& operand, uint8_t read, const Operand& destination) {
  if (!IsSameTemp(operand, destination)) return false;
  for (int i = 0; i < 4; ++i) {
    if (read >> i & 1 && destination.mask >> operand.swizzle[i] & 1) return true;
  }
  return false;
}

// The components of the result that the mask reads through the operand are all there, and nobody
// wants them afterwards.
bool Consumes(const Operand& operand, uint8_t read, const Operand& result) {
  if (!IsSameTemp(operand, result) || !operand.is_last_use || operand.IsModified()) return false;
  for (int i = 0; i < 4; ++i) {
    if (read >> i & 1 && !(result.mask >> operand.swizzle[i] & 1)) return false;
  }
  return std::popcount(read) == std::popcount(result.mask);
}

}  // namespace

const Instruction* ProgramBuilder::Following(uint32_t& index) const {
  do {
    if (++index >= source_.instructions.size()) return nullptr;
  } while (source_.instructions[index].is_dead);
  return &source_.instructions[index];
}

// True when the rule for zeros follows; the product then becomes that of the whole.
bool ProgramBuilder::TakeGuard(Instruction& multiply) {
  uint32_t index = instruction_index_;
  const Instruction* const smaller = Following(index);
  const Instruction* const test = Following(index);
  const Instruction* const choice = Following(index);
  if (!choice || smaller->opcode != Opcode::kMin || test->opcode != Opcode::kEq ||
      choice->opcode != Opcode::kMovC || multiply.saturate || smaller->saturate || test->saturate ||
      choice->saturate) {
    return false;
  }
  const Operand& product = multiply.operands[0];
  const Operand& zeros = smaller->operands[0];
  const uint8_t mask = choice->operands[0].mask;
  if (!Consumes(choice->operands[3], mask, product) ||
      !Consumes(choice->operands[1], mask, zeros) || !IsSameTemp(test->operands[0], zeros) ||
      !IsSameTemp(test->operands[1], zeros) || test->operands[0].mask != zeros.mask ||
      test->operands[1].IsModified() || (IsSameTemp(product, zeros) && product.mask & zeros.mask)) {
    return false;
  }
  for (int i = 0; i < 4; ++i) {
    if (!(mask >> i & 1)) continue;
    const int value = choice->operands[3].swizzle[i];
    const int zero = choice->operands[1].swizzle[i];
    if (test->operands[1].swizzle[zero] != zero || !IsZero(test->operands[2], zero) ||
        !IsZero(choice->operands[2], i)) {
      return false;
    }
    for (int factor = 1; factor <= 2; ++factor) {
      const Operand& operand = multiply.operands[factor];
      const Operand& size = smaller->operands[factor];
      if (!size.absolute || size.negate || !SameValue(operand, value, size, zero)) return false;
    }
  }
  // The minimum would already see the product.
  if (Reads(multiply.operands[1], product.mask, product) ||
      Reads(multiply.operands[2], product.mask, product)) {
    return false;
  }
  Redirect(multiply, choice->operands[0], choice->operands[3]);
  instruction_index_ = index;
  return true;
}

// True when an addition of the product follows, which then becomes the third operand.
bool ProgramBuilder::TakeSum(Instruction& multiply) {
  uint32_t index = instruction_index_;
  const Instruction* const sum = Following(index);
  if (!sum || sum->opcode != Opcode::kAdd || multiply.saturate) return false;
  const Operand product = multiply.operands[0];
  const uint8_t mask = sum->operands[0].mask;
  for (int i = 1; i <= 2; ++i) {
    const Operand& other = sum->operands[3 - i];
    if (!Consumes(sum->operands[i], mask, product) || Reads(other, mask, product)) continue;
    Redirect(multiply, sum->operands[0], sum->operands[i]);
    multiply.operands[multiply.operand_count++] = other;
    multiply.saturate = sum->saturate;
    instruction_index_ = index;
    return true;
  }
  return false;
}

void ProgramBuilder::BuildProduct(const Instruction& multiply) {
  using enum Operation;
  Instruction product = multiply;
  const bool is_guarded = TakeGuard(product);
  if (TakeSum(product)) {
    BuildSimple(product, is_guarded ? kGuardedMultiplyAdd : kMultiplyAdd,
                is_guarded ? kGuardedMultiplyAddModified : kMultiplyAddModified, Kind::kFloat);
  } else {
    BuildSimple(product, is_guarded ? kGuardedMultiply : kMultiply,
                is_guarded ? kGuardedMultiplyModified : kMultiplyModified, Kind::kFloat);
  }
}

}  // namespace compat::shader
