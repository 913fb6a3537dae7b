#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

namespace orvane::graphics {

void DxbcShaderTranslator::ProcessLabel(uint32_t) {
  EmitUntranslated("labels");
}

void DxbcShaderTranslator::ProcessExecInstructionBegin(const ExecRecord&) {
  EmitUntranslated("exec blocks");
}

void DxbcShaderTranslator::ProcessExecInstructionEnd(const ExecRecord&) {}

void DxbcShaderTranslator::ProcessLoopStartInstruction(const LoopStartRecord&) {
  EmitUntranslated("loops");
}

void DxbcShaderTranslator::ProcessLoopEndInstruction(const LoopEndRecord&) {
  EmitUntranslated("loops");
}

void DxbcShaderTranslator::ProcessCallInstruction(const CallRecord&) {
  EmitUntranslated("calls");
}

void DxbcShaderTranslator::ProcessReturnInstruction(const ReturnRecord&) {
  EmitUntranslated("returns");
}

void DxbcShaderTranslator::ProcessJumpInstruction(const JumpRecord&) {
  EmitUntranslated("jumps");
}

void DxbcShaderTranslator::ProcessAllocInstruction(const AllocRecord&, uint8_t) {
  EmitUntranslated("allocations");
}

}  // namespace orvane::graphics
