// For tests: shader code read back into instructions, whatever the device makes of it, and their
// text. Declarations show what is in their words.
#pragma once

#include <compat/shader_text.h>
#include <orvane/dxbc/opcode_info.h>

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace orvane::graphics::dxbc {

using ReadIndex = compat::ShaderIndex;

struct ReadOperand {
  OperandType type = OperandType::kNull;
  uint32_t component_count = 0;  // 0, 1 or 4.
  ::dxbc::SelectionMode selection = ::dxbc::SelectionMode::kMask;
  uint32_t components = 0;  // Mask, swizzle or the one component.
  bool abs = false;
  bool negate = false;
  std::vector<ReadIndex> indices;
  std::array<uint32_t, 4> immediate{};

  // The components that a source names, whatever position they are for.
  uint32_t named_components() const;
  uint32_t component_at(uint32_t position) const;
};

struct ReadInstruction {
  size_t position = 0;  // Words from the start of the code.
  Opcode opcode = Opcode::kRet;
  uint32_t token = 0;
  std::vector<ReadOperand> dests;
  std::vector<ReadOperand> sources;
  std::vector<uint32_t> words;  // What follows the operands of declarations; custom data.

  const OpcodeInfo& info() const { return GetOpcodeInfo(opcode); }
  uint32_t control() const { return token >> ::dxbc::kControlShift & 0x1FFF; }
  bool is_saturated() const { return (token & ::dxbc::kSaturateBit) != 0; }
  bool tests_nonzero() const { return (token & ::dxbc::kTestNonZeroBit) != 0; }
  // What the instruction reads of a source, as a mask of its positions.
  uint32_t ReadPositions(size_t source) const;
};

// Instructions up to the first one that cannot be read; `error` tells what is wrong with it.
std::vector<ReadInstruction> ReadInstructions(std::span<const uint32_t> code, std::string& error);

std::string ToText(const ReadInstruction& instruction);
// One line for each instruction; an error is the last line.
std::vector<std::string> CodeToText(std::span<const uint32_t> code);

}  // namespace orvane::graphics::dxbc
