// How the levels of one load pass through the copy buffer: what the load shader writes where, and
// which part of that goes into which subresource. Only arithmetic.
#pragma once

#include <d3d12.h>

#include <cstdint>
#include <vector>

#include "graphics/d3d12/texture/host_formats.h"
#include "graphics/pipeline/texture/cached_texture.h"

namespace orvane::graphics::d3d12 {

struct LoadPlan {
  // What the guest stores as one picture: a level, or the tail with all the packed ones.
  struct StoredLevel {
    TextureRegion region;
    // For the first layer. The guest offset counts from the region's start, in scaled bytes.
    LoadConstants constants;
    D3D12_PLACED_SUBRESOURCE_FOOTPRINT footprint;
    uint32_t guest_layer_stride;
    uint64_t host_layer_stride;
  };
  struct LevelCopy {
    uint32_t level;
    uint32_t stored_level;  // An index into stored_levels.
    D3D12_BOX box;
    uint32_t x, y;  // In the subresource.
  };

  std::vector<StoredLevel> stored_levels;
  std::vector<LevelCopy> copies;
  uint64_t buffer_size = 0;  // From 4 GiB on, the constants' offsets are of no use.
};

// The scale is the texture's own: 1 unless its key is scaled. The format has a load shader.
LoadPlan PlanLoad(TextureKey key, const texture_util::GuestTextureLayout& layout,
                  const HostFormat& format, uint32_t scale_x, uint32_t scale_y, bool load_base,
                  bool load_mips);

}  // namespace orvane::graphics::d3d12
