// Which pixels triangles cover, against a plain model.
#include <gtest/gtest.h>

#include <random>

#include "coverage_model.h"
#include "test_shaders.h"

namespace orvane::graphics::d3d12 {
namespace {

// Draws 300 random opaque triangles in one call and compares the canvas with a picture painted on
// the CPU. The corners of a triangle go both into the vertex list and through Covers, which
// recolours the expected pixels at once, so later triangles hide earlier ones as they must on the
// device. The seed is fixed, so both runs draw the same triangles.
constexpr uint32_t kSize = 200;

class CoverageTest : public testing::TestWithParam<int> {};

TEST_P(CoverageTest, TrianglesInOrder) {
  TestDevice device(GetParam());
  const Shader vertex_shader = VertexShader();
  const Shader pixel_shader = ColorShader();
  std::mt19937 random(1);
  // Some share edges, some are far outside, some have corners on pixel centers.
  std::vector<TestVertex> vertices;
  std::vector<uint32_t> expected(kSize * kSize);
  std::vector<Point> points;
  for (int i = 0; i < 300; ++i) {
    const int64_t reach = i % 3 == 0 ? 256 * 20 : 256 * 400;
    // A step of 128 puts corners on half pixels, so they fall on pixel centers and on the borders
    // between pixels.
    const int64_t step = i % 2 ? 128 : 1;
    const auto point = [&] {
      const auto place = [&] {
        return (kSize * 128 - reach + Random(random, 2 * reach)) / step * step;
      };
      return Point{place(), place()};
    };
    const bool continues = i % 5 == 4;
    // The first to continue is i = 4, so enough points are there. It takes over the last two
    // corners of triangle 3 and with them an edge that is exactly the same.
    const Point corners[3] = {continues ? points[points.size() - 2] : point(),
                              continues ? points.back() : point(), point()};
    const uint32_t color = 0xFF000000 | (random() & 0xFFFFFF);
    for (const Point& corner : corners) {
      points.push_back(corner);
      TestVertex vertex{static_cast<float>(corner.x) / 256, static_cast<float>(corner.y) / 256};
      for (int j = 0; j < 4; ++j) {
        vertex.value[j] = static_cast<float>(color >> (8 * j) & 0xFF) / 255;
      }
      vertices.push_back(vertex);
    }
    for (uint32_t y = 0; y < kSize; ++y) {
      for (uint32_t x = 0; x < kSize; ++x) {
        if (Covers(corners, CenterOf(x, y))) expected[y * kSize + x] = color;
      }
    }
  }
  const Resource buffer = CreateVertices(device, vertices);
  device.SetConstants(Floats({kSize, kSize}));
  Canvas canvas(device, kSize, kSize);
  canvas.Draw({.vertex = vertex_shader,
               .pixel = pixel_shader,
               .vertex_count = static_cast<uint32_t>(vertices.size())});
  const std::vector<uint32_t> pixels = canvas.Pixels();
  int wrong = 0;
  for (uint32_t i = 0; i < pixels.size(); ++i) {
    // Every mismatch is counted, but only the first four are printed.
    if (pixels[i] != expected[i] && ++wrong < 5) {
      ADD_FAILURE() << i % kSize << ", " << i / kSize << std::hex << ": " << pixels[i]
                    << " instead of " << expected[i];
    }
  }
  EXPECT_EQ(wrong, 0);
}

INSTANTIATE_TEST_SUITE_P(Workers, CoverageTest, testing::Values(1, 0));

}  // namespace
}  // namespace orvane::graphics::d3d12
