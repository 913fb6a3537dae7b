/*
 * Emits the host code for a guest ALU instruction, and in particular for its scalar half.
 * ProcessAluInstruction has both halves leave their results in temporaries, then stores these and,
 * if the predicate has changed, ends the predicated block. ProcessScalarAluOperation loads the
 * operands and computes into the previous scalar result, which outlives the instruction so that
 * later ones can build on it. Scratch registers are pushed and popped as a stack, so whatever an
 * operation pushes must be popped before the operands' own.
 */
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include "alu_operations.h"

#include <array>
#include <limits>

namespace orvane::graphics {

using dxbc::Dest;
using dxbc::Scalar;
using dxbc::Src;
using dxbc::When;

namespace {

constexpr float kMax = std::numeric_limits<float>::max();
constexpr float kInfinity = std::numeric_limits<float>::infinity();

// Asked for every opcode, also those that compare nothing. The default therefore stands for the
// greater-or-equal opcodes and for all the others, whose result goes unused.
Comparison GetComparison(AluScalarOpcode opcode) {
  switch (opcode) {
    case AluScalarOpcode::kSetEqual:
    case AluScalarOpcode::kPredicateEqual:
    case AluScalarOpcode::kKillEqual:
      return Comparison::kEqual;
    case AluScalarOpcode::kSetNotEqual:
    case AluScalarOpcode::kPredicateNotEqual:
    case AluScalarOpcode::kKillNotEqual:
      return Comparison::kNotEqual;
    case AluScalarOpcode::kSetGreater:
    case AluScalarOpcode::kPredicateGreater:
    case AluScalarOpcode::kKillGreater:
      return Comparison::kGreater;
    default:
      return Comparison::kGreaterEqual;
  }
}

// The product with the previous result, or the lowest number when that cannot be worked with or the
// second operand is not a positive number: one step of raising to a power.
void EmitPowerStep(dxbc::Assembler& a, Scalar result, const Src& source, const Src& exponent,
                   uint32_t temp) {
  const Scalar is_usable(temp, 0), test(temp, 1);
  a.OpNe(is_usable, result, Src::L(-kMax));
  const auto require = [&] { a.OpAnd(is_usable, is_usable, test); };
  // True for magnitudes up to the largest number. An infinity fails, and so does a NaN, for which
  // every ordered comparison is false.
  a.OpGe(test, -result.Abs(), Src::L(-kMax));
  require();
  a.OpGe(test, -exponent.Abs(), Src::L(-kMax));
  require();
  a.OpLt(test, Src::L(0.0f), exponent);
  require();
  a.OpIf(When::kNonZero, is_usable);
  // The condition has been consumed by the branch, so its register is free to hold the zero test.
  EmitProductInPlace(a, result, source, is_usable);
  a.OpElse();
  // This value fails the first test of the next step, so once a chain of steps has failed it stays
  // at the lowest number.
  a.OpMov(result, Src::L(-kMax));
  a.OpEndIf();
}

}  // namespace

void DxbcShaderTranslator::ProcessAluInstruction(const AluRecord& record, uint8_t exported) {
  if (record.IsNop()) return;
  DisassembleInstruction(record);
  UpdateInstructionPredication(record.is_predicated, record.predicate_condition);

  // Neither half sees what the other one stores.
  uint32_t result_swizzle;
  bool vector_predicate_written, scalar_predicate_written;
  ProcessVectorAluOperation(record, exported, result_swizzle, vector_predicate_written);
  ProcessScalarAluOperation(record, exported, scalar_predicate_written);
  StoreResult(record.vector_and_constant_result, Src::R(temps_.system_temp_result, result_swizzle),
              record.GetMemExportStreamConstant() != kNoMemExportStreamConstant);
  StoreResult(record.scalar_result, previous_scalar(), false);

  // The open block tested the old predicate. It has to last until both results are stored, but the
  // next instruction must test the new value.
  if (vector_predicate_written || scalar_predicate_written) {
    conditionals_.cf_exec_predicate_written = true;
    CloseInstructionPredication();
  }
}

void DxbcShaderTranslator::ProcessScalarAluOperation(const AluRecord& record, uint8_t exported,
                                                     bool& predicate_written) {
  const AluScalarOpcode opcode = record.scalar_opcode;
  // Set ahead of the early return, since the caller reads it for every opcode.
  predicate_written = GetAluOpcodeInfo(opcode).effect == AluEffect::kPredicate;
  // The earlier result stays in place, and the caller still stores it to this instruction's
  // destination.
  if (opcode == AluScalarOpcode::kRetainPrevious) return;

  dxbc::Assembler& a = code_assembler_;
  std::array<Src, 2> operands = {Src::L(0.0f), Src::L(0.0f)};
  uint32_t operand_temps = 0;
  for (uint32_t i = 0; i < record.scalar_operand_count; ++i) {
    const OperandRecord& operand = record.scalar_operands[i];
    bool temp_pushed;
    // The mask has one bit for each component: 1 for a single one, 0b11 for two.
    operands[i] = LoadOperand(operand, (1u << operand.component_count) - 1, temp_pushed);
    operand_temps += temp_pushed;
  }
  // Two components of one operand, or one of each.
  const OperandRecord& first = record.scalar_operands[0];
  const bool has_two_operands = record.scalar_operand_count == 2;
  const Src source0 = operands[0].x();
  const Src source1 = has_two_operands ? operands[1].x() : operands[0].y();
  // Only bit 0 matters with two operands, as just the first component of each is used.
  const bool is_identical = has_two_operands
                                ? first.GetIdenticalComponents(record.scalar_operands[1]) & 1
                                : first.components[0] == first.components[1];

  const Scalar ps = previous_scalar(), p0 = predicate();
  const Src zero = Src::L(0.0f), one = Src::L(1.0f);
  const Comparison comparison = GetComparison(opcode);
  const auto choose = [&](Comparison wanted) {
    if (is_identical) {
      a.OpMov(ps, source0);
    } else {
      // The result register holds the mask first. A NaN makes the comparison false and selects
      // source1: the maximum of NaN and 1 is 1, that of 1 and NaN is NaN.
      EmitComparison(a, wanted, ps, source0, source1);
      a.OpMovC(ps, ps, source0, source1);
    }
  };
  const auto kill = [&] {
    KillPixel(When::kNonZero, ps, exported);
    // Turns the mask into the guest's result: all ones become the bits of 1.0, and 0 stays 0.
    a.OpAnd(ps, ps, one);
  };
  // Infinities become the largest numbers: the patterns before them.
  const auto clamp_infinity = [&] {
    const Scalar is_infinite(PushSystemTemp(), 0);
    a.OpEq(is_infinite, ps.Abs(), Src::L(kInfinity));
    // The mask is -1 as an integer: 0x7F800000 becomes 0x7F7FFFFF and 0xFF800000 becomes
    // 0xFF7FFFFF. Other values have 0 added.
    a.OpIAdd(ps, ps, is_infinite);
    PopSystemTemp();
  };
  // Infinities become zeros of their sign.
  const auto zero_infinity = [&] {
    const Scalar kept_bits(PushSystemTemp(), 0);
    a.OpNe(kept_bits, ps.Abs(), Src::L(kInfinity));
    // The mask is now all ones, or only the sign bit for an infinity. A NaN counts as not equal
    // and passes unchanged.
    a.OpOr(kept_bits, kept_bits, Src::L(0x80000000));
    a.OpAnd(ps, ps, kept_bits);
    PopSystemTemp();
  };

  switch (opcode) {
    case AluScalarOpcode::kAdd:
    case AluScalarOpcode::kAddConstant0:
    case AluScalarOpcode::kAddConstant1:
      a.OpAdd(ps, source0, source1);
      break;
    case AluScalarOpcode::kAddPrevious:
      a.OpAdd(ps, source0, ps);
      break;
    case AluScalarOpcode::kSub:
    case AluScalarOpcode::kSubConstant0:
    case AluScalarOpcode::kSubConstant1:
      a.OpAdd(ps, source0, -source1);
      break;
    case AluScalarOpcode::kSubPrevious:
      a.OpAdd(ps, source0, -ps);
      break;
    case AluScalarOpcode::kMul:
    case AluScalarOpcode::kMulConstant0:
    case AluScalarOpcode::kMulConstant1:
      // A square needs no zero test: when one factor is 0 the other is too, and the product is
      // already +0.
      if (is_identical) {
        a.OpMul(ps, source0, source1);
      } else {
        EmitProduct(a, ps, source0, source1, Scalar(PushSystemTemp(), 0));
        PopSystemTemp();
      }
      break;
    case AluScalarOpcode::kMulPrevious:
      EmitProductInPlace(a, ps, source0, Scalar(PushSystemTemp(), 0));
      PopSystemTemp();
      break;
    case AluScalarOpcode::kMulPrevious2:
      EmitPowerStep(a, ps, source0, source1, PushSystemTemp());
      PopSystemTemp();
      break;
    case AluScalarOpcode::kMax:
      choose(Comparison::kGreaterEqual);
      break;
    case AluScalarOpcode::kMin:
      choose(Comparison::kLess);
      break;
    // The operand may be a constant that the address register picks, so it changes last.
    case AluScalarOpcode::kMaxAddress:
      choose(Comparison::kGreaterEqual);
      // Nearest adds a half and rounds down: 2.5 gives 3 and -2.5 gives -2, where the floor
      // variant gives 2 and -3. Both are limited to -256 to 255.
      EmitAddressRegister(a, address_register(), source0, AddressRounding::kNearest);
      break;
    case AluScalarOpcode::kMaxAddressFloor:
      choose(Comparison::kGreaterEqual);
      EmitAddressRegister(a, address_register(), source0, AddressRounding::kFloor);
      break;

    case AluScalarOpcode::kSetEqual:
    case AluScalarOpcode::kSetGreater:
    case AluScalarOpcode::kSetGreaterEqual:
    case AluScalarOpcode::kSetNotEqual:
      EmitComparison(a, comparison, ps, source0, zero);
      a.OpAnd(ps, ps, one);
      break;
    case AluScalarOpcode::kFraction:
      a.OpFrc(ps, source0);
      break;
    case AluScalarOpcode::kTruncate:
      a.OpRoundZ(ps, source0);
      break;
    case AluScalarOpcode::kFloor:
      a.OpRoundNi(ps, source0);
      break;

    case AluScalarOpcode::kExp:
      a.OpExp(ps, source0);
      break;
    case AluScalarOpcode::kLogClamped: {
      a.OpLog(ps, source0);
      const Scalar is_infinite(PushSystemTemp(), 0);
      // The logarithm of 0 is the case caught here. Positive infinity and NaN are left as they
      // are.
      a.OpEq(is_infinite, ps, Src::L(-kInfinity));
      a.OpMovC(ps, is_infinite, Src::L(-kMax), ps);
      PopSystemTemp();
      break;
    }
    case AluScalarOpcode::kLog:
      a.OpLog(ps, source0);
      break;
    case AluScalarOpcode::kReciprocalClamped:
      a.OpRcp(ps, source0);
      // The reciprocal of 0 becomes the largest number and that of -0 the lowest.
      clamp_infinity();
      break;
    case AluScalarOpcode::kReciprocalZeroed:
      a.OpRcp(ps, source0);
      zero_infinity();
      break;
    case AluScalarOpcode::kReciprocal:
      a.OpRcp(ps, source0);
      break;
    case AluScalarOpcode::kReciprocalRootClamped:
      a.OpRsq(ps, source0);
      clamp_infinity();
      break;
    case AluScalarOpcode::kReciprocalRootZeroed:
      a.OpRsq(ps, source0);
      zero_infinity();
      break;
    case AluScalarOpcode::kReciprocalRoot:
      a.OpRsq(ps, source0);
      break;
    case AluScalarOpcode::kSquareRoot:
      a.OpSqrt(ps, source0);
      break;
    case AluScalarOpcode::kSin:
      a.OpSinCos(ps, Dest::Null(), source0);
      break;
    case AluScalarOpcode::kCos:
      a.OpSinCos(Dest::Null(), ps, source0);
      break;

    // The predicate, and a counter of the levels at which it is false: 0 where it holds.
    case AluScalarOpcode::kPredicateEqual:
    case AluScalarOpcode::kPredicateNotEqual:
    case AluScalarOpcode::kPredicateGreater:
    case AluScalarOpcode::kPredicateGreaterEqual:
      EmitComparison(a, comparison, p0, source0, zero);
      a.OpMovC(ps, p0, zero, one);
      break;
    case AluScalarOpcode::kPredicateInvert:
      // 0 gives a counter of 1 and a false predicate, 1 gives 0 and true. Anything else, such as
      // 3, is kept with a false predicate.
      a.OpEq(ps, source0, zero);
      a.OpMovC(ps, ps, one, source0);
      a.OpEq(p0, source0, one);
      a.OpMovC(ps, p0, zero, ps);
      break;
    case AluScalarOpcode::kPredicatePop:
      // Leaves one level: 3 becomes 2 and the predicate stays false, 1 becomes 0 and it holds. An
      // operand of 0 would give -1, which is raised to 0.
      a.OpAdd(ps, source0, Src::L(-1.0f));
      a.OpGe(p0, zero, ps);
      a.OpMovC(ps, p0, zero, ps);
      break;
    case AluScalarOpcode::kPredicateClear:
      // So large a counter that subtracting 1 from it rounds back to the same number, so pops
      // alone never make the predicate true.
      a.OpMov(ps, Src::L(kMax));
      a.OpMov(p0, Src::L(0));
      break;
    case AluScalarOpcode::kPredicateRestore:
      // Takes up a saved counter: 0 makes the predicate true, while 2 stays 2 and makes it false.
      a.OpEq(p0, source0, zero);
      a.OpMovC(ps, p0, zero, source0);
      break;

    case AluScalarOpcode::kKillEqual:
    case AluScalarOpcode::kKillGreater:
    case AluScalarOpcode::kKillGreaterEqual:
    case AluScalarOpcode::kKillNotEqual:
      EmitComparison(a, comparison, ps, source0, zero);
      kill();
      break;
    case AluScalarOpcode::kKillOne:
      a.OpEq(ps, source0, one);
      kill();
      break;

    default:
      // The result is still written, so that no value from an earlier instruction is taken for
      // this one's.
      EmitTranslationError("Unknown ALU scalar operation");
      a.OpMov(ps, zero);
      break;
  }
  // Last, because the operands may lie in these registers and the cases above push theirs on top.
  PopSystemTemp(operand_temps);
}

}  // namespace orvane::graphics
