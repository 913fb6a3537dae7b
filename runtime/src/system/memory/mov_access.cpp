// The loads and stores that compilers make of plain 32-bit accesses to guest memory.
#include <orvane/system/mmio_handler.h>

#include <cstring>

namespace orvane::runtime {
namespace {

// How many bytes the operand in memory takes, from the ModRM byte on. 0 for operands that no access
// to guest memory has.
int OperandLength(const uint8_t* mod_rm) {
  const int mode = *mod_rm >> 6;
  const int operand = *mod_rm & 7;
  constexpr int kDisplacement[] = {0, 1, 4, 0};
  if (mode == 3 || operand != 4) {
    const bool is_relative = mode == 0 && operand == 5;  // to the instruction
    return is_relative ? 0 : 1 + kDisplacement[mode];
  }
  const bool has_no_base = mode == 0 && (mod_rm[1] & 7) == 5;  // a displacement stands in for it
  return 2 + (has_no_base ? 4 : kDisplacement[mode]);
}

}  // namespace

bool DecodeMovAccess(const uint8_t* instruction, MovAccess* out_access) {
  *out_access = {};
  const uint8_t* next = instruction;
  const bool is_extended = (*next & 0xF0) == 0x40;
  const uint32_t high_register = is_extended && *next & 4 ? 8 : 0;
  if (is_extended) ++next;

  switch (*next++) {
    case 0x8B:
      out_access->is_load = true;
      break;
    case 0x89:
      break;
    case 0xC7:
      out_access->is_constant = true;
      break;
    case 0x0F:
      if (next[0] != 0x38 || (next[1] != 0xF0 && next[1] != 0xF1)) return false;
      out_access->byte_swap = true;
      out_access->is_load = next[1] == 0xF0;
      next += 2;
      break;
    default:
      return false;
  }

  const int operand_length = OperandLength(next);
  if (operand_length == 0) return false;
  out_access->value_register = (*next >> 3 & 7) + high_register;
  next += operand_length;
  if (out_access->is_constant) {
    std::memcpy(&out_access->constant, next, sizeof out_access->constant);
    next += sizeof out_access->constant;
  }
  out_access->length = static_cast<uint32_t>(next - instruction);
  return true;
}

}  // namespace orvane::runtime
