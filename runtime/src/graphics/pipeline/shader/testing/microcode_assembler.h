// For tests and benchmarks: shader microcode, written the way its disassembly reads.
//
//   const std::vector<uint32_t> words = ucode::Program({
//       Exec({VertexFetch(R(1, "xyz1"), R(0, "x"), 0, {.format = VertexFormat::k_32_32_32_FLOAT,
//                                                      .stride = 3})}),
//       Alloc(AllocKind::kPosition),
//       Label("rows"),
//       ExecEnd({Alu(Vector(AluVectorOpcode::kDot4, Position("x___"), R(1), C(0))),
//                Alu(Vector(AluVectorOpcode::kMul, Position("_yzw"), R(1), -C(4).a0()),
//                    Scalar(AluScalarOpcode::kReciprocal, R(2, "x"), R(1, "w")))}),
//   });
//
// What the microcode cannot express throws std::logic_error.
#pragma once

#include <orvane/graphics/pipeline/shader/shader.h>

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace orvane::graphics::ucode {

// All that vertex fetches know.
inline constexpr VertexFormat kVertexFormats[] = {VertexFormat::k_8_8_8_8,
                                                  VertexFormat::k_2_10_10_10,
                                                  VertexFormat::k_10_11_11,
                                                  VertexFormat::k_11_11_10,
                                                  VertexFormat::k_16_16,
                                                  VertexFormat::k_16_16_16_16,
                                                  VertexFormat::k_16_16_FLOAT,
                                                  VertexFormat::k_16_16_16_16_FLOAT,
                                                  VertexFormat::k_32,
                                                  VertexFormat::k_32_32,
                                                  VertexFormat::k_32_32_32_32,
                                                  VertexFormat::k_32_FLOAT,
                                                  VertexFormat::k_32_32_FLOAT,
                                                  VertexFormat::k_32_32_32_32_FLOAT,
                                                  VertexFormat::k_32_32_32_FLOAT};

// A source or a destination. Sources take one letter for each component that they have, and repeat
// the last one. Destinations take one for each that they write, in its place: "x_z" writes two.
// Fetches may put another component, a 0 or a 1 there, and exports a 0 or a 1.
struct Register {
  enum class Kind { kTemporary, kConstant, kExport };

  Register a0() const { return WithAddressing(AddressingMode::kAddressRegister); }
  Register aL() const { return WithAddressing(AddressingMode::kLoopIndex); }
  Register operator-() const;

  Kind kind = Kind::kTemporary;
  uint32_t index = 0;
  std::string components;
  AddressingMode addressing = AddressingMode::kStatic;
  bool is_negated = false;
  bool is_absolute_value = false;

 private:
  Register WithAddressing(AddressingMode mode) const;
};

Register R(uint32_t index, std::string_view components = "xyzw");
Register C(uint32_t index, std::string_view components = "xyzw");
Register Abs(Register source);

// Any export register by its number, and those that have a meaning.
Register Export(uint32_t index, std::string_view components = "xyzw");
inline Register Interpolator(uint32_t index, std::string_view components = "xyzw") {
  return Export(index, components);
}
inline Register Color(uint32_t index, std::string_view components = "xyzw") {
  return Export(index, components);
}
inline Register ExportAddress() {
  return Export(32);
}
inline Register ExportData(uint32_t index, std::string_view components = "xyzw") {
  return Export(33 + index, components);
}
inline Register Depth() {
  return Export(61, "x");
}
inline Register Position(std::string_view components = "xyzw") {
  return Export(62, components);
}
// Point size, edge flag, vertex kill.
inline Register PointOutputs(std::string_view components) {
  return Export(63, components);
}

// What an exec executes: one slot.
struct Instruction {
  // Only when the predicate is what it should be.
  Instruction IfPredicate(bool condition) const;
  Instruction Serialize() const;

  MicrocodeSlot words{};
  bool is_fetch = false;
  bool is_serialized = false;
};

// The two halves of an arithmetic instruction. Both together export to one register.
struct VectorHalf {
  VectorHalf Saturate() const;

  AluVectorOpcode opcode = AluVectorOpcode::kMax;
  Register destination = R(0, "");
  std::vector<Register> sources = {R(0), R(0)};
  bool is_clamped = false;
};
struct ScalarHalf {
  ScalarHalf Saturate() const;

  AluScalarOpcode opcode = AluScalarOpcode::kRetainPrevious;
  Register destination = R(0, "");
  std::vector<Register> sources;
  bool is_clamped = false;
};
VectorHalf Vector(AluVectorOpcode opcode, Register destination, std::vector<Register> sources = {});
template <typename... Sources>
VectorHalf Vector(AluVectorOpcode opcode, Register destination, Register source,
                  Sources... sources) {
  return Vector(opcode, destination, std::vector<Register>{source, sources...});
}
// One source with one or two components, which a third one of the vector half has to match. The
// operations that end in "c" take a constant and a temporary register.
ScalarHalf Scalar(AluScalarOpcode opcode, Register destination, std::vector<Register> sources = {});
template <typename... Sources>
ScalarHalf Scalar(AluScalarOpcode opcode, Register destination, Register source,
                  Sources... sources) {
  return Scalar(opcode, destination, std::vector<Register>{source, sources...});
}
Instruction Alu(const VectorHalf& vector, const ScalarHalf& scalar = {});
inline Instruction Alu(const ScalarHalf& scalar) {
  return Alu({}, scalar);
}

// Passes a value on as it is.
inline Instruction Move(const Register& destination, const Register& source) {
  return Alu(Vector(AluVectorOpcode::kMax, destination, source, source));
}

struct VertexFetchOptions {
  VertexFormat format = VertexFormat::k_32_32_32_32_FLOAT;
  uint32_t stride = 4;  // Words, as the offset.
  int32_t offset = 0;
  int32_t exp_adjust = 0;
  uint32_t prefetch_count = 0;
  bool is_signed = false;
  bool is_integer = false;
  bool signed_rf_mode = false;
  bool is_index_rounded = false;
};
// Fetch constants are slots, 0 to 95, which the disassembly counts from the other end.
Instruction VertexFetch(const Register& destination, const Register& index, uint32_t fetch_constant,
                        const VertexFetchOptions& options = {});
// Of the vertex that the full fetch before went to.
Instruction MiniVertexFetch(const Register& destination, uint32_t fetch_constant,
                            const VertexFetchOptions& options = {});

struct TextureFetchOptions {
  TextureDimension dimension = TextureDimension::k2D;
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
  float lod_bias = 0.0f;  // In sixteenths.
  float offset_x = 0.0f;  // In halves.
  float offset_y = 0.0f;
  float offset_z = 0.0f;
};
Instruction TextureFetch(FetchOpcode opcode, const Register& destination,
                         const Register& coordinates, uint32_t fetch_constant,
                         const TextureFetchOptions& options = {});
inline Instruction TextureFetch(const Register& destination, const Register& coordinates,
                                uint32_t fetch_constant, const TextureFetchOptions& options = {}) {
  return TextureFetch(FetchOpcode::kTextureFetch, destination, coordinates, fetch_constant,
                      options);
}
// The level of detail or gradients for the fetches that follow.
Instruction SetTextureState(FetchOpcode opcode, const Register& value);

// One control-flow instruction with what it executes, or the label of the next one.
struct ControlFlow {
  // Only when the constant or the predicate is what it should be. Loops end early then.
  ControlFlow IfBool(uint32_t constant, bool condition) const;
  ControlFlow IfPredicate(bool condition) const;

  CfInstruction instruction;
  std::vector<Instruction> block;
  std::string label;
  std::string target;
};

ControlFlow Nop();
// Unconditional ones may be of any length; others take up to six instructions.
ControlFlow Exec(std::vector<Instruction> block);
ControlFlow ExecEnd(std::vector<Instruction> block = {});
ControlFlow LoopStart(uint32_t loop_constant, std::string_view behind_the_end,
                      bool is_repeat = false);
ControlFlow LoopEnd(uint32_t loop_constant, std::string_view behind_the_start);
ControlFlow Call(std::string_view target);
ControlFlow Return();
ControlFlow Jump(std::string_view target);
ControlFlow Alloc(AllocKind kind, uint32_t size = 0);
ControlFlow Label(std::string_view name);

// The words of the whole shader, in the host's byte order.
std::vector<uint32_t> Program(std::vector<ControlFlow> control_flow);

// A shader of these words, or of such a program, analysed.
class AssembledShader : public DxbcShader {
 public:
  AssembledShader(ShaderType type, const std::vector<uint32_t>& words);
  AssembledShader(ShaderType type, std::initializer_list<ControlFlow> program)
      : AssembledShader(type, Program(program)) {}
};

}  // namespace orvane::graphics::ucode
