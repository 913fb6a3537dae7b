/*
 * Turns the words of shader microcode into records with named fields, for control flow, fetches
 * and arithmetic. Each parser cuts bit fields out of the words, and the forms of exec, the
 * branches and the fetch results share helpers for their common bits. Arithmetic also depends on
 * the opcode tables, which say how many operands to decode. Many parsers write just the fields
 * that apply, so a reused record can hold older values in the others. The methods on the records
 * work on decoded data and need the parsing done first.
 */
#include <orvane/core/log.h>
#include <orvane/graphics/registers/microcode.h>

#include <algorithm>

namespace orvane::graphics {

namespace {

// The count must be below 32, as a shift by the full width is undefined. Bits(0xABCD, 4, 8) is
// 0xBC.
constexpr uint32_t Bits(uint32_t word, uint32_t first, uint32_t count) {
  return word >> first & ((1u << count) - 1);
}

constexpr bool Bit(uint32_t word, uint32_t bit) {
  return (word >> bit & 1) != 0;
}

// Moves the field to the top of the word so that its highest bit becomes the sign, then shifts it
// back with the sign spread. A five-bit field of 0b11111 gives -1, one of 0b01111 gives 15.
constexpr int32_t SignedBits(uint32_t word, uint32_t first, uint32_t count) {
  return static_cast<int32_t>(word << (32 - first - count)) >> (32 - count);
}

// What the three forms of exec have in common.
void ParseExecFields(CfInstruction instruction, uint32_t cf_index, ExecRecord& record) {
  // Everything is reset here, so callers must set their kind, condition and constant after this
  // call, not before.
  record = {};
  record.dword_index = cf_index;
  record.opcode = instruction.opcode();
  record.instruction_address = instruction.exec_address();
  record.instruction_count = instruction.exec_count();
  record.is_yield = Bit(instruction.a, 15);
  record.sequence = Bits(instruction.a, 16, 12);
  switch (record.opcode) {
    case CfOpcode::kExecEnd:
    case CfOpcode::kCondExecEnd:
    case CfOpcode::kPredExecEnd:
    case CfOpcode::kCondExecCleanEnd:
      record.is_end = true;
      break;
    default:
      break;
  }
}

// Calls and jumps.
template <typename Record>
void ParseBranch(CfInstruction instruction, uint32_t cf_index, Record& record) {
  record = {};
  record.dword_index = cf_index;
  record.target_address = instruction.target();
  // Bit 13 marks a branch without a condition. The kind and condition then stay as the reset left
  // them.
  if (Bit(instruction.a, 13)) return;
  record.condition = Bit(instruction.b, 10);
  if (Bit(instruction.a, 14)) {
    record.kind = ExecKind::kPredicated;
  } else {
    record.kind = ExecKind::kConditional;
    // Just this kind has a constant to test, so the index is not read for predicated branches,
    // while the condition above is read for both.
    record.bool_constant_index = Bits(instruction.b, 2, 8);
  }
}

AddressingMode LoopIndexed(bool is_loop_indexed) {
  return is_loop_indexed ? AddressingMode::kLoopIndex : AddressingMode::kStatic;
}

// Numbers 32 to 37 mean the same in both shader types, so 35 is export data 2. The others depend
// on the type: 2 is color 2 in a pixel shader and interpolator 2 otherwise. A number without a
// meaning for the type, such as 63 in a pixel shader, is logged and gives kNone with index 0.
ResultTarget GetExportTarget(uint32_t destination, ShaderType type, uint32_t& index) {
  index = 0;
  if (destination == 32) return ResultTarget::kExportAddress;
  if (destination >= 33 && destination <= 37) {
    index = destination - 33;
    return ResultTarget::kExportData;
  }
  if (type == ShaderType::kPixel) {
    if (destination <= 3) {
      index = destination;
      return ResultTarget::kColor;
    }
    if (destination == 61) return ResultTarget::kDepth;
  } else {
    if (destination <= 15) {
      index = destination;
      return ResultTarget::kInterpolator;
    }
    if (destination == 62) return ResultTarget::kPosition;
    if (destination == 63) return ResultTarget::kPointSizeEdgeFlagKillVertex;
  }
  log::Error(log::gpu_category(),
             "ShaderTranslator::ParseAluInstruction: Unsupported write to export {}", destination);
  return ResultTarget::kNone;
}

// A constant's address is relative by a bit of its own: one for the first constant among the
// operands, one for the second.
bool IsConstantRelative(const MicrocodeSlot& words, uint32_t source) {
  const bool source_1_is_register = Bit(words[2], 31);
  const bool source_2_is_register = Bit(words[2], 30);
  // An operand is the first constant if no constant comes before it. Source 3 therefore uses bit
  // 31 only when sources 1 and 2 are both registers; with a constant in either, it uses bit 30.
  const bool is_first =
      source == 1 || (source_1_is_register && (source == 2 || source_2_is_register));
  return Bit(words[1], is_first ? 31 : 30);
}

AddressingMode GetConstantAddressing(const MicrocodeSlot& words, bool is_relative) {
  if (!is_relative) return AddressingMode::kStatic;
  // There is one such bit per instruction, so two relative constants in it use the same kind of
  // register.
  return Bit(words[1], 29) ? AddressingMode::kAddressRegister : AddressingMode::kLoopIndex;
}

}  // namespace

// Control flow.

void ParseExecInstruction(CfInstruction instruction, uint32_t cf_index, ExecRecord& record) {
  ParseExecFields(instruction, cf_index, record);
  // Has to follow ParseExecFields, which finds out from the opcode whether this exec ends the
  // shader.
  record.opcode_name = record.is_end ? "exece" : "exec";
  record.is_predicate_clean = Bit(instruction.b, 9);
}

void ParseCondExecInstruction(CfInstruction instruction, uint32_t cf_index, ExecRecord& record) {
  ParseExecFields(instruction, cf_index, record);
  record.opcode_name = record.is_end ? "cexece" : "cexec";
  record.kind = ExecKind::kConditional;
  record.bool_constant_index = Bits(instruction.b, 2, 8);
  record.condition = Bit(instruction.b, 10);
  // Here the opcode tells, not bit 9 as in the other forms: that bit is the top of the constant's
  // index, which takes bits 2 to 9.
  record.is_predicate_clean =
      record.opcode == CfOpcode::kCondExecClean || record.opcode == CfOpcode::kCondExecCleanEnd;
}

void ParsePredExecInstruction(CfInstruction instruction, uint32_t cf_index, ExecRecord& record) {
  ParseExecFields(instruction, cf_index, record);
  record.opcode_name = record.is_end ? "exece" : "exec";
  record.kind = ExecKind::kPredicated;
  record.condition = Bit(instruction.b, 10);
  record.is_predicate_clean = Bit(instruction.b, 9);
}

void ParseAnyExecInstruction(CfInstruction instruction, uint32_t cf_index, ExecRecord& record) {
  switch (instruction.opcode()) {
    case CfOpcode::kExec:
    case CfOpcode::kExecEnd:
      ParseExecInstruction(instruction, cf_index, record);
      break;
    case CfOpcode::kPredExec:
    case CfOpcode::kPredExecEnd:
      ParsePredExecInstruction(instruction, cf_index, record);
      break;
    // All remaining opcodes are read as conditional execs, so the caller must pass nothing but
    // execs.
    default:
      ParseCondExecInstruction(instruction, cf_index, record);
      break;
  }
}

void ParseLoopStartInstruction(CfInstruction instruction, uint32_t cf_index,
                               LoopStartRecord& record) {
  record.dword_index = cf_index;
  record.loop_constant_index = Bits(instruction.a, 16, 5);
  record.is_repeat = Bit(instruction.a, 13);
  // The same target field serves both ends of a loop: here it is where to go if the body is
  // skipped, in the loop end it is the body to go back to.
  record.loop_skip_address = instruction.target();
}

void ParseLoopEndInstruction(CfInstruction instruction, uint32_t cf_index, LoopEndRecord& record) {
  record.dword_index = cf_index;
  record.is_predicated_break = Bit(instruction.a, 21);
  // Filled in for every loop end, but it has a meaning only together with is_predicated_break.
  record.predicate_condition = Bit(instruction.b, 10);
  record.loop_constant_index = Bits(instruction.a, 16, 5);
  record.loop_body_address = instruction.target();
}

void ParseCallInstruction(CfInstruction instruction, uint32_t cf_index, CallRecord& record) {
  ParseBranch(instruction, cf_index, record);
}

void ParseReturnInstruction(CfInstruction, uint32_t cf_index, ReturnRecord& record) {
  record.dword_index = cf_index;
}

void ParseJumpInstruction(CfInstruction instruction, uint32_t cf_index, JumpRecord& record) {
  ParseBranch(instruction, cf_index, record);
}

void ParseAllocInstruction(CfInstruction instruction, uint32_t cf_index, bool is_vertex_shader,
                           AllocRecord& record) {
  record.dword_index = cf_index;
  record.kind = static_cast<AllocKind>(Bits(instruction.b, 9, 2));
  record.size = Bits(instruction.a, 0, 3);
  // Supplied by the caller, as the shader's type is not read from the instruction.
  record.is_vertex_shader = is_vertex_shader;
}

// Fetches.

void ParseFetchResult(uint32_t destination, uint32_t swizzle, bool is_loop_indexed,
                      ResultRecord& record) {
  record.target = ResultTarget::kRegister;
  record.index = destination;
  record.addressing = LoopIndexed(is_loop_indexed);
  record.is_clamped = false;
  record.write_mask = 0b1111;
  for (uint32_t i = 0; i < 4; ++i) {
    // Each result component has three bits. 0xE88 selects 0, 1, 2 and 7, so x, y and z are written
    // in place and w is not, which leaves the mask 0b0111.
    const uint32_t select = Bits(swizzle, 3 * i, 3);
    if (select == 7) record.write_mask &= ~(1u << i);
    // The selects 4, 6 and 7 become k0. For 7 this is just a filler, as the mask already excludes
    // the component.
    record.components[i] =
        select <= 3 || select == 5 ? static_cast<ComponentSelect>(select) : ComponentSelect::k0;
  }
}

// Returns true for a full fetch. The caller has to keep those words and pass them as
// last_full_fetch for the mini fetches that follow.
bool ParseVertexFetchInstruction(const MicrocodeSlot& words, const MicrocodeSlot& last_full_fetch,
                                 VertexFetchRecord& record) {
  const bool is_mini_fetch = Bit(words[1], 30);
  record.opcode = FetchOpcode::kVertexFetch;
  record.opcode_name = is_mini_fetch ? "vfetch_mini" : "vfetch_full";
  record.is_mini_fetch = is_mini_fetch;
  record.is_predicated = Bit(words[1], 31);
  record.predicate_condition = Bit(words[2], 31);
  ParseFetchResult(Bits(words[0], 12, 6), Bits(words[1], 0, 12), Bit(words[0], 18), record.result);

  // A mini fetch takes its index operand, constant, stride and rounding from the last full fetch.
  // Its destination, format, offset and predicate are its own.
  const MicrocodeSlot& full = is_mini_fetch ? last_full_fetch : words;
  record.operand_count = 2;
  OperandRecord& index = record.operands[0];
  index = {};
  index.index = Bits(full[0], 5, 6);
  index.addressing = LoopIndexed(Bit(full[0], 11));
  index.component_count = 1;
  index.components[0] = Bits(full[0], 30, 2);
  OperandRecord& constant = record.operands[1];
  constant = {};
  constant.source = OperandSource::kVertexFetchConstant;
  // Fetch constants come in groups of three: group 2 with place 1 is constant 7.
  constant.index = Bits(full[0], 20, 5) * 3 + Bits(full[0], 25, 2);
  record.stride = Bits(full[2], 0, 8);
  record.is_index_rounded = Bit(full[1], 15);

  record.format = Bits(words[1], 16, 6);
  // The offset is signed and ends at bit 30, since bit 31 holds the predicate's condition.
  record.offset = SignedBits(words[2], 8, 23);
  record.exp_adjust = SignedBits(words[1], 24, 6);
  record.prefetch_count = Bits(words[0], 27, 3);
  record.signed_rf_mode = Bits(words[1], 14, 1);
  record.is_signed = Bit(words[1], 12);
  record.is_integer = Bit(words[1], 13);
  return !is_mini_fetch;
}

void ParseTextureFetchInstruction(const MicrocodeSlot& words, TextureFetchRecord& record) {
  const auto opcode = static_cast<FetchOpcode>(Bits(words[0], 0, 5));
  const auto dimension = static_cast<TextureDimension>(Bits(words[2], 14, 2));
  record.opcode = opcode;
  // Three is for cube and 3D textures and for the horizontal and vertical gradients. The cases
  // below lower it where fewer coordinates are read.
  uint32_t coordinate_count = 3;
  bool has_result = true;
  switch (opcode) {
    case FetchOpcode::kTextureFetch:
    case FetchOpcode::kGetBorderColorFraction:
    case FetchOpcode::kGetComputedLod:
    case FetchOpcode::kGetWeights:
      if (dimension == TextureDimension::k1D) coordinate_count = 1;
      if (dimension == TextureDimension::k2D) coordinate_count = 2;
      break;
    case FetchOpcode::kGetGradients:
      coordinate_count = 2;
      break;
    case FetchOpcode::kSetLod:
      coordinate_count = 1;
      has_result = false;
      break;
    case FetchOpcode::kSetGradientsHorizontal:
    case FetchOpcode::kSetGradientsVertical:
      has_result = false;
      break;
    default:
      // Only the opcode has been written by now, so the caller must not use the other fields of
      // the record for such an instruction.
      return;
  }
  record.opcode_name = GetTextureFetchOpcodeName(opcode, dimension);
  record.dimension = dimension;
  record.is_predicated = Bit(words[1], 31);
  record.predicate_condition = Bit(words[2], 31);

  OperandRecord& coordinates = record.operands[0];
  coordinates = {};
  coordinates.index = Bits(words[0], 5, 6);
  coordinates.addressing = LoopIndexed(Bit(words[0], 11));
  coordinates.component_count = coordinate_count;
  for (uint32_t i = 0; i < coordinate_count; ++i) {
    // The selects lie at bits 26, 28 and 30, so a third coordinate uses the last two bits of the
    // word.
    coordinates.components[i] = Bits(words[0], 26 + 2 * i, 2);
  }
  record.operand_count = 1;
  // Instructions that only set state stop here with one operand. Their filters, LOD settings and
  // offsets are not written.
  if (!has_result) {
    record.result.target = ResultTarget::kNone;
    return;
  }

  ParseFetchResult(Bits(words[0], 12, 6), Bits(words[1], 0, 12), Bit(words[0], 18), record.result);
  OperandRecord& constant = record.operands[1];
  constant = {};
  constant.source = OperandSource::kTextureFetchConstant;
  constant.index = Bits(words[0], 20, 5);
  record.operand_count = 2;
  record.fetch_valid_only = Bit(words[0], 19);
  record.unnormalized_coordinates = Bit(words[0], 25);
  record.mag_filter = static_cast<TextureFilter>(Bits(words[1], 12, 2));
  record.min_filter = static_cast<TextureFilter>(Bits(words[1], 14, 2));
  record.mip_filter = static_cast<TextureFilter>(Bits(words[1], 16, 2));
  record.aniso_filter = static_cast<AnisoFilter>(Bits(words[1], 18, 3));
  record.vol_mag_filter = static_cast<TextureFilter>(Bits(words[1], 24, 2));
  record.vol_min_filter = static_cast<TextureFilter>(Bits(words[1], 26, 2));
  record.use_computed_lod = Bit(words[1], 28);
  record.use_register_lod = Bit(words[1], 29);
  record.use_register_gradients = Bit(words[2], 0);
  // The bias counts sixteenths: seven signed bits reach from -4 to 3.9375. The offsets below count
  // halves, from -8 to 7.5.
  record.lod_bias = static_cast<float>(SignedBits(words[2], 2, 7)) * 0.0625f;
  record.offset_x = static_cast<float>(SignedBits(words[2], 16, 5)) * 0.5f;
  record.offset_y = static_cast<float>(SignedBits(words[2], 21, 5)) * 0.5f;
  record.offset_z = static_cast<float>(SignedBits(words[2], 26, 5)) * 0.5f;
}

uint32_t TextureFetchRecord::GetUsedResultComponents() const {
  uint32_t produced = 0;
  switch (opcode) {
    case FetchOpcode::kTextureFetch:
    case FetchOpcode::kGetGradients:
      produced = 0b1111;
      break;
    case FetchOpcode::kGetBorderColorFraction:
    case FetchOpcode::kGetComputedLod:
      produced = 0b0001;
      break;
    case FetchOpcode::kGetWeights:
      // Weights are x for 1D, x and y for 2D and stacked, x to z for 3D, plus w for the blend
      // between mips. Without mip blending w falls away, so a 2D fetch with a point mip filter
      // produces 0b0011.
      produced = dimension == TextureDimension::k1D   ? 0b1001
                 : dimension == TextureDimension::k3D ? 0b1111
                                                      : 0b1011;
      if (mip_filter == TextureFilter::kPoint || mip_filter == TextureFilter::kBaseMap) {
        produced &= ~0b1000u;
      }
      break;
    default:
      break;
  }
  // A component counts if the opcode produces it and the result's swizzle also uses it.
  return produced & result.GetUsedResultComponents();
}

// Arithmetic.

void ParseAluOperand(const MicrocodeSlot& words, uint32_t source, uint32_t component_count,
                     OperandRecord& record) {
  // Sources count from 1 and lie from high to low: source 1 has bits 16 to 23 of both words,
  // source 3 bits 0 to 7. The negation bits are 26 to 24 and the register flags 31 to 29 in the
  // same order.
  const uint32_t shift = 8 * (3 - source);
  const uint32_t operand = Bits(words[2], shift, 8);
  const uint32_t swizzle = Bits(words[1], shift, 8);
  record.is_negated = Bit(words[1], 27 - source);
  if (Bit(words[2], 32 - source)) {
    record.source = OperandSource::kRegister;
    record.index = Bits(operand, 0, 6);
    record.addressing = LoopIndexed(Bit(operand, 6));
    record.is_absolute_value = Bit(operand, 7);
  } else {
    record.source = OperandSource::kFloatConstant;
    // A constant's number needs all eight bits, which leaves no room for the flags that a register
    // has there. Its absolute value comes from a bit shared by the whole instruction.
    record.index = operand;
    record.addressing = GetConstantAddressing(words, IsConstantRelative(words, source));
    record.is_absolute_value = Bit(words[0], 7);
  }

  // Each position's two bits count from the position itself.
  const auto component = [swizzle](uint32_t position) {
    // A swizzle of 0 is therefore plain xyzw, and 0xFF gives w, x, y, z.
    return (Bits(swizzle, 2 * position, 2) + position) & 3;
  };
  record.component_count = component_count;
  // With a swizzle of 0, a one-component operand reads w and a two-component one reads w and x.
  if (component_count == 4) {
    record.components = {component(0), component(1), component(2), component(3)};
  } else {
    // One or two components lie at the positions w and x.
    record.components = {component(3), component(0), 2, 3};
  }
}

void ParseAluInstruction(const MicrocodeSlot& words, ShaderType type, AluRecord& record) {
  record.is_predicated = Bit(words[1], 28);
  record.predicate_condition = Bit(words[1], 27);
  record.vector_opcode = static_cast<AluVectorOpcode>(Bits(words[2], 24, 5));
  record.scalar_opcode = static_cast<AluScalarOpcode>(Bits(words[0], 26, 6));
  const AluVectorOpcodeInfo& vector_info = GetAluOpcodeInfo(record.vector_opcode);
  const AluScalarOpcodeInfo& scalar_info = GetAluOpcodeInfo(record.scalar_opcode);
  record.vector_opcode_name = vector_info.name;
  record.scalar_opcode_name = scalar_info.name;

  ResultRecord& vector_result = record.vector_and_constant_result;
  ResultRecord& scalar_result = record.scalar_result;
  // Returns the components to their defaults, since the code below overrides only those that
  // become constants.
  vector_result = {};
  scalar_result = {};
  const uint32_t vector_mask = Bits(words[0], 16, 4);
  const uint32_t scalar_mask = Bits(words[0], 20, 4);
  // For an export both halves share the destination in bits 0 to 5. Otherwise the scalar half has
  // its own in bits 8 to 13, and bit 14 makes that loop-relative instead of asking for zeros.
  if (Bit(words[0], 15)) {
    vector_result.target = GetExportTarget(Bits(words[0], 0, 6), type, vector_result.index);
    scalar_result.target = vector_result.target;
    scalar_result.index = vector_result.index;
    // Both halves writing a component means 1, neither of them means 0 if the instruction says so.
    const uint32_t ones = vector_mask & scalar_mask;
    const uint32_t zeros = Bit(words[0], 14) ? ~(vector_mask | scalar_mask) & 0b1111 : 0;
    // The constants go to the vector half, so the two masks do not overlap. With masks 0b0011 and
    // 0b0110 and zeros asked for, y becomes 1 and w becomes 0; the vector half writes 0b1011 and
    // the scalar half 0b0100.
    vector_result.write_mask = (vector_mask & ~scalar_mask) | ones | zeros;
    scalar_result.write_mask = scalar_mask & ~vector_mask;
    for (uint32_t i = 0; i < 4; ++i) {
      if (zeros >> i & 1) vector_result.components[i] = ComponentSelect::k0;
      if (ones >> i & 1) vector_result.components[i] = ComponentSelect::k1;
    }
  } else {
    vector_result.target = ResultTarget::kRegister;
    vector_result.index = Bits(words[0], 0, 6);
    vector_result.addressing = LoopIndexed(Bit(words[0], 6));
    vector_result.write_mask = vector_mask;
    scalar_result.target = ResultTarget::kRegister;
    scalar_result.index = Bits(words[0], 8, 6);
    scalar_result.addressing = LoopIndexed(Bit(words[0], 14));
    scalar_result.write_mask = scalar_mask;
  }
  vector_result.is_clamped = Bit(words[0], 24);
  scalar_result.is_clamped = Bit(words[0], 25);

  const auto& components = vector_info.operand_components;
  // The last operand with a mask decides the count, so an operand must not be skipped in the
  // table. Reserved opcodes have none.
  record.vector_operand_count = components[2] ? 3 : components[1] ? 2 : components[0] ? 1 : 0;
  for (uint32_t i = 0; i < record.vector_operand_count; ++i) {
    ParseAluOperand(words, i + 1, 4, record.vector_operands[i]);
  }

  switch (scalar_info.operands) {
    case AluScalarOperands::kNone:
      record.scalar_operand_count = 0;
      break;
    case AluScalarOperands::kOne:
      record.scalar_operand_count = 1;
      // The scalar operand lies in the place of source 3, so a vector opcode with three operands
      // shares those bits with it.
      ParseAluOperand(words, 3, scalar_info.component_count, record.scalar_operands[0]);
      break;
    case AluScalarOperands::kConstantAndRegister: {
      record.scalar_operand_count = 2;
      OperandRecord& constant = record.scalar_operands[0];
      OperandRecord& other = record.scalar_operands[1];
      constant = {};
      constant.source = OperandSource::kFloatConstant;
      constant.index = Bits(words[2], 0, 8);
      // Source 3 is taken as a constant here without testing bit 29 of the third word, because
      // that bit is part of the register's number below.
      constant.addressing = GetConstantAddressing(words, IsConstantRelative(words, 3));
      constant.component_count = 1;
      // The same rule as in ParseAluOperand for the position w: two bits of 0 select w.
      constant.components[0] = (Bits(words[1], 6, 2) + 3) & 3;
      // The register's number is scattered over bits that the constant leaves free.
      other = {};
      // The lowest bit is also the opcode's lowest bit, which is why these opcodes fill two table
      // entries each. Parts 1, 0 and 5 give 1 + 0 + 20 = register 21, and the highest possible
      // number is 63.
      other.index = Bits(words[0], 26, 1) | Bits(words[2], 29, 1) << 1 | Bits(words[1], 2, 4) << 2;
      other.component_count = 1;
      other.components[0] = Bits(words[1], 0, 2);
      for (OperandRecord* operand : {&constant, &other}) {
        // One negation bit and one absolute value bit apply to both operands.
        operand->is_negated = Bit(words[1], 24);
        operand->is_absolute_value = Bit(words[0], 7);
      }
      break;
    }
  }
}

uint32_t AluRecord::GetMemExportStreamConstant() const {
  const ResultRecord& result = vector_and_constant_result;
  // For opcodes with fewer than three operands this entry was not filled by the decoding. The
  // check for kMad below keeps it from counting then.
  const OperandRecord& constant = vector_operands[2];
  const bool is_whole_constant = constant.source == OperandSource::kFloatConstant &&
                                 constant.addressing == AddressingMode::kStatic &&
                                 !constant.is_negated && !constant.is_absolute_value &&
                                 constant.component_count == 4 &&
                                 constant.components == std::array<uint32_t, 4>{0, 1, 2, 3};
  // The address must be written whole and unclamped from an unmodified constant; any deviation
  // gives kNoMemExportStreamConstant. The two factors of the mad are not examined.
  return result.target == ResultTarget::kExportAddress && vector_opcode == AluVectorOpcode::kMad &&
                 result.GetUsedResultComponents() == 0b1111 && !result.is_clamped &&
                 is_whole_constant
             ? constant.index
             : kNoMemExportStreamConstant;
}

uint32_t OperandRecord::GetIdenticalComponents(const OperandRecord& other) const {
  if (source != other.source || index != other.index || addressing != other.addressing ||
      is_negated != other.is_negated || is_absolute_value != other.is_absolute_value) {
    return 0;
  }
  uint32_t identical = 0;
  for (uint32_t i = 0; i < 4; ++i) {
    // Past its last component an operand repeats that component. A single w compared with plain
    // xyzw therefore matches in w alone and gives 0b1000.
    if (components[std::min(i, component_count - 1)] ==
        other.components[std::min(i, other.component_count - 1)]) {
      identical |= 1u << i;
    }
  }
  return identical;
}

bool AluRecord::IsScalarOpNop() const {
  const ResultRecord& result = scalar_result;
  // For an export the destination belongs to both halves, so it says nothing about this one. A
  // register destination must be plain r0, even though nothing is written to it.
  return scalar_opcode == AluScalarOpcode::kRetainPrevious && !result.write_mask &&
         !result.is_clamped &&
         (result.target != ResultTarget::kRegister ||
          (result.index == 0 && result.addressing == AddressingMode::kStatic));
}

bool AluRecord::IsVectorOpNop() const {
  const ResultRecord& result = vector_and_constant_result;
  // The vector half has no opcode of its own for doing nothing. A max of r0 with itself that
  // writes nothing stands for it.
  if (vector_opcode != AluVectorOpcode::kMax || result.write_mask || result.is_clamped) {
    return false;
  }
  for (uint32_t i = 0; i < 2; ++i) {
    const OperandRecord& operand = vector_operands[i];
    const bool is_plain_r0 = operand.source == OperandSource::kRegister && operand.index == 0 &&
                             operand.addressing == AddressingMode::kStatic && !operand.is_negated &&
                             !operand.is_absolute_value && operand.component_count == 4 &&
                             operand.components == std::array<uint32_t, 4>{0, 1, 2, 3};
    if (!is_plain_r0) return false;
  }
  if (result.target == ResultTarget::kRegister) {
    return result.index == 0 && result.addressing == AddressingMode::kStatic;
  }
  // If both halves of an export look empty, the vector half is not called a nop, so that at least
  // one half remains to carry the export.
  return !IsScalarOpNop();
}

// Looser than the two checks above: the vector opcode and operands may be anything if no write is
// used and there is no side effect. A kill or a predicate set has an effect even with an empty
// mask. A scalar opcode other than kRetainPrevious also rules a nop out.
bool AluRecord::IsNop() const {
  return scalar_opcode == AluScalarOpcode::kRetainPrevious &&
         !vector_and_constant_result.GetUsedWriteMask() && !scalar_result.GetUsedWriteMask() &&
         GetAluOpcodeInfo(vector_opcode).effect == AluEffect::kNone;
}

}  // namespace orvane::graphics
