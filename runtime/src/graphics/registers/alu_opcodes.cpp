/*
 * Holds what the microcode decoder needs to know about each ALU opcode: its name, the operands it
 * reads and the effect it has besides its result. Both tables are indexed directly by the opcode's
 * number, so an entry's position is its encoding and unused numbers need a placeholder. The
 * lookups return references into these constant tables.
 */
#include <orvane/graphics/registers/alu_opcodes.h>

namespace orvane::graphics {

namespace {

// Bit 0 stands for x and bit 3 for w.
constexpr uint8_t kXYZW = 0b1111;
constexpr AluEffect kAddress = AluEffect::kAddressRegister;
constexpr AluEffect kPredicate = AluEffect::kPredicate;
constexpr AluEffect kKill = AluEffect::kKill;

// The inner braces hold one mask of components read for each operand. A mask left at zero means
// that the operand is absent, and the decoder counts operands by these masks. dst, for instance,
// reads y and z of its first operand, y and w of its second.
constexpr AluVectorOpcodeInfo kVectorOpcodes[32] = {
    {"add", {kXYZW, kXYZW}},
    {"mul", {kXYZW, kXYZW}},
    {"max", {kXYZW, kXYZW}},
    {"min", {kXYZW, kXYZW}},
    {"seq", {kXYZW, kXYZW}},
    {"sgt", {kXYZW, kXYZW}},
    {"sge", {kXYZW, kXYZW}},
    {"sne", {kXYZW, kXYZW}},
    {"frc", {kXYZW}},
    {"trunc", {kXYZW}},
    {"floor", {kXYZW}},
    {"mad", {kXYZW, kXYZW, kXYZW}},
    {"cndeq", {kXYZW, kXYZW, kXYZW}},
    {"cndge", {kXYZW, kXYZW, kXYZW}},
    {"cndgt", {kXYZW, kXYZW, kXYZW}},
    {"dp4", {kXYZW, kXYZW}},
    {"dp3", {0b0111, 0b0111}},
    {"dp2add", {0b0011, 0b0011, 0b0001}},
    {"cube", {kXYZW, kXYZW}},
    {"max4", {kXYZW}},
    {"setp_eq_push", {0b1001, 0b1001}, kPredicate},
    {"setp_ne_push", {0b1001, 0b1001}, kPredicate},
    {"setp_gt_push", {0b1001, 0b1001}, kPredicate},
    {"setp_ge_push", {0b1001, 0b1001}, kPredicate},
    {"kill_eq", {kXYZW, kXYZW}, kKill},
    {"kill_gt", {kXYZW, kXYZW}, kKill},
    {"kill_ge", {kXYZW, kXYZW}, kKill},
    {"kill_ne", {kXYZW, kXYZW}, kKill},
    {"dst", {0b0110, 0b1010}},
    {"maxa", {kXYZW, kXYZW}, kAddress},
    {"opcode_30", {}},
    {"opcode_31", {}},
};

constexpr AluScalarOperands kOne = AluScalarOperands::kOne;
constexpr AluScalarOperands kTwo = AluScalarOperands::kConstantAndRegister;

// The number counts the components taken from each operand: adds reads two from its single
// operand. Numbers 42 to 47 come in pairs with equal entries because the lowest opcode bit there
// belongs to the register's number. Reserved numbers have a name only and keep the default
// operands.
constexpr AluScalarOpcodeInfo kScalarOpcodes[64] = {
    {"adds", kOne, 2},
    {"adds_prev", kOne, 1},
    {"muls", kOne, 2},
    {"muls_prev", kOne, 1},
    {"muls_prev2", kOne, 2},
    {"maxs", kOne, 2},
    {"mins", kOne, 2},
    {"seqs", kOne, 1},
    {"sgts", kOne, 1},
    {"sges", kOne, 1},
    {"snes", kOne, 1},
    {"frcs", kOne, 1},
    {"truncs", kOne, 1},
    {"floors", kOne, 1},
    {"exp", kOne, 1},
    {"logc", kOne, 1},
    {"log", kOne, 1},
    {"rcpc", kOne, 1},
    {"rcpf", kOne, 1},
    {"rcp", kOne, 1},
    {"rsqc", kOne, 1},
    {"rsqf", kOne, 1},
    {"rsq", kOne, 1},
    {"maxas", kOne, 2, kAddress},
    {"maxasf", kOne, 2, kAddress},
    {"subs", kOne, 2},
    {"subs_prev", kOne, 1},
    {"setp_eq", kOne, 1, kPredicate},
    {"setp_ne", kOne, 1, kPredicate},
    {"setp_gt", kOne, 1, kPredicate},
    {"setp_ge", kOne, 1, kPredicate},
    {"setp_inv", kOne, 1, kPredicate},
    {"setp_pop", kOne, 1, kPredicate},
    {"setp_clr", AluScalarOperands::kNone, 0, kPredicate},
    {"setp_rstr", kOne, 1, kPredicate},
    {"kills_eq", kOne, 1, kKill},
    {"kills_gt", kOne, 1, kKill},
    {"kills_ge", kOne, 1, kKill},
    {"kills_ne", kOne, 1, kKill},
    {"kills_one", kOne, 1, kKill},
    {"sqrt", kOne, 1},
    {"opcode_41"},
    {"mulsc", kTwo, 1},
    {"mulsc", kTwo, 1},
    {"addsc", kTwo, 1},
    {"addsc", kTwo, 1},
    {"subsc", kTwo, 1},
    {"subsc", kTwo, 1},
    {"sin", kOne, 1},
    {"cos", kOne, 1},
    {"retain_prev"},
    {"opcode_51"},
    {"opcode_52"},
    {"opcode_53"},
    {"opcode_54"},
    {"opcode_55"},
    {"opcode_56"},
    {"opcode_57"},
    {"opcode_58"},
    {"opcode_59"},
    {"opcode_60"},
    {"opcode_61"},
    {"opcode_62"},
    {"opcode_63"},
};

}  // namespace

const AluVectorOpcodeInfo& GetAluOpcodeInfo(AluVectorOpcode opcode) {
  // The remainder keeps any value inside the table: 33 would give entry 1.
  return kVectorOpcodes[static_cast<uint32_t>(opcode) % 32];
}

const AluScalarOpcodeInfo& GetAluOpcodeInfo(AluScalarOpcode opcode) {
  return kScalarOpcodes[static_cast<uint32_t>(opcode) % 64];
}

}  // namespace orvane::graphics
