// Registers, constants and arrays as the places that operations read and write.
#include "d3d12/shader/engine/execution.h"
#include "program_builder.h"

#include <bit>

namespace compat::shader {

using dxbc::OperandType;

// The result is indexed by the component of the mask, not by the swizzled one: for mask 0b0010 the
// place is in [1]. Components outside the mask must not be used, as they may be 0. The kind
// matters only if the operand has modifiers.
ProgramBuilder::Places ProgramBuilder::Read(const Operand& operand, uint8_t mask, Kind kind) {
  const Places places = ReadUnmodified(operand, mask);
  return operand.IsModified() ? Modify(operand, mask, places, kind) : Resolve(places, mask);
}

ProgramBuilder::Places ProgramBuilder::ReadUnmodified(const Operand& operand, uint8_t mask) {
  Places places{};
  switch (operand.type) {
    case OperandType::kImmediate32:
      for (int i = 0; i < 4; ++i) {
        if (mask >> i & 1) places[i] = ImmediatePlace(operand.immediate[operand.swizzle[i]]);
      }
      return places;
    case OperandType::kConstantBuffer:
    case OperandType::kImmediateConstantBuffer:
      return ReadConstants(operand, mask);
    case OperandType::kIndexableTemp:
      return ReadIndexed(operand, mask);
    default: {
      // A first index known only at run time selects a vertex, which FindRegister could not turn
      // into one fixed place.
      if (operand.index_count == 2 && operand.indices[0].is_relative) {
        return ReadVertex(operand, mask);
      }
      const Place first = FindRegister(operand);
      for (int i = 0; i < 4; ++i) {
        if (mask >> i & 1) places[i] = Resolve(PlaceWord(first + operand.swizzle[i]));
      }
      return places;
    }
  }
}

// A fixed vector becomes a constant place without any code. A vector chosen at run time needs a
// load, and if its index is uniform that load moves to uniform_code, with its results in uniforms
// instead of scratch places.
ProgramBuilder::Places ProgramBuilder::ReadConstants(const Operand& operand, uint8_t mask) {
  uint16_t buffer;
  if (operand.type == OperandType::kConstantBuffer) {
    if (operand.index_count != 3) {
      Fail("a constant buffer without a vector");
      return {};
    }
    buffer = BufferNumber(program_.constant_buffers, operand);
  } else {
    buffer = Program::kImmediateBuffer;
  }
  // The vector is the last index. The check for a count of 0 keeps the subtraction from wrapping
  // around.
  const Index& vector = operand.indices[operand.index_count ? operand.index_count - 1 : 0];
  Places places{};
  if (!vector.is_relative) {
    for (int i = 0; i < 4; ++i) {
      if (!(mask >> i & 1)) continue;
      // Vector 5 with swizzle y is constant 5 * 4 + 1 = 21. Vectors from kMaxVectors on read as 0.
      places[i] = vector.immediate < kMaxVectors
                      ? ConstantPlace(buffer, vector.immediate * 4 + operand.swizzle[i])
                      : ImmediatePlace(0);
    }
    return places;
  }
  const uint16_t index_place = IndexPlace(vector);
  const size_t start = StartMemory(Operation::kLoadConstant);
  Word(buffer);
  Word(index_place);
  LongWord(vector.immediate);
  Word(std::popcount(mask));
  // Decided once for the whole load, since all its components have to end up on the same side.
  const bool is_uniform = IsUniform(index_place) && HasRoomForUniforms();
  for (int i = 0; i < 4; ++i) {
    if (!(mask >> i & 1)) continue;
    places[i] = is_uniform ? NewUniform() : WrittenPlace(PlaceWord(NextScratch()));
    Word(places[i]);
    Word(operand.swizzle[i]);
  }
  FinishMemory(start);
  if (is_uniform) {
    // The load is the last thing in the code, so cutting it off leaves all earlier positions
    // valid, among them the gaps that open blocks have noted for Patch.
    const auto load = program_.code.begin() + static_cast<ptrdiff_t>(start);
    program_.uniform_code.insert(program_.uniform_code.end(), load, program_.code.end());
    program_.code.erase(load, program_.code.end());
  }
  return places;
}

// Gives null after a failure, which callers have to check before they unpack the pair. The index
// that names the array must be fixed; only the element may be relative.
const ProgramBuilder::PlacedArray* ProgramBuilder::FindArray(const Operand& operand) {
  const auto found = indexable_temps_.find(operand.indices[0].immediate);
  if (found == indexable_temps_.end() || operand.index_count != 2 ||
      operand.indices[0].is_relative) {
    Fail("an array that is not declared");
    return nullptr;
  }
  return &found->second;
}

ProgramBuilder::Places ProgramBuilder::ReadIndexed(const Operand& operand, uint8_t mask) {
  const PlacedArray* const found = FindArray(operand);
  if (!found) return {};
  const auto& [first, array] = *found;
  const Index& element = operand.indices[1];
  if (element.is_relative) {
    return ReadElement(operand, mask, first, array->element_count, element);
  }
  Places places{};
  for (int i = 0; i < 4; ++i) {
    // Each element takes four places: element 2 with swizzle w is first + 2 * 4 + 3 = first + 11.
    // A fixed element beyond the end reads as 0, with no load emitted.
    places[i] = element.immediate < array->element_count
                    ? PlaceWord(first + element.immediate * 4 + operand.swizzle[i])
                    : ImmediatePlace(0);
  }
  return places;
}

// An input of a vertex or control point that is only known at run time. The vertices' places follow
// each other.
ProgramBuilder::Places ProgramBuilder::ReadVertex(const Operand& operand, uint8_t mask) {
  // Only inputs declared with vertices qualify, and the register itself must be fixed. The place
  // of vertex 0 then serves as the start of an array with vertex_count elements.
  for (const RegisterDeclaration& declaration : source_.inputs) {
    if (declaration.type != operand.type || declaration.vertex_count == 0 ||
        operand.indices[1].is_relative ||
        declaration.register_index != operand.indices[1].immediate) {
      continue;
    }
    const Place first = program_.FindInput(declaration.type, declaration.register_index, 0, 0);
    return ReadElement(operand, mask, first, declaration.vertex_count, operand.indices[0]);
  }
  Fail("a register that is not declared");
  return {};
}

// Serves arrays and vertices alike. The element is given as a place and a fixed offset, which stay
// apart because the place is known only at run time. Results go to scratch places, one for each
// component in the mask.
ProgramBuilder::Places ProgramBuilder::ReadElement(const Operand& operand, uint8_t mask,
                                                   uint32_t first, uint32_t element_count,
                                                   const Index& index) {
  Places places{};
  const size_t start = StartMemory(Operation::kLoadIndexed);
  Word(first);
  Word(element_count);
  Word(IndexPlace(index));
  LongWord(index.immediate);
  Word(std::popcount(mask));
  for (int i = 0; i < 4; ++i) {
    if (!(mask >> i & 1)) continue;
    places[i] = WrittenPlace(PlaceWord(NextScratch()));
    Word(places[i]);
    Word(operand.swizzle[i]);
  }
  FinishMemory(start);
  return places;
}

ProgramBuilder::Places ProgramBuilder::Modify(const Operand& operand, uint8_t mask,
                                              const Places& places, Kind kind) {
  Places modified{};
  for (int i = 0; i < 4; ++i) {
    // Modified values go to scratch places, so the register that was read keeps its own value for
    // later readers.
    if (mask >> i & 1) modified[i] = PlaceWord(NextScratch());
  }
  if (kind != Kind::kInteger) {
    Emit(Operation::kMoveModified, mask, modified, {places},
         operand.absolute * kAbsolute | operand.negate * kNegate);
    return Resolve(modified, mask);
  }
  const Places* source = &places;
  if (operand.absolute) {
    Emit(Operation::kIntAbsolute, mask, modified, {*source});
    // The negation has to work on the absolute value, not on the original: 5 and -5 both become 5
    // and then -5. The other way round the result would be 5.
    source = &modified;
  }
  if (operand.negate) Emit(Operation::kIntNegate, mask, modified, {*source});
  return Resolve(modified, mask);
}

bool ProgramBuilder::Constant(const Operand& operand, int component, uint32_t& value) const {
  // An immediate with modifiers is refused, as the raw bits would not be its value. On false the
  // output is left untouched.
  if (operand.type != OperandType::kImmediate32 || operand.IsModified()) return false;
  value = operand.immediate[operand.swizzle[component]];
  return true;
}

// The operation writes to the returned places, and FinishWrite has to follow for saturation and
// for array elements chosen at run time. The destination keeps a pointer to the operand for that,
// so the operand must live until then.
ProgramBuilder::Destination ProgramBuilder::Write(const Operand& operand) {
  Destination destination;
  if (operand.type == OperandType::kNull) return destination;
  destination.mask = operand.mask;
  if (operand.type == OperandType::kIndexableTemp) {
    const PlacedArray* const found = FindArray(operand);
    if (!found) return {};
    const auto& [first, array] = *found;
    const Index& element = operand.indices[1];
    if (element.is_relative) destination.indexed = &operand;
    for (int i = 0; i < 4; ++i) {
      if (!(destination.mask >> i & 1)) continue;
      // A fixed element beyond the end gets scratch places too, but indexed stays unset, so
      // FinishWrite stores nothing and the write is lost.
      const bool fixed = !element.is_relative && element.immediate < array->element_count;
      destination.places[i] = PlaceWord(fixed ? first + element.immediate * 4 + i : NextScratch());
    }
    return destination;
  }
  const Place first = FindRegister(operand);
  for (int i = 0; i < 4; ++i) destination.places[i] = PlaceWord(first + i);
  return destination;
}

void ProgramBuilder::FinishWrite(const Destination& destination, bool saturate) {
  // Saturation works in place and comes first, so that the array receives the clamped values.
  if (saturate) {
    Emit(Operation::kSaturate, destination.mask, destination.places, {destination.places});
  }
  if (!destination.indexed || !good_) return;
  // Write has already found this array, so the lookup cannot add an empty entry.
  const auto& [first, array] = indexable_temps_[destination.indexed->indices[0].immediate];
  const Index& element = destination.indexed->indices[1];
  const size_t start = StartMemory(Operation::kStoreIndexed);
  Word(first);
  Word(array->element_count);
  Word(IndexPlace(element));
  LongWord(element.immediate);
  Word(std::popcount(destination.mask));
  for (int i = 0; i < 4; ++i) {
    if (!(destination.mask >> i & 1)) continue;
    Word(Resolve(destination.places[i]));
    Word(i);
  }
  FinishMemory(start);
}

}  // namespace compat::shader
