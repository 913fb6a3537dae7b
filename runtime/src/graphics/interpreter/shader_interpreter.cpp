/*
 * Walks a shader's control flow and runs the clauses of fetches and arithmetic that its exec
 * instructions name. SetShader must come before Execute, which resets state_ and calls Run. Run
 * visits one control-flow instruction at a time and changes index to jump, loop, call or return.
 * ExecuteClause hands each instruction to the arithmetic or fetch code, which shares state_ with
 * the control flow: a predicate set there decides later conditions and loop breaks here. The
 * temporary registers are not part of state_, so Execute does not reset them.
 */
#include <orvane/graphics/registers/control_flow.h>
#include <orvane/graphics/shader_interpreter.h>
#include <orvane/ppc/fp_environment.h>

#include <algorithm>

namespace orvane::graphics {

namespace {

// Control-flow instructions, fetches and arithmetic. A jump to itself is a valid program, and far
// from this many are run by any vertex shader that ends.
constexpr uint32_t kInstructionBudget = 65536;

// Arithmetic counts denormals as zero. The compiler moves no access to memory across the switch.
class FlushDenormals {
 public:
  // saved_ is declared below but is initialized before this body runs, so it holds the caller's
  // mode.
  FlushDenormals() { Load(saved_ | ppc::kMxcsrFlushMode); }
  ~FlushDenormals() { Load(saved_); }
  FlushDenormals(const FlushDenormals&) = delete;
  FlushDenormals& operator=(const FlushDenormals&) = delete;

 private:
  static void Load(uint32_t mode) { asm volatile("ldmxcsr %0" : : "m"(mode) : "memory"); }
  const uint32_t saved_ = ppc::ReadMxcsr();
};

}  // namespace

void ShaderInterpreter::SetShader(ShaderType type, std::span<const uint32_t> ucode) {
  type_ = type;
  ucode_ = ucode;
  // One entry for each slot of three words, so 300 words give 100. A 0 marks a slot that
  // GetAluRecord has not parsed yet.
  alu_record_numbers_.assign(ucode.size() / 3, 0);
  alu_records_.clear();
}

void ShaderInterpreter::Execute() {
  state_ = {};
  // Lives until Run has returned, so calls into the export sink run in this mode too.
  const FlushDenormals flush;
  Run();
}

void ShaderInterpreter::Run() {
  uint32_t index = 0;
  // The budget is tested only between control-flow instructions, so the last clause can overshoot
  // it.
  for (uint32_t executed = 0; executed < kInstructionBudget; ++executed) {
    // A slot holds two control-flow instructions: index 5 is the second one of slot 2.
    const std::optional<MicrocodeSlot> slot = GetMicrocodeSlot(ucode_, index / 2);
    if (!slot) return;
    const CfInstruction instruction = GetCfInstruction(*slot, index % 2);
    // Advanced before the visit, so a handler can overwrite it and a call saves the address after
    // itself.
    const uint32_t current = index++;
    bool has_ended = false;
    VisitControlFlow(
        instruction, current, type_ == ShaderType::kVertex,
        ControlFlowVisitor{[&](const ExecRecord& exec) {
                             // An end whose condition is not met does not end the shader.
                             if (!IsConditionMet(exec)) return;
                             ExecuteClause(exec);
                             executed += exec.instruction_count;
                             has_ended = exec.is_end;
                           },
                           [&](const LoopStartRecord& start) { index = StartLoop(start); },
                           [&](const LoopEndRecord& end) { index = EndLoop(end); },
                           [&](const CallRecord& call) {
                             // A call with the stack full is passed over, like one whose condition
                             // is not met.
                             if (state_.call_depth == state_.return_addresses.size() ||
                                 !IsConditionMet(call)) {
                               return;
                             }
                             state_.return_addresses[state_.call_depth++] = index;
                             index = call.target_address;
                           },
                           [&](const ReturnRecord&) {
                             if (state_.call_depth)
                               index = state_.return_addresses[--state_.call_depth];
                           },
                           [&](const JumpRecord& jump) {
                             if (IsConditionMet(jump)) index = jump.target_address;
                           },
                           [&](const AllocRecord& alloc) {
                             if (export_sink_) export_sink_->AllocExport(alloc.kind, alloc.size);
                           },
                           [](const NopRecord&) {}});
    if (has_ended) return;
  }
}

template <typename Record>
bool ShaderInterpreter::IsConditionMet(const Record& record) const {
  switch (record.kind) {
    case ExecKind::kUnconditional:
      return true;
    case ExecKind::kConditional: {
      // Each register holds 32 constants: number 37 is bit 5 of the second register.
      const uint32_t constants =
          register_file_[reg::SHADER_CONSTANT_BOOL_000_031 + record.bool_constant_index / 32];
      return (constants >> record.bool_constant_index % 32 & 1) == record.condition;
    }
    case ExecKind::kPredicated:
      return state_.predicate == record.condition;
  }
  return false;
}

uint32_t ShaderInterpreter::StartLoop(const LoopStartRecord& start) {
  const uint32_t constant =
      register_file_[reg::SHADER_CONSTANT_LOOP_00 + start.loop_constant_index];
  // The low byte is the iteration count, the next one the first index and the third a signed step.
  // 0xFF0A03 runs three times with the indexes 10, 9 and 8.
  const uint32_t count = constant & 0xFF;
  if (!count || state_.loop_depth == state_.loops.size()) return start.loop_skip_address;
  // A repeating loop goes on from the index of the one around it.
  const int32_t first_index =
      start.is_repeat ? GetLoopIndex() : static_cast<int32_t>(constant >> 8 & 0xFF);
  // Pushed after GetLoopIndex was read, which would otherwise look at this new entry.
  state_.loops[state_.loop_depth++] = {constant, 0, first_index};
  return start.dword_index + 1;
}

uint32_t ShaderInterpreter::EndLoop(const LoopEndRecord& end) {
  if (!state_.loop_depth) return end.dword_index + 1;
  Loop& loop = state_.loops[state_.loop_depth - 1];
  const uint32_t count = loop.constant & 0xFF;
  const bool breaks = end.is_predicated_break && state_.predicate == end.predicate_condition;
  // With a count of 3, iteration becomes 1 and 2 and goes back, then 3 and leaves.
  if (++loop.iteration < count && !breaks) return end.loop_body_address;
  --state_.loop_depth;
  return end.dword_index + 1;
}

int32_t ShaderInterpreter::GetLoopIndex() const {
  if (!state_.loop_depth) return 0;
  const Loop& loop = state_.loops[state_.loop_depth - 1];
  const int32_t step = static_cast<int8_t>(loop.constant >> 16);
  // A first index of 250 with a step of 4 would be 258 in the third iteration and is held at 256.
  return std::clamp(loop.first_index + step * static_cast<int32_t>(loop.iteration), -256, 256);
}

uint32_t ShaderInterpreter::GetRegisterIndex(uint32_t index, AddressingMode addressing) const {
  // A negative loop index wraps, and the unsigned sum still comes out right: 5 and -2 give 3.
  if (addressing == AddressingMode::kLoopIndex) index += static_cast<uint32_t>(GetLoopIndex());
  return index % temp_registers_.size();
}

void ShaderInterpreter::ExecuteClause(const ExecRecord& exec) {
  for (uint32_t i = 0; i < exec.instruction_count; ++i) {
    const uint32_t slot = exec.instruction_address + i;
    const std::optional<MicrocodeSlot> words = GetMicrocodeSlot(ucode_, slot);
    if (!words) return;
    // Two bits for each instruction, the lower of which marks a fetch.
    const bool is_fetch = exec.sequence >> 2 * i & 1;
    if (!is_fetch) {
      const AluRecord& alu = GetAluRecord(slot, *words);
      // Tested for each instruction, since an earlier one in the same clause can change the
      // predicate.
      if (alu.is_predicated && alu.predicate_condition != state_.predicate) continue;
      ExecuteAlu(alu, (*words)[0] & 0x3F);
    } else if (!((*words)[0] & 0x1F)) {
      ExecuteVertexFetch(*words);
    } else {
      ExecuteTextureFetch(*words);
    }
  }
}

}  // namespace orvane::graphics
