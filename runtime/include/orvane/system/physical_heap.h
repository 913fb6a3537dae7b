// One of the guest's three windows onto physical memory, with write watches: a watched page is
// write-protected on the host, and the first write to it tells the watchers. The GPU's copies of
// guest memory live by them. Watches are guarded by the global critical region.
#pragma once

#include <orvane/system/heap.h>

#include <cstdint>
#include <utility>
#include <vector>

namespace orvane::memory {

// Called with the region held, on the thread that wrote. When the range is not exact, the result
// {start, length} is what may be unwatched together with the written pages.
using PhysicalWatchCallback = std::pair<uint32_t, uint32_t> (*)(void* context,
                                                                uint32_t physical_start,
                                                                uint32_t length, bool exact_range);

class PhysicalHeap : public BaseHeap {
 public:
  void Initialize(Memory* memory, uint8_t* membase, HeapType heap_type, uint32_t heap_base,
                  uint32_t heap_size, uint32_t page_size, VirtualHeap* parent_heap);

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

  void WatchPhysicalRange(PhysicalAddress address, uint32_t length, bool watch, bool no_access);

  // Tells the watchers of a write to the range and ends the watches on it. The caller holds the
  // global critical region. False when nothing there was watched.
  bool TriggerWatchCallbacks(uint32_t address, uint32_t length, bool is_write,
                             bool unwatch_exact_range, bool unprotect);

 private:
  VirtualHeap* parent_heap_ = nullptr;
  uint32_t system_page_size_ = 0;
  uint32_t system_page_count_ = 0;
  std::vector<uint64_t> watch_bits_;  // one per host page
};

}  // namespace orvane::memory
