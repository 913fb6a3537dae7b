// Brings what a resolve has written on the GPU back into guest memory, at the guest's resolution.
// It writes through the physical view, which no watch sees. Failures leave guest memory as it was.
// For the "GPU Commands" thread.
#pragma once

#include <orvane/graphics/command_processor.h>
#include <orvane/graphics/util/resolve_info.h>

#include "graphics/d3d12/commands/readback/readback_cache.h"

namespace orvane::graphics::d3d12 {

class D3D12SharedMemory;
class D3D12TextureCache;

class ResolveReadback {
 public:
  ResolveReadback(D3D12CommandServices& services, D3D12SharedMemory& shared_memory,
                  D3D12TextureCache& textures, memory::Memory& memory)
      : services_(services),
        shared_memory_(shared_memory),
        textures_(textures),
        memory_(memory),
        resolve_readback_cache_(services) {}

  void BeginFrame() { resolve_readback_cache_.TrimReadbackCache(); }

  // Of the resolve that was just recorded. Only its own pixels change in guest memory.
  //
  // Full waits every time. Fast gives the range's previous result when that is there. Some writes
  // only the first result of a range.
  void ReadBack(const draw_util::ResolveInfo& resolve, ReadbackResolveMode mode);

 private:
  bool CreateBuffer(ReadbackBuffer& buffer, uint32_t length);
  bool RecordCopy(const draw_util::ResolveInfo& resolve, ID3D12Resource* destination);

  D3D12CommandServices& services_;
  D3D12SharedMemory& shared_memory_;
  D3D12TextureCache& textures_;
  memory::Memory& memory_;
  ReadbackCache resolve_readback_cache_;
};

}  // namespace orvane::graphics::d3d12
