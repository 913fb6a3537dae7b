/*
 * Turns a readable description of a shader into its 32-bit microcode words. Registers, arithmetic
 * halves and fetches are packed into three-word slots, while control-flow entries carry such slots
 * in blocks and name their targets by label. Program joins it all: it splits long blocks, numbers
 * the instructions, resolves labels and slot addresses, and writes the control flow in front of
 * the slots. Fields are mostly ORed into words that start as zero, so two fields must not claim
 * the same bits unless one is cleared first. Modifiers such as IfPredicate return changed copies
 * and patch bits that are already encoded. Whatever fails a check throws std::logic_error.
 */
#include "microcode_assembler.h"

#include <orvane/platform/string_buffer.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <stdexcept>

namespace orvane::graphics::ucode {

namespace {

void Require(bool condition, const char* what) {
  if (!condition) throw std::logic_error(what);
}

// The value as a field of a word; negative ones in two's complement.
uint32_t Field(int64_t value, uint32_t first_bit, uint32_t bit_count) {
  // Accepts both signed and unsigned readings of the field: five bits take -16 to 31, and -1 is
  // stored as 31. The 64-bit parameter keeps a large uint32_t positive, so it fails the check
  // instead of passing as a negative number.
  const int64_t end = int64_t{1} << bit_count;
  Require(value < end && value >= -end / 2, "The value is too large for its field");
  return static_cast<uint32_t>(value & (end - 1)) << first_bit;
}

template <typename Enum>
uint32_t EnumField(Enum value, uint32_t first_bit, uint32_t bit_count) {
  return Field(static_cast<uint32_t>(value), first_bit, bit_count);
}

uint32_t FractionField(float value, float unit, uint32_t first_bit, uint32_t bit_count) {
  // Counts the value in units: a bias of 1.5 in sixteenths is 24 steps, and an offset of -1.5 in
  // halves is -3, stored in five bits as 29.
  const float steps = value / unit;
  Require(std::trunc(steps) == steps, "The value lies between two steps");
  // Stricter than the check in Field, which would let the upper half of the range through, where a
  // signed field reads as negative. Seven bits end at 63 steps here. The lower end is left to
  // Field.
  Require(steps < static_cast<float>(1 << (bit_count - 1)), "The value is too large for its field");
  return Field(static_cast<int64_t>(steps), first_bit, bit_count);
}

// The component that a source has at a position.
uint32_t GetComponent(const Register& source, size_t position) {
  // Positions past the end take the last letter, so "xy" gives y at positions 2 and 3. An empty
  // string has no last letter, and size() - 1 would wrap around.
  Require(!source.components.empty(), "A source needs components");
  const size_t component = std::string_view("xyzw").find(
      source.components[std::min(position, source.components.size() - 1)]);
  Require(component != std::string_view::npos, "A source has the components x, y, z and w");
  return static_cast<uint32_t>(component);
}

// What arithmetic writes: components, and constants in their place.
struct WriteMasks {
  // Bit i stands for component i. GetWriteMasks sets it in one of the three masks at most.
  uint32_t components = 0;
  uint32_t zeros = 0;
  uint32_t ones = 0;
};

WriteMasks GetWriteMasks(const Register& destination) {
  // Also keeps the index into "xyzw" below within its letters.
  Require(destination.components.size() <= 4, "A destination has four components");
  WriteMasks masks;
  for (uint32_t i = 0; i < destination.components.size(); ++i) {
    const char letter = destination.components[i];
    if (letter == '_') continue;
    // The reference picks the mask that the letter belongs to. Comparing its address afterwards
    // limits the check of the place to real components, as 0 and 1 may stand anywhere. "x_1" gives
    // components 0b0001 and ones 0b0100.
    uint32_t& mask = letter == '0' ? masks.zeros : letter == '1' ? masks.ones : masks.components;
    Require(&mask != &masks.components || letter == "xyzw"[i],
            "Arithmetic writes components in their place");
    mask |= 1u << i;
  }
  Require(destination.kind == Register::Kind::kExport || !(masks.zeros | masks.ones),
          "Only exports write constants");
  return masks;
}

uint32_t GetFetchSwizzle(const Register& destination) {
  uint32_t swizzle = 0;
  for (uint32_t i = 0; i < 4; ++i) {
    const char letter = i < destination.components.size() ? destination.components[i] : '_';
    // The place in this string is the encoded value: 0 to 3 for components, 4 and 5 for the
    // constants, 7 for nothing written. The '?' fills place 6 so that '_' lands on 7. With three
    // bits for each component, "xyz1" becomes 0xA88. Missing letters count as '_'.
    const size_t select = std::string_view("xyzw01?_").find(letter);
    Require(select != std::string_view::npos, "Fetches write x, y, z, w, 0, 1 or nothing");
    swizzle |= static_cast<uint32_t>(select) << 3 * i;
  }
  return swizzle;
}

uint32_t IsLoopIndexed(const Register& temporary) {
  // Callers rely on these checks as much as on the result, which is 0 or 1, ready to be shifted
  // into place.
  Require(temporary.kind == Register::Kind::kTemporary, "Only temporary registers fit here");
  Require(temporary.addressing != AddressingMode::kAddressRegister, "Only constants take a0");
  return temporary.addressing == AddressingMode::kLoopIndex;
}

// The operands of both halves, in the places that the instruction has for them.
class AluOperands {
 public:
  void SetSource(uint32_t number, const Register& source, const std::array<uint32_t, 4>& slots) {
    Require(source.kind != Register::Kind::kExport, "Exports cannot be read");
    // Sources count from 1, and the first one lies highest: its byte starts at bit 16, the second
    // one's at 8, the third one's at 0. The same shift serves the register byte in the third word
    // and the swizzle in the second.
    const uint32_t shift = 8 * (3 - number);
    uint32_t byte = source.index;
    if (source.kind == Register::Kind::kTemporary) {
      Require(source.index < 64, "There are 64 temporary registers");
      // An index below 64 leaves bits 6 and 7 of the byte free for the loop index and the absolute
      // value. Constants need all eight bits for their index, so their modifiers go to shared bits
      // elsewhere.
      byte |= IsLoopIndexed(source) << 6 | uint32_t{source.is_absolute_value} << 7;
      words_[2] |= 1u << (32 - number);
    } else {
      // Has to come before the absolute value, because it counts the constant and
      // SetConstantAbsoluteValue looks at that count.
      SetConstantAddressing(number, source.addressing);
      SetConstantAbsoluteValue(source.is_absolute_value);
    }
    words_[2] |= Field(byte, shift, 8);
    // Components are stored relative to their own position, modulo 4, so that xyzw becomes 0. For
    // wzyx the differences are 3, 1, 3 and 1, which gives 0x77. Unsigned wrap-around does no harm,
    // since only the lowest two bits stay.
    for (uint32_t i = 0; i < 4; ++i) words_[1] |= ((slots[i] - i) & 3) << (shift + 2 * i);
    words_[1] |= uint32_t{source.is_negated} << (27 - number);
  }

  // The register lies in the bits that the constant leaves free.
  void SetConstantAndRegister(const Register& constant, const Register& temporary) {
    Require(constant.kind == Register::Kind::kConstant, "The first operand is a constant");
    Require(!IsLoopIndexed(temporary) && temporary.index < 64, "The second operand is a register");
    // There is one negation bit for the third source and no separate place for the register's
    // modifiers.
    Require(constant.is_negated == temporary.is_negated &&
                constant.is_absolute_value == temporary.is_absolute_value,
            "Both operands have the same modifiers");
    SetConstantAddressing(3, constant.addressing);
    SetConstantAbsoluteValue(constant.is_absolute_value);
    // The constant takes the byte of the third source, so the register's index is spread over
    // three places: bit 0 goes to the lowest bit of the scalar opcode, bit 1 to the bit that
    // otherwise marks a temporary third source, and bits 2 to 5 to the middle of the swizzle.
    // Register 13 gives 1, 0 and 3.
    words_[0] |= (temporary.index & 1) << 26;
    // The register's component takes the first place of the swizzle and the constant's the last.
    // Adding 1 is the same as subtracting position 3 modulo 4, so w becomes 0.
    words_[1] |= GetComponent(temporary, 0) | (temporary.index >> 2) << 2 |
                 ((GetComponent(constant, 0) + 1) & 3) << 6 | uint32_t{constant.is_negated} << 24;
    words_[2] |= Field(constant.index, 0, 8) | (temporary.index >> 1 & 1) << 29;
  }

  const MicrocodeSlot& words() const { return words_; }

 private:
  // The first constant has a bit of its own, all others share one.
  void SetConstantAddressing(uint32_t source, AddressingMode addressing) {
    // First means first in the order of the calls, not source 1: with a temporary in source 1 and
    // a constant in source 2, the latter gets bit 31. Operands therefore have to be set in
    // ascending order.
    const bool is_first = constant_count_++ == 0;
    const bool is_relative = addressing != AddressingMode::kStatic;
    // The count already includes this constant. At the third one, bit 30 holds what the second one
    // chose, and both have to agree because they share it.
    Require(constant_count_ < 3 || (words_[1] >> 30 & 1) == is_relative,
            "The second and the third constant are both relative or both not");
    words_[1] |= uint32_t{is_relative} << (is_first ? 31 : 30);
    if (!is_relative) return;
    // A single bit chooses between a0 and aL for the whole instruction, so C(1).a0() and C(2).aL()
    // cannot be combined. Static constants have returned above and do not matter here.
    Require(!relative_source_ || addressing == relative_addressing_,
            "All relative constants use the same address");
    relative_source_ = source;
    relative_addressing_ = addressing;
    words_[1] |= uint32_t{addressing == AddressingMode::kAddressRegister} << 29;
  }

  void SetConstantAbsoluteValue(bool is_absolute_value) {
    // The first constant sets the shared bit, and later ones have to match it.
    Require(constant_count_ == 1 || (words_[0] >> 7 & 1) == is_absolute_value,
            "All constants take their absolute value or none does");
    words_[0] |= uint32_t{is_absolute_value} << 7;
  }

  // Starts as zero, as the setters only add bits. A source must be set no more than once.
  MicrocodeSlot words_{};
  uint32_t constant_count_ = 0;
  // Zero until a relative constant appears, which works as a flag because sources count from 1.
  uint32_t relative_source_ = 0;
  AddressingMode relative_addressing_ = AddressingMode::kStatic;
};

void SetOperands(const VectorHalf& vector, const ScalarHalf& scalar, AluOperands& operands) {
  const AluScalarOpcodeInfo& info = GetAluOpcodeInfo(scalar.opcode);
  Require(vector.sources.size() <= 3, "There are three sources");
  const auto set_vector_source = [&](uint32_t number) {
    const Register& source = vector.sources[number - 1];
    operands.SetSource(number, source,
                       {GetComponent(source, 0), GetComponent(source, 1), GetComponent(source, 2),
                        GetComponent(source, 3)});
  };
  for (uint32_t number = 1; number <= 2; ++number) {
    if (number <= vector.sources.size()) {
      set_vector_source(number);
    } else {
      // Absent sources name r0 with the plain swizzle. Left at zero, they would read as constant
      // 0, since a clear bit marks a constant.
      operands.SetSource(number, R(0), {0, 1, 2, 3});
    }
  }

  // The scalar half has no operand fields of its own and reads through the third source. What may
  // go there depends on whether the vector half already uses it.
  const bool is_third_taken = vector.sources.size() == 3;
  switch (info.operands) {
    case AluScalarOperands::kNone:
      Require(scalar.sources.empty(), "The scalar operation has no sources");
      if (is_third_taken) {
        set_vector_source(3);
      } else {
        operands.SetSource(3, R(0), {0, 1, 2, 3});
      }
      break;
    case AluScalarOperands::kOne: {
      Require(scalar.sources.size() == 1, "The scalar operation has one source");
      const Register& source = scalar.sources[0];
      // The first component lies in the last place, the second one in the first.
      const uint32_t first = GetComponent(source, 0);
      // Operations with one component leave the first place at x, so a second letter has no effect
      // on them.
      const uint32_t second = info.component_count == 2 ? GetComponent(source, 1) : 0;
      if (!is_third_taken) {
        operands.SetSource(3, source, {second, 1, 2, first});
        break;
      }
      const Register& third = vector.sources[2];
      // A shared source is encoded once, so it has to deliver to the scalar half what that half
      // asks for. With C(2) as the third vector source, the scalar half can read C(2, "wx"): w
      // lies in the last place and x in the first.
      Require(source.kind == third.kind && source.index == third.index &&
                  source.addressing == third.addressing && source.is_negated == third.is_negated &&
                  source.is_absolute_value == third.is_absolute_value &&
                  GetComponent(third, 3) == first &&
                  (info.component_count < 2 || GetComponent(third, 0) == second),
              "Both halves share the third source");
      set_vector_source(3);
      break;
    }
    case AluScalarOperands::kConstantAndRegister:
      Require(scalar.sources.size() == 2, "The scalar operation has two sources");
      // The register's index occupies swizzle bits that a third vector source would need.
      Require(!is_third_taken, "Both halves share the third source");
      operands.SetConstantAndRegister(scalar.sources[0], scalar.sources[1]);
      break;
  }
}

CfInstruction MakeInstruction(CfOpcode opcode, uint32_t a = 0, uint32_t b = 0) {
  return {a, b | EnumField(opcode, 12, 4)};
}

void SetOpcode(CfInstruction& instruction, CfOpcode opcode) {
  // Clears the old opcode first, since ORing a new one over it would mix the two. The lower twelve
  // bits keep their flags.
  instruction.b = (instruction.b & 0xFFF) | EnumField(opcode, 12, 4);
}

// The three branch flags belong to word a, where targets take bits 0 to 12 and loop constants bits
// 16 to 20. kPredicateClean belongs to word b.
constexpr uint32_t kUnconditionalBranch = 1u << 13;
constexpr uint32_t kPredicatedBranch = 1u << 14;
constexpr uint32_t kPredicatedBreak = 1u << 21;
constexpr uint32_t kPredicateClean = 1u << 9;
constexpr size_t kExecLength = 6;

// Longer blocks than one exec holds become several.
std::vector<ControlFlow> SplitBlocks(std::vector<ControlFlow> control_flow) {
  std::vector<ControlFlow> result;
  for (ControlFlow& entry : control_flow) {
    const CfOpcode opcode = entry.instruction.opcode();
    while (entry.block.size() > kExecLength) {
      // The pieces split off are plain execs, which would run whatever the condition is, so
      // conditional ones cannot be split.
      Require(opcode == CfOpcode::kExec || opcode == CfOpcode::kExecEnd,
              "A conditional exec holds six instructions");
      const auto end = entry.block.begin() + kExecLength;
      // The remainder keeps the original entry, so an ExecEnd of 14 instructions becomes two execs
      // of six and an ExecEnd of two, and the program ends only after the last. Blocks of up to
      // six, even empty ones, pass unchanged.
      result.push_back(Exec({entry.block.begin(), end}));
      entry.block.erase(entry.block.begin(), end);
    }
    result.push_back(std::move(entry));
  }
  return result;
}

}  // namespace

Register Register::operator-() const {
  Register result = *this;
  // Toggles, so that negating twice gives the original back.
  result.is_negated = !is_negated;
  return result;
}

Register Register::WithAddressing(AddressingMode mode) const {
  Register result = *this;
  result.addressing = mode;
  return result;
}

Register R(uint32_t index, std::string_view components) {
  return {Register::Kind::kTemporary, index, std::string(components)};
}

Register C(uint32_t index, std::string_view components) {
  return {Register::Kind::kConstant, index, std::string(components)};
}

Register Export(uint32_t index, std::string_view components) {
  return {Register::Kind::kExport, index, std::string(components)};
}

Register Abs(Register source) {
  source.is_absolute_value = true;
  return source;
}

Instruction Instruction::IfPredicate(bool condition) const {
  Instruction result = *this;
  // Fetches and arithmetic keep the predicate in different places: fetches in the top bits of
  // their second and third words, arithmetic in bits 28 and 27 of the second. The encoders leave
  // these bits clear.
  if (is_fetch) {
    result.words[1] |= 1u << 31;
    result.words[2] |= uint32_t{condition} << 31;
  } else {
    result.words[1] |= 1u << 28 | uint32_t{condition} << 27;
  }
  return result;
}

Instruction Instruction::Serialize() const {
  Instruction result = *this;
  // Not part of the instruction's own words. Program puts it into the exec that holds the
  // instruction.
  result.is_serialized = true;
  return result;
}

// Arithmetic.

VectorHalf Vector(AluVectorOpcode opcode, Register destination, std::vector<Register> sources) {
  return {opcode, std::move(destination), std::move(sources)};
}

VectorHalf VectorHalf::Saturate() const {
  VectorHalf result = *this;
  // Each half has a clamp of its own, so one can saturate without the other.
  result.is_clamped = true;
  return result;
}

ScalarHalf Scalar(AluScalarOpcode opcode, Register destination, std::vector<Register> sources) {
  return {opcode, std::move(destination), std::move(sources)};
}

ScalarHalf ScalarHalf::Saturate() const {
  ScalarHalf result = *this;
  result.is_clamped = true;
  return result;
}

Instruction Alu(const VectorHalf& vector, const ScalarHalf& scalar) {
  AluOperands operands;
  SetOperands(vector, scalar, operands);
  MicrocodeSlot words = operands.words();
  uint32_t scalar_opcode = static_cast<uint32_t>(scalar.opcode);
  if (GetAluOpcodeInfo(scalar.opcode).operands == AluScalarOperands::kConstantAndRegister) {
    // Bit 26 already holds the lowest bit of the register's index. An odd opcode would set it as
    // well and turn an even register into the next odd one.
    scalar_opcode &= ~1u;  // The register decides which of the two it is.
  }
  words[0] |= Field(scalar_opcode, 26, 6);
  words[2] |= EnumField(vector.opcode, 24, 5);
  words[0] |= uint32_t{vector.is_clamped} << 24 | uint32_t{scalar.is_clamped} << 25;

  WriteMasks vector_masks = GetWriteMasks(vector.destination);
  WriteMasks scalar_masks = GetWriteMasks(scalar.destination);
  const bool vector_exports = vector.destination.kind == Register::Kind::kExport;
  const bool scalar_exports = scalar.destination.kind == Register::Kind::kExport;
  if (vector_exports || scalar_exports) {
    // A half that writes nothing may name anything.
    const Register& destination = vector_exports ? vector.destination : scalar.destination;
    Require((vector_exports || vector.destination.components.empty()) &&
                (scalar_exports || scalar.destination.components.empty()),
            "Both halves export or none does");
    Require(
        !vector_exports || !scalar_exports || vector.destination.index == scalar.destination.index,
        "Both halves export to the same register");
    const uint32_t ones = vector_masks.ones | scalar_masks.ones;
    const uint32_t zeros = vector_masks.zeros | scalar_masks.zeros;
    const uint32_t written = vector_masks.components | scalar_masks.components | ones;
    // A component marked in both masks is exported as 1, so an overlap of real components would
    // lose both values.
    Require(!(vector_masks.components & scalar_masks.components),
            "Both halves export the same component");
    // One bit covers the zeros of the whole register: it turns every component that is in neither
    // mask into 0. A component that should stay unwritten cannot be told apart from these.
    Require(!zeros || (written | zeros) == 0b1111, "Zeros fill all that is not written");
    // Position("xy01") ends up with 0b1011 for the vector half and 0b1000 for the scalar half, and
    // with bit 14 set for the zero in z.
    vector_masks.components |= ones;
    scalar_masks.components |= ones;
    words[0] |= Field(destination.index, 0, 6) | uint32_t{zeros != 0} << 14 | 1u << 15;
  } else {
    // Without an export, each half has a destination of its own, and bit 14 is the loop index of
    // the scalar one instead of the flag for zeros. IsLoopIndexed also rejects constants as
    // destinations.
    words[0] |= Field(vector.destination.index, 0, 6) | IsLoopIndexed(vector.destination) << 6 |
                Field(scalar.destination.index, 8, 6) | IsLoopIndexed(scalar.destination) << 14;
  }
  words[0] |= vector_masks.components << 16 | scalar_masks.components << 20;
  return {words};
}

// Fetches.

Instruction VertexFetch(const Register& destination, const Register& index, uint32_t fetch_constant,
                        const VertexFetchOptions& options) {
  // The lowest five bits, where SetTextureState puts its opcode, stay zero. The fetch constant is
  // split into a group of three and a place within it: slot 95 becomes 31 and 2, and slot 96 no
  // longer fits. The offset ends at bit 30 of the last word, which keeps bit 31 free for the
  // predicate.
  return {{Field(index.index, 5, 6) | IsLoopIndexed(index) << 11 | Field(destination.index, 12, 6) |
               IsLoopIndexed(destination) << 18 | Field(fetch_constant / 3, 20, 5) |
               (fetch_constant % 3) << 25 | Field(options.prefetch_count, 27, 3) |
               GetComponent(index, 0) << 30,
           GetFetchSwizzle(destination) | uint32_t{options.is_signed} << 12 |
               uint32_t{options.is_integer} << 13 | uint32_t{options.signed_rf_mode} << 14 |
               uint32_t{options.is_index_rounded} << 15 | EnumField(options.format, 16, 6) |
               Field(options.exp_adjust, 24, 6),
           Field(options.stride, 0, 8) | Field(options.offset, 8, 23)},
          true};
}

Instruction MiniVertexFetch(const Register& destination, uint32_t fetch_constant,
                            const VertexFetchOptions& options) {
  // The index register only fills its field; bit 30 is what marks the fetch as a mini fetch.
  Instruction result = VertexFetch(destination, R(0), fetch_constant, options);
  result.words[1] |= 1u << 30;
  return result;
}

Instruction TextureFetch(FetchOpcode opcode, const Register& destination,
                         const Register& coordinates, uint32_t fetch_constant,
                         const TextureFetchOptions& options) {
  // Supplies the opcode and the coordinates in the first word. The other two words are still zero,
  // so they are assigned as a whole below. Unlike in vertex fetches, the fetch constant is a plain
  // number from 0 to 31.
  Instruction result = SetTextureState(opcode, coordinates);
  result.words[0] |= Field(destination.index, 12, 6) | IsLoopIndexed(destination) << 18 |
                     uint32_t{options.fetch_valid_only} << 19 | Field(fetch_constant, 20, 5) |
                     uint32_t{options.unnormalized_coordinates} << 25;
  result.words[1] =
      GetFetchSwizzle(destination) | EnumField(options.mag_filter, 12, 2) |
      EnumField(options.min_filter, 14, 2) | EnumField(options.mip_filter, 16, 2) |
      EnumField(options.aniso_filter, 18, 3) | EnumField(options.vol_mag_filter, 24, 2) |
      EnumField(options.vol_min_filter, 26, 2) | uint32_t{options.use_computed_lod} << 28 |
      uint32_t{options.use_register_lod} << 29;
  result.words[2] =
      uint32_t{options.use_register_gradients} | FractionField(options.lod_bias, 1.0f / 16, 2, 7) |
      EnumField(options.dimension, 14, 2) | FractionField(options.offset_x, 0.5f, 16, 5) |
      FractionField(options.offset_y, 0.5f, 21, 5) | FractionField(options.offset_z, 0.5f, 26, 5);
  return result;
}

Instruction SetTextureState(FetchOpcode opcode, const Register& value) {
  // Takes three components, stored as they are and not relative to their position as in
  // arithmetic. A shorter swizzle repeats its last letter, so "x" gives xxx.
  return {{EnumField(opcode, 0, 5) | Field(value.index, 5, 6) | IsLoopIndexed(value) << 11 |
               GetComponent(value, 0) << 26 | GetComponent(value, 1) << 28 |
               GetComponent(value, 2) << 30,
           0, 0},
          true};
}

// Control flow.

ControlFlow ControlFlow::IfBool(uint32_t constant, bool condition) const {
  ControlFlow result = *this;
  CfInstruction& instruction = result.instruction;
  // An exec that already has a condition has another opcode and ends in the default case, so
  // conditions on execs cannot be combined.
  switch (instruction.opcode()) {
    case CfOpcode::kExec:
      SetOpcode(instruction, CfOpcode::kCondExecClean);
      break;
    case CfOpcode::kExecEnd:
      SetOpcode(instruction, CfOpcode::kCondExecCleanEnd);
      break;
    case CfOpcode::kCondCall:
    case CfOpcode::kCondJump:
      instruction.a &= ~kUnconditionalBranch;
      break;
    default:
      Require(false, "Only execs, calls and jumps depend on constants");
  }
  // The constant's eight bits run from 2 to 9, and kPredicateClean is the highest of them. Left
  // set by Exec, it would turn constant 5 into 133.
  instruction.b &= ~kPredicateClean;
  instruction.b |= Field(constant, 2, 8) | uint32_t{condition} << 10;
  return result;
}

ControlFlow ControlFlow::IfPredicate(bool condition) const {
  ControlFlow result = *this;
  CfInstruction& instruction = result.instruction;
  switch (instruction.opcode()) {
    case CfOpcode::kExec:
      SetOpcode(instruction, CfOpcode::kPredExec);
      break;
    case CfOpcode::kExecEnd:
      SetOpcode(instruction, CfOpcode::kPredExecEnd);
      break;
    case CfOpcode::kCondCall:
    case CfOpcode::kCondJump:
      instruction.a = (instruction.a & ~kUnconditionalBranch) | kPredicatedBranch;
      break;
    case CfOpcode::kLoopEnd:
      // The loop keeps its constant and its target; the flag lies just above the constant's five
      // bits.
      instruction.a |= kPredicatedBreak;
      break;
    default:
      Require(false, "Only execs, calls, jumps and the ends of loops depend on the predicate");
  }
  // The same bit that IfBool uses for its condition. kPredicateClean can stay here, since no
  // constant needs its place.
  instruction.b |= uint32_t{condition} << 10;
  return result;
}

ControlFlow Nop() {
  // Takes a place in the control flow like any other instruction, unlike a label.
  return {};
}

ControlFlow Exec(std::vector<Instruction> block) {
  return {MakeInstruction(CfOpcode::kExec, 0, kPredicateClean), std::move(block)};
}

ControlFlow ExecEnd(std::vector<Instruction> block) {
  return {MakeInstruction(CfOpcode::kExecEnd, 0, kPredicateClean), std::move(block)};
}

ControlFlow LoopStart(uint32_t loop_constant, std::string_view behind_the_end, bool is_repeat) {
  // The name becomes an address only in Program, so it may belong to a label that comes later. The
  // two empty members are the block and the label.
  return {MakeInstruction(CfOpcode::kLoopStart,
                          uint32_t{is_repeat} << 13 | Field(loop_constant, 16, 5)),
          {},
          {},
          std::string(behind_the_end)};
}

ControlFlow LoopEnd(uint32_t loop_constant, std::string_view behind_the_start) {
  return {MakeInstruction(CfOpcode::kLoopEnd, Field(loop_constant, 16, 5)),
          {},
          {},
          std::string(behind_the_start)};
}

ControlFlow Call(std::string_view target) {
  // Calls and jumps start out as unconditional forms of the conditional opcodes. IfBool and
  // IfPredicate clear that flag again.
  return {MakeInstruction(CfOpcode::kCondCall, kUnconditionalBranch), {}, {}, std::string(target)};
}

ControlFlow Return() {
  return {MakeInstruction(CfOpcode::kReturn)};
}

ControlFlow Jump(std::string_view target) {
  return {MakeInstruction(CfOpcode::kCondJump, kUnconditionalBranch), {}, {}, std::string(target)};
}

ControlFlow Alloc(AllocKind kind, uint32_t size) {
  return {MakeInstruction(CfOpcode::kAlloc, Field(size, 0, 3), EnumField(kind, 9, 2))};
}

ControlFlow Label(std::string_view name) {
  // Program recognises a label by its non-empty name and would count an entry without one as an
  // instruction.
  return {{}, {}, std::string(name)};
}

std::vector<uint32_t> Program(std::vector<ControlFlow> control_flow) {
  // Has to come before the labels are numbered, since every piece split off moves the instructions
  // behind it.
  control_flow = SplitBlocks(std::move(control_flow));
  std::map<std::string, uint32_t> labels;
  uint32_t index = 0;
  for (const ControlFlow& entry : control_flow) {
    // Labels take no place themselves and get the index of the next instruction. Several different
    // labels may share one index.
    if (entry.label.empty()) {
      ++index;
    } else {
      Require(labels.emplace(entry.label, index).second, "Two labels have the same name");
    }
  }

  std::vector<CfInstruction> instructions;
  std::vector<MicrocodeSlot> slots;
  // Two control-flow instructions fill three words, exactly one slot. Five of them take three
  // slots, so the first block starts at slot 3. Addresses of blocks count in slots from the start
  // of the program.
  const uint32_t first_slot = (index + 1) / 2;
  for (const ControlFlow& entry : control_flow) {
    if (!entry.label.empty()) continue;
    CfInstruction instruction = entry.instruction;
    if (!entry.target.empty()) {
      Require(labels.contains(entry.target), "The label does not exist");
      // Targets count control-flow instructions, not slots. All labels are known after the first
      // pass, so jumps forward work as well as jumps back.
      instruction.a |= Field(labels[entry.target], 0, 13);
    }
    if (instruction.is_exec()) {
      // Read before the block is appended, the number of slots so far gives the block's start. The
      // count of instructions goes into the three bits above the address.
      instruction.a |= Field(first_slot + static_cast<uint32_t>(slots.size()), 0, 12) |
                       Field(static_cast<uint32_t>(entry.block.size()), 12, 3);
      for (uint32_t i = 0; i < entry.block.size(); ++i) {
        const Instruction& executed = entry.block[i];
        // Two bits for each instruction: the lower one marks a fetch, the upper one serialization.
        // A fetch followed by a serialized arithmetic instruction gives 0b1001 from bit 16 on. Six
        // instructions end at bit 27.
        instruction.a |= (uint32_t{executed.is_fetch} | uint32_t{executed.is_serialized} << 1)
                         << (16 + 2 * i);
        slots.push_back(executed.words);
      }
    }
    instructions.push_back(instruction);
  }
  // An odd number gets an empty instruction at the end, which the loop over pairs needs and which
  // first_slot already allows for.
  instructions.resize(2 * first_slot);

  std::vector<uint32_t> words;
  for (uint32_t i = 0; i < instructions.size(); i += 2) {
    const CfInstruction& first = instructions[i];
    const CfInstruction& second = instructions[i + 1];
    // Each instruction has 48 bits: all of a and the lower 16 of b. The second one's a is split
    // between the middle and the last word. Bits of b above 15 would run into its neighbour.
    words.insert(words.end(), {first.a, first.b | second.a << 16, second.a >> 16 | second.b << 16});
  }
  // The slots keep the order in which their addresses were given out above.
  for (const MicrocodeSlot& slot : slots) words.insert(words.end(), slot.begin(), slot.end());
  return words;
}

AssembledShader::AssembledShader(ShaderType type, const std::vector<uint32_t>& words)
    : DxbcShader(type, 0, words.data(), words.size()) {
  StringBuffer buffer;
  // Runs during construction, so that tests get a shader that is already analysed. The buffer is
  // local and is dropped afterwards.
  AnalyzeUcode(buffer);
}

}  // namespace orvane::graphics::ucode
