// Random scenes full of awkward cases come out the same, bit for bit, with any number of workers
// and with each instruction set.
#include <gtest/gtest.h>

#include <cstdlib>
#include <iostream>
#include <limits>
#include <random>
#include <string>
#include <string_view>

#include "test_shaders.h"
#include "testing/long_tests.h"

namespace orvane::graphics::d3d12 {
namespace {

// Draws random scenes and compares hashes of their pictures between one worker and five, and
// between processes with different instruction sets. A RandomScene takes all its choices from one
// generator seeded with the scene's number, so the order of the calls that draw from it is part of
// the scene. It draws four batches of triangles with random textures, shaders and states, then a
// compute shader folds the samples of each pixel into a word. DrawScenes makes a line of text from
// the words of each scene, and the tests compare these texts.
constexpr uint32_t kLargestSide = 136;  // More than two tiles.

// kCount has to stay last, as DrawTriangles picks a number below it. kColor has no branch in
// PixelShader and gives the plain value.
enum class Shading { kColor, kLevel, kGradient, kLoad, kDiscarding, kDiverging, kCount };

Shader PixelShader(Shading shading) {
  ShaderWriter shader(ProgramType::kPixel);
  const Texture<float> texture = shader.Texture2D<float>("texture", 0);
  const Sampler sampler = shader.Sampler("sampler", 0);
  const Float value = shader.Input<float>({"VALUE"});
  const Float position = shader.Input<float>({"SV_Position"});
  Variable<float> color = shader.Var(value);
  if (shading == Shading::kLevel) {
    // A z from 0 to 1 asks for levels from -1 to 3, past both ends of a texture with levels 0 to
    // 2.
    color = texture.Sample(sampler, value("xy"), value.z() * 4.0f - 1.0f);
  } else if (shading == Shading::kGradient) {
    color = texture.SampleGradient(sampler, value("xy"), value("zw") * 0.2f, value("wx") * 0.03f);
  } else if (shading == Shading::kLoad) {
    // On the widest canvas, pixel 135 asks for column 67, one past the widest texture. Outside a
    // texture, Load gives 0.
    color = texture.Load(ToUInt(position("xy") * 0.5f)) * value;
  } else if (shading == Shading::kDiscarding) {
    // A comparison with NaN is false, so such pixels are kept.
    shader.DiscardIf(value.x() < value.y());
  } else if (shading == Shading::kDiverging) {
    // Pixels go through 0 to 3 rounds, and neighbors can differ: at y = 4.5, x = 13.5 gives 4 & 3
    // = 0 and x = 14.5 gives 5 & 3 = 1.
    Variable<uint32_t> left = shader.Var(ToUInt(position.x() * 0.3f + position.y() * 0.2f) & 3u);
    shader.Loop([&] {
      shader.BreakIf(left == 0u);
      shader.If(
          value.x() < value.z(), [&] { color = texture.Sample(sampler, color("yx")); },
          [&] { color = color * value + 0.25f; });
      left = left - 1u;
    });
  }
  shader.Output<float>({"SV_Target"}) = color;
  return shader.Finish();
}

// Something of every component of every sample, in a word for each pixel. All NaNs count as one:
// which of two an addition keeps is up to the compiler.
Shader PictureReader(uint32_t samples) {
  using enum dxbc::ResourceDimension;
  ShaderWriter shader(ProgramType::kCompute);
  shader.SetThreadGroup(8, 8, 1);
  const Texture<float> texture =
      shader.Resource<float>("texture", samples > 1 ? kTexture2DMs : kTexture2D, 1);
  const TypedBuffer<uint32_t> result = shader.WritableBuffer<uint32_t>("result", 0);
  const UInt pixel = shader.ThreadId()("xy");
  Variable<uint32_t> sum = shader.Var(UInt(0));
  for (uint32_t i = 0; i < samples; ++i) {
    const Float color = samples > 1 ? texture.LoadSample(pixel, i) : texture.Load(pixel);
    const UInt bits = Select(color == color, AsUInt(color), UInt(1));
    // Multiplying by an odd number loses nothing modulo 2^32, so a change in a single component
    // always changes the sum. Different factors tell apart components or samples that have changed
    // places.
    sum = sum * 11u + bits.x() + bits.y() * 3u + bits.z() * 5u + bits.w() * 7u;
  }
  // Rows are kLargestSide words apart whatever the canvas. Whole groups can reach past its edge,
  // 65 pixels taking 9 * 8 = 72 threads, but no row runs into the next, since 136 is a multiple of
  // 8.
  result.Store(pixel.y() * kLargestSide + pixel.x(), sum);
  return shader.Finish();
}

class RandomScene {
 public:
  RandomScene(TestDevice& device, uint32_t seed) : device_(device), random_(seed) {}

  std::vector<uint8_t> Draw() {
    const uint32_t samples = OneOf({1, 1, 1, 2, 4});
    Canvas canvas(
        device_, width_, height_,
        OneOf({DXGI_FORMAT_R8G8B8A8_UNORM, DXGI_FORMAT_R10G10B10A2_UNORM, DXGI_FORMAT_R16G16_SNORM,
               DXGI_FORMAT_R8_UNORM, DXGI_FORMAT_R32_FLOAT, DXGI_FORMAT_R16G16B16A16_FLOAT}),
        samples);
    if (Below(2)) {
      canvas.AddDepthBuffer(
          OneOf({DXGI_FORMAT_D24_UNORM_S8_UINT, DXGI_FORMAT_D32_FLOAT_S8X24_UINT}));
    }
    device_.SetConstants(Floats({static_cast<float>(width_), static_cast<float>(height_)}));
    for (int i = 0; i < 4; ++i) DrawTriangles(canvas);
    const Resource sums = device_.CreateBuffer(std::vector<uint32_t>(kLargestSide * kLargestSide));
    device_.SetTexture(1, canvas.texture());
    device_.SetWritableWords(0, sums.Get());
    device_.Dispatch(PictureReader(samples), (width_ + 7) / 8, (height_ + 7) / 8);
    return device_.Download(sums.Get());
  }

 private:
  uint32_t Below(uint32_t limit) { return random_() % limit; }
  template <typename T>
  T OneOf(std::initializer_list<T> values) {
    return values.begin()[random_() % values.size()];
  }
  // From 0 to 1, but now and then as bad as floats get.
  float Number() {
    using Limits = std::numeric_limits<float>;
    // Below(100) is 0 about once in a hundred calls, and then a bad number comes. With 4097 steps,
    // both 0 and 1 can come up exactly.
    if (Below(100)) return static_cast<float>(Below(4097)) / 4096;
    return OneOf({Limits::quiet_NaN(), Limits::infinity(), -Limits::infinity(), Limits::max(),
                  Limits::denorm_min(), -0.0f, -1e6f});
  }

  Resource MakeTexture() {
    const auto [format, texel_size] = OneOf({std::pair(DXGI_FORMAT_R8G8B8A8_UNORM, 4),
                                             {DXGI_FORMAT_R8_UNORM, 1},
                                             {DXGI_FORMAT_R16_FLOAT, 2},
                                             {DXGI_FORMAT_R16G16B16A16_FLOAT, 8},
                                             {DXGI_FORMAT_R32G32B32A32_FLOAT, 16}});
    const uint32_t width = OneOf({1, 5, 16, 67});
    const uint32_t height = OneOf({4, 9, 32});
    D3D12_RESOURCE_DESC description = TextureDescription(width, height, format);
    description.MipLevels = static_cast<uint16_t>(OneOf({1, 3}));
    const Resource texture = device_.Create(description);
    for (uint32_t level = 0; level < description.MipLevels; ++level) {
      // The width can run out, as in 1 >> 1 = 0, but the height can't: 4 >> 2 is still 1.
      std::vector<uint8_t> bytes(std::max(width >> level, 1u) * (height >> level) * texel_size);
      // In the float formats, random bits give NaNs and infinities, too.
      for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random_());
      device_.Upload(texture.Get(), level, bytes);
    }
    device_.SetTexture(0, texture.Get());
    const D3D12_FILTER filter = OneOf({D3D12_FILTER_MIN_MAG_MIP_POINT,
                                       D3D12_FILTER_MIN_MAG_MIP_LINEAR, D3D12_FILTER_ANISOTROPIC});
    // 1 to 5 are the values of all address modes in D3D12.
    D3D12_SAMPLER_DESC sampler =
        SamplerDescription(filter, static_cast<D3D12_TEXTURE_ADDRESS_MODE>(1 + Below(5)));
    sampler.MaxAnisotropy = 4;
    device_.SetSampler(0, sampler);
    // The caller has to hold on to it until the draw is done: D3D12 lists keep no reference to the
    // resources they use.
    return texture;
  }

  // Many that are smaller than a pixel, or a few that are far larger than the canvas.
  std::vector<TestVertex> MakeTriangles() {
    const auto [size, count] = OneOf({std::pair(0.9f, 300), {9.0f, 100}, {150.0f, 4}, {3e4f, 3}});
    std::vector<TestVertex> vertices;
    for (int i = 0; i < count; ++i) {
      const float x = Number() * static_cast<float>(width_);
      const float y = Number() * static_cast<float>(height_);
      const bool is_plain = Below(4) == 0;
      for (int corner = 0; corner < 3; ++corner) {
        // Elements of a braced list are evaluated from left to right, so each field gets the same
        // random number with any compiler.
        vertices.push_back({x + (Number() - 0.5f) * size,
                            y + (Number() - 0.5f) * size,
                            Number(),
                            is_plain ? 1 : 0.5f + Number(),
                            {Number() * 2 - 0.5f, Number() * 2 - 0.5f, Number(), Number()}});
        // Each later corner takes the value of the one before, so all three end up with that of
        // the first.
        if (is_plain && corner) vertices.back().value = vertices.end()[-2].value;
      }
    }
    return vertices;
  }

  void ChangeStates(D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
    const auto factor = [&] { return static_cast<D3D12_BLEND>(1 + Below(11)); };
    const auto operation = [&] { return static_cast<D3D12_BLEND_OP>(1 + Below(5)); };
    // 4 to 8 are LESS_EQUAL to ALWAYS, which leaves out NEVER, LESS and EQUAL.
    const auto function = [&] { return static_cast<D3D12_COMPARISON_FUNC>(4 + Below(5)); };
    const auto change = [&] { return static_cast<D3D12_STENCIL_OP>(1 + Below(8)); };
    D3D12_RENDER_TARGET_BLEND_DESC& blend = description.BlendState.RenderTarget[0];
    blend.BlendEnable = Below(2);
    blend.SrcBlend = factor();
    blend.DestBlend = factor();
    blend.BlendOp = operation();
    // Fixed, because D3D12 takes no _COLOR factors for alpha, and factor() can return them.
    blend.SrcBlendAlpha = D3D12_BLEND_ONE;
    blend.DestBlendAlpha = D3D12_BLEND_INV_SRC_ALPHA;
    blend.BlendOpAlpha = operation();
    if (Below(4) == 0) blend.RenderTargetWriteMask = static_cast<uint8_t>(Below(16));
    if (description.DSVFormat == DXGI_FORMAT_UNKNOWN) return;
    D3D12_DEPTH_STENCIL_DESC& tests = description.DepthStencilState;
    tests.DepthEnable = Below(2);
    tests.DepthWriteMask = D3D12_DEPTH_WRITE_MASK_ALL;
    tests.DepthFunc = function();
    tests.StencilEnable = Below(2);
    // The top bit of the stencil is neither compared nor changed.
    tests.StencilReadMask = tests.StencilWriteMask = 0x7F;
    tests.FrontFace = {change(), change(), change(), function()};
    tests.BackFace = {change(), change(), change(), function()};
  }

  void DrawTriangles(Canvas& canvas) {
    const Resource texture = MakeTexture();
    const std::vector<TestVertex> vertices = MakeTriangles();
    const Resource buffer = CreateVertices(device_, vertices);
    const Shader vertex_shader = VertexShader();
    const Shader pixel_shader =
        PixelShader(static_cast<Shading>(Below(static_cast<uint32_t>(Shading::kCount))));
    const auto edge = [&](uint32_t limit) { return static_cast<LONG>(Below(limit)); };
    // Left and top are at most 8, right and bottom at least 9, so the rectangle is never empty.
    const D3D12_RECT scissor = {edge(9), edge(9), 9 + edge(200), 9 + edge(200)};
    canvas.Draw({.vertex = vertex_shader,
                 .pixel = pixel_shader,
                 .vertex_count = static_cast<uint32_t>(vertices.size()),
                 .change = [&](auto& description) { ChangeStates(description); },
                 .before =
                     [&](ID3D12GraphicsCommandList& list) {
                       if (Below(3) == 0) list.RSSetScissorRects(1, &scissor);
                     }});
  }

  TestDevice& device_;
  // Has to be declared before width_ and height_: members are initialized in the order of their
  // declaration, and those two draw from it.
  std::mt19937 random_;
  const uint32_t width_ = OneOf({1u, 8u, 31u, 65u, kLargestSide});
  const uint32_t height_ = OneOf({1u, 16u, 47u, 71u});
};

// A line for each scene, with a hash of its picture.
std::string DrawScenes(int worker_count) {
  TestDevice device(worker_count);
  std::string lines;
  for (int seed = 0; seed < orvane::testing::Rounds(150, 5000); ++seed) {
    const std::vector<uint8_t> picture = RandomScene(device, seed).Draw();
    const std::string_view bytes(reinterpret_cast<const char*>(picture.data()), picture.size());
    // The values of std::hash are up to the library, which does no harm as they are compared just
    // between runs of one program.
    lines += "scene " + std::to_string(seed) + ": " +
             std::to_string(std::hash<std::string_view>()(bytes)) + "\n";
  }
  return lines;
}

TEST(Pictures, AreTheSameWithAnyNumberOfWorkers) {
  EXPECT_EQ(DrawScenes(1), DrawScenes(5));
}

// A process chooses its instruction set once, so the others need processes of their own.
class OlderProcessor : public ::testing::TestWithParam<const char*> {};

TEST_P(OlderProcessor, DrawsTheSamePictures) {
  // This style starts the program anew for the child, where a mere fork would inherit the
  // instruction set already chosen.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // In the parent this comes before setenv, so the choice is made without the variable. The child
  // inherits the variable and has it from the start.
  const std::string lines = DrawScenes(1);
  setenv("VEYRA_D3D12_VECTORS", GetParam(), /*overwrite=*/true);
  // The child starts this test over, and so has lines of its own.
  EXPECT_EXIT((std::cerr << lines, std::_Exit(0)), ::testing::ExitedWithCode(0),
              ::testing::Eq(lines));
  // Keeps the children of later tests from inheriting it.
  unsetenv("VEYRA_D3D12_VECTORS");
}
INSTANTIATE_TEST_SUITE_P(Vectors, OlderProcessor, ::testing::Values("sse41", "avx2"));

}  // namespace
}  // namespace orvane::graphics::d3d12
