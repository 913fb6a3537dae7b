// Operands of shader instructions, named as in the text form of shader code: r# temporaries, v#
// inputs, o# outputs, x# indexable temporaries, cb# constant buffers, t# resources, s# samplers,
// u# unordered access views and l(...) immediate values. Plain values without an owner.
#pragma once

#include <dxbc.h>

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace orvane::graphics::dxbc {

using ::dxbc::ComponentType;
using ::dxbc::FourCc;
using ::dxbc::InterpolationMode;
using ::dxbc::Opcode;
using ::dxbc::OperandType;
using ::dxbc::ProgramType;
using ::dxbc::ResourceDimension;
using ::dxbc::ReturnType;
using ::dxbc::SystemValue;

constexpr uint32_t ComponentFromLetter(char letter) {
  return letter == 'x' ? 0 : letter == 'y' ? 1 : letter == 'z' ? 2 : 3;
}

constexpr uint32_t LowComponents(uint32_t count) {
  return (1u << count) - 1;
}

// Which components are written: bits, x lowest, or their letters as in "xyw".
struct Mask {
  constexpr Mask(uint32_t mask) : bits(mask) {}  // NOLINT: stands for the number itself
  template <size_t size>
  consteval Mask(const char (&letters)[size]) : bits(0) {  // NOLINT
    for (size_t i = 0; i + 1 < size; ++i) bits |= 1u << ComponentFromLetter(letters[i]);
  }
  constexpr operator uint32_t() const { return bits; }  // NOLINT
  uint32_t bits;
};

// Which component each position reads: two bits per position, x lowest, or letters as in "xxyz";
// the last letter stands for the positions after it.
struct Swizzle {
  constexpr Swizzle(uint32_t swizzle) : bits(swizzle) {}  // NOLINT
  template <size_t size>
  consteval Swizzle(const char (&letters)[size]) : bits(0) {  // NOLINT
    for (size_t i = 0; i < 4; ++i) {
      bits |= ComponentFromLetter(letters[i + 1 < size ? i : size - 2]) << (2 * i);
    }
  }
  constexpr operator uint32_t() const { return bits; }  // NOLINT
  constexpr uint32_t operator[](uint32_t position) const { return bits >> (2 * position) & 3; }

  static constexpr Swizzle Replicate(uint32_t component) { return component * 0x55; }
  static constexpr Swizzle Of(uint32_t x, uint32_t y, uint32_t z, uint32_t w) {
    return x | y << 2 | z << 4 | w << 6;
  }
  uint32_t bits;
};

// One index of an operand: a number, a component of a temporary register or the sum of both.
struct Index {
  constexpr Index(uint32_t number = 0) : immediate(number) {}  // NOLINT
  static constexpr Index Relative(uint32_t temp, uint32_t component, uint32_t base = 0) {
    Index index(base);
    index.relative = static_cast<int32_t>(temp * 4 + component);
    return index;
  }
  bool operator==(const Index&) const = default;

  uint32_t immediate;
  int32_t relative = -1;  // Register * 4 + component.
};

struct Operand {
  bool operator==(const Operand&) const = default;

  uint32_t index_words() const;
  // Type, number of indices and how each is represented.
  uint32_t index_token() const;
  uint32_t* WriteIndices(uint32_t* out) const;
  // How many components the operand's token declares: 0, 1 or 4.
  static uint32_t ComponentCount(OperandType type, bool in_declaration);

  OperandType type = OperandType::kNull;
  uint32_t index_dimension = 0;
  std::array<Index, 3> index;

 protected:
  constexpr Operand() = default;
  template <typename... Indices>
  constexpr explicit Operand(OperandType operand_type, Indices... indices)
      : type(operand_type),
        index_dimension(sizeof...(indices)),
        index{static_cast<Index>(indices)...} {}
};

struct Dest : Operand {
  constexpr Dest() = default;

  static constexpr Dest R(uint32_t temp, Mask mask = 0b1111) {
    return Dest(mask, OperandType::kTemp, temp);
  }
  static constexpr Dest V(uint32_t input, Mask mask = 0b1111) {
    return Dest(mask, OperandType::kInput, input);
  }
  // An input that every vertex of the primitive has.
  static constexpr Dest V(uint32_t vertex_count, uint32_t input, Mask mask) {
    return Dest(mask, OperandType::kInput, vertex_count, input);
  }
  static constexpr Dest O(uint32_t output, Mask mask = 0b1111) {
    return Dest(mask, OperandType::kOutput, output);
  }
  static constexpr Dest X(uint32_t array, Index element, Mask mask = 0b1111) {
    return Dest(mask, OperandType::kIndexableTemp, array, element);
  }
  static constexpr Dest U(uint32_t id, Index register_index, Mask mask = 0b1111) {
    return Dest(mask, OperandType::kUnorderedAccessView, id, register_index);
  }
  static constexpr Dest ControlPoint(uint32_t count, uint32_t input, Mask mask) {
    return Dest(mask, OperandType::kInputControlPoint, count, input);
  }
  static constexpr Dest Stream(uint32_t stream) { return Dest(0, OperandType::kStream, stream); }
  // An operand without indices: the depth or coverage output, the domain location, a thread id.
  static constexpr Dest Of(OperandType type, Mask mask = 0b0001) { return Dest(mask, type); }
  static constexpr Dest Null() { return Dest(0, OperandType::kNull); }

  constexpr Dest operator()(Mask mask) const {
    Dest dest = *this;
    dest.write_mask = mask;
    return dest;
  }

  bool operator==(const Dest&) const = default;

  // The components that sources are read for.
  uint32_t effective_mask() const;
  uint32_t length() const { return 1 + index_words(); }
  // Writes length() words and returns where they end.
  uint32_t* Write(uint32_t* out, bool in_declaration = false) const;

  uint32_t write_mask = 0b1111;

 private:
  template <typename... Indices>
  constexpr explicit Dest(Mask mask, OperandType operand_type, Indices... indices)
      : Operand(operand_type, indices...), write_mask(mask) {}
};

struct Src : Operand {
  constexpr Src() = default;

  static constexpr Src R(uint32_t temp, Swizzle swizzle = ::dxbc::kIdentitySwizzle) {
    return Src(swizzle, OperandType::kTemp, temp);
  }
  static constexpr Src V(uint32_t input, Swizzle swizzle = ::dxbc::kIdentitySwizzle) {
    return Src(swizzle, OperandType::kInput, input);
  }
  static constexpr Src V(uint32_t vertex, uint32_t input, Swizzle swizzle) {
    return Src(swizzle, OperandType::kInput, vertex, input);
  }
  static constexpr Src X(uint32_t array, Index element,
                         Swizzle swizzle = ::dxbc::kIdentitySwizzle) {
    return Src(swizzle, OperandType::kIndexableTemp, array, element);
  }
  // In code the third index is the vector, in a declaration the last register.
  static constexpr Src CB(uint32_t id, uint32_t register_index, Index vector,
                          Swizzle swizzle = ::dxbc::kIdentitySwizzle) {
    return Src(swizzle, OperandType::kConstantBuffer, id, register_index, vector);
  }
  static constexpr Src T(uint32_t id, Index register_index,
                         Swizzle swizzle = ::dxbc::kIdentitySwizzle) {
    return Src(swizzle, OperandType::kResource, id, register_index);
  }
  static constexpr Src S(uint32_t id, Index register_index) {
    return Src(::dxbc::kIdentitySwizzle, OperandType::kSampler, id, register_index);
  }
  static constexpr Src U(uint32_t id, Index register_index,
                         Swizzle swizzle = ::dxbc::kIdentitySwizzle) {
    return Src(swizzle, OperandType::kUnorderedAccessView, id, register_index);
  }
  static constexpr Src ControlPoint(uint32_t point, uint32_t input, Swizzle swizzle) {
    return Src(swizzle, OperandType::kInputControlPoint, point, input);
  }
  static constexpr Src ImmediateConstantBuffer(Index vector,
                                               Swizzle swizzle = ::dxbc::kIdentitySwizzle) {
    return Src(swizzle, OperandType::kImmediateConstantBuffer, vector);
  }
  static constexpr Src Of(OperandType type, Swizzle swizzle = ::dxbc::kIdentitySwizzle) {
    return Src(swizzle, type);
  }
  // Registers of a declaration: cb, t, s or u with its id, first and last register.
  static constexpr Src Range(OperandType type, uint32_t id, uint32_t first, uint32_t last) {
    return Src(::dxbc::kIdentitySwizzle, type, id, first, last);
  }

  // One value for every component, or a value for each; what is left out is 0.
  template <typename T>
  static constexpr Src L(T value) {
    return L(value, value, value, value);
  }
  template <typename T>
  static constexpr Src L(T x, std::type_identity_t<T> y, std::type_identity_t<T> z = T(),
                         std::type_identity_t<T> w = T()) {
    static_assert(sizeof(T) == 4, "An immediate value is a float or an integer of 32 bits.");
    Src src(::dxbc::kIdentitySwizzle, OperandType::kImmediate32);
    src.immediate = {std::bit_cast<uint32_t>(x), std::bit_cast<uint32_t>(y),
                     std::bit_cast<uint32_t>(z), std::bit_cast<uint32_t>(w)};
    return src;
  }

  // The operand read through a further swizzle, its modifiers kept.
  constexpr Src operator()(Swizzle outer) const {
    const Swizzle inner = swizzle;
    Src src = *this;
    src.swizzle = Swizzle::Of(inner[outer[0]], inner[outer[1]], inner[outer[2]], inner[outer[3]]);
    return src;
  }
  constexpr Src Select(uint32_t position) const { return (*this)(Swizzle::Replicate(position)); }
  constexpr Src x() const { return Select(0); }
  constexpr Src y() const { return Select(1); }
  constexpr Src z() const { return Select(2); }
  constexpr Src w() const { return Select(3); }

  constexpr Src Abs() const {
    Src src = *this;
    src.abs = true;
    src.negate = false;
    return src;
  }
  constexpr Src operator-() const {
    Src src = *this;
    src.negate = !negate;
    return src;
  }

  bool operator==(const Src&) const = default;

  // `component_mask` names the components that the instruction reads.
  uint32_t length(uint32_t component_mask, bool force_vector = false) const;
  uint32_t* Write(uint32_t* out, bool is_integer, uint32_t component_mask,
                  bool force_vector = false, bool in_declaration = false) const;

  uint32_t swizzle = ::dxbc::kIdentitySwizzle;
  bool abs = false;
  bool negate = false;
  std::array<uint32_t, 4> immediate{};

 private:
  template <typename... Indices>
  constexpr explicit Src(Swizzle source_swizzle, OperandType operand_type, Indices... indices)
      : Operand(operand_type, indices...), swizzle(source_swizzle) {}

  uint32_t ImmediateValue(uint32_t position, bool is_integer) const;
};

// One component of a temporary register, on either side of an instruction:
//
//   const Scalar t(5, 0);
//   assembler.OpIAdd(t, Src::L(1), -t);
struct Scalar {
  constexpr Scalar(uint32_t temp_index, uint32_t component_index)
      : temp(temp_index), component(component_index) {}

  constexpr operator Dest() const { return Dest::R(temp, 1u << component); }              // NOLINT
  constexpr operator Src() const { return Src::R(temp, Swizzle::Replicate(component)); }  // NOLINT
  constexpr Src operator-() const { return -static_cast<Src>(*this); }
  constexpr Src Abs() const { return static_cast<Src>(*this).Abs(); }
  bool operator==(const Scalar&) const = default;
  // The component after it.
  constexpr Scalar Next() const { return {temp, component + 1}; }

  uint32_t temp;
  uint32_t component;
};

}  // namespace orvane::graphics::dxbc
