// A range of guest addresses in pages of one size, over host memory that Memory has mapped. The
// page table records which region each page belongs to and how it may be used; guest allocations,
// the image loader and the kernel all go through it. Any thread may call any operation.
#pragma once

#include <orvane/platform/page_bitmap.h>

#include <cstdint>
#include <mutex>
#include <optional>
#include <vector>

namespace orvane::stream {
class ByteStream;
}

namespace orvane::memory {

class Memory;
enum class PageAccess : uint32_t;

// An address in the console's 512 MiB of physical memory. Guest addresses are plain uint32_t.
enum class PhysicalAddress : uint32_t {};
constexpr uint32_t ValueOf(PhysicalAddress address) {
  return static_cast<uint32_t>(address);
}

// What the guest may do with a page: bits as the kernel's memory calls pass them.
enum class MemoryProtect : uint32_t {
  kNone = 0,
  kRead = 1,
  kWrite = 2,
  kReadWrite = 3,
  kNoCache = 4,
  kWriteCombine = 8,
};
constexpr MemoryProtect operator|(MemoryProtect a, MemoryProtect b) {
  return MemoryProtect(uint32_t(a) | uint32_t(b));
}
constexpr bool Has(MemoryProtect set, MemoryProtect bit) {
  return uint32_t(set) & uint32_t(bit);
}
constexpr bool AllowsWriting(MemoryProtect protect) {
  return Has(protect, MemoryProtect::kWrite) || Has(protect, MemoryProtect::kWriteCombine);
}
PageAccess ProtectToPageAccess(MemoryProtect protect);
MemoryProtect PageAccessToProtect(PageAccess access);

enum class MemoryAllocation : uint32_t { kReserve = 1, kCommit = 2, kReserveCommit = 3 };
constexpr MemoryAllocation operator|(MemoryAllocation a, MemoryAllocation b) {
  return MemoryAllocation(uint32_t(a) | uint32_t(b));
}
constexpr bool Has(MemoryAllocation set, MemoryAllocation bit) {
  return uint32_t(set) & uint32_t(bit);
}

enum class HeapType : uint8_t {
  kVirtual = 0,   // keeps a system region at its top
  kImage = 1,     // executable images
  kPhysical = 2,  // backed by physical memory
};

// One page, as the save stream writes it. A page is free exactly when its state is 0.
struct PageEntry {
  uint64_t base_page : 20;  // first page of the region
  uint64_t reserved_low : 12;
  uint64_t region_page_count : 20;
  uint64_t allocation_protect : 4;
  uint64_t current_protect : 4;
  uint64_t state : 2;  // kStateReserved, kStateCommitted
  uint64_t reserved_high : 2;

  static constexpr uint64_t kStateReserved = 1;
  static constexpr uint64_t kStateCommitted = 2;
  bool is_committed() const { return state & kStateCommitted; }
};
static_assert(sizeof(PageEntry) == 8);

// How many pages a block takes; at least one.
uint64_t GetPageCount(uint64_t size, uint32_t page_size);

struct HeapRegionInfo {
  uint32_t base_address;
  uint32_t allocation_base;
  MemoryProtect allocation_protect;
  uint32_t allocation_size;
  uint32_t region_size;  // pages from here on that are alike
  uint32_t state;        // 0 free, 1 reserved, 3 reserved and committed
  MemoryProtect protect;
};

class BaseHeap {
 public:
  BaseHeap() = default;
  BaseHeap(const BaseHeap&) = delete;
  BaseHeap& operator=(const BaseHeap&) = delete;
  virtual ~BaseHeap() = default;

  void Initialize(Memory* memory, uint8_t* membase, HeapType heap_type, uint32_t heap_base,
                  uint32_t heap_size, uint32_t page_size, uint32_t host_address_offset);

  HeapType heap_type() const { return heap_type_; }
  uint32_t heap_base() const { return heap_base_; }
  uint32_t heap_size() const { return heap_size_; }
  uint32_t page_size() const { return page_size_; }
  uint32_t host_address_offset() const { return host_address_offset_; }
  uint32_t unreserved_page_count() const { return unreserved_page_count_; }
  uint32_t TotalPageCount() const { return static_cast<uint32_t>(page_table_.size()); }
  bool Holds(uint32_t address) const { return address - heap_base_ < heap_size_; }
  uint8_t* HostAddressOf(uint32_t address) const {
    return membase_ + address + host_address_offset_;
  }
  // For heaps backed by physical memory; checks nothing.
  PhysicalAddress PhysicalAddressOf(uint32_t address) const {
    return PhysicalAddress{address - heap_base_ + host_address_offset_};
  }

  // A size of 0 takes one page; an alignment of 0 means the page size. Searches give the address
  // through out_address, 0 on failure. The high address of a range is rounded up to the alignment.
  virtual bool Alloc(uint32_t size, uint32_t alignment, MemoryAllocation type,
                     MemoryProtect protect, bool top_down, uint32_t* out_address);
  virtual bool AllocFixed(uint32_t base_address, uint32_t size, uint32_t alignment,
                          MemoryAllocation type, MemoryProtect protect);
  virtual bool AllocRange(uint32_t low_address, uint32_t high_address, uint32_t size,
                          uint32_t alignment, MemoryAllocation type, MemoryProtect protect,
                          bool top_down, uint32_t* out_address);
  // From the region kept for the system's own use.
  virtual bool AllocSystem(uint32_t size, uint32_t alignment, MemoryAllocation type,
                           MemoryProtect protect, bool top_down, uint32_t* out_address);
  virtual bool Decommit(uint32_t address, uint32_t size);
  // The region that was allocated there, without the pages that a later one took for itself.
  virtual bool Release(uint32_t base_address, uint32_t* out_region_size = nullptr);
  // Gives memory back to the host, at the very end.
  virtual void ReleaseAll();

  // Pages of one region only, all committed.
  virtual bool Protect(uint32_t address, uint32_t size, MemoryProtect protect,
                       MemoryProtect* old_protect = nullptr);

  bool QueryProtect(uint32_t address, MemoryProtect* out_protect);
  bool QueryRegionInfo(uint32_t address, HeapRegionInfo* out_info);
  bool QuerySize(uint32_t address, uint32_t* out_size);
  // The address becomes the region's offset from the heap's base.
  bool QueryBaseAndSize(uint32_t* in_out_address, uint32_t* out_size);
  // What all of start..end (inclusive) allows: read-write, read-only or no access.
  PageAccess QueryRangeAccess(uint32_t start, uint32_t end);
  // The same for guest code, which also reaches what other heaps have mapped at these addresses.
  virtual PageAccess QueryGuestAccess(uint32_t start, uint32_t end) {
    return QueryRangeAccess(start, end);
  }
  uint32_t CountFreePages();
  void ClearPageTable();
  void DumpMap();

  bool Save(stream::ByteStream* stream);
  bool Restore(stream::ByteStream* stream);

 protected:
  void WarnOfClampedAlignment(uint32_t base_address, uint64_t alignment) const;

  using Pages = BitRun;

  uint32_t PageAt(uint32_t address) const { return (address - heap_base_) >> page_size_shift_; }
  uint8_t* HostPage(uint32_t page) const {
    return HostAddressOf(heap_base_ + (page << page_size_shift_));
  }

  // What the host lets anyone do with pages of this protection.
  virtual PageAccess HostAccess(MemoryProtect protect) const;
  // The host refuses to change pages. True when it is worth asking again.
  virtual bool MakeRoomOnHost() { return false; }

  // AllocRange for blocks that end at last_address at the latest.
  bool AllocUpTo(uint32_t last_address, uint32_t low_address, uint32_t high_address, uint64_t size,
                 uint64_t alignment, MemoryAllocation type, MemoryProtect protect, bool top_down,
                 uint32_t* out_address);

  // These need the heap's mutex held.
  uint32_t CountFree(Pages pages) const;
  // Whether the page was given to the region that was allocated at that page.
  bool Belongs(uint32_t page, uint32_t region) const;
  // The pages from there to the last one that it still has; none when it has lost all. Other
  // regions may have taken any of the pages, the first one included.
  Pages RegionAt(uint32_t first_page) const;
  // Whatever region these belong to.
  virtual void Free(Pages pages);

  Memory* memory_ = nullptr;
  uint8_t* membase_ = nullptr;
  HeapType heap_type_ = HeapType::kVirtual;
  uint32_t heap_base_ = 0;
  uint32_t heap_size_ = 0;
  uint32_t page_size_ = 0;
  uint32_t page_size_shift_ = 0;
  uint32_t host_address_offset_ = 0;
  uint32_t unreserved_page_count_ = 0;
  uint32_t remnants_end_ = 0;                // of all regions that have lost their first page
  mutable std::recursive_mutex heap_mutex_;  // after the global critical region, never before it
  std::vector<PageEntry> page_table_;
  PageBitmap taken_{0};  // the pages whose state is not 0

 private:
  friend class PhysicalHeap;  // which allocates in its parent

  std::optional<uint32_t> FindFreePages(Pages range, uint32_t count, uint64_t stride,
                                        bool top_down) const;
  bool Take(Pages pages, MemoryAllocation type, MemoryProtect protect);
  void Scribble(Pages pages);

  // Whether the host can protect these pages without touching others.
  bool AreWholeHostPages(Pages pages) const;
  bool CommitOnHost(Pages pages, MemoryProtect protect);
  bool ProtectOnHost(Pages pages, MemoryProtect protect);

  bool RestorePage(uint32_t page, stream::ByteStream* stream);
};

// A heap of its own memory: the guest's virtual heaps and the one of physical memory.
class VirtualHeap : public BaseHeap {
 public:
  void Initialize(Memory* memory, uint8_t* membase, HeapType heap_type, uint32_t heap_base,
                  uint32_t heap_size, uint32_t page_size) {
    BaseHeap::Initialize(memory, membase, heap_type, heap_base, heap_size, page_size, 0);
  }

 protected:
  PageAccess HostAccess(MemoryProtect protect) const override;
  bool MakeRoomOnHost() override;
};

}  // namespace orvane::memory
