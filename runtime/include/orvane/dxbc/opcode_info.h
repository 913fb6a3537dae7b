// What the assembler, the reader and the checker know about each opcode.
#pragma once

#include <orvane/dxbc/operand.h>

#include <array>
#include <cstdint>

namespace orvane::graphics::dxbc {

// The counter of the statistics that an instruction adds to, besides the count of all instructions.
enum class InstructionClass : uint8_t {
  kNone,
  kFloat,
  kInt,
  kUInt,
  kMov,  // Or an array instruction, when an operand is an indexable temporary.
  kMovC,
  kConversion,
  kStaticFlow,
  kDynamicFlow,
  kTextureNormal,
  kTextureLoad,
  kTextureGradient,
  kTextureStore,
  kLod,
  kInterlocked,
  kCut,
  kEmit,
  kDeclaration,         // No instruction.
  kCountedDeclaration,  // An input or an output.
};

struct OpcodeInfo {
  const char* name = nullptr;  // Null for numbers that the system has no use for.
  InstructionClass instruction_class = InstructionClass::kNone;
  uint8_t dest_count = 0;
  uint8_t source_count = 0;
  uint8_t integer_sources = 0;  // Bit per source whose immediate values are integers.
};

inline constexpr uint32_t kOpcodeCount = 171;

extern const std::array<OpcodeInfo, kOpcodeCount> kOpcodeInfo;

inline const OpcodeInfo& GetOpcodeInfo(Opcode opcode) {
  return kOpcodeInfo[static_cast<uint32_t>(opcode)];
}

}  // namespace orvane::graphics::dxbc
