// The game's C-runtime heap, served from arenas in large segments of guest memory instead of by the
// game's own allocator. The application starts it for images that ask for it. Any thread may call
// everything here.
#pragma once

#include <orvane/ppc/context.h>

#include <cstdint>
#include <mutex>
#include <vector>

namespace orvane::memory {
class Memory;
}

namespace orvane::kernel::crt {

struct ArenaHeader;

class OrvaneHeap {
 public:
  static constexpr uint32_t kNoSize = 0xFFFFFFFF;

  static OrvaneHeap& instance();

  // Starts with one segment of that size. What an earlier start handed out is forgotten.
  bool Init(uint32_t size, memory::Memory* memory);

  // Addresses are guest addresses, 0 when there is no room.
  uint32_t Alloc(uint32_t size, bool zero);
  // Ignores what is not a block of this heap.
  void Free(uint32_t address);
  // The size last asked for, or kNoSize for what is not a block.
  uint32_t Size(uint32_t address);
  uint32_t Realloc(uint32_t address, uint32_t size, bool zero);

  struct Stats {
    uint64_t capacity = 0;
    uint64_t allocated = 0;
    uint64_t peak_allocated = 0;
    uint64_t largest_request = 0;
    uint64_t out_of_memory_count = 0;
  };
  Stats GetStats();
  bool Contains(uint32_t address);

 private:
  struct Segment {
    ArenaHeader* arena;
    uint32_t guest_base;
    uint32_t guest_end;
  };
  struct BlockHeader;

  // These need the mutex held.
  bool AllocateSegmentLocked(uint64_t size);
  uint32_t AllocLocked(uint32_t size, bool zero);
  Stats GetStatsLocked() const;
  bool CheckInvariantsLocked() const;
  const Segment* FindSegment(uint32_t address) const;
  // The segment, when the address is that of a block.
  const Segment* FindBlock(uint32_t address) const;

  uint8_t* ToHost(uint32_t address) const { return membase_ + address; }
  uint32_t ToGuest(const void* host) const {
    return static_cast<uint32_t>(static_cast<const uint8_t*>(host) - membase_);
  }
  BlockHeader* HeaderOf(uint32_t address) const;

  std::mutex mutex_;  // before the guest memory's own
  std::vector<Segment> segments_;
  uint8_t* membase_ = nullptr;
  uint64_t initial_segment_size_ = 0;  // and of those that follow, at least
  memory::Memory* memory_ = nullptr;
};

bool InitGuestHeap(uint32_t size_mb, memory::Memory* memory);

// In the order of arguments that the console's heap functions have. The heap's handle means
// nothing.
uint32_t CrtHeapAlloc(uint32_t heap, uint32_t flags, uint32_t size);
uint32_t CrtHeapFree(uint32_t heap, uint32_t flags, uint32_t address);
uint32_t CrtHeapSize(uint32_t heap, uint32_t flags, uint32_t address);
uint32_t CrtHeapRealloc(uint32_t heap, uint32_t flags, uint32_t address, uint32_t size);

}  // namespace orvane::kernel::crt

// The same, to be called as guest functions.
PPCFunc orvanecrt_RtlAllocateHeap;
PPCFunc orvanecrt_RtlFreeHeap;
PPCFunc orvanecrt_RtlSizeHeap;
PPCFunc orvanecrt_RtlReAllocateHeap;
