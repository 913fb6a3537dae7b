// One of the guest's three windows onto physical memory, with write watches: a watched page is
// write-protected on the host, and the first write to it tells the watchers. The GPU's copies of
// guest memory live by them. Watches are guarded by the global critical region.
#pragma once

#include <orvane/system/heap.h>

#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

namespace orvane::memory {

// Called with the region held, on the thread that wrote. When the range is not exact, the result
// {start, length} is what may be unwatched together with the written pages.
using PhysicalWatchCallback = std::pair<uint32_t, uint32_t> (*)(void* context,
                                                                uint32_t physical_start,
                                                                uint32_t length, bool exact_range);
// The result of a watcher that sets no limit.
inline constexpr std::pair<uint32_t, uint32_t> kUnwatchAnything = {0, 0xFFFFFFFF};

// The window's table changes only with the region held, too, so that whoever handles a fault finds
// table, watches and host protections in agreement.
class PhysicalHeap : public BaseHeap {
 public:
  void Initialize(Memory* memory, uint8_t* membase, HeapType heap_type, uint32_t heap_base,
                  uint32_t heap_size, uint32_t page_size, VirtualHeap* parent_heap);

  // Every block is taken from the parent first, so no physical page is given out twice.
  bool Alloc(uint32_t size, uint32_t alignment, MemoryAllocation type, MemoryProtect protect,
             bool top_down, uint32_t* out_address) override;
  bool AllocFixed(uint32_t base_address, uint32_t size, uint32_t alignment, MemoryAllocation type,
                  MemoryProtect protect) override;
  bool AllocRange(uint32_t low_address, uint32_t high_address, uint32_t size, uint32_t alignment,
                  MemoryAllocation type, MemoryProtect protect, bool top_down,
                  uint32_t* out_address) override;
  bool AllocSystem(uint32_t size, uint32_t alignment, MemoryAllocation type, MemoryProtect protect,
                   bool top_down, uint32_t* out_address) override;
  bool Decommit(uint32_t address, uint32_t size) override;
  bool Release(uint32_t base_address, uint32_t* out_region_size = nullptr) override;
  bool Protect(uint32_t address, uint32_t size, MemoryProtect protect,
               MemoryProtect* old_protect = nullptr) override;
  PageAccess QueryGuestAccess(uint32_t start, uint32_t end) override;

  // Watches those pages of the range that the guest may write. Without watch, nothing changes.
  void WatchPhysicalRange(PhysicalAddress address, uint32_t length, bool watch, bool no_access);

  // Tells the watchers of a write to the range and ends the watches on it. The caller holds the
  // global critical region. False when nothing there was watched.
  bool TriggerWatchCallbacks(uint32_t address, uint32_t length, bool is_write,
                             bool unwatch_exact_range, bool unprotect);

  // Opens every page that the guest may write and ends all watches, without telling anybody. False
  // when there were none.
  bool EndAllWatches();

 protected:
  bool MakeRoomOnHost() override;

 private:
  // Pages of the host, from the first to the last. They have the same numbers in every window and
  // in physical memory.
  struct HostPages {
    uint32_t first;
    uint32_t last;
  };

  // The part of a range of physical addresses that this window shows.
  std::optional<HostPages> PagesOf(uint64_t physical_start, uint64_t length) const;
  uint8_t* HostPageAt(uint32_t host_page) const {
    return membase_ + heap_base_ + size_t{host_page} * system_page_size_;
  }

  // The parent's pages that these show.
  Pages ParentsOf(Pages pages) const;
  void Free(Pages pages) override;
  void FreeInParent(Pages pages);
  bool IsTakenElsewhere(uint32_t address, uint64_t size) const;
  bool Pin(uint32_t address, uint32_t size, MemoryAllocation type, MemoryProtect protect);

  // The guest may write there from now on. Whoever keeps a copy has to know, watched or not: pages
  // that it could not write were never watched.
  void ReportWritable(Pages pages);

  bool MayGuestWrite(uint32_t host_page) const;
  bool IsWatched(uint32_t host_page) const;
  bool IsAnyWatched(HostPages pages) const;
  void ClearWatches(HostPages pages);
  bool OpenPages(HostPages pages);

  VirtualHeap* parent_heap_ = nullptr;
  uint32_t system_page_size_ = 0;
  uint32_t system_page_count_ = 0;
  std::vector<uint64_t> watch_bits_;  // one per host page
};

}  // namespace orvane::memory
