// Write watches on the pages of a window. All of this happens with the global critical region held.
#include <orvane/core/cvar_declare.h>
#include <orvane/platform/bits.h>
#include <orvane/platform/host_memory.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/memory.h>
#include <orvane/system/physical_heap.h>

#include <algorithm>
#include <mutex>

ORVANE_CVAR_DECLARE(bool, protect_on_release);

namespace orvane::memory {
namespace {

// How far a write may end watches beyond its own pages.
constexpr uint32_t kUnwatchReach = 0x3FFFFF;

}  // namespace

// Cuts a physical range down to what this window shows and gives host pages, both ends included:
// 0x1005 with length 0x1000 is pages 1 to 2 of 4 KiB. Physical page 0 is not in the shifted
// window, so asking for it alone gives nothing.
std::optional<PhysicalHeap::HostPages> PhysicalHeap::PagesOf(uint64_t physical_start,
                                                             uint64_t length) const {
  const uint64_t begin = std::max<uint64_t>(physical_start, host_address_offset_);
  const uint64_t end =
      std::min<uint64_t>(physical_start + length, uint64_t{heap_size_} + host_address_offset_);
  if (begin >= end) return std::nullopt;
  return HostPages{static_cast<uint32_t>(begin / system_page_size_),
                   static_cast<uint32_t>((end - 1) / system_page_size_)};
}

bool PhysicalHeap::MayGuestWrite(uint32_t host_page) const {
  // The first host page may begin before the shifted window does; its entry is then that of the
  // window's first page.
  const uint32_t start = std::max(host_page * system_page_size_, host_address_offset_);
  const PageEntry& entry = page_table_[(start - host_address_offset_) >> page_size_shift_];
  // What is free here may belong to another window's block, which the host shows here as well.
  if (entry.state == 0) {
    return !cvars::protect_on_release() ||
           parent_heap_->QueryRangeAccess(start, start) == PageAccess::kReadWrite;
  }
  return ProtectToPageAccess(static_cast<MemoryProtect>(entry.current_protect)) ==
         PageAccess::kReadWrite;
}

bool PhysicalHeap::IsWatched(uint32_t host_page) const {
  return watch_bits_[host_page / 64] >> host_page % 64 & 1;
}

bool PhysicalHeap::IsAnyWatched(HostPages pages) const {
  uint64_t watched = 0;
  ForEachBitWord(BitRun::FromTo(pages.first, pages.last),
                 [&](uint32_t index, uint64_t mask) { watched |= watch_bits_[index] & mask; });
  return watched != 0;
}

void PhysicalHeap::ClearWatches(HostPages pages) {
  ForEachBitWord(BitRun::FromTo(pages.first, pages.last),
                 [&](uint32_t index, uint64_t mask) { watch_bits_[index] &= ~mask; });
}

// Closes the range in runs of pages that the guest may write and that are not watched yet. A page
// the guest cannot write needs no watch, since making it writable is reported by ReportWritable.
void PhysicalHeap::WatchPhysicalRange(PhysicalAddress address, uint32_t length, bool watch,
                                      bool no_access) {
  const std::optional<HostPages> pages = PagesOf(ValueOf(address), length);
  if (!watch || !pages) return;
  const PageAccess access = no_access ? PageAccess::kNoAccess : PageAccess::kReadOnly;
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  for (uint32_t page = pages->first; page <= pages->last; ++page) {
    const uint32_t first = page;
    while (page <= pages->last && !IsWatched(page) && MayGuestWrite(page)) {
      watch_bits_[page / 64] |= uint64_t{1} << page % 64;
      ++page;
    }
    if (page == first) continue;
    // When the host refuses, the bits set above claim pages that may still be open. Giving up
    // every watch tells the watchers that nothing is observed any more, so the remaining pages are
    // left.
    if (!memory::Protect(HostPageAt(first), size_t{page - first} * system_page_size_, access)) {
      memory_->EndAllWatches();
      return;
    }
  }
}

// In runs that may reach over pages which are open already.
bool PhysicalHeap::OpenPages(HostPages pages) {
  bool all_open = true;
  for (uint32_t page = pages.first; page <= pages.last; ++page) {
    const uint32_t first = page;
    while (page <= pages.last && MayGuestWrite(page)) ++page;
    if (page == first) continue;
    // A refused run does not end the loop, because opening the others may make the room that it
    // lacked.
    all_open &= memory::Protect(HostPageAt(first), size_t{page - first} * system_page_size_,
                                PageAccess::kReadWrite);
  }
  return all_open;
}

bool PhysicalHeap::TriggerWatchCallbacks(uint32_t address, uint32_t length, bool is_write,
                                         bool unwatch_exact_range, bool unprotect) {
  if (!is_write || !Holds(address)) return false;
  std::optional<HostPages> pages = PagesOf(ValueOf(PhysicalAddressOf(address)), length);
  if (!pages || !IsAnyWatched(*pages)) return false;

  // Widening is for pages that get opened anyway; with none opened, the range stays as written.
  const bool exact = unwatch_exact_range || !unprotect;
  const uint32_t start = pages->first * system_page_size_;
  const uint32_t last = (pages->last + 1) * system_page_size_ - 1;
  const Memory::AddressSpan unwatched =
      memory_->NotifyWatchers(PhysicalAddress{start}, last - start + 1, exact);
  if (!exact) {
    // The written pages go whatever the watchers answer, and the rest stays in the same aligned 4
    // MiB. A write at 0x47D0000 reaches from 0x4400000 to 0x47FFFFF at most.
    const uint32_t from = std::clamp(unwatched.first, start & ~kUnwatchReach, start);
    const uint32_t to = std::clamp(unwatched.last, last, last | kUnwatchReach);
    pages = PagesOf(from, uint64_t{to} - from + 1);
  }
  // Bits are cleared after the opening: EndAllWatches does nothing for a window in which no bit is
  // set.
  if (unprotect && !OpenPages(*pages)) return memory_->EndAllWatches();
  ClearWatches(*pages);
  return true;
}

// Called after the protection was set anew, so there is nothing to open, and the watchers' answer
// is ignored. They hear of it even if no page was watched.
void PhysicalHeap::ReportWritable(Pages pages) {
  const PhysicalAddress start = PhysicalAddressOf(heap_base_ + (pages.first << page_size_shift_));
  const uint32_t length = pages.count << page_size_shift_;
  memory_->NotifyWatchers(start, length, true);
  ClearWatches(*PagesOf(ValueOf(start), length));
}

bool PhysicalHeap::EndAllWatches() {
  const HostPages all = *PagesOf(0, UINT32_MAX);
  if (!IsAnyWatched(all)) return false;
  // What could not be opened while the host had no room may be once the rest is open.
  if (!OpenPages(all)) OpenPages(all);
  ClearWatches(all);
  return true;
}

}  // namespace orvane::memory
