// Loads and moves of whole vectors. Everything else about memory is the same for all processors and
// is in memory_operations.cpp, as do the rarer kinds of loads.
#pragma once

#include "engine.h"
#include "memory_operands.h"

namespace compat::shader {
inline namespace COMPAT_INSTRUCTION_SET {
namespace memory {

// Lanes of a touched part are overwritten even if they are not in `lanes`; Copy, in contrast,
// keeps them.
inline void Fill(Lanes& target, uint32_t value, LaneMask lanes) {
  ForEachPart(lanes, [&](int part) { Store(target, part, Broadcast(value)); });
  LeaveVectors();
}

inline void Copy(Lanes& target, const Lanes& source, LaneMask lanes) {
  // With all lanes there is nothing of the target to keep, so it need not be read.
  if (lanes == kAllLanes) {
    for (int part = 0; part < kParts; ++part) Store(target, part, Load<Words>(source, part));
  } else {
    ForEachPart(lanes, [&](int part) {
      const Words mask = MaskOf(LanesOfPart(lanes, part));
      Store(target, part, Select(mask, Load<Words>(source, part), Load<Words>(target, part)));
    });
  }
  LeaveVectors();
}

inline void Add(Lanes& target, const Lanes& source, uint32_t value) {
  for (int part = 0; part < kParts; ++part) Store(target, part, Load<Words>(source, part) + value);
  LeaveVectors();
}

// Wraps an operation that is compiled once for all processors as a handler, leaving the vectors
// before it runs.
template <void (*kRun)(const uint16_t*, std::byte*, Execution&)>
inline const uint16_t* Call(COMPAT_SHADER_HANDLER) {
  LeaveVectors();
  kRun(code, file, *execution);
  // The second word is the length of the instruction.
  COMPAT_SHADER_NEXT(code + code[1]);
}

// The word `component` after the one with each number; 0 past the last of `count`.
inline Words LoadWords(const uint8_t* words, uint32_t count, Words numbers, uint32_t component) {
  // Otherwise count - 1 would wrap to the greatest number and let every number through.
  if (count == 0) return Words{};
  // The sum must not wrap, or a number far outside would come back into range. Callers see to
  // that: raw addresses are shifted right, constants are capped, and typed loads come here with
  // component 0 only.
  numbers += component;
  // The minimum equals the number just when it is below `count`: of 4 words, 3 stays 3 and is
  // read, while 4 becomes 3 and gives 0.
  return Gather(words, numbers, (Words)(MinUnsigned(numbers, Broadcast(count - 1)) == numbers));
}

// The numbers are read first: they may be in one of the targets.
template <bool kAllLanes, typename Numbers>
inline void LoadAll(std::byte* file, LaneMask lanes, const uint8_t* words, uint32_t count,
                    const Transfers& transfers, Numbers numbers) {
  ForEachPart(lanes, [&](int part) {
    const Words first = numbers(part);
    for (int i = 0; i < transfers.count; ++i) {
      Store<kAllLanes>(file, transfers.Place(i), part,
                       LoadWords(words, count, first, transfers.Component(i)));
    }
  });
}

template <bool kAllLanes>
inline const uint16_t* LoadRaw(COMPAT_SHADER_HANDLER) {
  // Addresses count bytes, so 20 is word 5; the lowest two bits are dropped.
  const BufferOperands operands(code, file, *execution);
  LoadAll<kAllLanes>(file, execution->running, operands.view.data, operands.view.size / 4,
                     operands.transfers,
                     [&](int part) { return At<Words>(file, code[3], part) >> 2; });
  COMPAT_SHADER_NEXT(code + code[1]);
}

template <bool kAllLanes>
inline const uint16_t* LoadTyped(COMPAT_SHADER_HANDLER) {
  const BufferOperands operands(code, file, *execution);
  // Only elements of one plain word, of which the first component is wanted, can be gathered
  // directly. The rest goes to the general operation, which decodes the instruction again.
  const bool is_word = operands.view.element_size == 4 && !operands.view.load &&
                       operands.transfers.count == 1 && operands.transfers.Component(0) == 0;
  if (!is_word) return Call<shader::LoadTyped>(code, file, execution, handlers);
  const uint32_t count = operands.view.size / 4;
  LoadAll<kAllLanes>(file, execution->running, operands.view.data, count, operands.transfers,
                     [&](int part) { return At<Words>(file, code[3], part); });
  COMPAT_SHADER_NEXT(code + code[1]);
}

template <bool kAllLanes>
inline const uint16_t* LoadConstant(COMPAT_SHADER_HANDLER) {
  const ConstantOperands operands(code, file, *execution);
  const auto* words = reinterpret_cast<const uint8_t*>(operands.words.data());
  const auto count = static_cast<uint32_t>(operands.words.size());
  const uint32_t offset = operands.offset;
  LoadAll<kAllLanes>(file, execution->running, words, count, operands.transfers, [&](int part) {
    // The cap comes before the multiplication, which could wrap: vector 0x40000000 would turn into
    // word 0. Capped, it is word 16384, past the end of the largest buffer, and reads as 0.
    return MinUnsigned(At<Words>(file, code[3], part) + offset, Broadcast(kMaxVectors)) * 4;
  });
  COMPAT_SHADER_NEXT(code + code[1]);
}

}  // namespace memory
}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::shader
