// One way of looking at the embedded framebuffer: from which tile, with which pitch, samples and
// format. Every key is a render target of its own on the host.
#pragma once

#include <orvane/graphics/registers/edram_geometry.h>

#include <bit>
#include <cstdint>

namespace orvane::graphics {

// All zeros stand for no render target.
struct RenderTargetKey {
  uint32_t word() const { return std::bit_cast<uint32_t>(*this); }
  bool empty() const { return word() == 0; }
  bool operator==(const RenderTargetKey& other) const { return word() == other.word(); }

  // Another target with the same pitch and samples.
  RenderTargetKey At(uint32_t base, bool depth, uint32_t format) const {
    RenderTargetKey key = *this;
    key.base_tile = base;
    key.is_depth = depth;
    key.resource_format = format;
    return key;
  }

  ColorRenderTargetFormat color_format() const { return ColorRenderTargetFormat{resource_format}; }
  DepthRenderTargetFormat depth_format() const;
  const char* format_name() const;

  bool is_64bpp() const { return !is_depth && Is64bpp(color_format()); }
  // From one row of tiles to the next.
  uint32_t stride_tiles() const { return uint32_t{pitch_tiles} << is_64bpp(); }
  // In pixels.
  uint32_t width() const { return pitch_tiles * GetTileWidth(msaa); }

  uint32_t base_tile : 11;
  uint32_t pitch_tiles : 8;  // At 32 bits per sample.
  xenos::MsaaSamples msaa : 2;
  bool is_depth : 1;
  uint32_t resource_format : 4;
  uint32_t unused_26 : 6;
};

}  // namespace orvane::graphics
