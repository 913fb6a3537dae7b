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
  a.OpGe(test, -result.Abs(), Src::L(-kMax));
  require();
  a.OpGe(test, -exponent.Abs(), Src::L(-kMax));
  require();
  a.OpLt(test, Src::L(0.0f), exponent);
  require();
  a.OpIf(When::kNonZero, is_usable);
  EmitProductInPlace(a, result, source, is_usable);
  a.OpElse();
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
  StoreResult(record.vector_and_constant_result, Src::R(system_temp_result_, result_swizzle),
              record.GetMemExportStreamConstant() != kNoMemExportStreamConstant);
  StoreResult(record.scalar_result, previous_scalar(), false);

  if (vector_predicate_written || scalar_predicate_written) {
    cf_exec_predicate_written_ = true;
    CloseInstructionPredication();
  }
}

void DxbcShaderTranslator::ProcessScalarAluOperation(const AluRecord& record, uint8_t exported,
                                                     bool& predicate_written) {
  const AluScalarOpcode opcode = record.scalar_opcode;
  predicate_written = GetAluOpcodeInfo(opcode).effect == AluEffect::kPredicate;
  if (opcode == AluScalarOpcode::kRetainPrevious) return;

  dxbc::Assembler& assembler = code_assembler_;
  std::array<Src, 2> operands = {Src::L(0.0f), Src::L(0.0f)};
  uint32_t operand_temps = 0;
  for (uint32_t i = 0; i < record.scalar_operand_count; ++i) {
    const OperandRecord& operand = record.scalar_operands[i];
    bool temp_pushed;
    operands[i] = LoadOperand(operand, (1u << operand.component_count) - 1, temp_pushed);
    operand_temps += temp_pushed;
  }
  // Two components of one operand, or one of each.
  const OperandRecord& first = record.scalar_operands[0];
  const bool has_two_operands = record.scalar_operand_count == 2;
  const Src a = operands[0].x();
  const Src b = has_two_operands ? operands[1].x() : operands[0].y();
  const bool is_identical = has_two_operands
                                ? first.GetIdenticalComponents(record.scalar_operands[1]) & 1
                                : first.components[0] == first.components[1];

  const Scalar ps = previous_scalar(), p0 = predicate();
  const Src zero = Src::L(0.0f), one = Src::L(1.0f);
  const Comparison comparison = GetComparison(opcode);
  const auto choose = [&](Comparison wanted) {
    if (is_identical) {
      assembler.OpMov(ps, a);
    } else {
      EmitComparison(assembler, wanted, ps, a, b);
      assembler.OpMovC(ps, ps, a, b);
    }
  };
  const auto kill = [&] {
    KillPixel(When::kNonZero, ps, exported);
    assembler.OpAnd(ps, ps, one);
  };
  // Infinities become the largest numbers: the patterns before them.
  const auto clamp_infinity = [&] {
    const Scalar is_infinite(PushSystemTemp(), 0);
    assembler.OpEq(is_infinite, ps.Abs(), Src::L(kInfinity));
    assembler.OpIAdd(ps, ps, is_infinite);
    PopSystemTemp();
  };
  // Infinities become zeros of their sign.
  const auto zero_infinity = [&] {
    const Scalar kept_bits(PushSystemTemp(), 0);
    assembler.OpNe(kept_bits, ps.Abs(), Src::L(kInfinity));
    assembler.OpOr(kept_bits, kept_bits, Src::L(0x80000000));
    assembler.OpAnd(ps, ps, kept_bits);
    PopSystemTemp();
  };

  switch (opcode) {
    case AluScalarOpcode::kAdd:
    case AluScalarOpcode::kAddConstant0:
    case AluScalarOpcode::kAddConstant1:
      assembler.OpAdd(ps, a, b);
      break;
    case AluScalarOpcode::kAddPrevious:
      assembler.OpAdd(ps, a, ps);
      break;
    case AluScalarOpcode::kSub:
    case AluScalarOpcode::kSubConstant0:
    case AluScalarOpcode::kSubConstant1:
      assembler.OpAdd(ps, a, -b);
      break;
    case AluScalarOpcode::kSubPrevious:
      assembler.OpAdd(ps, a, -ps);
      break;
    case AluScalarOpcode::kMul:
    case AluScalarOpcode::kMulConstant0:
    case AluScalarOpcode::kMulConstant1:
      if (is_identical) {
        assembler.OpMul(ps, a, b);
      } else {
        EmitProduct(assembler, ps, a, b, Scalar(PushSystemTemp(), 0));
        PopSystemTemp();
      }
      break;
    case AluScalarOpcode::kMulPrevious:
      EmitProductInPlace(assembler, ps, a, Scalar(PushSystemTemp(), 0));
      PopSystemTemp();
      break;
    case AluScalarOpcode::kMulPrevious2:
      EmitPowerStep(assembler, ps, a, b, PushSystemTemp());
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
      EmitAddressRegister(assembler, address_register(), a, AddressRounding::kNearest);
      break;
    case AluScalarOpcode::kMaxAddressFloor:
      choose(Comparison::kGreaterEqual);
      EmitAddressRegister(assembler, address_register(), a, AddressRounding::kFloor);
      break;

    case AluScalarOpcode::kSetEqual:
    case AluScalarOpcode::kSetGreater:
    case AluScalarOpcode::kSetGreaterEqual:
    case AluScalarOpcode::kSetNotEqual:
      EmitComparison(assembler, comparison, ps, a, zero);
      assembler.OpAnd(ps, ps, one);
      break;
    case AluScalarOpcode::kFraction:
      assembler.OpFrc(ps, a);
      break;
    case AluScalarOpcode::kTruncate:
      assembler.OpRoundZ(ps, a);
      break;
    case AluScalarOpcode::kFloor:
      assembler.OpRoundNi(ps, a);
      break;

    case AluScalarOpcode::kExp:
      assembler.OpExp(ps, a);
      break;
    case AluScalarOpcode::kLogClamped: {
      assembler.OpLog(ps, a);
      const Scalar is_infinite(PushSystemTemp(), 0);
      assembler.OpEq(is_infinite, ps, Src::L(-kInfinity));
      assembler.OpMovC(ps, is_infinite, Src::L(-kMax), ps);
      PopSystemTemp();
      break;
    }
    case AluScalarOpcode::kLog:
      assembler.OpLog(ps, a);
      break;
    case AluScalarOpcode::kReciprocalClamped:
      assembler.OpRcp(ps, a);
      clamp_infinity();
      break;
    case AluScalarOpcode::kReciprocalZeroed:
      assembler.OpRcp(ps, a);
      zero_infinity();
      break;
    case AluScalarOpcode::kReciprocal:
      assembler.OpRcp(ps, a);
      break;
    case AluScalarOpcode::kReciprocalRootClamped:
      assembler.OpRsq(ps, a);
      clamp_infinity();
      break;
    case AluScalarOpcode::kReciprocalRootZeroed:
      assembler.OpRsq(ps, a);
      zero_infinity();
      break;
    case AluScalarOpcode::kReciprocalRoot:
      assembler.OpRsq(ps, a);
      break;
    case AluScalarOpcode::kSquareRoot:
      assembler.OpSqrt(ps, a);
      break;
    case AluScalarOpcode::kSin:
      assembler.OpSinCos(ps, Dest::Null(), a);
      break;
    case AluScalarOpcode::kCos:
      assembler.OpSinCos(Dest::Null(), ps, a);
      break;

    // The predicate, and a counter of the levels at which it is false: 0 where it holds.
    case AluScalarOpcode::kPredicateEqual:
    case AluScalarOpcode::kPredicateNotEqual:
    case AluScalarOpcode::kPredicateGreater:
    case AluScalarOpcode::kPredicateGreaterEqual:
      EmitComparison(assembler, comparison, p0, a, zero);
      assembler.OpMovC(ps, p0, zero, one);
      break;
    case AluScalarOpcode::kPredicateInvert:
      assembler.OpEq(ps, a, zero);
      assembler.OpMovC(ps, ps, one, a);
      assembler.OpEq(p0, a, one);
      assembler.OpMovC(ps, p0, zero, ps);
      break;
    case AluScalarOpcode::kPredicatePop:
      assembler.OpAdd(ps, a, Src::L(-1.0f));
      assembler.OpGe(p0, zero, ps);
      assembler.OpMovC(ps, p0, zero, ps);
      break;
    case AluScalarOpcode::kPredicateClear:
      assembler.OpMov(ps, Src::L(kMax));
      assembler.OpMov(p0, Src::L(0));
      break;
    case AluScalarOpcode::kPredicateRestore:
      assembler.OpEq(p0, a, zero);
      assembler.OpMovC(ps, p0, zero, a);
      break;

    case AluScalarOpcode::kKillEqual:
    case AluScalarOpcode::kKillGreater:
    case AluScalarOpcode::kKillGreaterEqual:
    case AluScalarOpcode::kKillNotEqual:
      EmitComparison(assembler, comparison, ps, a, zero);
      kill();
      break;
    case AluScalarOpcode::kKillOne:
      assembler.OpEq(ps, a, one);
      kill();
      break;

    default:
      EmitTranslationError("Unknown ALU scalar operation");
      assembler.OpMov(ps, zero);
      break;
  }
  PopSystemTemp(operand_temps);
}

}  // namespace orvane::graphics
