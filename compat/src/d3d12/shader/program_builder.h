// Turns decoded instructions into the executor's own code.
#pragma once

#include "operation.h"
#include "program.h"

#include <array>
#include <string>
#include <unordered_map>
#include <vector>

namespace compat::shader {

class ProgramBuilder {
 public:
  ProgramBuilder(const ShaderCode& source, Program& program, std::string& error)
      : source_(source), program_(program), error_(error) {}

  bool Build();

 private:
  // One per component of an instruction, ready for the code.
  using Places = std::array<uint16_t, 4>;

  // How an instruction's values are to be understood by negate and absolute.
  enum class Kind { kFloat, kInteger, kBits };

  struct Destination {
    uint8_t mask = 0;
    Places places{};
    const Operand* indexed = nullptr;  // Set where the place is only known at run time.
  };

  // An open block of the shader's control flow.
  struct Block {
    enum class Kind { kBody, kIf, kElse, kLoop, kSwitch };
    Kind kind = Kind::kBody;
    uint16_t level = 0;
    uint32_t start = 0;              // Of a loop's body.
    uint32_t first_instruction = 0;  // Of a loop, for its length.
    uint32_t switch_index = 0;
    // Words of the code to fill in: where lanes meet next in this block, where its other branch
    // starts, where the code after it starts, how long it is.
    std::vector<size_t> meetings;
    std::vector<size_t> otherwise;
    std::vector<size_t> ends;
    std::vector<size_t> lengths;
  };

  bool Fail(const std::string& reason);
  bool Supported();

  // Registers and constants.
  Place AllocatePlaces(uint32_t count);
  void PlaceRegisters();
  Place NextScratch();
  Place FindRegister(const Operand& operand);
  uint16_t ImmediatePlace(uint32_t value);
  uint16_t ConstantPlace(uint16_t buffer, uint32_t word);
  uint16_t BufferNumber(std::vector<Program::Binding>& list, const Operand& operand);
  uint32_t RangeIndex(const Operand& operand);

  // Operands.
  Places Read(const Operand& operand, uint8_t mask, Kind kind);
  Places ReadUnmodified(const Operand& operand, uint8_t mask);
  Places ReadConstants(const Operand& operand, uint8_t mask);
  Places ReadIndexed(const Operand& operand, uint8_t mask);
  Places Modify(const Operand& operand, uint8_t mask, const Places& places, Kind kind);
  bool Constant(const Operand& operand, int component, uint32_t& value) const;
  Destination Write(const Operand& operand);
  void FinishWrite(const Destination& destination, bool saturate);

  // Code.
  void Word(uint32_t value) { program_.code.push_back(static_cast<uint16_t>(value)); }
  void LongWord(uint32_t value);
  void Emit(Operation operation, uint8_t mask, std::initializer_list<Places> places,
            int modifiers = -1);
  size_t StartMemory(Operation operation);
  void FinishMemory(size_t start);

  // Instructions.
  void BuildInstruction(const Instruction& instruction);
  bool BuildFlow(const Instruction& instruction);
  bool BuildMemory(const Instruction& instruction);
  void BuildFloat(const Instruction& instruction, Operation plain, Operation modified);
  void BuildSimple(const Instruction& instruction, Operation operation, Kind kind);
  void BuildLimit(const Instruction& instruction, Operation plain, Operation modified,
                  Operation number);
  void BuildMove(const Instruction& instruction);
  void BuildDotProduct(const Instruction& instruction, int component_count);
  void BuildIntAdd(const Instruction& instruction);
  void BuildShift(const Instruction& instruction, Operation each, Operation by);
  void BuildExtract(const Instruction& instruction, Operation each, Operation by);
  void BuildInsert(const Instruction& instruction);
  void BuildPair(const Instruction& instruction, Operation first, Operation second, Kind kind);
  void BuildBuffer(const Instruction& instruction, Operation operation, const Operand& buffer);
  void BuildTexture(const Instruction& instruction, Operation operation);
  void WriteBinding(const Operand& operand);
  bool IsBuffer(const Operand& operand);

  // Control flow.
  void Open(Block::Kind kind);
  void Meet();
  void MeetNext();
  void Patch(std::vector<size_t>& places, uint32_t value);
  uint32_t Position() const { return static_cast<uint32_t>(program_.code.size()); }
  Block* Innermost(bool loops_only);
  void BuildIf(const Instruction& instruction);
  void BuildElse();
  void BuildEnd(const Instruction& instruction);
  void BuildSwitch(const Instruction& instruction);
  void BuildLabel(const Instruction& instruction);
  void BuildJump(const Instruction& instruction);
  void BuildReturn(const Instruction& instruction);

  const ShaderCode& source_;
  Program& program_;
  std::string& error_;
  bool good_ = true;
  uint32_t instruction_index_ = 0;

  uint32_t first_temp_ = 0;
  std::unordered_map<uint32_t, std::pair<uint32_t, const IndexableTemp*>> indexable_temps_;
  std::unordered_map<uint64_t, uint16_t> constant_places_;
  uint32_t scratch_used_ = 0;

  std::vector<Block> blocks_;
  // After a jump nothing runs until the lanes of other paths arrive.
  bool unreachable_ = false;
  uint32_t unreachable_blocks_ = 0;
};

}  // namespace compat::shader
