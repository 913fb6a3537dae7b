/*
 * Sizes, creates and keeps the buffers in which GPU results reach the processor. Use() finds or
 * makes the entry of a range and stamps it with the frame, and TrimReadbackCache() goes by that
 * stamp when it drops entries.
 */
#include "graphics/d3d12/commands/readback/readback_cache.h"

#include <orvane/platform/bits.h>
#include <orvane/ui/d3d12/d3d12_util.h>

namespace orvane::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

constexpr size_t kMaxEntries = 256;
constexpr uint64_t kMaxIdleFrames = 60;

}  // namespace

uint64_t RoundReadbackSize(uint64_t size) {
  constexpr uint64_t kMiB = 1 << 20;
  // The step jumps at the bounds: just under 4 MiB gives 4 MiB, while 4 MiB itself gives 16 MiB.
  return AlignUp(size, size < kMiB ? kMiB / 4 : size < 4 * kMiB ? kMiB : 16 * kMiB);
}

ReadbackBuffer ReadbackBuffer::Create(const ui::d3d12::D3D12Provider& provider, uint64_t capacity) {
  const ComPtr<ID3D12Resource> resource =
      util::CreateResource(provider, util::kReadbackHeapProperties, util::DescribeBuffer(capacity),
                           D3D12_RESOURCE_STATE_COPY_DEST);
  const D3D12_RANGE all = {0, capacity};
  void* mapping = nullptr;
  if (!resource || FAILED(resource->Map(0, &all, &mapping))) return {resource};
  return {resource, static_cast<const uint8_t*>(mapping), capacity};
}

ReadbackCacheEntry& ReadbackCache::Use(uint32_t start, uint32_t length) {
  ReadbackCacheEntry& entry = entries_[uint64_t{start} << 32 | length];
  entry.last_used_frame = services_.GetCurrentFrame();
  return entry;
}

void ReadbackCache::TrimReadbackCache() {
  for (auto place = entries_.begin(); place != entries_.end();) {
    ReadbackCacheEntry& entry = place->second;
    // While there are more than 256, an entry goes whatever its age, in the map's order: of 300,
    // the first 44 at least. Otherwise it goes in the 61st frame after its last use.
    if (entries_.size() <= kMaxEntries &&
        entry.last_used_frame + kMaxIdleFrames >= services_.GetCurrentFrame()) {
      ++place;
      continue;
    }
    // A copy into them may still be on its way.
    for (auto& slot : entry.slots) services_.QueueForDeletion(std::move(slot.buffer.resource));
    place = entries_.erase(place);
  }
}

}  // namespace orvane::graphics::d3d12
