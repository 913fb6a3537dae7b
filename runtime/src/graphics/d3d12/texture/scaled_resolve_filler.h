// Brings the guest's own data into scaled resolve memory, for pages that no resolve has written: so
// a texture of which only a part was drawn is whole at the higher resolution too. The texture cache
// owns it; used on the GPU's own thread.
#pragma once

#include <orvane/graphics/d3d12/d3d12_shared_memory.h>

#include "graphics/d3d12/services/compute_pass.h"
#include "graphics/d3d12/texture/scaled_resolve_memory.h"

namespace orvane::graphics::d3d12 {

class ScaledResolveFiller {
 public:
  ScaledResolveFiller(D3D12CommandServices& services, D3D12SharedMemory& shared_memory,
                      ScaledResolveMemory& scaled_memory, uint32_t scale_x, uint32_t scale_y)
      : services_(services),
        shared_memory_(shared_memory),
        scaled_memory_(scaled_memory),
        scale_x_(scale_x),
        scale_y_(scale_y),
        pass_(services) {}
  // Logs why it failed.
  bool Initialize();

  // Whole pages. Their pixels or blocks have 1 to 16 bytes.
  bool Fill(SharedMemory::Range pages, uint32_t pixel_size_log2);

 private:
  bool FillPiece(SharedMemory::Range pages, uint32_t pixel_size_log2);

  D3D12CommandServices& services_;
  D3D12SharedMemory& shared_memory_;
  ScaledResolveMemory& scaled_memory_;
  const uint32_t scale_x_;
  const uint32_t scale_y_;
  ComputePass pass_;
  ComPtr<ID3D12PipelineState> pipeline_;
};

}  // namespace orvane::graphics::d3d12
