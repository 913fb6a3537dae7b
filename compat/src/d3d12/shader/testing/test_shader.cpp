/*
 * Assembles shader containers for tests, word by word. Declarations and instructions append their
 * tokens to one code vector, and each gets its length once its last word is written. Instructions
 * added through Add are also kept in their unencoded form, while raw words are not. Container puts
 * the code and both signatures into chunks and signs the finished bytes, and can be called
 * repeatedly as it changes nothing in the builder.
 */
#include "test_shader.h"

#include "d3d12/shader/container.h"
#include "d3d12/shader/shader_code.h"

#include <cstring>

namespace compat::shader::testing {
namespace {

// These operands are encoded with a component count of one and carry neither mask nor swizzle.
bool HasOneComponent(OperandType type) {
  return type == OperandType::kOutputDepth || type == OperandType::kOutputCoverageMask ||
         type == OperandType::kOutputDepthLessEqual || type == OperandType::kOutputStencilRef ||
         type == OperandType::kInputPrimitiveId;
}

}  // namespace

TestOperand TestOperand::operator-() const {
  TestOperand result = *this;
  // Toggles, so that negating twice gives back the plain operand.
  result.negate = !result.negate;
  return result;
}

// The order of the components is lost here: both "xz" and "zx" give 0b101.
uint8_t TestOperand::Mask() const {
  uint8_t mask = 0;
  for (const uint8_t component : components) mask |= 1 << component;
  return mask;
}

int TestOperand::Read(int component) const {
  if (components.empty()) return 0;
  // The last component repeats: "x" reads x four times, and "xz" reads x, z, z, z.
  return components[std::min<size_t>(component, components.size() - 1)];
}

TestOperand MakeOperand(OperandType type, std::vector<TestIndex> indices,
                        std::string_view components) {
  TestOperand operand;
  operand.type = type;
  operand.indices = std::move(indices);
  // Letters become numbers from 0 to 3, so "wzyx" gives 3, 2, 1, 0. Other letters are not allowed.
  for (const char letter : components) {
    operand.components.push_back(static_cast<uint8_t>(std::string_view("xyzw").find(letter)));
  }
  return operand;
}

TestOperand Values(uint32_t x, uint32_t y, uint32_t z, uint32_t w) {
  TestOperand operand = MakeOperand(OperandType::kImmediate32, {}, "xyzw");
  operand.values = {x, y, z, w};
  return operand;
}

TestOperand Absolute(TestOperand operand) {
  operand.absolute = true;
  return operand;
}

// The words follow in a fixed order: the operand token, the modifiers if there are any, immediate
// values, then the indices. The token has to announce what follows, so its bits are settled first.
void TestShader::WriteOperand(const TestOperand& operand, bool is_destination,
                              bool is_declaration) {
  const bool is_immediate = operand.type == OperandType::kImmediate32;
  uint32_t token = static_cast<uint32_t>(operand.type) << dxbc::kOperandTypeShift |
                   static_cast<uint32_t>(operand.indices.size()) << dxbc::kIndexDimensionShift;
  if (is_immediate) {
    token |= operand.components.size() == 1 ? 1 : 2 | 1 << 2 | dxbc::kIdentitySwizzle << 4;
  } else if (operand.components.empty()) {
    // No components at all.
  } else if (HasOneComponent(operand.type)) {
    token |= 1;
  } else if (is_destination) {
    token |= 2 | operand.Mask() << dxbc::kSelectionShift;
  } else if (operand.components.size() == 1) {
    // A source with one component selects it by number instead of spelling out a swizzle.
    token |= 2 | 2 << dxbc::kSelectionModeShift | operand.components[0] << dxbc::kSelectionShift;
  } else {
    // A swizzle takes two bits per component, x lowest. "xz" reads as 0, 2, 2, 2 and so gives 0xA8
    // before the shift.
    token |= 2 | 1 << dxbc::kSelectionModeShift;
    for (int i = 0; i < 4; ++i) {
      token |= static_cast<uint32_t>(operand.Read(i)) << (dxbc::kSelectionShift + 2 * i);
    }
  }
  for (size_t i = 0; i < operand.indices.size(); ++i) {
    const TestIndex& index = operand.indices[i];
    if (index.relative_register < 0 || is_declaration) continue;
    // Kind 3 is a value plus a register, kind 2 a register alone. The loop that writes the indices
    // must make the same choice, or a reader would take the wrong number of words.
    token |= (index.value ? 3u : 2u) << (dxbc::kIndexRepresentationShift + 3 * i);
  }
  const bool is_modified = operand.absolute || operand.negate;
  code_.push_back(token | (is_modified ? dxbc::kExtendedBit : 0));
  if (is_modified) {
    // Negation counts 1 and the absolute value 2, so -|x| gives 3.
    code_.push_back(dxbc::kModifierExtension | (operand.negate * 1u + operand.absolute * 2u)
                                                   << dxbc::kModifierShift);
  }
  if (is_immediate) {
    for (size_t i = 0; i < operand.components.size(); ++i) code_.push_back(operand.values[i]);
  }
  for (const TestIndex& index : operand.indices) {
    // For {4, 1, 2} this writes 4, then an operand token that selects z, then register number 1.
    // With a value of zero the first word is left out.
    if (index.relative_register < 0 || index.value) code_.push_back(index.value);
    if (index.relative_register < 0) continue;
    // The type bits stay zero, which stands for a temporary register, here with one index and one
    // selected component.
    code_.push_back(2 | 2 << dxbc::kSelectionModeShift |
                    index.relative_component << dxbc::kSelectionShift |
                    1 << dxbc::kIndexDimensionShift);
    code_.push_back(index.relative_register);
  }
}

// The length counts words and includes the opcode token itself: dcl_temps with its count has
// length 2. It is ORed in, so the bits must still be clear, and this may run only once per start.
void TestShader::Finish(size_t start) {
  code_[start] |= static_cast<uint32_t>(code_.size() - start) << dxbc::kLengthShift;
}

TestShader& TestShader::DeclarePlain(Opcode opcode, uint32_t control, std::vector<uint32_t> words) {
  const size_t start = code_.size();
  code_.push_back(static_cast<uint32_t>(opcode) | control << dxbc::kControlShift);
  code_.insert(code_.end(), words.begin(), words.end());
  Finish(start);
  return *this;
}

TestShader& TestShader::Declare(Opcode opcode, uint32_t control, const TestOperand& operand,
                                std::vector<uint32_t> words) {
  const size_t start = code_.size();
  code_.push_back(static_cast<uint32_t>(opcode) | control << dxbc::kControlShift);
  // The operand of a declaration is written like a destination, with a mask, and its indices as
  // plain values.
  WriteOperand(operand, true, true);
  code_.insert(code_.end(), words.begin(), words.end());
  Finish(start);
  return *this;
}

TestShader& TestShader::Temps(uint32_t count) {
  temp_count_ = count;
  return DeclarePlain(Opcode::kDclTemps, 0, {count});
}

TestShader& TestShader::ArrayOf(uint32_t number, uint32_t element_count) {
  return DeclarePlain(Opcode::kDclIndexableTemp, 0, {number, element_count, 4});
}

TestShader& TestShader::Input(uint32_t number) {
  return Declare(Opcode::kDclInput, 0, In(number));
}

TestShader& TestShader::Output(uint32_t number) {
  return Declare(Opcode::kDclOutput, 0, Out(number));
}

TestShader& TestShader::ConstantBuffer(uint32_t number, uint32_t vector_count) {
  // The three indices are the range's number and its first and last register. With all the same,
  // the range covers exactly one register. The last word of the declaration is the space, 0.
  const auto range =
      MakeOperand(OperandType::kConstantBuffer, {{number}, {number}, {number}}, "xyzw");
  return Declare(Opcode::kDclConstantBuffer, 1, range, {vector_count, 0});
}

TestShader& TestShader::Resource(OperandType type, uint32_t number,
                                 dxbc::ResourceDimension dimension) {
  const bool is_view = type == OperandType::kUnorderedAccessView;
  const auto range = MakeOperand(type, {{number}, {number}, {number}}, "xyzw");
  if (type == OperandType::kSampler) return Declare(Opcode::kDclSampler, 0, range, {0});
  // An unknown dimension stands for a raw buffer, whose declaration has only the space after its
  // operand. Typed resources carry their dimension in the opcode token.
  if (dimension == dxbc::ResourceDimension::kUnknown) {
    return Declare(is_view ? Opcode::kDclUavRaw : Opcode::kDclResourceRaw, 0, range, {0});
  }
  return Declare(is_view ? Opcode::kDclUavTyped : Opcode::kDclResource,
                 static_cast<uint32_t>(dimension), range, {0x4444, 0});
}

TestShader& TestShader::Add(TestInstruction instruction) {
  const size_t start = code_.size();
  // The test bit is set just for instructions with a single operand, such as if_nz, so
  // test_nonzero has no effect on the others.
  code_.push_back(
      static_cast<uint32_t>(instruction.opcode) | (instruction.saturate ? dxbc::kSaturateBit : 0) |
      (instruction.test_nonzero && instruction.operands.size() == 1 ? dxbc::kTestNonZeroBit : 0));
  // Destinations come first and get a mask; the operands after them are sources and get a
  // selection or swizzle.
  const int destination_count = GetOpcodeInfo(instruction.opcode).destination_count;
  for (size_t i = 0; i < instruction.operands.size(); ++i) {
    WriteOperand(instruction.operands[i], static_cast<int>(i) < destination_count);
  }
  Finish(start);
  // Moved only now, since the operands are read above.
  instructions_.push_back(std::move(instruction));
  return *this;
}

TestShader& TestShader::AddWords(const std::vector<uint32_t>& words) {
  // No length is filled in, so the words must already contain their own.
  code_.insert(code_.end(), words.begin(), words.end());
  return *this;
}

TestShader& TestShader::Signature(bool is_output, std::string name, uint32_t semantic_index,
                                  uint32_t register_index, uint8_t mask) {
  // The flag serves as the index: 0 holds the inputs, 1 the outputs.
  signatures_[is_output].push_back({std::move(name), semantic_index, register_index, mask});
  return *this;
}

std::vector<uint32_t> TestShader::WriteSignature(const std::vector<Element>& elements) {
  constexpr uint32_t kElementWords = 6;
  // The number of elements, then the byte offset of the first, which follows these two words.
  std::vector<uint32_t> words = {static_cast<uint32_t>(elements.size()), 8};
  std::string names;
  for (const Element& element : elements) {
    // Offsets count bytes from the start of the chunk's data, and the names follow all elements.
    // With two elements the first name is at (2 + 2 * 6) * 4 = 56; if that is TEXCOORD, nine bytes
    // with its zero, the second is at 65.
    const auto name = (2 + elements.size() * kElementWords) * 4 + names.size();
    words.insert(words.end(), {static_cast<uint32_t>(name), element.semantic_index, 0, 3,
                               element.register_index, element.mask});
    names += element.name + '\0';
  }
  // Padded to whole words: SV_Target and SV_Depth take 10 + 9 = 19 bytes and become 20.
  names.resize((names.size() + 3) / 4 * 4);
  const size_t start = words.size();
  words.resize(start + names.size() / 4);
  std::memcpy(words.data() + start, names.data(), names.size());
  return words;
}

std::vector<uint8_t> TestShader::Container() const {
  // The program type is in the upper half, and 0x51 is shader model 5.1. The length in the second
  // word includes these two words.
  std::vector<uint32_t> code = {static_cast<uint32_t>(type_) << 16 | 0x51,
                                static_cast<uint32_t>(code_.size()) + 2};
  code.insert(code.end(), code_.begin(), code_.end());
  // The code comes first, so that tests of damage know where it is.
  const std::pair<uint32_t, std::vector<uint32_t>> chunks[] = {
      {dxbc::FourCc('S', 'H', 'E', 'X'), code},
      {dxbc::FourCc('I', 'S', 'G', 'N'), WriteSignature(signatures_[0])},
      {dxbc::FourCc('O', 'S', 'G', 'N'), WriteSignature(signatures_[1])}};
  // The four zeros after the first word leave room for the checksum, and the zero after the 1 for
  // the total size. Both are filled in below.
  std::vector<uint32_t> words = {dxbc::kContainerFourCc, 0, 0, 0, 0, 1, 0, std::size(chunks)};
  words.resize(words.size() + std::size(chunks));
  for (size_t i = 0; i < std::size(chunks); ++i) {
    // Offsets count bytes from the start of the container. Eight header words and three offsets
    // put the first chunk at 44.
    words[8 + i] = static_cast<uint32_t>(words.size() * 4);
    words.push_back(chunks[i].first);
    words.push_back(static_cast<uint32_t>(chunks[i].second.size() * 4));
    words.insert(words.end(), chunks[i].second.begin(), chunks[i].second.end());
  }
  words[6] = static_cast<uint32_t>(words.size() * 4);
  std::vector<uint8_t> container(words.size() * 4);
  std::memcpy(container.data(), words.data(), container.size());
  // Has to come last, as the checksum is computed from the finished bytes.
  Sign(container);
  return container;
}

// Writes the checksum right after the first word. The container must already have its header, and
// a change to its bytes calls for signing it again.
void Sign(std::vector<uint8_t>& container) {
  const auto checksum = ContainerChecksum(container);
  std::memcpy(container.data() + 4, checksum.data(), sizeof(checksum));
}

}  // namespace compat::shader::testing
