// For tests: what scaled resolves have written, as it lies in the texture cache's own memory.
#pragma once

#include <orvane/graphics/d3d12/texture/d3d12_texture_cache.h>

#include "graphics/d3d12/texture/scaled_resolve_memory.h"

namespace orvane::graphics::d3d12 {

// Only with a scale.
inline ScaledResolveMemory& ScaledMemoryOf(D3D12TextureCache& cache) {
  return *cache.scaled_memory_;
}

}  // namespace orvane::graphics::d3d12
