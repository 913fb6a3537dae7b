/*
 * Turns a shader container into a finished program and answers lookups on one. DecodeProgram
 * splits the container, decodes its code chunk and lets ProgramBuilder fill the program; the first
 * step that fails ends it with null. Inputs, outputs and patch constants move in last, once the
 * build has succeeded.
 */
#include "program.h"

#include "program_builder.h"

#include <algorithm>

namespace compat::shader {
namespace {

Place Find(const std::map<std::array<uint32_t, 3>, Place>& places, dxbc::OperandType type,
           uint32_t vertex, uint32_t register_index, int component) {
  // The map holds the place of a register's first component, and the others follow it. A register
  // that is absent gives 0, whatever the component.
  const auto found = places.find({static_cast<uint32_t>(type), vertex, register_index});
  return found == places.end() ? 0 : static_cast<Place>(found->second + component);
}

}  // namespace

uint32_t Program::SwitchTable::FindLabel(uint32_t value) const {
  // The entries must be sorted by value for this search. Of equal values the first wins.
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

std::shared_ptr<const Program> DecodeProgram(std::span<const uint8_t> container,
                                             std::string& error) {
  Container chunks;
  ShaderCode code;
  if (!ReadContainer(container, chunks, error) || !ReadShaderCode(chunks.code, code, error)) {
    return nullptr;
  }
  auto program = std::make_shared<Program>();
  if (!ProgramBuilder(code, *program, error).Build()) return nullptr;
  program->inputs = std::move(chunks.inputs);
  program->outputs = std::move(chunks.outputs);
  program->patch_constants = std::move(chunks.patch_constants);
  return program;
}

}  // namespace compat::shader
