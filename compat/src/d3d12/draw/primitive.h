// A point, line or triangle on the screen.
#pragma once

#include <cstdint>

#include "draw_call.h"

namespace compat::d3d12 {

// Positions on the screen are in 1/256 of a pixel.
inline constexpr int kSubpixels = 256;

// The screen is worked on in squares, each by one thread at a time.
inline constexpr int kTileSizeLog2 = 6;
inline constexpr int kTileSize = 1 << kTileSizeLog2;

struct Primitive {
  enum class Kind : uint8_t { kTriangle, kLine, kPoint };

  Kind kind = Kind::kTriangle;
  bool is_front = true;
  bool has_perspective = false;
  // Triangles are clockwise, whatever they were.
  int32_t x[3]{};
  int32_t y[3]{};
  float z[3]{};
  float inverse_w[3]{};
  const float* vertices[3]{};        // Their records.
  const float* provoking = nullptr;  // The record that constant values come from.
  Area bounds;                       // The pixels that it may cover.
};

// What one part of a draw leaves for the rasteriser.
struct PrimitiveChunk {
  const Primitive* primitives = nullptr;
  // The tiles they touch, and for each of them, row by row, the numbers of its primitives in their
  // order: from its entry here up to the next one's.
  Area tiles;
  const uint32_t* first_entries = nullptr;
  const uint32_t* entries = nullptr;

  std::span<const uint32_t> At(int tile_x, int tile_y) const {
    if (!tiles.Contains(tile_x, tile_y)) return {};
    const int index = (tile_y - tiles.top) * (tiles.right - tiles.left) + tile_x - tiles.left;
    return {entries + first_entries[index], entries + first_entries[index + 1]};
  }
};

}  // namespace compat::d3d12
