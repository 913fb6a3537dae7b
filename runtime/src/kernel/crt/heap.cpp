/*
 * Gives guest code its CRT heap: the exports at the end lead to the one OrvaneHeap, which runs
 * arenas inside segments of guest memory. A request goes from segment to segment until one has
 * room, and a new segment is added when none has. Callers see guest addresses, which become host
 * pointers inside, and a header before the caller's bytes keeps the size asked for. One mutex
 * guards it all: the methods behind the exports take it, and those ending in Locked expect it to
 * be held. Init must come before the first allocation.
 */
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/kernel/crt/heap.h>
#include <orvane/kernel/export.h>
#include <orvane/system/memory.h>

#include <algorithm>
#include <cstring>

#include "kernel/crt/arena.h"

// The image decides whether the heap is started; this only tells the user that it exists.
ORVANE_CVAR(bool, orvanecrt_heap_enable, false, "crt",
            "Enable o1heap-backed CRT heap for RtlAllocateHeap/Free/Size/ReAlloc");
ORVANE_CVAR(uint32_t, orvanecrt_heap_size_mb, 256, "crt", "Heap size in megabytes").range(1, 2048);

namespace orvane::kernel::crt {
namespace {

constexpr uint64_t kMinSegmentSize = 4 << 20;
constexpr uint64_t kMinGrowth = 64 << 20;
// The only one of the guest's flags that is looked at.
constexpr uint32_t kZeroMemory = 0x8;

uint64_t Megabytes(uint64_t bytes) {
  return bytes >> 20;
}

}  // namespace

// Stands before the caller's bytes, in host byte order.
struct OrvaneHeap::BlockHeader {
  // As the caller asked for it, not the larger size of the fragment.
  uint64_t size;
  // Fills the header up to 16 bytes, so that the caller's bytes keep the alignment of the arena's
  // block.
  uint64_t unused;

  uint8_t* bytes() { return reinterpret_cast<uint8_t*>(this + 1); }
};

OrvaneHeap& OrvaneHeap::instance() {
  static OrvaneHeap heap;
  return heap;
}

bool OrvaneHeap::Init(uint32_t size, memory::Memory* memory) {
  std::lock_guard lock(mutex_);
  memory_ = memory;
  if (!memory) {
    log::Error(log::krnl_category(), "orvanecrt_heap: memory is null");
    return false;
  }
  membase_ = memory->virtual_membase();
  if (!membase_) {
    log::Error(log::krnl_category(), "orvanecrt_heap: virtual_membase is null");
    return false;
  }
  // A size of 0 becomes 4 MB. Segments added later are at least as large as this one.
  initial_segment_size_ = (std::max<uint64_t>(size, kMinSegmentSize) + 15) / 16 * 16;
  // Segments of an earlier Init are no longer searched from here on.
  segments_.clear();
  if (!AllocateSegmentLocked(initial_segment_size_)) return false;
  log::Info(log::krnl_category(), "orvanecrt_heap: initialized with {} segment(s), capacity={}MB",
            segments_.size(), Megabytes(GetStatsLocked().capacity));
  return true;
}

bool OrvaneHeap::AllocateSegmentLocked(uint64_t size) {
  if (!memory_) {
    log::Error(log::krnl_category(),
               "orvanecrt_heap: kernel memory is null during segment allocation");
    return false;
  }
  memory::BaseHeap* const heap = memory_->HeapForType(false, 4096);
  uint32_t base;
  // Compared before the cast, which would turn 4 GB and 576 bytes into 576.
  if (size > heap->heap_size() ||
      !heap->Alloc(static_cast<uint32_t>(size), 16, memory::MemoryAllocation::kReserveCommit,
                   memory::MemoryProtect::kReadWrite, true, &base)) {
    log::Error(log::krnl_category(), "orvanecrt_heap: virtual heap allocation of {} bytes failed",
               size);
    return false;
  }
  ArenaHeader* const arena = o1heapInit(ToHost(base), size);
  const Segment segment = {arena, base, base + static_cast<uint32_t>(size)};
  segments_.push_back(segment);
  log::Info(log::krnl_category(), "orvanecrt_heap: added segment guest=0x{:08X}-0x{:08X} size={}MB",
            segment.guest_base, segment.guest_end, Megabytes(size));
  return true;
}

// The result points into `segments_`, so it holds only until a segment is added. Needs the mutex,
// as FindBlock does.
const OrvaneHeap::Segment* OrvaneHeap::FindSegment(uint32_t address) const {
  const auto found = std::ranges::find_if(segments_, [&](const Segment& segment) {
    return address >= segment.guest_base && address < segment.guest_end;
  });
  return found == segments_.end() ? nullptr : &*found;
}

const OrvaneHeap::Segment* OrvaneHeap::FindBlock(uint32_t address) const {
  const Segment* const segment = FindSegment(address);
  // For an address at the very start of a segment, HeaderOf leads to before it; IsArenaBlock
  // refuses that by its range, without reading there.
  return segment && IsArenaBlock(segment->arena, HeaderOf(address)) ? segment : nullptr;
}

OrvaneHeap::BlockHeader* OrvaneHeap::HeaderOf(uint32_t address) const {
  return reinterpret_cast<BlockHeader*>(ToHost(address)) - 1;
}

uint32_t OrvaneHeap::Alloc(uint32_t size, bool zero) {
  std::lock_guard lock(mutex_);
  return AllocLocked(size, zero);
}

uint32_t OrvaneHeap::AllocLocked(uint32_t size, bool zero) {
  // A size of 0 still gets a block of its own, for which Size then gives 1.
  size = std::max(size, 1u);
  // In 64 bits, since a size near the top of 32 would wrap around. With the arena's own 16 bytes,
  // a request for 100 needs 132 and takes a fragment of 256.
  const uint64_t amount = uint64_t{size} + sizeof(BlockHeader);
  void* block = nullptr;
  for (const Segment& segment : segments_) {
    // A refusal is counted in this segment even when a later one serves the request, so the sum of
    // them is not the number of failed requests.
    block = o1heapAllocate(segment.arena, amount);
    if (block) break;
  }
  // In segments of 256 MB, a request for 130 MB finds no room even when they are empty: it needs a
  // fragment of 256 MB, and the books leave 576 bytes too few. ArenaSizeFor adds them.
  if (!block) {
    // Large enough for this block, or the segment would be lost and the block not served.
    const uint64_t growth = std::max({initial_segment_size_, kMinGrowth, ArenaSizeFor(amount)});
    if (!AllocateSegmentLocked(growth)) {
      const Stats stats = GetStatsLocked();
      log::Warn(log::krnl_category(),
                "orvanecrt_RtlAllocateHeap: o1heapAllocate({}) failed (segments={}, capacity={}MB, "
                "allocated={}MB, free={}MB, oom_count={}, invariants_ok={})",
                size, segments_.size(), Megabytes(stats.capacity), Megabytes(stats.allocated),
                Megabytes(stats.capacity - stats.allocated), stats.out_of_memory_count,
                CheckInvariantsLocked());
      return 0;
    }
    // Only the new segment is asked, as the others have just refused.
    block = o1heapAllocate(segments_.back().arena, amount);
  }
  if (!block) {
    const Stats stats = GetStatsLocked();
    log::Warn(log::krnl_category(),
              "orvanecrt_RtlAllocateHeap: allocation still failed after growth for {} bytes "
              "(segments={}, capacity={}MB, allocated={}MB, free={}MB, oom_count={})",
              size, segments_.size(), Megabytes(stats.capacity), Megabytes(stats.allocated),
              Megabytes(stats.capacity - stats.allocated), stats.out_of_memory_count);
    return 0;
  }
  auto* const header = static_cast<BlockHeader*>(block);
  *header = {size, 0};
  // Fragments are reused, so an earlier caller's bytes may be here.
  if (zero) std::memset(header->bytes(), 0, size);
  return ToGuest(header->bytes());
}

void OrvaneHeap::Free(uint32_t address) {
  if (address == 0) return;
  std::lock_guard lock(mutex_);
  if (const Segment* const segment = FindBlock(address)) {
    o1heapRelease(segment->arena, HeaderOf(address));
  } else {
    // A second Free of an address also ends here, as long as its memory has not been given out
    // again.
    log::Warn(log::krnl_category(), "orvanecrt_RtlFreeHeap: skipping OOB ptr 0x{:08X}", address);
  }
}

uint32_t OrvaneHeap::Size(uint32_t address) {
  std::lock_guard lock(mutex_);
  return FindBlock(address) ? static_cast<uint32_t>(HeaderOf(address)->size) : kNoSize;
}

uint32_t OrvaneHeap::Realloc(uint32_t address, uint32_t size, bool zero) {
  std::lock_guard lock(mutex_);
  if (address == 0) return AllocLocked(size, zero);
  size = std::max(size, 1u);
  const Segment* const segment = FindBlock(address);
  if (!segment) {
    log::Warn(log::krnl_category(),
              "orvanecrt_RtlReAllocateHeap: OOB ptr 0x{:08X}, treating as new alloc({})", address,
              size);
    return AllocLocked(size, zero);
  }
  // Copied out because AllocLocked may add a segment, after which `segment` may point to freed
  // memory.
  ArenaHeader* const arena = segment->arena;
  BlockHeader* const old_header = HeaderOf(address);
  const auto old_size = static_cast<uint32_t>(old_header->size);
  // The header is part of the arena's block and moves along with the bytes, so it has the old size
  // until it is set below.
  auto* header = static_cast<BlockHeader*>(
      o1heapReallocate(arena, old_header, uint64_t{size} + sizeof(BlockHeader)));
  if (!header) {  // another segment may have room
    // Not zeroed here, since the end of the method clears what the copy does not fill. If this
    // fails too, the old block stays as it was.
    const uint32_t moved = AllocLocked(size, false);
    if (moved == 0) {
      log::Warn(log::krnl_category(), "orvanecrt_RtlReAllocateHeap: o1heapReallocate({}) failed",
                size);
      return 0;
    }
    header = HeaderOf(moved);
    std::memcpy(header->bytes(), old_header->bytes(), std::min(size, old_size));
    o1heapRelease(arena, old_header);
  }
  header->size = size;
  // From 40 to 90 bytes, a block stays in its fragment of 128, where bytes 40 to 89 may hold
  // anything; they are cleared.
  if (zero && old_size < size) std::memset(header->bytes() + old_size, 0, size - old_size);
  return ToGuest(header->bytes());
}

OrvaneHeap::Stats OrvaneHeap::GetStats() {
  std::lock_guard lock(mutex_);
  return GetStatsLocked();
}

OrvaneHeap::Stats OrvaneHeap::GetStatsLocked() const {
  Stats sum;
  for (const Segment& segment : segments_) {
    const ArenaStatistics stats = o1heapGetStats(segment.arena);
    sum.capacity += stats.capacity;
    sum.allocated += stats.allocated;
    // Segments may peak at different times, so this can be more than was ever allocated at once.
    sum.peak_allocated += stats.peak_allocated;
    sum.largest_request = std::max(sum.largest_request, stats.largest_request);
    sum.out_of_memory_count += stats.out_of_memory_count;
  }
  return sum;
}

bool OrvaneHeap::CheckInvariantsLocked() const {
  return std::ranges::all_of(
      segments_, [](const Segment& segment) { return o1heapCheckInvariants(segment.arena); });
}

// True for the whole of a segment, with its books and free fragments, not just for blocks.
bool OrvaneHeap::Contains(uint32_t address) {
  std::lock_guard lock(mutex_);
  return FindSegment(address) != nullptr;
}

bool InitGuestHeap(uint32_t size_mb, memory::Memory* memory) {
  constexpr uint32_t kMaxMegabytes = 2048;  // more than there is
  // Limited before the shift: 2048 MB are 2^31 bytes, but 4096 would wrap around to 0.
  return OrvaneHeap::instance().Init(std::min(size_mb, kMaxMegabytes) << 20, memory);
}

// The first argument is ignored here and in the three below: one heap serves whatever the guest
// passes.
uint32_t CrtHeapAlloc(uint32_t, uint32_t flags, uint32_t size) {
  return OrvaneHeap::instance().Alloc(size, flags & kZeroMemory);
}
// Gives 1 even for an address that Free has skipped.
uint32_t CrtHeapFree(uint32_t, uint32_t, uint32_t address) {
  OrvaneHeap::instance().Free(address);
  return 1;
}
uint32_t CrtHeapSize(uint32_t, uint32_t, uint32_t address) {
  return OrvaneHeap::instance().Size(address);
}
uint32_t CrtHeapRealloc(uint32_t, uint32_t flags, uint32_t address, uint32_t size) {
  return OrvaneHeap::instance().Realloc(address, size, flags & kZeroMemory);
}

}  // namespace orvane::kernel::crt

void orvanecrt_RtlAllocateHeap(PPCContext& ctx, uint8_t* base) {
  orvane::kernel::ExportShim<&orvane::kernel::crt::CrtHeapAlloc>(ctx, base);
}
void orvanecrt_RtlFreeHeap(PPCContext& ctx, uint8_t* base) {
  orvane::kernel::ExportShim<&orvane::kernel::crt::CrtHeapFree>(ctx, base);
}
void orvanecrt_RtlSizeHeap(PPCContext& ctx, uint8_t* base) {
  orvane::kernel::ExportShim<&orvane::kernel::crt::CrtHeapSize>(ctx, base);
}
void orvanecrt_RtlReAllocateHeap(PPCContext& ctx, uint8_t* base) {
  orvane::kernel::ExportShim<&orvane::kernel::crt::CrtHeapRealloc>(ctx, base);
}
