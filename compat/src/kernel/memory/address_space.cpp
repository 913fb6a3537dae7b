/*
 * Keeps a map of regions in step with the address ranges taken from mmap. Reserve and Map claim a
 * range without access and then record it; Commit, Protect, Decommit and TriggerGuard change the
 * state of pages within a recorded region. Release gives back private regions and Unmap views. The
 * map and the regions in it are used only with lock_ held, while Flush lets go of it before
 * waiting for the disk.
 */
#include "address_space.h"

#include <sys/mman.h>
#include <winerror.h>

#include <algorithm>

#include "file_mapping.h"

namespace compat {
namespace {

void* MapAt(uintptr_t address, size_t size, const FileMapping* mapping, uint64_t offset) {
  // Views are shared so that writes reach the mapping. Private ranges are not counted against
  // memory up front, as a large reservation may never be used in full.
  const int flags = mapping ? MAP_SHARED : MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE;
  void* const wanted = reinterpret_cast<void*>(address);
  void* const result = mmap(wanted, size, PROT_NONE, flags | MAP_FIXED_NOREPLACE,
                            mapping ? mapping->descriptor() : -1, static_cast<off_t>(offset));
  if (result == MAP_FAILED) return nullptr;
  if (result == wanted) return result;
  munmap(result, size);  // the flag is only a hint to old systems
  return nullptr;
}

// An aligned range that is free right now; another thread may be faster to use it.
uintptr_t FindFreeRange(size_t size) {
  // One granule more than needed: rounding the probe's address up skips less than a granule, so
  // the whole size still fits behind it.
  const size_t room = size + kAllocationGranularity;
  void* const probe =
      mmap(nullptr, room, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (probe == MAP_FAILED) return 0;
  munmap(probe, room);
  return RoundUp(reinterpret_cast<uintptr_t>(probe), kAllocationGranularity);
}

// Maps pages without access at the address, or anywhere when it is 0.
DWORD MapPages(uintptr_t* address, size_t size, const FileMapping* mapping = nullptr,
               uint64_t offset = 0) {
  // The size is compared first, so that the subtraction cannot wrap.
  if (size > kAddressEnd || *address > kAddressEnd - size) return ERROR_INVALID_PARAMETER;
  if (*address != 0) {
    return MapAt(*address, size, mapping, offset) ? ERROR_SUCCESS : ERROR_INVALID_ADDRESS;
  }
  // The probed range is free again before it is claimed, and another thread may map something
  // there in between. MapAt then fails instead of replacing that mapping, and a new range is
  // tried.
  for (int attempt = 0; attempt < 100; ++attempt) {
    const uintptr_t free_range = FindFreeRange(size);
    if (free_range == 0) break;
    if (MapAt(free_range, size, mapping, offset)) {
      *address = free_range;
      return ERROR_SUCCESS;
    }
  }
  return ERROR_NOT_ENOUGH_MEMORY;
}

DWORD ErrorUnless(bool done) {
  return done ? ERROR_SUCCESS : ERROR_NOT_ENOUGH_MEMORY;
}

}  // namespace

bool Allows(DWORD given, DWORD wanted) {
  const int rights = HostAccess(static_cast<PageState>(given));
  // Whatever is wanted but not given leaves a bit: PROT_READ given against PROT_READ | PROT_WRITE
  // wanted leaves PROT_WRITE, so the answer is no. The guard is taken off first, so that the
  // protection beneath it is compared.
  return (HostAccess(static_cast<PageState>(wanted & ~PAGE_GUARD)) & ~rights) == 0;
}

// Never destroyed: threads may fault until the process ends.
AddressSpace& AddressSpace::Get() {
  static AddressSpace& instance = *new AddressSpace;
  return instance;
}

Region* AddressSpace::FindRegion(uintptr_t address) {
  // This is the first region that begins above the address. As regions do not overlap, only the
  // one before it can contain the address, and its end is exclusive.
  auto next = regions_.upper_bound(address);
  if (next == regions_.begin()) return nullptr;
  Region& region = std::prev(next)->second;
  return address < region.end() ? &region : nullptr;
}

AddressSpace::Pages AddressSpace::FindPages(uintptr_t address, size_t size) {
  Region* region = FindRegion(address);
  // Compared with the room left in the region, because address + size could wrap.
  if (!region || size > region->end() - address) return {};
  const size_t first = region->PageAt(address);
  // A size of 0 counts as one byte and so yields the page of the address. Two bytes that begin at
  // the last byte of a page yield two pages.
  const size_t last = region->PageAt(address + std::max<size_t>(size, 1) - 1);
  return {region, first, last - first + 1};
}

DWORD AddressSpace::Reserve(size_t size, DWORD protect, uintptr_t* address) {
  if (size > kAddressEnd) return ERROR_INVALID_PARAMETER;
  const size_t offset = *address % kAllocationGranularity;
  uintptr_t base = *address - offset;
  // An address within the first granule would round down to 0, which MapPages takes as leave to
  // choose any place.
  if (base == 0 && offset != 0) return ERROR_INVALID_ADDRESS;
  // The base moved down by offset, so the size grows by as much to keep the last requested byte
  // inside.
  size = RoundUp(offset + size, kPageSize);
  std::lock_guard guard(lock_);
  const DWORD error = MapPages(&base, size);
  if (error != ERROR_SUCCESS) return error;
  regions_.try_emplace(base, base, size, protect);
  *address = base;
  return ERROR_SUCCESS;
}

DWORD AddressSpace::Release(uintptr_t address) {
  std::lock_guard guard(lock_);
  // Only the exact base of a region will do; an address further inside it is refused.
  const auto found = regions_.find(address);
  if (found == regions_.end()) return ERROR_INVALID_ADDRESS;
  const Region& region = found->second;
  if (region.mapping()) return ERROR_INVALID_PARAMETER;  // views are unmapped, not released
  // The record goes only after the pages are gone, so a failed munmap leaves the region usable.
  if (munmap(reinterpret_cast<void*>(address), region.end() - address) != 0) {
    return ERROR_NOT_ENOUGH_MEMORY;
  }
  regions_.erase(found);
  return ERROR_SUCCESS;
}

DWORD AddressSpace::Map(const std::shared_ptr<FileMapping>& mapping, uint64_t offset, size_t size,
                        DWORD protect, uintptr_t* address) {
  size = RoundUp(size, kPageSize);
  std::lock_guard guard(lock_);
  const DWORD error = MapPages(address, size, mapping.get(), offset);
  if (error != ERROR_SUCCESS) return error;
  const auto added = regions_.try_emplace(*address, *address, size, protect, mapping, offset).first;
  // The mapping gets a pointer to the region inside the map. Entries of a std::map do not move, so
  // it holds until the entry is erased.
  if (mapping->AddView(&added->second)) return ERROR_SUCCESS;
  regions_.erase(added);
  munmap(reinterpret_cast<void*>(*address), size);
  return ERROR_NOT_ENOUGH_MEMORY;
}

DWORD AddressSpace::Unmap(uintptr_t address) {
  std::lock_guard guard(lock_);
  const auto found = regions_.find(address);
  if (found == regions_.end() || !found->second.mapping()) return ERROR_INVALID_ADDRESS;
  Region& view = found->second;
  if (munmap(reinterpret_cast<void*>(address), view.end() - address) != 0) {
    return ERROR_NOT_ENOUGH_MEMORY;
  }
  // Before the erase, which would leave the mapping with a pointer to a destroyed region.
  view.mapping()->RemoveView(&view);
  regions_.erase(found);
  return ERROR_SUCCESS;
}

DWORD AddressSpace::Commit(uintptr_t address, size_t size, PageState state) {
  std::lock_guard guard(lock_);
  const auto [region, first, count] = FindPages(address, size);
  if (!region) return ERROR_INVALID_ADDRESS;
  FileMapping* const mapping = region->mapping();
  // A private region changes just its own pages. A view commits through its mapping instead, and
  // only within the protection it was mapped with.
  if (!mapping) return ErrorUnless(region->SetState(first, count, state));
  if (!mapping->commits_pages()) return ERROR_ACCESS_DENIED;
  if (!Allows(region->protect(), state & ~kGuard)) return ERROR_INVALID_PARAMETER;
  return ErrorUnless(mapping->Commit(region, first, count, state));
}

DWORD AddressSpace::Decommit(uintptr_t address, size_t size) {
  std::lock_guard guard(lock_);
  auto [region, first, count] = FindPages(address, size);
  if (!region) return ERROR_INVALID_ADDRESS;
  if (region->mapping()) return ERROR_INVALID_PARAMETER;  // a mapping keeps its pages to its end
  // FindPages counted a single page for this size; it is replaced by all pages of the region,
  // provided that the address is its base.
  if (size == 0) {
    if (address != region->base()) return ERROR_INVALID_ADDRESS;
    count = region->page_count();
  }
  // The state comes first: if it cannot be changed, the contents must still be there.
  if (!region->SetState(first, count, kUncommitted)) return ERROR_NOT_ENOUGH_MEMORY;
  madvise(reinterpret_cast<void*>(region->base() + first * kPageSize), count * kPageSize,
          MADV_DONTNEED);  // committed again, they are zero
  return ERROR_SUCCESS;
}

DWORD AddressSpace::Protect(uintptr_t address, size_t size, PageState state, PageState* old_state) {
  std::lock_guard guard(lock_);
  const auto [region, first, count] = FindPages(address, size);
  if (!region || !region->IsCommitted(first, count)) return ERROR_INVALID_ADDRESS;
  if (region->mapping() && !Allows(region->protect(), state & ~kGuard)) {
    return ERROR_INVALID_PARAMETER;
  }
  // Read before SetState overwrites it. Only the first page's state is reported, even if the
  // others differ.
  const PageState old = region->state(first);
  if (!region->SetState(first, count, state)) return ERROR_NOT_ENOUGH_MEMORY;
  *old_state = old;
  return ERROR_SUCCESS;
}

DWORD AddressSpace::Flush(uintptr_t address, size_t size) {
  uintptr_t begin, end;
  {
    std::lock_guard guard(lock_);
    const Pages pages = FindPages(address, size);
    if (!pages.region || !pages.region->mapping()) return ERROR_INVALID_ADDRESS;
    // msync needs an address at the start of a page. With a size of 0, the range runs from there
    // to the end of the view.
    begin = RoundDown(address, kPageSize);
    end = size == 0 ? pages.region->end() : begin + pages.count * kPageSize;
  }
  // Waiting for the disk must not keep other threads from their memory.
  return msync(reinterpret_cast<void*>(begin), end - begin, MS_SYNC) == 0 ? ERROR_SUCCESS
                                                                          : ERROR_GEN_FAILURE;
}

bool AddressSpace::Contains(uintptr_t address) {
  std::lock_guard guard(lock_);
  return FindRegion(address) != nullptr;
}

void AddressSpace::Query(uintptr_t address, MEMORY_BASIC_INFORMATION* information) {
  const uintptr_t page = RoundDown(address, kPageSize);
  *information = {};
  information->BaseAddress = reinterpret_cast<void*>(page);
  std::lock_guard guard(lock_);
  const Region* region = FindRegion(page);
  if (!region) {
    const auto next = regions_.upper_bound(page);
    // The gap lasts until the next region: from page 0x20000 with a region at 0x50000 it is
    // 0x30000 bytes. Memory mapped by others is not in the map and counts as free.
    information->RegionSize = (next == regions_.end() ? kAddressEnd : next->first) - page;
    information->State = MEM_FREE;
    information->Protect = PAGE_NOACCESS;
    return;
  }
  const size_t first = region->PageAt(page);
  const PageState state = region->state(first);
  information->AllocationBase = reinterpret_cast<void*>(region->base());
  information->AllocationProtect = region->protect();
  // Counted from the page asked about, not from the region's base, and only as far as the pages
  // share its state. A caller can add it to BaseAddress to reach the next run.
  information->RegionSize = region->RunLength(first) * kPageSize;
  information->State = state == kUncommitted ? MEM_RESERVE : MEM_COMMIT;
  information->Protect = ProtectionOf(state);
  information->Type = region->mapping() ? MEM_MAPPED : MEM_PRIVATE;
}

bool AddressSpace::IsAccessible(const void* data, size_t size, bool write) {
  // Writing asks for reading as well, so a page that lacks either right fails.
  const int wanted = write ? PROT_READ | PROT_WRITE : PROT_READ;
  uintptr_t address = reinterpret_cast<uintptr_t>(data);
  const uintptr_t end = address + size;
  std::lock_guard guard(lock_);
  // Goes from run to run, not page by page, as one check answers for a whole run of equal pages.
  // Gaps between regions are jumped over, and past the last region nothing is left to refuse.
  while (address < end) {
    const Region* region = FindRegion(address);
    if (!region) {
      const auto next = regions_.upper_bound(address);
      if (next == regions_.end()) break;
      address = next->first;
      continue;
    }
    const size_t page = region->PageAt(address);
    if ((HostAccess(region->state(page)) & wanted) != wanted) return false;
    address = region->base() + (page + region->RunLength(page)) * kPageSize;
  }
  return true;
}

bool AddressSpace::TriggerGuard(uintptr_t address) {
  std::lock_guard guard(lock_);
  Region* region = FindRegion(address);
  if (!region) return false;
  const size_t page = region->PageAt(address);
  const PageState state = region->state(page);
  // Testing and clearing happen under one lock: of two threads that fault on the same guard at
  // once, one takes it off and the other gets false. It is false too when the state cannot be
  // changed.
  return state & kGuard && region->SetState(page, 1, static_cast<PageState>(state & ~kGuard));
}

}  // namespace compat
