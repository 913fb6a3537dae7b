// The guest's control flow is a list of instructions that name each other by number. Shader code
// has only nested blocks, so the translation is a loop that runs the block which the program
// counter names: as the cases of a switch, or as conditionals that are skipped up to that block.
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include <algorithm>

namespace orvane::graphics {

using dxbc::Dest;
using dxbc::Scalar;
using dxbc::Src;
using dxbc::When;

namespace {

// After the bool constants.
constexpr uint32_t kFirstLoopVector = 2;

// No block has this number.
constexpr uint32_t kProgramEnd = 0xFFFFFFFF;

}  // namespace

void DxbcShaderTranslator::ProcessLabel(uint32_t cf_index) {
  if (!cf_index) return;  // That block is open from the start.
  CloseExecConditionals();
  dxbc::Assembler& a = code_assembler_;
  if (UseSwitchForControlFlow()) {
    JumpToLabel(cf_index);
    a.OpBreak();
    a.OpCase(Src::L(cf_index));
  } else {
    a.OpEndIf();
    const Scalar is_reached(PushSystemTemp(), 0);
    a.OpUGe(is_reached, Src::L(cf_index), program_counter());
    a.OpIf(When::kNonZero, is_reached);
    PopSystemTemp();
  }
}

void DxbcShaderTranslator::JumpToLabel(uint32_t cf_index) {
  code_assembler_.OpMov(program_counter(), Src::L(cf_index));
  code_assembler_.OpContinue();
}

// Constants.

Src DxbcShaderTranslator::LoadBoolConstants(uint32_t index) {
  return Src::CB(AssignCbuffer(buffers_.cbuffer_index_bool_loop_constants), kBoolLoopRegister,
                 index / 128)
      .Select(index / 32 % 4);
}

Src DxbcShaderTranslator::LoadLoopConstant(uint32_t index) {
  return Src::CB(AssignCbuffer(buffers_.cbuffer_index_bool_loop_constants), kBoolLoopRegister,
                 kFirstLoopVector + index / 4)
      .Select(index % 4);
}

// Blocks of instructions and jumps under a condition. Those that follow each other with the same
// one share a conditional.

void DxbcShaderTranslator::ProcessExecInstructionBegin(const ExecRecord& record) {
  DisassembleInstruction(record);
  UpdateExecConditionals(record.kind, record.bool_constant_index, record.condition);
}

void DxbcShaderTranslator::ProcessExecInstructionEnd(const ExecRecord& record) {
  if (!record.is_end) return;
  CloseInstructionPredication();
  // Only where the conditions hold: the conditionals around it stay open.
  if (UseSwitchForControlFlow()) {
    JumpToLabel(kProgramEnd);
  } else {
    code_assembler_.OpBreak();
  }
}

void DxbcShaderTranslator::ProcessJumpInstruction(const JumpRecord& record) {
  DisassembleInstruction(record);
  UpdateExecConditionals(record.kind, record.bool_constant_index, record.condition);
  CloseInstructionPredication();
  JumpToLabel(record.target_address);
}

void DxbcShaderTranslator::UpdateExecConditionals(ExecKind kind, uint32_t bool_constant_index,
                                                  bool condition) {
  const auto is_open = [&] {
    switch (kind) {
      case ExecKind::kConditional:
        return conditionals_.cf_exec_bool_constant == bool_constant_index &&
               conditionals_.cf_exec_bool_constant_condition == condition;
      case ExecKind::kPredicated:
        return conditionals_.cf_exec_predicated && !conditionals_.cf_exec_predicate_written &&
               conditionals_.cf_exec_predicate_condition == condition;
      default:
        return conditionals_.cf_exec_bool_constant == kUnassigned &&
               !conditionals_.cf_exec_predicated;
    }
  };
  if (is_open()) {
    EmitInstructionDisassembly();
    return;
  }

  CloseExecConditionals();
  EmitInstructionDisassembly();
  const When when = condition ? When::kNonZero : When::kZero;
  if (kind == ExecKind::kConditional) {
    const Scalar bit(PushSystemTemp(), 0);
    code_assembler_.OpAnd(bit, LoadBoolConstants(bool_constant_index),
                          Src::L(1u << bool_constant_index % 32));
    code_assembler_.OpIf(when, bit);
    PopSystemTemp();
    conditionals_.cf_exec_bool_constant = bool_constant_index;
    conditionals_.cf_exec_bool_constant_condition = condition;
  } else if (kind == ExecKind::kPredicated) {
    code_assembler_.OpIf(when, predicate());
    conditionals_.cf_exec_predicated = true;
    conditionals_.cf_exec_predicate_condition = condition;
  }
}

void DxbcShaderTranslator::CloseExecConditionals() {
  CloseInstructionPredication();
  if (conditionals_.cf_exec_bool_constant != kUnassigned || conditionals_.cf_exec_predicated)
    code_assembler_.OpEndIf();
  conditionals_.cf_exec_bool_constant = kUnassigned;
  conditionals_.cf_exec_predicated = false;
  conditionals_.cf_exec_predicate_written = false;
}

// Loops, up to four deep: the innermost one is in the first component, those around it follow.

void DxbcShaderTranslator::ProcessLoopStartInstruction(const LoopStartRecord& record) {
  CloseExecConditionals();
  DisassembleInstruction(record);
  EmitInstructionDisassembly();

  dxbc::Assembler& a = code_assembler_;
  const Src constant = LoadLoopConstant(record.loop_constant_index);
  const Scalar count(PushSystemTemp(), 0);
  a.OpAnd(count, constant, Src::L(0xFF));
  a.OpIf(When::kZero, count);
  JumpToLabel(record.loop_skip_address);
  a.OpEndIf();

  a.OpMov(Dest::R(temps_.system_temp_loop_count, "yzw"),
          Src::R(temps_.system_temp_loop_count, "xxyz"));
  a.OpMov(Scalar(temps_.system_temp_loop_count, 0), count);
  PopSystemTemp();
  // A repeated loop goes on with the index of the one around it.
  a.OpMov(Dest::R(temps_.system_temp_aL, record.is_repeat ? 0b1111 : 0b1110),
          Src::R(temps_.system_temp_aL, "xxyz"));
  if (!record.is_repeat) a.OpUBfe(loop_index(), Src::L(8), Src::L(8), constant);
}

void DxbcShaderTranslator::ProcessLoopEndInstruction(const LoopEndRecord& record) {
  CloseExecConditionals();
  DisassembleInstruction(record);
  EmitInstructionDisassembly();

  dxbc::Assembler& a = code_assembler_;
  const Scalar count(temps_.system_temp_loop_count, 0);
  a.OpIAdd(count, count, Src::L(-1));
  // The end may be reached without the start.
  a.OpIMax(count, count, Src::L(0));
  if (record.is_predicated_break) {
    const Scalar left(PushSystemTemp(), 0);
    if (record.predicate_condition) {
      a.OpMovC(left, predicate(), Src::L(0), count);
    } else {
      a.OpMovC(left, predicate(), count, Src::L(0));
    }
    a.OpIf(When::kZero, left);
    PopSystemTemp();
  } else {
    a.OpIf(When::kZero, count);
  }
  for (const uint32_t stack : {temps_.system_temp_loop_count, temps_.system_temp_aL}) {
    a.OpMov(Dest::R(stack, "xyz"), Src::R(stack, "yzwx"));
    a.OpMov(Scalar(stack, 3), Src::L(0));
  }
  a.OpElse();
  const Scalar step(PushSystemTemp(), 0);
  a.OpIBfe(step, Src::L(8), Src::L(16), LoadLoopConstant(record.loop_constant_index));
  a.OpIAdd(loop_index(), loop_index(), step);
  PopSystemTemp();
  JumpToLabel(record.loop_body_address);
  a.OpEndIf();
}

// Subroutines. No known shader needs them. The program goes on after the call, and a return that
// belongs to no call does nothing.

void DxbcShaderTranslator::ProcessCallInstruction(const CallRecord&) {
  EmitTranslationError("Subroutine calls are not supported", false);
}

// Memory export.

void DxbcShaderTranslator::ProcessAllocInstruction(const AllocRecord& record, uint8_t exported) {
  const bool starts_export = record.kind == AllocKind::kMemExport && usage().export_data_written;
  if (exported || starts_export) CloseExecConditionals();
  DisassembleInstruction(record);
  EmitInstructionDisassembly();

  dxbc::Assembler& a = code_assembler_;
  if (exported) {
    // The elements of the stream before leave the shader here.
    EmitMemoryExport(exported);
    a.OpMov(Scalar(temps_.system_temp_memexport_enabled_and_eM_written, 1), Src::L(0));
    for (uint32_t i = 0; i < temps_.system_temps_memexport_data.size(); ++i) {
      if (exported >> i & 1) a.OpMov(Dest::R(temps_.system_temps_memexport_data[i]), Src::L(0.0f));
    }
  }
  if (starts_export) a.OpMov(Dest::R(temps_.system_temp_memexport_address), Src::L(0.0f));
}

// The source map.

void DxbcShaderTranslator::EmitInstructionDisassembly() {
  if (!emit_source_map_) return;
  std::string_view text = instruction_disassembly_buffer_.to_string_view();
  text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
  while (text.ends_with('\n')) text.remove_suffix(1);
  code_assembler_.Comment(text);
}

}  // namespace orvane::graphics
