/*
 * Hands out ranges of guest pages, commits them on the host and takes them back. A block is either
 * placed at a given address by AllocFixed or searched for by AllocUpTo, which the other allocating
 * calls lead to; both paths end in Take, and Release ends in Free. The page table, the bitmap of
 * taken pages and the count of unreserved pages describe the same state, so Take and Free change
 * them together while their callers hold the heap's mutex. Initialize has to run first, as it
 * sizes all three.
 */
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/platform/bits.h>
#include <orvane/platform/host_memory.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/heap.h>
#include <orvane/system/memory.h>

#include <algorithm>
#include <cstring>

ORVANE_CVAR(bool, scribble_heap, false, "Memory", "Fill allocated heap memory with debug data")
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);
// Decides what Free does with the host pages: left readable and writable when off, made
// inaccessible when on.
ORVANE_CVAR(bool, protect_on_release, false, "Memory", "Protect guest pages after release")
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);

namespace orvane::memory {
namespace {

// Exact for every guest size and address: sums may pass 4 GiB.
constexpr uint64_t RoundDown(uint64_t value, uint64_t unit) {
  return value - value % unit;
}
// At least one unit.
constexpr uint64_t RoundUp(uint64_t value, uint64_t unit) {
  return std::max(AlignUp(value, unit), unit);
}

}  // namespace

// Reading decides first: a protection without kRead gives no access, even if it has a flag for
// writing.
PageAccess ProtectToPageAccess(MemoryProtect protect) {
  if (!Has(protect, MemoryProtect::kRead)) return PageAccess::kNoAccess;
  return AllowsWriting(protect) ? PageAccess::kReadWrite : PageAccess::kReadOnly;
}

// Not a full inverse of ProtectToPageAccess: flags such as kWriteCombine do not survive the way
// there and back, and the right to execute is dropped.
MemoryProtect PageAccessToProtect(PageAccess access) {
  switch (access) {
    case PageAccess::kReadOnly:
    case PageAccess::kExecuteReadOnly:
      return MemoryProtect::kRead;
    case PageAccess::kReadWrite:
    case PageAccess::kExecuteReadWrite:
      return MemoryProtect::kReadWrite;
    default:
      return MemoryProtect::kNone;
  }
}

// A size of 0 still counts as one page; 0x1001 bytes in pages of 0x1000 are two.
uint64_t GetPageCount(uint64_t size, uint32_t page_size) {
  return RoundUp(size, page_size) / page_size;
}

void BaseHeap::Initialize(Memory* memory, uint8_t* membase, HeapType heap_type, uint32_t heap_base,
                          uint32_t heap_size, uint32_t page_size, uint32_t host_address_offset) {
  memory_ = memory;
  membase_ = membase;
  heap_type_ = heap_type;
  heap_base_ = heap_base;
  heap_size_ = heap_size;
  page_size_ = page_size;
  // The page size must be a power of two: 0x1000 has 19 leading zeros, which gives a shift of 12.
  page_size_shift_ = 31 - lzcnt(page_size);
  host_address_offset_ = host_address_offset;
  page_table_.resize(heap_size / page_size);
  taken_ = PageBitmap(TotalPageCount());
  unreserved_page_count_ = TotalPageCount();
}

uint32_t BaseHeap::CountFree(Pages pages) const {
  const auto first = page_table_.begin() + pages.first;
  return static_cast<uint32_t>(std::count_if(
      first, first + pages.count, [](const PageEntry& entry) { return entry.state == 0; }));
}

// The state has to be looked at too, since the base_page of a free entry says nothing.
bool BaseHeap::Belongs(uint32_t page, uint32_t region) const {
  return page_table_[page].state != 0 && page_table_[page].base_page == region;
}

// Finds the span from first_page to the last page that still names it as its region. Later
// reservations may have taken pages out of the region, even the first one, so the span can hold
// pages of others and callers must ask Belongs for each. The search starts at the recorded length
// or at remnants_end_, whichever is further, and walks back. A count of 0 means that no page
// belongs to such a region.
BaseHeap::Pages BaseHeap::RegionAt(uint32_t first_page) const {
  uint32_t end = first_page;
  if (Belongs(first_page, first_page)) {
    end += static_cast<uint32_t>(page_table_[first_page].region_page_count);
  }
  end = std::min(std::max(end, remnants_end_), TotalPageCount());
  while (end > first_page && !Belongs(end - 1, first_page)) --end;
  return {first_page, end - first_page};
}

// Searches the heap without the end of a virtual heap, which is held back for AllocSystem. Bounds
// are inclusive, so that the last address of a heap that ends at 4 GiB still fits in 32 bits.
bool BaseHeap::Alloc(uint32_t size, uint32_t alignment, MemoryAllocation type,
                     MemoryProtect protect, bool top_down, uint32_t* out_address) {
  uint32_t system_size = 0;
  if (heap_type_ == HeapType::kVirtual)
    system_size = page_size_ == 0x10000 ? 0xF000000 : 0x10000000;
  return AllocRange(heap_base_, heap_base_ + (heap_size_ - 1) - system_size, size, alignment, type,
                    protect, top_down, out_address);
}

bool BaseHeap::AllocSystem(uint32_t size, uint32_t alignment, MemoryAllocation type,
                           MemoryProtect protect, bool top_down, uint32_t* out_address) {
  // Heaps of other types have no part of their own for the system, so the whole heap is searched.
  const uint32_t system_size = heap_type_ == HeapType::kVirtual ? 0x10000000 : heap_size_;
  return AllocRange(heap_base_ + (heap_size_ - system_size), heap_base_ + (heap_size_ - 1), size,
                    alignment, type, protect, top_down, out_address);
}

void BaseHeap::WarnOfClampedAlignment(uint32_t base_address, uint64_t alignment) const {
  log::Warn(log::sys_category(),
            "BaseHeap::AllocFixed clamping alignment from {:08X} to page size {:08X} for "
            "base={:08X}",
            alignment, page_size_, base_address);
}

// Takes pages at an address the caller has chosen. A plain reserve needs all of them free, while
// the types that commit also go through over taken pages. With kReserveCommit these leave their
// old region for the new one.
bool BaseHeap::AllocFixed(uint32_t base_address, uint32_t size, uint32_t alignment,
                          MemoryAllocation type, MemoryProtect protect) {
  uint64_t unit = RoundUp(alignment, page_size_);
  // An alignment that the address does not meet is lowered to the page size, if the address meets
  // at least that: 0x80011000 with an alignment of 0x10000 goes on with pages of 0x1000.
  if (base_address % unit != 0) {
    if (base_address % page_size_ != 0) {
      log::Error(log::sys_category(),
                 "BaseHeap::AllocFixed invalid base alignment: base={:08X} page_size={:08X} "
                 "requested_alignment={:08X} heap={:08X}-{:08X}",
                 base_address, page_size_, unit, heap_base_, heap_base_ + (heap_size_ - 1));
      return false;
    }
    WarnOfClampedAlignment(base_address, unit);
    unit = page_size_;
  }
  // The size grows to the alignment before it is counted: 0x1800 bytes aligned to 0x10000 take 16
  // pages of 0x1000.
  const uint64_t page_count = GetPageCount(AlignUp<uint64_t>(size, unit), page_size_);
  // Compared with the pages left after the address, so that no sum can overflow. Only after this
  // check does the count surely fit in 32 bits.
  if (!Holds(base_address) || page_count > TotalPageCount() - PageAt(base_address)) {
    log::Error(log::sys_category(), "BaseHeap::AllocFixed passed out of range address range");
    return false;
  }
  const Pages pages = {PageAt(base_address), static_cast<uint32_t>(page_count)};

  // Held from the count to the end of Take, or another thread could take the pages in between.
  std::lock_guard lock(heap_mutex_);
  const uint32_t free_count = CountFree(pages);
  if (type == MemoryAllocation::kReserve && free_count < pages.count) {
    log::Error(log::sys_category(),
               "BaseHeap::AllocFixed attempting to reserve an already reserved range");
    return false;
  }
  if (type == MemoryAllocation::kCommit && free_count > 0) {
    log::Warn(log::sys_category(), "BaseHeap::AllocFixed attempting commit on unreserved page");
    // One free page is enough to turn the whole range into a new region, including its pages that
    // were reserved before.
    type = MemoryAllocation::kReserveCommit;
  }
  if (!Take(pages, type, protect)) {
    log::Error(log::sys_category(), "BaseHeap::AllocFixed failed to alloc range from host");
    return false;
  }
  return true;
}

bool BaseHeap::AllocRange(uint32_t low_address, uint32_t high_address, uint32_t size,
                          uint32_t alignment, MemoryAllocation type, MemoryProtect protect,
                          bool top_down, uint32_t* out_address) {
  return AllocUpTo(heap_base_ + (heap_size_ - 1), low_address, high_address, size, alignment, type,
                   protect, top_down, out_address);
}

// Searches between two inclusive addresses, with last_address as the upper limit whatever the
// caller asks for. On failure the out address stays 0. The alignment is applied to page numbers
// within the heap, so that the result is aligned only as far as heap_base_ is.
bool BaseHeap::AllocUpTo(uint32_t last_address, uint32_t low_address, uint32_t high_address,
                         uint64_t size, uint64_t alignment, MemoryAllocation type,
                         MemoryProtect protect, bool top_down, uint32_t* out_address) {
  *out_address = 0;
  const uint64_t unit = RoundUp(alignment, page_size_);
  const uint64_t page_count = GetPageCount(size, page_size_);
  const uint64_t low = std::max<uint64_t>(AlignUp<uint64_t>(low_address, unit), heap_base_);
  // Rounding up may pass the end of the heap or even 4 GiB, as 0xFFFFFFFF does, so it is done in
  // 64 bits and then cut off.
  const uint64_t high = std::min<uint64_t>(AlignUp<uint64_t>(high_address, unit), last_address);
  if (high < low) {
    log::Error(log::sys_category(), "BaseHeap::Alloc invalid requested range");
    return false;
  }
  const uint32_t first = PageAt(static_cast<uint32_t>(low));
  const Pages range = {first, PageAt(static_cast<uint32_t>(high)) - first + 1};
  // FindFreePages relies on this: it subtracts the count from the end of the range.
  if (page_count > range.count) {
    log::Error(log::sys_category(), "BaseHeap::Alloc page count too big for requested range");
    return false;
  }

  std::lock_guard lock(heap_mutex_);
  const std::optional<uint32_t> found =
      FindFreePages(range, static_cast<uint32_t>(page_count), unit / page_size_, top_down);
  if (!found) {
    log::Error(log::sys_category(), "BaseHeap::Alloc failed to find contiguous range");
    return false;
  }
  if (!Take({*found, static_cast<uint32_t>(page_count)}, type | MemoryAllocation::kReserve,
            protect)) {
    log::Error(log::sys_category(), "BaseHeap::Alloc failed to alloc range from host");
    return false;
  }
  *out_address = heap_base_ + (*found << page_size_shift_);
  return true;
}

// Whatever is in the way of a block, no other block reaches into the run of taken pages around it.
std::optional<uint32_t> BaseHeap::FindFreePages(Pages range, uint32_t count, uint64_t stride,
                                                bool top_down) const {
  const uint32_t last_start = range.end() - count;
  // Kept in 64 bits, as rounding up near the end may go past the range; the loop condition then
  // ends the search.
  uint64_t candidate = top_down ? RoundDown(last_start, stride) : range.first;
  while (candidate >= range.first && candidate <= last_start) {
    const Pages block = {static_cast<uint32_t>(candidate), count};
    if (!taken_.IsAnySet(block)) return block.first;
    if (top_down) {
      // Going down, the next try ends where the free pages below the obstacle end. With 4 pages
      // wanted at 44 and pages 40 to 45 taken, the first taken page is 44, the free pages below it
      // end at 40, and the next candidate is 36.
      const uint32_t taken = taken_.FindFirst(block.first, block.end(), true);
      const uint32_t free_end = taken_.FindEnd(range.first, taken, false);
      // Too few pages lie below, and the subtraction would wrap.
      if (free_end < count) break;
      candidate = RoundDown(free_end - count, stride);
    } else {
      // Going up, the next try starts behind the obstacle. With 4 pages wanted at 8, a stride of 4
      // and pages 9 to 13 taken, the taken part of the block ends at 12, the first free page is
      // 14, and the next candidate is 16.
      const uint32_t taken_end = taken_.FindEnd(block.first, block.end(), true);
      candidate = AlignUp<uint64_t>(taken_.FindFirst(taken_end, range.end(), false), stride);
    }
  }
  return std::nullopt;
}

// Commits on the host first, because only that can fail, and a failure then leaves the records as
// they were. A plain reserve does not touch the host. Callers hold the heap's mutex.
bool BaseHeap::Take(Pages pages, MemoryAllocation type, MemoryProtect protect) {
  const bool commits = Has(type, MemoryAllocation::kCommit);
  if (commits) {
    if (!CommitOnHost(pages, protect)) return false;
    const bool is_open = HostAccess(protect) == PageAccess::kReadWrite;
    // Has to come before the loop below, which marks the pages as committed: Scribble fills only
    // those that are not yet. The host must allow writing, or the fill would fault.
    if (cvars::scribble_heap() && Has(protect, MemoryProtect::kWrite) && is_open) Scribble(pages);
  }
  for (uint32_t page = pages.first; page < pages.first + pages.count; ++page) {
    PageEntry& entry = page_table_[page];
    // A commit alone leaves the pages in the region they are in.
    if (Has(type, MemoryAllocation::kReserve)) {
      if (entry.state == 0) {
        --unreserved_page_count_;
      } else if (entry.base_page == page) {
        // The first page of another region is being taken. If that region goes on behind the new
        // block, its rest can no longer be found through this entry, so remnants_end_ remembers
        // how far to look. With pages 10 to 19 as a region and 8 to 12 taken now, it becomes at
        // least 20.
        const auto region_end = static_cast<uint32_t>(page + entry.region_page_count);
        if (region_end > pages.first + pages.count) {
          remnants_end_ = std::max(remnants_end_, region_end);
        }
      }
      entry.base_page = pages.first;
      entry.region_page_count = pages.count;
    }
    entry.allocation_protect = static_cast<uint32_t>(protect);
    entry.current_protect = static_cast<uint32_t>(protect);
    entry.state = PageEntry::kStateReserved | (commits ? PageEntry::kStateCommitted : 0);
  }
  taken_.Set(pages);
  return true;
}

// Committing again must not harm what is there.
void BaseHeap::Scribble(Pages pages) {
  for (uint32_t page = pages.first; page < pages.first + pages.count; ++page) {
    if (!page_table_[page].is_committed()) std::memset(HostPage(page), 0xCD, page_size_);
  }
}

// Pages stay reserved and keep their region and their bytes; only the committed flag goes. A range
// that runs past the heap is cut at its end, and an address outside the heap counts as success.
bool BaseHeap::Decommit(uint32_t address, uint32_t size) {
  if (!Holds(address)) return true;
  const uint64_t end =
      std::min<uint64_t>(PageAt(address) + GetPageCount(size, page_size_), TotalPageCount());
  // The host keeps the pages: those of a mapping cannot be given back one by one.
  std::lock_guard lock(heap_mutex_);
  for (uint32_t page = PageAt(address); page < end; ++page) {
    page_table_[page].state = page_table_[page].state & ~PageEntry::kStateCommitted;
  }
  return true;
}

bool BaseHeap::Release(uint32_t base_address, uint32_t* out_region_size) {
  std::lock_guard lock(heap_mutex_);
  const uint32_t first = PageAt(base_address);
  const Pages region = Holds(base_address) ? RegionAt(first) : Pages{};
  if (region.count == 0) {
    log::Error(log::sys_category(),
               "BaseHeap::Release failed because address is not a region start");
    return false;
  }
  if (heap_base_ == 0 && first == 0) {
    log::Error(log::sys_category(), "BaseHeap::Release: Attempt to free 0!");
    return false;
  }
  const uint32_t end = first + region.count;
  // This is the size that the last page was reserved with, not the number of pages freed now,
  // which is smaller if others have taken some.
  if (out_region_size) {
    *out_region_size = static_cast<uint32_t>(page_table_[end - 1].region_page_count)
                       << page_size_shift_;
  }
  // Frees each run of pages that still belong to the region and steps over the rest. If 12 to 14
  // were taken out of 10 to 19, Free gets 10 to 11 and then 15 to 19.
  for (uint32_t page = first; page < end; ++page) {
    const uint32_t run = page;
    while (page < end && Belongs(page, first)) ++page;
    if (page > run) Free({run, page - run});
  }
  return true;
}

void BaseHeap::Free(Pages pages) {
  if (!cvars::protect_on_release()) {
    // Left as they are, pages of many kinds would cost the host a mapping each, and it has too few
    // of them: in the end it could make no thread any more.
    CommitOnHost(pages, MemoryProtect::kReadWrite);
  } else if (AreWholeHostPages(pages) && !ProtectOnHost(pages, MemoryProtect::kNone)) {
    // Only a warning: the pages become free in the records all the same.
    log::Warn(log::sys_category(), "BaseHeap::Release failed due to host VirtualProtect failure");
  }
  std::fill_n(&page_table_[pages.first], pages.count, PageEntry{});
  taken_.Clear(pages);
  unreserved_page_count_ += pages.count;
}

void BaseHeap::ReleaseAll() {
  for (uint32_t page = 0; page < TotalPageCount(); ++page) {
    if (!Belongs(page, page)) continue;
    DeallocFixed(HostPage(page), size_t{page_table_[page].region_page_count} << page_size_shift_,
                 DeallocationType::kRelease);
  }
}

PageAccess BaseHeap::HostAccess(MemoryProtect protect) const {
  return ProtectToPageAccess(protect);
}

// The guest's protections are for its processor. The GPU and the host's file reads go through the
// view that the physical heap lives in, and must not fault there.
PageAccess VirtualHeap::HostAccess(MemoryProtect protect) const {
  return heap_type_ == HeapType::kPhysical ? PageAccess::kReadWrite : ProtectToPageAccess(protect);
}

// Watches may have taken it all. The region comes before the heap's mutex, so that it can only be
// tried here: its owner may be waiting for this heap.
bool VirtualHeap::MakeRoomOnHost() {
  // Returning false tells the caller not to try again. A heap may have been set up without a
  // Memory, and then there are no watches to end.
  const std::unique_lock region(runtime::GetGlobalCriticalMutex(), std::try_to_lock);
  return region && memory_ && memory_->EndAllWatches();
}

// The host can protect only its own pages, which may be larger than the guest's. With 16 KiB on
// the host and 4 KiB in the guest, pages 4 to 7 fill one host page, while protecting 5 to 7 would
// also hit page 4.
bool BaseHeap::AreWholeHostPages(Pages pages) const {
  const uint64_t start = uint64_t{pages.first} << page_size_shift_;
  const uint64_t size = uint64_t{pages.count} << page_size_shift_;
  return start % PageSize() == 0 && size % PageSize() == 0;
}

bool BaseHeap::CommitOnHost(Pages pages, MemoryProtect protect) {
  const auto commit = [&] {
    return memory::AllocFixed(HostPage(pages.first), size_t{pages.count} << page_size_shift_,
                              AllocationType::kCommit, HostAccess(protect)) != nullptr;
  };
  // Tried a second time only if ending the watches may have helped. ProtectOnHost does the same.
  return commit() || (MakeRoomOnHost() && commit());
}

bool BaseHeap::ProtectOnHost(Pages pages, MemoryProtect protect) {
  const auto change = [&] {
    return memory::Protect(HostPage(pages.first), size_t{pages.count} << page_size_shift_,
                           HostAccess(protect));
  };
  return change() || (MakeRoomOnHost() && change());
}

}  // namespace orvane::memory
