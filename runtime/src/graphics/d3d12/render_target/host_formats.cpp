/*
 * Translates guest render target formats into the DXGI formats of a host resource and of the views
 * over it. Two internal tables, one for color and one for depth, give a whole row for a format,
 * and the public functions each return one member of that row. Nothing is stored between calls.
 * Since a row's views lie over the same resource, its formats have to stay in one castable family
 * when a row is changed.
 */
#include <orvane/graphics/d3d12/services/render_target_settings.h>

namespace orvane::graphics::d3d12 {

namespace {

struct ColorFormats {
  DXGI_FORMAT resource;
  // A row that gives just the resource format uses it in the other two roles as well, so
  // {DXGI_FORMAT_R10G10B10A2_UNORM} also draws and transfers as that.
  DXGI_FORMAT draw = resource;
  DXGI_FORMAT transfer = resource;
};

ColorFormats GetFormats(ColorRenderTargetFormat format, bool gamma_as_unorm16) {
  using enum ColorRenderTargetFormat;
  switch (GetStorageFormat(format)) {
    case k_8_8_8_8:
      return {DXGI_FORMAT_R8G8B8A8_UNORM};
    case k_8_8_8_8_GAMMA:
      return {gamma_as_unorm16 ? DXGI_FORMAT_R16G16B16A16_UNORM : DXGI_FORMAT_R8G8B8A8_UNORM};
    case k_2_10_10_10:
      return {DXGI_FORMAT_R10G10B10A2_UNORM};
    case k_2_10_10_10_FLOAT:
      return {DXGI_FORMAT_R16G16B16A16_FLOAT};
    case k_16_16:
      // The typeless resource can be seen as SNORM for drawing and as UINT for transfers. Integer
      // views keep the bits: as SNORM, 0x8000 and 0x8001 both read as -1.0, so a copy could turn
      // one into the other.
      return {DXGI_FORMAT_R16G16_TYPELESS, DXGI_FORMAT_R16G16_SNORM, DXGI_FORMAT_R16G16_UINT};
    case k_16_16_16_16:
      return {DXGI_FORMAT_R16G16B16A16_TYPELESS, DXGI_FORMAT_R16G16B16A16_SNORM,
              DXGI_FORMAT_R16G16B16A16_UINT};
    case k_16_16_FLOAT:
      return {DXGI_FORMAT_R16G16_TYPELESS, DXGI_FORMAT_R16G16_FLOAT, DXGI_FORMAT_R16G16_UINT};
    case k_16_16_16_16_FLOAT:
      return {DXGI_FORMAT_R16G16B16A16_TYPELESS, DXGI_FORMAT_R16G16B16A16_FLOAT,
              DXGI_FORMAT_R16G16B16A16_UINT};
    case k_32_FLOAT:
      return {DXGI_FORMAT_R32_TYPELESS, DXGI_FORMAT_R32_FLOAT, DXGI_FORMAT_R32_UINT};
    case k_32_32_FLOAT:
      return {DXGI_FORMAT_R32G32_TYPELESS, DXGI_FORMAT_R32G32_FLOAT, DXGI_FORMAT_R32G32_UINT};
    default:
      // The two defaulted members become DXGI_FORMAT_UNKNOWN too.
      return {DXGI_FORMAT_UNKNOWN};
  }
}

struct DepthFormats {
  // Depth and stencil are separate planes to a shader, so reading both takes two views, while one
  // format serves drawing.
  DXGI_FORMAT resource, draw, depth, stencil;
};

DepthFormats GetFormats(DepthRenderTargetFormat format) {
  switch (format) {
    case DepthRenderTargetFormat::kD24S8:
      return {DXGI_FORMAT_R24G8_TYPELESS, DXGI_FORMAT_D24_UNORM_S8_UINT,
              DXGI_FORMAT_R24_UNORM_X8_TYPELESS, DXGI_FORMAT_X24_TYPELESS_G8_UINT};
    case DepthRenderTargetFormat::kD24FS8:
      // The depth plane has 32-bit floats here, and the stencil moves to a second 32-bit word, so
      // a host pixel takes 64 bits.
      return {DXGI_FORMAT_R32G8X24_TYPELESS, DXGI_FORMAT_D32_FLOAT_S8X24_UINT,
              DXGI_FORMAT_R32_FLOAT_X8X24_TYPELESS, DXGI_FORMAT_X32_TYPELESS_G8X24_UINT};
  }
  // A value outside the two cases gives zeros, which are DXGI_FORMAT_UNKNOWN.
  return {};
}

}  // namespace

DXGI_FORMAT GetColorResourceDXGIFormat(ColorRenderTargetFormat format, bool gamma_as_unorm16) {
  return GetFormats(format, gamma_as_unorm16).resource;
}
DXGI_FORMAT GetColorDrawDXGIFormat(ColorRenderTargetFormat format, bool gamma_as_unorm16) {
  return GetFormats(format, gamma_as_unorm16).draw;
}
DXGI_FORMAT GetColorOwnershipTransferDXGIFormat(ColorRenderTargetFormat format,
                                                bool gamma_as_unorm16) {
  return GetFormats(format, gamma_as_unorm16).transfer;
}

DXGI_FORMAT GetDepthResourceDXGIFormat(DepthRenderTargetFormat format) {
  return GetFormats(format).resource;
}
DXGI_FORMAT GetDepthDSVDXGIFormat(DepthRenderTargetFormat format) {
  return GetFormats(format).draw;
}
DXGI_FORMAT GetDepthSRVDepthDXGIFormat(DepthRenderTargetFormat format) {
  return GetFormats(format).depth;
}
DXGI_FORMAT GetDepthSRVStencilDXGIFormat(DepthRenderTargetFormat format) {
  return GetFormats(format).stencil;
}

}  // namespace orvane::graphics::d3d12
