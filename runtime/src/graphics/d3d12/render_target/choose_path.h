// What the configuration asks of the render target cache, as far as the device can do it.
#pragma once

#include <orvane/graphics/d3d12/render_target/d3d12_render_target_cache.h>
#include <orvane/ui/d3d12/d3d12_provider.h>

namespace orvane::graphics::d3d12 {

RenderTargetCache::Path ChoosePath(const ui::d3d12::D3D12Provider& provider);
RenderTargetSettings ChooseSettings(const ui::d3d12::D3D12Provider& provider,
                                    RenderTargetCache::Path path, const EdramLayout& edram);

}  // namespace orvane::graphics::d3d12
