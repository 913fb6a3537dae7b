// The console GPU's special number formats, converted on the CPU, and its render-target formats.
// The shaders' own conversions are in the translator; both give the same values.
#pragma once

#include <cstdint>

namespace orvane::graphics {

namespace xenos {

enum class ColorRenderTargetFormat : uint32_t {
  k_8_8_8_8 = 0,
  k_8_8_8_8_GAMMA = 1,
  k_2_10_10_10 = 2,
  k_2_10_10_10_FLOAT = 3,
  k_16_16 = 4,
  k_16_16_16_16 = 5,
  k_16_16_FLOAT = 6,
  k_16_16_16_16_FLOAT = 7,
  k_2_10_10_10_AS_10_10_10_10 = 10,
  k_2_10_10_10_FLOAT_AS_16_16_16_16 = 12,
  k_32_FLOAT = 14,
  k_32_32_FLOAT = 15,
};

enum class DepthRenderTargetFormat : uint32_t { kD24S8 = 0, kD24FS8 = 1 };

// "kUnknown" for numbers that name no format.
const char* GetColorRenderTargetFormatName(uint32_t format);
const char* GetDepthRenderTargetFormatName(uint32_t format);

// Piecewise-linear gamma: 8 bits of gamma stand for 10 bits of light. Both are clamped to 0..1.
float PWLGammaToLinear(float gamma);
float LinearToPWLGamma(float linear);
// The way back truncates, so light that has been stored or blended is raised by this first. It may
// have been rounded down, and a byte that nothing changed would fall by one.
inline constexpr float kLinearToGammaMargin = 0.5f / 65535;

// 10 bits: three of exponent, seven of mantissa, no sign.
float Float7e3To32(uint32_t value);

// 24 bits: four of exponent, twenty of mantissa, no sign.
float Float20e4To32(uint32_t value);
// What is out of range becomes the nearest value, NaN becomes 0.
uint32_t Float32To20e4(float value, bool round_to_nearest_even);

}  // namespace xenos

using xenos::ColorRenderTargetFormat;
using xenos::DepthRenderTargetFormat;

// What br_edram_rt_format_flags tells the shader of a render target, besides its format.
enum EdramRTFormatFlags : uint32_t {
  kEdramRTFormatFlag64bpp = 0x10,
  kEdramRTFormatFlagColorFixed = 0x20,
  kEdramRTFormatFlagAlphaFixed = 0x40,
};

// The format with its flags.
constexpr uint32_t GetEdramRTFormatFlags(ColorRenderTargetFormat format) {
  const auto number = static_cast<uint32_t>(format);
  switch (format) {
    case ColorRenderTargetFormat::k_8_8_8_8:
    case ColorRenderTargetFormat::k_8_8_8_8_GAMMA:
    case ColorRenderTargetFormat::k_2_10_10_10:
    case ColorRenderTargetFormat::k_2_10_10_10_AS_10_10_10_10:
    case ColorRenderTargetFormat::k_16_16:
      return number | kEdramRTFormatFlagColorFixed | kEdramRTFormatFlagAlphaFixed;
    case ColorRenderTargetFormat::k_16_16_16_16:
      return number | kEdramRTFormatFlag64bpp | kEdramRTFormatFlagColorFixed |
             kEdramRTFormatFlagAlphaFixed;
    case ColorRenderTargetFormat::k_2_10_10_10_FLOAT:
    case ColorRenderTargetFormat::k_2_10_10_10_FLOAT_AS_16_16_16_16:
      return number | kEdramRTFormatFlagAlphaFixed;
    case ColorRenderTargetFormat::k_16_16_16_16_FLOAT:
    case ColorRenderTargetFormat::k_32_32_FLOAT:
      return number | kEdramRTFormatFlag64bpp;
    default:
      return number;
  }
}

}  // namespace orvane::graphics
