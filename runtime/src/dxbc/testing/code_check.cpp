/*
 * Checks the instructions of a shader against its own declarations. A first pass collects the
 * declarations into a DeclaredShader: temps, arrays, ranges of views, and masks of inputs and
 * outputs. A second pass looks up each operand there and notes which temp components are read and
 * written, which are compared once all the code has been seen. Faults are added to the caller's
 * list and do not stop the passes. The DeclaredShader is handed back so that the other chunks can
 * be held against it.
 */
#include <algorithm>

#include "checker_steps.h"

namespace orvane::graphics::dxbc {
namespace {

// Tells which operands are registers that code may only read. The control points a hull shader has
// put out and their id belong here in spite of their names, so CheckOperand refuses them as
// destinations.
bool IsInput(OperandType type) {
  switch (type) {
    case OperandType::kInput:
    case OperandType::kInputPrimitiveId:
    case OperandType::kInputControlPoint:
    case OperandType::kInputPatchConstant:
    case OperandType::kInputDomainPoint:
    case OperandType::kInputThreadId:
    case OperandType::kInputThreadGroupId:
    case OperandType::kInputThreadIdInGroup:
    case OperandType::kInputCoverageMask:
    case OperandType::kInputForkInstanceId:
    case OperandType::kOutputControlPointId:
    case OperandType::kOutputControlPoint:
      return true;
    default:
      return false;
  }
}

// Decides which map a declaration goes to and which registers may be written but not read.
bool IsOutput(OperandType type) {
  switch (type) {
    case OperandType::kOutput:
    case OperandType::kOutputDepth:
    case OperandType::kOutputDepthLessEqual:
    case OperandType::kOutputCoverageMask:
    case OperandType::kOutputStencilRef:
      return true;
    default:
      return false;
  }
}

// Good for one run, because Run moves the collected declarations out.
class CodeCheck {
 public:
  CodeCheck(ProgramType type, std::span<const ReadInstruction> instructions, Faults& faults)
      : instructions_(instructions), faults_(faults), shader_{.type = type} {}

  // The declarations must be complete first, since the check of the instructions looks everything
  // up in them.
  DeclaredShader Run() {
    Declare();
    CheckInstructions();
    return std::move(shader_);
  }

 private:
  // Declarations.

  void DeclareRange(std::map<uint32_t, Range>& ranges, const ReadInstruction& instruction) {
    // The three indices are the id, the first and the last register. The dcl_constantbuffer
    // cb2[1:1] with 9 vectors in space 0 becomes id 2 with registers 1 to 1.
    const ReadOperand& operand = instruction.sources[0];
    if (operand.indices.size() != 3) {
      faults_.AddAt(instruction, "a range has three indices");
      return;
    }
    // The register space is the last word, whatever comes before it; for a constant buffer that is
    // the size, in words[0].
    Range range = {operand.indices[1].immediate, operand.indices[2].immediate,
                   instruction.words.back()};
    if (instruction.opcode == Opcode::kDclConstantBuffer) {
      range.size_in_vectors = instruction.words[0];
      range.is_dynamically_indexed =
          (instruction.token & ::dxbc::kConstantBufferDynamicIndexed) != 0;
      // Sizes from 1 to 4096 vectors are accepted.
      if (!range.size_in_vectors || range.size_in_vectors > 4096) {
        faults_.AddAt(instruction, "a constant buffer of {} vectors", range.size_in_vectors);
      }
    }
    if (range.first > range.last) faults_.AddAt(instruction, "the range is empty");
    for (const auto& [id, other] : ranges) {
      // Both ends belong to a range, so 0 to 3 and 3 to 5 collide in register 3. The same
      // registers in another space are no conflict. This runs before the range is added, so it
      // never meets itself.
      if (other.space == range.space && other.first <= range.last && range.first <= other.last) {
        faults_.AddAt(instruction, "overlaps id {}", id);
      }
    }
    // With a taken id the first range stays, and later operands are checked against that one.
    if (!ranges.emplace(operand.indices[0].immediate, range).second) {
      faults_.AddAt(instruction, "the id is taken");
    }
  }

  // Registers of inputs and outputs, by operand type and number; those without one count as 0.
  static std::pair<OperandType, uint32_t> Key(const ReadOperand& operand) {
    // Takes the last index because an input of several vertices has the vertex first: v[2][1] is
    // register 1.
    return {operand.type, operand.indices.empty() ? 0 : operand.indices.back().immediate};
  }

  // Fills shader_ in one pass over the code and reports declarations that are misplaced, repeated
  // or empty.
  void Declare() {
    bool has_code = false;
    bool is_forked = false;
    for (const ReadInstruction& instruction : instructions_) {
      // Stays set once a fork phase has begun, so outputs declared from there on belong to the
      // patch and not to a control point.
      is_forked |= instruction.opcode == Opcode::kHsForkPhase;
      shader_.has_control_point_phase |= instruction.opcode == Opcode::kHsControlPointPhase;
      if (!IsDeclaration(instruction)) {
        has_code = true;
        continue;
      }
      // Custom data is either a comment or the table of constants. Comments may stand anywhere and
      // add nothing to the declarations.
      const bool is_comment =
          instruction.opcode == Opcode::kCustomData &&
          instruction.control() == static_cast<uint32_t>(::dxbc::CustomDataClass::kComment);
      // In a hull shader each phase brings its own declarations, so they may follow instructions
      // there.
      if (has_code && !is_comment && shader_.type != ProgramType::kHull) {
        faults_.AddAt(instruction, "a declaration after the first instruction");
      }
      switch (instruction.opcode) {
        case Opcode::kDclTemps:
          shader_.temp_count = instruction.words[0];
          break;
        case Opcode::kDclIndexableTemp:
          // The first word is the number of the array, the second its length in elements.
          if (!shader_.arrays.emplace(instruction.words[0], instruction.words[1]).second) {
            faults_.AddAt(instruction, "declared twice");
          }
          if (!instruction.words[1]) faults_.AddAt(instruction, "the array is empty");
          break;
        case Opcode::kCustomData:
          // Four words make one vector, so a table of 8 words has 2 vectors. Indices into the
          // table are compared with this size.
          if (!is_comment) shader_.table_size = instruction.words.size() / 4;
          break;
        case Opcode::kDclConstantBuffer:
          DeclareRange(shader_.constant_buffers, instruction);
          break;
        case Opcode::kDclSampler:
          DeclareRange(shader_.samplers, instruction);
          break;
        case Opcode::kDclResource:
        case Opcode::kDclResourceRaw:
          DeclareRange(shader_.resources, instruction);
          break;
        case Opcode::kDclUavTyped:
        case Opcode::kDclUavRaw:
          // Kept for the check of the feature flags, which need a bit for ordered views.
          if (instruction.token & ::dxbc::kUavRasterizerOrdered) shader_.has_ordered_view = true;
          DeclareRange(shader_.uavs, instruction);
          break;
        default:
          if (instruction.info().instruction_class == InstructionClass::kCountedDeclaration) {
            const ReadOperand& dest = instruction.dests[0];
            // Registers without four components count as having just x, so that masks work for
            // them too.
            const uint32_t mask = dest.component_count == 4 ? dest.components : 1;
            auto& registers = IsOutput(dest.type) ? shader_.outputs : shader_.inputs;
            if (!mask) faults_.AddAt(instruction, "declares no component");
            // A register may be declared in parts, xy and then zw, but 0b0011 and 0b0110 share y.
            // The phases of a hull shader may declare the same register again.
            if (registers[Key(dest)] & mask && shader_.type != ProgramType::kHull) {
              faults_.AddAt(instruction, "components are declared twice");
            }
            registers[Key(dest)] |= mask;
            // Outputs are kept a second time by phase, because the points and the patch have
            // separate signatures. The joint map serves the operand checks.
            if (IsOutput(dest.type))
              (is_forked ? shader_.patch_outputs : shader_.vertex_outputs)[Key(dest)] |= mask;
            // With two indices, the first one of the declaration is the number of vertices, and
            // the first one of an operand must stay below it.
            if (dest.type == OperandType::kInput && dest.indices.size() == 2) {
              shader_.vertex_count = dest.indices[0].immediate;
            }
          }
          break;
      }
    }
  }

  // Operands.

  void CheckIndices(const ReadInstruction& instruction, const ReadOperand& operand) {
    // A relative index reads a temp. Noting it here means that an index register that is never
    // written is reported like any other operand.
    for (const ReadIndex& index : operand.indices) {
      if (!index.is_relative) continue;
      if (index.temp >= shader_.temp_count)
        faults_.AddAt(instruction, "r{} is not declared", index.temp);
      // The component becomes a bit: r5.w, component 3, sets 0b1000.
      read_temps_[index.temp] |= 1u << index.component;
    }
  }

  // Checks an operand that names a declared range: id, register and, for constant buffers, the
  // vector. The count of indices is tested first because the rest relies on them being there.
  void CheckView(const ReadInstruction& instruction, const ReadOperand& operand,
                 const std::map<uint32_t, Range>& ranges, bool has_vector) {
    if (operand.indices.size() != (has_vector ? 3 : 2)) {
      faults_.AddAt(instruction, "an operand has {} indices", operand.indices.size());
      return;
    }
    const auto found = ranges.find(operand.indices[0].immediate);
    if (found == ranges.end()) {
      faults_.AddAt(instruction, "id {} is not declared", operand.indices[0].immediate);
      return;
    }
    const Range& range = found->second;
    const ReadIndex& register_index = operand.indices[1];
    // A relative register is known only when the shader runs, so just plain numbers can be
    // compared with the range.
    if (!register_index.is_relative &&
        (register_index.immediate < range.first || register_index.immediate > range.last)) {
      faults_.AddAt(instruction, "register {} is outside the range", register_index.immediate);
    }
    if (has_vector) {
      const ReadIndex& vector = operand.indices[2];
      // Relative vectors are allowed only if the declaration said so.
      if (vector.is_relative && !range.is_dynamically_indexed) {
        faults_.AddAt(instruction, "the buffer is declared as indexed by numbers alone");
      }
      // Vectors count from 0, so a buffer of 2 has vectors 0 and 1, and vector 2 is a fault.
      if (!vector.is_relative && vector.immediate >= range.size_in_vectors) {
        faults_.AddAt(instruction, "vector {} of {}", vector.immediate, range.size_in_vectors);
      }
    }
  }

  // For a destination, components are the ones written, for a source the ones read, both with x as
  // bit 0.
  void CheckOperand(const ReadInstruction& instruction, const ReadOperand& operand, bool is_dest,
                    uint32_t components) {
    CheckIndices(instruction, operand);
    // Cases that return have settled whether the operand may be written. Those that break go on to
    // the last test, which refuses any destination but an output. A new kind of operand must pick
    // the right one of the two.
    switch (operand.type) {
      case OperandType::kTemp: {
        const uint32_t number = operand.indices[0].immediate;
        if (number >= shader_.temp_count) faults_.AddAt(instruction, "r{} is not declared", number);
        (is_dest ? written_temps_ : read_temps_)[number] |= components;
        return;
      }
      case OperandType::kIndexableTemp: {
        const auto array = shader_.arrays.find(operand.indices[0].immediate);
        if (array == shader_.arrays.end()) {
          // Array elements are not tracked as read or written; only the number and a plain index
          // are checked.
          faults_.AddAt(instruction, "the array is not declared");
        } else if (!operand.indices[1].is_relative &&
                   operand.indices[1].immediate >= array->second) {
          faults_.AddAt(instruction, "element {} of {}", operand.indices[1].immediate,
                        array->second);
        }
        return;
      }
      case OperandType::kImmediate32:
        if (is_dest) faults_.AddAt(instruction, "writes to a number");
        return;
      case OperandType::kNull:
        if (!is_dest) faults_.AddAt(instruction, "reads nothing");
        return;
      case OperandType::kStream:
        return;
      case OperandType::kConstantBuffer:
        CheckView(instruction, operand, shader_.constant_buffers, true);
        break;
      case OperandType::kSampler:
        CheckView(instruction, operand, shader_.samplers, false);
        break;
      case OperandType::kResource:
        CheckView(instruction, operand, shader_.resources, false);
        break;
      case OperandType::kUnorderedAccessView:
        CheckView(instruction, operand, shader_.uavs, false);
        // Returns instead of breaking because views may be written as well as read.
        return;
      case OperandType::kImmediateConstantBuffer:
        if (!operand.indices[0].is_relative && operand.indices[0].immediate >= shader_.table_size) {
          faults_.AddAt(instruction, "vector {} of {}", operand.indices[0].immediate,
                        shader_.table_size);
        }
        break;
      default:
        if (IsInput(operand.type) || IsOutput(operand.type)) {
          const auto& registers = IsOutput(operand.type) ? shader_.outputs : shader_.inputs;
          const auto declared = registers.find(Key(operand));
          // Each component used must be declared: reading v0.xyzw when only v0.xy is declared
          // leaves 0b1100 over.
          if (declared == registers.end() || components & ~declared->second) {
            faults_.AddAt(instruction, "components that are not declared");
          }
          if (operand.type == OperandType::kInput && operand.indices.size() == 2 &&
              operand.indices[0].immediate >= shader_.vertex_count) {
            faults_.AddAt(instruction, "vertex {} of {}", operand.indices[0].immediate,
                          shader_.vertex_count);
          }
          if (IsOutput(operand.type) && !is_dest) faults_.AddAt(instruction, "reads an output");
        } else {
          faults_.AddAt(instruction, "an operand of type {}", static_cast<uint32_t>(operand.type));
        }
        break;
    }
    // Resources, samplers, constant buffers, the table and inputs end up here, and none of them
    // can be a destination.
    if (is_dest && !IsOutput(operand.type))
      faults_.AddAt(instruction, "writes what can only be read");
  }

  // Instructions.

  void CheckInstructions() {
    for (const ReadInstruction& instruction : instructions_) {
      if (IsDeclaration(instruction)) continue;
      const OpcodeInfo& info = instruction.info();
      for (const ReadOperand& dest : instruction.dests) {
        // A destination without four components writes just x, as in the declarations.
        CheckOperand(instruction, dest, true, dest.component_count == 4 ? dest.components : 1);
      }
      // Only these classes exist for the values they write, so an empty mask is a fault for them
      // and not for others.
      const bool is_alu = info.instruction_class == InstructionClass::kFloat ||
                          info.instruction_class == InstructionClass::kInt ||
                          info.instruction_class == InstructionClass::kUInt ||
                          info.instruction_class == InstructionClass::kMov ||
                          info.instruction_class == InstructionClass::kMovC ||
                          info.instruction_class == InstructionClass::kConversion;
      // One destination that takes something is enough: udiv null, r0.x passes, since it still
      // writes r0.x.
      if (is_alu && std::ranges::none_of(instruction.dests, [](const ReadOperand& dest) {
            return dest.component_count == 1 || dest.components;
          })) {
        faults_.AddAt(instruction, "writes nothing");
      }
      for (size_t i = 0; i < instruction.sources.size(); ++i) {
        const ReadOperand& source = instruction.sources[i];
        uint32_t components = 0;
        for (uint32_t position = 0; position < 4; ++position) {
          // Follows the swizzle for the positions that the instruction really reads: yyzz read at
          // positions 0 to 2 gives y, y, z, or 0b0110. A source of one component gives x, and one
          // without components gives 0.
          if (instruction.ReadPositions(i) >> position & 1 && source.component_count) {
            components |= 1u << (source.component_count == 4 ? source.component_at(position) : 0);
          }
        }
        CheckOperand(instruction, source, false, components);
        // Integers can be negated where they are added, and nowhere lose their sign.
        if (info.integer_sources >> i & 1 &&
            (source.abs || (source.negate && info.instruction_class != InstructionClass::kInt))) {
          faults_.AddAt(instruction, "a modifier on an operand without a sign");
        }
      }
      // Saturation clamps to the range 0 to 1, so it is accepted for float arithmetic and for the
      // movs alone.
      if (instruction.is_saturated() && info.instruction_class != InstructionClass::kFloat &&
          info.instruction_class != InstructionClass::kMov &&
          info.instruction_class != InstructionClass::kMovC) {
        faults_.AddAt(instruction, "saturates what is not a float");
      }
      CheckStage(instruction);
    }
    // Nothing can come of a component that no instruction writes.
    for (const auto& [temp, components] : read_temps_) {
      if (const uint32_t missing = components & ~written_temps_[temp]) {
        faults_.Add("r{} is read, but components {:04b} are written nowhere", temp, missing);
      }
    }
  }

  // Reports instructions that belong to one kind of shader and stand in another; opcodes not
  // listed pass.
  void CheckStage(const ReadInstruction& instruction) {
    switch (instruction.opcode) {
      case Opcode::kDiscard:
      // Derivatives, and the level of detail that rests on them, come from neighbouring pixels,
      // which only pixel shaders have.
      case Opcode::kLod:
      case Opcode::kDerivRtxCoarse:
      case Opcode::kDerivRtxFine:
      case Opcode::kDerivRtyCoarse:
      case Opcode::kDerivRtyFine:
        if (shader_.type != ProgramType::kPixel)
          faults_.AddAt(instruction, "only pixel shaders can do this");
        break;
      case Opcode::kEmitStream:
      case Opcode::kCutStream:
        if (shader_.type != ProgramType::kGeometry) {
          faults_.AddAt(instruction, "only geometry shaders can do this");
        }
        break;
      default:
        break;
    }
  }

  const std::span<const ReadInstruction> instructions_;
  Faults& faults_;
  DeclaredShader shader_;
  // Masks by temp number, with x as bit 0. They cover the whole shader and are compared at the end
  // of CheckInstructions.
  std::map<uint32_t, uint32_t> read_temps_, written_temps_;
};

}  // namespace

// Shared with the check of the statistics, so that both mean the same by an instruction.
bool IsDeclaration(const ReadInstruction& instruction) {
  const InstructionClass instruction_class = instruction.info().instruction_class;
  return instruction_class == InstructionClass::kDeclaration ||
         instruction_class == InstructionClass::kCountedDeclaration;
}

// Faults do not keep it from returning: the result then holds whatever could be collected, and the
// caller has to look at the faults to tell.
DeclaredShader CheckCode(ProgramType type, std::span<const ReadInstruction> instructions,
                         Faults& faults) {
  return CodeCheck(type, instructions, faults).Run();
}

}  // namespace orvane::graphics::dxbc
