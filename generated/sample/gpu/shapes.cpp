/*
 * Computes the scene's geometry as vertex lists, and a chequered texture as compressed texels. The
 * round shapes take their points from OnCircle, while the four-cornered ones walk
 * kCornerCoordinates, whose order FaceIndices relies on when it splits a face into triangles. Flat
 * shapes are in clip coordinates; the die and the fireflies lie round the origin of a space of
 * their own. No state is kept between calls, and only PutChequers writes beyond its result, into
 * the caller's arena.
 */
#include "gpu/shapes.h"

#include <array>
#include <cmath>
#include <numbers>

#include "gpu/stage.h"

namespace sample {
namespace {

using namespace orvane::graphics;  // NOLINT: the file is about it

constexpr float kWholeTurn = 2 * std::numbers::pi_v<float>;
constexpr float kCornerCoordinates[4][2] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};

// Turns start at the top and run towards positive x: 0 gives (0, radius) and 0.25 gives (radius,
// 0).
cmd::Float4 OnCircle(float radius, float turns, float depth) {
  return {radius * std::sin(turns * kWholeTurn), radius * std::cos(turns * kWholeTurn), depth, 1};
}

// A DXT1 block of one colour.
uint64_t PlainBlock(uint32_t rgb) {
  // Keeps the top 5, 6 and 5 bits of red, green and blue, so 0xFFDF9C becomes 0xFEF3. The upper 48
  // bits stay zero: with every texel index 0, the whole block takes this first colour.
  return (rgb >> 19 & 31) << 11 | (rgb >> 10 & 63) << 5 | (rgb >> 3 & 31);
}

}  // namespace

cmd::Float4 ColorOf(uint32_t rgb, float alpha) {
  const auto part = [&](int shift) { return static_cast<float>(rgb >> shift & 255) / 255; };
  return {part(16), part(8), part(0), alpha};
}

Vertices Corners(const cmd::Rectangle& area) {
  Vertices corners;
  for (const auto& [u, v] : kCornerCoordinates) {
    const auto column = static_cast<float>(u == 0 ? area.left : area.right);
    const auto row = static_cast<float>(v == 0 ? area.top : area.bottom);
    // Pixels become clip coordinates from -1 to 1. Rows count downwards but y points up, hence the
    // flipped sign: row 0 gives y = 1.
    corners.push_back(
        {{2 * column / kFrameWidth - 1, 1 - 2 * row / kFrameHeight, 0, 1}, {u, v, 1, 1}});
  }
  return corners;
}

Vertices Disc() {
  constexpr int kSegmentCount = 48;
  Vertices fan = {{{0, 0, 0, 1}, ColorOf(0xFFFFFF)}};
  // The bound is inclusive because the fan must return to its first rim point; without the 49th
  // point a wedge would stay open.
  for (int i = 0; i <= kSegmentCount; ++i) {
    fan.push_back({OnCircle(0.8f, static_cast<float>(i) / kSegmentCount, 0), ColorOf(0xF0E0C8)});
  }
  return fan;
}

Vertices Star() {
  constexpr uint32_t kColors[] = {0xE03020, 0xF0B020, 0xE03080, 0x2070E0, 0x20B080, 0x6040D0};
  Vertices corners;
  for (int i = 0; i < 6; ++i) {
    // The second triangle is half a turn from the first: i = 3 gives 1.5 turns, which points
    // straight down.
    const float turns = static_cast<float>(i) / 3 + (i < 3 ? 0 : 0.5f);
    // The first triangle is level at 0.5. The second has one corner at 0.9 and two at 0.3, so it
    // crosses that plane and only a depth test for each pixel can sort them.
    const float depth = i < 3 ? 0.5f : i == 3 ? 0.9f : 0.3f;
    corners.push_back({OnCircle(0.95f, turns, depth), ColorOf(kColors[i])});
  }
  return corners;
}

Vertices Die() {
  using Axis = std::array<float, 3>;
  struct Face {
    Axis center, right, down;
    float shade;
  };
  constexpr Face kFaces[] = {
      {{0, 0, -1}, {1, 0, 0}, {0, -1, 0}, 1},   {{1, 0, 0}, {0, 0, 1}, {0, -1, 0}, 0.75f},
      {{0, 0, 1}, {-1, 0, 0}, {0, -1, 0}, 1},   {{-1, 0, 0}, {0, 0, -1}, {0, -1, 0}, 0.75f},
      {{0, 1, 0}, {1, 0, 0}, {0, 0, -1}, 1.0f}, {{0, -1, 0}, {1, 0, 0}, {0, 0, 1}, 0.6f}};
  Vertices corners;
  for (const Face& face : kFaces) {
    for (const auto& [u, v] : kCornerCoordinates) {
      cmd::Float4 place = {0, 0, 0, 1};
      for (size_t i = 0; i < 3; ++i) {
        // Maps u and v from 0..1 to -1..1 along the face's axes. The first face's corner (0, 0)
        // lands on (-1, 1, -1).
        place[i] = face.center[i] + (2 * u - 1) * face.right[i] + (2 * v - 1) * face.down[i];
      }
      corners.push_back({place, {u, v, face.shade, 1}});
    }
  }
  return corners;
}

std::vector<uint16_t> FaceIndices(uint16_t first_face, uint16_t face_count) {
  std::vector<uint16_t> indices;
  for (int face = first_face; face < first_face + face_count; ++face) {
    // Two triangles share the diagonal from corner 0 to corner 2; face 1 yields 4, 5, 6, 4, 6, 7.
    for (const int corner : {0, 1, 2, 0, 2, 3}) {
      indices.push_back(static_cast<uint16_t>(4 * face + corner));
    }
  }
  return indices;
}

cmd::Texture PutChequers(cmd::Arena& arena) {
  constexpr uint32_t kSize = 128, kSquareCount = 4, kLastLevel = 2;
  constexpr uint32_t kLevelBytes = 32 * 32 * 8;  // every level takes a whole tile of blocks
  const uint32_t address = arena.Allocate((kLastLevel + 2) * kLevelBytes, cmd::Arena::kPageSize);
  const auto level_of = [&](uint32_t level) {
    return cmd::Texture{.width = kSize >> level,
                        .height = kSize >> level,
                        .format = xenos::TextureFormat::k_DXT1,
                        .endian = xenos::Endian::kSwapBytesIn16,
                        .address = address + level * kLevelBytes};
  };
  for (uint32_t level = 0; level <= kLastLevel; ++level) {
    // Counted in blocks of 4 x 4 texels: the sides are 32, 16 and 8, the squares 8, 4 and 2, so
    // the pattern stays the same at each level.
    const uint32_t side = (kSize >> level) / 4, square = side / kSquareCount;
    std::vector<uint64_t> blocks;
    for (uint32_t i = 0; i < side * side; ++i) {
      const bool is_dark = (i % side / square + i / side / square) % 2;
      blocks.push_back(PlainBlock(is_dark ? kDarkSquare : kLightSquare));
    }
    arena.WriteTexels(level_of(level), std::as_bytes(std::span(blocks)));
  }
  cmd::Texture texture = level_of(0);
  // Level 0 has its own address, so this one must point at level 1; level 2 follows kLevelBytes
  // later.
  texture.mip_address = level_of(1).address;
  texture.max_level = kLastLevel;
  return texture;
}

// On a spiral, whose steps are the golden angle.
Vertices Fireflies() {
  constexpr int kCount = 40;
  Vertices points;
  for (int i = 0; i < kCount; ++i) {
    const float height = 0.9f * (static_cast<float>(i) / (kCount - 1) - 0.5f);
    const float distance = kFireflyDistance - 0.15f * static_cast<float>(i % 3);
    // The root shrinks the circle as the height grows, which keeps the point at exactly `distance`
    // from the centre.
    const cmd::Float4 around = OnCircle(distance * std::sqrt(1 - height * height),
                                        static_cast<float>(i) / std::numbers::phi_v<float>, 0);
    // The circle's second coordinate goes into z, so the spiral winds round the y axis.
    points.push_back(
        {{around[0], distance * height, around[1], 1}, ColorOf(i % 2 ? 0xFFE890 : 0xA0FFE0)});
  }
  return points;
}

}  // namespace sample
