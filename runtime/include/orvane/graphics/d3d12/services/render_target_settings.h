// How the guest's render targets are kept on Direct3D 12: what was decided at set-up, and the
// formats of their resources and views. Plain values, for any thread.
#pragma once

#include <dxgiformat.h>
#include <orvane/graphics/registers/edram_geometry.h>

namespace orvane::graphics::d3d12 {

struct RenderTargetSettings {
  // Without the device's support, two samples are the first and the last of four.
  bool EmulatesSamples(xenos::MsaaSamples msaa) const {
    return msaa == xenos::MsaaSamples::k2X && !msaa_2x_supported;
  }
  uint32_t GetHostSampleCount(xenos::MsaaSamples msaa) const {
    return EmulatesSamples(msaa) ? 4 : GetSampleCount(msaa);
  }
  uint32_t GetHostSampleMask(xenos::MsaaSamples msaa) const {
    return EmulatesSamples(msaa) ? 0b1001 : 0xFFFFFFFF;
  }

  EdramLayout edram;
  bool use_stencil_reference_output = false;
  bool gamma_render_target_as_unorm16 = false;
  bool depth_float24_round = false;
  bool depth_float24_convert_in_pixel_shader = false;
  bool msaa_2x_supported = false;
};

// As floats, these would lose the bits of NaNs and of -32768.
constexpr bool IsTransferredAsIntegers(ColorRenderTargetFormat format) {
  return GetComponentWidths(format)[0] >= 16;
}

// DXGI_FORMAT_UNKNOWN for numbers that name no format.
DXGI_FORMAT GetColorResourceDXGIFormat(ColorRenderTargetFormat format, bool gamma_as_unorm16);
DXGI_FORMAT GetColorDrawDXGIFormat(ColorRenderTargetFormat format, bool gamma_as_unorm16);
// Also that of the view which shaders read.
DXGI_FORMAT GetColorOwnershipTransferDXGIFormat(ColorRenderTargetFormat format,
                                                bool gamma_as_unorm16);
DXGI_FORMAT GetDepthResourceDXGIFormat(DepthRenderTargetFormat format);
DXGI_FORMAT GetDepthDSVDXGIFormat(DepthRenderTargetFormat format);
DXGI_FORMAT GetDepthSRVDepthDXGIFormat(DepthRenderTargetFormat format);
DXGI_FORMAT GetDepthSRVStencilDXGIFormat(DepthRenderTargetFormat format);

}  // namespace orvane::graphics::d3d12
