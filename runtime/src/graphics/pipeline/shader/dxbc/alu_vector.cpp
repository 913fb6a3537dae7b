/*
 * Emits the DXBC instructions for one vector ALU operation of a shader. ProcessVectorAluOperation
 * loads the operands, switches on the opcode and leaves the result in the register
 * system_temp_result. Short operations are emitted in place; longer ones go through
 * VectorOperation, whose methods also borrow components of that register as scratch. Two masks
 * steer the emission: the components of the result that are used, and those in which the first two
 * operands are identical. Two output parameters tell the caller how to swizzle the result and
 * whether the predicate was written.
 */
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include "alu_operations.h"

#include <array>
#include <bit>

namespace orvane::graphics {

using dxbc::Dest;
using dxbc::Scalar;
using dxbc::Src;
using dxbc::Swizzle;
using dxbc::When;

namespace {

// Of operations with one result for all components.
constexpr Swizzle kOneResult = "x";

// The default serves the greater-or-equal opcodes and also those that compare nothing, because the
// caller asks before it looks at the opcode. A new comparing opcode needs its own label here
// unless it means greater or equal.
Comparison GetComparison(AluVectorOpcode opcode) {
  switch (opcode) {
    case AluVectorOpcode::kSetEqual:
    case AluVectorOpcode::kSelectEqual:
    case AluVectorOpcode::kPredicateEqualPush:
    case AluVectorOpcode::kKillEqual:
      return Comparison::kEqual;
    case AluVectorOpcode::kSetNotEqual:
    case AluVectorOpcode::kPredicateNotEqualPush:
    case AluVectorOpcode::kKillNotEqual:
      return Comparison::kNotEqual;
    case AluVectorOpcode::kSetGreater:
    case AluVectorOpcode::kSelectGreater:
    case AluVectorOpcode::kPredicateGreaterPush:
    case AluVectorOpcode::kKillGreater:
      return Comparison::kGreater;
    default:
      return Comparison::kGreaterEqual;
  }
}

// Which components of its operands an operation reads to compute the `used` ones of its result.
uint32_t GetNeededComponents(AluVectorOpcode opcode, uint32_t operand, uint32_t used) {
  switch (opcode) {
    case AluVectorOpcode::kDot4:
    case AluVectorOpcode::kDot3:
    case AluVectorOpcode::kDot2Add:
    case AluVectorOpcode::kMax4:
    case AluVectorOpcode::kKillEqual:
    case AluVectorOpcode::kKillGreater:
    case AluVectorOpcode::kKillGreaterEqual:
    case AluVectorOpcode::kKillNotEqual:
      return 0b1111;
    // Cube reads x, z and w of the first operand, which are bits 0, 2 and 3.
    case AluVectorOpcode::kCube:
      // The second operand is the first one in another order.
      return operand ? 0 : 0b1101;
    // The predicate comes from w alone; x matters only for the counter, which PushPredicate leaves
    // out when no result is used.
    case AluVectorOpcode::kPredicateEqualPush:
    case AluVectorOpcode::kPredicateNotEqualPush:
    case AluVectorOpcode::kPredicateGreaterPush:
    case AluVectorOpcode::kPredicateGreaterEqualPush:
      return used ? 0b1001 : 0b1000;
    case AluVectorOpcode::kMaxAddress:
      return operand ? used : used | 0b1000;
    default:
      return used;
  }
}

// The operations whose result is more than an instruction or two, into one register.
struct VectorOperation {
  Dest Result(dxbc::Mask mask) const { return Dest::R(temp, mask); }
  Src Result() const { return Src::R(temp); }
  Scalar Component(uint32_t index) const { return {temp, index}; }

  // The first operand where it compares so with the second one, else the second.
  void Choose(Comparison comparison) const {
    // Where both operands are the same, either choice gives the same value, so a move replaces the
    // comparison. With `used` 0b1111 and `identical` 0b0011, z and w are compared and selected,
    // while x and y are moved.
    if (const uint32_t differing = used & ~identical) {
      EmitComparison(a, comparison, Result(differing), sources[0], sources[1]);
      a.OpMovC(Result(differing), Result(), sources[0], sources[1]);
    }
    if (used & identical) a.OpMov(Result(used & identical), sources[0]);
  }

  // A component that both operands share gives a square, and 0 times 0 is 0 already, so it needs
  // no test for zero factors and leaves `scratch` alone.
  void Product(Scalar product, uint32_t component, Scalar scratch) const {
    const Src factors[] = {sources[0].Select(component), sources[1].Select(component)};
    if (identical >> component & 1) {
      a.OpMul(product, factors[0], factors[1]);
    } else {
      EmitProduct(a, product, factors[0], factors[1], scratch);
    }
  }

  // x accumulates the sum, y holds the next product and z is scratch, whichever components are
  // used, so the caller has to replicate x into the result.
  void DotProduct(uint32_t component_count) const {
    Product(Component(0), 0, Component(2));
    for (uint32_t i = 1; i < component_count; ++i) {
      Product(Component(1), i, Component(2));
      a.OpAdd(Component(0), Component(0), Component(1));
    }
  }

  // Texture coordinates on a face of a cube, twice the major axis and the number of the face.
  void Cube() const {
    const Src x = sources[0].x(), y = sources[0].z(), z = sources[0].w();
    // Both tests include equality, so ties go to x first, then to z, and y is what remains. These
    // names stand for components x, z and w of the operand. With x = -3, y = 1 and z = 2 the first
    // branch runs, and CubeFace gives (-2, -1, -6, 5).
    a.OpGe(Result("xy"), sources[0].Abs()("x"), sources[0].Abs()("zw"));
    a.OpAnd(Component(0), Component(0), Component(1));
    a.OpIf(When::kNonZero, Component(0));
    CubeFace(x, 4.0f, 1, -y, -z);
    a.OpElse();
    a.OpGe(Component(0), z.Abs(), y.Abs());
    a.OpIf(When::kNonZero, Component(0));
    CubeFace(z, 2.0f, 0, -x, y);
    a.OpElse();
    CubeFace(y, 0.0f, 1, x, -z);
    a.OpEndIf();
    a.OpEndIf();
  }

  void Max4() const {
    // Components that the swizzle repeats are compared once.
    uint32_t components = 0;
    // The swizzle xxyw gives 0b1011, so next() yields x, y and w in turn and two maxima are
    // emitted instead of three.
    for (uint32_t i = 0; i < 4; ++i) components |= 1u << Swizzle(sources[0].swizzle)[i];
    const auto next = [&] {
      Src src = sources[0];
      src.swizzle = Swizzle::Replicate(static_cast<uint32_t>(std::countr_zero(components)));
      components &= components - 1;
      return src;
    };
    const Src first = next();
    if (!components) {
      a.OpMov(Component(0), first);
      return;
    }
    a.OpMax(Component(0), first, next());
    while (components) a.OpMax(Component(0), Component(0), next());
  }

  // The predicate from the last components; from the first ones a counter of the levels at which
  // it is false.
  void PushPredicate(Comparison comparison, Scalar predicate) const {
    // x and y tell whether x and w of the first operand are 0; z and w tell whether x and w of the
    // second one compare so with 0. With nothing used, only the w pair is computed.
    a.OpEq(Result(used ? 0b0011 : 0b0010), sources[0]("xw"), Src::L(0.0f));
    EmitComparison(a, comparison, Result(used ? 0b1100 : 0b1000), sources[1]("xxxw"), Src::L(0.0f));
    a.OpAnd(predicate, Component(1), Component(3));
    if (!used) return;
    a.OpAnd(Component(0), Component(0), Component(2));
    // The -1 cancels the addition below: if both x tests hold, the counter is -1 + 1 = 0.
    // Otherwise it is x of the first operand plus 1, so 0 with a failed comparison gives 1, and 2
    // gives 3.
    a.OpMovC(Component(0), Component(0), Src::L(-1.0f), sources[0].x());
    a.OpAdd(Component(0), Component(0), Src::L(1.0f));
  }

  // Whether any component compares so.
  void CompareAny(Comparison comparison) const {
    EmitComparison(a, comparison, Result(0b1111), sources[0], sources[1]);
    a.OpOr(Result("xy"), Result(), Result()("zw"));
    a.OpOr(Component(0), Component(0), Component(1));
  }

  // 1, the distance, its square and its reciprocal, from two vectors that hold parts of them.
  void DistanceVector() const {
    if (used & 0b0001) a.OpMov(Component(0), Src::L(1.0f));
    // The product may use z as scratch, so it has to come before z of the result is set.
    if (used & 0b0010) Product(Component(1), 1, Component(2));
    if (used & 0b0100) a.OpMov(Component(2), sources[0].z());
    if (used & 0b1000) a.OpMov(Component(3), sources[1].w());
  }

  dxbc::Assembler& a;
  // The register of the result. No operand may live in it, since the methods write to it before
  // they have read all operands.
  uint32_t temp;
  uint32_t used;       // Components of the result.
  uint32_t identical;  // Those that the first two operands share.
  std::array<Src, 3> sources;

 private:
  // Opposite faces have consecutive numbers. One of the two coordinates, `flipped`, runs the other
  // way on them.
  void CubeFace(const Src& major, float face, uint32_t flipped, const Src& flipped_if_negative,
                const Src& other) const {
    // The sign is kept in a component that gets overwritten later: w if the number of the face is
    // used, as that is written last, else the flipped coordinate itself. Writing w earlier would
    // destroy the sign before the coordinate is chosen.
    const Scalar is_negative = Component(used & 0b1000 ? 3 : flipped);
    if (used & (1u << flipped | 0b1000)) a.OpLt(is_negative, major, Src::L(0.0f));
    if (used >> flipped & 1) {
      a.OpMovC(Component(flipped), is_negative, flipped_if_negative, -flipped_if_negative);
    }
    if (used >> (1 - flipped) & 1) a.OpMov(Component(1 - flipped), other);
    if (used & 0b0100) a.OpMul(Component(2), Src::L(2.0f), major);
    if (used & 0b1000) a.OpMovC(Component(3), is_negative, Src::L(face + 1.0f), Src::L(face));
  }
};

}  // namespace

void DxbcShaderTranslator::ProcessVectorAluOperation(const AluRecord& record, uint8_t exported,
                                                     uint32_t& result_swizzle,
                                                     bool& predicate_written) {
  result_swizzle = ::dxbc::kIdentitySwizzle;
  predicate_written = false;
  const uint32_t used = record.vector_and_constant_result.GetUsedResultComponents();
  const AluVectorOpcode opcode = record.vector_opcode;
  const AluVectorOpcodeInfo& info = GetAluOpcodeInfo(opcode);
  // An operation with an effect has to be emitted even if nobody reads its result. Returning here
  // is balanced, as no temporary has been pushed yet.
  if (!used && info.effect == AluEffect::kNone) return;

  dxbc::Assembler& a = code_assembler_;
  VectorOperation operation = {a, temps_.system_temp_result, used, 0, {}};
  uint32_t operand_temps = 0;
  for (uint32_t i = 0; i < operation.sources.size(); ++i) {
    const uint32_t needed = i < record.vector_operand_count
                                ? GetNeededComponents(opcode, i, used) & info.operand_components[i]
                                : 0;
    bool temp_pushed;
    operation.sources[i] = LoadOperand(record.vector_operands[i], needed, temp_pushed);
    operand_temps += temp_pushed;
  }
  if (record.vector_operand_count >= 2) {
    operation.identical =
        record.vector_operands[0].GetIdenticalComponents(record.vector_operands[1]);
  }
  const auto& [source0, source1, source2] = operation.sources;
  const Dest result = operation.Result(used);
  const Comparison comparison = GetComparison(opcode);

  switch (opcode) {
    case AluVectorOpcode::kAdd:
      a.OpAdd(result, source0, source1);
      break;
    case AluVectorOpcode::kMul:
    case AluVectorOpcode::kMad:
      a.OpMul(result, source0, source1);
      if (const uint32_t differing = used & ~operation.identical) {
        // As in EmitProduct, for the components in which a factor can be 0 and the other not.
        const uint32_t scratch = PushSystemTemp();
        const Dest is_zero = Dest::R(scratch, differing);
        // The smaller magnitude is 0 if either factor is, and the product is then replaced by 0; 0
        // times infinity would otherwise be NaN. The addition of kMad comes later and so sees the
        // replaced value.
        a.OpMin(is_zero, source0.Abs(), source1.Abs());
        a.OpEq(is_zero, Src::R(scratch), Src::L(0.0f));
        a.OpMovC(result(differing), Src::R(scratch), Src::L(0.0f), operation.Result());
        PopSystemTemp();
      }
      if (opcode == AluVectorOpcode::kMad) a.OpAdd(result, operation.Result(), source2);
      break;
    case AluVectorOpcode::kMax:
      operation.Choose(Comparison::kGreaterEqual);
      break;
    case AluVectorOpcode::kMin:
      operation.Choose(Comparison::kLess);
      break;
    case AluVectorOpcode::kSetEqual:
    case AluVectorOpcode::kSetGreater:
    case AluVectorOpcode::kSetGreaterEqual:
    case AluVectorOpcode::kSetNotEqual:
      EmitComparison(a, comparison, result, source0, source1);
      // A true comparison has all bits set, so the AND leaves the bits of 1.0; a false one leaves
      // 0.
      a.OpAnd(result, operation.Result(), Src::L(1.0f));
      break;
    case AluVectorOpcode::kFraction:
      a.OpFrc(result, source0);
      break;
    case AluVectorOpcode::kTruncate:
      a.OpRoundZ(result, source0);
      break;
    case AluVectorOpcode::kFloor:
      a.OpRoundNi(result, source0);
      break;
    case AluVectorOpcode::kSelectEqual:
    case AluVectorOpcode::kSelectGreaterEqual:
    case AluVectorOpcode::kSelectGreater:
      EmitComparison(a, comparison, result, source0, Src::L(0.0f));
      a.OpMovC(result, operation.Result(), source1, source2);
      break;
    case AluVectorOpcode::kDot4:
      operation.DotProduct(4);
      result_swizzle = kOneResult;
      break;
    case AluVectorOpcode::kDot3:
      operation.DotProduct(3);
      result_swizzle = kOneResult;
      break;
    case AluVectorOpcode::kDot2Add:
      operation.DotProduct(2);
      a.OpAdd(operation.Component(0), operation.Component(0), source2.x());
      result_swizzle = kOneResult;
      break;
    case AluVectorOpcode::kCube:
      operation.Cube();
      break;
    case AluVectorOpcode::kMax4:
      operation.Max4();
      result_swizzle = kOneResult;
      break;
    case AluVectorOpcode::kPredicateEqualPush:
    case AluVectorOpcode::kPredicateNotEqualPush:
    case AluVectorOpcode::kPredicateGreaterPush:
    case AluVectorOpcode::kPredicateGreaterEqualPush:
      operation.PushPredicate(comparison, predicate());
      predicate_written = true;
      result_swizzle = kOneResult;
      break;
    case AluVectorOpcode::kKillEqual:
    case AluVectorOpcode::kKillGreater:
    case AluVectorOpcode::kKillGreaterEqual:
    case AluVectorOpcode::kKillNotEqual:
      operation.CompareAny(comparison);
      KillPixel(When::kNonZero, operation.Component(0), exported);
      // KillPixel needs the raw mask, so the conversion to 1.0 or 0.0 comes after it.
      if (used) a.OpAnd(operation.Component(0), operation.Component(0), Src::L(1.0f));
      result_swizzle = kOneResult;
      break;
    case AluVectorOpcode::kDistance:
      operation.DistanceVector();
      break;
    case AluVectorOpcode::kMaxAddress:
      // The operands may be constants that the address register picks, so it changes last.
      operation.Choose(Comparison::kGreaterEqual);
      EmitAddressRegister(a, address_register(), source0.w(), AddressRounding::kNearest);
      break;
    default:
      EmitTranslationError("Unknown ALU vector operation");
      // All four components are zeroed, so whatever reads the result after the error still finds a
      // defined value.
      a.OpMov(operation.Result(0b1111), Src::L(0.0f));
      break;
  }
  // The temporaries of the operands can go only now that the last instruction reading them is out.
  PopSystemTemp(operand_temps);
}

}  // namespace orvane::graphics
