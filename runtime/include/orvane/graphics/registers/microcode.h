// The console GPU's shader microcode, decoded. Words come in slots of three: two control-flow
// instructions, one fetch or one arithmetic instruction each. The decoders turn them into the plain
// records below, which everything else works with. Decoding never fails.
#pragma once

#include <orvane/graphics/registers/alu_opcodes.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace orvane {
class StringBuffer;
}

namespace orvane::graphics {

// The words of one slot.
using MicrocodeSlot = std::array<uint32_t, 3>;

// Control flow may name any slot; one that is not wholly there does not exist.
constexpr std::optional<MicrocodeSlot> GetMicrocodeSlot(std::span<const uint32_t> words,
                                                        uint32_t slot) {
  const size_t first = size_t{slot} * 3;
  if (first + 2 >= words.size()) return std::nullopt;
  return MicrocodeSlot{words[first], words[first + 1], words[first + 2]};
}

enum class ShaderType : uint32_t { kVertex = 0, kPixel = 1 };

enum class CfOpcode : uint32_t {
  kNop = 0,
  kExec = 1,
  kExecEnd = 2,
  kCondExec = 3,
  kCondExecEnd = 4,
  kPredExec = 5,
  kPredExecEnd = 6,
  kLoopStart = 7,
  kLoopEnd = 8,
  kCondCall = 9,
  kReturn = 10,
  kCondJump = 11,
  kAlloc = 12,
  kCondExecClean = 13,
  kCondExecCleanEnd = 14,
  kNoEffect = 15,
};

// A control-flow instruction of 48 bits.
struct CfInstruction {
  uint32_t a = 0;  // The low 32 bits.
  uint32_t b = 0;  // The other 16.

  constexpr CfOpcode opcode() const { return static_cast<CfOpcode>(b >> 12 & 0xF); }
  // The control-flow index that a loop, call or jump names.
  constexpr uint32_t target() const { return a & 0x1FFF; }
  constexpr uint32_t exec_address() const { return a & 0xFFF; }
  constexpr uint32_t exec_count() const { return a >> 12 & 0x7; }
  constexpr bool is_exec() const {
    const CfOpcode op = opcode();
    return (op >= CfOpcode::kExec && op <= CfOpcode::kPredExecEnd) ||
           op == CfOpcode::kCondExecClean || op == CfOpcode::kCondExecCleanEnd;
  }
};

// Instruction 0 or 1 of a control-flow slot.
constexpr CfInstruction GetCfInstruction(const MicrocodeSlot& slot, uint32_t which) {
  return which ? CfInstruction{slot[1] >> 16 | slot[2] << 16, slot[2] >> 16}
               : CfInstruction{slot[0], slot[1] & 0xFFFF};
}

enum class ExecKind : uint32_t { kUnconditional = 0, kConditional = 1, kPredicated = 2 };

enum class AllocKind : uint32_t {
  kNoAlloc = 0,
  kPosition = 1,
  kInterpolators = 2,  // Colors in a pixel shader.
  kMemExport = 3,
};

enum class OperandSource : uint32_t {
  kRegister = 0,
  kFloatConstant = 1,
  kVertexFetchConstant = 2,
  kTextureFetchConstant = 3,
};

enum class AddressingMode : uint32_t { kStatic = 0, kAddressRegister = 1, kLoopIndex = 2 };

enum class ResultTarget : uint32_t {
  kNone = 0,
  kRegister = 1,
  kInterpolator = 2,
  kPosition = 3,
  kPointSizeEdgeFlagKillVertex = 4,
  kExportAddress = 5,
  kExportData = 6,
  kColor = 7,
  kDepth = 8,
};

constexpr uint32_t GetComponentCount(ResultTarget target) {
  switch (target) {
    case ResultTarget::kNone:
      return 0;
    case ResultTarget::kDepth:
      return 1;
    case ResultTarget::kPointSizeEdgeFlagKillVertex:
      return 3;
    default:
      return 4;
  }
}

enum class ComponentSelect : uint32_t { kX = 0, kY = 1, kZ = 2, kW = 3, k0 = 4, k1 = 5 };

enum class FetchOpcode : uint32_t {
  kVertexFetch = 0,
  kTextureFetch = 1,
  kGetBorderColorFraction = 16,
  kGetComputedLod = 17,
  kGetGradients = 18,
  kGetWeights = 19,
  kSetLod = 24,
  kSetGradientsHorizontal = 25,
  kSetGradientsVertical = 26,
};

enum class TextureDimension : uint32_t { k1D = 0, k2D = 1, k3D = 2, kCube = 3 };

enum class TextureFilter : uint32_t { kPoint = 0, kLinear = 1, kBaseMap = 2, kUseFetchConst = 3 };

enum class AnisoFilter : uint32_t {
  kDisabled = 0,
  kMax1To1 = 1,
  kMax2To1 = 2,
  kMax4To1 = 3,
  kMax8To1 = 4,
  kMax16To1 = 5,
  kUseFetchConst = 7,
};

// Byte order of data in guest memory. Vertex fetches know the first four.
enum class ByteSwapMode : uint32_t {
  kNone = 0,
  kSwapBytesIn16 = 1,
  kSwapBytesIn32 = 2,
  kSwapHalvesIn32 = 3,
  kSwapBytesIn64 = 4,
  kSwapBytesIn128 = 5,
};

// Vertex fetch constants: 32 groups of three.
inline constexpr uint32_t kVertexFetchConstantCount = 96;

// What vertex fetches can unpack.
enum class VertexFormat : uint32_t {
  k_8_8_8_8 = 6,
  k_2_10_10_10 = 7,
  k_10_11_11 = 16,
  k_11_11_10 = 17,
  k_16_16 = 25,
  k_16_16_16_16 = 26,
  k_16_16_FLOAT = 31,
  k_16_16_16_16_FLOAT = 32,
  k_32 = 33,
  k_32_32 = 34,
  k_32_32_32_32 = 35,
  k_32_FLOAT = 36,
  k_32_32_FLOAT = 37,
  k_32_32_32_32_FLOAT = 38,
  k_32_32_32_FLOAT = 57,
};

// From vertex to pixel shaders.
inline constexpr uint32_t kInterpolatorCount = 16;

struct OperandRecord {
  // Positions at which both operands certainly read the same value.
  uint32_t GetIdenticalComponents(const OperandRecord& other) const;
  void Disassemble(StringBuffer& out) const;

  OperandSource source = OperandSource::kRegister;
  uint32_t index = 0;
  AddressingMode addressing = AddressingMode::kStatic;
  bool is_negated = false;
  bool is_absolute_value = false;
  uint32_t component_count = 4;
  std::array<uint32_t, 4> components = {0, 1, 2, 3};  // Absolute: 0 is x.
};

struct ResultRecord {
  // The components that are written and that the target has.
  uint32_t GetUsedWriteMask() const { return write_mask & ((1u << GetComponentCount(target)) - 1); }
  // The components of the value that get anywhere.
  uint32_t GetUsedResultComponents() const {
    uint32_t used = 0;
    for (uint32_t i = 0; i < 4; ++i) {
      const auto component = static_cast<uint32_t>(components[i]);
      if (GetUsedWriteMask() >> i & 1 && component <= 3) used |= 1u << component;
    }
    return used;
  }
  void Disassemble(StringBuffer& out) const;

  ResultTarget target = ResultTarget::kNone;
  uint32_t index = 0;
  AddressingMode addressing = AddressingMode::kStatic;
  bool is_clamped = false;  // To 0..1.
  uint32_t write_mask = 0;
  std::array<ComponentSelect, 4> components = {ComponentSelect::kX, ComponentSelect::kY,
                                               ComponentSelect::kZ, ComponentSelect::kW};
};

// Control flow. `dword_index` is the control-flow index: twice the slot, plus 0 or 1.

struct ExecRecord {
  void Disassemble(StringBuffer& out) const;

  uint32_t dword_index = 0;
  CfOpcode opcode = CfOpcode::kNop;
  const char* opcode_name = nullptr;
  uint32_t instruction_address = 0;  // Slots.
  uint32_t instruction_count = 0;
  ExecKind kind = ExecKind::kUnconditional;
  uint32_t bool_constant_index = 0;
  bool condition = false;
  bool is_end = false;
  bool is_predicate_clean = false;
  bool is_yield = false;
  uint32_t sequence = 0;  // Two bits per instruction: fetch, serialize.
};

struct LoopStartRecord {
  void Disassemble(StringBuffer& out) const;

  uint32_t dword_index = 0;
  uint32_t loop_constant_index = 0;
  bool is_repeat = false;
  uint32_t loop_skip_address = 0;
};

struct LoopEndRecord {
  void Disassemble(StringBuffer& out) const;

  uint32_t dword_index = 0;
  bool is_predicated_break = false;
  bool predicate_condition = false;
  uint32_t loop_constant_index = 0;
  uint32_t loop_body_address = 0;
};

struct CallRecord {
  void Disassemble(StringBuffer& out) const;

  uint32_t dword_index = 0;
  uint32_t target_address = 0;
  ExecKind kind = ExecKind::kUnconditional;
  uint32_t bool_constant_index = 0;
  bool condition = false;
};

struct ReturnRecord {
  void Disassemble(StringBuffer& out) const;

  uint32_t dword_index = 0;
};

struct JumpRecord {
  void Disassemble(StringBuffer& out) const;

  uint32_t dword_index = 0;
  uint32_t target_address = 0;
  ExecKind kind = ExecKind::kUnconditional;
  uint32_t bool_constant_index = 0;
  bool condition = false;
};

struct AllocRecord {
  void Disassemble(StringBuffer& out) const;

  uint32_t dword_index = 0;
  AllocKind kind = AllocKind::kNoAlloc;
  uint32_t size = 0;
  bool is_vertex_shader = false;
};

// Fetches.

struct VertexFetchRecord {
  void Disassemble(StringBuffer& out) const;

  FetchOpcode opcode = FetchOpcode::kVertexFetch;
  const char* opcode_name = nullptr;
  bool is_mini_fetch = false;
  bool is_predicated = false;
  bool predicate_condition = false;
  ResultRecord result;
  size_t operand_count = 0;
  std::array<OperandRecord, 2> operands;  // Index register, fetch constant slot.
  uint32_t format = 0;
  int32_t offset = 0;   // Words.
  uint32_t stride = 0;  // Words.
  int32_t exp_adjust = 0;
  uint32_t prefetch_count = 0;
  uint32_t signed_rf_mode = 0;
  bool is_index_rounded = false;
  bool is_signed = false;
  bool is_integer = false;
};

struct TextureFetchRecord {
  // The components that the operation produces and the instruction uses.
  uint32_t GetUsedResultComponents() const;
  void Disassemble(StringBuffer& out) const;

  FetchOpcode opcode = FetchOpcode::kVertexFetch;
  const char* opcode_name = nullptr;  // Null for an opcode without a meaning.
  TextureDimension dimension = TextureDimension::k1D;
  bool is_predicated = false;
  bool predicate_condition = false;
  ResultRecord result;
  size_t operand_count = 0;
  std::array<OperandRecord, 2> operands;  // Coordinates or value to set, fetch constant.
  bool fetch_valid_only = true;
  bool unnormalized_coordinates = false;
  TextureFilter mag_filter = TextureFilter::kUseFetchConst;
  TextureFilter min_filter = TextureFilter::kUseFetchConst;
  TextureFilter mip_filter = TextureFilter::kUseFetchConst;
  AnisoFilter aniso_filter = AnisoFilter::kUseFetchConst;
  TextureFilter vol_mag_filter = TextureFilter::kUseFetchConst;
  TextureFilter vol_min_filter = TextureFilter::kUseFetchConst;
  bool use_computed_lod = true;
  bool use_register_lod = false;
  bool use_register_gradients = false;
  float lod_bias = 0.0f;
  float offset_x = 0.0f;
  float offset_y = 0.0f;
  float offset_z = 0.0f;
};

// Arithmetic.

inline constexpr uint32_t kNoMemExportStreamConstant = 0xFFFFFFFF;

struct AluRecord {
  bool IsVectorOpNop() const;
  bool IsScalarOpNop() const;
  bool IsNop() const;
  // The float constant that describes the stream, when this sets the memory export address from
  // one.
  uint32_t GetMemExportStreamConstant() const;
  void Disassemble(StringBuffer& out) const;

  AluVectorOpcode vector_opcode = AluVectorOpcode::kAdd;
  AluScalarOpcode scalar_opcode = AluScalarOpcode::kAdd;
  const char* vector_opcode_name = nullptr;
  const char* scalar_opcode_name = nullptr;
  bool is_predicated = false;
  bool predicate_condition = false;
  ResultRecord vector_and_constant_result;
  ResultRecord scalar_result;
  uint32_t vector_operand_count = 0;
  std::array<OperandRecord, 3> vector_operands;
  uint32_t scalar_operand_count = 0;
  std::array<OperandRecord, 2> scalar_operands;
};

// Decoders. `cf_index` becomes the record's dword_index.

void ParseExecInstruction(CfInstruction instruction, uint32_t cf_index, ExecRecord& record);
void ParseCondExecInstruction(CfInstruction instruction, uint32_t cf_index, ExecRecord& record);
void ParsePredExecInstruction(CfInstruction instruction, uint32_t cf_index, ExecRecord& record);
// Whichever of the three the opcode asks for.
void ParseAnyExecInstruction(CfInstruction instruction, uint32_t cf_index, ExecRecord& record);
void ParseLoopStartInstruction(CfInstruction instruction, uint32_t cf_index,
                               LoopStartRecord& record);
void ParseLoopEndInstruction(CfInstruction instruction, uint32_t cf_index, LoopEndRecord& record);
void ParseCallInstruction(CfInstruction instruction, uint32_t cf_index, CallRecord& record);
void ParseReturnInstruction(CfInstruction instruction, uint32_t cf_index, ReturnRecord& record);
void ParseJumpInstruction(CfInstruction instruction, uint32_t cf_index, JumpRecord& record);
void ParseAllocInstruction(CfInstruction instruction, uint32_t cf_index, bool is_vertex_shader,
                           AllocRecord& record);

// A mini fetch takes its address, constant and stride from the last full one. True for a full one.
bool ParseVertexFetchInstruction(const MicrocodeSlot& words, const MicrocodeSlot& last_full_fetch,
                                 VertexFetchRecord& record);
void ParseTextureFetchInstruction(const MicrocodeSlot& words, TextureFetchRecord& record);
void ParseFetchResult(uint32_t destination, uint32_t swizzle, bool is_loop_indexed,
                      ResultRecord& record);

void ParseAluInstruction(const MicrocodeSlot& words, ShaderType type, AluRecord& record);
// Source 1 to 3.
void ParseAluOperand(const MicrocodeSlot& words, uint32_t source, uint32_t component_count,
                     OperandRecord& record);

// Names in the disassembly; null where there is none.
const char* GetVertexFormatName(uint32_t format);
const char* GetTextureFetchOpcodeName(FetchOpcode opcode, TextureDimension dimension);

namespace xenos {

// Which of a vertex element's words hold the components in use.
uint32_t GetVertexFormatNeededWords(uint32_t format, uint32_t used_components);

}  // namespace xenos

}  // namespace orvane::graphics
