// Pixel shaders that draw by writing a buffer, as the console's framebuffer is done: every sample
// has to see the primitives in their order.
#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "coverage_model.h"
#include "test_shaders.h"

namespace orvane::graphics::d3d12 {
namespace {

// Checks the order in which pixel shaders write a buffer by comparing what they leave with a model
// worked out on the CPU. Both sides take random triangles in the order of their vertices and mix a
// number into a word for each covered sample, so the word tells which triangles came and in what
// order. One test has small and large triangles, with one and four samples, split over two draws.
// The other has a great many tiny ones and checks plain colors, too.
constexpr uint32_t kSize = 150;

// Every sample of a pixel has a word; what it becomes depends on all primitives before.
Shader MixingShader() {
  ShaderWriter shader(ProgramType::kPixel);
  const TypedBuffer<uint32_t> words = shader.WritableBuffer<uint32_t>("words", 0);
  const Float value = shader.Input<float>({"VALUE"});
  const Float position = shader.Input<float>({"SV_Position"});
  const UInt coverage = shader.Coverage();
  const UInt place = ToUInt(position("xy"));
  // Four words for each pixel whatever the sample count, so a single sample uses just the first of
  // them.
  const UInt first = Copy((place.y() * kSize + place.x()) * 4);
  for (uint32_t i = 0; i < 4; ++i) {
    shader.If((coverage & (1u << i)) != 0, [&] {
      const UInt address = first + i;
      // The factor makes the order count: 5 and then 7 give 5 * 31 + 7 = 162, the other way round
      // 222. Overflow wraps as it does in the uint32_t of the model.
      words.Store(address, words.Load(address) * 31 + ToUInt(value.x()));
    });
  }
  return shader.Finish();
}

class OrderedViewsTest : public testing::TestWithParam<int> {};

TEST_P(OrderedViewsTest, SamplesSeePrimitivesInOrder) {
  // In sixteenths of a pixel from its center.
  constexpr Point kSamples[2][4] = {{{0, 0}}, {{-2, -6}, {6, -2}, {-6, 2}, {2, 6}}};
  TestDevice device(GetParam());
  const Shader vertex_shader = VertexShader();
  const Shader pixel_shader = MixingShader();
  for (const uint32_t samples : {1u, 4u}) {
    SCOPED_TRACE(samples);
    std::mt19937 random(samples);
    std::vector<TestVertex> vertices;
    std::vector<uint32_t> expected(kSize * kSize * 4);
    for (int i = 0; i < 200; ++i) {
      Point corners[3];
      // At least 1, since mixing 0 into a word that is still 0 would leave no trace.
      const uint32_t number = 1 + random() % 1000;
      const int64_t reach = i % 4 ? 20 * 256 : kSize * 256;
      const Point around = {Random(random, kSize * 256), Random(random, kSize * 256)};
      for (Point& corner : corners) {
        corner = {around.x + Random(random, reach), around.y + Random(random, reach)};
        vertices.push_back({static_cast<float>(corner.x) / 256,
                            static_cast<float>(corner.y) / 256,
                            0,
                            1,
                            {static_cast<float>(number)}});
      }
      for (uint32_t j = 0; j < kSize * kSize * samples; ++j) {
        const uint32_t pixel = j / samples;
        const Point& offset = kSamples[samples > 1][j % samples];
        const Point center = CenterOf(pixel % kSize, pixel / kSize);
        // From sixteenths to 256ths of a pixel: an offset of -6 becomes -96.
        const Point sample = {center.x + offset.x * 16, center.y + offset.y * 16};
        uint32_t& word = expected[pixel * 4 + j % samples];
        if (Covers(corners, sample)) word = word * 31 + number;
      }
    }
    const Resource words = device.CreateBuffer(std::vector<uint32_t>(expected.size()));
    device.SetWritableWords(0, words.Get());
    const Resource buffer = CreateVertices(device, vertices);
    device.SetConstants(Floats({kSize, kSize}));
    // Half of the primitives in a draw of their own: draws follow each other as well.
    const auto half = static_cast<uint32_t>(vertices.size() / 2);
    std::vector<uint16_t> indices[2];
    for (uint16_t i = 0; i < vertices.size(); ++i) indices[i / half].push_back(i);
    std::vector<DrawDescription> draws;
    for (const auto& half_indices : indices) {
      draws.push_back({.vertex = vertex_shader,
                       .pixel = pixel_shader,
                       .indices = half_indices,
                       .change = [&](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
                         // With no target to give a sample count, ForcedSampleCount decides how
                         // many samples the coverage has.
                         description.NumRenderTargets = 0;
                         description.RasterizerState.ForcedSampleCount = samples;
                       }});
    }
    Canvas canvas(device, kSize, kSize);
    canvas.Draw(draws);
    std::vector<uint32_t> result(expected.size());
    std::memcpy(result.data(), device.Download(words.Get()).data(), result.size() * 4);
    int wrong = 0;
    for (uint32_t i = 0; i < result.size(); ++i) {
      // Every mismatch is counted, but just the first three are printed.
      if (result[i] != expected[i] && ++wrong < 4) {
        ADD_FAILURE() << "sample " << i % 4 << " of " << i / 4 % kSize << ", " << i / 4 / kSize;
      }
    }
    EXPECT_EQ(wrong, 0);
  }
}

// Most of them cover no pixel at all, while the quads of those before still wait to be shaded.
TEST_P(OrderedViewsTest, TrianglesOfAboutAPixelKeepTheirOwnValues) {
  TestDevice device(GetParam());
  std::mt19937 random(7);
  std::vector<TestVertex> vertices;
  std::vector<uint32_t> last_colors(kSize * kSize);
  std::vector<uint32_t> mixed(kSize * kSize * 4);
  for (uint32_t i = 0; i < 200'000; ++i) {
    // Corners stay within 2 pixels of x and y, so the 2 by 2 pixels looked at below hold all
    // centers a triangle can cover, and kSize - 2 keeps them on the canvas.
    const int64_t x = Random(random, kSize - 2), y = Random(random, kSize - 2);
    Point corners[3];
    for (Point& corner : corners) {
      corner = {x * 256 + Random(random, 512), y * 256 + Random(random, 512)};
    }
    // The low byte goes from 1 to 251, so the 1 added to red on the right never carries into the
    // next byte. The upper bytes hold i, so no two triangles share a color.
    const uint32_t color = i << 8 | (1 + i % 251);
    // Red also grows to the right by one for each pixel, which only the right weights get right.
    for (const Point& corner : corners) {
      TestVertex vertex{static_cast<float>(corner.x) / 256, static_cast<float>(corner.y) / 256};
      for (int j = 0; j < 4; ++j) vertex.value[j] = static_cast<float>(color >> (8 * j) & 0xFF);
      // Adds 0.5 - 0.25 = 0.25 at the left centers and 1.25 at the right ones. A red of 10 becomes
      // 10.25 or 11.25, which gives 10 or 11 both when cut off, as in MixingShader, and when
      // rounded, as in a color target.
      vertex.value[0] += static_cast<float>(corner.x - x * 256) / 256 - 0.25f;
      vertices.push_back(vertex);
    }
    for (uint32_t j = 0; j < 4; ++j) {
      if (!Covers(corners, CenterOf(x + j % 2, y + j / 2))) continue;
      const int64_t pixel = (y + j / 2) * kSize + x + j % 2;
      // Replaced rather than mixed: without blending, the last triangle to cover a pixel gives its
      // color.
      last_colors[pixel] = color + j % 2;
      // One sample uses the first of the four words. The others must stay 0, as the comparison
      // takes them all.
      mixed[pixel * 4] = mixed[pixel * 4] * 31 + (color & 0xFF) + j % 2;
    }
  }
  const auto count = static_cast<uint32_t>(vertices.size());
  const Shader vertex_shader = VertexShader();
  device.SetConstants(Floats({kSize, kSize}));
  Canvas canvas(device, kSize, kSize);

  const Resource words = device.CreateBuffer(std::vector<uint32_t>(mixed.size()));
  device.SetWritableWords(0, words.Get());
  const Resource numbers = CreateVertices(device, vertices);
  canvas.Draw({.vertex = vertex_shader,
               .pixel = MixingShader(),
               .vertex_count = count,
               .change = [](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
                 // Without a target this draw leaves the canvas untouched for the colors drawn
                 // below.
                 description.NumRenderTargets = 0;
               }});
  EXPECT_EQ(std::memcmp(device.Download(words.Get()).data(), mixed.data(), mixed.size() * 4), 0);

  for (TestVertex& vertex : vertices) {
    for (float& channel : vertex.value) channel /= 255;
  }
  const Resource colors = CreateVertices(device, vertices);
  canvas.Draw({.vertex = vertex_shader, .pixel = ColorShader(), .vertex_count = count});
  EXPECT_TRUE(canvas.Pixels() == last_colors);
}

INSTANTIATE_TEST_SUITE_P(Workers, OrderedViewsTest, testing::Values(1, 0));

}  // namespace
}  // namespace orvane::graphics::d3d12
