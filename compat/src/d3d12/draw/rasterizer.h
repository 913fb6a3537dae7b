// Finds the pixels and samples that a primitive covers, two by two pixels at a time.
//
// A sample on an edge belongs to the triangle whose top or left edge it is. Positions have 1/256 of
// a pixel, and edges are computed exactly.
#pragma once

#include <bit>
#include <cstdint>
#include <span>

#include "primitive.h"

namespace compat::d3d12 {

// Samples lie at these distances from a pixel's center, in sixteenths of its side.
// By half the number of samples, which is 1, 2 or 4.
inline constexpr int kSampleX[3][4] = {{0}, {4, -4}, {-2, 6, -6, 2}};
inline constexpr int kSampleY[3][4] = {{0}, {4, -4}, {-6, -2, 2, 6}};

inline constexpr uint32_t kSamplesPerPixel = 4;  // At most.

// Four bits for each sample, of the upper left pixel of a quad, the upper right, the lower left and
// the lower right.
using Coverage = uint32_t;

constexpr uint32_t PixelsOf(Coverage coverage, uint32_t sample) {
  return coverage >> (4 * sample) & 15;
}
// Those of which any sample is covered.
constexpr uint32_t PixelsOf(Coverage coverage) {
  const uint32_t halves = coverage | coverage >> 8;
  return (halves | halves >> 4) & 15;
}
// The first samples of these pixels, as many as are asked for.
constexpr Coverage WholePixels(uint32_t pixels, uint32_t samples = kSamplesPerPixel) {
  return pixels * 0x1111 & ((1u << (4 * samples)) - 1);
}

// Two by two pixels, at even coordinates.
struct alignas(16) Quad {
  int x;
  int y;
  Coverage coverage;
};

// A square of pixels, at multiples of its size, of which every sample is covered.
struct Block {
  static constexpr int kSize = 8;
  static constexpr int kQuadsPerSide = kSize / 2;
  static constexpr int kQuadCount = kQuadsPerSide * kQuadsPerSide;

  // Row by row.
  void ListQuads(uint32_t sample_count, Quad* quads) const {
    // Whole, or the vectors that read them would have to wait for their members.
    typedef int Members __attribute__((vector_size(sizeof(Quad))));
    const Members first = {x, y, static_cast<int>(WholePixels(15, sample_count))};
#pragma GCC unroll 16
    for (int i = 0; i < kQuadCount; ++i) {
      quads[i] = std::bit_cast<Quad>(first + Members{i % kQuadsPerSide * 2, i / kQuadsPerSide * 2});
    }
  }

  int x;
  int y;
};

// How much the second and third vertex weigh at a pixel's center, as planes over the screen.
struct Weights {
  // At the origin, and the change per pixel to the right and down.
  float second[3];
  float third[3];
  int origin_x;
  int origin_y;
};

Weights FindWeights(const Primitive& primitive, int tile_x, int tile_y);

class QuadSink {
 public:
  virtual ~QuadSink() = default;
  // All that a primitive covers of a tile. No pixel comes twice.
  virtual void Add(std::span<const Quad> quads, std::span<const Block> blocks = {}) = 0;
};

// The pixels of the tile that the primitive may cover.
inline Area AreaInTile(const Primitive& primitive, int tile_x, int tile_y) {
  const int left = tile_x << kTileSizeLog2;
  const int top = tile_y << kTileSizeLog2;
  return primitive.bounds.Intersection({left, top, left + kTileSize, top + kTileSize});
}

// Draws the part of the primitive that lies in the tile.
void Rasterize(const Primitive& primitive, int tile_x, int tile_y, uint32_t samples,
               QuadSink& sink);

}  // namespace compat::d3d12
