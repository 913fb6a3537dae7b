/*
 * Turns flags and device features into the path and the settings of the render target cache.
 * ChoosePath comes first, as ChooseSettings needs its result: the interlock path takes fixed depth
 * settings, while host render targets follow the flags and are tested for 2x MSAA. A wish that the
 * device cannot meet leads to a fallback, not to an error.
 */
#include "choose_path.h"

#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/graphics/flags.h>

#include <algorithm>

ORVANE_CVAR(std::string, render_target_path_d3d12, "", "GPU/D3D12",
            "D3D12 render target implementation path")
    .lifecycle(orvane::cvar::Lifecycle::InitOnly);
ORVANE_CVAR(bool, native_stencil_value_output, true, "GPU", "Enable native stencil value output");
// Intel needs this in addition to the general flag above, not instead of it.
ORVANE_CVAR(bool, native_stencil_value_output_d3d12_intel, false, "GPU/D3D12",
            "Native stencil value output for Intel D3D12");

namespace orvane::graphics::d3d12 {

namespace {

using Path = RenderTargetCache::Path;
using ui::d3d12::D3D12Provider;

bool IsIntel(const D3D12Provider& provider) {
  return provider.GetAdapterVendorID() == 0x8086;
}

// In every format that a render target may be drawn in.
bool SupportsTwoSamples(const D3D12Provider& provider, bool gamma_as_unorm16) {
  constexpr DXGI_FORMAT kFormats[] = {
      DXGI_FORMAT_R16G16B16A16_FLOAT, DXGI_FORMAT_R16G16B16A16_SNORM,
      DXGI_FORMAT_R32G32_FLOAT,       DXGI_FORMAT_D32_FLOAT_S8X24_UINT,
      DXGI_FORMAT_R10G10B10A2_UNORM,  DXGI_FORMAT_R8G8B8A8_UNORM,
      DXGI_FORMAT_R16G16_FLOAT,       DXGI_FORMAT_R16G16_SNORM,
      DXGI_FORMAT_R32_FLOAT,          DXGI_FORMAT_D24_UNORM_S8_UINT,
      DXGI_FORMAT_R16G16B16A16_UINT,  DXGI_FORMAT_R32G32_UINT,
      DXGI_FORMAT_R16G16_UINT,        DXGI_FORMAT_R32_UINT};
  // A successful query is not enough: for a sample count that a format lacks, it can report zero
  // quality levels.
  const auto is_supported = [&](DXGI_FORMAT format) {
    D3D12_FEATURE_DATA_MULTISAMPLE_QUALITY_LEVELS levels = {.Format = format, .SampleCount = 2};
    return SUCCEEDED(provider.GetDevice()->CheckFeatureSupport(
               D3D12_FEATURE_MULTISAMPLE_QUALITY_LEVELS, &levels, sizeof levels)) &&
           levels.NumQualityLevels;
  };
  // One format without support rules out 2x for all of them. The gamma format counts only when it
  // is in use.
  return std::ranges::all_of(kFormats, is_supported) &&
         (!gamma_as_unorm16 || is_supported(DXGI_FORMAT_R16G16B16A16_UNORM));
}

}  // namespace

Path ChoosePath(const D3D12Provider& provider) {
  const std::string asked = cvars::render_target_path_d3d12();
  // "rov" asks for the interlock on any adapter, "rtv" on none, and any other value only on Intel.
  // Without rasterizer ordered views even "rov" ends up with host render targets.
  const bool wants_interlock = asked == "rov" || (asked != "rtv" && IsIntel(provider));
  return wants_interlock && provider.AreRasterizerOrderedViewsSupported()
             ? Path::kPixelShaderInterlock
             : Path::kHostRenderTargets;
}

RenderTargetSettings ChooseSettings(const D3D12Provider& provider, Path path,
                                    const EdramLayout& edram) {
  RenderTargetSettings settings = {.edram = edram};
  // Decided before the paths part, so it holds for both.
  settings.use_stencil_reference_output =
      cvars::native_stencil_value_output() && provider.IsPSSpecifiedStencilReferenceSupported() &&
      (!IsIntel(provider) || cvars::native_stencil_value_output_d3d12_intel());
  // Here the depth flags are not consulted, and the gamma and 2x settings keep their defaults.
  if (path == Path::kPixelShaderInterlock) {
    settings.depth_float24_round = true;
    settings.depth_float24_convert_in_pixel_shader = true;
    return settings;
  }
  settings.gamma_render_target_as_unorm16 = cvars::gamma_render_target_as_unorm16();
  settings.depth_float24_round = cvars::depth_float24_round();
  settings.depth_float24_convert_in_pixel_shader = cvars::depth_float24_convert_in_pixel_shader();
  // Needs the gamma setting from above. The flag is tested first, so the device is not queried
  // when it is off.
  settings.msaa_2x_supported =
      cvars::native_2x_msaa() &&
      SupportsTwoSamples(provider, settings.gamma_render_target_as_unorm16);
  if (!settings.msaa_2x_supported) {
    log::Warn(
        log::gpu_category(),
        "2x MSAA is not supported, emulated via top-left and bottom-right samples of 4x MSAA");
  }
  return settings;
}

}  // namespace orvane::graphics::d3d12
