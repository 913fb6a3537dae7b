// The five parts that stand between the guest's memory and registers and the host's resources. The
// command processor makes them in this order; draws, resolves and swaps work with all of them.
#pragma once

#include <orvane/graphics/d3d12/d3d12_primitive_processor.h>
#include <orvane/graphics/d3d12/d3d12_shared_memory.h>
#include <orvane/graphics/d3d12/pipeline/pipeline_cache.h>
#include <orvane/graphics/d3d12/render_target/d3d12_render_target_cache.h>
#include <orvane/graphics/d3d12/texture/d3d12_texture_cache.h>

#include <memory>

namespace orvane::graphics::d3d12 {

struct Caches {
  bool uses_interlock() const {
    return render_targets->GetPath() == RenderTargetCache::Path::kPixelShaderInterlock;
  }

  std::unique_ptr<D3D12SharedMemory> shared_memory;
  std::unique_ptr<D3D12RenderTargetCache> render_targets;
  std::unique_ptr<D3D12PrimitiveProcessor> primitives;
  std::unique_ptr<D3D12TextureCache> textures;
  std::unique_ptr<PipelineCache> pipelines;
};

}  // namespace orvane::graphics::d3d12
