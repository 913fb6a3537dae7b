// Brings what a draw's shaders have exported back into guest memory. It writes through the physical
// view, which no watch sees. Failures leave guest memory as it was. For the "GPU Commands" thread.
#pragma once

#include <span>

#include "graphics/d3d12/commands/readback/readback_cache.h"

namespace orvane::memory {
class Memory;
}

namespace orvane::graphics::d3d12 {

class D3D12SharedMemory;

class MemexportReadback {
 public:
  // They lie within physical memory.
  using Ranges = std::span<const draw_util::MemExportRange>;

  MemexportReadback(D3D12CommandServices& services, D3D12SharedMemory& shared_memory,
                    memory::Memory& memory)
      : services_(services),
        shared_memory_(shared_memory),
        memory_(memory),
        memexport_readback_cache_(services) {}

  void BeginFrame() { memexport_readback_cache_.TrimReadbackCache(); }

  // Waits for the GPU.
  void ReadbackMemexport(Ranges ranges);
  // Gives the guest the result of the previous draw with these ranges, and waits only when that is
  // not there yet.
  void ReadbackMemexportFast(Ranges ranges);

 private:
  bool RequestReadbackBuffer(uint64_t size);
  void RecordCopies(Ranges ranges, const ReadbackBuffer& buffer);
  void CopyToGuest(Ranges ranges, const ReadbackBuffer& buffer);

  D3D12CommandServices& services_;
  D3D12SharedMemory& shared_memory_;
  memory::Memory& memory_;
  ReadbackBuffer readback_buffer_;
  ReadbackCache memexport_readback_cache_;
};

}  // namespace orvane::graphics::d3d12
