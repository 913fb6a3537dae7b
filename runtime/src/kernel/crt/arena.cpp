/*
 * Cuts the memory behind the ArenaHeader into a chain of used and free fragments. Allocation takes
 * a free fragment out of its bin and trims it to a power of two; release joins a fragment with its
 * free neighbours and puts the result into a bin; reallocation does both around one block. A
 * fragment's size is not stored but follows from where the next one starts, so a free fragment
 * must leave its bin before its own `next` changes, and may enter one only when that is final.
 */
#include "kernel/crt/arena.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace orvane::kernel::crt {

// Fragments follow each other without gaps, and no two free ones are neighbours.
struct ArenaFragment {
  ArenaFragment* next;          // null for the last one
  uintptr_t previous_and_used;  // the one before it, and whether this one is in use in bit 0

  // While it is free, its neighbours in the bin. A used fragment has the caller's bytes here.
  ArenaFragment* next_free;
  ArenaFragment* previous_free;

  bool is_used() const { return previous_and_used & 1; }
  void set_used(bool used) { previous_and_used = (previous_and_used & ~uintptr_t{1}) | used; }
  ArenaFragment* previous() const {
    return reinterpret_cast<ArenaFragment*>(previous_and_used & ~uintptr_t{1});
  }
  void set_previous(ArenaFragment* previous) {
    previous_and_used = reinterpret_cast<uintptr_t>(previous) | is_used();
  }
};

namespace {

constexpr size_t kUnit = 32;
constexpr size_t kHeader = 16;  // of a fragment in use
// Keeps std::bit_ceil in range: an amount that fits the capacity needs at most 2^63 bytes with its
// header.
constexpr uint64_t kMaxCapacity = uint64_t{1} << 63;
static_assert(sizeof(ArenaFragment) == kUnit);

// The header counts too: 100 needs 116 and gets 128, and 1 gets 32. An amount of 0 would give 16,
// less than a unit, so it must not come here.
uint64_t FragmentSizeFor(uint64_t amount) {
  return std::bit_ceil(amount + kHeader);
}
// Rounds down: 64 and 96 bytes both belong to bin 1, 128 to bin 2.
int BinOf(uint64_t size) {
  return static_cast<int>(std::bit_width(size / kUnit)) - 1;
}

uint8_t* AddressOf(const ArenaFragment* fragment) {
  return reinterpret_cast<uint8_t*>(const_cast<ArenaFragment*>(fragment));
}
void* BlockOf(ArenaFragment* fragment) {
  return AddressOf(fragment) + kHeader;
}
ArenaFragment* FragmentOf(const void* block) {
  return reinterpret_cast<ArenaFragment*>(const_cast<uint8_t*>(static_cast<const uint8_t*>(block)) -
                                          kHeader);
}
ArenaFragment* FirstFragment(const ArenaHeader* arena) {
  return reinterpret_cast<ArenaFragment*>(const_cast<ArenaHeader*>(arena + 1));
}
uint64_t SizeOf(const ArenaHeader* arena, const ArenaFragment* fragment) {
  const uint8_t* const end = fragment->next ? AddressOf(fragment->next) : arena->end;
  return static_cast<uint64_t>(end - AddressOf(fragment));
}
// 0 for a neighbour that is in use or not there.
uint64_t FreeSizeOf(const ArenaHeader* arena, const ArenaFragment* neighbour) {
  return neighbour && !neighbour->is_used() ? SizeOf(arena, neighbour) : 0;
}

void Link(ArenaFragment* before, ArenaFragment* after) {
  before->next = after;
  if (after) after->set_previous(before);
}

void Insert(ArenaHeader* arena, ArenaFragment* fragment) {
  const int bin = BinOf(SizeOf(arena, fragment));
  ArenaFragment*& head = arena->bins[bin];
  fragment->next_free = head;
  fragment->previous_free = nullptr;
  if (head) head->previous_free = fragment;
  head = fragment;
  arena->nonempty_bins |= uint64_t{1} << bin;
}

// Needs the size that the fragment had when it was inserted.
void Remove(ArenaHeader* arena, ArenaFragment* fragment) {
  const int bin = BinOf(SizeOf(arena, fragment));
  if (fragment->next_free) fragment->next_free->previous_free = fragment->previous_free;
  if (fragment->previous_free) {
    fragment->previous_free->next_free = fragment->next_free;
    return;
  }
  arena->bins[bin] = fragment->next_free;
  if (!fragment->next_free) arena->nonempty_bins &= ~(uint64_t{1} << bin);
}

// Lets a used fragment, which reaches up to `after`, keep only that much; the rest becomes free.
void Trim(ArenaHeader* arena, ArenaFragment* fragment, uint64_t size, ArenaFragment* after) {
  // Linking first makes SizeOf count all the room up to `after`, including a neighbour that the
  // caller has taken in. `after` must not be free, or the rest would become a second free fragment
  // beside it.
  Link(fragment, after);
  // Sizes are multiples of 32, so the surplus is either 0 or enough for a fragment. A used
  // fragment therefore has exactly the size asked for, and the count of allocated bytes relies on
  // that.
  if (SizeOf(arena, fragment) < size + kUnit) return;
  auto* const rest = reinterpret_cast<ArenaFragment*>(AddressOf(fragment) + size);
  // A caller's old bytes may be here, and set_previous would keep their bit 0.
  rest->previous_and_used = 0;
  Link(rest, after);
  Link(fragment, rest);
  Insert(arena, rest);
}

void* Refuse(ArenaHeader* arena) {
  ++arena->statistics.out_of_memory_count;
  return nullptr;
}

void CountAllocated(ArenaHeader* arena, uint64_t old_size, uint64_t new_size) {
  ArenaStatistics& statistics = arena->statistics;
  // Unsigned wrap-around does the subtraction: shrinking from 128 to 64 with 384 allocated gives
  // 320.
  statistics.allocated += new_size - old_size;
  statistics.peak_allocated = std::max(statistics.peak_allocated, statistics.allocated);
}

}  // namespace

ArenaHeader* o1heapInit(void* base, size_t size) {
  if (!base || reinterpret_cast<uintptr_t>(base) % 16 != 0 || size < sizeof(ArenaHeader) + kUnit) {
    return nullptr;
  }
  auto* const arena = static_cast<ArenaHeader*>(base);
  std::memset(static_cast<void*>(arena), 0, sizeof *arena);
  // Bytes after the last whole unit stay unused: a size of 650 gives a capacity of 64.
  const uint64_t capacity =
      std::min<uint64_t>((size - sizeof(ArenaHeader)) / kUnit * kUnit, kMaxCapacity);
  ArenaFragment* const all = FirstFragment(arena);
  arena->end = AddressOf(all) + capacity;
  arena->statistics.capacity = capacity;
  all->next = nullptr;
  all->previous_and_used = 0;
  Insert(arena, all);
  return arena;
}

void* o1heapAllocate(ArenaHeader* arena, size_t amount) {
  if (amount == 0) return nullptr;
  ArenaStatistics& statistics = arena->statistics;
  statistics.largest_request = std::max<uint64_t>(statistics.largest_request, amount);
  // Compared before the header is added to the amount, as that sum could overflow.
  if (amount > statistics.capacity - kHeader) return Refuse(arena);

  // Every fragment of such a bin is large enough.
  const uint64_t size = FragmentSizeFor(amount);
  // The shift binds tighter than the `&`: for 128 bytes, bins 2 to 63 remain, and the lowest one
  // with a fragment is used.
  const uint64_t candidates = arena->nonempty_bins & ~uint64_t{0} << BinOf(size);
  if (candidates == 0) return Refuse(arena);
  ArenaFragment* const fragment = arena->bins[std::countr_zero(candidates)];
  Remove(arena, fragment);
  Trim(arena, fragment, size, fragment->next);
  fragment->set_used(true);
  CountAllocated(arena, 0, size);
  return BlockOf(fragment);
}

void o1heapRelease(ArenaHeader* arena, void* pointer) {
  if (!pointer) return;
  ArenaFragment* fragment = FragmentOf(pointer);
  // Comes before the joining, after which the fragment may be larger.
  CountAllocated(arena, SizeOf(arena, fragment), 0);
  fragment->set_used(false);
  ArenaFragment* const next = fragment->next;
  ArenaFragment* const previous = fragment->previous();
  if (FreeSizeOf(arena, next) != 0) {
    Remove(arena, next);
    Link(fragment, next->next);
  }
  if (FreeSizeOf(arena, previous) != 0) {
    // Out of its bin before it is linked, since its longer size could point to another bin.
    Remove(arena, previous);
    Link(previous, fragment->next);
    fragment = previous;
  }
  Insert(arena, fragment);
}

void* o1heapReallocate(ArenaHeader* arena, void* pointer, size_t amount) {
  if (!pointer) return o1heapAllocate(arena, amount);
  if (amount == 0) {
    o1heapRelease(arena, pointer);
    return nullptr;
  }
  ArenaStatistics& statistics = arena->statistics;
  statistics.largest_request = std::max<uint64_t>(statistics.largest_request, amount);
  if (amount > statistics.capacity - kHeader) return Refuse(arena);

  ArenaFragment* fragment = FragmentOf(pointer);
  ArenaFragment* const previous = fragment->previous();
  ArenaFragment* const next = fragment->next;
  const uint64_t old_size = SizeOf(arena, fragment);
  const uint64_t room_behind = FreeSizeOf(arena, next);
  const uint64_t room_before = FreeSizeOf(arena, previous);
  const uint64_t size = FragmentSizeFor(amount);
  if (size == old_size) return pointer;
  if (room_before + old_size + room_behind < size) {
    // A refusal is counted in o1heapAllocate. The release waits for the copy, because it writes
    // its links over the first bytes of the block.
    void* const moved = o1heapAllocate(arena, amount);
    if (!moved) return nullptr;
    std::memcpy(moved, pointer, old_size - kHeader);
    o1heapRelease(arena, pointer);
    return moved;
  }

  // Where it is, or from where the free fragment before it starts.
  ArenaFragment* after = next;
  // Taken in even when the block shrinks, so that the rest does not end up beside another free
  // fragment.
  if (room_behind != 0) {
    Remove(arena, next);
    after = next->next;
  }
  if (old_size + room_behind < size) {
    Remove(arena, previous);
    // The ranges may overlap, and the move may overwrite the header at `fragment`, so what is
    // needed from it was read above.
    std::memmove(BlockOf(previous), pointer, old_size - kHeader);
    previous->set_used(true);
    fragment = previous;
  }
  Trim(arena, fragment, size, after);
  CountAllocated(arena, old_size, size);
  return BlockOf(fragment);
}

ArenaStatistics o1heapGetStats(const ArenaHeader* arena) {
  return arena->statistics;
}

bool o1heapCheckInvariants(const ArenaHeader* arena) {
  for (int bin = 0; bin < 64; ++bin) {
    if ((arena->nonempty_bins >> bin & 1) != (arena->bins[bin] != nullptr)) return false;
  }
  const ArenaStatistics& s = arena->statistics;
  if (s.capacity < kUnit || s.capacity > kMaxCapacity ||
      (s.capacity | s.allocated | s.peak_allocated) % kUnit != 0 ||
      s.allocated > s.peak_allocated || s.peak_allocated > s.capacity) {
    return false;
  }
  if (s.largest_request == 0) return s.peak_allocated == 0 && s.out_of_memory_count == 0;
  // Without a refusal the largest request was served, so the peak covers it and its header: at
  // least 116 after a request for 100.
  return s.out_of_memory_count != 0 ||
         (s.largest_request < s.capacity && s.peak_allocated >= s.largest_request + kHeader);
}

size_t o1heapMaxAllocation(const ArenaHeader* arena) {
  // A bin only promises its lower bound. Of a capacity of 4,193,728 bytes, one block can thus have
  // 2,097,152 less the header.
  return std::bit_floor(arena->statistics.capacity) - kHeader;
}

uint64_t ArenaSizeFor(uint64_t amount) {
  // Just enough for o1heapAllocate to find the only fragment in the first bin it looks at: 576 +
  // 128 = 704 bytes for an amount of 100.
  return sizeof(ArenaHeader) + FragmentSizeFor(amount);
}

bool IsArenaBlock(const ArenaHeader* arena, const void* pointer) {
  const uint8_t* const first = AddressOf(FirstFragment(arena));
  const auto is_fragment = [&](const ArenaFragment* fragment) {
    const uint8_t* const address = AddressOf(fragment);
    return address >= first && address < arena->end && (address - first) % kUnit == 0;
  };
  const ArenaFragment* const fragment = FragmentOf(pointer);
  // The address is checked before anything is read through it, so a pointer from outside the arena
  // is refused unread.
  if (!is_fragment(fragment) || !fragment->is_used()) return false;
  const ArenaFragment* const next = fragment->next;
  const ArenaFragment* const previous = fragment->previous();
  // A caller's bytes can look like a used fragment, so the neighbours it names must point back at
  // it.
  return (next ? is_fragment(next) && next->previous() == fragment : true) &&
         (previous ? is_fragment(previous) && previous->next == fragment
                   : AddressOf(fragment) == first);
}

}  // namespace orvane::kernel::crt
