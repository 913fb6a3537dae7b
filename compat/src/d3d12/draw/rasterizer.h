// Finds the pixels and samples that a primitive covers, two by two pixels at a time.
//
// A sample on an edge belongs to the triangle whose top or left edge it is. Positions have 1/256 of
// a pixel, and edges are computed exactly.
#pragma once

#include <cstdint>

#include "primitive.h"

namespace compat::d3d12 {

// Samples lie at these distances from a pixel's center, in sixteenths of its side.
// By half the number of samples, which is 1, 2 or 4.
inline constexpr int kSampleX[3][4] = {{0}, {4, -4}, {-2, 6, -6, 2}};
inline constexpr int kSampleY[3][4] = {{0}, {4, -4}, {-6, -2, 2, 6}};

// A bit for each sample of each pixel: four for the upper left one, then the upper right, the lower
// left, the lower right. Fewer samples use the first of the four.
using Coverage = uint16_t;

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
  // Coordinates are even.
  virtual void AddQuad(int x, int y, Coverage coverage) = 0;
};

// Draws the part of the primitive that lies in the tile.
void Rasterize(const Primitive& primitive, int tile_x, int tile_y, uint32_t samples,
               QuadSink& sink);

}  // namespace compat::d3d12
