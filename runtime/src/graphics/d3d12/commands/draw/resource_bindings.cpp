/*
 * Keeps, for one shader stage, the binding layout and the texture keys or sampler parameters its
 * descriptors were last made from. Each method stores the new state as it compares, so a given
 * change is reported by one call and not again by the next.
 */
#include "graphics/d3d12/commands/draw/resource_bindings.h"

namespace orvane::graphics::d3d12 {

bool StageResources::UpdateTextures(const D3D12Shader& shader, const D3D12TextureCache& cache) {
  const std::vector<HostTextureBinding>& bindings = shader.host_texture_bindings();
  // The sizes must match before the stored keys are compared, because the cache gets only a
  // pointer to them, with no length.
  if (texture_layout_ == shader.texture_binding_layout_id() &&
      texture_keys_.size() == bindings.size() &&
      cache.AreTextureSrvKeysUpToDate(texture_keys_.data(), bindings)) {
    return false;
  }
  texture_layout_ = shader.texture_binding_layout_id();
  texture_keys_.resize(bindings.size());
  cache.WriteTextureSrvKeys(texture_keys_.data(), bindings);
  return true;
}

bool StageResources::UpdateSamplers(const D3D12Shader& shader, const D3D12TextureCache& cache) {
  const std::vector<HostSamplerBinding>& bindings = shader.host_sampler_bindings();
  bool changed =
      sampler_layout_ != shader.sampler_binding_layout_id() || samplers_.size() != bindings.size();
  sampler_layout_ = shader.sampler_binding_layout_id();
  samplers_.resize(bindings.size());
  for (size_t i = 0; i < bindings.size(); ++i) {
    const D3D12TextureCache::SamplerParameters parameters = cache.GetSamplerParameters(bindings[i]);
    // The exchange has to run for every sampler. `||` would stop at the first change and leave the
    // later entries stale.
    changed |= std::exchange(samplers_[i], parameters) != parameters;
  }
  return changed;
}

}  // namespace orvane::graphics::d3d12
