// Brings what a resolve has written on the GPU back into guest memory, at the guest's resolution.
// It writes through the physical view, which no watch sees. Failures leave guest memory as it was.
// For the "GPU Commands" thread.
#pragma once

#include <orvane/graphics/command_processor.h>
#include <orvane/graphics/util/resolve_info.h>

#include "graphics/d3d12/commands/readback/readback_cache.h"
#include "graphics/d3d12/services/compute_pass.h"

namespace orvane::graphics::d3d12 {

struct Caches;

class ResolveReadback {
 public:
  // Without its pipeline, which is logged, scaled resolves are not read back.
  ResolveReadback(D3D12CommandServices& services, Caches& caches, memory::Memory& memory);

  void BeginFrame() { resolve_readback_cache_.TrimReadbackCache(); }

  // Of the resolve that was just recorded. Only its own pixels change in guest memory.
  //
  // Full waits every time. Fast gives the range's previous result when that is there. Some writes
  // only the first result of a range.
  void ReadBack(const draw_util::ResolveInfo& resolve, ReadbackResolveMode mode);

 private:
  bool CreateBuffer(ReadbackBuffer& buffer, uint32_t length);
  bool RecordCopy(const draw_util::ResolveInfo& resolve, ID3D12Resource* destination);
  bool RecordDownscale(const draw_util::ResolveInfo& resolve);
  bool RequestDownscaleBuffer(uint32_t length);

  D3D12CommandServices& services_;
  Caches& caches_;
  memory::Memory& memory_;
  ReadbackCache resolve_readback_cache_;

  ComputePass downscale_pass_;
  ComPtr<ID3D12PipelineState> downscale_pipeline_;
  ComPtr<ID3D12Resource> resolve_downscale_buffer_;  // Rests in the unordered-access state.
  uint64_t resolve_downscale_buffer_size_ = 0;
};

}  // namespace orvane::graphics::d3d12
