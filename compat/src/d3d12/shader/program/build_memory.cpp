// Loads, stores and textures. Their operands are laid out as memory_operations.cpp reads them.
#include "program_builder.h"

#include <bit>

namespace compat::shader {

using dxbc::Opcode;
using dxbc::ResourceDimension;

// Loads have their destination first and the buffer third; stores and atomics have the buffer
// first and the values third. Both give the buffer number, the address, a count and that many
// pairs of place and component. Operands are read before StartMemory, because reading may emit
// operations of its own, which would otherwise land in the middle of this one.
void ProgramBuilder::BuildBuffer(const Instruction& instruction, Operation operation,
                                 const Operand& buffer) {
  const bool loads = operation == Operation::kLoadRaw || operation == Operation::kLoadTyped;
  const uint16_t number = BufferNumber(program_.buffers, buffer);
  const uint16_t address = Read(instruction.operands[1], 1, Kind::kInteger)[0];
  if (loads) {
    const Destination destination = Write(instruction.operands[0]);
    // A load whose result goes nowhere is left out entirely.
    if (destination.mask == 0) return;
    const size_t start = StartMemory(operation);
    Word(number);
    Word(address);
    Word(std::popcount(destination.mask));
    for (int i = 0; i < 4; ++i) {
      if (!(destination.mask >> i & 1)) continue;
      Word(WrittenPlace(destination.places[i]));
      // The pair joins a written component with the one it is loaded from. With a mask of 0b0101
      // the count is 2, and the pairs use swizzle[0] and swizzle[2].
      Word(buffer.swizzle[i]);
    }
    FinishMemory(start);
    return FinishWrite(destination, instruction.saturate);
  }
  const bool is_atomic = operation == Operation::kAtomicAnd || operation == Operation::kAtomicOr;
  // Atomics take one value and typed stores all four, whatever the operand's mask says. Only raw
  // stores follow the mask: 0b0011 gives a count of 2 and the components 0 and 1.
  const uint8_t mask = is_atomic ? 1 : operation == Operation::kStoreTyped ? 0xF : buffer.mask;
  const Places values = Read(instruction.operands[2], mask, Kind::kInteger);
  const size_t start = StartMemory(operation);
  Word(number);
  Word(address);
  Word(std::popcount(mask));
  for (int i = 0; i < 4; ++i) {
    if (!(mask >> i & 1)) continue;
    Word(values[i]);
    Word(i);
  }
  FinishMemory(start);
}

// Range, register and, for an index that is only known at run time, its place. Places are even,
// which leaves a bit to say that lanes may differ.
void ProgramBuilder::WriteBinding(const Operand& operand) {
  const Index& index = operand.indices[1];
  Word(RangeIndex(operand));
  LongWord(index.immediate);
  // Place 0 stands for no index at run time, so it must not get the kVarying bit.
  const uint16_t place = index.is_relative ? IndexPlace(index) : 0;
  Word(place && !IsUniform(place) ? place | kVarying : place);
  if (operand.index_count != 2 || operand.indices[0].is_relative) {
    Fail("a resource without a register");
  }
}

// Every texture operation has the same layout, with zeros where it has nothing to say: two
// bindings of 4 words, 4 coordinates, the level, 3 and 3 gradients and the count. That makes 20
// words, followed by two for each component, so 28 with a full mask.
void ProgramBuilder::BuildTexture(const Instruction& instruction, Operation operation) {
  const auto& operands = instruction.operands;
  const bool stores = operation == Operation::kStoreTexel;
  const bool samples = operation == Operation::kSampleLevel ||
                       operation == Operation::kSampleGradient ||
                       operation == Operation::kQueryLevel;
  const Operand& texture = stores ? operands[0] : operands[2];
  // The kind matters only for modifiers: a negated coordinate is negated as a float for sampling
  // and as an integer for texel access.
  const Places coordinates = Read(operands[1], 0xF, samples ? Kind::kFloat : Kind::kInteger);
  Places x_gradients{};
  Places y_gradients{};
  uint16_t level = 0;
  Destination destination;
  Places values{};
  if (stores) {
    values = Read(operands[2], 0xF, Kind::kInteger);
    // A store puts its values in the place of a destination, so that one loop below can write the
    // pairs for both directions.
    destination = {0xF, values};
  } else {
    destination = Write(operands[0]);
    if (destination.mask == 0) return;
  }
  if (operation == Operation::kSampleLevel) level = Read(operands[4], 1, Kind::kFloat)[0];
  if (operation == Operation::kSampleGradient) {
    x_gradients = Read(operands[4], 0xF, Kind::kFloat);
    y_gradients = Read(operands[5], 0xF, Kind::kFloat);
  }
  if (operation == Operation::kQueryLevel) {
    // This query brings no gradients of its own, so they are derived from the coordinates into
    // scratch places. Mask 7 covers the three components that the layout has room for. The
    // modifiers of the operand are handed to the derivatives as flags.
    for (Places* gradients : {&x_gradients, &y_gradients}) {
      for (int i = 0; i < 3; ++i) (*gradients)[i] = PlaceWord(NextScratch());
    }
    const Places places = ReadAsNeighbour(operands[1], 7);
    const int modifiers = operands[1].absolute * kAbsolute | operands[1].negate * kNegate;
    Emit(Operation::kDerivativeXCoarseModified, 7, x_gradients, {places}, modifiers);
    Emit(Operation::kDerivativeYCoarseModified, 7, y_gradients, {places}, modifiers);
    x_gradients = Resolve(x_gradients, 7);
    y_gradients = Resolve(y_gradients, 7);
  }
  // The sample index of a multisampled load travels in the word of the level, which no other texel
  // access fills.
  if (instruction.opcode == Opcode::kLdMs) level = Read(operands[3], 1, Kind::kInteger)[0];

  const size_t start = StartMemory(operation);
  WriteBinding(texture);
  if (samples) {
    WriteBinding(operands[3]);
  } else {
    // Keeps the words that follow in position, as a binding takes one word for the range, two for
    // the register and one for the index.
    for (int i = 0; i < 4; ++i) Word(0);
  }
  for (int i = 0; i < 4; ++i) Word(coordinates[i]);
  Word(level);
  for (int i = 0; i < 3; ++i) Word(x_gradients[i]);
  for (int i = 0; i < 3; ++i) Word(y_gradients[i]);
  Word(std::popcount(destination.mask));
  for (int i = 0; i < 4; ++i) {
    if (!(destination.mask >> i & 1)) continue;
    // Values to store were already resolved by Read, while the places of a load are still to be
    // written. The component is that of the texel: i itself for a store, chosen by the swizzle for
    // a load.
    Word(stores ? destination.places[i] : WrittenPlace(destination.places[i]));
    Word(stores ? i : texture.swizzle[i]);
  }
  FinishMemory(start);
  if (!stores) FinishWrite(destination, instruction.saturate);
}

bool ProgramBuilder::IsBuffer(const Operand& operand) {
  const uint32_t range = RangeIndex(operand);
  // RangeIndex may fail, so good_ is tested before its result is used as an index. After a failure
  // the answer is false.
  return good_ && source_.resources[range].dimension == ResourceDimension::kBuffer;
}

bool ProgramBuilder::BuildMemory(const Instruction& instruction) {
  const auto& operands = instruction.operands;
  switch (instruction.opcode) {
    case Opcode::kLdRaw:
      BuildBuffer(instruction, Operation::kLoadRaw, operands[2]);
      return true;
    case Opcode::kStoreRaw:
      BuildBuffer(instruction, Operation::kStoreRaw, operands[0]);
      return true;
    case Opcode::kAtomicAnd:
      BuildBuffer(instruction, Operation::kAtomicAnd, operands[0]);
      return true;
    case Opcode::kAtomicOr:
      BuildBuffer(instruction, Operation::kAtomicOr, operands[0]);
      return true;
    case Opcode::kLd:
    case Opcode::kLdUavTyped:
      if (IsBuffer(operands[2])) {
        BuildBuffer(instruction, Operation::kLoadTyped, operands[2]);
      } else {
        BuildTexture(instruction, Operation::kLoadTexel);
      }
      return true;
    case Opcode::kStoreUavTyped:
      if (IsBuffer(operands[0])) {
        BuildBuffer(instruction, Operation::kStoreTyped, operands[0]);
      } else {
        BuildTexture(instruction, Operation::kStoreTexel);
      }
      return true;
    case Opcode::kLdMs:
      BuildTexture(instruction, Operation::kLoadTexel);
      return true;
    case Opcode::kSampleL:
      BuildTexture(instruction, Operation::kSampleLevel);
      return true;
    case Opcode::kSampleD:
      BuildTexture(instruction, Operation::kSampleGradient);
      return true;
    case Opcode::kLod:
      BuildTexture(instruction, Operation::kQueryLevel);
      return true;
    case Opcode::kEmitStream:
    case Opcode::kCutStream: {
      // Only stream 0 of a geometry shader is accepted. Both operations are written without any
      // operands.
      if (source_.type != dxbc::ProgramType::kGeometry || operands[0].indices[0].immediate != 0) {
        Fail("a vertex stream that does not exist");
        return true;
      }
      const size_t start =
          StartMemory(instruction.opcode == Opcode::kEmitStream ? Operation::kEmitVertex
                                                                : Operation::kCutStrip);
      FinishMemory(start);
      return true;
    }
    default:
      return false;
  }
}

}  // namespace compat::shader
