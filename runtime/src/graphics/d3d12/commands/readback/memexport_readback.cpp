/*
 * Copies the ranges that shaders have exported from the shared memory to a readback buffer, and
 * from there into guest memory. ReadbackMemexport waits for the GPU every time.
 * ReadbackMemexportFast keeps two buffers for a recurring export and hands the guest the result of
 * the previous use if it is ready, waiting only if it is not.
 */
#include "graphics/d3d12/commands/readback/memexport_readback.h"

#include <orvane/core/log.h>
#include <orvane/graphics/d3d12/d3d12_shared_memory.h>
#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/platform/bits.h>
#include <orvane/system/memory.h>

#include <algorithm>
#include <cstring>

namespace orvane::graphics::d3d12 {
namespace {

constexpr uint64_t kReadbackBufferStep = 16 << 20;

uint64_t TotalSize(MemexportReadback::Ranges ranges) {
  uint64_t total = 0;
  for (const draw_util::MemExportRange& range : ranges) total += range.size_bytes;
  return total;
}

}  // namespace

void MemexportReadback::ReadbackMemexport(Ranges ranges) {
  const uint64_t total = TotalSize(ranges);
  if (total == 0 || !RequestReadbackBuffer(total)) return;
  RecordCopies(ranges, readback_buffer_);
  if (services_.AwaitAllQueueOperationsCompletion()) CopyToGuest(ranges, readback_buffer_);
}

void MemexportReadback::ReadbackMemexportFast(Ranges ranges) {
  const uint64_t total = TotalSize(ranges);
  if (total == 0) return;
  ReadbackCacheEntry& entry =
      memexport_readback_cache_.Use(ranges[0].base_address_dwords, static_cast<uint32_t>(total));
  ReadbackCacheEntry::Slot& slot = entry.current();
  // The old buffer may still be the target of a copy, so its deletion is queued. The new slot
  // starts without ranges and so cannot match as the previous one.
  if (slot.buffer.capacity < total) {
    services_.QueueForDeletion(std::move(slot.buffer.resource));
    slot = {ReadbackBuffer::Create(services_.GetD3D12Provider(), RoundReadbackSize(total))};
    // Falls back to the shared buffer and the wait, without a flip.
    if (!slot.buffer.bytes) return ReadbackMemexport(ranges);
  }
  RecordCopies(ranges, slot.buffer);
  slot.submission = services_.GetCurrentSubmission();
  slot.ranges.assign(ranges.begin(), ranges.end());

  services_.CheckSubmissionFence(0);
  // The previous data is used only if its submission has completed and its ranges are the same,
  // since the cache key holds just the first address and the total size. On first use there is no
  // match, and the wait follows.
  const ReadbackCacheEntry::Slot& previous = entry.previous();
  if (previous.submission <= services_.GetCompletedSubmission() &&
      std::ranges::equal(previous.ranges, ranges)) {
    CopyToGuest(ranges, previous.buffer);
  } else if (services_.AwaitAllQueueOperationsCompletion()) {
    CopyToGuest(ranges, slot.buffer);
  }
  // Makes the slot just recorded the previous one of the next call.
  entry.Flip();
}

bool MemexportReadback::RequestReadbackBuffer(uint64_t size) {
  if (readback_buffer_.capacity >= size) return true;
  // Grows in whole steps, so that slightly larger exports do not each need a new buffer: 20 MB
  // become 32.
  size = AlignUp(size, kReadbackBufferStep);
  ReadbackBuffer buffer = ReadbackBuffer::Create(services_.GetD3D12Provider(), size);
  if (!buffer.bytes) {
    log::Error(log::gpu_category(), "Failed to create a {} MB readback buffer", size >> 20);
    return false;
  }
  services_.QueueForDeletion(std::exchange(readback_buffer_, std::move(buffer)).resource);
  return true;
}

void MemexportReadback::RecordCopies(Ranges ranges, const ReadbackBuffer& buffer) {
  shared_memory_.UseAs(D3D12_RESOURCE_STATE_COPY_SOURCE);
  // The transition has to be recorded ahead of the copies that rely on it.
  services_.SubmitBarriers();
  // Ranges are packed without gaps, in order: 256 and 64 bytes go to offsets 0 and 256.
  // CopyToGuest walks them in the same way and has to be changed together with this.
  uint64_t offset = 0;
  for (const draw_util::MemExportRange& range : ranges) {
    services_.GetDeferredCommandList().CopyBufferRegion(
        buffer.resource.Get(), offset, shared_memory_.GetBuffer(), range.base_address_dwords * 4,
        range.size_bytes);
    offset += range.size_bytes;
  }
}

// Call it only after the copies into this buffer have completed on the GPU.
void MemexportReadback::CopyToGuest(Ranges ranges, const ReadbackBuffer& buffer) {
  const uint8_t* source = buffer.bytes;
  for (const draw_util::MemExportRange& range : ranges) {
    std::memcpy(memory_.TranslatePhysical(memory::PhysicalAddress{range.base_address_dwords * 4}),
                source, range.size_bytes);
    source += range.size_bytes;
  }
}

}  // namespace orvane::graphics::d3d12
