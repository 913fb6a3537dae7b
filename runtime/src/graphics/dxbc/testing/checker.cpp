/*
 * Checks a finished DXBC container against itself and collects the disagreements as lines of text.
 * The header, checksum and chunk layout come first, and a fault there ends the run, since the
 * later steps find their data through them. The code chunk is then decoded, and one pass over its
 * declarations fills tables of registers, ranges and arrays. The passes after it hold the
 * instructions and the other chunks against those tables, so they depend on that pass having run.
 * The two functions that return text share the decoder and the chunk lookup but run none of the
 * checks.
 */
#include "checker.h"

#include "reader.h"

#include <orvane/graphics/dxbc/assembler.h>
#include <orvane/graphics/dxbc/checksum.h>
#include <orvane/graphics/dxbc/container.h>

#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <optional>
#include <set>

namespace orvane::graphics::dxbc {

namespace {

using Words = std::span<const uint32_t>;

// Registers first to last, both included, in one register space. The equality takes in all five
// fields, so CheckResourceDefinitions clears the last two before it compares, as the bindings it
// reads do not fill them.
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

// Splits the instructions in two: Declare files those accepted here, while CheckInstructions and
// CheckFlow skip them and CheckStatistics leaves them out of the instruction count.
bool IsDeclaration(const ReadInstruction& instruction) {
  const InstructionClass instruction_class = instruction.info().instruction_class;
  return instruction_class == InstructionClass::kDeclaration ||
         instruction_class == InstructionClass::kCountedDeclaration;
}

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
    // Outputs by name, yet the shader reads them: the control point phase reads the number of its
    // point, and later phases read the points it made. As outputs they would be faulted on every
    // read.
    case OperandType::kOutputControlPointId:
    case OperandType::kOutputControlPoint:
      return true;
    default:
      return false;
  }
}

// Decides whether a register is filed in outputs_ or inputs_. CheckOperand lets these types be
// written and faults reading them.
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

// One entry of a signature. ReadSignature fills the fields by position, and as the numbers share
// one type, a changed order would mix them up without an error. The two masks come from the lowest
// two bytes of one word: 0x030F gives mask 0xF and second_mask 0x3.
struct Element {
  std::string name;
  uint32_t semantic_index, system_value, component_type, register_index, mask, second_mask;
};

// Good for one run, because Run moves the faults out. The container is only viewed, so its bytes
// must outlive the checker.
class Checker {
 public:
  explicit Checker(std::span<const uint8_t> container) : container_(container) {}

  std::vector<std::string> Run() {
    CheckHeader();
    if (!faults_.empty()) return std::move(faults_);
    const Words code = FindChunk(container_, kChunkCode);
    // Two words are the least that can be read: the version word and the length. The instructions
    // begin behind them.
    if (code.size() < 2) {
      Fault("there is no code");
      return std::move(faults_);
    }
    // The high half of the first word is the program type, the low half the shader model:
    // 0x00050051 is type 5, model 5.1. The length in the second word counts words and includes
    // these two.
    type_ = static_cast<ProgramType>(code[0] >> 16);
    if ((code[0] & 0xFFFF) != 0x51) Fault("the code is not of shader model 5.1");
    if (code[1] != code.size()) Fault("the code gives its length as {}", code[1]);
    std::string error;
    instructions_ = ReadInstructions(code.subspan(2), error);
    // A decoding error is recorded but does not end the run; the checks below work on the
    // instructions that were returned.
    if (!error.empty()) Fault("{}", error);

    Declare();
    CheckInstructions();
    CheckFlow();
    CheckStatistics();
    CheckFeatures();
    CheckSignatures();
    CheckResourceDefinitions();
    return std::move(faults_);
  }

 private:
  // Faults are collected instead of thrown, so that one run can report several.
  template <typename... Args>
  void Fault(fmt::format_string<Args...> format, Args&&... args) {
    faults_.push_back(fmt::format(format, std::forward<Args>(args)...));
  }
  // The message is formatted on its own first and then passed as an argument, so braces in it are
  // not taken for placeholders.
  template <typename... Args>
  void FaultAt(const ReadInstruction& instruction, fmt::format_string<Args...> format,
               Args&&... args) {
    faults_.push_back(fmt::format("{}: {}: {}", instruction.position, ToText(instruction),
                                  fmt::format(format, std::forward<Args>(args)...)));
  }

  void CheckHeader() {
    // The fixed header takes 32 bytes, or eight words: the magic, four words of checksum, the
    // version, the total size and the number of chunks. With fewer bytes the copy below would read
    // past the end.
    if (container_.size() < 32 || container_.size() % 4) {
      Fault("a container of {} bytes", container_.size());
      return;
    }
    uint32_t header[8];
    std::memcpy(header, container_.data(), sizeof header);
    if (header[0] != ::dxbc::kContainerFourCc) Fault("the magic is wrong");
    if (header[5] != 1) Fault("the version is {}", header[5]);
    if (header[6] != container_.size()) Fault("the size in the header is {}", header[6]);
    uint8_t checksum[16];
    ComputeContainerChecksum(container_.data(), static_cast<uint32_t>(container_.size()), checksum);
    if (std::memcmp(checksum, &header[1], 16) != 0) Fault("the checksum is wrong");

    // A table with one four-byte offset per chunk follows the header, and the first chunk must
    // start right behind it: with 5 chunks at 32 + 20 = 52. The count is widened so that the
    // product does not wrap in 32 bits.
    size_t expected = 32 + size_t{header[7]} * 4;
    if (expected > container_.size()) {
      Fault("{} chunks do not fit", header[7]);
      return;
    }
    for (uint32_t i = 0; i < header[7]; ++i) {
      uint32_t offset, chunk[2];
      std::memcpy(&offset, container_.data() + 32 + size_t{i} * 4, 4);
      // Chunks must lie back to back in the order of the table. The loop cannot go on after a
      // misplaced one, because the place of the next follows from the size stored in this one.
      if (offset != expected || offset + 8 > container_.size()) {
        Fault("chunk {} is at {} instead of {}", i, offset, expected);
        return;
      }
      std::memcpy(chunk, container_.data() + offset, 8);
      // Eight bytes of chunk header, then the contents: a chunk at 52 with 16 bytes puts the next
      // at 76.
      expected += 8 + size_t{chunk[1]};
      if (chunk[1] % 4) Fault("chunk {} has {} bytes", i, chunk[1]);
    }
    // Finds bytes left over behind the last chunk as well as a last chunk that claims more than
    // there is.
    if (expected != container_.size()) Fault("the chunks end at {}", expected);
  }

  // Declarations.

  void DeclareRange(std::map<uint32_t, Range>& ranges, const ReadInstruction& instruction) {
    // The indices are the id, the first and the last register. The space is the last word of the
    // instruction, and for a constant buffer the first word is its size in vectors.
    const ReadOperand& operand = instruction.sources[0];
    if (operand.indices.size() != 3) {
      FaultAt(instruction, "a range has three indices");
      return;
    }
    Range range = {operand.indices[1].immediate, operand.indices[2].immediate,
                   instruction.words.back()};
    if (instruction.opcode == Opcode::kDclConstantBuffer) {
      range.size_in_vectors = instruction.words[0];
      range.is_dynamically_indexed =
          (instruction.token & ::dxbc::kConstantBufferDynamicIndexed) != 0;
      // Direct3D limits a constant buffer to 4096 vectors of four components.
      if (!range.size_in_vectors || range.size_in_vectors > 4096) {
        FaultAt(instruction, "a constant buffer of {} vectors", range.size_in_vectors);
      }
    }
    if (range.first > range.last) FaultAt(instruction, "the range is empty");
    // Two ranges meet when each begins no later than the other ends: 0 to 3 and 3 to 5 overlap, 0
    // to 3 and 4 to 5 do not. Only ranges of one kind are compared, as buffers, samplers,
    // resources and views number their registers separately. The new range is added after the
    // loop, so it does not meet itself.
    for (const auto& [id, other] : ranges) {
      if (other.space == range.space && other.first <= range.last && range.first <= other.last) {
        FaultAt(instruction, "overlaps id {}", id);
      }
    }
    if (!ranges.emplace(operand.indices[0].immediate, range).second) {
      FaultAt(instruction, "the id is taken");
    }
  }

  // Registers of inputs and outputs, by operand type and number; those without one count as 0.
  static std::pair<OperandType, uint32_t> Key(const ReadOperand& operand) {
    // The register is the last index. Inputs with two indices have the vertex in front, so the
    // vertices share one entry per register.
    return {operand.type, operand.indices.empty() ? 0 : operand.indices.back().immediate};
  }

  // Fills the tables in one pass, in the order of the instructions. That order matters: is_forked
  // stays set from the first fork phase on and decides to which group of outputs a declaration
  // belongs.
  void Declare() {
    bool has_code = false;
    bool is_forked = false;
    for (const ReadInstruction& instruction : instructions_) {
      is_forked |= instruction.opcode == Opcode::kHsForkPhase;
      has_control_point_phase_ |= instruction.opcode == Opcode::kHsControlPointPhase;
      if (!IsDeclaration(instruction)) {
        has_code = true;
        continue;
      }
      const bool is_comment =
          instruction.opcode == Opcode::kCustomData &&
          instruction.control() == static_cast<uint32_t>(::dxbc::CustomDataClass::kComment);
      // Hull shaders are exempt because each of their phases brings its own declarations, which
      // follow the code of the phase before. Comments may stand anywhere.
      if (has_code && !is_comment && type_ != ProgramType::kHull) {
        FaultAt(instruction, "a declaration behind the first instruction");
      }
      switch (instruction.opcode) {
        case Opcode::kDclTemps:
          temp_count_ = instruction.words[0];
          break;
        case Opcode::kDclIndexableTemp:
          // The words are the number of the array and its count of elements. On a second
          // declaration the first count stays in force.
          if (!arrays_.emplace(instruction.words[0], instruction.words[1]).second) {
            FaultAt(instruction, "declared twice");
          }
          if (!instruction.words[1]) FaultAt(instruction, "the array is empty");
          break;
        case Opcode::kCustomData:
          // Custom data that is not a comment is taken as the table of constants. Four words make
          // a vector, so 16 words are 4 vectors.
          if (!is_comment) table_size_ = instruction.words.size() / 4;
          break;
        case Opcode::kDclConstantBuffer:
          DeclareRange(constant_buffers_, instruction);
          break;
        case Opcode::kDclSampler:
          DeclareRange(samplers_, instruction);
          break;
        case Opcode::kDclResource:
        case Opcode::kDclResourceRaw:
          DeclareRange(resources_, instruction);
          break;
        case Opcode::kDclUavTyped:
        case Opcode::kDclUavRaw:
          if (instruction.token & ::dxbc::kUavRasterizerOrdered) has_ordered_view_ = true;
          DeclareRange(uavs_, instruction);
          break;
        default:
          if (instruction.info().instruction_class == InstructionClass::kCountedDeclaration) {
            const ReadOperand& dest = instruction.dests[0];
            // An operand that does not have four components has no mask and counts as bit 0.
            // CheckInstructions treats destinations in the same way, which makes the masks
            // comparable.
            const uint32_t mask = dest.component_count == 4 ? dest.components : 1;
            auto& registers = IsOutput(dest.type) ? outputs_ : inputs_;
            if (!mask) FaultAt(instruction, "declares no component");
            // One register can be declared in parts as long as the parts do not meet: xy (0b0011)
            // and zw (0b1100) are fine, xy and yz share y. The phases of a hull shader may repeat
            // a declaration, so they are left out.
            if (registers[Key(dest)] & mask && type_ != ProgramType::kHull) {
              FaultAt(instruction, "components are declared twice");
            }
            registers[Key(dest)] |= mask;
            // Kept apart because patch constants have a signature of their own, which
            // CheckSignatures holds against patch_outputs_.
            if (IsOutput(dest.type))
              (is_forked ? patch_outputs_ : vertex_outputs_)[Key(dest)] |= mask;
            // In a declaration the first of two indices is the number of vertices. In other
            // instructions it is the vertex to read, which CheckOperand compares with this count.
            if (dest.type == OperandType::kInput && dest.indices.size() == 2) {
              vertex_count_ = dest.indices[0].immediate;
            }
          }
          break;
      }
    }
  }

  // Operands.

  void CheckIndices(const ReadInstruction& instruction, const ReadOperand& operand) {
    // An index taken from a register is a read of that register. Its component is noted here, so
    // that an index that is never written is reported at the end of CheckInstructions.
    for (const ReadIndex& index : operand.indices) {
      if (!index.is_relative) continue;
      if (index.temp >= temp_count_) FaultAt(instruction, "r{} is not declared", index.temp);
      read_temps_[index.temp] |= 1u << index.component;
    }
  }

  // Looks up the declaration by the id in the first index and checks the register in the second,
  // and for constant buffers the vector in the third. Relative indices are known only when the
  // shader runs, so their values are not checked.
  void CheckView(const ReadInstruction& instruction, const ReadOperand& operand,
                 const std::map<uint32_t, Range>& ranges, bool has_vector) {
    if (operand.indices.size() != (has_vector ? 3 : 2)) {
      FaultAt(instruction, "an operand has {} indices", operand.indices.size());
      return;
    }
    const auto found = ranges.find(operand.indices[0].immediate);
    if (found == ranges.end()) {
      FaultAt(instruction, "id {} is not declared", operand.indices[0].immediate);
      return;
    }
    const Range& range = found->second;
    const ReadIndex& register_index = operand.indices[1];
    // Registers count from the start of the space, not of the range: a range of 4 to 7 takes 4 but
    // not 0.
    if (!register_index.is_relative &&
        (register_index.immediate < range.first || register_index.immediate > range.last)) {
      FaultAt(instruction, "register {} is outside the range", register_index.immediate);
    }
    if (has_vector) {
      const ReadIndex& vector = operand.indices[2];
      if (vector.is_relative && !range.is_dynamically_indexed) {
        FaultAt(instruction, "the buffer is declared as indexed by numbers alone");
      }
      if (!vector.is_relative && vector.immediate >= range.size_in_vectors) {
        FaultAt(instruction, "vector {} of {}", vector.immediate, range.size_in_vectors);
      }
    }
  }

  // Checks one operand against the tables of Declare; components is the mask of what is read or
  // written. Cases that return have dealt with the direction themselves or allow both. Cases that
  // break go on to the last check, which faults writing to anything but an output.
  void CheckOperand(const ReadInstruction& instruction, const ReadOperand& operand, bool is_dest,
                    uint32_t components) {
    CheckIndices(instruction, operand);
    switch (operand.type) {
      case OperandType::kTemp: {
        // Only noted here. Whether a component that is read is also written can be told once all
        // instructions have been seen, since inside a loop the write may stand behind the read.
        const uint32_t number = operand.indices[0].immediate;
        if (number >= temp_count_) FaultAt(instruction, "r{} is not declared", number);
        (is_dest ? written_temps_ : read_temps_)[number] |= components;
        return;
      }
      case OperandType::kIndexableTemp: {
        const auto array = arrays_.find(operand.indices[0].immediate);
        if (array == arrays_.end()) {
          FaultAt(instruction, "the array is not declared");
        } else if (!operand.indices[1].is_relative &&
                   operand.indices[1].immediate >= array->second) {
          FaultAt(instruction, "element {} of {}", operand.indices[1].immediate, array->second);
        }
        return;
      }
      case OperandType::kImmediate32:
        if (is_dest) FaultAt(instruction, "writes to a number");
        return;
      // Null takes a result nobody wants, such as one half of a division, so it makes sense as a
      // destination only.
      case OperandType::kNull:
        if (!is_dest) FaultAt(instruction, "reads nothing");
        return;
      case OperandType::kStream:
        return;
      case OperandType::kConstantBuffer:
        CheckView(instruction, operand, constant_buffers_, true);
        break;
      case OperandType::kSampler:
        CheckView(instruction, operand, samplers_, false);
        break;
      case OperandType::kResource:
        CheckView(instruction, operand, resources_, false);
        break;
      // Views can be both read and written, so this returns ahead of the check for operands that
      // can only be read.
      case OperandType::kUnorderedAccessView:
        CheckView(instruction, operand, uavs_, false);
        return;
      case OperandType::kImmediateConstantBuffer:
        if (!operand.indices[0].is_relative && operand.indices[0].immediate >= table_size_) {
          FaultAt(instruction, "vector {} of {}", operand.indices[0].immediate, table_size_);
        }
        break;
      default:
        if (IsInput(operand.type) || IsOutput(operand.type)) {
          const auto& registers = IsOutput(operand.type) ? outputs_ : inputs_;
          const auto declared = registers.find(Key(operand));
          // What is left after removing the declared components is at fault: using xyz (0b0111)
          // where xy (0b0011) is declared leaves z (0b0100).
          if (declared == registers.end() || components & ~declared->second) {
            FaultAt(instruction, "components that are not declared");
          }
          if (operand.type == OperandType::kInput && operand.indices.size() == 2 &&
              operand.indices[0].immediate >= vertex_count_) {
            FaultAt(instruction, "vertex {} of {}", operand.indices[0].immediate, vertex_count_);
          }
          if (IsOutput(operand.type) && !is_dest) FaultAt(instruction, "reads an output");
        } else {
          FaultAt(instruction, "an operand of type {}", static_cast<uint32_t>(operand.type));
        }
        break;
    }
    if (is_dest && !IsOutput(operand.type)) FaultAt(instruction, "writes what can only be read");
  }

  // Checks the instructions one at a time and, along the way, gathers which components of the
  // temporary registers are read and written. The two are compared after the loop.
  void CheckInstructions() {
    for (const ReadInstruction& instruction : instructions_) {
      if (IsDeclaration(instruction)) continue;
      const OpcodeInfo& info = instruction.info();
      for (const ReadOperand& dest : instruction.dests) {
        CheckOperand(instruction, dest, true, dest.component_count == 4 ? dest.components : 1);
      }
      const bool is_alu = info.instruction_class == InstructionClass::kFloat ||
                          info.instruction_class == InstructionClass::kInt ||
                          info.instruction_class == InstructionClass::kUInt ||
                          info.instruction_class == InstructionClass::kMov ||
                          info.instruction_class == InstructionClass::kMovC ||
                          info.instruction_class == InstructionClass::kConversion;
      // One destination that is written is enough, so an instruction with two results may drop
      // one. A single component has no mask and counts as written. With no destinations at all the
      // test holds as well and gives a fault.
      if (is_alu && std::ranges::none_of(instruction.dests, [](const ReadOperand& dest) {
            return dest.component_count == 1 || dest.components;
          })) {
        FaultAt(instruction, "writes nothing");
      }
      for (size_t i = 0; i < instruction.sources.size(); ++i) {
        const ReadOperand& source = instruction.sources[i];
        uint32_t components = 0;
        for (uint32_t position = 0; position < 4; ++position) {
          // Translates the positions the instruction uses into components of the register by way
          // of the swizzle: positions 0 and 1 with zwxx read z and w, or 0b1100. A source with one
          // component reads bit 0, and one without components reads nothing.
          if (instruction.ReadPositions(i) >> position & 1 && source.component_count) {
            components |= 1u << (source.component_count == 4 ? source.component_at(position) : 0);
          }
        }
        CheckOperand(instruction, source, false, components);
        // Integers can be negated where they are added, and nowhere lose their sign.
        if (info.integer_sources >> i & 1 &&
            (source.abs || (source.negate && info.instruction_class != InstructionClass::kInt))) {
          FaultAt(instruction, "a modifier on an operand without a sign");
        }
      }
      // Saturating clamps to the range 0 to 1, which has a meaning only for results that can be
      // floats; the two kinds of mov can carry them.
      if (instruction.is_saturated() && info.instruction_class != InstructionClass::kFloat &&
          info.instruction_class != InstructionClass::kMov &&
          info.instruction_class != InstructionClass::kMovC) {
        FaultAt(instruction, "saturates what is not a float");
      }
      CheckStage(instruction);
    }
    // Nothing can come of a component that no instruction writes.
    for (const auto& [temp, components] : read_temps_) {
      // Order plays no part: a write anywhere in the code is enough. If xyz is read and xy
      // written, 0100 is reported. For a register without any write the lookup adds an empty mask,
      // so that all components read from it are missing.
      if (const uint32_t missing = components & ~written_temps_[temp]) {
        Fault("r{} is read, but components {:04b} are written nowhere", temp, missing);
      }
    }
  }

  void CheckStage(const ReadInstruction& instruction) {
    switch (instruction.opcode) {
      // Derivatives and the level of detail come from differences between neighbouring pixels, and
      // discard drops a pixel, so in shader model 5.1 they belong to pixel shaders.
      case Opcode::kDiscard:
      case Opcode::kLod:
      case Opcode::kDerivRtxCoarse:
      case Opcode::kDerivRtxFine:
      case Opcode::kDerivRtyCoarse:
      case Opcode::kDerivRtyFine:
        if (type_ != ProgramType::kPixel) FaultAt(instruction, "only pixel shaders can do this");
        break;
      case Opcode::kEmitStream:
      case Opcode::kCutStream:
        if (type_ != ProgramType::kGeometry) {
          FaultAt(instruction, "only geometry shaders can do this");
        }
        break;
      default:
        break;
    }
  }

  // Flow.

  void CheckFlow() {
    // An open if, loop or switch. They are kept as a stack with the innermost at the back.
    // has_else is used for an if, the three members below it for a switch.
    struct Block {
      Opcode opcode;
      bool has_else = false;
      bool has_default = false;
      bool is_case_open = false;  // Instructions since the last case that do not leave it.
      std::set<uint32_t> cases = {};
    };
    std::vector<Block> blocks;
    // Empty until the first instruction that is not a declaration, so code without instructions
    // also fails the test for a final ret.
    std::optional<Opcode> last;
    // Looks at all open blocks and not just the innermost, because a break or continue usually
    // stands in an if within the loop it leaves.
    const auto is_inside = [&blocks](std::initializer_list<Opcode> opcodes) {
      return std::ranges::any_of(blocks, [&](const Block& block) {
        return std::ranges::find(opcodes, block.opcode) != opcodes.end();
      });
    };
    for (const ReadInstruction& instruction : instructions_) {
      if (IsDeclaration(instruction)) continue;
      const Opcode opcode = instruction.opcode;
      const bool is_label = opcode == Opcode::kCase || opcode == Opcode::kDefault;
      if (last == Opcode::kSwitch && !is_label && opcode != Opcode::kEndSwitch) {
        FaultAt(instruction, "a switch begins with a case");
      }
      // Closes the innermost block if it is of the expected kind. On a mismatch the stack stays as
      // it is, and a block left open that way is counted after the loop. A switch whose last case
      // runs on is still closed, so the blocks around it keep matching.
      const auto ends = [&](Opcode begin) {
        if (blocks.empty() || blocks.back().opcode != begin) {
          FaultAt(instruction, "closes what is not open");
          return;
        }
        if (begin == Opcode::kSwitch && blocks.back().is_case_open) {
          FaultAt(instruction, "the last case runs into the end");
        }
        blocks.pop_back();
      };
      switch (opcode) {
        case Opcode::kIf:
        case Opcode::kLoop:
        case Opcode::kSwitch:
          blocks.push_back({.opcode = opcode});
          break;
        case Opcode::kElse:
          if (blocks.empty() || blocks.back().opcode != Opcode::kIf || blocks.back().has_else) {
            FaultAt(instruction, "has no if");
          } else {
            blocks.back().has_else = true;
          }
          break;
        case Opcode::kEndIf:
          ends(Opcode::kIf);
          break;
        case Opcode::kEndLoop:
          ends(Opcode::kLoop);
          break;
        case Opcode::kEndSwitch:
          ends(Opcode::kSwitch);
          break;
        case Opcode::kCase:
        case Opcode::kDefault:
          if (blocks.empty() || blocks.back().opcode != Opcode::kSwitch) {
            FaultAt(instruction, "has no switch");
            break;
          }
          if (blocks.back().is_case_open) FaultAt(instruction, "the case before runs into it");
          if (opcode == Opcode::kDefault) {
            if (blocks.back().has_default) FaultAt(instruction, "a second default");
            blocks.back().has_default = true;
          } else if (!blocks.back().cases.insert(instruction.sources[0].immediate[0]).second) {
            FaultAt(instruction, "the case is there already");
          }
          break;
        case Opcode::kBreak:
          if (!is_inside({Opcode::kLoop, Opcode::kSwitch})) FaultAt(instruction, "leaves nothing");
          break;
        case Opcode::kContinue:
          if (!is_inside({Opcode::kLoop})) FaultAt(instruction, "is in no loop");
          break;
        default:
          break;
      }
      // Runs after the stack was updated, so only instructions directly in the switch count. A
      // break inside an if does not close the case: the endif that follows finds the switch
      // innermost again and marks the case open. Labels change nothing, which lets several in a
      // row share their code. A nested switch begins with nothing open, and its end opens the case
      // around it.
      if (!blocks.empty() && blocks.back().opcode == Opcode::kSwitch && !is_label &&
          opcode != Opcode::kSwitch) {
        blocks.back().is_case_open =
            opcode != Opcode::kBreak && opcode != Opcode::kContinue && opcode != Opcode::kRet;
      }
      last = opcode;
    }
    if (!blocks.empty()) Fault("{} blocks are not closed", blocks.size());
    if (last != Opcode::kRet) Fault("the code does not end with ret");
  }

  // Other chunks.

  void CheckStatistics() {
    // Counts everything again from the decoded instructions and compares the result with the chunk
    // word by word. The tally by class is left to the assembler's CountClass; scratch is there for
    // its constructor and is not read here.
    const Words chunk = FindChunk(container_, kChunkStatistics);
    Statistics counted{};
    std::vector<uint32_t> scratch;
    Assembler counter(scratch, counted);
    for (const ReadInstruction& instruction : instructions_) {
      const uint32_t control = instruction.control();
      switch (instruction.opcode) {
        case Opcode::kDclTemps:
          counted.temp_register_count = instruction.words[0];
          continue;
        case Opcode::kDclIndexableTemp:
          // A sum over all arrays: two of 4 and 8 elements make 12. The other cases here assign,
          // so that a later declaration replaces an earlier one.
          counted.temp_array_count += instruction.words[1];
          continue;
        case Opcode::kDclMaxOutputVertexCount:
          counted.gs_max_output_vertex_count = instruction.words[0];
          continue;
        case Opcode::kDclGsInputPrimitive:
          counted.input_primitive = control;
          continue;
        case Opcode::kDclGsOutputPrimitiveTopology:
          counted.gs_output_topology = control;
          continue;
        case Opcode::kDclInputControlPointCount:
          counted.control_point_count = control;
          continue;
        case Opcode::kDclTessDomain:
          counted.tessellator_domain = control;
          continue;
        case Opcode::kDclTessPartitioning:
          counted.hs_partitioning = control;
          continue;
        case Opcode::kDclTessOutputPrimitive:
          counted.hs_output_primitive = control;
          continue;
        default:
          break;
      }
      // Declarations without a case above are not counted as instructions, but they still reach
      // CountClass below.
      if (!IsDeclaration(instruction)) ++counted.instruction_count;
      const auto is_array = [](const ReadOperand& operand) {
        return operand.type == OperandType::kIndexableTemp;
      };
      // A mov from or to an indexable array counts as an array instruction in place of its own
      // class, so it must not reach CountClass too.
      if (instruction.opcode == Opcode::kMov &&
          (is_array(instruction.dests[0]) || is_array(instruction.sources[0]))) {
        ++counted.array_instruction_count;
      } else {
        counter.CountClass(instruction.opcode);
      }
    }
    const auto words = counted.words();
    if (chunk.size() != words.size()) {
      Fault("the statistics have {} words", chunk.size());
      return;
    }
    for (size_t i = 0; i < words.size(); ++i) {
      if (chunk[i] != words[i]) Fault("statistic {} is {} instead of {}", i, chunk[i], words[i]);
    }
  }

  // Works out the flags from the declarations and demands exactly those, so a flag that is set
  // without need is a fault as well.
  void CheckFeatures() {
    uint64_t needed = 0;
    if (has_ordered_view_) needed |= ::dxbc::kFeatureRasterizerOrderedViews;
    if (!uavs_.empty() && type_ != ProgramType::kPixel && type_ != ProgramType::kCompute) {
      needed |= ::dxbc::kFeatureUavsAtEveryStage;
    }
    // This output has no register number, and Key files such operands under 0.
    if (outputs_.contains({OperandType::kOutputStencilRef, 0})) {
      needed |= ::dxbc::kFeatureStencilRef;
    }
    const Words chunk = FindChunk(container_, kChunkFeatures);
    // Two words, the lower half first. A chunk that is absent or of another size counts as no
    // flags, which is fine for a shader that needs none.
    const uint64_t flags = chunk.size() == 2 ? chunk[0] | uint64_t{chunk[1]} << 32 : 0;
    if (flags != needed) Fault("the feature flags are {:#x} instead of {:#x}", flags, needed);
  }

  // Reads the entries of one signature and checks them against each other. A signature that is
  // absent gives no elements and no fault here; its lack shows when the declared registers are
  // looked up in it.
  std::vector<Element> ReadSignature(uint32_t four_cc) {
    const Words chunk = FindChunk(container_, four_cc);
    // Entries with streams have one more word in front. The offset size - 6 below skips it, so
    // both layouts are read as the same six words.
    const size_t size = four_cc == kChunkOutputSignatureWithStreams ? 7 : 6;
    std::vector<Element> elements;
    // The first word is the number of entries, the second the byte offset of the first, which is 8
    // as they follow these two words. Dividing the room that is left, instead of multiplying the
    // count, keeps a huge count from overflowing.
    if (chunk.size() < 2 || chunk[0] > (chunk.size() - 2) / size || chunk[1] != 8) {
      if (!chunk.empty()) Fault("a signature is cut");
      return elements;
    }
    for (size_t i = 0; i < chunk[0]; ++i) {
      const Words words = chunk.subspan(2 + i * size + (size - 6), 6);
      const auto* bytes = reinterpret_cast<const char*>(chunk.data());
      const size_t offset = words[0];
      std::string name;
      // Names are given by their byte offset in the chunk and must lie behind the entries: with
      // two entries of six words, at (2 + 12) * 4 = 56 or later.
      if (offset < (2 + chunk[0] * size) * 4 || offset >= chunk.size() * 4) {
        Fault("element {} of a signature has no name", i);
      } else {
        // The length is limited to the rest of the chunk, so a name without a final zero ends
        // there.
        name.assign(bytes + offset, strnlen(bytes + offset, chunk.size() * 4 - offset));
      }
      elements.push_back(
          {name, words[1], words[2], words[3], words[4], words[5] & 0xFF, words[5] >> 8 & 0xFF});
    }
    for (size_t i = 0; i < elements.size(); ++i) {
      // With j below i, each pair is compared once and no element with itself.
      for (size_t j = 0; j < i; ++j) {
        const Element &a = elements[i], &b = elements[j];
        if (a.name == b.name && a.semantic_index == b.semantic_index) {
          Fault("{}{} is twice in a signature", a.name, a.semantic_index);
        }
        // Elements may share a register if their components differ. Those without a register all
        // carry kNoRegister and would otherwise seem to collide.
        if (a.register_index == b.register_index && a.register_index != kNoRegister &&
            a.mask & b.mask) {
          Fault("{}{} lies over {}{}", a.name, a.semantic_index, b.name, b.semantic_index);
        }
      }
    }
    return elements;
  }

  // Joins the masks of all elements in the register, since a declaration may cover several: xy of
  // one and zw of another give 0b1111.
  static uint32_t MaskOf(const std::vector<Element>& elements, uint32_t register_index) {
    uint32_t mask = 0;
    for (const Element& element : elements) {
      if (element.register_index == register_index) mask |= element.mask;
    }
    return mask;
  }

  // Compares in both directions, but not equally. Declared components must all be in the
  // signature, while the signature may hold components that are not declared, as long as
  // second_mask does not mark them as read.
  void CheckInputSignature(const std::vector<Element>& inputs) {
    std::map<uint32_t, uint32_t> declared;
    for (const auto& [key, mask] : inputs_) {
      // Other inputs, such as thread ids, are not looked up in the signature.
      if (key.first != OperandType::kInput && key.first != OperandType::kInputControlPoint)
        continue;
      declared[key.second] |= mask;
      if (mask & ~MaskOf(inputs, key.second)) {
        Fault("v{} is declared, but not in the signature", key.second);
      }
    }
    for (const Element& element : inputs) {
      if (!passes_points_on() && element.second_mask & ~declared[element.register_index]) {
        Fault("{}{} is said to be read, but not declared", element.name, element.semantic_index);
      }
    }
  }

  // Stricter than for inputs: what is declared must be in the signature, and what the signature
  // places in a register must be declared in full.
  void CheckOutputSignature(const std::vector<Element>& outputs, const Registers& registers) {
    for (const auto& [key, mask] : registers) {
      // Depth, coverage and stencil outputs are not numbered like the others, so they are looked
      // up among the elements without a register.
      const uint32_t register_index = key.first == OperandType::kOutput ? key.second : kNoRegister;
      if (mask & ~MaskOf(outputs, register_index)) {
        Fault("an output (type {}, register {}) is not in the signature",
              static_cast<uint32_t>(key.first), key.second);
      }
    }
    for (const Element& element : outputs) {
      if (element.register_index == kNoRegister) continue;
      const auto declared = registers.find({OperandType::kOutput, element.register_index});
      if (declared == registers.end() || element.mask & ~declared->second) {
        Fault("{}{} is not declared", element.name, element.semantic_index);
      }
    }
  }

  // A hull shader without a control point phase hands its input points on unchanged. There is then
  // no phase to declare the points it outputs, so the two signatures are compared with each other
  // instead.
  bool passes_points_on() const { return type_ == ProgramType::kHull && !has_control_point_phase_; }

  void CheckSignatures() {
    const std::vector<Element> inputs = ReadSignature(kChunkInputSignature);
    const std::vector<Element> outputs = ReadSignature(
        type_ == ProgramType::kGeometry ? kChunkOutputSignatureWithStreams : kChunkOutputSignature);
    CheckInputSignature(inputs);
    // Only the registers and masks have to agree, in the same order; names are not compared.
    const auto place = [](const Element& e) { return std::pair(e.register_index, e.mask); };
    if (!passes_points_on()) {
      CheckOutputSignature(outputs, vertex_outputs_);
    } else if (!std::ranges::equal(inputs, outputs, {}, place, place)) {
      Fault("control points are passed on, but their signatures differ");
    }
    if (type_ == ProgramType::kHull) {
      CheckOutputSignature(ReadSignature(kChunkPatchConstantSignature), patch_outputs_);
    }
  }

  void CheckResourceDefinitions() {
    // The first words are the number of constant buffers and where they are described, the number
    // of bindings and where those are, and the target. Places are byte offsets from the start of
    // the chunk.
    const Words chunk = FindChunk(container_, kChunkResourceDefinitions);
    if (chunk.size() < 15) {
      Fault("there are no resource definitions");
      return;
    }
    static constexpr uint32_t kTargets[] = {0xFFFF, 0xFFFE, 0x4753, 0x4853, 0x4453, 0x4353};
    // The high half depends on the program type, whose value indexes the table; the low half is
    // shader model 5.1.
    if (chunk[4] != (kTargets[static_cast<uint32_t>(type_)] << 16 | 0x0501)) {
      Fault("the resource definitions are for another kind of shader");
    }
    // Returns entry number index of a table that begins at byte offset first, with entries of the
    // given number of words: offset 60, index 2 and 10 words start at word 15 + 20 = 35. If the
    // entry does not fit, the result is empty and the callers stop, so the fault is reported once.
    const auto record = [&](uint32_t first, uint32_t index, uint32_t words) -> Words {
      const size_t start = first / 4 + size_t{index} * words;
      if (start + words > chunk.size()) {
        Fault("a resource definition lies outside its chunk");
        return {};
      }
      return chunk.subspan(start, words);
    };
    std::map<uint32_t, Range> found[4];  // Constant buffers, samplers, resources, views.
    for (uint32_t i = 0; i < chunk[2]; ++i) {
      const Words binding = record(chunk[3], i, 10);
      if (binding.empty()) return;
      const auto type = static_cast<BindingType>(binding[1]);
      // Binding types that are not listed count as resources.
      const uint32_t kind = type == BindingType::kConstantBuffer                             ? 0
                            : type == BindingType::kSampler                                  ? 1
                            : type == BindingType::kTypedUav || type == BindingType::kRawUav ? 3
                                                                                             : 2;
      // Turns a first register and a count into an inclusive end: 3 registers from 4 on end at 6.
      // A count of 0 means a range without an end, and subtracting 1 from it would give a wrong
      // one.
      const uint32_t last = binding[6] ? binding[5] + binding[6] - 1 : ::dxbc::kUnboundedRange;
      if (!found[kind].emplace(binding[9], Range{binding[5], last, binding[8]}).second) {
        Fault("two bindings have id {}", binding[9]);
      }
    }
    // Takes the declared ranges by value because it clears fields in them, and the sizes in
    // constant_buffers_ are still needed below.
    const auto compare = [&](const char* what, std::map<uint32_t, Range> declared,
                             const std::map<uint32_t, Range>& defined) {
      for (auto& [id, range] : declared) {
        range.size_in_vectors = 0;
        range.is_dynamically_indexed = false;
      }
      if (declared != defined) Fault("the {} declared and defined differ", what);
    };
    compare("constant buffers", constant_buffers_, found[0]);
    compare("samplers", samplers_, found[1]);
    compare("resources", resources_, found[2]);
    compare("unordered access views", uavs_, found[3]);

    // The loop below pairs descriptions with declared buffers by position, which needs equal
    // numbers of both.
    if (chunk[0] != constant_buffers_.size()) {
      Fault("{} constant buffers are described", chunk[0]);
      return;
    }
    uint32_t index = 0;
    // The map runs through the ids in ascending order, so the descriptions have to be in that
    // order too.
    for (const auto& [id, range] : constant_buffers_) {
      const Words buffer = record(chunk[1], index++, 6);
      if (buffer.empty()) return;
      // Bytes are rounded up to whole vectors of 16: 20 bytes need (20 + 15) / 16 = 2 vectors.
      if ((buffer[3] + 15) / 16 != range.size_in_vectors) {
        Fault("constant buffer {} is declared with {} vectors and defined with {} bytes", id,
              range.size_in_vectors, buffer[3]);
      }
      for (uint32_t i = 0; i < buffer[1]; ++i) {
        const Words variable = record(buffer[2], i, 10);
        if (variable.empty()) return;
        // Offset and size in bytes: a constant of 8 bytes at 12 just fits a buffer of 20.
        if (variable[1] + variable[2] > buffer[3]) Fault("a constant lies outside its buffer");
      }
    }
  }

  std::span<const uint8_t> container_;
  std::vector<std::string> faults_;
  ProgramType type_ = ProgramType::kPixel;
  std::vector<ReadInstruction> instructions_;
  uint32_t temp_count_ = 0;
  // Stays 0 without an input that has two indices, so reading any vertex is then a fault.
  uint32_t vertex_count_ = 0;
  // In vectors of four words.
  size_t table_size_ = 0;
  bool has_ordered_view_ = false;
  // The number of elements by array number.
  std::map<uint32_t, uint32_t> arrays_;
  std::map<uint32_t, Range> constant_buffers_, samplers_, resources_, uavs_;
  Registers inputs_, outputs_;
  // The outputs again: those of a hull shader's fork phases, and all others.
  Registers patch_outputs_, vertex_outputs_;
  bool has_control_point_phase_ = false;
  // Masks of components by register number, gathered over the whole code.
  std::map<uint32_t, uint32_t> read_temps_, written_temps_;
};

// Decodes the code and keeps one half of it, declarations or the rest, in the original order. A
// decoding error becomes the last line, behind the instructions that could be read. Without a code
// chunk the list is empty.
std::vector<std::string> SelectText(std::span<const uint8_t> container, bool declarations) {
  const Words code = FindChunk(container, kChunkCode);
  std::vector<std::string> lines;
  if (code.size() < 2) return lines;
  std::string error;
  for (const ReadInstruction& instruction : ReadInstructions(code.subspan(2), error)) {
    if (IsDeclaration(instruction) == declarations) lines.push_back(ToText(instruction));
  }
  if (!error.empty()) lines.push_back("error: " + error);
  return lines;
}

}  // namespace

// Returns the contents of the first chunk with this code, without its two header words, as a view
// into the container. The result is empty both for a chunk that is absent and for one without
// contents. The bytes are read as words in place, so they must be aligned for uint32_t.
std::span<const uint32_t> FindChunk(std::span<const uint8_t> container, uint32_t four_cc) {
  const auto* words = reinterpret_cast<const uint32_t*>(container.data());
  const size_t count = container.size() / 4;
  if (count < 8) return {};
  // The limits are tested here too, because the functions that return text get here without
  // CheckHeader.
  for (size_t i = 0; i < words[7] && 8 + i < count; ++i) {
    const size_t start = words[8 + i] / 4;
    if (start + 2 > count || words[start] != four_cc) continue;
    // The test above leaves at least two words from start on, so this subtraction cannot go below
    // zero.
    if (words[start + 1] / 4 > count - start - 2) return {};
    return {words + start + 2, words[start + 1] / 4};
  }
  return {};
}

// An empty result means that no check found a fault.
std::vector<std::string> CheckContainer(std::span<const uint8_t> container) {
  return Checker(container).Run();
}

std::vector<std::string> ContainerToText(std::span<const uint8_t> container) {
  return SelectText(container, false);
}

std::vector<std::string> DeclarationsToText(std::span<const uint8_t> container) {
  return SelectText(container, true);
}

}  // namespace orvane::graphics::dxbc
