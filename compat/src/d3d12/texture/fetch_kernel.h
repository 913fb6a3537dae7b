// Fetches texels as they are in memory, whatever they mean. See texels.h.
#pragma once

#include "d3d12/resources/memory.h"
#include "d3d12/shader/vector/vector.h"
#include "view.h"

namespace compat::d3d12 {
inline namespace COMPAT_INSTRUCTION_SET {

using namespace shader;  // NOLINT: vectors

// Of `kSize` bytes. Those shorter than a word are in its lowest bits, with anything above.
template <int kSize>
struct RawTexels {
  static constexpr int kWordCount = kSize < 4 ? 1 : kSize / 4;

  // `read` gives the words with some numbers; `wanted` has a bit for each word of a texel.
  template <typename Read>
  [[gnu::always_inline]] static RawTexels From(Words numbers, uint32_t wanted, Read read) {
    if constexpr (kSize < 4) {
      return {ShiftRight(read(numbers * kSize / 4), numbers * kSize % 4 * 8)};
    } else {
      RawTexels texels;
      for (uint32_t i = 0; i < kWordCount; ++i) {
        const bool is_wanted = kWordCount == 1 || wanted >> i & 1;
        texels.words[i] = is_wanted ? read(numbers * kWordCount + i) : Words{};
      }
      return texels;
    }
  }

  static RawTexels Fetch(const uint8_t* texels, Words numbers, uint32_t wanted = ~0u) {
    return From(numbers, wanted,
                [&](Words words) { return Gather(texels, words, Broadcast(~0u)); });
  }

  Words words[kWordCount];
};

// What some lanes have between them. Right and bottom belong to it.
struct Bounds {
  uint32_t left;
  uint32_t top;
  uint32_t right;
  uint32_t bottom;
};

// Whether all lanes count, and follow each other in one row, as the threads of compute shaders do.
inline bool IsRow(Words columns, Words rows, uint32_t lanes) {
  const Words is_in_place =
      (Words)(columns - kLaneNumbers == columns[0]) & (Words)(rows == rows[0]);
  return (SignBits(is_in_place) & lanes) == LanesOfPart(kAllLanes, 0);
}

template <int kSide>
inline Bounds FindBounds(const Words (&columns)[kSide], const Words (&rows)[kSide],
                         uint32_t lanes) {
  if (kSide == 1 && IsRow(columns[0], rows[0], lanes)) {
    return {columns[0][0], rows[0][0], columns[0][0] + kVectorWidth - 1, rows[0][0]};
  }
  // Both coordinates in one word, and the greatest as the least of their complements.
  typedef uint16_t Halves __attribute__((vector_size(kVectorBytes)));
  const auto least = [](Words a, Words b) {
    return (Words)((Halves)a < (Halves)b ? (Halves)a : (Halves)b);
  };
  const Words first = columns[0] | rows[0] << 16;
  const Words last = columns[kSide - 1] | rows[kSide - 1] << 16;
  const Words idle = ~MaskOf(lanes);
  const Words low = least(first, last) | idle;
  const Words high = least(~first, ~last) | idle;
  // From here on the even lanes look for one corner, the odd lanes for the other.
  const Words is_odd = -(kLaneNumbers & 1);
  Words corners = least(Select(is_odd, high, low),
                        __builtin_shuffle(Select(is_odd, low, high), kLaneNumbers ^ 1));
#pragma GCC unroll 4
  for (uint32_t distance = 2; distance < kVectorWidth; distance *= 2) {
    corners = least(corners, __builtin_shuffle(corners, kLaneNumbers ^ distance));
  }
  return {corners[0] & 0xFFFF, corners[0] >> 16, ~corners[1] & 0xFFFF, ~corners[1] >> 16};
}

// Reads more than is asked for, which other threads may be writing.
[[gnu::no_sanitize_thread]] inline Words ReadVector(const uint8_t* address) {
  typedef uint32_t Unaligned __attribute__((vector_size(kVectorBytes), aligned(1)));
  return *reinterpret_cast<const Unaligned*>(address);
}

// The texels where some columns and rows of a level cross, by row and column.
template <int kSize, int kSide>
struct TexelSquare {
  using Raw = RawTexels<kSize>;

  // A gather costs as much as ten rows that are read whole and shuffled, and neighbouring pixels
  // mostly want neighbouring texels. Vectors of four gain nothing by that.
  static constexpr uint32_t kMostRows = kVectorWidth > 4 ? kVectorWidth* kSide / 2 : 0;
  static constexpr uint32_t kMostColumns = 2 * kVectorBytes / kSize;
  static_assert(kVectorBytes <= LazyMemory::kPadding);

  // All lanes lie within the level, but only `lanes`, at least one, get their texels for sure.
  [[gnu::always_inline]] TexelSquare(const LevelTexels& level, const Words (&columns)[kSide],
                                     const Words (&rows)[kSide], uint32_t lanes, uint32_t wanted) {
    if constexpr (kMostRows > 0) {
      const Bounds bounds = FindBounds(columns, rows, lanes);
      if (bounds.right - bounds.left < kMostColumns && bounds.bottom - bounds.top < kMostRows) {
        ShuffleRows(level, bounds, columns, rows, wanted);
        return;
      }
    }
    for (int y = 0; y < kSide; ++y) {
      for (int x = 0; x < kSide; ++x) {
        at[y][x] = Raw::Fetch(level.texels, rows[y] * level.row_length + columns[x], wanted);
      }
    }
  }

  Raw at[kSide][kSide]{};

 private:
  static constexpr size_t kBytesAhead = 192;
  static constexpr size_t kRowsAhead = 8;

  [[gnu::always_inline]] void ShuffleRows(const LevelTexels& level, const Bounds& bounds,
                                          const Words (&columns)[kSide], const Words (&rows)[kSide],
                                          uint32_t wanted) {
    const size_t row_size = size_t{level.row_length} * kSize;
    const uint8_t* start = level.texels + bounds.top * row_size + bounds.left * kSize;
    // The second vector is only touched where something lies in it.
    const size_t second =
        (bounds.right - bounds.left + 1) * kSize > kVectorBytes ? kVectorBytes : 0;
    for (uint32_t row = bounds.top; row <= bounds.bottom; ++row, start += row_size) {
      // Pixels come in blocks, from left to right and downwards, which the processor does not
      // foresee.
      __builtin_prefetch(start + kBytesAhead);
      __builtin_prefetch(start + kRowsAhead * row_size);
      const Words left = ReadVector(start);
      const Words right = ReadVector(start + second);
      for (int x = 0; x < kSide; ++x) {
        const Raw found = Raw::From(columns[x] - bounds.left, wanted, [&](Words words) {
          return __builtin_shuffle(left, right, words);
        });
        for (int y = 0; y < kSide; ++y) {
          for (int i = 0; i < Raw::kWordCount; ++i) {
            at[y][x].words[i] = rows[y] == row ? found.words[i] : at[y][x].words[i];
          }
        }
      }
    }
  }
};

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::d3d12
