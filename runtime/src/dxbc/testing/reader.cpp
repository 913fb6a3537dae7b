/*
 * Turns shader words back into instructions and prints them as text. ReadInstructions cuts the
 * code by the length each instruction gives, reads the operands through a WordReader bounded to
 * that length, and stops at the first instruction it cannot read. For the text, operands are
 * described to compat::ToText, with ReadPositions deciding which positions of a source matter.
 * Declarations take a separate path that shows their control bits and remaining words.
 */
#include "reader.h"

#include <orvane/dxbc/operand.h>

#include <fmt/format.h>

#include <bit>

namespace orvane::graphics::dxbc {

namespace {

constexpr char kLetters[] = "xyzw";

// Reads words one after the other; past the end it gives zeros and remembers it.
class WordReader {
 public:
  explicit WordReader(std::span<const uint32_t> words) : words_(words) {}

  // Callers can read a whole operand without checking each word, because the flag stays set and
  // ReadInstructions looks at it once at the end.
  uint32_t Next() {
    if (position_ < words_.size()) return words_[position_++];
    is_past_end_ = true;
    return 0;
  }
  std::vector<uint32_t> Rest() {
    std::vector<uint32_t> rest(words_.begin() + static_cast<std::ptrdiff_t>(position_),
                               words_.end());
    position_ = words_.size();
    return rest;
  }
  bool is_past_end() const { return is_past_end_; }

 private:
  std::span<const uint32_t> words_;
  size_t position_ = 0;
  bool is_past_end_ = false;
};

// Takes words strictly in the order operand token, optional modifier, then either immediate values
// or indices. An error is only noted and reading goes on; the caller then drops the instruction.
ReadOperand ReadOneOperand(WordReader& reader, std::string& error) {
  ReadOperand operand;
  const uint32_t token = reader.Next();
  operand.type = static_cast<OperandType>(token >> ::dxbc::kOperandTypeShift & 0xFF);
  const auto count = static_cast<::dxbc::ComponentCount>(token & 3);
  operand.component_count = count == ::dxbc::ComponentCount::kFour  ? 4
                            : count == ::dxbc::ComponentCount::kOne ? 1
                                                                    : 0;
  if (operand.component_count == 4) {
    operand.selection =
        static_cast<::dxbc::SelectionMode>(token >> ::dxbc::kSelectionModeShift & 3);
    operand.components = token >> ::dxbc::kSelectionShift & 0xFF;
    // The field is as wide as a swizzle, four times two bits; a mask uses four bits of it and a
    // single component two.
    if (operand.selection == ::dxbc::SelectionMode::kMask) operand.components &= 0xF;
    if (operand.selection == ::dxbc::SelectionMode::kSelectOne) operand.components &= 3;
  }
  if (token & ::dxbc::kExtendedBit) {
    const uint32_t extension = reader.Next();
    const uint32_t modifier = extension >> ::dxbc::kModifierShift & 0xFF;
    if ((extension & 0x3F) != ::dxbc::kModifierExtension || modifier > 3) {
      error = "an operand has an unknown extension";
    }
    // The modifier works as two bits: 1 negates, 2 takes the absolute value and 3 does both.
    operand.negate = modifier & 1;
    operand.abs = modifier & 2;
  }
  if (operand.type == OperandType::kImmediate32) {
    if (operand.component_count == 4) {
      for (uint32_t& value : operand.immediate) value = reader.Next();
    } else {
      // One word follows, copied to all four slots so that it can be looked up at any position.
      operand.immediate.fill(reader.Next());
    }
    return operand;
  }
  const uint32_t dimension = token >> ::dxbc::kIndexDimensionShift & 3;
  for (uint32_t i = 0; i < dimension; ++i) {
    const auto representation = static_cast<::dxbc::IndexRepresentation>(
        token >> (::dxbc::kIndexRepresentationShift + ::dxbc::kIndexRepresentationBits * i) & 7);
    ReadIndex& index = operand.indices.emplace_back();
    // An index can have a constant part, a register part or both. With both, the constant comes
    // first in the words.
    if (representation != ::dxbc::IndexRepresentation::kRelative) index.immediate = reader.Next();
    if (representation != ::dxbc::IndexRepresentation::kImmediate32) {
      // One component of a temporary register.
      const uint32_t nested = reader.Next();
      // The mask ignores the two bits that choose the component, so any of the four passes.
      if ((nested & ~0x30u) != 0x0010000A) error = "an index is relative to something else";
      index.is_relative = true;
      index.component = nested >> ::dxbc::kSelectionShift & 3;
      index.temp = reader.Next();
    }
  }
  return operand;
}

compat::ShaderOperand Describe(const ReadOperand& operand) {
  return {.type = operand.type,
          .indices = operand.indices,
          .absolute = operand.abs,
          .negate = operand.negate};
}

compat::ShaderOperand DescribeDest(const ReadOperand& dest) {
  compat::ShaderOperand description = Describe(dest);
  // The components of a destination are a mask, so 0b0101 gives xz.
  for (uint32_t i = 0; i < 4 && dest.component_count == 4; ++i) {
    if (dest.components >> i & 1) description.components += kLetters[i];
  }
  return description;
}

// Moves and these stores only carry bits, so the opcode does not tell how to print an immediate.
// Otherwise bit n of integer_sources answers for source n.
compat::ShaderNumbers NumbersOf(const ReadInstruction& instruction, size_t source) {
  switch (instruction.opcode) {
    case Opcode::kMov:
    case Opcode::kMovC:
    case Opcode::kStoreUavTyped:
    case Opcode::kStoreRaw:
      return compat::ShaderNumbers::kUnknown;
    default:
      return instruction.info().integer_sources >> source & 1 ? compat::ShaderNumbers::kIntegers
                                                              : compat::ShaderNumbers::kFloats;
  }
}

// Lists just the components that are read, in the order of their positions. With a destination
// mask of yw, an addition that has a source swizzle of 0x1B (wzyx) shows it as zx.
compat::ShaderOperand DescribeSource(const ReadInstruction& instruction, size_t number) {
  const ReadOperand& source = instruction.sources[number];
  compat::ShaderOperand description = Describe(source);
  description.numbers = NumbersOf(instruction, number);
  for (uint32_t i = 0; i < 4; ++i) {
    if (!(instruction.ReadPositions(number) >> i & 1)) continue;
    description.values.push_back(source.immediate[i]);
    if (source.component_count == 4) description.components += kLetters[source.component_at(i)];
  }
  return description;
}

std::string DeclarationText(const ReadInstruction& instruction) {
  std::string text = instruction.info().name;
  const uint32_t control = instruction.control();
  const auto append = [&text](const auto& value) { text += fmt::format(" {}", value); };
  switch (instruction.opcode) {
    case Opcode::kCustomData:
      if (control == static_cast<uint32_t>(::dxbc::CustomDataClass::kComment)) {
        return fmt::format("// {}", reinterpret_cast<const char*>(instruction.words.data()));
      }
      // Counted in rows of four words, so 8 words print 2.
      return fmt::format("dcl_immediateConstantBuffer {}", instruction.words.size() / 4);
    case Opcode::kDclGlobalFlags:
      // Shifted back so that the flags show where they stand in the token.
      text += fmt::format(" 0x{:X}", control << ::dxbc::kControlShift);
      break;
    case Opcode::kDclInputPs:
    case Opcode::kDclInputPsSiv: {
      static constexpr const char* kModes[] = {"undefined",
                                               "constant",
                                               "linear",
                                               "linearCentroid",
                                               "linearNoPerspective",
                                               "linearNoPerspectiveCentroid",
                                               "linearSample",
                                               "linearNoPerspectiveSample"};
      append(kModes[control & 7]);
      break;
    }
    default:
      if (control) append(control);
      break;
  }
  for (const ReadOperand& dest : instruction.dests) append(compat::ToText(DescribeDest(dest)));
  for (const ReadOperand& range : instruction.sources) {
    // A range is known by its three indices; other source operands are left out of the text.
    if (range.indices.size() != 3) continue;
    append(compat::RangeToText(range.type, range.indices[0].immediate, range.indices[1].immediate,
                               range.indices[2].immediate));
  }
  for (const uint32_t word : instruction.words) {
    // Small words are printed in decimal and larger ones in hexadecimal: 65535 stays, 65536
    // becomes 0x10000.
    append(word < 65536 ? fmt::format("{}", word) : fmt::format("0x{:X}", word));
  }
  return text;
}

}  // namespace

// A swizzle holds two bits for each position, from the lowest up. With a single selected
// component, every position gets the same one.
uint32_t ReadOperand::component_at(uint32_t position) const {
  return selection == ::dxbc::SelectionMode::kSwizzle ? components >> (2 * position) & 3
                                                      : components;
}

// Repeated components set the same bit, so a swizzle of 0x50 (xxyy) gives 0b0011.
uint32_t ReadOperand::named_components() const {
  if (component_count == 0) return 0;
  if (component_count == 1) return 1;
  uint32_t named = 0;
  for (uint32_t i = 0; i < 4; ++i) named |= 1u << component_at(i);
  return named;
}

uint32_t ReadInstruction::ReadPositions(size_t source) const {
  const ReadOperand& operand = sources[source];
  // An immediate goes past this test, whatever its selection bits say, and is judged by its
  // component count below.
  if (operand.type != OperandType::kImmediate32 &&
      operand.selection == ::dxbc::SelectionMode::kSelectOne) {
    return 0b0001;
  }
  if (operand.component_count != 4) return 0b0001;
  switch (opcode) {
    case Opcode::kDp2:
      return 0b0011;
    case Opcode::kDp3:
      return 0b0111;
    case Opcode::kDp4:
      return 0b1111;
    case Opcode::kStoreUavTyped:
    case Opcode::kStoreRaw:
      // Source 1 is the value and follows the write mask; of the address only the first position
      // is read.
      return source == 1 ? dests[0].components : 0b0001;
    // For the resource, a typed load reads the positions in its mask, while for a raw load only
    // the number of bits matters: a mask of 0b1010 has two, which gives 0b0011.
    case Opcode::kLdUavTyped:
    case Opcode::kLdRaw:
      // Nothing tells how many components the address has, but these only know buffers.
      return source == 0                ? 0b0001
             : opcode == Opcode::kLdRaw ? (1u << std::popcount(dests[0].components)) - 1
                                        : dests[0].components;
    case Opcode::kLd:
    case Opcode::kLdMs:
    case Opcode::kSampleL:
    case Opcode::kSampleD:
    case Opcode::kLod:
      // The destination narrows nothing here: a swizzled source counts as read in full, even where
      // the resource needs fewer coordinates.
      return 0b1111;
    default:
      break;
  }
  // Component-wise instructions read the positions they write. Two destinations with masks x and
  // yz give 0b0111, and one without components adds nothing. If the mask stays empty, as with no
  // destination at all, the first position is read.
  uint32_t mask = 0;
  for (const ReadOperand& dest : dests) {
    mask |= dest.component_count == 4 ? dest.components : dest.component_count ? 1 : 0;
  }
  return mask ? mask : 0b0001;
}

std::vector<ReadInstruction> ReadInstructions(std::span<const uint32_t> code, std::string& error) {
  std::vector<ReadInstruction> instructions;
  error.clear();
  for (size_t position = 0; position < code.size();) {
    ReadInstruction instruction;
    instruction.position = position;
    instruction.token = code[position];
    const uint32_t number = instruction.token & ::dxbc::kOpcodeMask;
    // The range is tested first, because the number is then used as an index into the table.
    if (number >= kOpcodeCount || !kOpcodeInfo[number].name) {
      error = fmt::format("{}: unknown opcode {}", position, number);
      return instructions;
    }
    instruction.opcode = static_cast<Opcode>(number);
    const bool is_custom = instruction.opcode == Opcode::kCustomData;
    // Custom data keeps its length in the second word rather than in the token. If that word is
    // missing, the 0 makes the check below fail.
    const size_t length = is_custom
                              ? (position + 1 < code.size() ? code[position + 1] : 0)
                              : instruction.token >> ::dxbc::kLengthShift & ::dxbc::kLengthMask;
    // A length of 0 would keep the loop in place and make length - 1 wrap around. Custom data
    // needs at least 2 for its token and its length word.
    if (length < (is_custom ? 2u : 1u) || length > code.size() - position) {
      error = fmt::format("{}: {} has an impossible length of {}", position,
                          instruction.info().name, length);
      return instructions;
    }

    // Bounded to this instruction, so operands that ask for too much get zeros instead of the
    // words of the next one.
    WordReader reader(code.subspan(position + 1, length - 1));
    if (is_custom) {
      reader.Next();
    } else {
      if (instruction.token & ::dxbc::kExtendedBit) {
        const uint32_t extension = reader.Next();
        if ((extension & 0x3F) != ::dxbc::kSampleControlsExtension) {
          error = "an unknown extension";
        }
      }
      const OpcodeInfo& info = instruction.info();
      for (uint32_t i = 0; i < info.dest_count; ++i) {
        instruction.dests.push_back(ReadOneOperand(reader, error));
      }
      for (uint32_t i = 0; i < info.source_count; ++i) {
        instruction.sources.push_back(ReadOneOperand(reader, error));
      }
    }
    instruction.words = reader.Rest();
    const bool is_declaration =
        instruction.info().instruction_class == InstructionClass::kDeclaration ||
        instruction.info().instruction_class == InstructionClass::kCountedDeclaration;
    // Tested first, and replaces an earlier message, since zeros read past the end may have caused
    // that one.
    if (reader.is_past_end()) {
      error = "operands that are longer than the instruction";
    } else if (!is_declaration && !instruction.words.empty()) {
      error = "words after its operands";
    }
    if (!error.empty()) {
      error = fmt::format("{}: {} has {}", position, instruction.info().name, error);
      return instructions;
    }
    instructions.push_back(std::move(instruction));
    position += length;
  }
  return instructions;
}

std::string ToText(const ReadInstruction& instruction) {
  const InstructionClass instruction_class = instruction.info().instruction_class;
  if (instruction_class == InstructionClass::kDeclaration ||
      instruction_class == InstructionClass::kCountedDeclaration) {
    return DeclarationText(instruction);
  }
  compat::ShaderInstruction description{.opcode = instruction.opcode,
                                        .name = instruction.info().name,
                                        .saturate = instruction.is_saturated(),
                                        .tests_nonzero = instruction.tests_nonzero()};
  for (const ReadOperand& dest : instruction.dests) {
    description.operands.push_back(DescribeDest(dest));
  }
  for (size_t i = 0; i < instruction.sources.size(); ++i) {
    description.operands.push_back(DescribeSource(instruction, i));
  }
  return compat::ToText(description);
}

std::vector<std::string> CodeToText(std::span<const uint32_t> code) {
  std::string error;
  std::vector<std::string> lines;
  // ReadInstructions is evaluated once, before the first pass, so the error is complete by the
  // time the loop ends and can follow the lines that were readable.
  for (const ReadInstruction& instruction : ReadInstructions(code, error)) {
    lines.push_back(ToText(instruction));
  }
  if (!error.empty()) lines.push_back("error: " + error);
  return lines;
}

}  // namespace orvane::graphics::dxbc
