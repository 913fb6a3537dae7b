#include "rasterizer.h"

#include <immintrin.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>

namespace compat::d3d12 {
namespace {

constexpr int kBlockSize = Block::kSize;
constexpr int kQuadsPerSide = Block::kQuadsPerSide;

// A bit for each pixel of a block: quad by quad, and the quads row by row.
using BlockPixels = uint64_t;

// By the number of a column, or of a row: the pixels before it.
constexpr std::array<BlockPixels, kBlockSize + 1> PixelsBefore(bool is_row) {
  std::array<BlockPixels, kBlockSize + 1> before{};
  for (int bit = 0; bit < kBlockSize * kBlockSize; ++bit) {
    const int quad = bit / 4;
    const int place =
        is_row ? quad / kQuadsPerSide * 2 + bit / 2 % 2 : quad % kQuadsPerSide * 2 + bit % 2;
    for (int i = place + 1; i <= kBlockSize; ++i) before[i] |= BlockPixels{1} << bit;
  }
  return before;
}

// The pixels of the block at that place that lie within the area.
BlockPixels PixelsWithin(const Area& area, int x, int y) {
  static constexpr auto kColumns = PixelsBefore(false);
  static constexpr auto kRows = PixelsBefore(true);
  return kColumns[std::min(area.right - x, kBlockSize)] & ~kColumns[std::max(area.left - x, 0)] &
         kRows[std::min(area.bottom - y, kBlockSize)] & ~kRows[std::max(area.top - y, 0)];
}

// A side of a triangle as a function of the pixel: positive inside, and 0 or more on it if the
// pixel belongs to the triangle then. Its values are those of exact arithmetic, rounded down to
// multiples of 256, which changes no sign.
struct Edge {
  int32_t x_step;
  int32_t y_step;
  int32_t origin[4];  // For each sample of the tile's first pixel.
  int32_t lowest;     // Of those.
  int32_t highest;
};

Edge MakeEdge(const Primitive& triangle, int from, int to, int left, int top, uint32_t samples) {
  // Beyond it the sign is the same in all of the tile.
  constexpr int64_t kLimit = 1 << 30;
  const int32_t dx = triangle.x[to] - triangle.x[from];
  const int32_t dy = triangle.y[to] - triangle.y[from];
  const bool is_top_or_left = dy < 0 || (dy == 0 && dx > 0);
  Edge edge;
  edge.x_step = -dy;
  edge.y_step = dx;
  edge.lowest = kLimit;
  edge.highest = -kLimit;
  for (uint32_t i = 0; i < samples; ++i) {
    const int sample_x = kSampleX[samples / 2][i] * kSubpixels / 16;
    const int sample_y = kSampleY[samples / 2][i] * kSubpixels / 16;
    const int64_t x = left * kSubpixels + kSubpixels / 2 + sample_x - triangle.x[from];
    const int64_t y = top * kSubpixels + kSubpixels / 2 + sample_y - triangle.y[from];
    const int64_t value = x * -dy + y * dx - (is_top_or_left ? 0 : 1);
    edge.origin[i] = static_cast<int32_t>(std::clamp(value >> 8, -kLimit, kLimit));
    edge.lowest = std::min(edge.lowest, edge.origin[i]);
    edge.highest = std::max(edge.highest, edge.origin[i]);
  }
  return edge;
}

// The pixels of a block where all sides are positive, which have these values at its first pixel.
BlockPixels PixelsInside(const Edge* edges, const int32_t* values) {
  __m128i quads[3];
  __m128i right[3];
  __m128i down[3];
  for (int i = 0; i < 3; ++i) {
    const int32_t x_step = edges[i].x_step;
    const int32_t y_step = edges[i].y_step;
    quads[i] = _mm_add_epi32(_mm_set1_epi32(values[i]),
                             _mm_setr_epi32(0, x_step, y_step, x_step + y_step));
    right[i] = _mm_set1_epi32(2 * x_step);
    down[i] = _mm_set1_epi32(2 * y_step - (kBlockSize - 2) * x_step);
  }
  BlockPixels outside = 0;
#pragma GCC unroll 4
  for (int row = 0; row < kQuadsPerSide; ++row) {
    __m128i signs[kQuadsPerSide];
#pragma GCC unroll 4
    for (int column = 0; column < kQuadsPerSide; ++column) {
      signs[column] = _mm_or_si128(_mm_or_si128(quads[0], quads[1]), quads[2]);
#pragma GCC unroll 3
      for (int i = 0; i < 3; ++i) {
        quads[i] = _mm_add_epi32(quads[i], column + 1 < kQuadsPerSide ? right[i] : down[i]);
      }
    }
    // Packing keeps the signs.
    const __m128i bytes =
        _mm_packs_epi16(_mm_packs_epi32(signs[0], signs[1]), _mm_packs_epi32(signs[2], signs[3]));
    outside |= static_cast<BlockPixels>(_mm_movemask_epi8(bytes)) << (row * 4 * kQuadsPerSide);
  }
  return ~outside;
}

// Lists the quads of a block in which any sample is covered; `covered` has a mask per sample.
// Returns the end of the list.
template <uint32_t kSamples>
Quad* ListQuads(const BlockPixels* covered, int x, int y, Quad* list) {
  constexpr BlockPixels kFirstPixels = ~BlockPixels{0} / 15;
  BlockPixels quads = 0;
  for (uint32_t i = 0; i < kSamples; ++i) quads |= covered[i];
  quads |= quads >> 2;
  quads |= quads >> 1;
  for (quads &= kFirstPixels; quads; quads &= quads - 1) {
    const auto first = static_cast<unsigned>(std::countr_zero(quads));
    Coverage coverage = 0;
    for (uint32_t i = 0; i < kSamples; ++i) coverage |= (covered[i] >> first & 15) << (4 * i);
    const unsigned quad = first / 4;
    *list++ = {x + static_cast<int>(quad % kQuadsPerSide * 2),
               y + static_cast<int>(quad / kQuadsPerSide * 2), coverage};
  }
  return list;
}

template <uint32_t kSamples>
void RasterizeTriangle(const Primitive& triangle, const Area& area, int left, int top,
                       QuadSink& sink) {
  Edge edges[3];
  for (int i = 0; i < 3; ++i) {
    edges[i] = MakeEdge(triangle, i, i == 2 ? 0 : i + 1, left, top, kSamples);
  }
  constexpr int kLast = kBlockSize - 1;
  Quad quads[kTileSize * kTileSize / 4];
  Quad* end = quads;
  Block blocks[std::size(quads) / Block::kQuadCount];
  size_t block_count = 0;
  for (int y = area.top & -kBlockSize; y < area.bottom; y += kBlockSize) {
    for (int x = area.left & -kBlockSize; x < area.right; x += kBlockSize) {
      int32_t base[3];
      bool is_outside = false;
      bool is_inside = true;
      for (int i = 0; i < 3; ++i) {
        const Edge& edge = edges[i];
        base[i] = edge.x_step * (x - left) + edge.y_step * (y - top);
        const int32_t rise = kLast * (std::max(edge.x_step, 0) + std::max(edge.y_step, 0));
        const int32_t fall = kLast * (std::min(edge.x_step, 0) + std::min(edge.y_step, 0));
        is_outside |= edge.highest + base[i] + rise < 0;
        is_inside &= edge.lowest + base[i] + fall >= 0;
      }
      if (is_outside) continue;
      const BlockPixels wanted = PixelsWithin(area, x, y);
      if (is_inside && wanted == ~BlockPixels{0}) {
        blocks[block_count++] = {x, y};
        continue;
      }
      BlockPixels covered[kSamples];
      for (uint32_t sample = 0; sample < kSamples; ++sample) {
        covered[sample] = wanted;
        if (is_inside) continue;
        int32_t values[3];
        for (int i = 0; i < 3; ++i) values[i] = base[i] + edges[i].origin[sample];
        covered[sample] &= PixelsInside(edges, values);
      }
      end = ListQuads<kSamples>(covered, x, y, end);
    }
  }
  if (end != quads || block_count) sink.Add({quads, end}, {blocks, block_count});
}

// A line covers the pixels whose diamonds it leaves: |x| + |y| < 1/2 from their centers, and the
// two lower sides, and the right corner for steep lines. Along its longer axis that is at most one
// pixel in each row or column.
class LineWalker {
 public:
  explicit LineWalker(const Primitive& line) {
    const int dx = line.x[1] - line.x[0];
    const int dy = line.y[1] - line.y[0];
    is_steep_ = std::abs(dy) > std::abs(dx);
    for (int i = 0; i < 2; ++i) {
      along_[i] = is_steep_ ? line.y[i] : line.x[i];
      across_[i] = is_steep_ ? line.x[i] : line.y[i];
    }
  }

  bool is_steep() const { return is_steep_; }

  // The pixel in that column, or row of a steep line. False if there is none.
  bool Find(int column, int& row) const {
    const int64_t length = along_[1] - along_[0];
    if (length == 0) return false;
    const int64_t center = column * kSubpixels + kSubpixels / 2;
    const int64_t rise = across_[1] - across_[0];
    int64_t numerator = (center - along_[0]) * rise;
    int64_t denominator = length * kSubpixels;
    if (denominator < 0) {
      numerator = -numerator;
      denominator = -denominator;
    }
    numerator += int64_t{across_[0]} * (denominator / kSubpixels);
    // What lies between two pixels belongs to the first.
    --numerator;
    row = static_cast<int>(numerator >= 0 ? numerator / denominator
                                          : -((-numerator + denominator - 1) / denominator));
    const int64_t row_center = row * kSubpixels + kSubpixels / 2;
    const auto is_in_diamond = [&](int end) {
      constexpr int64_t kRadius = kSubpixels / 2;
      const int64_t along = along_[end] - center;
      const int64_t across = across_[end] - row_center;
      const int64_t distance = std::abs(along) + std::abs(across);
      const bool is_at_lower_side = (is_steep_ ? along : across) > 0;
      const bool is_at_right_corner = is_steep_ && across == kRadius;
      return distance < kRadius ||
             (distance == kRadius && (is_at_lower_side || is_at_right_corner));
    };
    const int direction = length > 0 ? 1 : -1;
    const bool is_before = (center - along_[0]) * direction < 0;
    const bool is_behind = (center - along_[1]) * direction > 0;
    return !is_behind && !is_in_diamond(1) && (!is_before || is_in_diamond(0));
  }

 private:
  bool is_steep_;
  int64_t along_[2];
  int64_t across_[2];
};

void RasterizeLine(const Primitive& line, const Area& area, uint32_t samples, QuadSink& sink) {
  const LineWalker walker(line);
  const int first = (walker.is_steep() ? area.top : area.left) & ~1;
  const int end = walker.is_steep() ? area.bottom : area.right;
  Quad quads[kTileSize];
  size_t count = 0;
  for (int column = first; column < end; column += 2) {
    // Two neighbours may share a quad.
    int quad_x[2]{};
    int quad_y[2]{};
    uint32_t pixels[2]{};
    for (int i = 0; i < 2; ++i) {
      int row;
      if (!walker.Find(column + i, row)) continue;
      const int x = walker.is_steep() ? row : column + i;
      const int y = walker.is_steep() ? column + i : row;
      if (!area.Contains(x, y)) continue;
      quad_x[i] = x & ~1;
      quad_y[i] = y & ~1;
      pixels[i] = 1u << ((x & 1) + 2 * (y & 1));
    }
    if (pixels[0] && quad_x[0] == quad_x[1] && quad_y[0] == quad_y[1]) {
      pixels[0] |= pixels[1];
      pixels[1] = 0;
    }
    for (int i = 0; i < 2; ++i) {
      if (pixels[i]) quads[count++] = {quad_x[i], quad_y[i], WholePixels(pixels[i], samples)};
    }
  }
  if (count) sink.Add({quads, count});
}

}  // namespace

Weights FindWeights(const Primitive& primitive, int tile_x, int tile_y) {
  Weights weights{};
  weights.origin_x = tile_x << kTileSizeLog2;
  weights.origin_y = tile_y << kTileSizeLog2;
  const double x = weights.origin_x * kSubpixels + kSubpixels / 2;
  const double y = weights.origin_y * kSubpixels + kSubpixels / 2;
  const auto vector = [&](int from, int to, double& dx, double& dy) {
    dx = primitive.x[to] - primitive.x[from];
    dy = primitive.y[to] - primitive.y[from];
  };
  double dx, dy;
  if (primitive.kind == Primitive::Kind::kTriangle) {
    double other_dx, other_dy;
    vector(0, 1, dx, dy);
    vector(0, 2, other_dx, other_dy);
    const double area = dx * other_dy - dy * other_dx;
    const double from_x = x - primitive.x[0];
    const double from_y = y - primitive.y[0];
    weights.second[0] = static_cast<float>((from_x * other_dy - from_y * other_dx) / area);
    weights.second[1] = static_cast<float>(other_dy * kSubpixels / area);
    weights.second[2] = static_cast<float>(-other_dx * kSubpixels / area);
    weights.third[0] = static_cast<float>((from_y * dx - from_x * dy) / area);
    weights.third[1] = static_cast<float>(-dy * kSubpixels / area);
    weights.third[2] = static_cast<float>(dx * kSubpixels / area);
  } else if (primitive.kind == Primitive::Kind::kLine) {
    vector(0, 1, dx, dy);
    if (std::abs(dx) >= std::abs(dy)) {
      weights.second[0] = static_cast<float>((x - primitive.x[0]) / dx);
      weights.second[1] = static_cast<float>(kSubpixels / dx);
    } else {
      weights.second[0] = static_cast<float>((y - primitive.y[0]) / dy);
      weights.second[2] = static_cast<float>(kSubpixels / dy);
    }
  }
  return weights;
}

void Rasterize(const Primitive& primitive, int tile_x, int tile_y, uint32_t samples,
               QuadSink& sink) {
  const int left = tile_x << kTileSizeLog2;
  const int top = tile_y << kTileSizeLog2;
  const Area area = AreaInTile(primitive, tile_x, tile_y);
  if (area.is_empty()) return;
  switch (primitive.kind) {
    case Primitive::Kind::kTriangle:
      if (samples == 4) {
        RasterizeTriangle<4>(primitive, area, left, top, sink);
      } else if (samples == 2) {
        RasterizeTriangle<2>(primitive, area, left, top, sink);
      } else {
        RasterizeTriangle<1>(primitive, area, left, top, sink);
      }
      break;
    case Primitive::Kind::kLine:
      RasterizeLine(primitive, area, samples, sink);
      break;
    case Primitive::Kind::kPoint: {
      // Exactly one pixel.
      const uint32_t pixel = 1u << ((area.left & 1) + 2 * (area.top & 1));
      const Quad quad = {area.left & ~1, area.top & ~1, WholePixels(pixel, samples)};
      sink.Add({&quad, 1});
    }
  }
}

}  // namespace compat::d3d12
