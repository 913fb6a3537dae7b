/*
 * Brings the result of a resolve back into guest memory through a pair of mapped buffers.
 * ReadBack() records a copy into the current one and then, by mode, waits and reads it, reads the
 * previous one, or leaves guest memory alone. The pair flips after each success, so the next
 * resolve of the same range finds this copy as the previous one.
 */
#include "graphics/d3d12/commands/readback/resolve_readback.h"

#include <orvane/graphics/d3d12/d3d12_shared_memory.h>
#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/graphics/d3d12/texture/d3d12_texture_cache.h>
#include <orvane/system/memory.h>

#include <cstring>

#include "graphics/d3d12/services/fail.h"

namespace orvane::graphics::d3d12 {

void ResolveReadback::ReadBack(const draw_util::ResolveInfo& resolve, ReadbackResolveMode mode) {
  const uint32_t start = resolve.copy_dest_extent_start, length = resolve.copy_dest_extent_length;
  ReadbackCacheEntry& entry = resolve_readback_cache_.Use(start, length);
  ReadbackCacheEntry::Slot& slot = entry.current();
  // The length is part of the entry's key, so a buffer once made fits later uses. One without
  // bytes has had no copy recorded into it and can be replaced at once.
  if (!slot.buffer.bytes && !CreateBuffer(slot.buffer, length)) return;
  if (!RecordCopy(resolve, slot.buffer.resource.Get())) return;
  slot.submission = services_.GetCurrentSubmission();

  const ReadbackCacheEntry::Slot& previous = entry.previous();
  const bool has_previous = previous.submission != 0;
  // After the first result, this mode goes on recording copies but gives the guest none of them.
  if (mode == ReadbackResolveMode::kSome && has_previous) return entry.Flip();
  const bool takes_previous = mode == ReadbackResolveMode::kFast && has_previous &&
                              previous.submission <= services_.GetCompletedSubmission();
  // A previous copy still in flight is passed over: the wait covers the new copy too, so the guest
  // gets the newer result.
  if (!takes_previous && !services_.AwaitAllQueueOperationsCompletion()) return;
  const uint8_t* const from = (takes_previous ? previous : slot).buffer.bytes;
  uint8_t* const to = memory_.TranslatePhysical(memory::PhysicalAddress{start});
  // The rest of the extent may hold what the game itself has written, and must stay.
  resolve.ForEachWrittenPiece([&](uint32_t address, uint32_t size) {
    std::memcpy(to + (address - start), from + (address - start), size);
  });
  entry.Flip();
}

bool ResolveReadback::CreateBuffer(ReadbackBuffer& buffer, uint32_t length) {
  const uint64_t size = RoundReadbackSize(length);
  buffer = ReadbackBuffer::Create(services_.GetD3D12Provider(), size);
  if (!buffer.resource) {
    log::Error(log::gpu_category(), "Failed to create a {} MB readback buffer", size >> 20);
    return false;
  }
  return buffer.bytes || Fail("Failed to persistently map resolve readback buffer");
}

bool ResolveReadback::RecordCopy(const draw_util::ResolveInfo& resolve,
                                 ID3D12Resource* destination) {
  const uint32_t start = resolve.copy_dest_extent_start, length = resolve.copy_dest_extent_length;
  // From where the resolve has written it. To request the range first could replace it by old data,
  // should the game have written to one of its pages meanwhile.
  if (textures_.IsDrawResolutionScaled()) {
    return textures_.DownloadResolve(start, length, resolve.pixel_size_log2(), destination);
  }
  shared_memory_.UseAs(D3D12_RESOURCE_STATE_COPY_SOURCE);
  services_.SubmitBarriers();
  services_.GetDeferredCommandList().CopyBufferRegion(destination, 0, shared_memory_.GetBuffer(),
                                                      start, length);
  return true;
}

}  // namespace orvane::graphics::d3d12
