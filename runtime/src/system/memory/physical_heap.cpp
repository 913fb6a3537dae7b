/*
 * Hands out guest physical memory through windows that show the same physical pages at different
 * addresses. Each window keeps its own page table, and one parent heap, counted in physical
 * addresses, says which pages are taken by whichever window. An allocation is entered in both:
 * AllocRange lets the parent choose and then pins the result, while AllocFixed checks the parent,
 * pins, and then takes. Releasing, decommitting and opening pages also end the write watches on
 * them.
 */
#include <orvane/core/log.h>
#include <orvane/platform/host_memory.h>
#include <orvane/ppc/global_region.h>
#include <orvane/ppc/guest_memory.h>
#include <orvane/system/memory.h>
#include <orvane/system/physical_heap.h>

#include <algorithm>
#include <mutex>

namespace orvane::memory {
namespace {

// Held from the first check to the last change. The region comes first.
struct WindowLock {
  // Members are built in the order of their declaration, not of this list, so region must stay
  // declared above window.
  explicit WindowLock(std::recursive_mutex& mutex) : window(mutex) {}
  std::lock_guard<runtime::GlobalCriticalMutex> region{runtime::GetGlobalCriticalMutex()};
  std::lock_guard<std::recursive_mutex> window;
};

void ReportFullParent() {
  log::Error(log::sys_category(),
             "PhysicalHeap::Alloc unable to alloc physical memory in parent heap");
}

}  // namespace

void PhysicalHeap::Initialize(Memory* memory, uint8_t* membase, HeapType heap_type,
                              uint32_t heap_base, uint32_t heap_size, uint32_t page_size,
                              VirtualHeap* parent_heap) {
  // Translated code adds the offset without asking.
  const uint32_t offset = heap_base >= ppc::kShiftedHeapStart ? ppc::kShiftedHeapOffset : 0;
  BaseHeap::Initialize(memory, membase, heap_type, heap_base, heap_size, page_size, offset);
  parent_heap_ = parent_heap;
  system_page_size_ = PageSize();
  // Watch bits are counted from physical address 0, so the shift belongs to the count. With 4 KiB
  // host pages, a window of 0x1FD00000 bytes shifted by 0x1000 has 0x1FD01 pages and 2037 words of
  // bits.
  system_page_count_ = (heap_size + offset + system_page_size_ - 1) / system_page_size_;
  watch_bits_.assign((system_page_count_ + 63) / 64, 0);
}

// Always from the top down, whatever is asked.
bool PhysicalHeap::Alloc(uint32_t size, uint32_t alignment, MemoryAllocation type,
                         MemoryProtect protect, bool, uint32_t* out_address) {
  if (!AllocRange(heap_base_, heap_base_ + (heap_size_ - 1), size, alignment, type, protect, true,
                  out_address)) {
    return false;
  }
  // It is the physical address that is aligned, and one window is shifted against it.
  const uint64_t unit = std::max<uint64_t>(GetPageCount(alignment, page_size_), 1) * page_size_;
  // A physical block at 0x1FD00000 shows at 0xFFCFF000 in the shifted window, which is no multiple
  // of 0x10000 and gets the warning. The allocation stands all the same.
  if (*out_address % unit != 0) WarnOfClampedAlignment(*out_address, unit);
  return true;
}

bool PhysicalHeap::AllocSystem(uint32_t size, uint32_t alignment, MemoryAllocation type,
                               MemoryProtect protect, bool top_down, uint32_t* out_address) {
  return Alloc(size, alignment, type, protect, top_down, out_address);
}

bool PhysicalHeap::AllocRange(uint32_t low_address, uint32_t high_address, uint32_t size,
                              uint32_t alignment, MemoryAllocation type, MemoryProtect protect,
                              bool top_down, uint32_t* out_address) {
  *out_address = 0;
  const uint32_t last_address = heap_base_ + (heap_size_ - 1);
  const uint32_t low = std::max(low_address, heap_base_);
  const uint32_t high = std::min(high_address, last_address);
  // Kept in 64 bits: 0xFFFFFFFF bytes in pages of 64 KiB round up to 0x100000000, which would be 0
  // in 32.
  const uint64_t length = GetPageCount(size, page_size_) * page_size_;

  const WindowLock lock(heap_mutex_);
  uint32_t physical_address = 0;
  if (high < low ||
      !parent_heap_->AllocUpTo(ValueOf(PhysicalAddressOf(last_address)),
                               ValueOf(PhysicalAddressOf(low)), ValueOf(PhysicalAddressOf(high)),
                               length, GetPageCount(alignment, page_size_) * page_size_, type,
                               protect, top_down, &physical_address)) {
    ReportFullParent();
    return false;
  }
  const uint32_t address = heap_base_ + physical_address - host_address_offset_;
  // The block is new to this window even if the caller asked for kCommit alone, so the reservation
  // is added. If the pin fails, the parent's pages go back, or they would be lost to every window.
  if (!Pin(address, static_cast<uint32_t>(length), type | MemoryAllocation::kReserve, protect)) {
    FreeInParent({PageAt(address), static_cast<uint32_t>(length >> page_size_shift_)});
    return false;
  }
  *out_address = address;
  return true;
}

bool PhysicalHeap::AllocFixed(uint32_t base_address, uint32_t size, uint32_t, MemoryAllocation type,
                              MemoryProtect protect) {
  const WindowLock lock(heap_mutex_);
  // Pages taken by this window itself are let through, so that a block can be committed again or
  // grow.
  if (IsTakenElsewhere(base_address, size)) {
    ReportFullParent();
    return false;
  }
  // What this window allows, its parent does as well.
  const uint64_t length = GetPageCount(size, page_size_) * page_size_;
  // The parent comes second, so a refused pin leaves nothing to undo there.
  return Pin(base_address, size, type, protect) &&
         parent_heap_->AllocFixed(ValueOf(PhysicalAddressOf(base_address)),
                                  static_cast<uint32_t>(length), 0, type, protect);
}

// Whether pages that are free in this window belong to a block of another one.
bool PhysicalHeap::IsTakenElsewhere(uint32_t address, uint64_t size) const {
  const uint64_t end =
      std::min<uint64_t>(PageAt(address) + GetPageCount(size, page_size_), TotalPageCount());
  std::lock_guard lock(parent_heap_->heap_mutex_);
  for (uint32_t page = PageAt(address); page < end; ++page) {
    if (page_table_[page].state != 0) continue;
    // One page here may be many in the parent: with 4 KiB there, a 64 KiB page covers 16, and one
    // of them being taken is enough to refuse.
    const Pages parents = ParentsOf({page, 1});
    if (parent_heap_->CountFree(parents) < parents.count) return true;
  }
  return false;
}

BaseHeap::Pages PhysicalHeap::ParentsOf(Pages pages) const {
  const PhysicalAddress start = PhysicalAddressOf(heap_base_ + (pages.first << page_size_shift_));
  return {parent_heap_->PageAt(ValueOf(start)),
          pages.count * (page_size_ / parent_heap_->page_size())};
}

// Enters a block in this window's table.
bool PhysicalHeap::Pin(uint32_t address, uint32_t size, MemoryAllocation type,
                       MemoryProtect protect) {
  if (!BaseHeap::AllocFixed(address, size, page_size_, type, protect)) {
    log::Error(log::sys_category(),
               "PhysicalHeap::Alloc unable to pin physical memory in physical heap");
    return false;
  }
  if (Has(type, MemoryAllocation::kCommit)) {
    // Committing sets the host's protection anew and so undoes that of a watch; a later write
    // would go unnoticed.
    ReportWritable({PageAt(address), static_cast<uint32_t>(GetPageCount(size, page_size_))});
  }
  return true;
}

bool PhysicalHeap::Decommit(uint32_t address, uint32_t size) {
  const WindowLock lock(heap_mutex_);
  // The parent goes first, so its refusal changes nothing here. The watches end before the
  // window's table changes, because OpenPages asks that table which pages the guest may write.
  if (!parent_heap_->Decommit(ValueOf(PhysicalAddressOf(address)), size)) {
    log::Error(log::sys_category(), "PhysicalHeap::Decommit failed due to parent heap failure");
    return false;
  }
  TriggerWatchCallbacks(address, size, true, true, true);
  return BaseHeap::Decommit(address, size);
}

// The parent gets its pages back in Free, which BaseHeap::Release reaches for the block.
bool PhysicalHeap::Release(uint32_t base_address, uint32_t* out_region_size) {
  const WindowLock lock(heap_mutex_);
  // Window and parent agree on every block of the window, so what one refuses the other would.
  if (BaseHeap::Release(base_address, out_region_size)) return true;
  log::Error(log::sys_category(), "PhysicalHeap::Release failed due to parent heap failure");
  return false;
}

void PhysicalHeap::Free(Pages pages) {
  // Must come before the tables change, as in Decommit.
  TriggerWatchCallbacks(heap_base_ + (pages.first << page_size_shift_),
                        pages.count << page_size_shift_, true, true, true);
  FreeInParent(pages);
  BaseHeap::Free(pages);
}

// Not by its regions: those of different windows may have begun at the same page.
void PhysicalHeap::FreeInParent(Pages pages) {
  std::lock_guard lock(parent_heap_->heap_mutex_);
  parent_heap_->Free(ParentsOf(pages));
}

bool PhysicalHeap::Protect(uint32_t address, uint32_t size, MemoryProtect protect,
                           MemoryProtect* old_protect) {
  const WindowLock lock(heap_mutex_);
  if (!BaseHeap::Protect(address, size, protect, old_protect) ||
      !parent_heap_->Protect(ValueOf(PhysicalAddressOf(address)), size, protect)) {
    log::Error(log::sys_category(), "PhysicalHeap::Protect failed due to parent heap failure");
    return false;
  }
  // The new protection replaces the one a watch relied on. The report covers each page touched:
  // one byte at 0xA4000005 reports the whole 64 KiB page.
  if (AllowsWriting(protect)) {
    const uint32_t first = PageAt(address);
    ReportWritable({first, PageAt(address + (size - 1)) - first + 1});
  }
  return true;
}

PageAccess PhysicalHeap::QueryGuestAccess(uint32_t start, uint32_t end) {
  if (end < start || !Holds(start) || !Holds(end)) return PageAccess::kNoAccess;
  std::lock_guard lock(heap_mutex_);
  PageAccess access = PageAccess::kReadWrite;
  for (uint32_t page = PageAt(start); page <= PageAt(end); ++page) {
    const uint32_t first = std::max(start, heap_base_ + (page << page_size_shift_));
    const uint32_t last = std::min(end, first | (page_size_ - 1));
    // The strictest page decides, which relies on PageAccess being ordered from none to
    // read-write. A page free in this window may still show another window's block, so the parent
    // answers for it.
    access = std::min(access, page_table_[page].state != 0 ? QueryRangeAccess(first, last)
                                                           : parent_heap_->QueryRangeAccess(
                                                                 ValueOf(PhysicalAddressOf(first)),
                                                                 ValueOf(PhysicalAddressOf(last))));
  }
  return access;
}

bool PhysicalHeap::MakeRoomOnHost() {
  // Each run of pages with a protection of its own takes a mapping on the host, so ending the
  // watches lets runs join again.
  return memory_->EndAllWatches();
}

}  // namespace orvane::memory
