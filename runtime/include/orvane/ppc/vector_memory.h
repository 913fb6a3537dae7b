// Vector loads and stores. The forms for 128 registers and the last-use forms (lvx128, lvxl, ...)
// do the same. Addresses are sums, as in load_store.h.
#pragma once

#include <orvane/ppc/context.h>
#include <tmmintrin.h>

#include <array>
#include <cstdint>

namespace orvane::ppc {

// Controls of the host's byte shuffle, in host order. 0xFF gives a zero byte.
using ShuffleTable = std::array<std::array<uint8_t, 16>, 16>;

template <typename Entry>
constexpr ShuffleTable MakeShuffleTable(Entry entry) {
  ShuffleTable table{};
  for (int row = 0; row < 16; ++row) {
    for (int i = 0; i < 16; ++i) table[row][i] = entry(row, i);
  }
  return table;
}

// Row 0 reverses all bytes: every whole register goes to and from memory through it.
alignas(16) inline constexpr ShuffleTable vmx_load_left_shuffle =
    MakeShuffleTable([](int row, int i) { return i < row ? 0xFF : 15 + row - i; });
alignas(16) inline constexpr ShuffleTable vmx_load_right_shuffle =
    MakeShuffleTable([](int row, int i) { return i < row ? row - 1 - i : 0xFF; });
alignas(16) inline constexpr ShuffleTable vmx_shift_left_control =
    MakeShuffleTable([](int row, int i) { return 15 + row - i; });
alignas(16) inline constexpr ShuffleTable vmx_shift_right_control =
    MakeShuffleTable([](int row, int i) { return 31 - row - i; });

inline __m128i Row(const ShuffleTable& table, int row) {
  return _mm_load_si128(reinterpret_cast<const __m128i*>(table[row].data()));
}

inline volatile __m128i* AlignedBlock(uint8_t* base, uint32_t address) {
  return reinterpret_cast<volatile __m128i*>(HostAddress(base, address & ~15u));
}

// lvx; also lvebx, lvehx and lvewx, which define only the addressed element.
inline Vector lvx(uint8_t* base, uint32_t address) {
  return _mm_shuffle_epi8(*AlignedBlock(base, address), Row(vmx_load_left_shuffle, 0));
}
inline void stvx(uint8_t* base, Vector s, uint32_t address) {
  *AlignedBlock(base, address) = _mm_shuffle_epi8(s, Row(vmx_load_left_shuffle, 0));
}

// The part of an unaligned vector that lies in the block of `address`, from there on ...
inline Vector lvlx(uint8_t* base, uint32_t address) {
  return _mm_shuffle_epi8(*AlignedBlock(base, address), Row(vmx_load_left_shuffle, address & 15));
}
// ... and up to there. An aligned address has no such part, and its block may not exist.
inline Vector lvrx(uint8_t* base, uint32_t address) {
  if ((address & 15) == 0) return _mm_setzero_si128();
  return _mm_shuffle_epi8(*AlignedBlock(base, address), Row(vmx_load_right_shuffle, address & 15));
}
inline void stvlx(uint8_t* base, Vector s, uint32_t address) {
  const int count = 16 - (address & 15);
  for (int i = 0; i < count; ++i) Store(base, address + i, s.Get<uint8_t>(i));
}
inline void stvrx(uint8_t* base, Vector s, uint32_t address) {
  const int count = address & 15;
  for (int i = 0; i < count; ++i) Store(base, address - 1 - i, s.Get<uint8_t>(15 - i));
}

// The element that would lie at `address` if the whole register were stored.
template <typename T>
inline void StoreElement(uint8_t* base, Vector s, uint32_t address) {
  Store(base, address & ~(sizeof(T) - 1), s.Get<T>((address & 15) / sizeof(T)));
}
inline void stvebx(uint8_t* base, Vector s, uint32_t address) {
  StoreElement<uint8_t>(base, s, address);
}
inline void stvehx(uint8_t* base, Vector s, uint32_t address) {
  StoreElement<uint16_t>(base, s, address);
}
inline void stvewx(uint8_t* base, Vector s, uint32_t address) {
  StoreElement<uint32_t>(base, s, address);
}

// Controls for vperm that bring unaligned data into place.
inline Vector lvsl(uint32_t address) { return Row(vmx_shift_left_control, address & 15); }
inline Vector lvsr(uint32_t address) { return Row(vmx_shift_right_control, address & 15); }

}  // namespace orvane::ppc
