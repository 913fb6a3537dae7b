// Allocates from one block of memory, the arena, in constant time. Requests take fragments of a
// power of two; free fragments wait in 64 bins by their size, and a mask tells which bins have any.
// The books are kept inside the arena. Nothing here locks: the owner of an arena does.
#pragma once

#include <cstddef>
#include <cstdint>

namespace orvane::kernel::crt {

struct ArenaFragment;

struct ArenaStatistics {
  uint64_t capacity;  // of all fragments together
  uint64_t allocated;
  uint64_t peak_allocated;
  uint64_t largest_request;  // whether it was fulfilled or not
  uint64_t out_of_memory_count;
};

struct alignas(16) ArenaHeader {
  ArenaFragment* bins[64];  // bin i: free fragments of 2^i up to 2^(i+1) units of 32 bytes
  uint64_t nonempty_bins;
  uint8_t* end;
  ArenaStatistics statistics;
};
static_assert(sizeof(ArenaHeader) == 576);

// Null when the memory is not aligned to 16 bytes or has no room for a fragment.
ArenaHeader* o1heapInit(void* base, size_t size);

// Blocks are aligned to 16 bytes. Null for an amount of 0.
void* o1heapAllocate(ArenaHeader* arena, size_t amount);
// The pointer may be null, or else must be that of a block.
void o1heapRelease(ArenaHeader* arena, void* pointer);
// Null leaves the block as it was, unless the amount is 0, which releases it.
void* o1heapReallocate(ArenaHeader* arena, void* pointer, size_t amount);

ArenaStatistics o1heapGetStats(const ArenaHeader* arena);
// Whether the books of the arena as a whole are consistent. Looks at no fragment.
bool o1heapCheckInvariants(const ArenaHeader* arena);
// The largest amount that a single block can have.
size_t o1heapMaxAllocation(const ArenaHeader* arena);

// The size that an arena needs for one block of this amount.
uint64_t ArenaSizeFor(uint64_t amount);
// Whether this is the pointer of a block that is allocated now.
bool IsArenaBlock(const ArenaHeader* arena, const void* pointer);

}  // namespace orvane::kernel::crt
