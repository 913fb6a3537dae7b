/*
 * Searches guest index arrays for a reset index and writes rewritten copies of them, using vector
 * compares and shuffles in place of branches. Each kernel hands Walk one lambda for a single index
 * and one for an aligned vector. Both have to treat an index alike, because the address of the
 * source decides which of them sees it. Nothing is kept between calls.
 */
#include "index_kernels.h"

#include <smmintrin.h>

namespace orvane::graphics::index_kernels {
namespace {

// Gives the positions of single indices to one function, and those of aligned vectors, with their
// contents, to the other.
template <typename Index, typename One, typename Many>
void Walk(std::span<const Index> indices, One one, Many many) {
  constexpr size_t kLanes = sizeof(__m128i) / sizeof(Index);
  const Index* const source = indices.data();
  size_t i = 0;
  // Single steps lead up to a 16-byte boundary, which _mm_load_si128 requires. Twenty 16-bit
  // indices at an address ending in 0xA go as three singles, two vectors up to position 19 and one
  // last single.
  for (; i < indices.size() && reinterpret_cast<uintptr_t>(source + i) % sizeof(__m128i); ++i) {
    one(i, source[i]);
  }
  // A whole number of vectors from i, so that the loop below meets this end exactly. It equals i
  // when fewer than kLanes indices are left.
  const size_t vectors_end = i + (indices.size() - i) / kLanes * kLanes;
#pragma GCC unroll 2
  for (; i != vectors_end; i += kLanes) {
    many(i, _mm_load_si128(reinterpret_cast<const __m128i*>(source + i)));
  }
  for (; i < indices.size(); ++i) one(i, source[i]);
}

// Only the source is aligned by Walk; the output may lie anywhere, hence the unaligned store.
void Store(void* output, __m128i indices) {
  _mm_storeu_si128(static_cast<__m128i*>(output), indices);
}
__m128i Repeat(uint16_t value) {
  return _mm_set1_epi16(static_cast<int16_t>(value));
}
__m128i Repeat(uint32_t value) {
  return _mm_set1_epi32(static_cast<int32_t>(value));
}
bool IsAny(__m128i lanes) {
  return _mm_movemask_epi8(lanes) != 0;
}

// The byte shuffle that swaps four words.
__m128i ShuffleOf(xenos::Endian swap) {
  // Each byte of 0x03020100 names its own position, so swapping it gives the shuffle for the first
  // word. A full reversal gives 0x00010203, and adding 0x04040404 makes that 0x04050607 for the
  // second word.
  return _mm_add_epi32(Repeat(xenos::SwapWord(0x03020100, swap)),
                       _mm_setr_epi32(0, 0x04040404, 0x08080808, 0x0C0C0C0C));
}

}  // namespace

Occurrences Scan(std::span<const uint16_t> indices, uint16_t reset_index) {
  Occurrences found;
  const __m128i reset = Repeat(reset_index);
  __m128i are_reset{}, largest{};
  Walk(
      indices,
      [&](size_t, uint16_t index) {
        found.reset_index |= index == reset_index;
        found.all_ones |= index == UINT16_MAX;
      },
      [&](size_t, __m128i lanes) {
        are_reset |= _mm_cmpeq_epi16(lanes, reset);
        // No unsigned 16-bit value exceeds 0xFFFF, so the maximum shows after the loop whether it
        // occurred, without a second compare per vector.
        largest = _mm_max_epu16(largest, lanes);
      });
  found.reset_index |= IsAny(are_reset);
  found.all_ones |= IsAny(_mm_cmpeq_epi16(largest, Repeat(uint16_t{UINT16_MAX})));
  return found;
}

bool Contains(std::span<const uint32_t> indices, uint32_t mask, uint32_t reset_index) {
  bool found = false;
  const __m128i masks = Repeat(mask), reset = Repeat(reset_index);
  __m128i are_reset{};
  Walk(
      indices, [&](size_t, uint32_t index) { found |= (index & mask) == reset_index; },
      [&](size_t, __m128i lanes) { are_reset |= _mm_cmpeq_epi32(lanes & masks, reset); });
  return found || IsAny(are_reset);
}

void ReplaceReset(uint16_t* output, std::span<const uint16_t> indices, uint16_t reset_index) {
  const __m128i reset = Repeat(reset_index);
  Walk(
      indices,
      [=](size_t i, uint16_t index) { output[i] = index == reset_index ? UINT16_MAX : index; },
      [=](size_t i, __m128i lanes) { Store(output + i, lanes | _mm_cmpeq_epi16(lanes, reset)); });
}

void ReplaceReset(uint32_t* output, std::span<const uint16_t> indices, uint16_t reset_index) {
  const __m128i reset = Repeat(reset_index);
  Walk(
      indices,
      [=](size_t i, uint16_t index) { output[i] = index == reset_index ? UINT32_MAX : index; },
      [=](size_t i, __m128i lanes) {
        // The compare supplies the upper halves: the reset index becomes 0xFFFF in both halves,
        // while any other index gets a zero upper half. An ordinary 0xFFFF thus widens to
        // 0x0000FFFF and remains a vertex.
        const __m128i high = _mm_cmpeq_epi16(lanes, reset), low = lanes | high;
        Store(output + i, _mm_unpacklo_epi16(low, high));
        Store(output + i + 4, _mm_unpackhi_epi16(low, high));
      });
}

void ReplaceReset(uint32_t* output, std::span<const uint32_t> indices, uint32_t mask,
                  uint32_t reset_index, xenos::Endian swap) {
  const __m128i masks = Repeat(mask), reset = Repeat(reset_index), shuffle = ShuffleOf(swap);
  Walk(
      indices,
      [=](size_t i, uint32_t index) {
        index &= mask;
        output[i] = index == reset_index ? UINT32_MAX : xenos::SwapWord(index, swap);
      },
      [=](size_t i, __m128i lanes) {
        lanes &= masks;
        // The compare takes the masked lanes before their bytes are shuffled, and its all ones
        // then override the shuffled value.
        Store(output + i, _mm_shuffle_epi8(lanes, shuffle) | _mm_cmpeq_epi32(lanes, reset));
      });
}

void MaskAndSwap(uint32_t* output, std::span<const uint32_t> indices, uint32_t mask,
                 xenos::Endian swap) {
  const __m128i masks = Repeat(mask), shuffle = ShuffleOf(swap);
  Walk(
      indices, [=](size_t i, uint32_t index) { output[i] = xenos::SwapWord(index & mask, swap); },
      [=](size_t i, __m128i lanes) {
        Store(output + i, _mm_shuffle_epi8(lanes & masks, shuffle));
      });
}

}  // namespace orvane::graphics::index_kernels
