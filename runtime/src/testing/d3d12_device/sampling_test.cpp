// Textures through every filter and address mode, against a plain model in double precision.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>

#include "test_shaders.h"
#include "testing/same_elements.h"

namespace orvane::graphics::d3d12 {
namespace {

using Texel = std::array<double, 4>;

constexpr uint32_t kCanvasSize = 64;
constexpr uint32_t kWidth = 16;
constexpr uint32_t kHeight = 8;
constexpr uint32_t kLevelCount = 5;

// Everything random, in a texture with all its levels.
struct TestTexture {
  explicit TestTexture(TestDevice& device) {
    std::mt19937 random(7);
    D3D12_RESOURCE_DESC description =
        TextureDescription(kWidth, kHeight, DXGI_FORMAT_R8G8B8A8_UNORM);
    description.MipLevels = kLevelCount;
    resource = device.Create(description);
    for (uint32_t i = 0; i < kLevelCount; ++i) {
      // Four bytes to a texel and no gaps between rows, so level 0 has 512 bytes. Model::Read
      // counts on this layout.
      levels[i].resize(static_cast<size_t>(width(i) * height(i) * 4));
      for (uint8_t& value : levels[i]) value = static_cast<uint8_t>(random());
      device.Upload(resource.Get(), i, levels[i]);
    }
  }

  static int width(uint32_t level) { return static_cast<int>(std::max(kWidth >> level, 1u)); }
  // The height runs out before the width: 8 >> 4 is 0 at level 4 and has to become 1.
  static int height(uint32_t level) { return static_cast<int>(std::max(kHeight >> level, 1u)); }

  Resource resource;
  // The model reads its texels from here, so whoever uploads others has to change these as well.
  std::vector<uint8_t> levels[kLevelCount];
};

constexpr float kBorder[4] = {0.25f, 0.5f, 0.75f, 1.0f};

// Sample picks and blends levels, SampleLevel blends texels within one, and Read fetches a texel
// after Wrap has brought its numbers into range. Texture and sampler are references and have to
// outlive the model. AddressU stands for both directions, so the sampler needs the same mode in
// each.
struct Model {
  const TestTexture& texture;
  const D3D12_SAMPLER_DESC& sampler;

  // Where a texel number beyond the edge leads; -1 to the border.
  int Wrap(int number, int size) const {
    // In C++ -1 % 16 is -1; adding b and dividing once more gives 15.
    const auto modulo = [](int a, int b) { return (a % b + b) % b; };
    switch (sampler.AddressU) {
      case D3D12_TEXTURE_ADDRESS_MODE_WRAP:
        return modulo(number, size);
      case D3D12_TEXTURE_ADDRESS_MODE_MIRROR: {
        // A period is the texture and its mirror image. With 4 texels, 5 becomes 8 - 1 - 5 = 2,
        // and -1 turns into 7 and then 0, so the edge texel comes twice in a row.
        const int turned = modulo(number, 2 * size);
        return turned < size ? turned : 2 * size - 1 - turned;
      }
      case D3D12_TEXTURE_ADDRESS_MODE_MIRROR_ONCE:
        // Mirrored around zero, then held at the far edge: with 16 texels -3 gives 2 and -20 gives
        // 15.
        return std::min(number < 0 ? -1 - number : number, size - 1);
      case D3D12_TEXTURE_ADDRESS_MODE_BORDER:
        return number >= 0 && number < size ? number : -1;
      default:
        return std::clamp(number, 0, size - 1);
    }
  }

  Texel Read(uint32_t level, int x, int y) const {
    x = Wrap(x, texture.width(level));
    y = Wrap(y, texture.height(level));
    Texel texel;
    for (int i = 0; i < 4; ++i) {
      texel[i] = x < 0 || y < 0
                     ? double{kBorder[i]}
                     : texture.levels[level][(y * texture.width(level) + x) * 4 + i] / 255.0;
    }
    return texel;
  }

  static Texel Mix(const Texel& a, const Texel& b, double weight) {
    Texel mixed;
    for (int i = 0; i < 4; ++i) mixed[i] = a[i] + (b[i] - a[i]) * weight;
    return mixed;
  }

  Texel SampleLevel(uint32_t level, double u, double v, bool is_linear) const {
    const auto place = [&](double coordinate, int size) {
      // Texel centers lie at halves, so a linear filter moves back by half a texel. Both kinds of
      // filter then round to 1/256 of a texel. With u = 0.25 and 16 texels, a linear filter gets
      // 3.5, texels 3 and 4 in equal parts, and a point filter gets texel 4.
      return std::nearbyint((coordinate * size - (is_linear ? 0.5 : 0.0)) * 256) / 256;
    };
    const double x = place(u, texture.width(level));
    const double y = place(v, texture.height(level));
    // A cast alone would turn -0.5 into texel 0; floor gives -1 and keeps the weight x - left from
    // going negative.
    const int left = static_cast<int>(std::floor(x));
    const int top = static_cast<int>(std::floor(y));
    if (!is_linear) return Read(level, left, top);
    return Mix(Mix(Read(level, left, top), Read(level, left + 1, top), x - left),
               Mix(Read(level, left, top + 1), Read(level, left + 1, top + 1), x - left), y - top);
  }

  Texel Sample(double u, double v, double lod) const {
    // The sampler's limits come first, then the levels there are: 0 with a MinLOD of 2 becomes 2,
    // and 9 ends at 4.
    lod = std::clamp(std::clamp(lod, double{sampler.MinLOD}, double{sampler.MaxLOD}), 0.0,
                     kLevelCount - 1.0);
    // In a D3D12 filter 0x4 stands for linear magnification, 0x10 for linear minification and 0x1
    // for blending levels. The clamped level decides, so a MinLOD above 0 makes minification out
    // of magnification.
    const bool is_linear = sampler.Filter & (lod <= 0 ? 0x4 : 0x10);
    lod = std::nearbyint(lod * 256) / 256;
    const bool blends = sampler.Filter & 1;
    // Without blending the nearest level wins: 1.25 leads to 1, and 1.5 to 2. With blending 1.25
    // is level 1 with a quarter of level 2.
    const auto level = static_cast<uint32_t>(std::floor(blends ? lod : lod + 0.5));
    const Texel texel = SampleLevel(level, u, v, is_linear);
    // At the last level lod equals level, so this test keeps level + 1 from reading past the end
    // of the levels.
    return blends && lod > level ? Mix(texel, SampleLevel(level + 1, u, v, is_linear), lod - level)
                                 : texel;
  }
};

// Coordinates change evenly over the picture: start, then the step per pixel.
Shader SamplingShader(bool has_gradients) {
  ShaderWriter shader(ProgramType::kPixel);
  ConstantBuffer constants = shader.Constants("constants", 0);
  // Not read by this shader, but it takes up the first four floats, so that start, step and lod
  // fall on the places where CompareWithModel and OwnSizeIsExact put them.
  constants.Add<float>("size", 4);
  const Float start = constants.Add<float>("start", 2);
  const Float step = constants.Add<float>("step", 2);
  const Float lod = constants.Add<float>("lod");
  const Texture<float> texture = shader.Texture2D<float>("texture", 0);
  const Sampler sampler = shader.Sampler("sampler", 0);
  const Float position = shader.Input<float>({"SV_Position"});
  Variable<float> color = shader.Output<float>({"SV_Target"});
  const Float coordinates = position("xy") * step + start;
  if (has_gradients) {
    color = texture.SampleGradient(sampler, coordinates, Join(step.x(), Float(0.0f)),
                                   Join(Float(0.0f), step.y()));
  } else {
    color = texture.Sample(sampler, coordinates, lod);
  }
  return shader.Finish();
}

// One triangle whose long side passes through the far corner of the canvas, so each pixel is drawn
// once and no inner edge shows.
const std::vector<TestVertex> kWholeCanvas = {{0, 0}, {2 * kCanvasSize, 0}, {0, 2 * kCanvasSize}};

struct Placement {
  float start_x, start_y;
  float step_x, step_y;
  float lod;  // Ignored with gradients.
};

// lod is for the model alone. With gradients the shader finds its own level, so lod has to be the
// one that the steps lead to; without them it has to equal the placement's.
void CompareWithModel(TestDevice& device, const TestTexture& texture,
                      const D3D12_SAMPLER_DESC& sampler, const Placement& placement,
                      bool has_gradients, double lod) {
  const Shader vertex_shader = VertexShader();
  const Shader pixel_shader = SamplingShader(has_gradients);
  device.SetTexture(0, texture.resource.Get());
  device.SetSampler(0, sampler);
  const Resource vertices = CreateVertices(device, kWholeCanvas);
  const auto& [start_x, start_y, step_x, step_y, given_lod] = placement;
  device.SetConstants(
      Floats({kCanvasSize, kCanvasSize, 0, 0, start_x, start_y, step_x, step_y, given_lod}));
  Canvas canvas(device, kCanvasSize, kCanvasSize, DXGI_FORMAT_R32G32B32A32_FLOAT);
  canvas.Draw({.vertex = vertex_shader, .pixel = pixel_shader, .vertex_count = 3});
  const std::vector<uint32_t> pixels = canvas.Pixels();
  const Model model{texture, sampler};
  int wrong = 0;
  for (uint32_t i = 0; i < kCanvasSize * kCanvasSize; ++i) {
    const float x = static_cast<float>(i % kCanvasSize) + 0.5f;
    const float y = static_cast<float>(i / kCanvasSize) + 0.5f;
    const Texel expected = model.Sample(x * step_x + start_x, y * step_y + start_y, lod);
    for (int j = 0; j < 4; ++j) {
      const float value = std::bit_cast<float>(pixels[i * 4 + j]);
      if (std::abs(value - expected[j]) > 1e-6 && ++wrong < 4) {
        ADD_FAILURE() << x << ", " << y << " component " << j << ": " << value << " instead of "
                      << expected[j];
      }
    }
  }
}

class SamplingTest : public ::testing::TestWithParam<int> {
 protected:
  // Has to stay ahead of texture_, whose constructor uploads through it.
  TestDevice device_{GetParam()};
  TestTexture texture_{device_};
};

TEST_P(SamplingTest, FiltersAndAddressModes) {
  // Steps are powers of two, so coordinates are the same in any precision.
  constexpr Placement kPlacements[] = {
      {-1.5f, -1.25f, 3.0f / 64, 5.0f / 64, 0},     // Far beyond the edges.
      {0.0f, 0.0f, 1.0f / 64, 1.0f / 64, 0},        // Magnified.
      {-0.5f, 0.25f, 2.0f / 64, 1.0f / 64, 1.25f},  // Between levels.
      {0.125f, 0.0f, 1.0f / 64, 1.0f / 64, 9.0f},
  };
  for (const int filter : {0x00, 0x01, 0x04, 0x05, 0x10, 0x11, 0x14, 0x15}) {
    for (int mode = D3D12_TEXTURE_ADDRESS_MODE_WRAP; mode <= D3D12_TEXTURE_ADDRESS_MODE_MIRROR_ONCE;
         ++mode) {
      D3D12_SAMPLER_DESC sampler = SamplerDescription(
          static_cast<D3D12_FILTER>(filter), static_cast<D3D12_TEXTURE_ADDRESS_MODE>(mode));
      std::copy_n(kBorder, 4, sampler.BorderColor);
      for (const Placement& placement : kPlacements) {
        SCOPED_TRACE(::testing::Message() << "filter " << filter << " mode " << mode << " lod "
                                          << placement.lod << " from " << placement.start_x);
        // The last placement asks for level 9: shader and model get the same number, and each has
        // to clamp it to 4.
        CompareWithModel(device_, texture_, sampler, placement, false, placement.lod);
      }
    }
  }
}

TEST_P(SamplingTest, LevelsFromGradients) {
  // The expected level is the binary logarithm of the longer step: 2 and 1 give 1, 0.25 and 0.5
  // give -1. It is written down before clamping, so 64 texels give 6, which the model cuts to 4.
  const struct {
    int line;
    float step_x, step_y;  // In texels.
    float min_lod, max_lod;
    double lod;
  } kCases[] = {
      {__LINE__, 1, 1, 0, 100, 0},   {__LINE__, 0.25f, 0.5f, 0, 100, -1},
      {__LINE__, 2, 1, 0, 100, 1},   {__LINE__, 1, 4, 0, 100, 2},
      {__LINE__, 16, 16, 0, 100, 4}, {__LINE__, 1, 1, 2, 100, 0},
      {__LINE__, 8, 8, 0, 1.5f, 3},  {__LINE__, 64, 1, 0, 100, 6},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    D3D12_SAMPLER_DESC sampler =
        SamplerDescription(D3D12_FILTER_MIN_MAG_MIP_LINEAR, D3D12_TEXTURE_ADDRESS_MODE_WRAP);
    sampler.MinLOD = test.min_lod;
    sampler.MaxLOD = test.max_lod;
    CompareWithModel(device_, texture_, sampler,
                     {0, 0, test.step_x / kWidth, test.step_y / kHeight, 0}, true, test.lod);
  }
}

// Along the longer side of a pixel's footprint the picture stays as sharp as along the shorter one,
// up to the sampler's limit.
TEST_P(SamplingTest, AnisotropyKeepsDetail) {
  // Rows differ in the largest level, the others have one colour each.
  for (uint32_t level = 0; level < kLevelCount; ++level) {
    std::vector<uint8_t>& texels = texture_.levels[level];
    for (size_t i = 0; i < texels.size(); ++i) {
      texels[i] = static_cast<uint8_t>(level ? 40 * level : i / (4 * kWidth) % 2 * 255);
    }
    device_.Upload(texture_.resource.Get(), level, texels);
  }
  // The level comes from the shorter step or from the longer one divided by the limit, whichever
  // is greater: 16 and 1 with a limit of 4 give 4 texels and level 2, with a limit of 16 they give
  // 1 and level 0. The model gets by with a single sample, since level 0 does not change in x and
  // the other levels do not change at all.
  const struct {
    int line;
    float step_x, step_y;  // In texels.
    uint32_t limit;
    double lod;
  } kCases[] = {
      {__LINE__, 4, 1, 16, 0},  {__LINE__, 8, 1, 8, 0},  {__LINE__, 16, 1, 16, 0},
      {__LINE__, 16, 1, 4, 2},  {__LINE__, 32, 1, 1, 5}, {__LINE__, 2, 32, 16, 1},
      {__LINE__, 1, 64, 16, 2},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    D3D12_SAMPLER_DESC sampler =
        SamplerDescription(D3D12_FILTER_ANISOTROPIC, D3D12_TEXTURE_ADDRESS_MODE_WRAP);
    sampler.MaxAnisotropy = test.limit;
    CompareWithModel(device_, texture_, sampler,
                     {0, 0, test.step_x / kWidth, test.step_y / kHeight, 0}, true, test.lod);
  }
}

// A texture drawn at its own size comes out exactly, though the coordinates do not.
TEST_P(SamplingTest, OwnSizeIsExact) {
  // Not a power of two, so 1.0f / 61 is rounded and coordinates miss the texel centers a little.
  // The miss is far below 1/512 of a texel, so rounding to 1/256 takes the neighbour's weight back
  // to 0.
  constexpr uint32_t kSize = 61;
  std::vector<uint8_t> texels(kSize * kSize * 4);
  std::mt19937 random(3);
  for (uint8_t& value : texels) value = static_cast<uint8_t>(random());
  const Resource texture =
      device_.Create(TextureDescription(kSize, kSize, DXGI_FORMAT_R8G8B8A8_UNORM));
  device_.Upload(texture.Get(), 0, texels);
  device_.SetTexture(0, texture.Get());
  device_.SetSampler(
      0, SamplerDescription(D3D12_FILTER_MIN_MAG_MIP_LINEAR, D3D12_TEXTURE_ADDRESS_MODE_CLAMP));
  const Resource vertices = CreateVertices(device_, kWholeCanvas);
  device_.SetConstants(Floats({kSize, kSize, 0, 0, 0, 0, 1.0f / kSize, 1.0f / kSize, 0}));
  const Shader vertex_shader = VertexShader();
  const Shader pixel_shader = SamplingShader(false);
  Canvas canvas(device_, kSize, kSize);
  canvas.Draw({.vertex = vertex_shader, .pixel = pixel_shader, .vertex_count = 3});
  std::vector<uint32_t> expected(kSize * kSize);
  std::memcpy(expected.data(), texels.data(), texels.size());
  EXPECT_TRUE(testing::SameElements(canvas.Pixels(), expected));
}

INSTANTIATE_TEST_SUITE_P(Workers, SamplingTest, ::testing::Values(1, 0));

}  // namespace
}  // namespace orvane::graphics::d3d12
