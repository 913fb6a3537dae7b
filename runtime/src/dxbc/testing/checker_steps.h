// The steps of the checker, and what they tell each other. Each goes on after a fault.
#pragma once

#include <fmt/format.h>

#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "reader.h"

namespace orvane::graphics::dxbc {

class Faults {
 public:
  template <typename... Args>
  void Add(fmt::format_string<Args...> format, Args&&... args) {
    lines_.push_back(fmt::format(format, std::forward<Args>(args)...));
  }
  template <typename... Args>
  void AddAt(const ReadInstruction& instruction, fmt::format_string<Args...> format,
             Args&&... args) {
    Add("{}: {}: {}", instruction.position, ToText(instruction),
        fmt::format(format, std::forward<Args>(args)...));
  }

  const std::vector<std::string>& lines() const { return lines_; }

 private:
  std::vector<std::string> lines_;
};

// Registers of a resource, a sampler or a constant buffer.
struct Range {
  uint32_t first = 0;
  uint32_t last = 0;
  uint32_t space = 0;
  uint32_t size_in_vectors = 0;  // Constant buffers.
  bool is_dynamically_indexed = false;
  bool operator==(const Range&) const = default;
};

// Masks by operand type and number.
using Registers = std::map<std::pair<OperandType, uint32_t>, uint32_t>;

// What a shader's code declares.
struct DeclaredShader {
  ProgramType type = ProgramType::kPixel;
  uint32_t temp_count = 0;
  uint32_t vertex_count = 0;
  size_t table_size = 0;
  bool has_ordered_view = false;
  std::map<uint32_t, uint32_t> arrays;
  std::map<uint32_t, Range> constant_buffers, samplers, resources, uavs;
  Registers inputs, outputs;
  // The outputs again: those of a hull shader's fork phases, and all others.
  Registers patch_outputs, vertex_outputs;
  bool has_control_point_phase = false;
};

bool IsDeclaration(const ReadInstruction& instruction);

// Instructions against what is declared, operand by operand.
DeclaredShader CheckCode(ProgramType type, std::span<const ReadInstruction> instructions,
                         Faults& faults);
// How blocks open and close, and where the code ends.
void CheckFlow(std::span<const ReadInstruction> instructions, Faults& faults);
// What the container's other chunks say of the code.
void CheckOtherChunks(std::span<const uint8_t> container, const DeclaredShader& shader,
                      std::span<const ReadInstruction> instructions, Faults& faults);

}  // namespace orvane::graphics::dxbc
