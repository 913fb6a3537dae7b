/*
 * Converts values between the GPU's number formats and ordinary floats, and names render target
 * formats. The functions share no state. Gamma input is clamped first, while the small float
 * conversions work directly on the bits.
 */
#include <orvane/graphics/registers/value_conversions.h>

#include <algorithm>
#include <bit>
#include <cmath>

namespace orvane::graphics::xenos {

namespace {

// NaN becomes 0.
float Clamp01(float value) {
  // A comparison with NaN is false, so NaN takes the last branch.
  return value > 0.0f ? (value < 1.0f ? value : 1.0f) : 0.0f;
}

}  // namespace

const char* GetColorRenderTargetFormatName(uint32_t format) {
  // Without a default, a compiler can warn about a format that has no case. Unnamed numbers fall
  // out of the switch.
  switch (static_cast<ColorRenderTargetFormat>(format)) {
    using enum ColorRenderTargetFormat;
    case k_8_8_8_8:
      return "k_8_8_8_8";
    case k_8_8_8_8_GAMMA:
      return "k_8_8_8_8_GAMMA";
    case k_2_10_10_10:
      return "k_2_10_10_10";
    case k_2_10_10_10_FLOAT:
      return "k_2_10_10_10_FLOAT";
    case k_16_16:
      return "k_16_16";
    case k_16_16_16_16:
      return "k_16_16_16_16";
    case k_16_16_FLOAT:
      return "k_16_16_FLOAT";
    case k_16_16_16_16_FLOAT:
      return "k_16_16_16_16_FLOAT";
    case k_2_10_10_10_AS_10_10_10_10:
      return "k_2_10_10_10_AS_10_10_10_10";
    case k_2_10_10_10_FLOAT_AS_16_16_16_16:
      return "k_2_10_10_10_FLOAT_AS_16_16_16_16";
    case k_32_FLOAT:
      return "k_32_FLOAT";
    case k_32_32_FLOAT:
      return "k_32_32_FLOAT";
  }
  return "kUnknown";
}

const char* GetDepthRenderTargetFormatName(uint32_t format) {
  switch (static_cast<DepthRenderTargetFormat>(format)) {
    case DepthRenderTargetFormat::kD24S8:
      return "kD24S8";
    case DepthRenderTargetFormat::kD24FS8:
      return "kD24FS8";
  }
  return "kUnknown";
}

// Each segment maps the 8-bit code to a wider one, then adds its top bits. 192 gives 192 * 8 -
// 1024 = 512, plus 512 / 128 = 4, so 516 / 1023.
float PWLGammaToLinear(float gamma) {
  const float value = Clamp01(gamma);
  float scale = 1.0f / 1024, offset = 0.0f;
  if (value >= 192.0f / 255) {
    scale = 1.0f / 128;
    offset = -1024.0f;
  } else if (value >= 96.0f / 255) {
    scale = 1.0f / 256;
    offset = -256.0f;
  } else if (value >= 64.0f / 255) {
    scale = 1.0f / 512;
    offset = -64.0f;
  }
  const float code = value * (255 * 1024.0f * scale) + offset;
  return (std::trunc(code * scale) + code) * (1.0f / 1023);
}

float LinearToPWLGamma(float linear) {
  const float value = Clamp01(linear);
  float multiplier = 1023.0f, offset = 0.0f;
  if (value >= 512.0f / 1023) {
    multiplier = 1023.0f / 8;
    offset = 128.0f / 255;
  } else if (value >= 128.0f / 1023) {
    multiplier = 1023.0f / 4;
    offset = 64.0f / 255;
  } else if (value >= 64.0f / 1023) {
    multiplier = 1023.0f / 2;
    offset = 32.0f / 255;
  }
  // Truncates to a whole code within the segment: 512 / 1023 gives 64, and the offset makes it 192
  // / 255.
  return std::trunc(value * multiplier) * (1.0f / 255) + offset;
}

float Float7e3To32(uint32_t value) {
  uint32_t exponent = value >> 7 & 0x7;
  uint32_t mantissa = value & 0x7F;
  if (!exponent) {
    if (!mantissa) return 0.0f;
    const auto zeros = static_cast<uint32_t>(std::countl_zero(mantissa));
    exponent = 25 - zeros;  // Wraps; the bias below brings it back.
    // Shifts the leading one out of the mantissa. For value 1, zeros is 31, the exponent becomes
    // -6 + 124 = 118, and the result is 2^-9.
    mantissa = mantissa << (zeros - 24) & 0x7F;
  }
  return std::bit_cast<float>(((exponent + 124) << 23) + (mantissa << 16));
}

float Float20e4To32(uint32_t value) {
  uint32_t exponent = value >> 20 & 0xF;
  uint32_t mantissa = value & 0xFFFFF;
  if (!exponent) {
    if (!mantissa) return 0.0f;
    const auto zeros = static_cast<uint32_t>(std::countl_zero(mantissa));
    exponent = 12 - zeros;
    mantissa = mantissa << (zeros - 11) & 0xFFFFF;
  }
  // Changes the exponent bias from 15 to 127, hence 112.
  return std::bit_cast<float>(((exponent + 112) << 23) + (mantissa << 3));
}

uint32_t Float32To20e4(float value, bool round_to_nearest_even) {
  // Also catches NaN.
  if (!(value > 0.0f)) return 0;
  auto bits = std::bit_cast<uint32_t>(value);
  // Clamping here keeps rounding from carrying past 24 bits.
  if (bits > 0x3FFFFFF7) return 0xFFFFFF;
  if (bits <= 0x387FFFFF) {
    // Restores the implied one and shifts it into a denormal. The cap of 24 already gives 0 and
    // keeps the shift below 32.
    bits = ((bits & 0x7FFFFF) | 0x800000) >> std::min(113 - (bits >> 23), 24u);
  } else {
    bits -= 0x38000000;
  }
  // A half rounds to even: low bits 4 become 7 and drop to 0, while 12 becomes 16 and gives 2.
  if (round_to_nearest_even) bits += 3 + (bits >> 3 & 1);
  return bits >> 3;
}

}  // namespace orvane::graphics::xenos
