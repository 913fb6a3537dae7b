// How operations on memory find their operands in the code; build_memory.cpp writes them.
//
// This is compiled for several instruction sets: everything is inlined or local to its file.
#pragma once

#include "execution.h"

#include <cstring>

namespace compat::shader {
namespace {

[[gnu::always_inline]] inline Lanes& LanesAt(std::byte* file, uint16_t place) {
  return *reinterpret_cast<Lanes*>(file + size_t{place} * (sizeof(Lanes) / kPlaceScale));
}

[[gnu::always_inline]] inline uint32_t LongWord(const uint16_t* code) {
  uint32_t value;
  std::memcpy(&value, code, sizeof(value));
  return value;
}

// A place and a component for each value that an operation moves.
struct Transfers {
  explicit Transfers(const uint16_t* code) : count(code[0]), pairs(code + 1) {}
  uint16_t Place(int i) const { return pairs[2 * i]; }
  uint16_t Component(int i) const { return pairs[2 * i + 1]; }
  ComponentMask Components() const {
    ComponentMask components = 0;
    for (int i = 0; i < count; ++i) components |= 1u << Component(i);
    return components;
  }

  int count;
  const uint16_t* pairs;
};

struct BufferOperands {
  BufferOperands(const uint16_t* code, std::byte* file, const Execution& execution)
      : view(execution.buffers[code[2]]), addresses(LanesAt(file, code[3])), transfers(code + 4) {}

  const BufferView& view;
  const Lanes& addresses;
  Transfers transfers;
};

struct ConstantOperands {
  ConstantOperands(const uint16_t* code, std::byte* file, const Execution& execution)
      : words(code[2] == Program::kImmediateBuffer
                  ? std::span<const uint32_t>(execution.program->declarations.immediate_constants)
                  : execution.constant_buffers[code[2]]),
        indices(LanesAt(file, code[3])),
        offset(LongWord(code + 4)),
        transfers(code + 6) {}

  std::span<const uint32_t> words;
  const Lanes& indices;
  uint32_t offset;
  Transfers transfers;
};

}  // namespace
}  // namespace compat::shader
