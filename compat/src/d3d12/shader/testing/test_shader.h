// Writes small shaders for the executor's tests, and keeps their instructions for the reference.
//
//   TestShader shader(dxbc::ProgramType::kVertex);
//   shader.Input(0).Output(0).Temps(1);
//   shader.Add(Opcode::kAdd, {Temp(0, "x"), In(0, "y"), Value(1.0f)});
//   DecodeProgram(shader.Container(), error);
#pragma once

#include <dxbc.h>

#include <array>
#include <bit>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace compat::shader::testing {

using dxbc::Opcode;
using dxbc::OperandType;

struct TestIndex {
  uint32_t value = 0;
  int relative_register = -1;
  int relative_component = 0;
};

// As a destination the components are those written, as a source those read in turn; one letter is
// read for all.
struct TestOperand {
  OperandType type{};
  std::vector<TestIndex> indices;
  std::vector<uint8_t> components;
  bool absolute = false;
  bool negate = false;
  std::array<uint32_t, 4> values{};

  TestOperand operator-() const;
  uint8_t Mask() const;
  int Read(int component) const;
};

TestOperand MakeOperand(OperandType type, std::vector<TestIndex> indices,
                        std::string_view components);

inline TestOperand Temp(uint32_t number, std::string_view components = "xyzw") {
  return MakeOperand(OperandType::kTemp, {{number}}, components);
}
inline TestOperand In(uint32_t number, std::string_view components = "xyzw") {
  return MakeOperand(OperandType::kInput, {{number}}, components);
}
inline TestOperand Out(uint32_t number, std::string_view components = "xyzw") {
  return MakeOperand(OperandType::kOutput, {{number}}, components);
}
inline TestOperand Null() {
  return MakeOperand(OperandType::kNull, {}, "");
}
inline TestOperand Array(uint32_t number, TestIndex element, std::string_view components = "xyzw") {
  return MakeOperand(OperandType::kIndexableTemp, {{number}, element}, components);
}
// The range has the register's number for its id.
inline TestOperand Constant(uint32_t number, TestIndex vector,
                            std::string_view components = "xyzw") {
  return MakeOperand(OperandType::kConstantBuffer, {{number}, {number}, vector}, components);
}
inline TestOperand View(OperandType type, uint32_t number, std::string_view components = "xyzw") {
  return MakeOperand(type, {{number}, {number}}, components);
}
TestOperand Values(uint32_t x, uint32_t y, uint32_t z, uint32_t w);
inline TestOperand Value(uint32_t value) {
  TestOperand operand = Values(value, value, value, value);
  operand.components = {0};
  return operand;
}
inline TestOperand Value(int value) {
  return Value(static_cast<uint32_t>(value));
}
inline TestOperand Value(float value) {
  return Value(std::bit_cast<uint32_t>(value));
}
TestOperand Absolute(TestOperand operand);

struct TestInstruction {
  Opcode opcode{};
  std::vector<TestOperand> operands;
  bool saturate = false;
  bool test_nonzero = true;
};

class TestShader {
 public:
  explicit TestShader(dxbc::ProgramType type) : type_(type) {}

  TestShader& Temps(uint32_t count);
  TestShader& ArrayOf(uint32_t number, uint32_t element_count);
  TestShader& Input(uint32_t number);
  TestShader& Output(uint32_t number);
  TestShader& Declare(Opcode opcode, uint32_t control, const TestOperand& operand,
                      std::vector<uint32_t> words = {});
  TestShader& ConstantBuffer(uint32_t number, uint32_t vector_count = 4096);
  // A raw buffer without a dimension, else a typed view.
  TestShader& Resource(OperandType type, uint32_t number,
                       dxbc::ResourceDimension dimension = dxbc::ResourceDimension::kUnknown);
  TestShader& DeclarePlain(Opcode opcode, uint32_t control, std::vector<uint32_t> words = {});

  TestShader& Add(TestInstruction instruction);
  TestShader& Add(Opcode opcode, std::vector<TestOperand> operands = {}) {
    return Add({opcode, std::move(operands)});
  }
  // Words as they are in the code.
  TestShader& AddWords(const std::vector<uint32_t>& words);

  const std::vector<TestInstruction>& instructions() const { return instructions_; }
  uint32_t temp_count() const { return temp_count_; }
  const std::vector<uint32_t>& code() const { return code_; }

  // Entries of the signatures, after the code's declarations of the same registers.
  TestShader& Signature(bool is_output, std::string name, uint32_t semantic_index,
                        uint32_t register_index, uint8_t mask = 0xF);

  std::vector<uint8_t> Container() const;

 private:
  void WriteOperand(const TestOperand& operand, bool is_destination, bool is_declaration = false);
  void Finish(size_t start);

  struct Element {
    std::string name;
    uint32_t semantic_index;
    uint32_t register_index;
    uint8_t mask;
  };
  static std::vector<uint32_t> WriteSignature(const std::vector<Element>& elements);

  dxbc::ProgramType type_;
  uint32_t temp_count_ = 0;
  std::vector<uint32_t> code_;
  std::vector<TestInstruction> instructions_;
  std::vector<Element> signatures_[2];
};

// Puts the checksum that belongs there into the header.
void Sign(std::vector<uint8_t>& container);

}  // namespace compat::shader::testing
