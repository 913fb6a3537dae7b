// Lets the shaders of a draw see their textures, their samplers, the shared memory and the EDRAM,
// in one of the two binding models. Only what has changed since the last draw is written. For the
// "GPU Commands" thread.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "graphics/d3d12/commands/caches.h"
#include "graphics/d3d12/commands/draw/draw_shaders.h"

namespace orvane::graphics::d3d12 {

class ResourceBindings {
 public:
  static std::unique_ptr<ResourceBindings> CreateBindless(D3D12CommandServices& services,
                                                          Caches& caches);
  static std::unique_ptr<ResourceBindings> CreateBindful(D3D12CommandServices& services,
                                                         Caches& caches);
  virtual ~ResourceBindings() = default;

  // What was written lasts for one frame.
  virtual void Invalidate() = 0;
  // After the textures have been requested and the root signature set. It may change the heaps, so
  // other root parameters are set after it. False when it has run out of room.
  virtual bool UpdateAndBind(const DrawShaders& shaders, bool exports_memory) = 0;
};

// What one stage's descriptors were last made of.
class StageResources {
 public:
  using Samplers = std::vector<D3D12TextureCache::SamplerParameters>;

  // Each takes the shader's present ones, and tells whether they differ from the last ones.
  bool UpdateTextures(const D3D12Shader& shader, const D3D12TextureCache& cache);
  bool UpdateSamplers(const D3D12Shader& shader, const D3D12TextureCache& cache);

  const Samplers& samplers() const { return samplers_; }

 private:
  std::optional<uint64_t> texture_layout_;
  std::vector<D3D12TextureCache::TextureSrvKey> texture_keys_;
  std::optional<uint64_t> sampler_layout_;
  Samplers samplers_;
};

}  // namespace orvane::graphics::d3d12
