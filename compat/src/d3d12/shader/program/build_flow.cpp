// Control flow. Lanes that take different ways run one way after the other: those whose turn has
// not come, or is over, wait in the level of the block until the ways meet again. Whenever the last
// running lane leaves, the code goes on at the next place where waiting lanes may come back.
#include "d3d12/shader/engine/execution.h"
#include "program_builder.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace compat::shader {

using dxbc::Opcode;

// A block's level is its index in blocks_, so the outermost one gets 0 and a block directly inside
// it 1. At kMaxLevels nothing is pushed and blocks_.back() is still the parent, so callers have to
// check good_ before they touch the new block.
void ProgramBuilder::Open(Block::Kind kind) {
  if (blocks_.size() >= kMaxLevels) {
    Fail("blocks nested too deeply");
    return;
  }
  Block block;
  block.kind = kind;
  block.level = static_cast<uint16_t>(blocks_.size());
  block.first_instruction = instruction_index_;
  if (kind != Block::Kind::kBody) block.last_instruction = block_ends_[instruction_index_];
  Settle(block.first_instruction, block.last_instruction);
  blocks_.push_back(std::move(block));
}

// Fills gaps of two code words, low half first: 0x00012345 becomes 0x2345, 0x0001. The list is
// emptied so that a second call leaves the written targets alone; BuildEnd relies on this when it
// patches the ends of an else twice.
void ProgramBuilder::Patch(std::vector<size_t>& places, uint32_t value) {
  for (const size_t place : places) {
    program_.code[place] = static_cast<uint16_t>(value);
    program_.code[place + 1] = static_cast<uint16_t>(value >> 16);
  }
  places.clear();
}

// Code after a jump becomes reachable again here, because waiting lanes may come back even if no
// running lane gets this far.
void ProgramBuilder::Meet() {
  Patch(blocks_.back().meetings, Position());
  unreachable_ = false;
}

// Leaves a gap for the address of the next meeting. It goes to the block that is innermost at this
// moment, so calling this before or after a pop_back decides which block fills it.
void ProgramBuilder::MeetNext() {
  blocks_.back().meetings.push_back(program_.code.size());
  LongWord(0);
}

ProgramBuilder::Block* ProgramBuilder::Innermost(bool loops_only) {
  // A continue passes over switches, a break stops at them, and both pass over ifs. The result
  // points into blocks_, so it holds only until a block is opened or closed.
  for (auto block = blocks_.rbegin(); block != blocks_.rend(); ++block) {
    if (block->kind == Block::Kind::kLoop) return &*block;
    if (block->kind == Block::Kind::kSwitch && !loops_only) return &*block;
  }
  Fail("a jump outside of any loop");
  return nullptr;
}

void ProgramBuilder::BuildIf(const Instruction& instruction) {
  // Taking the test out also resets test_, so a later if cannot pick up this condition.
  const Test test = std::exchange(test_, {});
  const uint16_t condition =
      test.is_set ? test.value : Read(instruction.operands[0], 1, Kind::kFloat)[0];
  Open(Block::Kind::kIf);
  if (!good_) return;
  Block& block = blocks_.back();
  // If all lanes agree, a plain jump is enough and nobody ever waits at this level. A test taken
  // over from BuildTest does not count as uniform; BuildTest refuses those where value and mask
  // both are.
  block.is_uniform = !test.is_set && IsUniform(condition);
  if (block.is_uniform) {
    // The jump leads around the branch, so its condition is the reverse of the if's: a branch for
    // nonzero values is jumped over on zero.
    Word(OperationWord(instruction.test_nonzero ? Operation::kJumpIfUniformZero
                                                : Operation::kJumpIfUniformNonZero));
    Word(condition);
  } else {
    Word(OperationWord(test.is_set
                           ? instruction.test_nonzero ? Operation::kIfAnyBit : Operation::kIfNoBit
                       : instruction.test_nonzero ? Operation::kIfNonZero
                                                  : Operation::kIfZero));
    Word(condition);
    if (test.is_set) Word(test.mask);
    Word(block.level);
  }
  // BuildElse fills this gap with the start of the second branch, or BuildEnd with the place after
  // the block.
  block.otherwise.push_back(program_.code.size());
  LongWord(0);
}

// Ends a branch that all lanes took, or none. Those who have left it meet further out.
void ProgramBuilder::LeaveUniformBranch() {
  // Since nobody waits at the level of a uniform block, gaps left by jumps inside it pass to the
  // parent. That has to happen before the block is popped. Only ifs are marked uniform, so there
  // is a block below.
  auto& meetings = blocks_.back().meetings;
  auto& outer = blocks_[blocks_.size() - 2].meetings;
  outer.insert(outer.end(), meetings.begin(), meetings.end());
  meetings.clear();
}

// Most conditions are some bits of a value. When nothing else reads them, the if tests them itself.
bool ProgramBuilder::BuildTest(const Instruction& instruction) {
  // With a result mask of 0b0010, the one bit gives component 1, and the first swizzle of the if
  // has to be 1 as well. The if must also be the last reader, because once the two are joined the
  // result of the and is not written to its register.
  const Operand& result = instruction.operands[0];
  if (instruction.opcode != Opcode::kAnd || result.type != dxbc::OperandType::kTemp ||
      std::popcount(result.mask) != 1 || instruction_index_ + 1 >= source_.instructions.size()) {
    return false;
  }
  const Instruction& next = source_.instructions[instruction_index_ + 1];
  const Operand& condition = next.operands[0];
  if (next.opcode != Opcode::kIf || !condition.is_last_use || condition.IsModified() ||
      condition.type != result.type || condition.indices[0] != result.indices[0] ||
      condition.swizzle[0] != std::countr_zero(result.mask)) {
    return false;
  }
  const int component = std::countr_zero(result.mask);
  const uint16_t value = Read(instruction.operands[1], result.mask, Kind::kInteger)[component];
  const uint16_t mask = Read(instruction.operands[2], result.mask, Kind::kInteger)[component];
  // With both uniform the and is built as usual, so that BuildIf can still choose the plain jump.
  if (IsUniform(value) && IsUniform(mask)) return false;
  test_ = {true, value, mask};
  return true;
}

void ProgramBuilder::BuildElse() {
  Block& block = blocks_.back();
  if (block.kind != Block::Kind::kIf) {
    Fail("no if to belong to");
    return;
  }
  Settle(block.first_instruction, block.last_instruction);
  if (block.is_uniform) {
    LeaveUniformBranch();
    Word(OperationWord(Operation::kJump));
  } else {
    Meet();
    Word(OperationWord(Operation::kElse));
    Word(block.level);
  }
  // This gap belongs to the operation that ends the first branch. Only after it is otherwise
  // patched, so lanes that skip the first branch land behind the operation instead of running it.
  block.ends.push_back(program_.code.size());
  LongWord(0);
  // The second branch is entered from the if, so it can be reached even when the first one ended
  // in a jump.
  unreachable_ = false;
  Patch(block.otherwise, Position());
  block.kind = Block::Kind::kElse;
}

void ProgramBuilder::BuildEnd(const Instruction& instruction) {
  using enum Block::Kind;
  const Block& open = blocks_.back();
  const bool fits = instruction.opcode == Opcode::kEndIf
                        ? open.kind == kIf || open.kind == kElse
                        : open.kind == (instruction.opcode == Opcode::kEndLoop ? kLoop : kSwitch);
  if (!fits) {
    Fail("the end of another block");
    return;
  }
  // A copy, because its lists are still needed once the block is popped.
  Block block = open;
  Settle(block.first_instruction, block.last_instruction);
  if (block.is_uniform) {
    LeaveUniformBranch();
    blocks_.pop_back();
    Patch(block.otherwise, Position());
    Patch(block.ends, Position());
    unreachable_ = false;
    return;
  }
  Meet();
  // The way out of kElse leads to the kEndBlock and not past it, as lanes of the first branch may
  // still wait at this level.
  if (block.kind == kElse) Patch(block.ends, Position());
  if (block.kind == kLoop) {
    // Counted in source instructions, not in code words: a loop at instruction 10 that ends at 25
    // has length 15. Every continue of the loop gets the same number.
    const uint32_t length = instruction_index_ - block.first_instruction;
    Patch(block.lengths, length);
    Word(OperationWord(Operation::kEndLoop));
    Word(block.level);
    LongWord(block.start);
    LongWord(length);
  } else {
    Word(OperationWord(Operation::kEndBlock));
    Word(block.level);
  }
  blocks_.pop_back();
  // The block is popped by now, so this gap belongs to the parent, where the next waiting lanes
  // may be.
  MeetNext();
  // An if without an else that no lane entered goes on behind the end operation, and so do the
  // breaks of a loop or switch.
  Patch(block.otherwise, Position());
  Patch(block.ends, Position());
  if (block.kind == kSwitch) {
    auto& entries = program_.switches[block.switch_index].entries;
    // Stable, so entries with equal values keep the order of the source.
    std::stable_sort(entries.begin(), entries.end(),
                     [](const auto& a, const auto& b) { return a.value < b.value; });
  }
}

void ProgramBuilder::BuildSwitch(const Instruction& instruction) {
  const uint16_t selector = Read(instruction.operands[0], 1, Kind::kInteger)[0];
  Open(Block::Kind::kSwitch);
  if (!good_) return;
  Block& block = blocks_.back();
  block.switch_index = static_cast<uint32_t>(program_.switches.size());
  program_.switches.emplace_back();
  Word(OperationWord(Operation::kSwitch));
  Word(selector | (IsUniform(selector) ? 0 : kVarying));
  Word(block.level);
  LongWord(block.switch_index);
  // The first label fills this gap. From there the kCase operations form a chain, in which the gap
  // of each leads to the next and that of the last to the kEndBlock.
  MeetNext();
  block.ends.push_back(program_.code.size());
  LongWord(0);
  // Nothing between the switch and its first label can run, so BuildFlow drops it until BuildLabel
  // clears this.
  unreachable_ = true;
}

void ProgramBuilder::BuildLabel(const Instruction& instruction) {
  Block& block = blocks_.back();
  if (block.kind != Block::Kind::kSwitch) {
    Fail("no switch to belong to");
    return;
  }
  Program::SwitchTable& table = program_.switches[block.switch_index];
  // Labels in a row share what follows.
  const bool follows_label = !table.bodies.empty() && block.last_label + 1 == instruction_index_;
  block.last_label = instruction_index_;
  if (!follows_label) {
    // The number kNoLabel itself is reserved, so the highest usable label is one below it.
    if (table.bodies.size() == Program::SwitchTable::kNoLabel) {
      Fail("too many labels");
      return;
    }
    Settle(block.first_instruction, block.last_instruction);
    Meet();
    Word(OperationWord(Operation::kCase));
    Word(block.level);
    Word(static_cast<uint32_t>(table.bodies.size()));
    MeetNext();
    table.bodies.push_back(Position());
  }
  unreachable_ = false;
  const auto label = static_cast<uint32_t>(table.bodies.size() - 1);
  if (instruction.opcode == Opcode::kDefault) {
    table.default_label = label;
    return;
  }
  uint32_t value = 0;
  if (!Constant(instruction.operands[0], 0, value)) {
    Fail("a label that is not a number");
    return;
  }
  table.entries.push_back({value, label});
}

void ProgramBuilder::BuildJump(const Instruction& instruction) {
  const bool is_break = instruction.opcode == Opcode::kBreak;
  Block* block = Innermost(!is_break);
  if (!block) return;
  Settle(block->first_instruction, block->last_instruction, true);
  Word(OperationWord(is_break ? Operation::kBreak : Operation::kContinue));
  // The level is that of the loop or switch being left, whereas the gap from MeetNext belongs to
  // the innermost block. For a break in an if in a loop, the other lanes may be waiting in the if.
  Word(block->level);
  MeetNext();
  if (is_break) {
    block->ends.push_back(program_.code.size());
    LongWord(0);
  } else {
    LongWord(block->start);
    block->lengths.push_back(program_.code.size());
    LongWord(0);
  }
  unreachable_ = true;
}

void ProgramBuilder::BuildReturn(const Instruction& instruction) {
  const bool is_last = blocks_.size() == 1;
  // Only a plain ret outside of all inner blocks is not early.
  returns_early_ = returns_early_ || !is_last || instruction.opcode == Opcode::kRetC;
  SettleForNeighbours();
  if (instruction.opcode == Opcode::kRet) {
    Word(OperationWord(Operation::kReturn));
    MeetNext();
    unreachable_ = true;
    return;
  }
  const uint16_t condition = Read(instruction.operands[0], 1, Kind::kFloat)[0];
  Word(OperationWord(instruction.test_nonzero ? Operation::kReturnIfNonZero
                                              : Operation::kReturnIfZero));
  Word(condition);
  Word(ReturnFlags());
  // Lanes that fail the condition go on, so unlike after a plain ret the code below stays
  // reachable.
  MeetNext();
}

uint16_t ProgramBuilder::ReturnFlags() const {
  // The outermost block is skipped. A single open block that is not uniform, at any depth, is
  // enough to give up all flags.
  const bool may_wait = std::any_of(blocks_.begin() + 1, blocks_.end(),
                                    [](const Block& block) { return !block.is_uniform; });
  if (may_wait) return 0;
  if (program_.output_count) return kNobodyWaits;
  return kNobodyWaits |
         (lifetimes_.IsObservedAfter(instruction_index_) ? kOnlyQuadsRead : kNobodyReads);
}

bool ProgramBuilder::BuildFlow(const Instruction& instruction) {
  const Opcode opcode = instruction.opcode;
  const bool opens = opcode == Opcode::kIf || opcode == Opcode::kLoop || opcode == Opcode::kSwitch;
  const bool ends =
      opcode == Opcode::kEndIf || opcode == Opcode::kEndLoop || opcode == Opcode::kEndSwitch;
  const bool parts =
      opcode == Opcode::kElse || opcode == Opcode::kCase || opcode == Opcode::kDefault;
  // After a jump everything is dropped up to the else, label or end that belongs to the open
  // block. An if in the dropped part raises the count to 1 and its end lowers it to 0; is_inner is
  // taken before that, so this end is dropped too. The next end then closes the real block.
  if (unreachable_) {
    if (opens) ++unreachable_blocks_;
    const bool is_inner = unreachable_blocks_ > 0;
    if (ends && is_inner) --unreachable_blocks_;
    if (is_inner || (!ends && !parts)) return true;
  }
  switch (opcode) {
    case Opcode::kIf:
      BuildIf(instruction);
      return true;
    case Opcode::kElse:
      BuildElse();
      return true;
    case Opcode::kLoop:
      Open(Block::Kind::kLoop);
      if (!good_) return true;
      Word(OperationWord(Operation::kLoop));
      Word(blocks_.back().level);
      // Taken behind the kLoop operation, so further rounds do not run it again.
      blocks_.back().start = Position();
      return true;
    case Opcode::kSwitch:
      BuildSwitch(instruction);
      return true;
    case Opcode::kCase:
    case Opcode::kDefault:
      BuildLabel(instruction);
      return true;
    case Opcode::kEndIf:
    case Opcode::kEndLoop:
    case Opcode::kEndSwitch:
      BuildEnd(instruction);
      return true;
    case Opcode::kBreak:
    case Opcode::kContinue:
      BuildJump(instruction);
      return true;
    case Opcode::kRet:
    case Opcode::kRetC:
      BuildReturn(instruction);
      return true;
    case Opcode::kDiscard: {
      program_.may_discard = true;
      const uint16_t condition = Read(instruction.operands[0], 1, Kind::kFloat)[0];
      Word(OperationWord(instruction.test_nonzero ? Operation::kDiscardIfNonZero
                                                  : Operation::kDiscardIfZero));
      Word(condition);
      return true;
    }
    default:
      return false;
  }
}

}  // namespace compat::shader
