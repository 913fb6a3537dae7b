// Turns decoded instructions into the executor's own code.
#pragma once

#include "d3d12/shader/operation.h"
#include "lifetimes.h"
#include "program.h"

#include <array>
#include <map>
#include <string>
#include <unordered_map>
#include <vector>

namespace compat::shader {

class ProgramBuilder {
 public:
  // Build uses the source up: the program gets its declarations.
  ProgramBuilder(ShaderCode& source, Program& program, std::string& error);

  bool Build();

 private:
  // Values that only live within one instruction are in the first places.
  static constexpr uint32_t kScratchCount = 64;

  // One per component of an instruction, ready for the code.
  using Places = std::array<uint16_t, 4>;

  struct PlacedArray {
    uint32_t first_place;
    const IndexableTemp* declaration;
  };

  // What an operation reads, component by component; some take numbers in the last.
  struct Sources {
    Sources() = default;
    Sources(std::initializer_list<Places> list) {
      for (const Places& source : list) Add(source);
    }
    void Add(const Places& source) { places[count++] = source; }

    std::array<Places, 4> places;
    int count = 0;
  };

  // How an instruction's values are to be understood by negate and absolute.
  enum class Kind { kFloat, kInteger };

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
    uint32_t start = 0;  // Of a loop's body.
    uint32_t first_instruction = 0;
    uint32_t last_instruction = 0;
    uint32_t switch_index = 0;
    uint32_t last_label = 0;
    bool is_uniform = false;  // All lanes take the same branch: nobody waits here.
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
  uint16_t IndexPlace(const Index& index);
  uint16_t ImmediatePlace(uint32_t value);
  uint16_t ConstantPlace(uint16_t buffer, uint32_t word);
  uint16_t BufferNumber(std::vector<Program::Binding>& list, const Operand& operand);
  uint32_t RangeIndex(const Operand& operand);

  // Operands.
  Places Read(const Operand& operand, uint8_t mask, Kind kind);
  Places ReadUnmodified(const Operand& operand, uint8_t mask);
  Places ReadAsNeighbour(const Operand& operand, uint8_t mask);
  Places ReadConstants(const Operand& operand, uint8_t mask);
  const PlacedArray* FindArray(const Operand& operand);
  Places ReadIndexed(const Operand& operand, uint8_t mask);
  Places ReadVertex(const Operand& operand, uint8_t mask);
  Places ReadElement(const Operand& operand, uint8_t mask, uint32_t first, uint32_t element_count,
                     const Index& index);
  Places Modify(const Operand& operand, uint8_t mask, const Places& places, Kind kind);
  bool Constant(const Operand& operand, int component, uint32_t& value) const;
  Destination Write(const Operand& operand);
  void FinishWrite(const Destination& destination, bool saturate);

  // Uniform values.
  void FindWrites();
  uint16_t Resolve(uint16_t place) const;
  Places Resolve(Places places, uint8_t mask) const;
  bool IsUniform(uint16_t place) const { return is_uniform_[place / kPlaceScale]; }
  bool AreUniform(const Places& places, uint8_t mask) const;
  bool IsInput(uint16_t place) const;
  bool MayStandApart(uint16_t place) const;
  bool HasRoomForUniforms() const;
  void SetValue(uint16_t place, uint16_t uniform);
  // The place itself, which from now on holds its own value.
  uint16_t WrittenPlace(uint16_t place);
  uint16_t NewUniform();
  uint16_t UniformResult(const std::vector<uint16_t>& key);
  void ListCleared();
  void Settle(uint32_t first, uint32_t last, bool is_jump = false);
  void SettleForNeighbours();
  void MoveHome(const std::vector<uint16_t>& places);

  // Code.
  void Word(uint32_t value) { program_.code.push_back(static_cast<uint16_t>(value)); }
  void LongWord(uint32_t value);
  void Emit(Operation operation, uint8_t mask, const Places& target, const Sources& operands,
            int modifiers = -1);
  size_t StartMemory(Operation operation);
  void FinishMemory(size_t start);

  // Arithmetic. Those that return a value only take the instructions that suit them.
  void BuildArithmetic(const Instruction& instruction);
  void BuildSimple(const Instruction& instruction, Operation operation, Operation modified,
                   Kind kind);
  void BuildMove(const Instruction& instruction);
  void BuildDotProduct(const Instruction& instruction, int component_count);
  void BuildDivision(const Instruction& instruction);
  void BuildPair(const Instruction& instruction, Operation first, Operation second, Kind kind);
  void EmitPair(const Instruction& instruction, Operation first, const Sources& first_sources,
                Operation second, const Sources& second_sources);
  void BuildProduct(const Instruction& multiply);
  bool TakeGuard(Instruction& multiply);
  bool TakeSum(Instruction& multiply);
  // The next instruction after that index with any effect, or null; the index moves on to it.
  const Instruction* Following(uint32_t& index) const;
  bool BuildLimit(const Instruction& instruction);
  bool BuildDifference(const Instruction& instruction);
  bool BuildShift(const Instruction& instruction);
  bool BuildExtract(const Instruction& instruction);
  bool BuildInsert(const Instruction& instruction);

  // Memory.
  bool BuildMemory(const Instruction& instruction);
  void BuildBuffer(const Instruction& instruction, Operation operation, const Operand& buffer);
  void BuildTexture(const Instruction& instruction, Operation operation);
  void WriteBinding(const Operand& operand);
  bool IsBuffer(const Operand& operand);

  // Control flow.
  bool BuildFlow(const Instruction& instruction);
  void Open(Block::Kind kind);
  void Meet();
  void MeetNext();
  void Patch(std::vector<size_t>& places, uint32_t value);
  uint32_t Position() const { return static_cast<uint32_t>(program_.code.size()); }
  Block* Innermost(bool loops_only);
  void BuildIf(const Instruction& instruction);
  bool BuildTest(const Instruction& instruction);
  void BuildElse();
  void LeaveUniformBranch();
  void BuildEnd(const Instruction& instruction);
  void BuildSwitch(const Instruction& instruction);
  void BuildLabel(const Instruction& instruction);
  void BuildJump(const Instruction& instruction);
  void BuildReturn(const Instruction& instruction);
  uint16_t ReturnFlags() const;

  ShaderCode& source_;
  const Lifetimes lifetimes_;
  Program& program_;
  std::string& error_;
  bool good_ = true;
  uint32_t instruction_index_ = 0;

  uint32_t first_temp_ = 0;
  std::unordered_map<uint32_t, PlacedArray> indexable_temps_;
  std::unordered_map<uint64_t, uint16_t> constant_places_;
  uint32_t scratch_used_ = 0;

  // The uniform value that a register holds for all lanes of the current path, in place of what the
  // register itself holds; by place, 0 for none.
  std::vector<uint16_t> uniform_of_;
  std::vector<uint16_t> held_uniforms_;  // Temporaries that have one, and some that had.
  std::vector<bool> is_uniform_;
  std::vector<bool> is_listed_;  // In held_uniforms_.
  std::map<std::vector<uint16_t>, uint16_t> uniform_results_;
  // Instructions that write a component of a temporary register, and where blocks end.
  std::vector<std::vector<uint32_t>> writes_;
  std::vector<uint32_t> block_ends_;

  std::vector<bool> is_written_;   // By place: outputs that every lane writes.
  bool returns_early_ = false;     // So far.
  bool may_return_early_ = false;  // Anywhere.

  // The value and the bits that the next if is about.
  struct Test {
    bool is_set = false;
    uint16_t value = 0;
    uint16_t mask = 0;
  };
  Test test_;

  std::vector<Block> blocks_;
  // After a jump nothing runs until the lanes of other paths arrive.
  bool unreachable_ = false;
  uint32_t unreachable_blocks_ = 0;
};

}  // namespace compat::shader
