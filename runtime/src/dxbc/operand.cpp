/*
 * Encodes instruction operands as DXBC tokens. An operand is one token, then a modifier word if a
 * source has abs or negate, then its index words. The token's index bits come from index_token and
 * the words themselves from WriteIndices, so these two and index_words must agree on which parts
 * of an index are present. Dest::Write and Src::Write return the position after the last word
 * written and do no bounds checks, so the caller provides the room; Src::length tells how much a
 * source needs.
 */
#include <orvane/dxbc/operand.h>

namespace orvane::graphics::dxbc {

namespace {

constexpr uint32_t TypeToken(OperandType type) {
  return static_cast<uint32_t>(type) << ::dxbc::kOperandTypeShift;
}

constexpr uint32_t ComponentToken(::dxbc::ComponentCount count) {
  return static_cast<uint32_t>(count);
}

constexpr uint32_t SelectionToken(::dxbc::SelectionMode mode, uint32_t selection) {
  return ComponentToken(::dxbc::ComponentCount::kFour) |
         static_cast<uint32_t>(mode) << ::dxbc::kSelectionModeShift |
         selection << ::dxbc::kSelectionShift;
}

// Subtracting one and masking clears the lowest set bit, so nothing remains if it was the sole
// one. An empty mask gives false.
constexpr bool IsSingleBit(uint32_t mask) {
  return mask && !(mask & (mask - 1));
}

}  // namespace

uint32_t Operand::index_words() const {
  uint32_t words = 0;
  for (uint32_t i = 0; i < index_dimension; ++i) {
    // A negative relative means no relative part. An immediate of zero is left out when there is a
    // relative part, so an index takes one, two or three words.
    if (index[i].relative < 0 || index[i].immediate) ++words;
    if (index[i].relative >= 0) words += 2;
  }
  return words;
}

uint32_t Operand::index_token() const {
  uint32_t token = TypeToken(type) | index_dimension << ::dxbc::kIndexDimensionShift;
  for (uint32_t i = 0; i < index_dimension; ++i) {
    const auto representation = index[i].relative < 0 ? ::dxbc::IndexRepresentation::kImmediate32
                                : index[i].immediate
                                    ? ::dxbc::IndexRepresentation::kImmediate32PlusRelative
                                    : ::dxbc::IndexRepresentation::kRelative;
    token |= static_cast<uint32_t>(representation)
             << (::dxbc::kIndexRepresentationShift + ::dxbc::kIndexRepresentationBits * i);
  }
  return token;
}

uint32_t* Operand::WriteIndices(uint32_t* out) const {
  for (uint32_t i = 0; i < index_dimension; ++i) {
    if (index[i].relative < 0 || index[i].immediate) *out++ = index[i].immediate;
    if (index[i].relative < 0) continue;
    // relative numbers single components of temps: 6 is component 2 of register 1. The first word
    // selects the component, the second holds the register.
    const auto relative = static_cast<uint32_t>(index[i].relative);
    *out++ = SelectionToken(::dxbc::SelectionMode::kSelectOne, relative % 4) |
             TypeToken(OperandType::kTemp) | 1u << ::dxbc::kIndexDimensionShift;
    *out++ = relative / 4;
  }
  return out;
}

// Depends on in_declaration for two types: a sampler has four components when declared and none
// when used, and the input coverage mask has one when declared and four when used.
uint32_t Operand::ComponentCount(OperandType type, bool in_declaration) {
  switch (type) {
    case OperandType::kLabel:
    case OperandType::kNull:
    case OperandType::kStream:
      return 0;
    case OperandType::kSampler:
      return in_declaration ? 4 : 0;
    case OperandType::kInputPrimitiveId:
    case OperandType::kOutputDepth:
    case OperandType::kOutputCoverageMask:
    case OperandType::kOutputDepthLessEqual:
    case OperandType::kOutputStencilRef:
    case OperandType::kOutputControlPointId:
    case OperandType::kInputForkInstanceId:
      return 1;
    case OperandType::kInputCoverageMask:
      return in_declaration ? 1 : 4;
    default:
      return 4;
  }
}

uint32_t Dest::effective_mask() const {
  switch (ComponentCount(type, false)) {
    case 0:
      return 0;
    case 1:
      return 1;
    default:
      return write_mask;
  }
}

uint32_t* Dest::Write(uint32_t* out, bool in_declaration) const {
  const uint32_t component_count = ComponentCount(type, in_declaration);
  uint32_t token = index_token();
  if (component_count == 1) {
    // Neither branch applies to an operand without components or to a four-component one with an
    // empty mask; such a token gets no component bits.
    token |= ComponentToken(::dxbc::ComponentCount::kOne);
  } else if (component_count == 4 && write_mask) {
    token |= SelectionToken(::dxbc::SelectionMode::kMask, write_mask);
  }
  *out++ = token;
  return WriteIndices(out);
}

// Must match what Write emits for the same component_mask and force_vector. The whole condition
// before the question mark chooses between 5 and 2. Modifiers add no word to an immediate, since
// they are folded into its value.
uint32_t Src::length(uint32_t component_mask, bool force_vector) const {
  if (type == OperandType::kImmediate32) {
    return force_vector || (component_mask && !IsSingleBit(component_mask)) ? 5 : 2;
  }
  return 1 + index_words() + (abs || negate ? 1 : 0);
}

uint32_t Src::ImmediateValue(uint32_t position, bool is_integer) const {
  uint32_t value = immediate[Swizzle(swizzle)[position]];
  if (is_integer) {
    // abs goes before negate, so having both yields the negated absolute value: -5 becomes 5, then
    // -5 again. Unsigned subtraction wraps, so 0x80000000 stays as it is without signed overflow.
    if (abs && static_cast<int32_t>(value) < 0) value = 0u - value;
    if (negate) value = 0u - value;
  } else {
    // Works on the sign bit alone, so zeros and NaNs need no special case.
    if (abs) value &= 0x7FFFFFFF;
    if (negate) value ^= 0x80000000;
  }
  return value;
}

uint32_t* Src::Write(uint32_t* out, bool is_integer, uint32_t component_mask, bool force_vector,
                     bool in_declaration) const {
  const bool is_vector = force_vector || (component_mask && !IsSingleBit(component_mask));
  // The lowest component that is read, or component 0 if the mask is empty.
  const uint32_t first = component_mask ? std::countr_zero(component_mask) : 0;

  if (type == OperandType::kImmediate32) {
    if (is_vector) {
      *out++ = SelectionToken(::dxbc::SelectionMode::kSwizzle, ::dxbc::kIdentitySwizzle) |
               TypeToken(type);
      // The values are already swizzled by ImmediateValue, hence the identity swizzle in the
      // token. Components that aren't read become zero.
      for (uint32_t i = 0; i < 4; ++i) {
        *out++ = component_mask >> i & 1 ? ImmediateValue(i, is_integer) : 0;
      }
    } else {
      *out++ = ComponentToken(::dxbc::ComponentCount::kOne) | TypeToken(type);
      *out++ = ImmediateValue(first, is_integer);
    }
    return out;
  }

  uint32_t token = index_token();
  switch (ComponentCount(type, in_declaration)) {
    case 0:
      break;
    case 1:
      // A single component has nothing else to select, so a vector read repeats component 0 in the
      // four positions.
      token |= is_vector ? SelectionToken(::dxbc::SelectionMode::kSwizzle, 0)
                         : ComponentToken(::dxbc::ComponentCount::kOne);
      break;
    default:
      if (is_vector) {
        // Positions that are not read repeat the first one that is.
        uint32_t written_swizzle = 0;
        for (uint32_t i = 0; i < 4; ++i) {
          // Two bits per position. With mask 0b0110 and an identity swizzle, first is 1 and the
          // positions read 1, 1, 2, 1, which packs to 0x65.
          written_swizzle |= Swizzle(swizzle)[component_mask >> i & 1 ? i : first] << (2 * i);
        }
        token |= SelectionToken(::dxbc::SelectionMode::kSwizzle, written_swizzle);
      } else {
        token |= SelectionToken(::dxbc::SelectionMode::kSelectOne, Swizzle(swizzle)[first]);
      }
      break;
  }
  const bool has_modifier = abs || negate;
  *out++ = token | (has_modifier ? ::dxbc::kExtendedBit : 0);
  // The extended bit announces this word, so it has to come between the token and the indices.
  if (has_modifier) {
    const auto modifier = abs && negate ? ::dxbc::OperandModifier::kAbsoluteNegate
                          : abs         ? ::dxbc::OperandModifier::kAbsolute
                                        : ::dxbc::OperandModifier::kNegate;
    *out++ = ::dxbc::kModifierExtension | static_cast<uint32_t>(modifier) << ::dxbc::kModifierShift;
  }
  return WriteIndices(out);
}

}  // namespace orvane::graphics::dxbc
