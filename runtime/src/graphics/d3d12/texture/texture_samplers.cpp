// From a shader's sampler binding and its fetch constant to a Direct3D 12 sampler.
#include <orvane/core/cvar.h>
#include <orvane/graphics/d3d12/services/command_services.h>
#include <orvane/graphics/d3d12/texture/d3d12_texture_cache.h>
#include <orvane/graphics/util/texture_util.h>
#include <orvane/ui/d3d12/d3d12_provider.h>

#include <algorithm>

// Builds a host sampler in two steps that meet in SamplerParameters. GetSamplerParameters reads
// the fetch constant from the registers, lets the shader's instruction override its filters,
// applies the setting below and reduces the result to what the host can tell apart. WriteSampler
// then works from that value alone and reads neither registers nor settings, so equal parameters
// give equal descriptors. Normalization therefore belongs in the first step.
ORVANE_CVAR(int32_t, anisotropic_override, 3, "GPU",
            "Forces anisotropic filtering for eligible textures.\n"
            "Higher values keep textures sharper at oblique angles, but increase texture sampling "
            "cost.\n"
            " -1 = No override\n"
            "  0 = Disable anisotropic filtering\n"
            "  1 = Force 1x anisotropic filtering\n"
            "  2 = Force 2x anisotropic filtering\n"
            "  3 = Force 4x anisotropic filtering\n"
            "  4 = Force 8x anisotropic filtering\n"
            "  5 = Force 16x anisotropic filtering")
    .range(-1, 5);

namespace orvane::graphics::d3d12 {

namespace {

using xenos::ClampMode;

// The nearest mode that the host has, so that equal samplers have equal parameters.
ClampMode Normalize(ClampMode mode) {
  switch (mode) {
    case ClampMode::kClampToHalfway:
      return ClampMode::kClampToEdge;
    case ClampMode::kMirrorClampToHalfway:
    case ClampMode::kMirrorClampToBorder:
      return ClampMode::kMirrorClampToEdge;
    default:
      return mode;
  }
}

// Normalizes again, which leaves modes from GetSamplerParameters as they are, so raw modes may be
// passed too.
D3D12_TEXTURE_ADDRESS_MODE GetAddressMode(ClampMode mode) {
  switch (Normalize(mode)) {
    case ClampMode::kRepeat:
      return D3D12_TEXTURE_ADDRESS_MODE_WRAP;
    case ClampMode::kMirroredRepeat:
      return D3D12_TEXTURE_ADDRESS_MODE_MIRROR;
    case ClampMode::kMirrorClampToEdge:
      return D3D12_TEXTURE_ADDRESS_MODE_MIRROR_ONCE;
    case ClampMode::kClampToBorder:
      return D3D12_TEXTURE_ADDRESS_MODE_BORDER;
    default:
      return D3D12_TEXTURE_ADDRESS_MODE_CLAMP;
  }
}

// Black, white, and black in the two orders of luma and chroma.
constexpr float kBorderColors[4][4] = {
    {0, 0, 0, 0}, {1, 1, 1, 1}, {0.5f, 0, 0.5f, 0}, {0, 0.5f, 0.5f, 0}};

template <typename Filter>
Filter Choose(Filter of_instruction, Filter of_fetch_constant) {
  return of_instruction == Filter::kUseFetchConst ? of_fetch_constant : of_instruction;
}

}  // namespace

D3D12TextureCache::SamplerParameters D3D12TextureCache::GetSamplerParameters(
    const HostSamplerBinding& binding) const {
  using enum TextureFilter;
  const xenos::TextureFetchConstant fetch = register_file().GetTextureFetch(binding.fetch_constant);
  const texture_util::ClampModes clamp = texture_util::GetFetchClampModes(fetch);
  const texture_util::Subresources used = texture_util::GetSubresourcesFromFetchConstant(fetch);
  const TextureFilter mag = Choose(binding.mag_filter, fetch.mag_filter);
  const TextureFilter min = Choose(binding.min_filter, fetch.min_filter);
  const TextureFilter mip = Choose(binding.mip_filter, fetch.mip_filter);

  AnisoFilter aniso = Choose(binding.aniso_filter, fetch.aniso_filter);
  // Eligible are textures that filter linearly both ways, choose among mip levels and have more
  // than one in use. Point sampling and the base map filter keep their own setting, as blending
  // would change what the shader reads.
  const bool filters_mips = mag == kLinear && min == kLinear && (mip == kPoint || mip == kLinear) &&
                            used.min_level < used.max_level;
  // -1 leaves the choice above alone. The cast needs the setting's numbers to match AnisoFilter:
  // the default 3 becomes 1 << 2, or 4x, in WriteSampler.
  if (const int32_t forced = cvars::anisotropic_override(); forced >= 0 && filters_mips) {
    aniso = static_cast<AnisoFilter>(forced);
  }
  const bool is_anisotropic = aniso != AnisoFilter::kDisabled;
  // kMirrorClampToBorder isn't counted, because Normalize turns it into kMirrorClampToEdge, which
  // shows no border. Where no border is visible the colour is 0, so that it can't make equal
  // samplers differ.
  const bool has_border = clamp.x == ClampMode::kClampToBorder ||
                          clamp.y == ClampMode::kClampToBorder ||
                          clamp.z == ClampMode::kClampToBorder;
  // Anisotropy replaces the three filters in WriteSampler, so they are set to linear here to keep
  // equal samplers equal. The cap on aniso_filter bounds the shift there.
  return SamplerParameters{.clamp_x = Normalize(clamp.x),
                           .clamp_y = Normalize(clamp.y),
                           .clamp_z = Normalize(clamp.z),
                           .border_color = has_border ? fetch.border_color : 0u,
                           .mag_linear = is_anisotropic || mag == kLinear,
                           .min_linear = is_anisotropic || min == kLinear,
                           .mip_linear = is_anisotropic || mip == kLinear,
                           .aniso_filter = std::min(aniso, AnisoFilter::kMax16To1),
                           .min_level = used.min_level,
                           .mip_base_map = mip == kBaseMap};
}

void D3D12TextureCache::WriteSampler(SamplerParameters parameters,
                                     D3D12_CPU_DESCRIPTOR_HANDLE handle) const {
  // The texture views are made without the fetch's lowest level, so the sampler has to hold it.
  const auto min_lod = static_cast<float>(parameters.min_level);
  // D3D12_FILTER has mip, mag and min in bits 0, 2 and 4: all linear is 1 | 4 | 16 = 21,
  // D3D12_FILTER_MIN_MAG_MIP_LINEAR.
  D3D12_SAMPLER_DESC sampler{
      .Filter = static_cast<D3D12_FILTER>(parameters.mip_linear | parameters.mag_linear << 2 |
                                          parameters.min_linear << 4),
      .AddressU = GetAddressMode(parameters.clamp_x),
      .AddressV = GetAddressMode(parameters.clamp_y),
      .AddressW = GetAddressMode(parameters.clamp_z),
      .MaxAnisotropy = 1,
      .ComparisonFunc = D3D12_COMPARISON_FUNC_NEVER,
      .MinLOD = min_lod,
      .MaxLOD = D3D12_FLOAT32_MAX};
  std::ranges::copy(kBorderColors[parameters.border_color], sampler.BorderColor);

  const bool is_anisotropic = parameters.aniso_filter != AnisoFilter::kDisabled;
  // kDisabled must not get to the shift, which counts from 1: 1 gives 1x, 3 gives 4x and 5 gives
  // 16x.
  if (is_anisotropic) {
    sampler.Filter = D3D12_FILTER_ANISOTROPIC;
    sampler.MaxAnisotropy = 1u << (static_cast<uint32_t>(parameters.aniso_filter) - 1);
  }
  // A little above the level, so that minification can still be told from magnification. With
  // anisotropy, that would blend the next level in.
  if (parameters.mip_base_map) sampler.MaxLOD = min_lod + (is_anisotropic ? 0.0f : 0.25f);
  command_processor_.GetD3D12Provider().GetDevice()->CreateSampler(&sampler, handle);
}

}  // namespace orvane::graphics::d3d12
