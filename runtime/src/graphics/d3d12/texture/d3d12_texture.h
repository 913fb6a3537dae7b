// A cached texture's Direct3D 12 resource, with its state and its views. The cache owns it; used on
// the GPU's own thread.
#pragma once

#include <orvane/graphics/d3d12/texture/d3d12_texture_cache.h>
#include <orvane/ui/d3d12/d3d12_api.h>

#include <memory>
#include <optional>
#include <vector>

#include "graphics/d3d12/texture/host_formats.h"
#include "graphics/pipeline/texture/cached_texture.h"

namespace orvane::graphics::d3d12 {

class D3D12TextureCache::D3D12Texture final : public Texture {
 public:
  static constexpr D3D12_RESOURCE_STATES kInitialState = D3D12_RESOURCE_STATE_COPY_DEST;

  struct ViewKey {
    bool operator==(const ViewKey&) const = default;

    bool is_signed;
    uint32_t host_swizzle;
    TextureDimension dimension;
  };

  static D3D12_RESOURCE_DESC DescribeResource(const D3D12TextureCache& cache, TextureKey key);

  D3D12Texture(D3D12TextureCache& cache, TextureKey key, ComPtr<ID3D12Resource> resource,
               bool track_usage);
  ~D3D12Texture() override;

  ID3D12Resource* resource() const { return resource_.Get(); }
  HostFormat host_format() const { return {key(), cache().unaligned_block_textures_}; }
  // Queues the barrier.
  void Transition(D3D12_RESOURCE_STATES state);

  // Descriptor indices, which the texture releases.
  std::optional<uint32_t> FindView(ViewKey key) const;
  void AddView(ViewKey key, uint32_t descriptor) { views_.push_back({key, descriptor}); }

  // Games fetch from some 3D textures as if they were 2D. Those fetches see the wrapper, a 2D copy
  // of the first slice. This makes it, or loads it again, so it may record work; null on failure.
  ID3D12Resource* GetOrCreate3DAs2DResource(D3D12_RESOURCE_STATES state);
  // The wrapper as it is, or null.
  ID3D12Resource* Get3DAs2DResource() const;

 private:
  struct View {
    ViewKey key;
    uint32_t descriptor;
  };

  D3D12TextureCache& cache() const { return static_cast<D3D12TextureCache&>(Texture::cache()); }
  std::unique_ptr<D3D12Texture> CreateWrapper() const;

  ComPtr<ID3D12Resource> resource_;
  D3D12_RESOURCE_STATES state_ = kInitialState;
  std::unique_ptr<D3D12Texture> wrapper_;
  std::vector<View> views_;  // Seldom more than two.
};

}  // namespace orvane::graphics::d3d12
