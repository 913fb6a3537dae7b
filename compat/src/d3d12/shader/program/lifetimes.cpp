/*
 * Works backwards through the code to learn which temporary components are still to be read.
 * FindObserved and FindBlocks first prepare what derivatives read and how blocks nest; then Walk
 * runs until the sets at loop starts stop changing, and once more to write masks, last uses and
 * dead marks into the code. The steps of a walk share live_, which holds what is live at the
 * current point, while a Flow keeps the sets that jumps and joins need further up. After the last
 * walk live_ describes the start of the program, which is what IsReadFirst asks about.
 */
#include "lifetimes.h"

#include <algorithm>

namespace compat::shader {

using dxbc::Opcode;
using dxbc::OperandType;

namespace {

// Loops within loops take a few rounds until their starts are known.
constexpr int kMaxRounds = 12;

// Beyond this the sets would take more memory than they save time.
constexpr size_t kMaxSetWords = 1 << 22;

}  // namespace

Lifetimes::Lifetimes(ShaderCode& code) : code_(code), flows_(code.instructions.size()) {
  live_.resize((code.temp_count * 4 + 63) / 64);
  FindObserved();
  // Without fitting blocks the code stays unmarked: emptied flows make IsNeeded say yes to
  // everything, and the full live_ does the same for IsReadFirst.
  if (!FindBlocks()) {
    // Everything may be read. The builder will say what is wrong, if anything is.
    flows_.assign(flows_.size(), {});
    std::fill(live_.begin(), live_.end(), ~uint64_t{0});
    return;
  }
  // A value read at the top of a loop and written at its bottom looks dead in the first round, as
  // the loop's start is not known yet; the second round brings it to the end of the body. Code
  // without loops takes one round before the last walk.
  has_changed_ = true;
  for (int round = 0; round < kMaxRounds && has_changed_; ++round) {
    has_changed_ = false;
    Walk();
  }
  for (Flow& flow : flows_) {
    // If the rounds ran out, full sets replace the unfinished ones, so that the last walk keeps
    // too much rather than too little.
    if (has_changed_) std::fill(flow.after.begin(), flow.after.end(), ~uint64_t{0});
  }
  is_final_ = true;
  Walk();
}

void Lifetimes::FindObserved() {
  observed_until_.resize(code_.temp_count * 4);
  std::vector<uint32_t> in_loop;  // Components read since the start of the outermost loop.
  int loop_depth = 0;
  for (uint32_t i = 0; i < code_.instructions.size(); ++i) {
    const Instruction& instruction = code_.instructions[i];
    switch (instruction.opcode) {
      case Opcode::kLoop:
        ++loop_depth;
        continue;
      case Opcode::kEndLoop:
        // A return in a loop may come before a derivative of a later iteration. For a derivative
        // at 10 in a loop that ends at 20 the limit becomes 20, so a return at 15 still counts as
        // earlier.
        if (--loop_depth) continue;
        for (const uint32_t component : in_loop) observed_until_[component] = i;
        in_loop.clear();
        continue;
      case Opcode::kDerivRtxCoarse:
      case Opcode::kDerivRtxFine:
      case Opcode::kDerivRtyCoarse:
      case Opcode::kDerivRtyFine:
      case Opcode::kLod:
        break;
      default:
        continue;
    }
    const Operand& operand = instruction.operands[1];
    if (!IsTemp(operand)) continue;
    for (const uint8_t from : operand.swizzle) {
      const uint32_t component = operand.indices[0].immediate * 4 + from;
      observed_until_[component] = i;
      if (loop_depth) in_loop.push_back(component);
    }
  }
}

Lifetimes::Set Lifetimes::ObservedAfter(uint32_t index) const {
  Set observed(live_.size());
  for (uint32_t i = 0; i < observed_until_.size(); ++i) {
    if (index < observed_until_[i]) observed[i / 64] |= uint64_t{1} << i % 64;
  }
  return observed;
}

bool Lifetimes::IsObservedAfter(uint32_t index) const {
  return std::ranges::any_of(observed_until_, [&](uint32_t last) { return index < last; });
}

bool Lifetimes::IsNeeded(uint32_t flow_instruction, uint32_t component) const {
  const Set& needed = flows_[flow_instruction].needed;
  return needed.empty() || needed[component / 64] >> component % 64 & 1;
}

bool Lifetimes::IsTemp(const Operand& operand) const {
  return operand.type == OperandType::kTemp && operand.indices[0].immediate < code_.temp_count;
}

bool Lifetimes::FindBlocks() {
  std::vector<uint32_t> open;
  size_t flow_count = 0;
  const auto kind = [&](uint32_t index) { return code_.instructions[index].opcode; };
  for (uint32_t i = 0; i < flows_.size(); ++i) {
    Flow& flow = flows_[i];
    const Opcode opcode = kind(i);
    flow.is_flow = true;
    const bool is_inside = !open.empty();
    flow.start = is_inside ? open.back() : 0;
    bool fits = true;
    switch (opcode) {
      case Opcode::kIf:
      case Opcode::kLoop:
      case Opcode::kSwitch:
        flow.start = i;
        open.push_back(i);
        break;
      case Opcode::kEndIf:
      case Opcode::kEndLoop:
      case Opcode::kEndSwitch:
        fits = is_inside && kind(flow.start) == (opcode == Opcode::kEndIf     ? Opcode::kIf
                                                 : opcode == Opcode::kEndLoop ? Opcode::kLoop
                                                                              : Opcode::kSwitch);
        if (fits) open.pop_back();
        flows_[flow.start].end = i;
        break;
      case Opcode::kElse:
        fits = is_inside && kind(flow.start) == Opcode::kIf && !flows_[flow.start].otherwise;
        flows_[flow.start].otherwise = i;
        break;
      case Opcode::kCase:
      case Opcode::kDefault:
        fits = is_inside && kind(flow.start) == Opcode::kSwitch;
        if (opcode == Opcode::kDefault) flows_[flow.start].has_default = true;
        break;
      case Opcode::kBreak:
      case Opcode::kContinue:
        fits = false;
        // Goes from the outermost block inwards, so the innermost fitting one remains. In a switch
        // within a loop, a break leaves the switch and a continue belongs to the loop.
        for (const uint32_t block : open) {
          const bool is_target = kind(block) == Opcode::kLoop ||
                                 (kind(block) == Opcode::kSwitch && opcode == Opcode::kBreak);
          if (is_target) flow.start = block;
          fits = fits || is_target;
        }
        break;
      case Opcode::kRet:
      case Opcode::kRetC:
      case Opcode::kDiscard:
        break;
      default:
        flow.is_flow = false;
        continue;
    }
    if (!fits || ++flow_count * live_.size() > kMaxSetWords) return false;
    flow.after.resize(live_.size());
  }
  return open.empty();
}

void Lifetimes::Walk() {
  std::fill(live_.begin(), live_.end(), 0);
  for (auto i = static_cast<uint32_t>(flows_.size()); i-- > 0;) {
    if (flows_[i].is_flow) {
      WalkFlow(i);
    } else {
      WalkInstruction(i);
    }
  }
}

void Lifetimes::Join(const Set& other) {
  for (size_t i = 0; i < live_.size(); ++i) live_[i] |= other[i];
}

// Backwards: from what is live after the instruction to what is live before it.
void Lifetimes::WalkFlow(uint32_t index) {
  Flow& flow = flows_[index];
  Flow& start = flows_[flow.start];
  const Instruction& instruction = code_.instructions[index];
  switch (instruction.opcode) {
    case Opcode::kIf:
      // live_ describes the start of the first branch here; the other way leads into the else or,
      // without one, past the end.
      Join(flows_[flow.otherwise ? flow.otherwise : flow.end].after);
      break;
    case Opcode::kElse:
      flow.after = live_;
      // Above this point lies the end of the first branch, which goes on after the whole if and
      // not into the else.
      live_ = flows_[start.end].after;
      break;
    case Opcode::kLoop:
      has_changed_ = has_changed_ || flow.after != live_;
      if (!is_final_) flow.after = live_;
      break;
    case Opcode::kEndLoop:
      flow.after = live_;
      // The end of the body leads back to its start. What follows the loop is reached through
      // breaks, which take it from the set saved here.
      live_ = start.after;
      break;
    case Opcode::kEndIf:
      flow.after = live_;
      break;
    case Opcode::kEndSwitch:
      flow.after = live_;
      // The labels gather their sets here on the way up, so those of the previous round have to go
      // first.
      std::fill(start.after.begin(), start.after.end(), 0);
      break;
    case Opcode::kCase:
    case Opcode::kDefault:
      for (size_t i = 0; i < live_.size(); ++i) start.after[i] |= live_[i];
      break;
    case Opcode::kSwitch:
      live_ = flow.after;
      if (!flow.has_default) Join(flows_[flow.end].after);
      break;
    case Opcode::kBreak:
      live_ = flows_[start.end].after;
      break;
    case Opcode::kContinue:
      live_ = start.after;
      break;
    case Opcode::kRet:
      live_ = ObservedAfter(index);
      break;
    case Opcode::kRetC:
      // The set for the jump covers the way out only, while live_ also has to serve the pixels
      // that go on.
      if (is_final_) flow.needed = ObservedAfter(index);
      Join(ObservedAfter(index));
      break;
    default:
      break;
  }
  // Taken before the condition is read, so a register that only the condition needs does not
  // count.
  if (is_final_ && instruction.opcode != Opcode::kRetC) flow.needed = live_;
  if (instruction.operand_count) {
    if (is_final_ && IsTemp(instruction.operands[0])) {
      Operand& operand = code_.instructions[index].operands[0];
      const uint32_t component = operand.indices[0].immediate * 4 + operand.swizzle[0];
      operand.is_last_use = !IsLive(component);
    }
    Read(instruction.operands[0], 1);
  }
}

void Lifetimes::WalkInstruction(uint32_t index) {
  Instruction& instruction = code_.instructions[index];
  const int destination_count = GetOpcodeInfo(instruction.opcode).destination_count;
  const bool has_effects = HasEffects(instruction.opcode);
  bool is_used = has_effects;
  uint8_t written = 0;
  std::array<uint8_t, 2> masks{};
  for (int i = 0; i < destination_count && !has_effects; ++i) {
    Operand& operand = instruction.operands[i];
    masks[i] = operand.type == OperandType::kNull ? 0 : operand.mask;
    const uint32_t first = operand.indices[0].immediate * 4;
    for (int component = 0; component < 4 && IsTemp(operand); ++component) {
      if (!IsLive(first + component)) masks[i] &= ~(1 << component);
    }
    written |= masks[i];
    is_used = is_used || masks[i];
  }
  // Clearing waits for this second loop, so that two destinations in the same register are both
  // judged by what is live after the instruction.
  for (int i = 0; i < destination_count && !has_effects; ++i) {
    Operand& operand = instruction.operands[i];
    const uint32_t first = operand.indices[0].immediate * 4;
    for (int component = 0; component < 4 && IsTemp(operand); ++component) {
      if (masks[i] >> component & 1) {
        live_[(first + component) / 64] &= ~(uint64_t{1} << (first + component) % 64);
      }
    }
    // Earlier rounds may know too few readers, and a mask cut down then would lose components for
    // good.
    if (is_final_) operand.mask = masks[i];
    // The index of an array element.
    if (masks[i]) Read(operand, 0);
  }
  instruction.is_dead = !is_used;
  // The operands of a dead instruction are not read, so what was computed only for it dies in the
  // same walk.
  if (!is_used) return;
  const uint8_t read = IsByComponent(instruction.opcode) ? written : 0xF;
  // The instruction's own results have left live_ by now and its sources are not in it yet. In add
  // r0.x, r0.x, r1.x the old r0.x is therefore read for the last time, even if the new one is
  // needed later.
  for (int i = destination_count; i < instruction.operand_count && is_final_; ++i) {
    Operand& operand = instruction.operands[i];
    operand.is_last_use = IsTemp(operand);
    for (int component = 0; component < 4 && operand.is_last_use; ++component) {
      const uint32_t from = operand.indices[0].immediate * 4 + operand.swizzle[component];
      if (read >> component & 1 && IsLive(from)) operand.is_last_use = false;
    }
  }
  for (int i = has_effects ? 0 : destination_count; i < instruction.operand_count; ++i) {
    Read(instruction.operands[i], read);
  }
}

void Lifetimes::Read(const Operand& operand, uint8_t mask) {
  const auto add = [&](uint32_t number, int component) {
    if (number >= code_.temp_count) return;
    const uint32_t bit = number * 4 + component;
    live_[bit / 64] |= uint64_t{1} << bit % 64;
  };
  // Index registers are read whatever the mask is; the call with mask 0 relies on this for the
  // index of an array destination.
  for (int i = 0; i < operand.index_count; ++i) {
    const Index& index = operand.indices[i];
    if (index.is_relative) add(index.relative_register, index.relative_component);
  }
  for (int i = 0; i < 4 && operand.type == OperandType::kTemp; ++i) {
    if (mask >> i & 1) add(operand.indices[0].immediate, operand.swizzle[i]);
  }
}

}  // namespace compat::shader
