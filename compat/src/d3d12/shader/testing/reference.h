// A second way to run a shader: one lane, one instruction, one component after the other, in plain
// C++. The executor must agree with it.
#pragma once

#include "test_shader.h"

#include <array>
#include <cstdint>
#include <map>
#include <span>
#include <vector>

namespace compat::shader::testing {

// One component of the results of an arithmetic instruction. The second is that of the second
// destination, where there is one.
std::array<uint32_t, 2> Evaluate(Opcode opcode, const std::array<uint32_t, 4>& sources);

// The same bits, or NaN both, or for functions without an exact rule close enough.
bool Agree(Opcode opcode, uint32_t expected, uint32_t actual);

class ReferenceLane {
 public:
  using Register = std::array<uint32_t, 4>;

  explicit ReferenceLane(const TestShader& shader);

  void Run();

  std::vector<Register> inputs = std::vector<Register>(16);
  std::vector<Register> outputs = std::vector<Register>(16);
  std::array<std::span<const uint32_t>, 8> constants;
  std::span<uint32_t> memory;  // Every buffer view.
  std::vector<Register> array = std::vector<Register>(8);
  // Instructions run by Run so far.
  uint64_t instruction_count = 0;

 private:
  uint32_t Load(const TestOperand& operand, int component, bool is_integer) const;
  uint32_t IndexOf(const TestIndex& index) const;
  Register* Target(const TestOperand& operand);
  void Execute(const TestInstruction& instruction);
  uint32_t* Memory(uint64_t word);

  const std::vector<TestInstruction>& instructions_;
  // Where an instruction of the control flow may jump to.
  std::vector<size_t> end_;
  std::vector<size_t> start_;
  std::vector<std::map<uint32_t, size_t>> labels_;
  std::vector<size_t> default_label_;
  std::vector<Register> temps_;
  Register dropped_{};
};

}  // namespace compat::shader::testing
