/*
 * Walks through a shader's microcode and records in usage_ what it needs: registers, constants,
 * fetch bindings, exports and labels. AnalyzeUcode first finds where the control flow ends, then
 * visits each control-flow instruction, and AnalyzeExecBlock hands the instructions of a block to
 * the gatherer of their kind. The same walk writes the disassembly. Counting the float constants
 * and following export data along the control flow wait until the walk is over, because they need
 * its totals. GetInterpolatorInputMask draws on the result, so the analysis has to come first.
 */
#include <orvane/core/log.h>
#include <orvane/graphics/flags.h>
#include <orvane/graphics/pipeline/shader/shader.h>
#include <orvane/graphics/registers/control_flow.h>
#include <orvane/platform/filesystem.h>

#include "graphics/registers/append_format.h"

#include <algorithm>
#include <bit>

namespace orvane::graphics {

namespace {

template <size_t size>
void MarkUsed(std::array<uint32_t, size>& bitmap, uint32_t index) {
  bitmap[index / 32] |= 1u << index % 32;
}

// Whether the result takes anything that was fetched, rather than constants.
bool TakesFetchedComponents(const ResultRecord& result) {
  return result.GetUsedResultComponents() != 0;
}

}  // namespace

void Shader::AnalyzeUcode(StringBuffer& buffer) {
  if (is_ucode_analyzed_) return;

  // The control flow ends where the first instruction that it executes begins.
  uint32_t& slot_count = usage_.cf_pair_index_bound;
  // A slot is three words and holds two control-flow instructions. A rest of one or two words is
  // dropped, so 8 words give 2 slots.
  slot_count = static_cast<uint32_t>(ucode_dwords_.size() / 3);
  // The bound may shrink while the loop runs, which stops it at code that a block seen so far
  // executes. Labels are collected ahead of the second pass because a forward jump comes before
  // its target, where the label is printed.
  for (uint32_t slot = 0; slot < slot_count; ++slot) {
    for (uint32_t which = 0; which < 2; ++which) {
      const CfInstruction instruction = GetCfInstruction(*GetSlot(slot), which);
      switch (instruction.opcode()) {
        case CfOpcode::kLoopStart:
        case CfOpcode::kLoopEnd:
        case CfOpcode::kCondCall:
        case CfOpcode::kCondJump:
          usage_.labels.insert(instruction.target());
          break;
        default:
          // The address of an empty block means nothing.
          if (instruction.is_exec() && instruction.exec_count()) {
            slot_count = std::min(slot_count, instruction.exec_address());
          }
          break;
      }
    }
  }

  buffer.Reset();
  // Lives across blocks, since a mini fetch may take what it lacks from a full fetch in an earlier
  // one.
  MicrocodeSlot last_full_vertex_fetch{};
  size_t next_texture_binding_index = 0;
  bool is_complete = true;
  for (uint32_t index = 0; index < 2 * slot_count; ++index) {
    if (usage_.labels.contains(index)) {
      AppendFormat(buffer, "                label L{}\n", index);
    }
    AppendFormat(buffer, "/* {:4d}.{} */ ", index / 2, index % 2);
    const CfInstruction instruction = GetCfInstruction(*GetSlot(index / 2), index % 2);
    VisitControlFlow(instruction, index, is_vertex(),
                     ControlFlowVisitor{[&](const ExecRecord& exec) {
                                          exec.Disassemble(buffer);
                                          GatherControlFlowInformation(exec);
                                          // The operator does not short-circuit, so after one
                                          // block has run off the end the later ones are still
                                          // analyzed.
                                          is_complete &=
                                              AnalyzeExecBlock(exec, last_full_vertex_fetch,
                                                               next_texture_binding_index, buffer);
                                        },
                                        [&](const NopRecord&) { buffer.Append("      cnop\n"); },
                                        [&](const auto& record) {
                                          record.Disassemble(buffer);
                                          GatherControlFlowInformation(record);
                                        }});
  }
  ucode_disassembly_ = buffer.to_string();
  if (!is_complete) {
    log::Warn(log::gpu_category(),
              "Shader {:016X} executes instructions past the end of its microcode", ucode_hash_);
  }

  ConstantUsage& constants = usage_.constant_usage;
  // An address known only at run time may reach any float constant, so all 256 count as used. This
  // has to come before the bits are counted.
  if (constants.float_dynamic_addressing) constants.float_bitmap.fill(~uint64_t{0});
  for (const uint64_t bits : constants.float_bitmap) constants.float_count += std::popcount(bits);
  if (!usage_.cf_export_marks.empty()) PropagateExportMarks();

  // A second call returns at the top. Running the walk again would add to float_count and repeat
  // the texture bindings.
  is_ucode_analyzed_ = true;
  if (const std::string folder = cvars::dump_shaders(); !folder.empty() && !ucode_dwords_.empty()) {
    DumpUcode(filesystem::PathFromUtf8(folder));
  }
}

// Tells records apart by the fields they have: a loop constant, or a bool constant as in blocks,
// calls and jumps. Records with neither leave the usage as it is.
template <typename Record>
void Shader::GatherControlFlowInformation(const Record& record) {
  ConstantUsage& constants = usage_.constant_usage;
  if constexpr (requires { record.loop_constant_index; }) {
    constants.loop_bitmap |= 1u << record.loop_constant_index;
  } else if constexpr (requires { record.bool_constant_index; }) {
    if (record.kind == ExecKind::kConditional) {
      MarkUsed(constants.bool_bitmap, record.bool_constant_index);
    }
  }
}

bool Shader::AnalyzeExecBlock(const ExecRecord& exec, MicrocodeSlot& last_full_vertex_fetch,
                              size_t& next_texture_binding_index, StringBuffer& buffer) {
  for (uint32_t i = 0; i < exec.instruction_count; ++i) {
    const uint32_t slot = exec.instruction_address + i;
    const std::optional<MicrocodeSlot> words = GetSlot(slot);
    if (!words) return false;
    AppendFormat(buffer, "/* {:4d}   */ ", slot);
    // Two bits for each instruction, lowest first: bit 0 marks a fetch and bit 1 a serialize. With
    // 0b0110 the first instruction is an ALU one that serializes and the second is a fetch.
    const uint32_t sequence = exec.sequence >> 2 * i;
    if (sequence & 0b10) buffer.Append("         serialize\n             ");
    if (!(sequence & 0b01)) {
      // dword_index serves as the index of the control-flow instruction, which selects the entry
      // of cf_export_marks for exported data.
      GatherAluInstructionInformation(*words, exec.dword_index, buffer);
    } else if (!((*words)[0] & 0x1F)) {
      GatherVertexFetchInformation(*words, last_full_vertex_fetch, buffer);
    } else {
      GatherTextureFetchInformation(*words, next_texture_binding_index, buffer);
    }
  }
  return true;
}

void Shader::GatherVertexFetchInformation(const MicrocodeSlot& words,
                                          MicrocodeSlot& last_full_vertex_fetch,
                                          StringBuffer& buffer) {
  VertexFetchRecord fetch;
  if (ParseVertexFetchInstruction(words, last_full_vertex_fetch, fetch)) {
    last_full_vertex_fetch = words;
  }
  fetch.Disassemble(buffer);
  GatherFetchResultInformation(fetch.result);
  // A mini fetch leaves its operands uncounted, so a constant named by mini fetches alone gets a
  // binding but no bit in vertex_fetch_bitmap.
  if (!fetch.is_mini_fetch) {
    for (const OperandRecord& operand : fetch.operands) GatherOperandInformation(operand);
  }
  // A fetch that writes nothing but constants needs no vertex data and gets no binding.
  if (!TakesFetchedComponents(fetch.result)) return;

  // A mini fetch belongs to the constant that its own words name.
  const uint32_t fetch_constant = (words[0] >> 20 & 0x1F) * 3 + (words[0] >> 25 & 0b11);
  // A group of five bits and a position of two reach 31 * 3 + 3 = 96, while the last constant is
  // 95.
  if (fetch_constant >= kVertexFetchConstantCount) return;
  const auto binding =
      std::ranges::find(usage_.vertex_bindings, fetch_constant, &VertexBinding::fetch_constant);
  if (binding != usage_.vertex_bindings.end()) {
    binding->attributes.push_back(fetch);
  } else {
    const auto index = static_cast<uint32_t>(usage_.vertex_bindings.size());
    // The stride is that of the first fetch to name the constant; later ones add only their
    // attributes.
    usage_.vertex_bindings.push_back({index, fetch_constant, fetch.stride, {fetch}});
  }
}

void Shader::GatherTextureFetchInformation(const MicrocodeSlot& words,
                                           size_t& next_texture_binding_index,
                                           StringBuffer& buffer) {
  TextureFetchRecord fetch;
  ParseTextureFetchInstruction(words, fetch);
  fetch.Disassemble(buffer);
  GatherFetchResultInformation(fetch.result);
  for (size_t i = 0; i < fetch.operand_count; ++i) GatherOperandInformation(fetch.operands[i]);
  if (TakesFetchedComponents(fetch.result)) usage_.uses_texture_fetch_results = true;

  const bool has_fetch_constant = fetch.operand_count == 2;
  if (!has_fetch_constant) return;
  const uint32_t fetch_constant = fetch.operands[1].index;
  const auto binding =
      std::ranges::find(usage_.texture_bindings, fetch_constant, &TextureBinding::fetch_constant);
  // Each fetch gets its own entry, but entries with the same fetch constant share a binding index:
  // constants 5, 5, 2 get 0, 0, 1.
  const size_t index = binding != usage_.texture_bindings.end() ? binding->binding_index
                                                                : next_texture_binding_index++;
  usage_.texture_bindings.push_back({index, fetch_constant, fetch});
}

void Shader::GatherAluInstructionInformation(const MicrocodeSlot& words, uint32_t exec_cf_index,
                                             StringBuffer& buffer) {
  AluRecord alu;
  ParseAluInstruction(words, type_, alu);
  alu.Disassemble(buffer);
  usage_.kills_pixels |= GetAluOpcodeInfo(alu.vector_opcode).effect == AluEffect::kKill ||
                         GetAluOpcodeInfo(alu.scalar_opcode).effect == AluEffect::kKill;
  GatherAluResultInformation(alu.vector_and_constant_result, exec_cf_index);
  GatherAluResultInformation(alu.scalar_result, exec_cf_index);
  for (uint32_t i = 0; i < alu.vector_operand_count; ++i) {
    GatherOperandInformation(alu.vector_operands[i]);
  }
  for (uint32_t i = 0; i < alu.scalar_operand_count; ++i) {
    GatherOperandInformation(alu.scalar_operands[i]);
  }

  if (alu.vector_and_constant_result.target != ResultTarget::kExportAddress) return;
  const uint32_t stream_constant = alu.GetMemExportStreamConstant();
  if (stream_constant != kNoMemExportStreamConstant) {
    usage_.memexport_stream_constants.insert(stream_constant);
  } else {
    log::Error(log::gpu_category(),
               "ShaderTranslator::GatherAluInstructionInformation: Couldn't extract memexport "
               "stream constant index");
  }
}

void Shader::GatherRegisterInformation(uint32_t index, AddressingMode addressing) {
  if (addressing == AddressingMode::kStatic) {
    // One more than the highest index, so that zero means no register: r9 gives 10. A relative
    // access sets just the flag, because its index does not tell which register is reached.
    usage_.register_static_address_bound =
        std::max(usage_.register_static_address_bound, index + 1);
  } else {
    usage_.register_dynamic_addressing = true;
  }
}

void Shader::GatherOperandInformation(const OperandRecord& operand) {
  ConstantUsage& constants = usage_.constant_usage;
  switch (operand.source) {
    case OperandSource::kRegister:
      GatherRegisterInformation(operand.index, operand.addressing);
      break;
    case OperandSource::kFloatConstant:
      if (operand.addressing == AddressingMode::kStatic) {
        constants.float_bitmap[operand.index / 64] |= uint64_t{1} << operand.index % 64;
      } else {
        constants.float_dynamic_addressing = true;
      }
      break;
    case OperandSource::kVertexFetchConstant:
      // The instruction has room for a number more than there are constants.
      if (operand.index < kVertexFetchConstantCount) {
        MarkUsed(constants.vertex_fetch_bitmap, operand.index);
      }
      break;
    case OperandSource::kTextureFetchConstant:
      break;
  }
}

void Shader::GatherFetchResultInformation(const ResultRecord& result) {
  // The write mask counts here, not the fetched components: a constant written to the register
  // still occupies it.
  if (result.GetUsedWriteMask()) GatherRegisterInformation(result.index, result.addressing);
}

void Shader::GatherAluResultInformation(const ResultRecord& result, uint32_t exec_cf_index) {
  const uint32_t written = result.GetUsedWriteMask();
  if (!written) return;
  switch (result.target) {
    case ResultTarget::kRegister:
      GatherRegisterInformation(result.index, result.addressing);
      break;
    case ResultTarget::kInterpolator:
      usage_.interpolators_written |= 1u << result.index;
      break;
    case ResultTarget::kPointSizeEdgeFlagKillVertex:
      usage_.point_outputs_written |= written;
      break;
    case ResultTarget::kExportData: {
      const auto element = static_cast<uint8_t>(1u << result.index);
      usage_.export_data_written |= element;
      // The list stays empty until some data is exported, and then has an entry for each
      // control-flow instruction. Resizing again to the same size keeps the marks already set.
      usage_.cf_export_marks.resize(2 * usage_.cf_pair_index_bound);
      usage_.cf_export_marks[exec_cf_index].export_data_by_exec |= element;
      break;
    }
    case ResultTarget::kColor:
      usage_.color_targets_written |= 1u << result.index;
      break;
    case ResultTarget::kDepth:
      usage_.writes_depth = true;
      break;
    case ResultTarget::kNone:
    case ResultTarget::kPosition:
    case ResultTarget::kExportAddress:
      break;
  }
}

// Follows every way on from each instruction that writes export data, until an alloc sends the data
// off.
void Shader::PropagateExportMarks() {
  std::vector<CfExportMarks>& marks = usage_.cf_export_marks;
  const auto instruction_at = [this](uint32_t index) {
    return GetCfInstruction(*GetSlot(index / 2), index % 2);
  };
  std::vector<uint32_t> pending;
  for (uint32_t writer = 0; writer < marks.size(); ++writer) {
    // What a subroutine writes is not told apart.
    const uint8_t written = instruction_at(writer).opcode() == CfOpcode::kCondCall
                                ? usage_.export_data_written
                                : marks[writer].export_data_by_exec;
    if (!written) continue;

    pending.push_back(writer);
    bool is_writer = true;  // Unless a loop comes back to it.
    while (!pending.empty()) {
      const uint32_t index = pending.back();
      pending.pop_back();
      // Targets come from the microcode and may lie past the list. Such an index counts as the end
      // of the shader and must not reach instruction_at.
      if (index >= marks.size()) {
        usage_.export_data_written_before_end |= written;
        continue;
      }
      uint8_t& before = marks[index].export_data_before;
      // Whoever set these bits has also followed the ways on from here. As bits are only ever
      // added, this is what ends a loop.
      if ((before & written) == written) continue;
      // The mark tells what was written before the instruction, so the first visit to the writer
      // leaves its own mark alone.
      if (!is_writer) before |= written;
      is_writer = false;

      bool goes_on = true;
      VisitControlFlow(
          instruction_at(index), index, is_vertex(),
          ControlFlowVisitor{
              [&](const ExecRecord& exec) {
                if (!exec.is_end) return;
                usage_.export_data_written_before_end |= written;
                goes_on = exec.kind != ExecKind::kUnconditional;
              },
              [&](const LoopStartRecord& start) { pending.push_back(start.loop_skip_address); },
              [&](const LoopEndRecord& end) { pending.push_back(end.loop_body_address); },
              [&](const CallRecord& call) { pending.push_back(call.target_address); },
              [&](const JumpRecord& jump) {
                pending.push_back(jump.target_address);
                goes_on = jump.kind != ExecKind::kUnconditional;
              },
              [&](const ReturnRecord&) { goes_on = false; },
              [&](const AllocRecord&) { goes_on = false; }, [](const NopRecord&) {}});
      // Conditions are not evaluated, so both ways are followed: the targets of loops, calls and
      // conditional jumps are already pending, and this adds the next instruction.
      if (goes_on) pending.push_back(index + 1);
    }
  }
}

// Gives the registers to be filled from interpolators, one bit each from register 0: with three
// registers the mask is 0b111.
uint32_t Shader::GetInterpolatorInputMask(uint32_t sq_program_cntl, uint32_t sq_context_misc,
                                          uint32_t& param_gen_interpolator) const {
  uint32_t count = usage_.register_static_address_bound;
  if (usage_.register_dynamic_addressing) {
    // Six bits hold the register count less one, so 4 means 5 registers. The allocation matters
    // only for relative addressing, where the static bound may be too low.
    const uint32_t allocated = (sq_program_cntl >> 8 & 0x3F) + 1;
    count = std::max(count, allocated);
  }
  count = std::min(count, kInterpolatorCount);
  // The count is at most 16 here, so the shift stays within the word, and 0 gives an empty mask.
  const uint32_t mask = (1u << count) - 1;

  const bool generates_parameters = sq_program_cntl >> 18 & 1;
  const uint32_t position = sq_context_misc >> 8 & 0xFF;
  // Generated parameters take the place of an interpolator: with three registers and position 1
  // the mask becomes 0b101. A position outside the counted registers is ignored.
  if (generates_parameters && position < count) {
    param_gen_interpolator = position;
    return mask & ~(1u << position);
  }
  param_gen_interpolator = 0xFFFFFFFF;
  return mask;
}

}  // namespace orvane::graphics
