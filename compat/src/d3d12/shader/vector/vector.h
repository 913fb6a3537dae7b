// The widest vectors of the instruction set that a file is compiled for, under the same names:
// sixteen values with AVX-512, eight with AVX2, four with SSE4.1. All give the same results, bit
// for bit. The lanes of a shader are worked on in parts of that width.
//
// Everything here is in a namespace of the instruction set's own. Without it the linker could hand
// code for the newer processor to the older one.
#pragma once

#include <immintrin.h>

#include <cstddef>
#include <cstdint>
#include <utility>

#include "d3d12/shader/lanes.h"

#if defined(__AVX512F__)
#define COMPAT_INSTRUCTION_SET avx512
#define COMPAT_VECTOR_BYTES 64
#define COMPAT_VECTOR_OPERATIONS "vector_avx512.h"
#elif defined(__AVX2__)
#define COMPAT_INSTRUCTION_SET avx2
#define COMPAT_VECTOR_BYTES 32
#define COMPAT_VECTOR_OPERATIONS "vector_avx2.h"
#else
#define COMPAT_INSTRUCTION_SET sse41
#define COMPAT_VECTOR_BYTES 16
#define COMPAT_VECTOR_OPERATIONS "vector_sse41.h"
#endif

namespace compat::shader {
inline namespace COMPAT_INSTRUCTION_SET {

constexpr int kVectorBytes = COMPAT_VECTOR_BYTES;
constexpr int kVectorWidth = kVectorBytes / 4;
constexpr int kParts = kLaneCount / kVectorWidth;

typedef float Floats __attribute__((vector_size(kVectorBytes)));
typedef int32_t Ints __attribute__((vector_size(kVectorBytes)));
typedef uint32_t Words __attribute__((vector_size(kVectorBytes)));

inline Words Broadcast(uint32_t value) {
  return value - Words{};
}
inline Floats Broadcast(float value) {
  return value - Floats{};
}

inline constexpr float kTwoTo31 = 2147483648.0f;
inline constexpr float kTwoTo32 = 4294967296.0f;

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::shader

#include COMPAT_VECTOR_OPERATIONS

namespace compat::shader {
inline namespace COMPAT_INSTRUCTION_SET {

template <uint32_t... kLanes>
constexpr Words MakeWords(std::integer_sequence<uint32_t, kLanes...>) {
  return Words{kLanes...};
}
constexpr Words kLaneNumbers = MakeWords(std::make_integer_sequence<uint32_t, kVectorWidth>());

template <typename T>
inline T Load(const Lanes& lanes, int part) {
  return reinterpret_cast<const T*>(lanes.words)[part];
}
template <typename T>
inline void Store(Lanes& lanes, int part, T value) {
  reinterpret_cast<T*>(lanes.words)[part] = value;
}
inline Floats Choose(Words mask, Floats yes, Floats no) {
  return (Floats)Select(mask, (Words)yes, (Words)no);
}

// The opposite of SignBits: all ones in the lanes whose bit is set.
inline Words MaskOf(uint32_t lanes) {
  return (Words)((Broadcast(lanes) & Broadcast(1u) << kLaneNumbers) != 0);
}

// A bit for each lane of one part.
inline uint32_t LanesOfPart(LaneMask lanes, int part) {
  return static_cast<uint32_t>(lanes >> (part * kVectorWidth)) & ((1u << kVectorWidth) - 1);
}

// From the part of the first lane to that of the last: few lanes take little time.
template <typename Function>
[[gnu::always_inline]] inline void ForEachPart(LaneMask lanes, Function function) {
  if (!lanes) return;
  unsigned part = static_cast<unsigned>(__builtin_ctzll(lanes)) / kVectorWidth;
  lanes >>= part * kVectorWidth;
  do {
    function(static_cast<int>(part++));
  } while (lanes >>= kVectorWidth);
}

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::shader
