// Copies pages between shared memory and scaled resolve memory. Up: a texture of which only a part
// was drawn is whole at the higher resolution too, with the guest's own data. Down: resolves are
// there for whoever reads them in shared memory, as vertices, indices, blocks or on the CPU, but
// only once someone does. The texture cache owns it; used on the GPU's own thread.
#pragma once

#include <orvane/graphics/d3d12/d3d12_shared_memory.h>

#include "graphics/d3d12/services/compute_pass.h"
#include "graphics/d3d12/texture/scaled_resolve_memory.h"
#include "graphics/pipeline/texture/scaled_resolve_pages.h"

namespace orvane::graphics::d3d12 {

class ScaledCopies {
 public:
  ScaledCopies(D3D12CommandServices& services, D3D12SharedMemory& shared_memory,
               ScaledResolveMemory& scaled_memory, ScaledResolvePages& pages, uint32_t scale_x,
               uint32_t scale_y);
  ~ScaledCopies();
  // Logs why it failed.
  bool Initialize();

  // Copies up those pages of the range that do not hold pixels of that size yet.
  bool Fill(SharedMemory::Range range, uint32_t pixel_size_log2);

 private:
  enum Direction { kUp, kDown };

  bool BringDown(SharedMemory::Range range);
  bool Copy(Direction direction, SharedMemory::Range pages, uint32_t pixel_size_log2);
  bool CopyPiece(Direction direction, SharedMemory::Range pages, uint32_t pixel_size_log2);

  D3D12CommandServices& services_;
  D3D12SharedMemory& shared_memory_;
  ScaledResolveMemory& scaled_memory_;
  ScaledResolvePages& pages_;
  const uint32_t scale_x_;
  const uint32_t scale_y_;
  ComputePass pass_;
  ComPtr<ID3D12PipelineState> pipelines_[2];  // By direction.
};

}  // namespace orvane::graphics::d3d12
