/*
 * Translates decoded shader instructions into 16-bit words for an executor that runs many lanes at
 * once. Build places the registers, then hands each instruction to BuildInstruction, where a
 * builder chosen by opcode typically asks Write for targets and a Read function for sources,
 * passes both to Emit and ends with FinishWrite. Emit takes components with uniform sources out of
 * the lanes' code and notes for each target which value it stands for. So a register's own place
 * may be out of date, and sources have to be resolved before they are written into code.
 */
#include "program_builder.h"

#include "execution.h"

#include <algorithm>
#include <bit>

namespace compat::shader {

using dxbc::Opcode;
using dxbc::OperandType;

namespace {

constexpr uint32_t kMaxPlaces = 0x10000 / kPlaceScale;

bool IsModified(const Operand& operand) {
  return operand.absolute || operand.negate;
}

bool IsNumber(uint32_t value) {
  // Without the sign bit, 0x7F800000 is infinity and anything above it NaN. So infinities count as
  // numbers here: 0xFF800000 passes, 0x7FC00000 does not.
  return (value & 0x7FFFFFFF) <= 0x7F800000;
}
// Zero, or taken for it by arithmetic.
bool IsTiny(uint32_t value) {
  // An exponent of 0 covers both zeros and the denormals, for example 0x80000000 and 0x00000001.
  return (value & 0x7F800000) == 0;
}

}  // namespace

// Records the first failure; the build stops when good_ is next looked at. The result is false in
// every case, so that a caller can return the call itself. The instruction is left out of the text
// when the index lies past the end, as it does after Build's loop or when Supported sets it to
// ~0u.
bool ProgramBuilder::Fail(const std::string& reason) {
  if (good_) {
    error_ = reason;
    if (instruction_index_ < source_.instructions.size()) {
      const Instruction& instruction = source_.instructions[instruction_index_];
      error_ += " in instruction " + std::to_string(instruction_index_) + ", " +
                GetOpcodeInfo(instruction.opcode).name;
    }
  }
  good_ = false;
  return false;
}

bool ProgramBuilder::Supported() {
  const auto& [x, y, z] = source_.thread_group_size;
  // Taking 1 off turns 0 into the largest number, so zero sizes fail the same comparison as large
  // ones. The check comes before the type is looked at: a pixel shader needs sizes of 1 as well.
  if (x - 1 >= 1024 || y - 1 >= 1024 || z - 1 >= 64 || x * y * z > 1024) {
    instruction_index_ = ~0u;
    return Fail("an unsound thread group");
  }
  switch (source_.type) {
    case dxbc::ProgramType::kPixel:
    case dxbc::ProgramType::kVertex:
    case dxbc::ProgramType::kGeometry:
    case dxbc::ProgramType::kDomain:
    case dxbc::ProgramType::kCompute:
      return true;
    default:
      instruction_index_ = ~0u;
      return Fail("a shader of an unsupported type");
  }
}

// Works once per builder, as the index, the places and the code continue from where they are.
// Registers need their places before the first instruction, whose operands are looked up among
// them. After false, error_ has the reason and the program is only partly filled.
bool ProgramBuilder::Build() {
  if (!Supported()) return false;
  PlaceRegisters();
  if (!good_) return false;
  FindWrites();
  Open(Block::Kind::kBody);
  for (; instruction_index_ < source_.instructions.size(); ++instruction_index_) {
    // Builders go on with any place at hand after a failure, so nothing more is built once good_
    // is off. A failure in the last instruction is caught behind the loop.
    if (!good_) return false;
    scratch_used_ = 0;
    BuildInstruction(source_.instructions[instruction_index_]);
  }
  if (good_ && blocks_.size() != 1) Fail("a block without an end");
  if (!good_) return false;
  ListCleared();
  Meet();
  Word(OperationWord(Operation::kEnd));
  // The uniform code runs on its own, so it needs an end of its own.
  program_.uniform_code.push_back(OperationWord(Operation::kEnd));
  // This is a copy: the source keeps its instructions, and only the program's share drops them.
  // Clearing alone would keep their memory.
  program_.declarations = source_;
  program_.declarations.instructions.clear();
  program_.declarations.instructions.shrink_to_fit();
  program_.code.shrink_to_fit();
  return true;
}

// Registers and constants.

Place ProgramBuilder::AllocatePlaces(uint32_t count) {
  const uint32_t first = program_.place_count;
  // Written as a difference because first + count may wrap. The 0 returned on failure is the place
  // of the mask, but Build fails before such code can be used.
  if (count > kMaxPlaces - first) {
    Fail("more registers and constants than the lane file holds");
    return 0;
  }
  program_.place_count += count;
  return static_cast<Place>(first);
}

void ProgramBuilder::PlaceRegisters() {
  // Fixed places come first: 0 for the mask, then 64 of scratch. Registers start at 65, and
  // constants are added behind them as instructions ask for them.
  program_.place_count = 1 + kScratchCount;
  const auto place = [&](std::map<std::array<uint32_t, 3>, Place>& places,
                         const RegisterDeclaration& declaration) {
    // A count of 0 still gives one set of places, under vertex 0. FindRegister relies on that for
    // operands with a single index.
    const uint32_t vertex_count = std::max(declaration.vertex_count, 1u);
    for (uint32_t vertex = 0; vertex < vertex_count && good_; ++vertex) {
      const std::array key = {static_cast<uint32_t>(declaration.type), vertex,
                              declaration.register_index};
      if (!places.contains(key)) places[key] = AllocatePlaces(4);
    }
  };
  for (const auto& declaration : source_.inputs) place(program_.input_places, declaration);

  // Nothing else may be allocated until the outputs are counted, or output_count would include it.
  program_.first_output = static_cast<Place>(program_.place_count);
  for (const auto& declaration : source_.outputs) place(program_.output_places, declaration);
  program_.output_count = program_.place_count - program_.first_output;

  // Checked before the multiplication by 4, which would wrap from 2^30 registers on and then ask
  // for too few places.
  if (source_.temp_count > kMaxPlaces / 4) {
    Fail("too many temporary registers");
    return;
  }
  first_temp_ = AllocatePlaces(source_.temp_count * 4);
  for (const IndexableTemp& array : source_.indexable_temps) {
    if (array.element_count > kMaxPlaces / 4) {
      Fail("too large an array");
      return;
    }
    // The pointer leads into the source's list, which therefore must not change while instructions
    // are built.
    indexable_temps_[array.index] = {AllocatePlaces(array.element_count * 4), &array};
  }
  if (source_.type == dxbc::ProgramType::kGeometry) {
    // The original allows 1,024 values in all the vertices of an invocation.
    if (source_.max_output_vertices > 1024 ||
        source_.max_output_vertices * (program_.output_count + 1) > 4096) {
      Fail("too many vertices from one primitive");
      return;
    }
    // A vertex needs its outputs and one place more. Four output registers give 17 places, so 240
    // vertices take 4,080 and 241 are refused.
    program_.first_emitted =
        AllocatePlaces(source_.max_output_vertices * (program_.output_count + 1));
  }
}

// Hands out a place that is good until Build goes to the next instruction. When all are taken it
// fails but still returns a scratch place, so that the caller can go on until good_ is looked at.
Place ProgramBuilder::NextScratch() {
  if (scratch_used_ == kScratchCount) {
    Fail("too many values at once");
    return 1;
  }
  return static_cast<Place>(1 + scratch_used_++);
}

// Gives the first of a register's four places; the caller adds the component. Temporaries are one
// run, so theirs is computed from the number, while inputs and outputs are looked up by type,
// vertex and register. The type in the key keeps input 0 and output 0 apart. A register chosen by
// a relative index fails.
Place ProgramBuilder::FindRegister(const Operand& operand) {
  uint32_t vertex = 0;
  uint32_t register_index = operand.indices[0].immediate;
  if (operand.type == OperandType::kTemp) {
    if (operand.index_count == 1 && !operand.indices[0].is_relative &&
        register_index < source_.temp_count) {
      return static_cast<Place>(first_temp_ + register_index * 4);
    }
    Fail("a temporary register that is not declared");
    return 0;
  }
  if (operand.index_count == 2) {
    vertex = operand.indices[0].immediate;
    register_index = operand.indices[1].immediate;
  }
  if (operand.indices[0].is_relative || operand.indices[1].is_relative) {
    Fail("an input or output register found at run time");
    return 0;
  }
  const std::array key = {static_cast<uint32_t>(operand.type), vertex, register_index};
  for (const auto* places : {&program_.input_places, &program_.output_places}) {
    if (const auto found = places->find(key); found != places->end()) return found->second;
  }
  Fail("a register that is not declared");
  return 0;
}

// The temporary component that an index is read from at run time.
uint16_t ProgramBuilder::IndexPlace(const Index& index) {
  if (index.relative_register >= source_.temp_count) {
    Fail("an index that is not declared");
    return 0;
  }
  // Component z of register 3 is 3 * 4 + 2, or 14 places after the first temporary.
  const uint32_t place = first_temp_ + index.relative_register * 4 + index.relative_component;
  return ReadPlace(PlaceWord(place));
}

// Equal values share one place, wherever they are used. A new place is marked uniform at once, so
// that Emit can take out what depends on it. The value itself only goes to the program's list.
// Values are compared as bits: 0.0 and -0.0 get two places.
uint16_t ProgramBuilder::ImmediatePlace(uint32_t value) {
  // The keys of ConstantPlace end at bit 47, so with bit 63 set both kinds can share the map.
  const auto [entry, is_new] = constant_places_.try_emplace(1ull << 63 | value, uint16_t{0});
  if (is_new) {
    const Place place = AllocatePlaces(1);
    program_.immediates.push_back({place, value});
    is_uniform_[place] = true;
    entry->second = PlaceWord(place);
  }
  return entry->second;
}

// Like ImmediatePlace, but for a value that is not known yet. The word counts single components: y
// of vector 3 is word 13.
uint16_t ProgramBuilder::ConstantPlace(uint16_t buffer, uint32_t word) {
  const auto [entry, is_new] =
      constant_places_.try_emplace(uint64_t{buffer} << 32 | word, uint16_t{0});
  if (is_new) {
    const Place place = AllocatePlaces(1);
    program_.constants.push_back({place, buffer, word});
    is_uniform_[place] = true;
    entry->second = PlaceWord(place);
  }
  return entry->second;
}

uint32_t ProgramBuilder::RangeIndex(const Operand& operand) {
  for (uint32_t i = 0; i < source_.resources.size(); ++i) {
    const ResourceRange& range = source_.resources[i];
    if (range.type == operand.type && range.id == operand.indices[0].immediate) return i;
  }
  Fail("a resource that is not declared");
  return 0;
}

uint16_t ProgramBuilder::BufferNumber(std::vector<Program::Binding>& list, const Operand& operand) {
  const uint32_t range_index = RangeIndex(operand);
  // A failed RangeIndex returns 0, just like a hit on the first range, and there may be no range
  // at all. Only good_ tells them apart.
  if (!good_) return 0;
  const uint32_t register_index = operand.indices[1].immediate;
  const ResourceRange& range = source_.resources[range_index];
  if (operand.index_count < 2 || operand.indices[0].is_relative || operand.indices[1].is_relative ||
      register_index < range.first || register_index > range.last) {
    Fail("a buffer outside its declared range");
    return 0;
  }
  // Uses of one register share a binding. The number returned is a position in the list, so
  // entries must keep their order.
  for (size_t i = 0; i < list.size(); ++i) {
    if (list[i].range == range_index && list[i].register_index == register_index) {
      return static_cast<uint16_t>(i);
    }
  }
  list.push_back({range_index, register_index});
  return static_cast<uint16_t>(list.size() - 1);
}

// Operands.

ProgramBuilder::Places ProgramBuilder::Read(const Operand& operand, uint8_t mask, Kind kind) {
  const Places places = ReadUnmodified(operand, mask);
  // With a modifier the result is in scratch, at the price of at least one more operation.
  // BuildFloat, BuildMove and BuildIntAdd read unmodified to avoid that.
  return IsModified(operand) ? Modify(operand, mask, places, kind) : Resolve(places, mask);
}

// Fills at least the components in the mask; others may stay 0, which is no value. Negate and
// absolute are ignored here, so the caller has to see to them.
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
      const Place first = FindRegister(operand);
      for (int i = 0; i < 4; ++i) {
        if (mask >> i & 1) places[i] = ReadPlace(PlaceWord(first + operand.swizzle[i]));
      }
      return places;
    }
  }
}

ProgramBuilder::Places ProgramBuilder::ReadConstants(const Operand& operand, uint8_t mask) {
  uint16_t buffer;
  if (operand.type == OperandType::kConstantBuffer) {
    // The three indices are the range, the register in it and the vector; only the vector may be
    // relative.
    if (operand.index_count != 3) {
      Fail("a constant buffer without a vector");
      return {};
    }
    buffer = BufferNumber(program_.constant_buffers, operand);
  } else {
    buffer = Program::kImmediateBuffer;
  }
  const Index& vector = operand.indices[operand.index_count ? operand.index_count - 1 : 0];
  Places places{};
  if (!vector.is_relative) {
    for (int i = 0; i < 4; ++i) {
      if (!(mask >> i & 1)) continue;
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
  // An index that is the same for all lanes makes the load uniform as well, provided there is room
  // for more uniforms. Otherwise each lane loads into scratch.
  const bool is_uniform = IsUniform(index_place) && HasRoomForUniforms();
  for (int i = 0; i < 4; ++i) {
    if (!(mask >> i & 1)) continue;
    places[i] = is_uniform ? NewUniform() : WrittenPlace(PlaceWord(NextScratch()));
    Word(places[i]);
    Word(operand.swizzle[i]);
  }
  FinishMemory(start);
  if (is_uniform) {
    // StartMemory and Word write only to the lanes' code, so a uniform load is built there and
    // then moved over. Its length is a difference and stays right. For one component that is 9
    // words: 2 to begin, 5 of description and 2 for the component.
    const auto load = program_.code.begin() + static_cast<ptrdiff_t>(start);
    program_.uniform_code.insert(program_.uniform_code.end(), load, program_.code.end());
    program_.code.erase(load, program_.code.end());
  }
  return places;
}

// With a fixed element this needs no code, just the element's places, or zero outside the array. A
// relative one needs a load into scratch, and the element count goes along because the element is
// only known at run time.
ProgramBuilder::Places ProgramBuilder::ReadIndexed(const Operand& operand, uint8_t mask) {
  const auto found = indexable_temps_.find(operand.indices[0].immediate);
  if (found == indexable_temps_.end() || operand.index_count != 2 ||
      operand.indices[0].is_relative) {
    Fail("an array that is not declared");
    return {};
  }
  const auto& [first, array] = found->second;
  const Index& element = operand.indices[1];
  Places places{};
  if (!element.is_relative) {
    for (int i = 0; i < 4; ++i) {
      places[i] = element.immediate < array->element_count
                      ? PlaceWord(first + element.immediate * 4 + operand.swizzle[i])
                      : ImmediatePlace(0);
    }
    return places;
  }
  const size_t start = StartMemory(Operation::kLoadIndexed);
  // This is a bare place number, while the index and the targets below are place words.
  Word(first);
  Word(array->element_count);
  Word(IndexPlace(element));
  LongWord(element.immediate);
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

// Leaves the register as it is and puts the modified value into scratch. Floats, and any other
// kind but kInteger, take one move with the modifiers as flags. Integers take a step for each,
// absolute before negate, so that both together turn 5 as well as -5 into -5.
ProgramBuilder::Places ProgramBuilder::Modify(const Operand& operand, uint8_t mask,
                                              const Places& places, Kind kind) {
  Places modified{};
  for (int i = 0; i < 4; ++i) {
    if (mask >> i & 1) modified[i] = PlaceWord(NextScratch());
  }
  if (kind != Kind::kInteger) {
    Emit(Operation::kMoveModified, mask, {modified, places},
         operand.absolute * kAbsolute | operand.negate * kNegate);
    return Resolve(modified, mask);
  }
  const Places* source = &places;
  if (operand.absolute) {
    Emit(Operation::kIntAbsolute, mask, {modified, *source});
    source = &modified;
  }
  // After absolute, this reads and writes the same scratch. If the first step became uniform,
  // nothing was written there, but Emit resolves its sources and still finds the value.
  if (operand.negate) Emit(Operation::kIntNegate, mask, {modified, *source});
  return Resolve(modified, mask);
}

bool ProgramBuilder::Constant(const Operand& operand, int component, uint32_t& value) const {
  // A modifier would change the value, so such immediates count as unknown. So do constant
  // buffers, whose contents are not there yet.
  if (operand.type != OperandType::kImmediate32 || IsModified(operand)) return false;
  value = operand.immediate[operand.swizzle[component]];
  return true;
}

// Finds where a result goes. An unused one has an empty mask, with which Emit writes nothing. For
// an array element known only at run time the places are scratch and indexed is set; FinishWrite
// must follow to store them.
ProgramBuilder::Destination ProgramBuilder::Write(const Operand& operand) {
  Destination destination;
  if (operand.type == OperandType::kNull) return destination;
  destination.mask = operand.mask;
  if (operand.type == OperandType::kIndexableTemp) {
    const auto found = indexable_temps_.find(operand.indices[0].immediate);
    if (found == indexable_temps_.end() || operand.index_count != 2 ||
        operand.indices[0].is_relative) {
      Fail("an array that is not declared");
      return {};
    }
    const auto& [first, array] = found->second;
    const Index& element = operand.indices[1];
    if (element.is_relative) destination.indexed = &operand;
    for (int i = 0; i < 4; ++i) {
      if (!(destination.mask >> i & 1)) continue;
      const bool fixed = !element.is_relative && element.immediate < array->element_count;
      // A fixed element past the end also gets scratch but leaves indexed unset, so its value is
      // dropped.
      destination.places[i] = PlaceWord(fixed ? first + element.immediate * 4 + i : NextScratch());
    }
    return destination;
  }
  const Place first = FindRegister(operand);
  for (int i = 0; i < 4; ++i) destination.places[i] = PlaceWord(first + i);
  return destination;
}

// Has to come after the last Emit for a destination, as it works on the finished value: first the
// clamping in place, then the store to the array. Without it, writes to relative elements would be
// lost.
void ProgramBuilder::FinishWrite(const Destination& destination, bool saturate) {
  if (saturate) {
    Emit(Operation::kSaturate, destination.mask, {destination.places, destination.places});
  }
  if (!destination.indexed || !good_) return;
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
    // The value may have turned out uniform, in which case its scratch was never written.
    Word(Resolve(destination.places[i]));
    Word(i);
  }
  FinishMemory(start);
}

// Code.

void ProgramBuilder::LongWord(uint32_t value) {
  Word(value);
  Word(value >> 16);
}

// Components whose sources are uniform are worked out beforehand.
void ProgramBuilder::Emit(Operation operation, uint8_t mask, std::initializer_list<Places> places,
                          int modifiers) {
  // The first entry is the target, the rest are sources, and the last of these can be plain
  // numbers that must not be looked up as places. The array has room for a target and four
  // sources, which BuildInsert uses in full.
  const size_t operand_count = places.size();
  const size_t place_count = operand_count - NumberOperandCount(operation);
  std::array<Places, 5> operands;
  std::copy(places.begin(), places.end(), operands.begin());
  for (size_t i = 1; i < place_count; ++i) operands[i] = Resolve(operands[i], mask);

  uint8_t varying = 0;
  Places uniforms{};
  for (int i = 0; i < 4; ++i) {
    if (!(mask >> i & 1)) continue;
    // Uniform sources are not enough: the target must also allow that its value is kept elsewhere.
    bool is_uniform = MayStandApart(operands[0][i]);
    for (size_t j = 1; j < place_count; ++j) {
      // Inputs differ from lane to lane, but never change.
      is_uniform = is_uniform && (IsUniform(operands[j][i]) ||
                                  (operation == Operation::kMove && IsInput(operands[j][i])));
    }
    if (!is_uniform) {
      varying |= 1 << i;
    } else if (operation == Operation::kMove) {
      uniforms[i] = operands[1][i];
    } else {
      // The key has the operation and all that it reads, so that equal work can be recognized.
      std::vector<uint16_t> key = {OperationWord(operation)};
      if (modifiers >= 0) key.push_back(static_cast<uint16_t>(modifiers));
      for (size_t j = 1; j < operand_count; ++j) key.push_back(operands[j][i]);
      uniforms[i] = UniformResult(key);
    }
  }
  if (varying) {
    // For a three-component multiply-add with a uniform x, the count is 2 and, without modifiers,
    // there are 1 + 2 * 4 = 9 words.
    Word(OperationWord(operation, std::popcount(varying)));
    if (modifiers >= 0) Word(modifiers);
    for (int i = 0; i < 4; ++i) {
      for (size_t j = 0; j < operand_count && varying >> i & 1; ++j) Word(operands[j][i]);
    }
  }
  for (int i = 0; i < 4; ++i) {
    if (mask >> i & 1) SetValue(operands[0][i], uniforms[i]);
  }
}

// Begins an operation of varying length, whose second word stays 0 until FinishMemory fills it in.
// An index is returned and not a pointer, since the code may move as it grows.
size_t ProgramBuilder::StartMemory(Operation operation) {
  Word(OperationWord(operation));
  Word(0);
  return program_.code.size() - 2;
}

void ProgramBuilder::FinishMemory(size_t start) {
  // Counted from the operation word, so that adding it leads to what follows. A load of two
  // components from an array has 12 words.
  program_.code[start + 1] = static_cast<uint16_t>(program_.code.size() - start);
}

// Instructions.

void ProgramBuilder::BuildInstruction(const Instruction& instruction) {
  if (BuildFlow(instruction) || BuildMemory(instruction)) return;
  using enum Operation;
  switch (instruction.opcode) {
    case Opcode::kMov:
      return BuildMove(instruction);
    case Opcode::kMovC:
      return BuildSimple(instruction, kChoose, Kind::kBits);

    case Opcode::kAdd:
      return BuildFloat(instruction, kAdd, kAddModified);
    case Opcode::kMul:
      // True means that the product has been built already, and the plain one must not follow.
      if (BuildGuardedProduct()) return;
      return BuildFloat(instruction, kMultiply, kMultiplyModified);
    case Opcode::kMad:
      return BuildFloat(instruction, kMultiplyAdd, kMultiplyAddModified);
    case Opcode::kMin:
      return BuildLimit(instruction, kMin, kMinModified, kMinNumber);
    case Opcode::kMax:
      return BuildLimit(instruction, kMax, kMaxModified, kMaxNumber);
    case Opcode::kEq:
      return BuildFloat(instruction, kEqual, kEqualModified);
    case Opcode::kNe:
      return BuildFloat(instruction, kNotEqual, kNotEqualModified);
    case Opcode::kLt:
      return BuildFloat(instruction, kLess, kLessModified);
    case Opcode::kGe:
      return BuildFloat(instruction, kGreaterEqual, kGreaterEqualModified);
    case Opcode::kDp2:
      return BuildDotProduct(instruction, 2);
    case Opcode::kDp3:
      return BuildDotProduct(instruction, 3);
    case Opcode::kDp4:
      return BuildDotProduct(instruction, 4);
    case Opcode::kDiv:
      return BuildSimple(instruction, kDivide, Kind::kFloat);
    case Opcode::kFrc:
      return BuildSimple(instruction, kFraction, Kind::kFloat);
    case Opcode::kRoundNe:
      return BuildSimple(instruction, kRoundNearest, Kind::kFloat);
    case Opcode::kRoundNi:
      return BuildSimple(instruction, kRoundDown, Kind::kFloat);
    case Opcode::kRoundPi:
      return BuildSimple(instruction, kRoundUp, Kind::kFloat);
    case Opcode::kRoundZ:
      return BuildSimple(instruction, kRoundToZero, Kind::kFloat);
    case Opcode::kSqrt:
      return BuildSimple(instruction, kSquareRoot, Kind::kFloat);
    case Opcode::kRcp:
      return BuildSimple(instruction, kReciprocal, Kind::kFloat);
    case Opcode::kRsq:
      return BuildSimple(instruction, kReciprocalSquareRoot, Kind::kFloat);
    case Opcode::kExp:
      return BuildSimple(instruction, kExp, Kind::kFloat);
    case Opcode::kLog:
      return BuildSimple(instruction, kLog, Kind::kFloat);
    case Opcode::kSinCos:
      return BuildPair(instruction, kSine, kCosine, Kind::kFloat);
    case Opcode::kDerivRtxCoarse:
      return BuildSimple(instruction, kDerivativeXCoarse, Kind::kFloat);
    case Opcode::kDerivRtxFine:
      return BuildSimple(instruction, kDerivativeXFine, Kind::kFloat);
    case Opcode::kDerivRtyCoarse:
      return BuildSimple(instruction, kDerivativeYCoarse, Kind::kFloat);
    case Opcode::kDerivRtyFine:
      return BuildSimple(instruction, kDerivativeYFine, Kind::kFloat);

    case Opcode::kFToI:
      return BuildSimple(instruction, kFloatToInt, Kind::kFloat);
    case Opcode::kFToU:
      return BuildSimple(instruction, kFloatToUInt, Kind::kFloat);
    case Opcode::kF32ToF16:
      return BuildSimple(instruction, kFloatToHalf, Kind::kFloat);
    case Opcode::kF16ToF32:
      // The kind describes the source, not the result: here it is a bit pattern and not yet a
      // float.
      return BuildSimple(instruction, kHalfToFloat, Kind::kInteger);
    case Opcode::kIToF:
      return BuildSimple(instruction, kIntToFloat, Kind::kInteger);
    case Opcode::kUToF:
      return BuildSimple(instruction, kUIntToFloat, Kind::kInteger);

    case Opcode::kAnd:
      return BuildSimple(instruction, kAnd, Kind::kInteger);
    case Opcode::kOr:
      return BuildSimple(instruction, kOr, Kind::kInteger);
    case Opcode::kXor:
      return BuildSimple(instruction, kXor, Kind::kInteger);
    case Opcode::kNot:
      return BuildSimple(instruction, kNot, Kind::kInteger);
    case Opcode::kIAdd:
      return BuildIntAdd(instruction);
    case Opcode::kINeg:
      return BuildSimple(instruction, kIntNegate, Kind::kInteger);
    case Opcode::kIMad:
    case Opcode::kUMad:
      return BuildSimple(instruction, kIntMultiplyAdd, Kind::kInteger);
    case Opcode::kIMul:
      return BuildPair(instruction, kIntMultiplyHigh, kIntMultiply, Kind::kInteger);
    case Opcode::kUMul:
      // Only the high half depends on the sign. The low half of 0xFFFFFFFF * 2 is 0xFFFFFFFE in
      // both cases, but the high half is 0xFFFFFFFF if signed and 1 if not.
      return BuildPair(instruction, kUIntMultiplyHigh, kIntMultiply, Kind::kInteger);
    case Opcode::kUDiv:
      return BuildPair(instruction, kUIntDivide, kUIntRemainder, Kind::kInteger);
    case Opcode::kIEq:
      return BuildSimple(instruction, kIntEqual, Kind::kInteger);
    case Opcode::kINe:
      return BuildSimple(instruction, kIntNotEqual, Kind::kInteger);
    case Opcode::kILt:
      return BuildSimple(instruction, kIntLess, Kind::kInteger);
    case Opcode::kIGe:
      return BuildSimple(instruction, kIntGreaterEqual, Kind::kInteger);
    case Opcode::kULt:
      return BuildSimple(instruction, kUIntLess, Kind::kInteger);
    case Opcode::kUGe:
      return BuildSimple(instruction, kUIntGreaterEqual, Kind::kInteger);
    case Opcode::kIMin:
      return BuildSimple(instruction, kIntMin, Kind::kInteger);
    case Opcode::kIMax:
      return BuildSimple(instruction, kIntMax, Kind::kInteger);
    case Opcode::kUMin:
      return BuildSimple(instruction, kUIntMin, Kind::kInteger);
    case Opcode::kUMax:
      return BuildSimple(instruction, kUIntMax, Kind::kInteger);
    case Opcode::kIShl:
      return BuildShift(instruction, kShiftLeft, kShiftLeftBy);
    case Opcode::kUShr:
      return BuildShift(instruction, kShiftRight, kShiftRightBy);
    case Opcode::kIShr:
      return BuildShift(instruction, kShiftRightSigned, kShiftRightSignedBy);
    case Opcode::kUBfe:
      return BuildExtract(instruction, kExtractBits, kExtractBitsBy);
    case Opcode::kIBfe:
      return BuildExtract(instruction, kExtractBitsSigned, kExtractBitsSignedBy);
    case Opcode::kBfi:
      return BuildInsert(instruction);
    case Opcode::kFirstBitHi:
      return BuildSimple(instruction, kFirstBitHigh, Kind::kInteger);
    case Opcode::kFirstBitLo:
      return BuildSimple(instruction, kFirstBitLow, Kind::kInteger);
    case Opcode::kBfRev:
      return BuildSimple(instruction, kReverseBits, Kind::kInteger);

    default:
      Fail("an unsupported opcode");
  }
}

// Folds the modifiers or the clamping into the move itself, to save the way through scratch. With
// both, the clamping is a second step in FinishWrite, since it has to act on the modified value.
// The false at the end keeps it from running twice.
void ProgramBuilder::BuildMove(const Instruction& instruction) {
  const Operand& source = instruction.operands[1];
  const Destination destination = Write(instruction.operands[0]);
  const Places places = ReadUnmodified(source, destination.mask);
  if (IsModified(source)) {
    Emit(Operation::kMoveModified, destination.mask, {destination.places, places},
         source.absolute * kAbsolute | source.negate * kNegate);
    return FinishWrite(destination, instruction.saturate);
  }
  Emit(instruction.saturate ? Operation::kSaturate : Operation::kMove, destination.mask,
       {destination.places, places});
  FinishWrite(destination, false);
}

// For operations with a variant that takes modifiers itself. Those of all sources share one word,
// two bits each: the second source's are shifted by 2, the third's by 4. Without any, -1 tells
// Emit to leave that word out. The opcodes sent here have two or three sources.
void ProgramBuilder::BuildFloat(const Instruction& instruction, Operation plain,
                                Operation modified) {
  const Destination destination = Write(instruction.operands[0]);
  int modifiers = 0;
  std::array<Places, 3> sources;
  const int source_count = instruction.operand_count - 1;
  for (int i = 0; i < source_count; ++i) {
    const Operand& source = instruction.operands[1 + i];
    sources[i] = ReadUnmodified(source, destination.mask);
    modifiers |= (source.absolute * kAbsolute | source.negate * kNegate) << (2 * i);
  }
  const Operation operation = modifiers ? modified : plain;
  if (!modifiers) modifiers = -1;
  if (source_count == 2) {
    Emit(operation, destination.mask, {destination.places, sources[0], sources[1]}, modifiers);
  } else {
    Emit(operation, destination.mask, {destination.places, sources[0], sources[1], sources[2]},
         modifiers);
  }
  FinishWrite(destination, instruction.saturate);
}

// For operations without such a variant: Read works modifiers out beforehand. The calls are
// spelled out for one, two and three sources because the length of an initializer list is fixed
// where it is written.
void ProgramBuilder::BuildSimple(const Instruction& instruction, Operation operation, Kind kind) {
  const Destination destination = Write(instruction.operands[0]);
  std::array<Places, 3> sources;
  const int source_count = instruction.operand_count - 1;
  for (int i = 0; i < source_count; ++i) {
    sources[i] = Read(instruction.operands[1 + i], destination.mask, kind);
  }
  if (source_count == 1) {
    Emit(operation, destination.mask, {destination.places, sources[0]});
  } else if (source_count == 2) {
    Emit(operation, destination.mask, {destination.places, sources[0], sources[1]});
  } else {
    Emit(operation, destination.mask, {destination.places, sources[0], sources[1], sources[2]});
  }
  FinishWrite(destination, instruction.saturate);
}

// NaN and the signs of zeros cost most of a min or max; a limit known to be neither saves that.
void ProgramBuilder::BuildLimit(const Instruction& instruction, Operation plain, Operation modified,
                                Operation number) {
  const uint8_t mask = instruction.operands[0].mask;
  // Either source may be the limit, and it then goes last. Each written component must pass:
  // max(x, 0.0) does, while min(x, 0.0), max(x, -0.0) and a limit of NaN fall back to the general
  // form.
  for (int limit = 1; limit <= 2; ++limit) {
    const Operand& other = instruction.operands[3 - limit];
    bool is_simple = !IsModified(other);
    for (int i = 0; i < 4; ++i) {
      uint32_t value = 0;
      if (!(mask >> i & 1)) continue;
      is_simple = is_simple && Constant(instruction.operands[limit], i, value) && IsNumber(value) &&
                  (!IsTiny(value) || (value == 0 && plain == Operation::kMax));
    }
    if (!is_simple) continue;
    const Destination destination = Write(instruction.operands[0]);
    const Places values = Read(other, destination.mask, Kind::kFloat);
    const Places limits = Read(instruction.operands[limit], destination.mask, Kind::kFloat);
    Emit(number, destination.mask, {destination.places, values, limits});
    return FinishWrite(destination, instruction.saturate);
  }
  BuildFloat(instruction, plain, modified);
}

// Adds up in one scratch place, which stands in all four components of sum, then copies the total
// to the written components. The destination is untouched until then, so it may also be a source.
// A dp3 gives a multiply, two multiply-adds and a move.
void ProgramBuilder::BuildDotProduct(const Instruction& instruction, int component_count) {
  const Destination destination = Write(instruction.operands[0]);
  if (destination.mask == 0) return;
  // The sources are read by the width of the product and not by the destination's mask: a dp3
  // needs 0b111 even if it writes only x.
  const uint8_t read = static_cast<uint8_t>((1 << component_count) - 1);
  const Places a = Read(instruction.operands[1], read, Kind::kFloat);
  const Places b = Read(instruction.operands[2], read, Kind::kFloat);
  Places sum;
  sum.fill(PlaceWord(NextScratch()));
  for (int i = 0; i < component_count; ++i) {
    Places left, right;
    left.fill(a[i]);
    right.fill(b[i]);
    if (i == 0) {
      Emit(Operation::kMultiply, 1, {sum, left, right});
    } else {
      Emit(Operation::kMultiplyAdd, 1, {sum, left, right, sum});
    }
  }
  Emit(Operation::kMove, destination.mask, {destination.places, sum});
  FinishWrite(destination, instruction.saturate);
}

// Makes a + -b one subtraction in place of a negation and an addition. If both are negated, the
// second is subtracted and Read negates the first. A source that has absolute as well does not
// qualify, since subtracting it would lose the absolute.
void ProgramBuilder::BuildIntAdd(const Instruction& instruction) {
  const auto is_negative = [&](int i) {
    return instruction.operands[i].negate && !instruction.operands[i].absolute;
  };
  const int negative = is_negative(2) ? 2 : is_negative(1) ? 1 : 0;
  if (!negative) return BuildSimple(instruction, Operation::kIntAdd, Kind::kInteger);
  const Destination destination = Write(instruction.operands[0]);
  const Places value = Read(instruction.operands[3 - negative], destination.mask, Kind::kInteger);
  const Places subtracted = ReadUnmodified(instruction.operands[negative], destination.mask);
  Emit(Operation::kIntSubtract, destination.mask, {destination.places, value, subtracted});
  FinishWrite(destination, false);
}

// Fixed counts are used only if each written component has a constant one; a single other sends
// the whole instruction to the general form. That is decided before Write, so nothing has been
// begun when it turns back.
void ProgramBuilder::BuildShift(const Instruction& instruction, Operation each, Operation by) {
  const uint8_t mask = instruction.operands[0].mask;
  Places counts{};
  for (int i = 0; i < 4; ++i) {
    uint32_t count = 0;
    if (!(mask >> i & 1)) continue;
    if (!Constant(instruction.operands[2], i, count)) {
      return BuildSimple(instruction, each, Kind::kInteger);
    }
    // Only the low five bits count: 33 shifts by 1. These are numbers themselves, not places.
    counts[i] = count & 31;
  }
  const Destination destination = Write(instruction.operands[0]);
  const Places values = Read(instruction.operands[1], destination.mask, Kind::kInteger);
  Emit(by, destination.mask, {destination.places, values, counts});
  FinishWrite(destination, false);
}

void ProgramBuilder::BuildExtract(const Instruction& instruction, Operation each, Operation by) {
  const uint8_t mask = instruction.operands[0].mask;
  Places left{};
  Places right{};
  uint8_t empty = 0;
  for (int i = 0; i < 4; ++i) {
    uint32_t width = 0;
    uint32_t offset = 0;
    if (!(mask >> i & 1)) continue;
    if (!Constant(instruction.operands[1], i, width) ||
        !Constant(instruction.operands[2], i, offset)) {
      return BuildSimple(instruction, each, Kind::kInteger);
    }
    width &= 31;
    offset &= 31;
    // Shifting up and then down isolates a field. Width 8 at offset 4 gives 20 and 24, which
    // leaves bits 4 to 11. A field that reaches the top, such as width 8 at offset 28, has nothing
    // above it to remove, so 28 down is enough.
    const bool reaches_top = width + offset >= 32;
    left[i] = reaches_top ? 0 : 32 - width - offset;
    right[i] = reaches_top ? offset : 32 - width;
    // Width 0 gives 32 as the second count, one more than a 32-bit shift can take. Such components
    // are made zero below, with counts of 0.
    if (width == 0) empty |= 1 << i;
  }
  const Destination destination = Write(instruction.operands[0]);
  Places values = Read(instruction.operands[3], destination.mask, Kind::kInteger);
  for (int i = 0; i < 4; ++i) {
    if (!(empty >> i & 1)) continue;
    values[i] = ImmediatePlace(0);
    left[i] = right[i] = 0;
  }
  Emit(by, destination.mask, {destination.places, values, left, right});
  FinishWrite(destination, false);
}

void ProgramBuilder::BuildInsert(const Instruction& instruction) {
  const Destination destination = Write(instruction.operands[0]);
  const Places values = Read(instruction.operands[3], destination.mask, Kind::kInteger);
  const Places base = Read(instruction.operands[4], destination.mask, Kind::kInteger);
  Places masks{};
  Places shifts{};
  bool is_constant = true;
  for (int i = 0; i < 4; ++i) {
    uint32_t width = 0;
    uint32_t offset = 0;
    if (!(destination.mask >> i & 1)) continue;
    is_constant = is_constant && Constant(instruction.operands[1], i, width) &&
                  Constant(instruction.operands[2], i, offset);
    if (!is_constant) break;
    // Width 4 at offset 8 gives the mask 0xF00, and width 0 an empty one. The mask needs a place
    // as it may use all 32 bits; the shift fits into a word of the code.
    masks[i] = ImmediatePlace(((1u << (width & 31)) - 1) << (offset & 31));
    shifts[i] = offset & 31;
  }
  if (is_constant) {
    Emit(Operation::kInsertBitsBy, destination.mask,
         {destination.places, values, base, masks, shifts});
  } else {
    // Width and offset are read only here, as reading immediates gives them places that the fixed
    // form has no use for.
    const Places widths = Read(instruction.operands[1], destination.mask, Kind::kInteger);
    const Places offsets = Read(instruction.operands[2], destination.mask, Kind::kInteger);
    Emit(Operation::kInsertBits, destination.mask,
         {destination.places, widths, offsets, values, base});
  }
  FinishWrite(destination, false);
}

// Two results from the same sources, each to a destination of its own.
void ProgramBuilder::BuildPair(const Instruction& instruction, Operation first, Operation second,
                               Kind kind) {
  const Destination destinations[2] = {Write(instruction.operands[0]),
                                       Write(instruction.operands[1])};
  // Both results read the same sources, so these are needed for the components of either. An
  // unused destination adds none.
  const uint8_t mask = destinations[0].mask | destinations[1].mask;
  const int source_count = instruction.operand_count - 2;
  std::array<Places, 2> sources{};
  for (int i = 0; i < source_count; ++i) {
    sources[i] = Read(instruction.operands[2 + i], mask, kind);
  }
  // The first result must not overwrite what the second is still to read.
  Places held = destinations[0].places;
  bool is_held = false;
  for (int i = 0; i < 4; ++i) {
    if (!(destinations[0].mask >> i & 1)) continue;
    for (int j = 0; j < 4; ++j) {
      if (!(destinations[1].mask >> j & 1)) continue;
      // In a sincos that writes the sine to the register holding the angle, the cosine would be
      // taken of the sine. Only components that the second result reads matter. A missing second
      // source is 0 throughout, which is no register's place.
      is_held = is_held || held[i] == sources[0][j] || held[i] == sources[1][j];
    }
  }
  if (is_held) {
    for (int i = 0; i < 4; ++i) {
      if (destinations[0].mask >> i & 1) held[i] = PlaceWord(NextScratch());
    }
  }
  const auto emit = [&](Operation operation, uint8_t written, const Places& places) {
    if (source_count == 1) {
      Emit(operation, written, {places, sources[0]});
    } else {
      Emit(operation, written, {places, sources[0], sources[1]});
    }
  };
  emit(first, destinations[0].mask, held);
  emit(second, destinations[1].mask, destinations[1].places);
  // Only now, with both results worked out, may the first replace what was read.
  if (is_held) Emit(Operation::kMove, destinations[0].mask, {destinations[0].places, held});
  FinishWrite(destinations[0], instruction.saturate);
  FinishWrite(destinations[1], instruction.saturate);
}

}  // namespace compat::shader
