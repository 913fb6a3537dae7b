// Copies pages between shared memory and scaled resolve memory. Up: a texture of which only a part
// was drawn is whole at the higher resolution too, with the guest's own data. Down: resolves are
// there for whoever reads them in shared memory, as vertices, indices or blocks, but only once
// someone does. Readbacks get theirs in a buffer of their own. The texture cache owns it; used on
// the GPU's own thread.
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
  // Copies the range down to the start of another buffer, which is a copy's destination. Shared
  // memory has no part in it, whoever has written to these pages there.
  bool Download(SharedMemory::Range range, uint32_t pixel_size_log2, ID3D12Resource* destination);

 private:
  enum Direction { kUp, kDown };

  bool BringDown(SharedMemory::Range range);
  bool CopyInSharedMemory(Direction direction, SharedMemory::Range pages, uint32_t pixel_size_log2);
  // The pages begin there in a buffer of the guest's pixels, which is in the state for the copy.
  bool Copy(Direction direction, SharedMemory::Range pages, uint32_t pixel_size_log2,
            ID3D12Resource* guest, uint32_t guest_offset);
  bool CopyPiece(Direction direction, SharedMemory::Range pages, uint32_t pixel_size_log2,
                 ID3D12Resource* guest, uint32_t guest_offset);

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
