/*
 * Walks the control flow of an analyzed shader and hands the instructions to virtual methods, from
 * which a subclass builds the host binary. The control flow is decoded first and then gone through
 * by index, without following jumps; exec instructions lead on to the arithmetic and fetch
 * instructions they name. Errors gather along the way and settle validity after
 * CompleteTranslation. This state lives in the object, so a translator can take shaders one after
 * another but not two at once.
 */
#include <orvane/core/log.h>
#include <orvane/graphics/pipeline/shader/shader_translator.h>
#include <orvane/graphics/registers/control_flow.h>

#include <algorithm>
#include <utility>

namespace orvane::graphics {

uint64_t ShaderTranslator::GetDefaultVertexShaderModification(uint32_t, uint32_t) const {
  return 0;
}

uint64_t ShaderTranslator::GetDefaultPixelShaderModification(uint32_t) const {
  return 0;
}

// Without this, a mini fetch could draw on the shader translated before, and old errors would
// count against the new one.
void ShaderTranslator::Reset() {
  errors_.clear();
  last_full_vertex_fetch_ = {};
}

// Even a fatal error does not end the walk here; it makes the result invalid at the end.
void ShaderTranslator::EmitTranslationError(std::string_view message, bool is_fatal) {
  errors_.push_back({is_fatal, std::string(message)});
  log::Error(log::gpu_category(), "Shader translation {}error: {}", is_fatal ? "fatal " : "",
             message);
}

bool ShaderTranslator::TranslateAnalyzedShader(Shader::Translation& translation) {
  const Shader& shader = translation.shader();
  // Refusing leaves the translation untouched, so is_translated() tells it from one that ran and
  // failed.
  if (!shader.is_ucode_analyzed()) {
    log::Error(log::gpu_category(), "AnalyzeUcode must be done on the shader before translation");
    return false;
  }
  current_translation_ = &translation;
  Reset();

  is_stopped_ = false;
  register_count_ = usage().register_static_address_bound;
  // Relative addressing can reach beyond the static bound: with a bound of 6 and 64 from the
  // modification, the count is 64.
  if (usage().register_dynamic_addressing) {
    register_count_ = std::max(register_count_, GetModificationRegisterCount());
  }
  StartTranslation();

  std::vector<CfInstruction> instructions;
  for (uint32_t slot = 0; slot < usage().cf_pair_index_bound; ++slot) {
    // A missing slot still adds two instructions, made from zeros, so that slot s keeps the
    // indices 2s and 2s + 1.
    const MicrocodeSlot words = shader.GetSlot(slot).value_or(MicrocodeSlot{});
    instructions.push_back(GetCfInstruction(words, 0));
    instructions.push_back(GetCfInstruction(words, 1));
  }
  ScanControlFlowInstructions(instructions);
  for (uint32_t i = 0; i < instructions.size() && !is_stopped_; ++i) {
    current_cf_index_ = i;
    if (usage().labels.contains(i)) ProcessLabel(i);
    ProcessCfInstructionBegin(i);
    TranslateControlFlowInstruction(instructions[i]);
    ProcessCfInstructionEnd(i);
  }

  // Completing may find errors too.
  translation.translated_binary_ = CompleteTranslation();
  translation.errors_ = errors_;
  translation.is_valid_ = std::ranges::none_of(errors_, &TranslationError::is_fatal);
  PostTranslation();
  // Others read the rest without a lock from here on.
  translation.is_translated_.store(true, std::memory_order_release);
  return translation.is_valid_;
}

void ShaderTranslator::TranslateControlFlowInstruction(CfInstruction instruction) {
  VisitControlFlow(instruction, current_cf_index_, is_vertex_shader(),
                   ControlFlowVisitor{
                       [this](const NopRecord& nop) { ProcessNopInstruction(nop.dword_index); },
                       [this](const ExecRecord& exec) { TranslateExecInstructions(exec); },
                       [this](const LoopStartRecord& start) { ProcessLoopStartInstruction(start); },
                       [this](const LoopEndRecord& end) { ProcessLoopEndInstruction(end); },
                       [this](const CallRecord& call) { ProcessCallInstruction(call); },
                       [this](const ReturnRecord& record) { ProcessReturnInstruction(record); },
                       [this](const JumpRecord& jump) { ProcessJumpInstruction(jump); },
                       [this](const AllocRecord& alloc) {
                         ProcessAllocInstruction(alloc, GetExportDataBefore(alloc.dword_index));
                       }});
}

uint8_t ShaderTranslator::GetExportDataBefore(uint32_t cf_index) const {
  const auto& marks = usage().cf_export_marks;
  return cf_index < marks.size() ? marks[cf_index].export_data_before : 0;
}

void ShaderTranslator::TranslateExecInstructions(const ExecRecord& exec) {
  ProcessExecInstructionBegin(exec);
  // Starts from what analysis found before this exec and grows with the exports in it: 00001
  // becomes 00101 after a write to export 2.
  uint8_t exported = GetExportDataBefore(exec.dword_index);
  for (uint32_t i = 0; i < exec.instruction_count; ++i) {
    const std::optional<MicrocodeSlot> words =
        current_shader().GetSlot(exec.instruction_address + i);
    // The program can end before the count does; the end call below still runs.
    if (!words) break;
    // Each instruction has two bits here, and the lower one picks fetch over arithmetic: 0b01
    // makes the first a fetch and the next ones arithmetic.
    if (!(exec.sequence >> (2 * i) & 1)) {
      AluRecord record;
      ParseAluInstruction(*words, current_shader().type(), record);
      ProcessAluInstruction(record, exported);
      for (const ResultRecord* result :
           {&record.vector_and_constant_result, &record.scalar_result}) {
        if (result->target == ResultTarget::kExportData && result->write_mask) {
          exported |= static_cast<uint8_t>(1u << result->index);
        }
      }
    } else if (!((*words)[0] & 0x1F)) {
      VertexFetchRecord record;
      // True means a full fetch, which is kept for the mini fetches after it, even those in later
      // execs.
      if (ParseVertexFetchInstruction(*words, last_full_vertex_fetch_, record)) {
        last_full_vertex_fetch_ = *words;
      }
      ProcessVertexFetchInstruction(record);
    } else {
      TextureFetchRecord record;
      ParseTextureFetchInstruction(*words, record);
      ProcessTextureFetchInstruction(record);
    }
  }
  ProcessExecInstructionEnd(exec);
}

}  // namespace orvane::graphics
