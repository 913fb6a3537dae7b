// How shader code is written down, whoever has read it:
//
//   mad_sat r2.xy, v0.xy, l(2.0, 0.5), -r1.zw
//
// Sources show the components that are read. Constant buffers, resources, samplers and views show
// their id and then their registers.
#pragma once

#include <dxbc.h>

#include <cstdint>
#include <string>
#include <vector>

namespace compat {

struct ShaderIndex {
  uint32_t immediate = 0;
  // Whether a component of a temporary register is added.
  bool is_relative = false;
  uint32_t temp = 0;
  uint32_t component = 0;
};

enum class ShaderNumbers { kUnknown, kIntegers, kFloats };

struct ShaderOperand {
  dxbc::OperandType type = dxbc::OperandType::kNull;
  std::vector<ShaderIndex> indices;
  std::string components;  // Their letters. Not shown when it is all four in order.
  bool absolute = false;
  bool negate = false;
  // Of an immediate operand, which has at least one and nothing else. Equal ones are shown once.
  std::vector<uint32_t> values;
  ShaderNumbers numbers = ShaderNumbers::kUnknown;
};

struct ShaderInstruction {
  dxbc::Opcode opcode{};
  const char* name = "";
  bool saturate = false;
  bool tests_nonzero = false;
  std::vector<ShaderOperand> operands;  // Destinations first.
};

std::string ToText(const ShaderOperand& operand);
std::string ToText(const ShaderInstruction& instruction);

// The registers that an id covers, as in "t2[5:*]".
std::string RangeToText(dxbc::OperandType type, uint32_t id, uint32_t first, uint32_t last);

}  // namespace compat
