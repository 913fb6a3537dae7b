/*
 * Turns a shader container into programs and finds the places of their inputs and outputs.
 * DecodeProgram reads the chunks and the code, then builds a program for each phase and one for
 * the main code, which owns the others. ShareProgram stands before it and hands out a program that
 * is still in use when the same container comes again. Lookups by semantic go through the
 * signature to a register and from there to a place.
 */
#include "program.h"

#include "program_builder.h"

#include <algorithm>
#include <cstring>
#include <mutex>

namespace compat::shader {
namespace {

Place Find(const std::map<std::array<uint32_t, 3>, Place>& places, dxbc::OperandType type,
           uint32_t vertex, uint32_t register_index, int component) {
  const auto found = places.find({static_cast<uint32_t>(type), vertex, register_index});
  // 0 means that there is no place, so the component is not added to it. A register at place 40
  // gives 42 for component 2.
  return found == places.end() ? 0 : static_cast<Place>(found->second + component);
}

std::string_view SemanticName(dxbc::OperandType type) {
  switch (type) {
    case dxbc::OperandType::kOutputDepth:
      return "SV_Depth";
    case dxbc::OperandType::kOutputDepthLessEqual:
      return "SV_DepthLessEqual";
    case dxbc::OperandType::kOutputCoverageMask:
      return "SV_Coverage";
    case dxbc::OperandType::kOutputStencilRef:
      return "SV_StencilRef";
    default:
      return {};
  }
}

}  // namespace

uint32_t Program::SwitchTable::FindLabel(uint32_t value) const {
  // The entries have to be sorted by value. Among 1, 4 and 9 the search for 5 stops at 9, which is
  // not equal, so the default label is taken.
  const auto entry =
      std::lower_bound(entries.begin(), entries.end(), value,
                       [](const Entry& entry, uint32_t wanted) { return entry.value < wanted; });
  return entry != entries.end() && entry->value == value ? entry->label : default_label;
}

Place Program::FindInput(dxbc::OperandType type, uint32_t register_index, int component,
                         uint32_t vertex) const {
  return Find(input_places, type, vertex, register_index, component);
}

Place Program::FindOutput(dxbc::OperandType type, uint32_t register_index, int component) const {
  return Find(output_places, type, 0, register_index, component);
}

Place Program::FindInput(std::string_view semantic, uint32_t semantic_index,
                         uint32_t vertex) const {
  if (semantic == "vCoverage") return FindInput(dxbc::OperandType::kInputCoverageMask, 0, 0);
  if (semantic == "vDomain") return FindInput(dxbc::OperandType::kInputDomainPoint, 0, 0);
  const SignatureElement* element = FindElement(inputs, semantic, semantic_index);
  if (!element) return 0;
  // Signature inputs of a domain program belong to control points, and vertex says to which one.
  const bool has_control_points = declarations.type == dxbc::ProgramType::kDomain;
  return FindInput(
      has_control_points ? dxbc::OperandType::kInputControlPoint : dxbc::OperandType::kInput,
      element->register_index, 0, vertex);
}

Place Program::FindOutput(std::string_view semantic, uint32_t semantic_index) const {
  const SignatureElement* element = FindElement(outputs, semantic, semantic_index);
  if (!element) return 0;
  if (element->register_index != ~0u) {
    return FindOutput(dxbc::OperandType::kOutput, element->register_index, 0);
  }
  // Those without a register are the only ones of their kind.
  for (const auto type :
       {dxbc::OperandType::kOutputDepth, dxbc::OperandType::kOutputDepthLessEqual,
        dxbc::OperandType::kOutputCoverageMask, dxbc::OperandType::kOutputStencilRef}) {
    if (semantic == SemanticName(type)) return FindOutput(type, 0, 0);
  }
  return 0;
}

std::shared_ptr<const Program> DecodeProgram(std::span<const uint8_t> container,
                                             std::string& error) {
  Container chunks;
  ShaderCode code;
  if (!ReadContainer(container, chunks, error) || !ReadShaderCode(chunks.code, code, error)) {
    return nullptr;
  }
  // Must not run before ReadContainer has succeeded: the checksum is copied from byte 4 on without
  // a look at the size.
  const auto build = [&](ShaderCode& part) {
    auto program = std::make_shared<Program>();
    std::memcpy(program->checksum.data(), container.data() + 4, sizeof(Checksum));
    program->inputs = chunks.inputs;
    program->outputs = chunks.outputs;
    program->patch_constants = chunks.patch_constants;
    return ProgramBuilder(part, *program, error).Build() ? program : nullptr;
  };
  std::vector<std::shared_ptr<const Program>> phases;
  for (ShaderCode& phase : code.phases) {
    auto program = build(phase);
    if (!program) return nullptr;
    // The other phases write patch constants, so a lookup by semantic has to search that
    // signature. It is exchanged only after Build.
    if (phase.phase != dxbc::Opcode::kHsControlPointPhase)
      program->outputs = chunks.patch_constants;
    phases.push_back(std::move(program));
  }
  auto program = build(code);
  if (program) program->phases = std::move(phases);
  return program;
}

std::shared_ptr<const Program> ShareProgram(std::span<const uint8_t> container,
                                            std::string& error) {
  static std::mutex mutex;
  static std::map<Checksum, std::weak_ptr<const Program>> programs;
  if (container.size() < dxbc::kChecksumStart) return DecodeProgram(container, error);
  Checksum checksum;
  std::memcpy(checksum.data(), container.data() + 4, sizeof(checksum));
  // A stored checksum that does not fit the content is no use as a key, since different containers
  // could carry it. Such a container is decoded anew each time.
  if (checksum != ContainerChecksum(container)) return DecodeProgram(container, error);
  {
    // Held for the lookup only, so that decoding does not keep other threads waiting. Two of them
    // may decode the same container at once; the entry then refers to the later result.
    const std::lock_guard lock(mutex);
    if (const auto found = programs.find(checksum); found != programs.end()) {
      if (auto program = found->second.lock()) return program;
    }
  }
  auto program = DecodeProgram(container, error);
  const std::lock_guard lock(mutex);
  // The table does not keep programs alive, so entries whose last user is gone are cleared out
  // here. Failures are not stored.
  std::erase_if(programs, [](const auto& entry) { return entry.second.expired(); });
  if (program) programs[checksum] = program;
  return program;
}

}  // namespace compat::shader
