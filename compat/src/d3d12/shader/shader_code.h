// A shader's code as fields instead of tokens: declarations, and instructions with their operands.
#pragma once

#include <dxbc.h>

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace compat::shader {

// The number of a register, of an element or of a descriptor: an immediate number, plus a component
// of a temporary register where it is only known at run time.
struct Index {
  uint32_t immediate = 0;
  bool is_relative = false;
  uint32_t relative_register = 0;
  uint8_t relative_component = 0;

  bool operator==(const Index&) const = default;
};

struct Operand {
  bool IsModified() const { return absolute || negate; }

  dxbc::OperandType type = dxbc::OperandType::kNull;
  uint8_t mask = 0;                               // Components written or declared.
  std::array<uint8_t, 4> swizzle = {0, 1, 2, 3};  // Components read.
  bool absolute = false;
  bool negate = false;
  bool is_last_use = false;  // Nobody reads these values again; by Lifetimes.
  uint8_t index_count = 0;
  std::array<Index, 3> indices;
  std::array<uint32_t, 4> immediate{};
};

struct Instruction {
  static constexpr int kMaxOperands = 6;

  dxbc::Opcode opcode{};
  bool saturate = false;
  bool test_nonzero = false;
  bool is_dead = false;  // Without any effect; by Lifetimes.
  uint8_t operand_count = 0;
  std::array<Operand, kMaxOperands> operands;  // Destinations first.
};

// A range of constant buffers, views or samplers. Instructions name it by its id.
struct ResourceRange {
  dxbc::OperandType type{};
  uint32_t id = 0;
  uint32_t first = 0;
  uint32_t last = 0;  // kUnboundedRange for an array without end.
  uint32_t space = 0;
  dxbc::ResourceDimension dimension = dxbc::ResourceDimension::kUnknown;
  dxbc::ReturnType return_type = dxbc::ReturnType::kMixed;
  uint32_t vector_count = 0;  // Constant buffers.
  bool is_rasterizer_ordered = false;
};

struct RegisterDeclaration {
  dxbc::OperandType type{};
  uint32_t register_index = 0;
  uint32_t vertex_count = 0;  // Inputs that exist once per vertex or control point; else 0.
  uint8_t mask = 0;
  dxbc::SystemValue system_value = dxbc::SystemValue::kUndefined;
  dxbc::InterpolationMode interpolation = dxbc::InterpolationMode::kUndefined;
};

struct IndexableTemp {
  uint32_t index = 0;
  uint32_t element_count = 0;
  uint32_t component_count = 0;
};

// Text for readers of a listing, such as the console's instruction that the next ones stand for.
struct Comment {
  size_t next_instruction = 0;
  std::string text;
};

struct ShaderCode {
  dxbc::ProgramType type{};
  uint32_t temp_count = 0;
  std::vector<IndexableTemp> indexable_temps;
  std::vector<ResourceRange> resources;
  std::vector<RegisterDeclaration> inputs;
  std::vector<RegisterDeclaration> outputs;
  std::vector<uint32_t> immediate_constants;  // Four words per vector.
  std::array<uint32_t, 3> thread_group_size = {1, 1, 1};
  bool force_early_depth_stencil = false;
  dxbc::GsInputPrimitive input_primitive{};
  dxbc::PrimitiveTopology output_topology{};
  uint32_t max_output_vertices = 0;
  uint32_t control_point_count = 0;
  dxbc::TessDomain domain{};
  std::vector<Instruction> instructions;
  std::vector<Comment> comments;

  // Hull shaders are shaders in a row over the same patch: one for its control points, which they
  // may leave out, then those for its constants. Each has declarations of its own.
  uint32_t output_control_point_count = 0;
  dxbc::TessPartitioning partitioning{};
  dxbc::TessOutputPrimitive output_primitive{};
  dxbc::Opcode phase{};
  uint32_t instance_count = 1;  // Of a phase for constants: how often it runs.
  std::vector<ShaderCode> phases;
};

// False, with the reason in `error`, for tokens that make no sense or that the system never writes.
bool ReadShaderCode(std::span<const uint32_t> tokens, ShaderCode& code, std::string& error);

struct OpcodeInfo {
  const char* name = nullptr;
  uint8_t destination_count = 0;
  uint8_t source_count = 0;
};

// Without a name for numbers that are not an instruction here.
const OpcodeInfo& GetOpcodeInfo(dxbc::Opcode opcode);

// Instructions that do more than write to their destinations.
bool HasEffects(dxbc::Opcode opcode);
// Each component of the result comes from the same one of every source.
bool IsByComponent(dxbc::Opcode opcode);

}  // namespace compat::shader
