/*
 * Keeps a texture's resource together with its state and the descriptors of its views. Transitions
 * are queued with the command services, while state_ changes at once. A 3D texture can also own a
 * wrapper, another D3D12Texture with a 2D resource for the first slice, which is loaded through
 * the same cache.
 */
#include "graphics/d3d12/texture/d3d12_texture.h"

#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/graphics/d3d12/services/command_services.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <algorithm>
#include <utility>

#include "graphics/d3d12/texture/texture_descriptors.h"

ORVANE_CVAR(bool, gpu_3d_to_2d_texture, true, "GPU",
            "Sample problematic 3D textures through 2D-compatible wrappers");

namespace orvane::graphics::d3d12 {

namespace util = ui::d3d12::util;
using D3D12Texture = D3D12TextureCache::D3D12Texture;

// Whatever is not 3D is an array of 2D textures.
D3D12_RESOURCE_DESC D3D12Texture::DescribeResource(const D3D12TextureCache& cache, TextureKey key) {
  // Scaling applies to width and height, not to depth or array size: 256x128 at 2x2 becomes
  // 512x256. The format may turn out unknown, which CreateTexture checks before it creates
  // anything.
  D3D12_RESOURCE_DESC description =
      util::DescribeTexture2D(key.width() * (key.scaled ? cache.draw_resolution_scale_x() : 1),
                              key.height() * (key.scaled ? cache.draw_resolution_scale_y() : 1),
                              HostFormat(key, cache.unaligned_block_textures_).GetResourceFormat());
  if (key.is_3d()) description.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE3D;
  description.DepthOrArraySize = static_cast<UINT16>(key.depth_or_array_size());
  description.MipLevels = static_cast<UINT16>(key.level_count());
  return description;
}

D3D12Texture::D3D12Texture(D3D12TextureCache& cache, TextureKey key,
                           ComPtr<ID3D12Resource> resource, bool track_usage)
    : Texture(cache, key, track_usage), resource_(std::move(resource)) {
  const D3D12_RESOURCE_DESC description = resource_->GetDesc();
  ID3D12Device* device = cache.command_processor_.GetD3D12Provider().GetDevice();
  // What the device would allocate, alignment included, rather than the sum of the texels.
  SetHostMemoryUsage(device->GetResourceAllocationInfo(0, 1, &description).SizeInBytes);
}

D3D12Texture::~D3D12Texture() {
  // The descriptors belong to the cache, so its descriptors_ must still exist when a texture is
  // destroyed.
  for (const View& view : views_) cache().descriptors_->ReleaseTextureDescriptor(view.descriptor);
}

void D3D12Texture::Transition(D3D12_RESOURCE_STATES state) {
  if (state == state_) return;
  // The exchange hands the old state to the barrier and stores the new one. From here on state_ is
  // what the resource will be in once the queued barriers are submitted.
  cache().command_processor_.PushTransitionBarrier(resource(), std::exchange(state_, state), state);
}

std::optional<uint32_t> D3D12Texture::FindView(ViewKey key) const {
  const auto view = std::ranges::find(views_, key, &View::key);
  return view == views_.end() ? std::nullopt : std::optional(view->descriptor);
}

ID3D12Resource* D3D12Texture::GetOrCreate3DAs2DResource(D3D12_RESOURCE_STATES state) {
  // Without a base level there is nothing to copy.
  if (!cvars::gpu_3d_to_2d_texture() || key().base_page == 0) return nullptr;
  // Remembered because a failed load is treated differently for a wrapper made in this call.
  const bool is_new = !wrapper_;
  if (is_new) wrapper_ = CreateWrapper();
  if (!wrapper_) return nullptr;

  // Asked on each call, not just for a new wrapper, so that changed guest data reaches the copy.
  if (!cache().EnsureTextureLoaded(*wrapper_)) {
    log::Error(log::gpu_category(), "D3D12TextureCache: Failed to load 3D-as-2D wrapper data");
    // One that has been loaded before may have views, and keeps its old contents for now.
    if (is_new) {
      // It holds no data yet. Dropping it makes the next call start over with a new one.
      wrapper_.reset();
      return nullptr;
    }
  }
  wrapper_->Transition(state);
  return wrapper_->resource();
}

ID3D12Resource* D3D12Texture::Get3DAs2DResource() const {
  return wrapper_ && cvars::gpu_3d_to_2d_texture() ? wrapper_->resource() : nullptr;
}

std::unique_ptr<D3D12Texture> D3D12Texture::CreateWrapper() const {
  // The key stays 3D, since the guest's data is tiled that way.
  TextureKey slice = key();
  // The field is the depth minus one, so 0 is a single slice. With max_mip 0, the base level alone
  // remains.
  slice.depth_m1 = 0;
  slice.max_mip = 0;
  D3D12_RESOURCE_DESC description = DescribeResource(cache(), slice);
  // The 3D key made DescribeResource choose a 3D texture. Its depth of 1 now counts as an array of
  // one.
  description.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE2D;
  ComPtr<ID3D12Resource> resource =
      util::CreateResource(cache().command_processor_.GetD3D12Provider(),
                           util::kDefaultHeapProperties, description, kInitialState);
  if (!resource) {
    log::Error(log::gpu_category(),
               "D3D12TextureCache: Failed to create 3D-as-2D wrapper resource");
    return nullptr;
  }
  return std::make_unique<D3D12Texture>(cache(), slice, std::move(resource), false);
}

}  // namespace orvane::graphics::d3d12
