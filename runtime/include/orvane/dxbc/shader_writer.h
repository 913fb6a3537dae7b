// Whole shaders written as expressions. Each operation becomes one instruction; registers, ids,
// declarations, signatures and resource definitions follow from what the shader uses.
//
//   ShaderWriter shader(ProgramType::kPixel);
//   ConstantBuffer constants = shader.Constants("constants", 0);
//   const Float scale = constants.Add<float>("scale", 2);
//   const Texture<float> source = shader.Texture2D<float>("source", 0);
//   const Sampler sampler = shader.Sampler("bilinear", 0);
//   const Float position = shader.Input<float>({"SV_Position"});
//   Variable<float> color = shader.Output<float>({"SV_Target"});
//
//   color("xyz") = source.Sample(sampler, position("xy") * scale)("xyz");
//   color("w") = 1.0f;
//   return shader.Finish();
//
// A Value never changes; reading a Variable gives the variable itself, so take a Copy of what must
// outlast an assignment. A value of one component goes with values of any size. Values must not
// outlive their ShaderWriter. Code that needs exact instructions uses assembler() in between.
#pragma once

#include <orvane/dxbc/assembler.h>
#include <orvane/dxbc/shader_interface.h>

#include <array>
#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

namespace orvane::graphics::dxbc {

class ShaderWriter;
template <typename T>
class Value;
template <typename T>
class Variable;

using Float = Value<float>;
using Int = Value<int32_t>;
using UInt = Value<uint32_t>;
using Bool = Value<bool>;  // All bits or none.

// Components by their letters, in the order in which they are wanted.
struct Components {
  template <size_t length>
  consteval Components(const char (&letters)[length])  // NOLINT
      : swizzle(letters), size(length - 1) {}
  Swizzle swizzle;
  uint32_t size;
};

// What all values have in common: an operand, and the temporary register that it keeps in use.
class Expression {
 public:
  Expression(const Expression& other);
  Expression(Expression&& other) noexcept;
  Expression& operator=(const Expression&) = delete;
  ~Expression();

  uint32_t size() const { return size_; }
  // For the assembler.
  const Src& source() const;
  // The whole register of a variable or of a computed value.
  uint32_t temp() const;

 protected:
  friend class ShaderWriter;

  Expression(ShaderWriter* writer, const Src& source, uint32_t size, int32_t temp = -1);

  static Expression Emit(Opcode opcode, std::initializer_list<const Expression*> operands);
  // The same for instructions whose result has one component whatever they read.
  static Expression EmitScalar(Opcode opcode, std::initializer_list<const Expression*> operands);
  static Expression EmitSaturated(const Expression& value);
  // Nobody else has the value: the instruction that computed it may saturate it.
  static Expression EmitSaturated(Expression&& value);
  static Expression EmitReduced(Opcode opcode, const Expression& value);
  static Expression EmitJoined(std::initializer_list<const Expression*> parts);
  // Quotient and remainder; one that is not wanted is worth nothing.
  static std::pair<Expression, Expression> EmitDivision(const Expression& a, const Expression& b,
                                                        bool quotient, bool remainder);

  Expression Select(const Components& components) const;
  Expression Negated() const;
  Expression Absolute() const;
  // An immediate float with its modifiers worked in; any other value as it is.
  static Expression Folded(Expression value);
  // Without modifiers, for instructions that take bits.
  Expression AsBits() const;
  Expression Copied() const;
  void Assign(const Expression& value) const;
  // The value is needed nowhere else, so its last instruction may write here at once.
  void AssignTemporary(const Expression& value) const;

  ShaderWriter* writer_;  // Null for an immediate value.
  Src source_;
  uint32_t size_;
  int32_t temp_;
};

template <typename T>
class Value : public Expression {
  static constexpr bool kIsFloat = std::is_same_v<T, float>;
  static constexpr bool kIsBool = std::is_same_v<T, bool>;
  static constexpr bool kIsInteger = !kIsFloat && !kIsBool;

 public:
  template <typename U>
  requires(std::is_arithmetic_v<U>&& std::is_same_v<U, bool> == kIsBool)
      Value(U value)  // NOLINT: a literal stands for itself
      : Expression(nullptr, Src::L(Bits(static_cast<T>(value))), 1) {}
  // Immediate values of several components.
  Value(T x, T y) : Expression(nullptr, Src::L(Bits(x), Bits(y)), 2) {}
  Value(T x, T y, T z) : Expression(nullptr, Src::L(Bits(x), Bits(y), Bits(z)), 3) {}
  Value(T x, T y, T z, T w) : Expression(nullptr, Src::L(Bits(x), Bits(y), Bits(z), Bits(w)), 4) {}
  Value(const Value&) = default;
  Value(Value&&) noexcept = default;
  explicit Value(Expression&& expression) : Expression(std::move(expression)) {}

  Value operator()(Components components) const { return Value(Select(components)); }
  Value x() const { return (*this)("x"); }
  Value y() const { return (*this)("y"); }
  Value z() const { return (*this)("z"); }
  Value w() const { return (*this)("w"); }

  friend Value operator+(const Value& a, const Value& b) requires(!kIsBool) {
    return Value(Emit(Pick(Opcode::kAdd, Opcode::kIAdd, Opcode::kIAdd), {&a, &b}));
  }
  friend Value operator-(const Value& a, const Value& b) requires(!kIsBool) {
    const Expression negated = b.Negated();
    return Value(Emit(Pick(Opcode::kAdd, Opcode::kIAdd, Opcode::kIAdd), {&a, &negated}));
  }
  friend Value operator-(const Value& a) requires kIsFloat { return Value(Folded(a.Negated())); }
  friend Value operator*(const Value& a, const Value& b) requires(!kIsBool) {
    if constexpr (kIsFloat) {
      return Value(Emit(Opcode::kMul, {&a, &b}));
    } else {
      return Mad(a, b, 0);
    }
  }
  // a * b + c, rounded after each step.
  friend Value Mad(const Value& a, const Value& b, const Value& c) requires(!kIsBool) {
    return Value(Emit(Pick(Opcode::kMad, Opcode::kIMad, Opcode::kUMad), {&a, &b, &c}));
  }
  friend Value operator/(const Value& a,
                         const Value& b) requires(kIsFloat || std::is_same_v<T, uint32_t>) {
    if constexpr (kIsFloat) {
      return Value(Emit(Opcode::kDiv, {&a, &b}));
    } else {
      return Value(EmitDivision(a, b, true, false).first);
    }
  }
  friend Value operator%(const Value& a, const Value& b) requires std::is_same_v<T, uint32_t> {
    return Value(EmitDivision(a, b, false, true).second);
  }
  // Quotient and remainder from one instruction.
  friend std::pair<Value, Value> Divide(const Value& a,
                                        const Value& b) requires std::is_same_v<T, uint32_t> {
    auto [quotient, remainder] = EmitDivision(a, b, true, true);
    return {Value(std::move(quotient)), Value(std::move(remainder))};
  }
  friend Value operator&(const Value& a, const Value& b) requires(!kIsFloat) {
    return Value(Emit(Opcode::kAnd, {&a, &b}));
  }
  friend Value operator|(const Value& a, const Value& b) requires(!kIsFloat) {
    return Value(Emit(Opcode::kOr, {&a, &b}));
  }
  friend Value operator^(const Value& a, const Value& b) requires(!kIsFloat) {
    return Value(Emit(Opcode::kXor, {&a, &b}));
  }
  friend Value operator~(const Value& a) requires kIsInteger {
    return Value(Emit(Opcode::kNot, {&a}));
  }
  friend Value operator!(const Value& a) requires kIsBool {
    return Value(Emit(Opcode::kNot, {&a}));
  }
  friend Value operator<<(const Value& a, const UInt& bits) requires kIsInteger {
    return Value(Emit(Opcode::kIShl, {&a, &bits}));
  }
  friend Value operator>>(const Value& a, const UInt& bits) requires kIsInteger {
    return Value(Emit(Pick(Opcode::kAdd, Opcode::kIShr, Opcode::kUShr), {&a, &bits}));
  }

  friend Bool operator<(const Value& a, const Value& b) requires(!kIsBool) {
    return Bool(Emit(Pick(Opcode::kLt, Opcode::kILt, Opcode::kULt), {&a, &b}));
  }
  friend Bool operator>(const Value& a, const Value& b) requires(!kIsBool) { return b < a; }
  friend Bool operator>=(const Value& a, const Value& b) requires(!kIsBool) {
    return Bool(Emit(Pick(Opcode::kGe, Opcode::kIGe, Opcode::kUGe), {&a, &b}));
  }
  friend Bool operator<=(const Value& a, const Value& b) requires(!kIsBool) { return b >= a; }
  friend Bool operator==(const Value& a, const Value& b) requires(!kIsBool) {
    return Bool(Emit(Pick(Opcode::kEq, Opcode::kIEq, Opcode::kIEq), {&a, &b}));
  }
  friend Bool operator!=(const Value& a, const Value& b) requires(!kIsBool) {
    return Bool(Emit(Pick(Opcode::kNe, Opcode::kINe, Opcode::kINe), {&a, &b}));
  }

  friend Value Min(const Value& a, const Value& b) requires(!kIsBool) {
    return Value(Emit(Pick(Opcode::kMin, Opcode::kIMin, Opcode::kUMin), {&a, &b}));
  }
  friend Value Max(const Value& a, const Value& b) requires(!kIsBool) {
    return Value(Emit(Pick(Opcode::kMax, Opcode::kIMax, Opcode::kUMax), {&a, &b}));
  }
  // `a` where the condition holds.
  friend Value Select(const Bool& condition, const Value& a, const Value& b) {
    return Value(Emit(Opcode::kMovC, {&condition, &a, &b}));
  }
  // The components of the parts one after the other.
  friend Value Join(const Value& a, const Value& b) { return Value(EmitJoined({&a, &b})); }
  friend Value Join(const Value& a, const Value& b, const Value& c) {
    return Value(EmitJoined({&a, &b, &c}));
  }
  friend Value Join(const Value& a, const Value& b, const Value& c, const Value& d) {
    return Value(EmitJoined({&a, &b, &c, &d}));
  }
  friend Value Copy(const Value& a) { return Value(a.Copied()); }

  friend Value Abs(const Value& a) requires kIsFloat { return Value(Folded(a.Absolute())); }
  friend Value Saturated(const Value& a) requires kIsFloat { return Value(EmitSaturated(a)); }
  friend Value Saturated(Value&& a) requires kIsFloat { return Value(EmitSaturated(std::move(a))); }
  friend Value Floor(const Value& a) requires kIsFloat {
    return Value(Emit(Opcode::kRoundNi, {&a}));
  }
  friend Value Truncate(const Value& a) requires kIsFloat {
    return Value(Emit(Opcode::kRoundZ, {&a}));
  }
  // To the nearest integer, halves to the even one.
  friend Value Round(const Value& a) requires kIsFloat {
    return Value(Emit(Opcode::kRoundNe, {&a}));
  }
  friend Value Fraction(const Value& a) requires kIsFloat {
    return Value(Emit(Opcode::kFrc, {&a}));
  }
  friend Value SquareRoot(const Value& a) requires kIsFloat {
    return Value(Emit(Opcode::kSqrt, {&a}));
  }
  friend Value Dot(const Value& a, const Value& b) requires kIsFloat {
    return Value(EmitScalar(a.size() == 2   ? Opcode::kDp2
                            : a.size() == 3 ? Opcode::kDp3
                                            : Opcode::kDp4,
                            {&a, &b}));
  }

  // `count` bits from `offset` up, sign-extended for Int.
  friend Value ExtractBits(const Value& a, const UInt& offset,
                           const UInt& count) requires kIsInteger {
    return Value(Emit(Pick(Opcode::kAdd, Opcode::kIBfe, Opcode::kUBfe), {&count, &offset, &a}));
  }
  // `base` with its `count` bits from `offset` up replaced by the low ones of `inserted`.
  friend Value InsertBits(const Value& base, const Value& inserted, const UInt& offset,
                          const UInt& count) requires kIsInteger {
    return Value(Emit(Opcode::kBfi, {&count, &offset, &inserted, &base}));
  }

  friend Float ToFloat(const Value& a) requires kIsInteger {
    return Float(Emit(Pick(Opcode::kAdd, Opcode::kIToF, Opcode::kUToF), {&a}));
  }
  friend Int ToInt(const Value& a) requires kIsFloat { return Int(Emit(Opcode::kFToI, {&a})); }
  friend UInt ToUInt(const Value& a) requires kIsFloat { return UInt(Emit(Opcode::kFToU, {&a})); }
  // Floats of 16 bits, in the low half of each word.
  friend UInt ToHalf(const Value& a) requires kIsFloat {
    return UInt(Emit(Opcode::kF32ToF16, {&a}));
  }
  friend Float FromHalf(const Value& a) requires std::is_same_v<T, uint32_t> {
    return Float(Emit(Opcode::kF16ToF32, {&a}));
  }
  // The same bits read as another type.
  friend Float AsFloat(const Value& a) { return Float(a.AsBits()); }
  friend Int AsInt(const Value& a) { return Int(a.AsBits()); }
  friend UInt AsUInt(const Value& a) { return UInt(a.AsBits()); }

  friend Value Any(const Value& a) requires kIsBool { return Value(EmitReduced(Opcode::kOr, a)); }
  friend Value All(const Value& a) requires kIsBool { return Value(EmitReduced(Opcode::kAnd, a)); }

 private:
  static constexpr uint32_t Bits(T value) {
    if constexpr (kIsBool) {
      return value ? 0xFFFFFFFF : 0;
    } else {
      return std::bit_cast<uint32_t>(value);
    }
  }
  static constexpr Opcode Pick(Opcode for_float, Opcode for_int, Opcode for_uint) {
    return kIsFloat ? for_float : std::is_same_v<T, int32_t> ? for_int : for_uint;
  }
};

// A value that can be assigned: wholly, or the components that the call operator names.
template <typename T>
class Variable : public Value<T> {
 public:
  explicit Variable(Expression&& expression) : Value<T>(std::move(expression)) {}
  Variable(const Variable&) = default;

  Variable& operator=(const Value<T>& value) {
    this->Assign(value);
    return *this;
  }
  Variable& operator=(const Variable& value) {
    this->Assign(value);
    return *this;
  }
  Variable& operator=(Value<T>&& value) {
    this->AssignTemporary(value);
    return *this;
  }
  Variable& operator+=(const Value<T>& value) { return *this = *this + value; }
  Variable& operator*=(const Value<T>& value) { return *this = *this * value; }
  Variable& operator|=(const Value<T>& value) { return *this = *this | value; }
  Variable& operator&=(const Value<T>& value) { return *this = *this & value; }

  Variable operator()(Components components) const { return Variable(this->Select(components)); }
  Variable x() const { return (*this)("x"); }
  Variable y() const { return (*this)("y"); }
  Variable z() const { return (*this)("z"); }
  Variable w() const { return (*this)("w"); }
};

// An input or output as the neighbouring stage knows it. Names that begin with "SV_" carry their
// meaning.
struct Semantic {
  std::string_view name;
  uint32_t index = 0;
  uint32_t size = 4;             // Components.
  uint32_t first_component = 0;  // Above 0: in the register of the element before.
  std::optional<InterpolationMode> interpolation = {};  // Linear, or constant for integers.
};

struct Sampler {
  uint32_t id;
  uint32_t register_index;
};

// Elements of equal type, each in a vector of its own, picked by a number known now or later.
template <typename T>
class Array {
 public:
  Array(ShaderWriter& writer, const Src& first, uint32_t size)
      : writer_(writer), first_(first), size_(size) {}
  Value<T> operator[](uint32_t index) const;
  Value<T> operator[](const UInt& index) const;

 private:
  ShaderWriter& writer_;
  Src first_;
  uint32_t size_;
};

class ConstantBuffer {
 public:
  // Constants lie one after the other, none across the border of a 16-byte vector.
  template <typename T>
  Value<T> Add(std::string_view name, uint32_t size = 1);
  template <typename T>
  Array<T> AddArray(std::string_view name, uint32_t size, uint32_t elements);
  // Where the buffer's layout is given. Without a name the constant is read but not described.
  template <typename T>
  Value<T> At(uint32_t byte_offset, std::string_view name, uint32_t size = 1);

 private:
  friend class ShaderWriter;
  ConstantBuffer(ShaderWriter& writer, uint32_t id) : writer_(writer), id_(id) {}

  ShaderWriter& writer_;
  uint32_t id_;
};

// A resource of typed elements. Coordinates have as many components as the resource has dimensions.
template <typename T>
class Texture {
 public:
  Value<T> Sample(const Sampler& sampler, const Float& coordinates, const Float& lod = 0.0f) const;
  // With the change of the coordinates from one pixel to the next, right and down.
  Value<T> SampleGradient(const Sampler& sampler, const Float& coordinates, const Float& x_gradient,
                          const Float& y_gradient) const;
  Value<T> Load(const UInt& coordinates, const UInt& mip = 0) const;
  Value<T> LoadSample(const UInt& coordinates, const UInt& sample) const;

 private:
  friend class ShaderWriter;
  Texture(ShaderWriter& writer, uint32_t id) : writer_(writer), id_(id) {}

  ShaderWriter& writer_;
  uint32_t id_;
};

// An unordered access view of typed elements, or of a texture's texels: those have two coordinates.
template <typename T>
class TypedBuffer {
 public:
  Value<T> Load(const UInt& element) const;
  void Store(const UInt& element, const Value<T>& value) const;

 private:
  friend class ShaderWriter;
  TypedBuffer(ShaderWriter& writer, uint32_t id) : writer_(writer), id_(id) {}

  ShaderWriter& writer_;
  uint32_t id_;
};

// Bytes addressed in whole words, read-only or not.
class RawBuffer {
 public:
  UInt Load(const UInt& byte_address, uint32_t words = 1) const;
  void Store(const UInt& byte_address, const UInt& value) const;

 private:
  friend class ShaderWriter;
  RawBuffer(ShaderWriter& writer, uint32_t id, bool is_writable)
      : writer_(writer), id_(id), is_writable_(is_writable) {}

  ShaderWriter& writer_;
  uint32_t id_;
  bool is_writable_;
};

class ShaderWriter {
 public:
  // Pixel, vertex, geometry or compute.
  explicit ShaderWriter(ProgramType type);
  ShaderWriter(const ShaderWriter&) = delete;
  ShaderWriter& operator=(const ShaderWriter&) = delete;

  // Inputs and outputs take registers in the order in which they are named here.
  template <typename T>
  Value<T> Input(const Semantic& semantic) {
    return Value<T>(AddInput(semantic, ComponentTypeOf<T>(), 0));
  }
  // The input of one vertex of a geometry shader's primitive; name the vertices in order.
  template <typename T>
  std::vector<Value<T>> VertexInputs(const Semantic& semantic) {
    std::vector<Value<T>> values;
    for (uint32_t vertex = 0; vertex < interface_.primitives.vertex_count(); ++vertex) {
      values.push_back(Value<T>(AddInput(semantic, ComponentTypeOf<T>(), vertex)));
    }
    return values;
  }
  template <typename T>
  Variable<T> Output(const Semantic& semantic) {
    return Variable<T>(AddOutput(semantic, ComponentTypeOf<T>()));
  }

  // Resources, all in register space 0.
  ConstantBuffer Constants(std::string_view name, uint32_t register_index);
  dxbc::Sampler Sampler(std::string_view name, uint32_t register_index);
  template <typename T>
  Texture<T> Resource(std::string_view name, ResourceDimension dimension, uint32_t register_index,
                      uint32_t components = 4) {
    return {*this, AddTexture(name, dimension, register_index, ReturnTypeOf<T>(), components)};
  }
  template <typename T>
  Texture<T> Texture2D(std::string_view name, uint32_t register_index, uint32_t components = 4) {
    return Resource<T>(name, ResourceDimension::kTexture2D, register_index, components);
  }
  template <typename T>
  TypedBuffer<T> WritableBuffer(std::string_view name, uint32_t register_index,
                                uint32_t components = 1) {
    return {*this, AddUav(name, ResourceDimension::kBuffer, register_index, ReturnTypeOf<T>(),
                          components)};
  }
  template <typename T>
  TypedBuffer<T> WritableTexture2D(std::string_view name, uint32_t register_index,
                                   uint32_t components = 4) {
    return {*this, AddUav(name, ResourceDimension::kTexture2D, register_index, ReturnTypeOf<T>(),
                          components)};
  }
  RawBuffer ReadOnlyBytes(std::string_view name, uint32_t register_index);
  RawBuffer WritableBytes(std::string_view name, uint32_t register_index);
  // Constants inside the shader's code, one vector for each.
  template <typename T>
  Array<T> Table(std::span<const T> values) {
    const uint32_t first = static_cast<uint32_t>(interface_.immediate_constants.size() / 4);
    for (const T value : values) {
      interface_.immediate_constants.insert(interface_.immediate_constants.end(),
                                            {std::bit_cast<uint32_t>(value), 0, 0, 0});
    }
    return Array<T>(*this, Src::ImmediateConstantBuffer(first), 1);
  }

  // A new variable that begins with the value.
  template <typename T>
  Variable<T> Var(Value<T> value) {
    return Variable<T>(NewVariable(value));
  }

  template <typename Then>
  void If(const Bool& condition, Then&& then) {
    BeginIf(condition);
    then();
    assembler_.OpEndIf();
  }
  template <typename Then, typename Else>
  void If(const Bool& condition, Then&& then, Else&& otherwise) {
    BeginIf(condition);
    then();
    assembler_.OpElse();
    otherwise();
    assembler_.OpEndIf();
  }
  // Runs the body until it breaks.
  template <typename Body>
  void Loop(Body&& body) {
    assembler_.OpLoop();
    body();
    assembler_.OpEndLoop();
  }
  void Break() { assembler_.OpBreak(); }
  void BreakIf(const Bool& condition) {
    If(condition, [this] { Break(); });
  }
  void Return() { assembler_.OpRet(); }
  void ReturnIf(const Bool& condition);
  void DiscardIf(const Bool& condition);

  // Pixel shaders: a bit for each covered sample.
  UInt Coverage() { return ThreadInput(OperandType::kInputCoverageMask, 1); }

  // Compute shaders.
  void SetThreadGroup(uint32_t x, uint32_t y, uint32_t z) { interface_.thread_group = {x, y, z}; }
  UInt ThreadId() { return ThreadInput(OperandType::kInputThreadId); }
  UInt ThreadGroupId() { return ThreadInput(OperandType::kInputThreadGroupId); }
  UInt ThreadIdInGroup() { return ThreadInput(OperandType::kInputThreadIdInGroup); }

  // Geometry shaders; to be set before their inputs are named.
  void SetPrimitives(const ShaderInterface::Primitives& primitives) {
    interface_.primitives = primitives;
  }
  void EmitVertex() { assembler_.OpEmitStream(Dest::Stream(0)); }
  void CutStrip() { assembler_.OpCutStream(Dest::Stream(0)); }

  Assembler& assembler() { return assembler_; }

  // Ends the shader and returns the container. To be called once.
  std::vector<uint8_t> Finish();

 private:
  friend class Expression;
  template <typename T>
  friend class Array;
  template <typename T>
  friend class Texture;
  template <typename T>
  friend class TypedBuffer;
  friend class ConstantBuffer;
  friend class RawBuffer;

  using Element = ShaderInterface::Element;
  using View = ShaderInterface::View;
  // Where the last instruction wrote its one destination, while nothing follows it.
  struct LastResult {
    size_t instruction = 0;
    size_t end = 0;
    int32_t temp = -1;
    uint32_t size = 0;
  };

  template <typename T>
  static constexpr ComponentType ComponentTypeOf() {
    return std::is_same_v<T, float>     ? ComponentType::kFloat32
           : std::is_same_v<T, int32_t> ? ComponentType::kSInt32
                                        : ComponentType::kUInt32;
  }
  template <typename T>
  static constexpr ReturnType ReturnTypeOf() {
    return std::is_same_v<T, float>     ? ReturnType::kFloat
           : std::is_same_v<T, int32_t> ? ReturnType::kSInt
                                        : ReturnType::kUInt;
  }

  Expression AddInput(const Semantic& semantic, ComponentType type, uint32_t vertex);
  Expression AddOutput(const Semantic& semantic, ComponentType type);
  Expression AddConstant(uint32_t buffer, std::optional<uint32_t> byte_offset,
                         std::string_view name, ComponentType type, uint32_t size,
                         uint32_t elements);
  uint32_t AddTexture(std::string_view name, ResourceDimension dimension, uint32_t register_index,
                      ReturnType type, uint32_t components);
  uint32_t AddUav(std::string_view name, ResourceDimension dimension, uint32_t register_index,
                  ReturnType type, uint32_t components);
  UInt ThreadInput(OperandType type, uint32_t size = 3);
  Expression NewVariable(const Expression& value);
  void BeginIf(const Expression& condition);

  // A new temporary register as a value of that many components.
  Expression NewTemp(uint32_t size);
  // The value is the low components of a register that nothing else refers to.
  bool IsUnshared(const Expression& value) const;
  // The last instruction computed just this value, and nothing else refers to it.
  bool IsLastResult(const Expression& value) const;
  void Keep(int32_t temp) { ++temp_uses_[static_cast<size_t>(temp)]; }
  void Release(int32_t temp) { --temp_uses_[static_cast<size_t>(temp)]; }
  void MarkRead(const Src& source, uint32_t size);
  Expression ArrayElement(const Src& first, uint32_t size, const Expression& index);
  Expression SampleTexture(uint32_t id, const dxbc::Sampler& sampler, const Expression& coordinates,
                           const Expression& lod);
  Expression SampleTexture(uint32_t id, const dxbc::Sampler& sampler, const Expression& coordinates,
                           const Expression& x_gradient, const Expression& y_gradient);
  Expression LoadTexture(uint32_t id, const Expression& coordinates, const Expression* mip,
                         const Expression* sample);
  Expression LoadUav(uint32_t id, const Expression& element);
  void StoreUav(uint32_t id, const Expression& element, const Expression& value);

  ShaderInterface interface_;
  std::vector<uint32_t> code_;
  Statistics statistics_{};
  Assembler assembler_;
  LastResult last_result_;

  std::vector<uint32_t> temp_uses_;
  std::vector<Element> thread_inputs_;
};

template <typename T>
Value<T> Array<T>::operator[](uint32_t index) const {
  Src element = first_;
  element.index[element.index_dimension - 1].immediate += index;
  return Value<T>(writer_.ArrayElement(element, size_, UInt(0)));
}
template <typename T>
Value<T> Array<T>::operator[](const UInt& index) const {
  return Value<T>(writer_.ArrayElement(first_, size_, index));
}

template <typename T>
Value<T> ConstantBuffer::Add(std::string_view name, uint32_t size) {
  return Value<T>(
      writer_.AddConstant(id_, std::nullopt, name, ShaderWriter::ComponentTypeOf<T>(), size, 0));
}
template <typename T>
Value<T> ConstantBuffer::At(uint32_t byte_offset, std::string_view name, uint32_t size) {
  return Value<T>(
      writer_.AddConstant(id_, byte_offset, name, ShaderWriter::ComponentTypeOf<T>(), size, 0));
}
template <typename T>
Array<T> ConstantBuffer::AddArray(std::string_view name, uint32_t size, uint32_t elements) {
  return Array<T>(
      writer_,
      writer_
          .AddConstant(id_, std::nullopt, name, ShaderWriter::ComponentTypeOf<T>(), size, elements)
          .source(),
      size);
}

template <typename T>
Value<T> Texture<T>::Sample(const Sampler& sampler, const Float& coordinates,
                            const Float& lod) const {
  return Value<T>(writer_.SampleTexture(id_, sampler, coordinates, lod));
}
template <typename T>
Value<T> Texture<T>::SampleGradient(const Sampler& sampler, const Float& coordinates,
                                    const Float& x_gradient, const Float& y_gradient) const {
  return Value<T>(writer_.SampleTexture(id_, sampler, coordinates, x_gradient, y_gradient));
}
template <typename T>
Value<T> Texture<T>::Load(const UInt& coordinates, const UInt& mip) const {
  return Value<T>(writer_.LoadTexture(id_, coordinates, &mip, nullptr));
}
template <typename T>
Value<T> Texture<T>::LoadSample(const UInt& coordinates, const UInt& sample) const {
  return Value<T>(writer_.LoadTexture(id_, coordinates, nullptr, &sample));
}

template <typename T>
Value<T> TypedBuffer<T>::Load(const UInt& element) const {
  return Value<T>(writer_.LoadUav(id_, element));
}
template <typename T>
void TypedBuffer<T>::Store(const UInt& element, const Value<T>& value) const {
  writer_.StoreUav(id_, element, value);
}

}  // namespace orvane::graphics::dxbc
