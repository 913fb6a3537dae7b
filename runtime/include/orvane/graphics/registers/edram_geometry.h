// How pixels, samples and tiles of the embedded framebuffer relate at the guest's own resolution,
// and what its color formats consist of.
#pragma once

#include <orvane/graphics/registers/edram_layout.h>
#include <orvane/graphics/registers/xenos.h>

#include <array>
#include <cstdint>

namespace orvane::graphics {

inline constexpr uint32_t kEdramTileCount = EdramLayout::kTileCount;
// In samples of 32 bits.
inline constexpr uint32_t kEdramTileWidth = EdramLayout().tile_width();
inline constexpr uint32_t kEdramTileHeight = EdramLayout().tile_height();
// Of a surface, in pixels: the side of the largest texture.
inline constexpr uint32_t kMaxSurfaceSize = 8192;

constexpr uint32_t GetSampleCount(xenos::MsaaSamples msaa) {
  return 1u << static_cast<uint32_t>(msaa);
}
// Two samples lie below each other, four in a square.
constexpr uint32_t GetSampleColumnsLog2(xenos::MsaaSamples msaa) {
  return msaa >= xenos::MsaaSamples::k4X;
}
constexpr uint32_t GetSampleRowsLog2(xenos::MsaaSamples msaa) {
  return msaa >= xenos::MsaaSamples::k2X;
}

// In pixels.
constexpr uint32_t GetTileWidth(xenos::MsaaSamples msaa, bool is_64bpp = false) {
  return kEdramTileWidth >> (GetSampleColumnsLog2(msaa) + is_64bpp);
}
constexpr uint32_t GetTileHeight(xenos::MsaaSamples msaa) {
  return kEdramTileHeight >> GetSampleRowsLog2(msaa);
}
// The tiles that a row of that many pixels needs at 32 bits per sample.
constexpr uint32_t GetPitchTiles(uint32_t pitch_pixels, xenos::MsaaSamples msaa) {
  return (pitch_pixels + GetTileWidth(msaa) - 1) / GetTileWidth(msaa);
}

constexpr bool Is64bpp(ColorRenderTargetFormat format) {
  return GetEdramRTFormatFlags(format) & kEdramRTFormatFlag64bpp;
}
// In bits, from the lowest ones up; 0 for components that the format lacks.
using ComponentWidths = std::array<uint32_t, 4>;
constexpr ComponentWidths GetComponentWidths(ColorRenderTargetFormat format) {
  using enum ColorRenderTargetFormat;
  switch (format) {
    case k_8_8_8_8:
    case k_8_8_8_8_GAMMA:
      return {8, 8, 8, 8};
    case k_2_10_10_10:
    case k_2_10_10_10_FLOAT:
    case k_2_10_10_10_AS_10_10_10_10:
    case k_2_10_10_10_FLOAT_AS_16_16_16_16:
      return {10, 10, 10, 2};
    case k_16_16:
    case k_16_16_FLOAT:
      return {16, 16};
    case k_16_16_16_16:
    case k_16_16_16_16_FLOAT:
      return {16, 16, 16, 16};
    case k_32_FLOAT:
      return {32};
    case k_32_32_FLOAT:
      return {32, 32};
  }
  return {};
}
// 0 for numbers that name no format.
constexpr uint32_t GetComponentCount(ColorRenderTargetFormat format) {
  const ComponentWidths widths = GetComponentWidths(format);
  return widths[3] ? 4 : widths[1] ? 2 : widths[0] ? 1 : 0;
}
// Some formats differ from another only in how precisely they blend.
constexpr ColorRenderTargetFormat GetStorageFormat(ColorRenderTargetFormat format) {
  using enum ColorRenderTargetFormat;
  return format == k_2_10_10_10_AS_10_10_10_10         ? k_2_10_10_10
         : format == k_2_10_10_10_FLOAT_AS_16_16_16_16 ? k_2_10_10_10_FLOAT
                                                       : format;
}

}  // namespace orvane::graphics
