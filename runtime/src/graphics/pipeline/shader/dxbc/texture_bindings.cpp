/*
 * Collects the distinct texture views and samplers that a shader uses and turns them into
 * operands. The FindOrAdd methods return a position in their list, which the operand getters take
 * back. With bindful resources a binding has a register and a name of its own. With bindless ones
 * it has a descriptor index, which LoadDescriptorIndex reads from a constant buffer; the caller
 * puts it in a temporary register, by which the operand then indexes a descriptor array.
 */
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include <fmt/format.h>

#include <algorithm>

namespace orvane::graphics {

using dxbc::Scalar;
using dxbc::Src;

namespace {

const char* GetDimensionName(TextureDimension dimension) {
  switch (dimension) {
    case TextureDimension::k3D:
      return "3d";
    case TextureDimension::kCube:
      return "cube";
    default:
      return "2d";
  }
}

std::string GetSamplerName(const SamplerBinding& binding) {
  const auto aniso_filter = static_cast<uint32_t>(binding.aniso_filter);
  // The filters can be left out of this name, since FindOrAddSamplerBinding has made all three
  // linear. An enum value of 3 gives 1u << 2, so fetch constant 5 is named br_sampler5_a4.
  if (binding.aniso_filter != AnisoFilter::kDisabled &&
      binding.aniso_filter != AnisoFilter::kUseFetchConst) {
    return fmt::format("br_sampler{}_a{}", binding.fetch_constant, 1u << (aniso_filter - 1));
  }
  // The letters follow the numeric order of TextureFilter, whose values must stay within 0 to 3. A
  // name without an aniso suffix means that the ratio comes from the fetch constant.
  const auto letter = [](TextureFilter filter) { return "plbf"[static_cast<uint32_t>(filter)]; };
  return fmt::format("br_sampler{}_{}{}{}{}", binding.fetch_constant, letter(binding.mag_filter),
                     letter(binding.min_filter), letter(binding.mip_filter),
                     binding.aniso_filter == AnisoFilter::kDisabled ? "_a0" : "");
}

}  // namespace

uint32_t DxbcShaderTranslator::FindOrAddTextureSrvBinding(uint32_t fetch_constant,
                                                          TextureDimension dimension,
                                                          bool is_signed) {
  // Must precede the search, or a 1D and a 2D fetch of one constant would get two equal views.
  if (dimension == TextureDimension::k1D) dimension = TextureDimension::k2D;
  const auto found =
      std::ranges::find_if(texture_srv_bindings_, [&](const TextureSrvBinding& binding) {
        return binding.fetch_constant == fetch_constant && binding.dimension == dimension &&
               binding.is_signed == is_signed;
      });
  // For a missing binding this is the size of the list, which is where push_back will put the new
  // one.
  const auto position = static_cast<uint32_t>(found - texture_srv_bindings_.begin());
  if (found != texture_srv_bindings_.end()) return position;
  if (position == kMaxTextureSrvBindings) return position - 1;

  TextureSrvBinding binding = {.bindful_srv_index = kUnassigned,
                               .bindless_descriptor_index = 0,
                               .fetch_constant = fetch_constant,
                               .dimension = dimension,
                               .is_signed = is_signed,
                               .name = {}};
  if (bindless_resources_used_) {
    // Textures and samplers share one numbering, so a new binding takes the count of both lists:
    // after two textures and one sampler the next index is 3.
    binding.bindless_descriptor_index = position + static_cast<uint32_t>(sampler_bindings_.size());
  } else {
    // Has to come before the map entry, which uses the assigned index as its key.
    AssignSrv(binding.bindful_srv_index);
    texture_bindings_for_bindful_srv_indices_.emplace(binding.bindful_srv_index, position);
    binding.name = fmt::format("br_texture{}_{}_{}", fetch_constant, GetDimensionName(dimension),
                               is_signed ? 's' : 'u');
  }
  texture_srv_bindings_.push_back(std::move(binding));
  return position;
}

uint32_t DxbcShaderTranslator::FindOrAddSamplerBinding(uint32_t fetch_constant,
                                                       TextureFilter mag_filter,
                                                       TextureFilter min_filter,
                                                       TextureFilter mip_filter,
                                                       AnisoFilter aniso_filter) {
  // A fixed ratio makes the filters irrelevant, so they get one value before the search. Otherwise
  // fetches that differ only in them would use up separate samplers.
  if (aniso_filter != AnisoFilter::kDisabled && aniso_filter != AnisoFilter::kUseFetchConst) {
    aniso_filter = std::min(aniso_filter, AnisoFilter::kMax16To1);
    mag_filter = min_filter = mip_filter = TextureFilter::kLinear;
  }
  const auto found = std::ranges::find_if(sampler_bindings_, [&](const SamplerBinding& binding) {
    return binding.fetch_constant == fetch_constant && binding.mag_filter == mag_filter &&
           binding.min_filter == min_filter && binding.mip_filter == mip_filter &&
           binding.aniso_filter == aniso_filter;
  });
  const auto position = static_cast<uint32_t>(found - sampler_bindings_.begin());
  if (found != sampler_bindings_.end()) return position;
  // When the list is full the last sampler stands in, so the caller still gets a position that
  // exists.
  if (position == kMaxSamplerBindings) {
    EmitTranslationError("Too many samplers: some textures are filtered like others", false);
    return position - 1;
  }

  SamplerBinding binding = {.bindless_descriptor_index = 0,
                            .fetch_constant = fetch_constant,
                            .mag_filter = mag_filter,
                            .min_filter = min_filter,
                            .mip_filter = mip_filter,
                            .aniso_filter = aniso_filter,
                            .name = {}};
  if (bindless_resources_used_) {
    binding.bindless_descriptor_index =
        position + static_cast<uint32_t>(texture_srv_bindings_.size());
  } else {
    binding.name = GetSamplerName(binding);
  }
  sampler_bindings_.push_back(std::move(binding));
  return position;
}

Src DxbcShaderTranslator::GetTextureOperand(uint32_t binding_index, Scalar descriptor_index) {
  const TextureSrvBinding& binding = texture_srv_bindings_[binding_index];
  // The shared memory comes before them.
  if (!bindless_resources_used_) return Src::T(binding.bindful_srv_index, 1 + binding_index);
  // A reference, so that AssignSrv can work on the member itself: all textures of one dimension go
  // through the same array.
  uint32_t& array = binding.dimension == TextureDimension::k3D ? srv_index_bindless_textures_3d_
                    : binding.dimension == TextureDimension::kCube
                        ? srv_index_bindless_textures_cube_
                        : srv_index_bindless_textures_2d_;
  return Src::T(AssignSrv(array),
                dxbc::Index::Relative(descriptor_index.temp, descriptor_index.component));
}

Src DxbcShaderTranslator::GetSamplerOperand(uint32_t binding_index, Scalar descriptor_index) {
  if (!bindless_resources_used_) return Src::S(binding_index, binding_index);
  return Src::S(0, dxbc::Index::Relative(descriptor_index.temp, descriptor_index.component));
}

// Four indices are packed into each constant vector: index 6 is component 2 of vector 1. Texture
// and sampler indices are both read from here.
Src DxbcShaderTranslator::LoadDescriptorIndex(uint32_t bindless_descriptor_index) {
  return Src::CB(AssignCbuffer(cbuffer_index_descriptor_indices_), kDescriptorIndicesRegister,
                 bindless_descriptor_index / 4)
      .Select(bindless_descriptor_index % 4);
}

}  // namespace orvane::graphics
