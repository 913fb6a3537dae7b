/*
 * Turns a decoded shader into the code of the lane executor. Build checks the shader, gives its
 * registers their places, then offers each live instruction to flow control, memory access and
 * arithmetic in turn. Constants get places on first use. Emit splits an instruction by component:
 * what depends on uniform values goes to code that runs once at binding, the rest to the code for
 * the lanes. A failure only clears good_, and helpers go on returning some place or number until
 * Build looks at the flag.
 */
#include "program_builder.h"

#include "d3d12/shader/engine/execution.h"
#include "forwarding.h"

#include <algorithm>
#include <bit>

namespace compat::shader {

using dxbc::OperandType;

namespace {

// The code refers to a place by a 16-bit word that is its number times kPlaceScale, so numbers
// from here on would not fit.
constexpr uint32_t kMaxPlaces = 0x10000 / kPlaceScale;

}  // namespace

ProgramBuilder::ProgramBuilder(ShaderCode& source, Program& program, std::string& error)
    : source_(source), lifetimes_(source), program_(program), error_(error) {
  ForwardResults(source);
}

bool ProgramBuilder::Fail(const std::string& reason) {
  // The first reason stays, since later failures may only follow from the values returned after
  // it. An instruction is named only while the index points at one.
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
  // A size of 0 wraps to a huge number when 1 is taken off, so one comparison catches both ends.
  // After it the product is at most 1,024 x 1,024 x 64, or 2^26, and cannot overflow.
  if (x - 1 >= 1024 || y - 1 >= 1024 || z - 1 >= 64 || x * y * z > 1024) {
    instruction_index_ = ~0u;
    return Fail("an unsound thread group");
  }
  switch (source_.type) {
    case dxbc::ProgramType::kPixel:
    case dxbc::ProgramType::kVertex:
    case dxbc::ProgramType::kGeometry:
    case dxbc::ProgramType::kHull:
    case dxbc::ProgramType::kDomain:
    case dxbc::ProgramType::kCompute:
      return true;
    default:
      // The index still points at instruction 0, which would be named although the whole shader is
      // at fault.
      instruction_index_ = ~0u;
      return Fail("a shader of an unsupported type");
  }
}

bool ProgramBuilder::Build() {
  if (!Supported()) return false;
  PlaceRegisters();
  if (!good_) return false;
  FindWrites();
  Open(Block::Kind::kBody);
  for (; instruction_index_ < source_.instructions.size(); ++instruction_index_) {
    if (!good_) return false;
    // Scratch places are handed out anew for each instruction, so none may hold a value beyond it.
    scratch_used_ = 0;
    const Instruction& instruction = source_.instructions[instruction_index_];
    if (instruction.is_dead) continue;
    if (!BuildFlow(instruction) && !BuildMemory(instruction)) BuildArithmetic(instruction);
  }
  // Only the body opened above may be left; more means an if, loop or switch that never ended.
  if (good_ && blocks_.size() != 1) Fail("a block without an end");
  if (!good_) return false;
  ListCleared();
  Meet();
  Word(OperationWord(Operation::kEnd));
  program_.uniform_code.push_back(OperationWord(Operation::kEnd));
  // The program keeps only the declarations. The source is moved from below, so nothing may rely
  // on it later.
  source_.instructions = {};
  source_.comments = {};
  source_.phases = {};
  program_.declarations = std::move(source_);
  program_.code.shrink_to_fit();
  return true;
}

// Registers and constants.

Place ProgramBuilder::AllocatePlaces(uint32_t count) {
  const uint32_t first = program_.place_count;
  // place_count never exceeds kMaxPlaces, so this difference cannot wrap, as first + count could
  // for a huge count.
  if (count > kMaxPlaces - first) {
    Fail("more registers and constants than the lane file holds");
    return 0;
  }
  program_.place_count += count;
  return static_cast<Place>(first);
}

void ProgramBuilder::PlaceRegisters() {
  // Place 0 is the mask and 1 to 64 are scratch, so the first input gets 65.
  program_.place_count = program_.first_input = 1 + kScratchCount;
  const auto place = [&](std::map<std::array<uint32_t, 3>, Place>& places,
                         const RegisterDeclaration& declaration) {
    const uint32_t vertex_count = std::max(declaration.vertex_count, 1u);
    for (uint32_t vertex = 0; vertex < vertex_count && good_; ++vertex) {
      const std::array key = {static_cast<uint32_t>(declaration.type), vertex,
                              declaration.register_index};
      // A register declared twice keeps its first four places.
      if (!places.contains(key)) places[key] = AllocatePlaces(4);
    }
  };
  for (const auto& declaration : source_.inputs) place(program_.input_places, declaration);

  // Outputs form one unbroken run, as EmittedPlace finds a vertex's copy by the distance from
  // first_output.
  program_.first_output = static_cast<Place>(program_.place_count);
  for (const auto& declaration : source_.outputs) place(program_.output_places, declaration);
  program_.output_count = program_.place_count - program_.first_output;

  first_temp_ = AllocatePlaces(source_.temp_count * 4);
  for (const IndexableTemp& array : source_.indexable_temps) {
    if (array.element_count > kMaxPlaces / 4) {
      Fail("too large an array");
      return;
    }
    indexable_temps_[array.index] = {AllocatePlaces(array.element_count * 4), &array};
  }
  if (source_.type == dxbc::ProgramType::kGeometry) {
    // The original allows 1,024 values in all the vertices of an invocation.
    if (source_.max_output_vertices > 1024 ||
        source_.max_output_vertices * (program_.output_count + 1) > 4096) {
      Fail("too many vertices from one primitive");
      return;
    }
    // Each vertex takes one place beyond its outputs, for its strip count. With 8 output registers
    // that is 33 places, so at most 124 vertices pass the check above.
    program_.first_emitted =
        AllocatePlaces(source_.max_output_vertices * (program_.output_count + 1));
  }
}

Place ProgramBuilder::NextScratch() {
  if (scratch_used_ == kScratchCount) {
    Fail("too many values at once");
    return 1;
  }
  return static_cast<Place>(1 + scratch_used_++);
}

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
  const uint32_t place = first_temp_ + index.relative_register * 4 + index.relative_component;
  return Resolve(PlaceWord(place));
}

uint16_t ProgramBuilder::ImmediatePlace(uint32_t value) {
  // Bit 63 keeps immediates apart from constants, whose keys reach only to bit 47.
  const auto [entry, is_new] = constant_places_.try_emplace(1ull << 63 | value, uint16_t{0});
  if (is_new) {
    const Place place = AllocatePlaces(1);
    program_.immediates.push_back({place, value});
    is_uniform_[place] = true;
    entry->second = PlaceWord(place);
  }
  return entry->second;
}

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
  // RangeIndex returns 0 on failure too, which need not be an entry of the list.
  if (!good_) return 0;
  const uint32_t register_index = operand.indices[1].immediate;
  const ResourceRange& range = source_.resources[range_index];
  if (operand.index_count < 2 || operand.indices[0].is_relative || operand.indices[1].is_relative ||
      register_index < range.first || register_index > range.last) {
    Fail("a buffer outside its declared range");
    return 0;
  }
  for (size_t i = 0; i < list.size(); ++i) {
    if (list[i].range == range_index && list[i].register_index == register_index) {
      return static_cast<uint16_t>(i);
    }
  }
  list.push_back({range_index, register_index});
  return static_cast<uint16_t>(list.size() - 1);
}

// Code.

void ProgramBuilder::LongWord(uint32_t value) {
  Word(value);
  Word(value >> 16);
}

bool ProgramBuilder::AreUniform(const Places& places, uint8_t mask) const {
  for (int i = 0; i < 4; ++i) {
    if (mask >> i & 1 && !IsUniform(places[i])) return false;
  }
  return true;
}

// Components whose sources are uniform are worked out beforehand.
void ProgramBuilder::Emit(Operation operation, uint8_t mask, const Places& target,
                          const Sources& operands, int modifiers) {
  Sources sources = operands;
  // Trailing numbers, such as shift counts, must not be looked up as places. Operations that read
  // neighbours keep the places they were given.
  const int place_count = sources.count - NumberOperandCount(operation);
  for (int i = 0; i < place_count && !ReadsNeighbours(operation); ++i) {
    sources.places[i] = Resolve(sources.places[i], mask);
  }

  uint8_t varying = 0;
  Places uniforms{};
  for (int i = 0; i < 4; ++i) {
    if (!(mask >> i & 1)) continue;
    bool is_uniform = MayStandApart(target[i]);
    for (int j = 0; j < place_count; ++j) {
      const uint16_t source = sources.places[j][i];
      // Inputs differ from lane to lane, but never change.
      is_uniform =
          is_uniform && (IsUniform(source) || (operation == Operation::kMove && IsInput(source)));
    }
    if (!is_uniform) {
      varying |= 1 << i;
    } else if (operation == Operation::kMove) {
      // A move of a uniform or an input needs no code: the target is just noted as holding what is
      // in the source's place.
      uniforms[i] = sources.places[0][i];
    } else {
      std::vector<uint16_t> key = {OperationWord(operation)};
      if (modifiers >= 0) key.push_back(static_cast<uint16_t>(modifiers));
      for (int j = 0; j < sources.count; ++j) key.push_back(sources.places[j][i]);
      uniforms[i] = UniformResult(key);
    }
  }
  if (varying) {
    const bool is_max = operation == Operation::kMax;
    if ((is_max || operation == Operation::kMin) && AreUniform(sources.places[1], varying)) {
      operation = is_max ? Operation::kMaxUniform : Operation::kMinUniform;
    }
    // Components follow one another, each with its target and then its sources. If only y of a
    // two-source addition varies, this writes four words: the operation with a count of 1, y's
    // target and its two sources.
    Word(OperationWord(operation, std::popcount(varying)));
    if (modifiers >= 0) Word(modifiers);
    for (int i = 0; i < 4; ++i) {
      if (!(varying >> i & 1)) continue;
      Word(target[i]);
      for (int j = 0; j < sources.count; ++j) Word(sources.places[j][i]);
    }
  }
  for (int i = 0; i < 4; ++i) {
    // Varying components pass 0 here, which means that the register holds its own value again.
    if (mask >> i & 1) SetValue(target[i], uniforms[i]);
  }
}

size_t ProgramBuilder::StartMemory(Operation operation) {
  Word(OperationWord(operation));
  Word(0);
  return program_.code.size() - 2;
}

void ProgramBuilder::FinishMemory(size_t start) {
  // The length includes the operation and this word itself.
  program_.code[start + 1] = static_cast<uint16_t>(program_.code.size() - start);
}

}  // namespace compat::shader
