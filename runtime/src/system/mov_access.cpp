// The loads and stores that compilers make of plain 32-bit accesses to guest memory.
#include <orvane/system/mmio_handler.h>

#include <cstring>

namespace orvane::runtime {
namespace {

// How many bytes of address follow the ModRM byte; negative for operands that no access to guest
// memory has.
int AddressLength(uint8_t mod_rm, uint8_t sib) {
  const int mode = mod_rm >> 6;
  const int operand = mod_rm & 7;
  const bool has_sib = mode != 3 && operand == 4;
  if (mode == 0 && operand == 5) return -1;                  // relative to the instruction
  if (mode == 0 && has_sib && (sib & 7) == 5) return 1 + 4;  // an index and a displacement alone
  constexpr int kDisplacement[] = {0, 1, 4, 0};
  return kDisplacement[mode] + has_sib;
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

  const uint8_t mod_rm = *next++;
  const int address_length = AddressLength(mod_rm, *next);
  if (address_length < 0) return false;
  next += address_length;
  out_access->value_register = (mod_rm >> 3 & 7) + high_register;
  if (out_access->is_constant) {
    std::memcpy(&out_access->constant, next, sizeof out_access->constant);
    next += sizeof out_access->constant;
  }
  out_access->length = static_cast<uint32_t>(next - instruction);
  return true;
}

}  // namespace orvane::runtime
