/*
 * Executes one arithmetic instruction, which pairs a vector operation with a scalar one.
 * GetAluRecord parses a slot the first time it is run, and ExecuteAlu then loads the operands,
 * runs the vector half before the scalar half and writes both results to temporary registers or to
 * the export sink. Some operations also change the predicate or the address register in state_,
 * and the scalar result is kept there for the next instruction. Where both halves set the same
 * piece of state, the scalar one has the last word.
 */
#include <orvane/graphics/shader_interpreter.h>

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>
#include <limits>

namespace orvane::graphics {

namespace {

using Float4 = ShaderInterpreter::Float4;

constexpr float kInfinity = std::numeric_limits<float>::infinity();

// A zero factor wins over everything, infinities and NaNs included.
float Multiply(float a, float b) {
  // The test is needed because a plain product of zero and infinity is a NaN. It also makes the
  // result a positive zero when a factor is -0.
  return a == 0.0f || b == 0.0f ? 0.0f : a * b;
}

// A NaN in either gives the second.
float Max(float a, float b) {
  // std::max would give the first when a comparison with a NaN fails, so it can't stand in here.
  return a >= b ? a : b;
}
// Equal values give the second here but the first in Max, which shows only in the sign of a zero.
float Min(float a, float b) {
  return a < b ? a : b;
}

float Clamp01(float value) {
  // Negated so that a NaN, which fails every ordering, ends up as 0 as well.
  if (!(value > 0.0f)) return 0.0f;
  return value < 1.0f ? value : 1.0f;
}

// Never negative for finite input, as floor rounds down: -0.25 gives 0.75.
float Fraction(float a) {
  return a - std::floor(a);
}

// Turns a float into an address register value from -256 to 255. A rounding of 0.5 takes 2.5 to 3,
// and one of 0 takes it to 2. The limits come before the cast, which is undefined for values an
// int32_t can't hold, and a NaN needs its own test because std::clamp would let it through.
int32_t ToAddress(float value, float rounding) {
  const float limited = std::isnan(value) ? -256.0f : std::clamp(value, -256.0f, 255.0f);
  return static_cast<int32_t>(std::floor(limited + rounding));
}

// Infinities become the largest finite values, or zeros of the same sign.
float InfinityToLargest(float value) {
  return std::abs(value) == kInfinity ? std::copysign(FLT_MAX, value) : value;
}
// A NaN is not equal to infinity, so it passes through both functions unchanged.
float InfinityToZero(float value) {
  return std::abs(value) == kInfinity ? std::copysign(0.0f, value) : value;
}

enum class Comparison { kEqual, kGreater, kGreaterEqual, kNotEqual };

// With a NaN on either side only kNotEqual holds.
bool Compare(Comparison comparison, float a, float b) {
  switch (comparison) {
    case Comparison::kEqual:
      return a == b;
    case Comparison::kGreater:
      return a > b;
    case Comparison::kGreaterEqual:
      return a >= b;
    case Comparison::kNotEqual:
      return a != b;
  }
  return false;
}

Float4 Replicate(float value) {
  return {value, value, value, value};
}

// The braces evaluate the calls in order, component 0 first.
template <typename Function>
Float4 ForEach(Function function) {
  return {function(0), function(1), function(2), function(3)};
}

Float4 SetIf(Comparison comparison, const Float4& a, const Float4& b) {
  return ForEach([&](int i) { return Compare(comparison, a[i], b[i]) ? 1.0f : 0.0f; });
}

// Only a is compared, and with zero: b and c are the two choices. A NaN in a takes c for the
// comparisons used here, as all of them fail.
Float4 Select(Comparison comparison, const Float4& a, const Float4& b, const Float4& c) {
  return ForEach([&](int i) { return Compare(comparison, a[i], 0.0f) ? b[i] : c[i]; });
}

// One component that passes is enough: {0, 0, 1, 0} becomes 1 in all four.
Float4 SetIfAny(Comparison comparison, const Float4& a, const Float4& b) {
  const Float4 set = SetIf(comparison, a, b);
  return Replicate(std::ranges::find(set, 1.0f) != set.end() ? 1.0f : 0.0f);
}

// From the left, as the console adds.
float Dot(const Float4& a, const Float4& b, int component_count) {
  float sum = 0.0f;
  for (int i = 0; i < component_count; ++i) sum += Multiply(a[i], b[i]);
  return sum;
}

// Coordinates on the face of a cube that the direction goes through, twice the longest component
// and the face.
Float4 Cube(const Float4& a) {
  // Component 1 is not read; the direction comes from the other three. For x = -4, y = 2 and z = 1
  // the result is {-1, -2, -8, 5}, the doubled component keeping its sign. On a tie x wins over
  // both others, and z wins over y.
  const float x = a[0], y = a[2], z = a[3];
  if (std::abs(x) >= std::abs(y) && std::abs(x) >= std::abs(z)) {
    return {-z, x < 0.0f ? -y : y, 2.0f * x, x < 0.0f ? 5.0f : 4.0f};
  }
  if (std::abs(z) >= std::abs(y)) {
    return {z < 0.0f ? -x : x, y, 2.0f * z, z < 0.0f ? 3.0f : 2.0f};
  }
  return {-z, y < 0.0f ? x : -x, 2.0f * y, y < 0.0f ? 1.0f : 0.0f};
}

// Takes the first component that is at least as large as all later ones. A NaN fails every
// comparison, so the components up to the last NaN drop out: {5, NaN, 2, 3} gives 3. A NaN in the
// last place is returned itself.
float Max4(const Float4& a) {
  for (uint32_t i = 0; i < 3; ++i) {
    if (std::all_of(a.begin() + i + 1, a.end(), [&](float later) { return a[i] >= later; })) {
      return a[i];
    }
  }
  return a[3];
}

}  // namespace

// The slot must be one that alu_record_numbers_ has an entry for; ExecuteClause asks for its words
// first and stops if there are none. The records depend on type_ as well as on the words, which is
// why SetShader drops them.
const AluRecord& ShaderInterpreter::GetAluRecord(uint32_t slot, const MicrocodeSlot& words) {
  uint32_t& number = alu_record_numbers_[slot];
  if (!number) {
    ParseAluInstruction(words, type_, alu_records_.emplace_back());
    // Taken after the record was added, so the first one gets 1 and 0 stays free for slots not yet
    // parsed.
    number = static_cast<uint32_t>(alu_records_.size());
  }
  return alu_records_[number - 1];
}

// Works on the bits of the source and becomes float only at the end, so that denormals and signs
// are handled without arithmetic. Source stays zero when a constant can't be read, but a negated
// operand then still gives -0.
Float4 ShaderInterpreter::LoadOperand(const OperandRecord& operand) const {
  std::array<uint32_t, 4> source{};
  if (operand.source == OperandSource::kRegister) {
    source = std::bit_cast<std::array<uint32_t, 4>>(
        temp_registers_[GetRegisterIndex(operand.index, operand.addressing)]);
  } else {
    // Signed, so that a relative address that falls below zero is seen as such and not as a huge
    // index.
    int32_t index = static_cast<int32_t>(operand.index);
    if (operand.addressing == AddressingMode::kAddressRegister) index += state_.address_register;
    if (operand.addressing == AddressingMode::kLoopIndex) index += GetLoopIndex();
    const uint32_t window =
        register_file_[type_ == ShaderType::kVertex ? reg::SQ_VS_CONST : reg::SQ_PS_CONST];
    // The window holds the first constant in its low nine bits and the last index, itself
    // included, from bit 12 on. For 0x0FF100 the indexes 0 to 255 are valid, and index 3 reads
    // constant 259.
    const auto last = static_cast<int32_t>(window >> 12 & 0x1FF);
    const auto constant = static_cast<uint32_t>(index) + (window & 0x1FF);
    // What lies outside the shader's window of the constants reads as zeros.
    if (index >= 0 && index <= last && constant < 512) {
      const uint32_t first = reg::SHADER_CONSTANT_000_X + 4 * constant;
      for (uint32_t i = 0; i < 4; ++i) source[i] = register_file_[first + i];
    }
  }

  const uint32_t sign_kept = operand.is_absolute_value ? 0 : 0x80000000;
  const uint32_t sign_flipped = operand.is_negated ? 0x80000000 : 0;
  return ForEach([&](int i) {
    const uint32_t bits = source[operand.components[i]];
    // An exponent of zero means a zero or a denormal, and either becomes a zero that can still
    // carry the sign.
    const uint32_t magnitude = bits & 0x7F800000 ? bits & 0x7FFFFFFF : 0;  // No denormals.
    // The absolute value drops the sign before the negation flips it, so both together give -|x|:
    // 2 and -2 both become -2.
    return std::bit_cast<float>((magnitude | (bits & sign_kept)) ^ sign_flipped);
  });
}

// Loads all operands, runs both halves, then writes. The target of the vector result decides for
// both halves whether they go to registers or to the sink, and export_register is used only for
// the latter.
void ShaderInterpreter::ExecuteAlu(const AluRecord& alu, uint32_t export_register) {
  const ResultRecord& vector_result = alu.vector_and_constant_result;
  const ResultRecord& scalar_result = alu.scalar_result;

  // Both halves read before either writes, the address register and the predicate included.
  std::array<Float4, 3> vector_operands{};
  const bool has_vector_effect = GetAluOpcodeInfo(alu.vector_opcode).effect != AluEffect::kNone;
  // A vector half that writes nothing must still run if its opcode has an effect, such as setting
  // the predicate.
  const bool runs_vector = vector_result.write_mask || has_vector_effect;
  for (uint32_t i = 0; runs_vector && i < alu.vector_operand_count; ++i) {
    vector_operands[i] = LoadOperand(alu.vector_operands[i]);
  }
  float a = 0.0f, b = 0.0f;
  if (alu.scalar_operand_count) {
    const Float4 first = LoadOperand(alu.scalar_operands[0]);
    a = first[0];
    // A single operand supplies both inputs, b from its second component. With two, each gives its
    // first.
    b = alu.scalar_operand_count == 2 ? LoadOperand(alu.scalar_operands[1])[0] : first[1];
  }

  Float4 vector{};
  if (runs_vector) {
    vector = ExecuteVectorOperation(alu.vector_opcode, vector_operands[0], vector_operands[1],
                                    vector_operands[2]);
  }
  // Runs even when the write mask is empty, since later instructions can use the value or the
  // state it sets. It is stored before clamping, so they see the unclamped result.
  state_.previous_scalar = ExecuteScalarOperation(alu.scalar_opcode, a, b);
  float scalar = state_.previous_scalar;
  if (vector_result.is_clamped) {
    for (float& component : vector) component = Clamp01(component);
  }
  if (scalar_result.is_clamped) scalar = Clamp01(scalar);

  if (vector_result.target == ResultTarget::kRegister) {
    Float4& vector_destination =
        temp_registers_[GetRegisterIndex(vector_result.index, vector_result.addressing)];
    for (uint32_t i = 0; i < 4; ++i) {
      if (vector_result.write_mask >> i & 1) vector_destination[i] = vector[i];
    }
    // Written after the vector, so the scalar wins where both name the same component of one
    // register.
    Float4& scalar_destination =
        temp_registers_[GetRegisterIndex(scalar_result.index, scalar_result.addressing)];
    for (uint32_t i = 0; i < 4; ++i) {
      if (scalar_result.write_mask >> i & 1) scalar_destination[i] = scalar;
    }
    return;
  }

  // Without a sink the export is dropped, but the changes to state_ have already been made.
  if (!export_sink_) return;
  // For each component the scalar comes first, then a constant 0 or 1, then the vector.
  const Float4 exported = ForEach([&](int i) {
    if (scalar_result.write_mask >> i & 1) return scalar;
    switch (vector_result.components[i]) {
      case ComponentSelect::k0:
        return 0.0f;
      case ComponentSelect::k1:
        return 1.0f;
      default:
        return vector[i];
    }
  });
  export_sink_->Export(export_register, exported.data(),
                       vector_result.write_mask | scalar_result.write_mask);
}

Float4 ShaderInterpreter::ExecuteVectorOperation(AluVectorOpcode opcode, const Float4& a,
                                                 const Float4& b, const Float4& c) {
  // The predicate comes from the last components and the returned counter from the first ones.
  // With kEqual, a[0] = 0 and b[0] = 0 give 0, a[0] = 0 and b[0] = 5 give 1, and a[0] = 2 gives 3
  // whatever b[0] is. A counter of 0 thus stands for a condition that holds, and each push inside
  // one that does not adds 1.
  const auto push_predicate = [&](Comparison comparison) {
    state_.predicate = a[3] == 0.0f && Compare(comparison, b[3], 0.0f);
    const bool is_first = a[0] == 0.0f && Compare(comparison, b[0], 0.0f);
    return Replicate(is_first ? 0.0f : a[0] + 1.0f);
  };
  const auto max = [&] { return ForEach([&](int i) { return Max(a[i], b[i]); }); };

  switch (opcode) {
    case AluVectorOpcode::kAdd:
      return ForEach([&](int i) { return a[i] + b[i]; });
    case AluVectorOpcode::kMul:
      return ForEach([&](int i) { return Multiply(a[i], b[i]); });
    case AluVectorOpcode::kMax:
      return max();
    case AluVectorOpcode::kMin:
      return ForEach([&](int i) { return Min(a[i], b[i]); });
    case AluVectorOpcode::kSetEqual:
      return SetIf(Comparison::kEqual, a, b);
    case AluVectorOpcode::kSetGreater:
      return SetIf(Comparison::kGreater, a, b);
    case AluVectorOpcode::kSetGreaterEqual:
      return SetIf(Comparison::kGreaterEqual, a, b);
    case AluVectorOpcode::kSetNotEqual:
      return SetIf(Comparison::kNotEqual, a, b);
    case AluVectorOpcode::kFraction:
      return ForEach([&](int i) { return Fraction(a[i]); });
    case AluVectorOpcode::kTruncate:
      return ForEach([&](int i) { return std::trunc(a[i]); });
    case AluVectorOpcode::kFloor:
      return ForEach([&](int i) { return std::floor(a[i]); });
    case AluVectorOpcode::kMad:
      return ForEach([&](int i) { return Multiply(a[i], b[i]) + c[i]; });
    case AluVectorOpcode::kSelectEqual:
      return Select(Comparison::kEqual, a, b, c);
    case AluVectorOpcode::kSelectGreaterEqual:
      return Select(Comparison::kGreaterEqual, a, b, c);
    case AluVectorOpcode::kSelectGreater:
      return Select(Comparison::kGreater, a, b, c);
    case AluVectorOpcode::kDot4:
      return Replicate(Dot(a, b, 4));
    case AluVectorOpcode::kDot3:
      return Replicate(Dot(a, b, 3));
    case AluVectorOpcode::kDot2Add:
      return Replicate(Dot(a, b, 2) + c[0]);
    case AluVectorOpcode::kCube:
      return Cube(a);
    case AluVectorOpcode::kMax4:
      return Replicate(Max4(a));
    case AluVectorOpcode::kPredicateEqualPush:
      return push_predicate(Comparison::kEqual);
    case AluVectorOpcode::kPredicateNotEqualPush:
      return push_predicate(Comparison::kNotEqual);
    case AluVectorOpcode::kPredicateGreaterPush:
      return push_predicate(Comparison::kGreater);
    case AluVectorOpcode::kPredicateGreaterEqualPush:
      return push_predicate(Comparison::kGreaterEqual);
    case AluVectorOpcode::kKillEqual:
      return SetIfAny(Comparison::kEqual, a, b);
    case AluVectorOpcode::kKillGreater:
      return SetIfAny(Comparison::kGreater, a, b);
    case AluVectorOpcode::kKillGreaterEqual:
      return SetIfAny(Comparison::kGreaterEqual, a, b);
    case AluVectorOpcode::kKillNotEqual:
      return SetIfAny(Comparison::kNotEqual, a, b);
    case AluVectorOpcode::kDistance:
      // With a squared distance in a[1] and a[2] and its reciprocal root in b[1] and b[3], this
      // gives 1, the distance, its square and the reciprocal.
      return {1.0f, Multiply(a[1], b[1]), a[2], b[3]};
    case AluVectorOpcode::kMaxAddress:
      // The operands of both halves are loaded by now, so the new address counts from the next
      // instruction on.
      state_.address_register = ToAddress(a[3], 0.5f);
      return max();
  }
  return {};
}

// Returns the unclamped result, which ExecuteAlu then keeps as the previous scalar. The
// comparisons here test a against a constant and not against b, unlike those of the vector half.
float ShaderInterpreter::ExecuteScalarOperation(AluScalarOpcode opcode, float a, float b) {
  const float previous = state_.previous_scalar;
  const auto set_if = [](bool condition) { return condition ? 1.0f : 0.0f; };
  // A predicate that holds always returns 0, the same counter convention as in the vector pushes.
  const auto set_predicate = [&](bool predicate, float otherwise) {
    state_.predicate = predicate;
    return predicate ? 0.0f : otherwise;
  };

  switch (opcode) {
    case AluScalarOpcode::kAdd:
    case AluScalarOpcode::kAddConstant0:
    case AluScalarOpcode::kAddConstant1:
      return a + b;
    case AluScalarOpcode::kAddPrevious:
      return a + previous;
    case AluScalarOpcode::kMul:
    case AluScalarOpcode::kMulConstant0:
    case AluScalarOpcode::kMulConstant1:
      return Multiply(a, b);
    case AluScalarOpcode::kMulPrevious:
      return Multiply(a, previous);
    case AluScalarOpcode::kMulPrevious2: {
      // -FLT_MAX marks a result that can't be used, and testing previous for it carries the mark
      // along a chain. For a = 2 and previous = 3, b = 1 gives 6 and b = 0 gives -FLT_MAX.
      const bool is_usable =
          previous != -FLT_MAX && std::isfinite(previous) && std::isfinite(b) && b > 0.0f;
      return is_usable ? Multiply(a, previous) : -FLT_MAX;
    }
    case AluScalarOpcode::kMax:
      return Max(a, b);
    case AluScalarOpcode::kMin:
      return Min(a, b);
    case AluScalarOpcode::kSetEqual:
    case AluScalarOpcode::kKillEqual:
      return set_if(a == 0.0f);
    case AluScalarOpcode::kSetGreater:
    case AluScalarOpcode::kKillGreater:
      return set_if(a > 0.0f);
    case AluScalarOpcode::kSetGreaterEqual:
    case AluScalarOpcode::kKillGreaterEqual:
      return set_if(a >= 0.0f);
    case AluScalarOpcode::kSetNotEqual:
    case AluScalarOpcode::kKillNotEqual:
      return set_if(a != 0.0f);
    case AluScalarOpcode::kKillOne:
      return set_if(a == 1.0f);
    case AluScalarOpcode::kFraction:
      return Fraction(a);
    case AluScalarOpcode::kTruncate:
      return std::trunc(a);
    case AluScalarOpcode::kFloor:
      return std::floor(a);
    case AluScalarOpcode::kExp:
      return std::exp2(a);
    case AluScalarOpcode::kLogClamped: {
      const float logarithm = std::log2(a);
      // The logarithm of zero is the one that becomes finite here; that of a negative number stays
      // a NaN.
      return logarithm == -kInfinity ? -FLT_MAX : logarithm;
    }
    case AluScalarOpcode::kLog:
      return std::log2(a);
    case AluScalarOpcode::kReciprocalClamped:
      // The sign of the zero decides: 0 gives FLT_MAX and -0 gives -FLT_MAX.
      return InfinityToLargest(1.0f / a);
    case AluScalarOpcode::kReciprocalZeroed:
      return InfinityToZero(1.0f / a);
    case AluScalarOpcode::kReciprocal:
      return 1.0f / a;
    case AluScalarOpcode::kReciprocalRootClamped:
      return InfinityToLargest(1.0f / std::sqrt(a));
    case AluScalarOpcode::kReciprocalRootZeroed:
      return InfinityToZero(1.0f / std::sqrt(a));
    case AluScalarOpcode::kReciprocalRoot:
      return 1.0f / std::sqrt(a);
    case AluScalarOpcode::kMaxAddress:
      state_.address_register = ToAddress(a, 0.5f);
      return Max(a, b);
    case AluScalarOpcode::kMaxAddressFloor:
      // Rounds down where kMaxAddress rounds to the nearest: 2.5 gives 2 here and 3 there.
      state_.address_register = ToAddress(a, 0.0f);
      return Max(a, b);
    case AluScalarOpcode::kSub:
    case AluScalarOpcode::kSubConstant0:
    case AluScalarOpcode::kSubConstant1:
      return a - b;
    case AluScalarOpcode::kSubPrevious:
      return a - previous;
    case AluScalarOpcode::kPredicateEqual:
      return set_predicate(a == 0.0f, 1.0f);
    case AluScalarOpcode::kPredicateNotEqual:
      return set_predicate(a != 0.0f, 1.0f);
    case AluScalarOpcode::kPredicateGreater:
      return set_predicate(a > 0.0f, 1.0f);
    case AluScalarOpcode::kPredicateGreaterEqual:
      return set_predicate(a >= 0.0f, 1.0f);
    case AluScalarOpcode::kPredicateInvert:
      // Swaps 0 and 1 and keeps other counters: 1 gives 0 and sets the predicate, 0 gives 1 and
      // clears it, and 3 stays 3 with the predicate clear.
      return set_predicate(a == 1.0f, a == 0.0f ? 1.0f : a);
    case AluScalarOpcode::kPredicatePop:
      // Goes one level out: a counter of 1 becomes 0 and sets the predicate, while 3 becomes 2 and
      // leaves it clear.
      return set_predicate(a - 1.0f <= 0.0f, a - 1.0f);
    case AluScalarOpcode::kPredicateClear:
      // FLT_MAX is so large that a pop, which subtracts 1, leaves it as it is, so the predicate
      // stays clear.
      return set_predicate(false, FLT_MAX);
    case AluScalarOpcode::kPredicateRestore:
      return set_predicate(a == 0.0f, a);
    case AluScalarOpcode::kSquareRoot:
      return std::sqrt(a);
    case AluScalarOpcode::kSin:
      return std::sin(a);
    case AluScalarOpcode::kCos:
      return std::cos(a);
    case AluScalarOpcode::kRetainPrevious:
      break;
  }
  // Also what keeps the previous scalar alive through instructions with kRetainPrevious.
  return previous;
}

}  // namespace orvane::graphics
