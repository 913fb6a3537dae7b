// Uniform values: results that depend on constants only and so are the same for all lanes. They get
// places of their own, worked out once when the program is bound, and instructions read them there.
// The register itself keeps its old contents until control flow comes together from ways that may
// have left different values in it; then the uniform value is moved where it belongs.
#include "program_builder.h"

#include <algorithm>

namespace compat::shader {

using dxbc::Opcode;
using dxbc::OperandType;

namespace {

constexpr size_t kPlaceLimit = 0x10000 / kPlaceScale;

// Enough room stays for the immediates and constants of the rest of the program.
constexpr uint32_t kMaxUniformPlaces = kPlaceLimit / 2;

}  // namespace

void ProgramBuilder::FindWrites() {
  uniform_of_.assign(kPlaceLimit, 0);
  is_uniform_.assign(kPlaceLimit, false);
  is_listed_.assign(kPlaceLimit, false);
  is_written_.assign(kPlaceLimit, false);
  writes_.resize(source_.temp_count * 4);
  block_ends_.resize(source_.instructions.size());
  std::vector<uint32_t> open;
  for (uint32_t i = 0; i < source_.instructions.size(); ++i) {
    const Instruction& instruction = source_.instructions[i];
    switch (instruction.opcode) {
      case Opcode::kRet:
      case Opcode::kRetC:
        may_return_early_ = may_return_early_ || i + 1 < source_.instructions.size();
        break;
      case Opcode::kIf:
      case Opcode::kLoop:
      case Opcode::kSwitch:
        open.push_back(i);
        break;
      case Opcode::kEndIf:
      case Opcode::kEndLoop:
      case Opcode::kEndSwitch:
        if (open.empty()) return;  // Reported when it is built.
        block_ends_[open.back()] = i;
        open.pop_back();
        break;
      default:
        break;
    }
    for (int j = 0; j < GetOpcodeInfo(instruction.opcode).destination_count; ++j) {
      const Operand& operand = instruction.operands[j];
      const uint32_t number = operand.indices[0].immediate;
      if (operand.type != OperandType::kTemp || number >= source_.temp_count) continue;
      for (int component = 0; component < 4; ++component) {
        if (operand.mask >> component & 1) writes_[number * 4 + component].push_back(i);
      }
    }
  }
}

uint16_t ProgramBuilder::Resolve(uint16_t place) const {
  const uint16_t uniform = uniform_of_[place / kPlaceScale];
  return uniform ? uniform : place;
}

ProgramBuilder::Places ProgramBuilder::Resolve(Places places, uint8_t mask) const {
  for (int i = 0; i < 4; ++i) {
    if (mask >> i & 1) places[i] = Resolve(places[i]);
  }
  return places;
}

bool ProgramBuilder::IsInput(uint16_t place) const {
  const uint32_t number = place / kPlaceScale;
  return number >= program_.first_input && number < program_.first_output;
}

bool ProgramBuilder::MayStandApart(uint16_t place) const {
  const uint32_t number = place / kPlaceScale;
  const bool is_scratch = number <= kScratchCount;
  const bool is_temp = number >= first_temp_ && number < first_temp_ + source_.temp_count * 4;
  return (is_scratch || is_temp) && HasRoomForUniforms();
}

bool ProgramBuilder::HasRoomForUniforms() const {
  return program_.place_count < kMaxUniformPlaces;
}

void ProgramBuilder::SetValue(uint16_t place, uint16_t uniform) {
  const uint32_t number = place / kPlaceScale;
  if (uniform && number >= first_temp_ && !is_listed_[number]) {
    is_listed_[number] = true;
    held_uniforms_.push_back(place);
  }
  uniform_of_[number] = uniform;
  is_written_[number] = is_written_[number] || (blocks_.size() == 1 && !returns_early_);
}

uint16_t ProgramBuilder::WrittenPlace(uint16_t place) {
  SetValue(place, 0);
  return place;
}

uint16_t ProgramBuilder::NewUniform() {
  const Place place = AllocatePlaces(1);
  is_uniform_[place] = true;
  return PlaceWord(place);
}

// The key is the operation with its operands but without the place of the result.
uint16_t ProgramBuilder::UniformResult(const std::vector<uint16_t>& key) {
  const auto [entry, is_new] = uniform_results_.try_emplace(key, uint16_t{0});
  if (!is_new) return entry->second;
  entry->second = NewUniform();
  auto& code = program_.uniform_code;
  const size_t start = code.size();
  code.insert(code.end(), key.begin(), key.end());
  const size_t result = start + 1 + HasModifiers(static_cast<Operation>(key[0] / 4));
  code.insert(code.begin() + static_cast<ptrdiff_t>(result), entry->second);
  return entry->second;
}

// Puts uniform values into their registers where instructions in the range write these, if anybody
// still reads them. For a jump the values stay known: other lanes do not take it.
void ProgramBuilder::Settle(uint32_t first, uint32_t last, bool is_jump) {
  size_t kept = 0;
  std::vector<uint16_t> settled;
  for (const uint16_t place : held_uniforms_) {
    if (!uniform_of_[place / kPlaceScale]) {
      is_listed_[place / kPlaceScale] = false;
      continue;
    }
    const auto& writes = writes_[place / kPlaceScale - first_temp_];
    const auto write = std::lower_bound(writes.begin(), writes.end(), first);
    const bool is_written = write != writes.end() && *write < last;
    if (is_written) settled.push_back(place);
    is_listed_[place / kPlaceScale] = !is_written || is_jump;
    if (!is_written || is_jump) held_uniforms_[kept++] = place;
  }
  held_uniforms_.resize(kept);
  std::vector<uint16_t> needed;
  for (const uint16_t place : settled) {
    const uint32_t component = place / kPlaceScale - first_temp_;
    if (!unreachable_ && lifetimes_.IsNeeded(instruction_index_, component)) {
      needed.push_back(place);
    }
  }
  MoveHome(needed);
  if (is_jump) return;
  for (const uint16_t place : settled) uniform_of_[place / kPlaceScale] = 0;
}

// The pixels that stay may still read registers of those that leave.
void ProgramBuilder::SettleForNeighbours() {
  std::vector<uint16_t> needed;
  for (const uint16_t place : held_uniforms_) {
    const uint32_t number = place / kPlaceScale;
    if (uniform_of_[number] && lifetimes_.IsNeeded(instruction_index_, number - first_temp_)) {
      needed.push_back(place);
    }
  }
  MoveHome(needed);
}

// For derivatives: pixels that have returned left their values in the register itself, so it has to
// hold those of the others as well.
ProgramBuilder::Places ProgramBuilder::ReadAsNeighbour(const Operand& operand, uint8_t mask) {
  if (operand.type != OperandType::kTemp || !may_return_early_) {
    return ReadUnmodified(operand, mask);
  }
  const Place first = FindRegister(operand);
  Places places{};
  std::vector<uint16_t> apart;
  for (int i = 0; i < 4; ++i) {
    if (!(mask >> i & 1)) continue;
    places[i] = PlaceWord(first + operand.swizzle[i]);
    if (uniform_of_[places[i] / kPlaceScale]) apart.push_back(places[i]);
  }
  MoveHome(apart);
  return places;
}

void ProgramBuilder::MoveHome(const std::vector<uint16_t>& places) {
  for (size_t i = 0; i < places.size(); i += 4) {
    const size_t count = std::min<size_t>(4, places.size() - i);
    Word(OperationWord(Operation::kMove, static_cast<int>(count)));
    for (size_t j = i; j < i + count; ++j) {
      Word(places[j]);
      Word(Resolve(places[j]));
    }
  }
}

// Reading a register that was never written gives 0, not what the last pixels left there.
void ProgramBuilder::ListCleared() {
  const uint32_t end_of_outputs = program_.first_output + program_.output_count;
  const bool clears_outputs = source_.type == dxbc::ProgramType::kGeometry;
  const uint32_t end_of_temps = first_temp_ + source_.temp_count * 4;
  uint32_t end = end_of_temps;
  for (const IndexableTemp& array : source_.indexable_temps) end += array.element_count * 4;
  for (uint32_t i = program_.first_output; i < end; ++i) {
    const bool is_cleared = i < end_of_outputs ? clears_outputs || !is_written_[i]
                            : i < end_of_temps ? lifetimes_.IsReadFirst(i - first_temp_)
                                               : true;
    if (is_cleared) program_.cleared.push_back(static_cast<Place>(i));
  }
}

}  // namespace compat::shader
