// The gamma and FXAA shaders on the device, against plain models of both.
#include "graphics/d3d12/commands/swap/swap_shaders.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>

#include "dxbc/testing/checker.h"
#include "graphics/d3d12/texture/scaled_copy_shaders.h"
#include "testing/d3d12_device/test_device.h"
#include "testing/device_pass.h"

namespace orvane::graphics::d3d12 {
namespace {

using orvane::testing::ExpectDevicePass;
using ::testing::IsEmpty;

// Not multiples of the thread group's sides.
constexpr int kWidth = 150, kHeight = 101;
constexpr int kPixelCount = kWidth * kHeight;

using Color = std::array<double, 4>;
using Texel16 = std::array<uint16_t, 4>;

// The weights must equal those in WriteGammaShader. It gives both the expected alpha and the luma
// in the FXAA test's picture.
double Luma(const Color& color) {
  return 0.299 * color[0] + 0.587 * color[1] + 0.114 * color[2];
}

class SwapShaders : public ::testing::Test {
 protected:
  // Texels are packed row by row without padding, kPixelCount of them, and Texel must have the
  // size of one pixel in the format.
  template <typename Texel>
  Resource Texture(DXGI_FORMAT format, const std::vector<Texel>& texels) {
    Resource texture = device.Create(TextureDescription(kWidth, kHeight, format));
    device.Upload(texture.Get(), 0,
                  {reinterpret_cast<const uint8_t*>(texels.data()), texels.size() * sizeof(Texel)});
    return texture;
  }

  std::vector<uint8_t> RunInto(DXGI_FORMAT format, const std::vector<uint8_t>& shader) {
    const Resource output = device.Create(
        TextureDescription(kWidth, kHeight, format, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS));
    const D3D12_UNORDERED_ACCESS_VIEW_DESC view = {
        .Format = format, .ViewDimension = D3D12_UAV_DIMENSION_TEXTURE2D, .Texture2D = {}};
    device->CreateUnorderedAccessView(output.Get(), nullptr, &view, device.WritableView(0));
    // In the order of SwapConstants, with the inverses passed as the bits of their floats.
    device.SetConstants({kWidth, kHeight, std::bit_cast<uint32_t>(1.0f / kWidth),
                         std::bit_cast<uint32_t>(1.0f / kHeight)});
    // 10 by 13 groups, which is 160 by 104 threads for 150 by 101 pixels, so the shader's own
    // bounds check is exercised too.
    device.Dispatch(shader, kWidth / kSwapGroupWidth + 1, kHeight / kSwapGroupHeight + 1);
    return device.Download(output.Get());
  }

  // Reads the result in 16 bits per channel, finer than the tolerance of WithinOneStep, so that
  // rounding in the output format can't hide or cause a mismatch.
  std::vector<Color> Run(const std::vector<uint8_t>& shader) {
    EXPECT_THAT(dxbc::CheckContainer(shader), IsEmpty());
    const std::vector<uint8_t> bytes = RunInto(DXGI_FORMAT_R16G16B16A16_UNORM, shader);
    std::vector<Color> colors(kPixelCount);
    // Here i counts channels, not pixels: each is two bytes with the low one first, and four make
    // a colour.
    for (size_t i = 0; i < colors.size() * 4; ++i)
      colors[i / 4][i % 4] = (bytes[i * 2] | bytes[i * 2 + 1] << 8) / 65535.0;
    return colors;
  }

  std::vector<uint32_t> Noise(size_t count) {
    std::vector<uint32_t> words(count);
    // Without std::ref the generator would be copied, and every call would return the same words.
    std::ranges::generate(words, std::ref(random));
    return words;
  }

  TestDevice device{2};
  // The fixed seed makes a failure repeatable; each test gets a new fixture and so starts the
  // sequence again.
  std::mt19937 random{1};
};

// One step of a ten-bit channel, for alpha as well.
bool WithinOneStep(const Color& a, const Color& b) {
  return std::ranges::equal(a, b, [](double x, double y) { return std::abs(x - y) <= 1.0 / 1023; });
}

// Random words serve as pixels and as ramps. As such a ramp has no smooth course, a neighbouring
// entry or a swapped channel would give a clearly different colour.
TEST_F(SwapShaders, GammaRampsEqualTheirModels) {
  const std::vector<uint32_t> pixels = Noise(kPixelCount);
  for (const GammaRamp kind : {GammaRamp::kTable, GammaRamp::kPwl}) {
    const bool is_pwl = kind == GammaRamp::kPwl;
    // Three entries for each of 128 segments, or one for each of 256 byte values.
    const std::vector<uint32_t> ramp = Noise(is_pwl ? 384 : 256);
    const Resource buffer = device.CreateBuffer(ramp);
    const D3D12_SHADER_RESOURCE_VIEW_DESC view = {
        .Format = is_pwl ? DXGI_FORMAT_R16G16_UINT : DXGI_FORMAT_R10G10B10A2_UNORM,
        .ViewDimension = D3D12_SRV_DIMENSION_BUFFER,
        .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
        .Buffer = {.NumElements = static_cast<UINT>(ramp.size())}};
    device->CreateShaderResourceView(buffer.Get(), &view, device.ShaderView(0));
    const Resource source =
        Texture(is_pwl ? DXGI_FORMAT_R10G10B10A2_UNORM : DXGI_FORMAT_R8G8B8A8_UNORM, pixels);
    device.SetTexture(1, source.Get());

    // Works on the raw bits instead of normalized colours. In the table red is at bit 20 and blue
    // at bit 0. For PWL, value 500 in green reads entry 62 * 3 + 1 = 187 and adds 4 / 8 of its
    // delta; 65472 is 1023 * 64.
    const auto model = [&](uint32_t pixel, uint32_t channel) {
      if (!is_pwl) return (ramp[pixel >> 8 * channel & 255] >> (20 - 10 * channel) & 1023) / 1023.0;
      const uint32_t value = pixel >> 10 * channel & 1023;
      const uint32_t piece = ramp[value / 8 * 3 + channel];
      return std::min(((piece & 0xFFFF) + (piece >> 16) * (value % 8) / 8.0) / 65472, 1.0);
    };
    for (const bool with_luma : {false, true}) {
      const std::vector<uint8_t> shader = WriteGammaShader(kind, with_luma);
      ExpectDevicePass({shader}, [&] {
        // The ten-bit format has only two bits of alpha, too few for luma.
        return RunInto(with_luma ? DXGI_FORMAT_R16G16B16A16_UNORM : DXGI_FORMAT_R10G10B10A2_UNORM,
                       shader);
      });
      const std::vector<Color> colors = Run(shader);
      for (size_t i = 0; i < pixels.size(); ++i) {
        Color expected = {model(pixels[i], 0), model(pixels[i], 1), model(pixels[i], 2), 1};
        if (with_luma) expected[3] = Luma(expected);
        ASSERT_PRED2(WithinOneStep, colors[i], expected) << "pwl " << is_pwl << ", pixel " << i;
      }
    }
  }
}

// FXAA for one pixel at a time, in doubles. It refers to the image without owning it, so the image
// must outlive the model.
struct FxaaModel {
  Color Texel(int x, int y) const {
    // Clamping repeats the border pixels, as the sampler's address mode does on the device.
    const Texel16& texel = image[static_cast<size_t>(std::clamp(y, 0, kHeight - 1) * kWidth +
                                                     std::clamp(x, 0, kWidth - 1))];
    return {texel[0] / 65535.0, texel[1] / 65535.0, texel[2] / 65535.0, texel[3] / 65535.0};
  }
  // Pixel centres are at whole numbers here, so the half pixel that the shader adds is absent.
  // Rounding down, not towards zero, matters at the border: -0.5 lies between -1 and 0.
  Color Bilinear(double x, double y) const {
    const int left = static_cast<int>(std::floor(x)), top = static_cast<int>(std::floor(y));
    Color color;
    for (size_t c = 0; c < 4; ++c) {
      color[c] = std::lerp(
          std::lerp(Texel(left, top)[c], Texel(left + 1, top)[c], x - left),
          std::lerp(Texel(left, top + 1)[c], Texel(left + 1, top + 1)[c], x - left), y - top);
    }
    return color;
  }

  // Where the pixel is sampled instead, as an offset. Ties, as between the two directions at a
  // corner, are decided by rounding on the device, and by the bias here.
  std::pair<double, double> Shift(int x, int y, double bias) const {
    const auto l = [&](int dx, int dy) { return Texel(x + dx, y + dy)[3]; };
    const double m = l(0, 0);
    const auto [lowest, highest] = std::minmax({m, l(0, -1), l(0, 1), l(-1, 0), l(1, 0)});
    // Too little contrast: the pixel stays where it is.
    if (highest - lowest < std::max(threshold_min, highest * threshold)) return {};

    double horizontal = 0, vertical = 0, mean = 0;
    for (int i = -1; i <= 1; ++i) {
      const double weight = i == 0 ? 2 : 1;
      horizontal += weight * std::abs(l(i, -1) - 2 * l(i, 0) + l(i, 1));
      vertical += weight * std::abs(l(-1, i) - 2 * l(0, i) + l(1, i));
      // Over the three columns each side is counted twice and each corner once, 12 in all; the
      // pixel itself isn't part of the mean.
      mean += (weight * (l(i, -1) + l(i, 1)) + (i == 0 ? 0 : 2 * l(i, 0))) / 12;
    }
    // A positive bias turns a near tie towards horizontal, a negative one towards vertical. The
    // side below is chosen likewise.
    const int along_x = horizontal + bias >= vertical, along_y = !along_x;
    const int side =
        std::abs(l(-along_y, -along_x) - m) + bias >= std::abs(l(along_y, along_x) - m) ? -1 : 1;
    const int across_x = side * along_y, across_y = side * along_x;
    const double other = l(across_x, across_y), edge = (m + other) / 2;

    const auto search = [&](int direction) {
      double distance = steps[0], end = 0;
      // Breaking skips the increment, so the distance stays at the sample that found the end. If
      // none does, it is the sum of all steps.
      for (size_t i = 1; i < steps.size(); distance += steps[i++]) {
        end = Bilinear(x + across_x / 2.0 + direction * along_x * distance,
                       y + across_y / 2.0 + direction * along_y * distance)[3] -
              edge;
        if (std::abs(end) + bias >= std::abs(other - m) / 4) break;
      }
      return std::pair(distance, end);
    };
    const auto back = search(-1), forth = search(1);
    const auto [distance, end] = back.first < forth.first ? back : forth;
    const double by_edge =
        (end < 0) != (m < edge) ? 0.5 - distance / (back.first + forth.first) : 0;
    const double contrast = std::min(std::abs(mean - m) / (highest - lowest), 1.0);
    const double shift =
        std::max(by_edge, std::pow((3 - 2 * contrast) * contrast * contrast, 2) * subpixel);
    return {shift * across_x, shift * across_y};
  }

  const std::vector<Texel16>& image;
  std::vector<double> steps;
  double subpixel;
  double threshold;
  double threshold_min;
};

// Edges of every slope and contrast, and single pixels. A little noise keeps decisions from ties.
std::vector<Texel16> DrawEdges(std::mt19937& random) {
  std::uniform_real_distribution<double> unit;
  std::vector<Color> colors(kPixelCount);
  // Radii fall from 200 to 1, and later circles cover earlier ones, so small shapes stay visible
  // on top of large ones.
  for (int shape = 0; shape < 200; ++shape) {
    const double x = unit(random) * kWidth, y = unit(random) * kHeight,
                 radius = 200.0 / (shape + 1);
    const Color color = {unit(random), unit(random), unit(random)};
    for (int i = 0; i < kPixelCount; ++i) {
      if (std::hypot(i % kWidth - x, i / kWidth - y) < radius)
        colors[static_cast<size_t>(i)] = color;
    }
  }
  std::vector<Texel16> image;
  for (const Color& color : colors) {
    const auto fixed = [&](double value) {
      // At most 65500, which fits 16 bits. The noise spans less than 0.04, so on its own it stays
      // below the default preset's minimum of 0.0833.
      return static_cast<uint16_t>(value * 63000 + unit(random) * 2500);
    };
    image.push_back({fixed(color[0]), fixed(color[1]), fixed(color[2]), fixed(Luma(color))});
  }
  return image;
}

TEST_F(SwapShaders, BothFxaaPresetsEqualTheirModel) {
  const std::vector<Texel16> image = DrawEdges(random);
  const Resource source = Texture(DXGI_FORMAT_R16G16B16A16_UNORM, image);
  device.SetTexture(0, source.Get());
  device.SetSampler(
      0, SamplerDescription(D3D12_FILTER_MIN_MAG_MIP_LINEAR, D3D12_TEXTURE_ADDRESS_MODE_CLAMP));
  // The numbers are repeated from the shader's presets, so a change to a preset has to be made in
  // both places.
  const std::pair<FxaaQuality, FxaaModel> presets[] = {
      {FxaaQuality::kDefault, {image, {1, 1.5, 2, 4, 12}, 0.75, 0.166, 0.0833}},
      {FxaaQuality::kExtreme, {image, {1, 1, 1, 1, 1, 1.5, 2, 2, 2, 2, 4, 8}, 1, 0.063, 0.0312}}};
  for (const auto& [quality, model] : presets) {
    const std::vector<uint8_t> shader = WriteFxaaShader(quality);
    ExpectDevicePass({shader}, [&] { return RunInto(DXGI_FORMAT_R10G10B10A2_UNORM, shader); });
    const std::vector<Color> colors = Run(shader);
    int shifted = 0;
    for (int i = 0; i < kPixelCount; ++i) {
      const int x = i % kWidth, y = i / kWidth;
      // Counted so that the check after the loop can tell that the picture really sets the filter
      // to work; otherwise a plain copy could pass.
      shifted += model.Shift(x, y, 0) != std::pair(0.0, 0.0);
      bool matches = false;
      // A pixel may match any of four variants: ties decided either way, each with the sampler's
      // rounding going either way. An offset of 40.48 / 256 is tried as 40 and as 41.
      for (const double tie_bias : {-1e-6, 1e-6}) {
        const auto [dx, dy] = model.Shift(x, y, tie_bias);
        // Samplers place themselves in 256ths of a texel.
        for (const double bias : {-0.05, 0.05}) {
          Color expected = model.Bilinear(x + std::round(dx * 256 + bias) / 256,
                                          y + std::round(dy * 256 + bias) / 256);
          // The filter writes 1, while the interpolated alpha still holds luma.
          expected[3] = 1;
          matches |= WithinOneStep(colors[static_cast<size_t>(i)], expected);
        }
      }
      EXPECT_TRUE(matches) << "steps " << model.steps.size() << ", at " << x << ", " << y;
    }
    EXPECT_GT(shifted, 1000);
  }
}

TEST(DownscaleShader, IsWellFormed) {
  // Checks the container only; the shader isn't run here.
  EXPECT_THAT(dxbc::CheckContainer(WriteDownscaleShader()), IsEmpty());
}

}  // namespace
}  // namespace orvane::graphics::d3d12
