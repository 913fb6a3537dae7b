/*
 * Writes decoded operands and instructions as the text of a listing, in the style of shader
 * assembly. An instruction is its name, a suffix and its operands; an operand is either a list of
 * immediate numbers or a register name followed by indices, components and modifiers. Immediate
 * words carry only bits, so their text depends on the kind that the operand states or, where that
 * is unknown, on a guess from the value.
 */
#include <compat/shader_text.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstdio>

namespace compat {
namespace {

using dxbc::Opcode;
using dxbc::OperandType;

const char* RegisterName(OperandType type) {
  switch (type) {
    case OperandType::kTemp:
      return "r";
    case OperandType::kInput:
      return "v";
    case OperandType::kOutput:
      return "o";
    case OperandType::kIndexableTemp:
      return "x";
    case OperandType::kSampler:
      return "s";
    case OperandType::kResource:
      return "t";
    case OperandType::kConstantBuffer:
      return "cb";
    case OperandType::kUnorderedAccessView:
      return "u";
    case OperandType::kStream:
      return "m";
    case OperandType::kImmediateConstantBuffer:
      return "icb";
    case OperandType::kInputControlPoint:
      return "vicp";
    case OperandType::kOutputControlPoint:
      return "vocp";
    case OperandType::kInputPatchConstant:
      return "vpc";
    case OperandType::kNull:
      return "null";
    case OperandType::kInputPrimitiveId:
      return "vPrim";
    case OperandType::kOutputDepth:
      return "oDepth";
    case OperandType::kOutputDepthLessEqual:
      return "oDepthLE";
    case OperandType::kOutputCoverageMask:
      return "oMask";
    case OperandType::kOutputStencilRef:
      return "oStencilRef";
    case OperandType::kInputCoverageMask:
      return "vCoverage";
    case OperandType::kInputDomainPoint:
      return "vDomain";
    case OperandType::kInputThreadId:
      return "vThreadID";
    case OperandType::kInputThreadGroupId:
      return "vThreadGroupID";
    case OperandType::kInputThreadIdInGroup:
      return "vThreadIDInGroup";
    case OperandType::kOutputControlPointId:
      return "vOutputControlPointID";
    case OperandType::kInputForkInstanceId:
      return "vForkInstanceID";
    default:
      return "?";
  }
}

// Gives digits that read back as the same number and look like a float: 100000 becomes 100000.0.
// Text with a point, an exponent or letters, such as 1e+20 or inf, is left alone.
std::string FloatText(float value) {
  const float magnitude = std::fabs(value);
  const bool is_middling = magnitude == 0 || (magnitude >= 1e-4f && magnitude < 1e16f);
  // In this range the fixed form needs at most a sign and 16 digits, which fits the buffer.
  char text[32];
  const auto end =
      std::to_chars(text, std::end(text), value,
                    is_middling ? std::chars_format::fixed : std::chars_format::scientific);
  std::string result(text, end.ptr);
  if (result.find_first_not_of("-0123456789") == std::string::npos) result += ".0";
  return result;
}

// Small numbers of an unknown kind are most likely integers, those with a middling exponent floats.
ShaderNumbers Guess(uint32_t bits, bool is_small) {
  // 0x3F000000 is 0.5 and counts as a float; 0xFF00FF00 would be about -1.7e38 and counts as an
  // integer, as do NaNs, which fail both comparisons.
  const float magnitude = std::fabs(std::bit_cast<float>(bits));
  return !is_small && magnitude > 1e-6f && magnitude < 1e9f ? ShaderNumbers::kFloats
                                                            : ShaderNumbers::kIntegers;
}

std::string NumberText(uint32_t bits, ShaderNumbers numbers) {
  const auto integer = static_cast<int32_t>(bits);
  // Judged as a signed number, so 0xFFFFFFFF as an integer is printed as -1. Integers outside the
  // range are printed in hexadecimal with their bits unchanged.
  const bool is_small = integer >= -65536 && integer <= 65536;
  if (numbers == ShaderNumbers::kUnknown) numbers = Guess(bits, is_small);
  if (numbers == ShaderNumbers::kFloats) return FloatText(std::bit_cast<float>(bits));
  if (is_small) return std::to_string(integer);
  char text[16];
  std::snprintf(text, sizeof text, "0x%X", bits);
  return text;
}

std::string ImmediateText(const ShaderOperand& operand) {
  const auto& values = operand.values;
  const auto is_first = [&](uint32_t value) { return value == values[0]; };
  // Equal values are written once: four times 9 gives l(9). The operand needs at least one value,
  // as the count is never below 1.
  const size_t count = std::ranges::all_of(values, is_first) ? 1 : values.size();
  std::string text = "l(";
  for (size_t i = 0; i < count; ++i) {
    text += (i ? ", " : "") + NumberText(values[i], operand.numbers);
  }
  return text + ")";
}

std::string IndexText(const ShaderIndex& index) {
  if (!index.is_relative) return std::to_string(index.immediate);
  std::string text = "r" + std::to_string(index.temp) + "." + "xyzw"[index.component & 3];
  // r1.z + 5, or just r1.z when the immediate part is 0.
  if (index.immediate) text += " + " + std::to_string(index.immediate);
  return text;
}

}  // namespace

std::string ToText(const ShaderOperand& operand) {
  if (operand.type == OperandType::kImmediate32) return ImmediateText(operand);
  std::string text = RegisterName(operand.type);
  // r3, but v[2][3] and icb[3].
  const bool is_array = operand.type == OperandType::kImmediateConstantBuffer ||
                        operand.type == OperandType::kInputControlPoint ||
                        operand.type == OperandType::kOutputControlPoint ||
                        (operand.type == OperandType::kInput && operand.indices.size() > 1);
  for (size_t i = 0; i < operand.indices.size(); ++i) {
    const std::string index = IndexText(operand.indices[i]);
    // The first index is part of the name, later ones are in brackets: cb1[2][3]. For arrays the
    // first is in brackets too.
    text += i || is_array ? "[" + index + "]" : index;
  }
  if (!operand.components.empty() && operand.components != "xyzw") text += "." + operand.components;
  // The absolute value is taken before the sign, hence the minus goes outside the bars:
  // -|r3.wzyx|.
  if (operand.absolute) text = "|" + text + "|";
  return operand.negate ? "-" + text : text;
}

std::string ToText(const ShaderInstruction& instruction) {
  std::string text = instruction.name;
  // These three use the suffix for their condition, as in retc_nz, and never show _sat.
  switch (instruction.opcode) {
    case Opcode::kIf:
    case Opcode::kRetC:
    case Opcode::kDiscard:
      text += instruction.tests_nonzero ? "_nz" : "_z";
      break;
    default:
      if (instruction.saturate) text += "_sat";
      break;
  }
  for (size_t i = 0; i < instruction.operands.size(); ++i) {
    text += (i ? ", " : " ") + ToText(instruction.operands[i]);
  }
  return text;
}

std::string RangeToText(OperandType type, uint32_t id, uint32_t first, uint32_t last) {
  return RegisterName(type) + std::to_string(id) + "[" + std::to_string(first) + ":" +
         (last == dxbc::kUnboundedRange ? "*" : std::to_string(last)) + "]";
}

}  // namespace compat
