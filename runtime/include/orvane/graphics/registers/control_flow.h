// One decoder of control flow for everything that follows it: translation, analysis and
// interpreter.
//
//   VisitControlFlow(instruction, index, is_vertex_shader,
//                    ControlFlowVisitor{[&](const ExecRecord& exec) { ... },
//                                       [&](const JumpRecord& jump) { ... },
//                                       [](const auto&) {}});
#pragma once

#include <orvane/graphics/registers/microcode.h>

#include <cstdint>

namespace orvane::graphics {

struct NopRecord {
  uint32_t dword_index = 0;
};

// A function for each kind of record, or one for several.
template <typename... Functions>
struct ControlFlowVisitor : Functions... {
  using Functions::operator()...;
};
template <typename... Functions>
ControlFlowVisitor(Functions...) -> ControlFlowVisitor<Functions...>;

// Calls `visit` with the record of the instruction, unless that has no effect at all.
template <typename Visitor>
void VisitControlFlow(CfInstruction instruction, uint32_t cf_index, bool is_vertex_shader,
                      Visitor&& visit) {
  const auto parse_and_visit = [&]<typename Record>(auto parse, Record record) {
    parse(instruction, cf_index, record);
    visit(record);
  };
  switch (instruction.opcode()) {
    case CfOpcode::kNop:
      visit(NopRecord{cf_index});
      break;
    case CfOpcode::kExec:
    case CfOpcode::kExecEnd:
    case CfOpcode::kCondExec:
    case CfOpcode::kCondExecEnd:
    case CfOpcode::kPredExec:
    case CfOpcode::kPredExecEnd:
    case CfOpcode::kCondExecClean:
    case CfOpcode::kCondExecCleanEnd:
      parse_and_visit(ParseAnyExecInstruction, ExecRecord());
      break;
    case CfOpcode::kLoopStart:
      parse_and_visit(ParseLoopStartInstruction, LoopStartRecord());
      break;
    case CfOpcode::kLoopEnd:
      parse_and_visit(ParseLoopEndInstruction, LoopEndRecord());
      break;
    case CfOpcode::kCondCall:
      parse_and_visit(ParseCallInstruction, CallRecord());
      break;
    case CfOpcode::kReturn:
      parse_and_visit(ParseReturnInstruction, ReturnRecord());
      break;
    case CfOpcode::kCondJump:
      parse_and_visit(ParseJumpInstruction, JumpRecord());
      break;
    case CfOpcode::kAlloc: {
      AllocRecord record;
      ParseAllocInstruction(instruction, cf_index, is_vertex_shader, record);
      visit(record);
      break;
    }
    case CfOpcode::kNoEffect:
      break;
  }
}

}  // namespace orvane::graphics
