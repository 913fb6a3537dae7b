/*
 * Checks that the structured control flow of a shader nests and ends properly, recording faults as
 * it goes instead of stopping at the first. One pass over the instructions keeps a stack of the
 * open ifs, loops and switches: openers push, closers pop a matching top, and what remains at the
 * end is reported. Switch blocks also carry the labels seen so far and whether the current case
 * can still fall through.
 */
#include <algorithm>
#include <initializer_list>
#include <optional>
#include <set>

#include "checker_steps.h"

namespace orvane::graphics::dxbc {
namespace {

struct Block {
  Opcode opcode;
  bool has_else = false;
  bool has_default = false;
  bool is_case_open = false;  // Instructions since the last case that do not leave it.
  std::set<uint32_t> cases = {};
};

}  // namespace

void CheckFlow(std::span<const ReadInstruction> instructions, Faults& faults) {
  std::vector<Block> blocks;
  std::optional<Opcode> last;
  const auto is_inside = [&blocks](std::initializer_list<Opcode> opcodes) {
    return std::ranges::any_of(blocks, [&](const Block& block) {
      return std::ranges::find(opcodes, block.opcode) != opcodes.end();
    });
  };
  for (const ReadInstruction& instruction : instructions) {
    if (IsDeclaration(instruction)) continue;
    const Opcode opcode = instruction.opcode;
    const bool is_label = opcode == Opcode::kCase || opcode == Opcode::kDefault;
    if (last == Opcode::kSwitch && !is_label && opcode != Opcode::kEndSwitch) {
      faults.AddAt(instruction, "a switch begins with a case");
    }
    // On a mismatch the stack stays as it was, so a stray endif inside a loop costs one fault and
    // the loop can still be closed by its own endloop.
    const auto ends = [&](Opcode begin) {
      if (blocks.empty() || blocks.back().opcode != begin) {
        faults.AddAt(instruction, "closes what is not open");
        return;
      }
      if (begin == Opcode::kSwitch && blocks.back().is_case_open) {
        faults.AddAt(instruction, "the last case runs into the end");
      }
      blocks.pop_back();
    };
    switch (opcode) {
      case Opcode::kIf:
      case Opcode::kLoop:
      case Opcode::kSwitch:
        blocks.push_back({.opcode = opcode});
        break;
      case Opcode::kElse:
        if (blocks.empty() || blocks.back().opcode != Opcode::kIf || blocks.back().has_else) {
          faults.AddAt(instruction, "has no if");
        } else {
          blocks.back().has_else = true;
        }
        break;
      case Opcode::kEndIf:
        ends(Opcode::kIf);
        break;
      case Opcode::kEndLoop:
        ends(Opcode::kLoop);
        break;
      case Opcode::kEndSwitch:
        ends(Opcode::kSwitch);
        break;
      case Opcode::kCase:
      case Opcode::kDefault:
        if (blocks.empty() || blocks.back().opcode != Opcode::kSwitch) {
          faults.AddAt(instruction, "has no switch");
          break;
        }
        // Labels in a row are fine, as the flag is still false after the first one.
        if (blocks.back().is_case_open) faults.AddAt(instruction, "the case before runs into it");
        if (opcode == Opcode::kDefault) {
          if (blocks.back().has_default) faults.AddAt(instruction, "a second default");
          blocks.back().has_default = true;
        } else if (!blocks.back().cases.insert(instruction.sources[0].immediate[0]).second) {
          faults.AddAt(instruction, "the case is there already");
        }
        break;
      case Opcode::kBreak:
        // Looks at the whole stack, because a break can stand in an if within the loop or switch.
        if (!is_inside({Opcode::kLoop, Opcode::kSwitch}))
          faults.AddAt(instruction, "leaves nothing");
        break;
      case Opcode::kContinue:
        if (!is_inside({Opcode::kLoop})) faults.AddAt(instruction, "is in no loop");
        break;
      default:
        break;
    }
    // Judged by the innermost block after the instruction took effect. A break inside an if does
    // not end the case, and the endif marks it open again, so switch, case, if, break, endif,
    // endswitch is a fault.
    if (!blocks.empty() && blocks.back().opcode == Opcode::kSwitch && !is_label &&
        opcode != Opcode::kSwitch) {
      blocks.back().is_case_open =
          opcode != Opcode::kBreak && opcode != Opcode::kContinue && opcode != Opcode::kRet;
    }
    last = opcode;
  }
  if (!blocks.empty()) faults.Add("{} blocks are not closed", blocks.size());
  // Empty code fails too, since an empty optional differs from any opcode.
  if (last != Opcode::kRet) faults.Add("the code does not end with ret");
}

}  // namespace orvane::graphics::dxbc
