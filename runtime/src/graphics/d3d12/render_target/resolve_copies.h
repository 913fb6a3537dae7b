// The copying half of resolves: from the EDRAM buffer into shared memory or, with resolution
// scaling, into the texture cache's scaled memory.
#pragma once

#include <orvane/graphics/util/resolve_info.h>

#include <array>
#include <optional>

#include "cache_context.h"

namespace orvane::graphics::d3d12 {

class D3D12SharedMemory;
class D3D12TextureCache;

class ResolveCopies {
 public:
  explicit ResolveCopies(RenderTargetContext& context) : context_(context) {}
  bool Initialize();

  // The dispatch has a shader.
  bool Copy(const draw_util::ResolveInfo& resolve, const draw_util::CopyDispatch& dispatch,
            D3D12SharedMemory& shared_memory, D3D12TextureCache& texture_cache);

 private:
  uint32_t constant_count() const;
  bool RequestDestination(const draw_util::ResolveInfo& resolve, D3D12SharedMemory& shared_memory,
                          D3D12TextureCache& texture_cache) const;
  // Pages that the rectangle covers only in part keep the guest's own data there.
  static bool FillRestOfPages(const draw_util::ResolveInfo& resolve,
                              D3D12TextureCache& texture_cache);
  // Makes the batch's views visible, and gives that of the destination.
  std::optional<DescriptorHandles> RequestViews(uint32_t dest_element_size_log2,
                                                D3D12SharedMemory& shared_memory,
                                                D3D12TextureCache& texture_cache);

  RenderTargetContext& context_;
  ComPtr<ID3D12RootSignature> root_signature_;
  std::array<ComPtr<ID3D12PipelineState>, draw_util::kCopyShaderCount> pipelines_;
};

}  // namespace orvane::graphics::d3d12
