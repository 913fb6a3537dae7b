/*
 * Decodes the words of a shader model 5.1 program into a ShaderCode in one forward pass. The
 * Reader checks the two header words, then tries each opcode token as custom data, as a
 * declaration and last as an ordinary instruction, whose number of operands comes from a table
 * built at compile time. Its steps share a position, the end of the current instruction and a flag
 * that falls at the first failure and ends the loop. In a hull shader each phase token sends what
 * follows into a ShaderCode of its own.
 */
#include "shader_code.h"

#include <algorithm>

namespace compat::shader {
namespace {

using dxbc::Opcode;
using dxbc::OperandType;

struct OpcodeRow {
  Opcode opcode;
  OpcodeInfo info;
};

constexpr uint32_t kOpcodeCount = 256;

// Name, destinations, sources. The two counts decide how many operands ReadInstruction takes, so a
// wrong one fails as a length that does not fit. A view that is written and a stream count as
// destinations: store_raw has the view, then address and value. Together they must not exceed
// Instruction::kMaxOperands, which sample_d reaches with 1 + 5 = 6.
constexpr OpcodeRow kOpcodeRows[] = {
    {Opcode::kAdd, {"add", 1, 2}},
    {Opcode::kAnd, {"and", 1, 2}},
    {Opcode::kAtomicAnd, {"atomic_and", 1, 2}},
    {Opcode::kAtomicOr, {"atomic_or", 1, 2}},
    {Opcode::kBfi, {"bfi", 1, 4}},
    {Opcode::kBfRev, {"bfrev", 1, 1}},
    {Opcode::kBreak, {"break", 0, 0}},
    {Opcode::kCase, {"case", 0, 1}},
    {Opcode::kContinue, {"continue", 0, 0}},
    {Opcode::kCutStream, {"cut_stream", 1, 0}},
    {Opcode::kDefault, {"default", 0, 0}},
    {Opcode::kDerivRtxCoarse, {"deriv_rtx_coarse", 1, 1}},
    {Opcode::kDerivRtxFine, {"deriv_rtx_fine", 1, 1}},
    {Opcode::kDerivRtyCoarse, {"deriv_rty_coarse", 1, 1}},
    {Opcode::kDerivRtyFine, {"deriv_rty_fine", 1, 1}},
    {Opcode::kDiscard, {"discard", 0, 1}},
    {Opcode::kDiv, {"div", 1, 2}},
    {Opcode::kDp2, {"dp2", 1, 2}},
    {Opcode::kDp3, {"dp3", 1, 2}},
    {Opcode::kDp4, {"dp4", 1, 2}},
    {Opcode::kElse, {"else", 0, 0}},
    {Opcode::kEmitStream, {"emit_stream", 1, 0}},
    {Opcode::kEndIf, {"endif", 0, 0}},
    {Opcode::kEndLoop, {"endloop", 0, 0}},
    {Opcode::kEndSwitch, {"endswitch", 0, 0}},
    {Opcode::kEq, {"eq", 1, 2}},
    {Opcode::kExp, {"exp", 1, 1}},
    {Opcode::kF16ToF32, {"f16tof32", 1, 1}},
    {Opcode::kF32ToF16, {"f32tof16", 1, 1}},
    {Opcode::kFirstBitHi, {"firstbit_hi", 1, 1}},
    {Opcode::kFirstBitLo, {"firstbit_lo", 1, 1}},
    {Opcode::kFrc, {"frc", 1, 1}},
    {Opcode::kFToI, {"ftoi", 1, 1}},
    {Opcode::kFToU, {"ftou", 1, 1}},
    {Opcode::kGe, {"ge", 1, 2}},
    {Opcode::kIAdd, {"iadd", 1, 2}},
    {Opcode::kIBfe, {"ibfe", 1, 3}},
    {Opcode::kIEq, {"ieq", 1, 2}},
    {Opcode::kIf, {"if", 0, 1}},
    {Opcode::kIGe, {"ige", 1, 2}},
    {Opcode::kILt, {"ilt", 1, 2}},
    {Opcode::kIMad, {"imad", 1, 3}},
    {Opcode::kIMax, {"imax", 1, 2}},
    {Opcode::kIMin, {"imin", 1, 2}},
    {Opcode::kIMul, {"imul", 2, 2}},
    {Opcode::kINe, {"ine", 1, 2}},
    {Opcode::kINeg, {"ineg", 1, 1}},
    {Opcode::kIShl, {"ishl", 1, 2}},
    {Opcode::kIShr, {"ishr", 1, 2}},
    {Opcode::kIToF, {"itof", 1, 1}},
    {Opcode::kLd, {"ld", 1, 2}},
    {Opcode::kLdMs, {"ld_ms", 1, 3}},
    {Opcode::kLdRaw, {"ld_raw", 1, 2}},
    {Opcode::kLdUavTyped, {"ld_uav_typed", 1, 2}},
    {Opcode::kLod, {"lod", 1, 3}},
    {Opcode::kLog, {"log", 1, 1}},
    {Opcode::kLoop, {"loop", 0, 0}},
    {Opcode::kLt, {"lt", 1, 2}},
    {Opcode::kMad, {"mad", 1, 3}},
    {Opcode::kMax, {"max", 1, 2}},
    {Opcode::kMin, {"min", 1, 2}},
    {Opcode::kMov, {"mov", 1, 1}},
    {Opcode::kMovC, {"movc", 1, 3}},
    {Opcode::kMul, {"mul", 1, 2}},
    {Opcode::kNe, {"ne", 1, 2}},
    {Opcode::kNot, {"not", 1, 1}},
    {Opcode::kOr, {"or", 1, 2}},
    {Opcode::kRcp, {"rcp", 1, 1}},
    {Opcode::kRet, {"ret", 0, 0}},
    {Opcode::kRetC, {"retc", 0, 1}},
    {Opcode::kRoundNe, {"round_ne", 1, 1}},
    {Opcode::kRoundNi, {"round_ni", 1, 1}},
    {Opcode::kRoundPi, {"round_pi", 1, 1}},
    {Opcode::kRoundZ, {"round_z", 1, 1}},
    {Opcode::kRsq, {"rsq", 1, 1}},
    {Opcode::kSampleD, {"sample_d", 1, 5}},
    {Opcode::kSampleL, {"sample_l", 1, 4}},
    {Opcode::kSinCos, {"sincos", 2, 1}},
    {Opcode::kSqrt, {"sqrt", 1, 1}},
    {Opcode::kStoreRaw, {"store_raw", 1, 2}},
    {Opcode::kStoreUavTyped, {"store_uav_typed", 1, 2}},
    {Opcode::kSwitch, {"switch", 0, 1}},
    {Opcode::kUBfe, {"ubfe", 1, 3}},
    {Opcode::kUDiv, {"udiv", 2, 2}},
    {Opcode::kUGe, {"uge", 1, 2}},
    {Opcode::kULt, {"ult", 1, 2}},
    {Opcode::kUMad, {"umad", 1, 3}},
    {Opcode::kUMax, {"umax", 1, 2}},
    {Opcode::kUMin, {"umin", 1, 2}},
    {Opcode::kUMul, {"umul", 2, 2}},
    {Opcode::kUShr, {"ushr", 1, 2}},
    {Opcode::kUToF, {"utof", 1, 1}},
    {Opcode::kXor, {"xor", 1, 2}},
};

// Indexed by the opcode's number, so a lookup needs no search. Numbers that no row sets keep a
// null name, by which ReadInstruction recognizes them as unknown.
constexpr auto kOpcodeTable = [] {
  std::array<OpcodeInfo, kOpcodeCount> table{};
  for (const OpcodeRow& row : kOpcodeRows) table[static_cast<uint32_t>(row.opcode)] = row.info;
  return table;
}();

constexpr uint32_t kMaxTemps = 4096;

// The model 5.1 with its register ranges; the program type is in the upper half.
constexpr uint32_t kShaderModel = 0x51;

// ReadOne sets end_ before anything calls Next, and after each instruction position_ must equal
// end_. A failure does not unwind: Fail clears good_, the running methods finish with what they
// have, and Read returns false.
class Reader {
 public:
  Reader(std::span<const uint32_t> tokens, ShaderCode& code, std::string& error)
      : tokens_(tokens), shader_(code), code_(&code), error_(error) {}

  // The header is the version word and the length in words, which counts these two as well.
  bool Read() {
    if (tokens_.size() < 2 || (tokens_[0] & 0xFFFF) != kShaderModel) {
      return Fail("not shader model 5.1");
    }
    const uint32_t length = tokens_[1];
    if (length < 2 || length > tokens_.size()) return Fail("a code length outside the chunk");
    // From here on the size of tokens_ is the length that the code states, so words behind it in
    // the chunk are never read.
    tokens_ = tokens_.first(length);
    code_->type = static_cast<dxbc::ProgramType>(tokens_[0] >> 16);
    position_ = 2;
    // Few instructions are shorter.
    code_->instructions.reserve(tokens_.size() / 5);
    while (good_ && position_ < tokens_.size()) ReadOne();
    return good_;
  }

 private:
  // Keeps the first reason only, since later ones may just follow from the zeros that Next hands
  // out. Returns false so that Read can return the call itself.
  bool Fail(const char* reason) {
    if (good_) error_ = std::string(reason) + " at word " + std::to_string(position_);
    good_ = false;
    return false;
  }

  // Zeros after the first failure: callers go on and the outer loop ends.
  uint32_t Next() {
    // Bounded by the current instruction and not by the whole code, so a length that is too short
    // cannot pull in words of the next instruction.
    if (position_ >= end_) {
      Fail("an instruction longer than its length");
      return 0;
    }
    return tokens_[position_++];
  }

  void ReadOne() {
    const uint32_t token = tokens_[position_];
    const auto opcode = static_cast<Opcode>(token & dxbc::kOpcodeMask);
    // Must come before the length check, as custom data keeps its length in the second word.
    if (opcode == Opcode::kCustomData) return ReadCustomData(token);
    const uint32_t length = token >> dxbc::kLengthShift & dxbc::kLengthMask;
    if (length == 0 || length > tokens_.size() - position_) {
      Fail("an instruction without a sound length");
      return;
    }
    end_ = position_ + length;
    ++position_;
    // When ReadDeclaration returns false it has read nothing, so ReadInstruction starts at the
    // same word.
    if (!ReadDeclaration(opcode, token)) ReadInstruction(opcode, token);
    // Words left over mean that the operands were not understood as they were written: a mov
    // stated as 6 words whose operands end after 5 is refused.
    if (good_ && position_ != end_) Fail("an instruction shorter than its length");
  }

  // The length in the second word includes both leading words, so a block of 18 words carries 16,
  // or four vectors of constants. Next and end_ play no part here; position_ moves by the whole
  // length. Classes other than the two handled are skipped.
  void ReadCustomData(uint32_t token) {
    using Class = dxbc::CustomDataClass;
    const size_t rest = tokens_.size() - position_;
    const uint32_t length = rest < 2 ? 0 : tokens_[position_ + 1];
    if (length < 2 || length > rest) {
      Fail("custom data without a sound length");
      return;
    }
    const auto words = tokens_.subspan(position_ + 2, length - 2);
    const auto data_class = static_cast<Class>(token >> dxbc::kControlShift);
    if (data_class == Class::kImmediateConstantBuffer) {
      code_->immediate_constants.assign(words.begin(), words.end());
    } else if (data_class == Class::kComment) {
      // The text ends at its first zero byte or, without one, with the block. It is tied to the
      // count of instructions so far: after three of them next_instruction is 3, the one still to
      // come.
      const std::string_view text(reinterpret_cast<const char*>(words.data()), words.size_bytes());
      code_->comments.push_back(
          {code_->instructions.size(), std::string(text.substr(0, text.find('\0')))});
    }
    position_ += length;
  }

  void ReadIndex(Index& index, uint32_t representation) {
    using Representation = dxbc::IndexRepresentation;
    const auto kind = static_cast<Representation>(representation);
    if (kind != Representation::kImmediate32 && kind != Representation::kRelative &&
        kind != Representation::kImmediate32PlusRelative) {
      Fail("an index of an unknown form");
      return;
    }
    if (kind != Representation::kRelative) index.immediate = Next();
    if (kind == Representation::kImmediate32) return;
    // A component of a temporary register, and nothing else, is ever used as an index.
    const uint32_t token = Next();
    // The only register token accepted: four components, one of them selected, one index, and
    // zeros elsewhere. An extended token or a swizzle therefore does not match.
    const uint32_t expected = static_cast<uint32_t>(dxbc::ComponentCount::kFour) |
                              static_cast<uint32_t>(dxbc::SelectionMode::kSelectOne)
                                  << dxbc::kSelectionModeShift |
                              1u << dxbc::kIndexDimensionShift;
    if ((token & ~(3u << dxbc::kSelectionShift)) != expected) {
      Fail("an index from something else than a temporary register");
      return;
    }
    index.is_relative = true;
    index.relative_component = token >> dxbc::kSelectionShift & 3;
    index.relative_register = Next();
  }

  // Fills the mask for operands that are written or declared and the swizzle for those that are
  // read. The part that a form does not mention keeps its default, so an operand with a mask has
  // the swizzle xyzw.
  void ReadComponents(Operand& operand, uint32_t token) {
    const uint32_t selection = token >> dxbc::kSelectionShift;
    switch (static_cast<dxbc::ComponentCount>(token & 3)) {
      case dxbc::ComponentCount::kZero:
        return;
      case dxbc::ComponentCount::kOne:
        operand.mask = 1;
        operand.swizzle = {0, 0, 0, 0};
        return;
      case dxbc::ComponentCount::kFour:
        break;
      default:
        Fail("an operand with an unknown number of components");
        return;
    }
    switch (static_cast<dxbc::SelectionMode>(token >> dxbc::kSelectionModeShift & 3)) {
      case dxbc::SelectionMode::kMask:
        operand.mask = selection & 0xF;
        return;
      case dxbc::SelectionMode::kSwizzle:
        operand.mask = 0xF;
        // Two bits per component, x lowest: 0b00011011 gives 3, 2, 1, 0, which is wzyx.
        for (int i = 0; i < 4; ++i) operand.swizzle[i] = selection >> (2 * i) & 3;
        return;
      case dxbc::SelectionMode::kSelectOne:
        operand.mask = 1;
        operand.swizzle.fill(selection & 3);
        return;
      default:
        Fail("an operand with an unknown selection");
    }
  }

  void ReadOperand(Operand& operand) {
    const uint32_t token = Next();
    operand.type = static_cast<OperandType>(token >> dxbc::kOperandTypeShift & 0xFF);
    ReadComponents(operand, token);
    // Each extension says by the same bit whether another follows. Those that are not modifiers
    // are read only to get past them.
    for (bool extended = token & dxbc::kExtendedBit; extended && good_;) {
      const uint32_t extension = Next();
      if ((extension & 0x3F) == dxbc::kModifierExtension) {
        const uint32_t modifier = extension >> dxbc::kModifierShift & 0xFF;
        operand.negate = modifier & static_cast<uint32_t>(dxbc::OperandModifier::kNegate);
        operand.absolute = modifier & static_cast<uint32_t>(dxbc::OperandModifier::kAbsolute);
      }
      extended = extension & dxbc::kExtendedBit;
    }
    // Two bits, so at most 3, the size of Operand::indices.
    operand.index_count = token >> dxbc::kIndexDimensionShift & 3;
    if (operand.type == OperandType::kImmediate32) {
      if (operand.index_count != 0) Fail("an immediate with an index");
      // A vector has four words, a scalar one; the other three values then stay 0.
      const bool is_vector = (token & 3) == static_cast<uint32_t>(dxbc::ComponentCount::kFour);
      for (int i = 0; i < (is_vector ? 4 : 1); ++i) operand.immediate[i] = Next();
      return;
    }
    for (int i = 0; i < operand.index_count; ++i) {
      const int shift = dxbc::kIndexRepresentationShift + i * dxbc::kIndexRepresentationBits;
      ReadIndex(operand.indices[i], token >> shift & 7);
    }
  }

  // Declarations give plain numbers, so a register in any index is refused. Unused indices keep
  // is_relative false and do not disturb the test. The operand is returned even after a failure.
  Operand ReadDeclaredOperand(int index_count) {
    Operand operand;
    ReadOperand(operand);
    if (operand.index_count != index_count ||
        std::any_of(operand.indices.begin(), operand.indices.end(),
                    [](const Index& index) { return index.is_relative; })) {
      Fail("a declaration with an unsuitable operand");
    }
    return operand;
  }

  // The operand has three indices: id, first and last register. Behind it come the size for
  // constant buffers, the return types for typed views and, last, the space.
  void ReadResource(uint32_t token, dxbc::ResourceDimension dimension, bool has_return_type) {
    const Operand operand = ReadDeclaredOperand(3);
    ResourceRange range;
    range.type = operand.type;
    range.id = operand.indices[0].immediate;
    range.first = operand.indices[1].immediate;
    range.last = operand.indices[2].immediate;
    range.dimension = dimension;
    range.is_rasterizer_ordered =
        operand.type == OperandType::kUnorderedAccessView && (token & dxbc::kUavRasterizerOrdered);
    if (operand.type == OperandType::kConstantBuffer) range.vector_count = Next();
    // Four bits per component, of which the first counts for all: 0x5555 gives 5.
    if (has_return_type) range.return_type = static_cast<dxbc::ReturnType>(Next() & 0xF);
    range.space = Next();
    if (range.last < range.first) Fail("a range that ends before it starts");
    code_->resources.push_back(range);
  }

  // Without an index, as for a depth output, the register stays 0. One index is the register; of
  // two the first is the vertex count, so v[3][0] declares register 0 of three vertices.
  void ReadRegister(std::vector<RegisterDeclaration>& registers, uint32_t token, bool has_name) {
    Operand operand;
    ReadOperand(operand);
    RegisterDeclaration declaration;
    declaration.type = operand.type;
    declaration.mask = operand.mask;
    if (operand.index_count == 1) {
      declaration.register_index = operand.indices[0].immediate;
    } else if (operand.index_count == 2) {
      declaration.vertex_count = operand.indices[0].immediate;
      declaration.register_index = operand.indices[1].immediate;
    }
    declaration.interpolation =
        static_cast<dxbc::InterpolationMode>(token >> dxbc::kControlShift & 0xF);
    if (has_name) declaration.system_value = static_cast<dxbc::SystemValue>(Next());
    registers.push_back(declaration);
  }

  // Returns true for each opcode that belongs here, even when reading it failed, so that ReadOne
  // does not try it as an instruction. Results go to code_, so declarations after a phase token
  // describe that phase.
  bool ReadDeclaration(Opcode opcode, uint32_t token) {
    const uint32_t control = token >> dxbc::kControlShift;
    const auto dimension = static_cast<dxbc::ResourceDimension>(control & 0x1F);
    switch (opcode) {
      case Opcode::kDclResource:
      case Opcode::kDclUavTyped:
        ReadResource(token, dimension, true);
        return true;
      case Opcode::kDclResourceRaw:
      case Opcode::kDclUavRaw:
        ReadResource(token, dxbc::ResourceDimension::kRawBuffer, false);
        return true;
      case Opcode::kDclConstantBuffer:
      case Opcode::kDclSampler:
        ReadResource(token, dxbc::ResourceDimension::kUnknown, false);
        return true;
      case Opcode::kDclInput:
      case Opcode::kDclInputPs:
        ReadRegister(code_->inputs, token, false);
        return true;
      case Opcode::kDclInputSgv:
      case Opcode::kDclInputSiv:
      case Opcode::kDclInputPsSgv:
      case Opcode::kDclInputPsSiv:
        ReadRegister(code_->inputs, token, true);
        return true;
      case Opcode::kDclOutput:
        ReadRegister(code_->outputs, 0, false);
        return true;
      case Opcode::kDclOutputSiv:
        ReadRegister(code_->outputs, 0, true);
        return true;
      case Opcode::kDclTemps:
        code_->temp_count = Next();
        if (code_->temp_count > kMaxTemps) Fail("too many temporary registers");
        return true;
      case Opcode::kDclIndexableTemp: {
        IndexableTemp array;
        array.index = Next();
        array.element_count = Next();
        array.component_count = Next();
        if (array.component_count < 1 || array.component_count > 4) Fail("an unsound array");
        code_->indexable_temps.push_back(array);
        return true;
      }
      case Opcode::kDclThreadGroup:
        for (uint32_t& size : code_->thread_group_size) size = Next();
        return true;
      case Opcode::kDclGlobalFlags:
        code_->force_early_depth_stencil = token & dxbc::kGlobalFlagForceEarlyDepthStencil;
        return true;
      case Opcode::kDclGsInputPrimitive:
        code_->input_primitive = static_cast<dxbc::GsInputPrimitive>(control & 0x3F);
        return true;
      case Opcode::kDclGsOutputPrimitiveTopology:
        code_->output_topology = static_cast<dxbc::PrimitiveTopology>(control & 0x7F);
        return true;
      case Opcode::kDclMaxOutputVertexCount:
        code_->max_output_vertices = Next();
        return true;
      case Opcode::kDclStream:
        // Nothing is kept of the stream. Reading its operand checks it and moves position_ to the
        // end, which ReadOne demands.
        ReadDeclaredOperand(1);
        return true;
      case Opcode::kDclInputControlPointCount:
        code_->control_point_count = control & 0x3F;
        return true;
      case Opcode::kHsDecls:
        return true;
      case Opcode::kHsControlPointPhase:
      case Opcode::kHsForkPhase:
      case Opcode::kHsJoinPhase: {
        // A phase starts with the type, resources and constants of the whole shader, while its
        // temporaries, inputs and outputs begin empty. The copies come from shader_, so what one
        // phase declares does not reach the next.
        ShaderCode phase;
        phase.type = shader_.type;
        phase.phase = opcode;
        phase.resources = shader_.resources;
        phase.immediate_constants = shader_.immediate_constants;
        // Growing the vector may move earlier phases, so code_ must be set anew each time; it
        // points to the last one.
        code_ = &shader_.phases.emplace_back(std::move(phase));
        return true;
      }
      case Opcode::kDclHsForkPhaseInstanceCount:
      case Opcode::kDclHsJoinPhaseInstanceCount:
        code_->instance_count = Next();
        return true;
      case Opcode::kDclHsMaxTessFactor:
        Next();
        return true;
      case Opcode::kDclOutputControlPointCount:
        code_->output_control_point_count = control & 0x3F;
        return true;
      case Opcode::kDclTessPartitioning:
        code_->partitioning = static_cast<dxbc::TessPartitioning>(control & 7);
        return true;
      case Opcode::kDclTessOutputPrimitive:
        code_->output_primitive = static_cast<dxbc::TessOutputPrimitive>(control & 7);
        return true;
      case Opcode::kDclTessDomain:
        code_->domain = static_cast<dxbc::TessDomain>(control & 3);
        return true;
      default:
        return false;
    }
  }

  void ReadInstruction(Opcode opcode, uint32_t token) {
    const OpcodeInfo& info = GetOpcodeInfo(opcode);
    if (!info.name) {
      // Back to the opcode token, so that Fail reports its place and not that of the next word.
      --position_;
      const std::string reason = "opcode " + std::to_string(static_cast<uint32_t>(opcode)) +
                                 ", which has no meaning here,";
      Fail(reason.c_str());
      return;
    }
    Instruction instruction;
    instruction.opcode = opcode;
    instruction.saturate = token & dxbc::kSaturateBit;
    instruction.test_nonzero = token & dxbc::kTestNonZeroBit;
    for (bool extended = token & dxbc::kExtendedBit; extended && good_;) {
      const uint32_t extension = Next();
      const bool has_offsets = (extension & 0x3F) == dxbc::kSampleControlsExtension;
      // The 12 bits are the three texel offsets side by side. Offsets of 0 pass; for others
      // Instruction has no field, so they fail.
      if (has_offsets && extension >> dxbc::kSampleOffsetShift[0] & 0xFFF) Fail("texel offsets");
      extended = extension & dxbc::kExtendedBit;
    }
    instruction.operand_count = info.destination_count + info.source_count;
    for (int i = 0; i < instruction.operand_count && good_; ++i) {
      ReadOperand(instruction.operands[i]);
    }
    if (good_) code_->instructions.push_back(instruction);
  }

  std::span<const uint32_t> tokens_;
  ShaderCode& shader_;
  ShaderCode* code_;  // The shader or, in a hull shader, its current phase.
  std::string& error_;
  size_t position_ = 0;
  // One past the last word of the current instruction. Custom data neither sets nor uses it.
  size_t end_ = 0;
  bool good_ = true;
};

}  // namespace

// The reference is to static data and stays valid. Numbers from 256 on share one nameless entry,
// so a caller tests the name and needs no range check of its own.
const OpcodeInfo& GetOpcodeInfo(Opcode opcode) {
  static constexpr OpcodeInfo kNone;
  const auto number = static_cast<uint32_t>(opcode);
  return number < kOpcodeCount ? kOpcodeTable[number] : kNone;
}

// Control flow such as ret, discard or loop gives false as well, so false alone does not mean that
// an instruction can be dropped.
bool HasEffects(Opcode opcode) {
  switch (opcode) {
    case Opcode::kStoreRaw:
    case Opcode::kStoreUavTyped:
    case Opcode::kAtomicAnd:
    case Opcode::kAtomicOr:
    case Opcode::kEmitStream:
    case Opcode::kCutStream:
      return true;
    default:
      return false;
  }
}

// The exceptions combine components, as dp3 does, or take an address and return something else, as
// loads and samples do. Other opcodes without effects give true, even one without a result, such
// as else.
bool IsByComponent(Opcode opcode) {
  switch (opcode) {
    case Opcode::kDp2:
    case Opcode::kDp3:
    case Opcode::kDp4:
    case Opcode::kLd:
    case Opcode::kLdMs:
    case Opcode::kLdRaw:
    case Opcode::kLdUavTyped:
    case Opcode::kLod:
    case Opcode::kSampleL:
    case Opcode::kSampleD:
      return false;
    default:
      return !HasEffects(opcode);
  }
}

// Expects an empty `code`, since the vectors are appended to. When it returns false, `code` holds
// a part of the program; `error` is only written then.
bool ReadShaderCode(std::span<const uint32_t> tokens, ShaderCode& code, std::string& error) {
  return Reader(tokens, code, error).Read();
}

}  // namespace compat::shader
