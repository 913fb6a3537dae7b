// Pixel shaders that draw by writing a buffer, as the console's framebuffer is done: every sample
// has to see the primitives in their order.
#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "coverage_model.h"
#include "test_shaders.h"

namespace orvane::graphics::d3d12 {
namespace {

using dxbc::ConstantBuffer;
using dxbc::Float;
using dxbc::ProgramType;
using dxbc::ShaderWriter;
using dxbc::TypedBuffer;
using dxbc::UInt;

constexpr uint32_t kSize = 150;

// Every sample of a pixel has a word; what it becomes depends on all primitives before.
Shader MixingShader() {
  ShaderWriter shader(ProgramType::kPixel);
  const TypedBuffer<uint32_t> words = shader.WritableBuffer<uint32_t>("words", 0);
  const Float value = shader.Input<float>({"VALUE"});
  const Float position = shader.Input<float>({"SV_Position"});
  const UInt coverage = shader.Coverage();
  const UInt place = ToUInt(position("xy"));
  const UInt first = Copy((place.y() * kSize + place.x()) * 4);
  for (uint32_t i = 0; i < 4; ++i) {
    shader.If((coverage & (1u << i)) != 0, [&] {
      const UInt address = first + i;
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
      if (result[i] != expected[i] && ++wrong < 4) {
        ADD_FAILURE() << "sample " << i % 4 << " of " << i / 4 % kSize << ", " << i / 4 / kSize;
      }
    }
    EXPECT_EQ(wrong, 0);
  }
}

INSTANTIATE_TEST_SUITE_P(Workers, OrderedViewsTest, testing::Values(1, 0));

}  // namespace
}  // namespace orvane::graphics::d3d12
