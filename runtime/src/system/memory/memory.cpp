/*
 * Lays the 4 GiB guest address space out on the host and divides it among eight heaps. A single
 * file mapping backs it, seen through nine views at fixed distances from one base, so that guest
 * addresses which share memory reach the same bytes. Initialize maps the views, sets up the heaps,
 * takes the blocks needed from the start and installs the fault handler; each step needs the ones
 * before it, and the destructor works back down. The other methods find the heap of an address,
 * translate addresses and handle guest bytes through host pointers. Save, Restore and Reset go
 * heap by heap.
 */
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/platform/host_memory.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/memory.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <string>
#include <utility>

// Read when the start blocks are allocated, so a later change does nothing until the next start.
ORVANE_CVAR(bool, protect_zero, true, "Memory", "Protect the zero page from reads and writes")
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);

namespace orvane::memory {
namespace {

constexpr uint64_t kVirtualSize = 0x100000000;
constexpr uint64_t kMappingSize = kVirtualSize + Memory::kPhysicalSize;
constexpr uint64_t kPhysicalOffset = kVirtualSize;  // in the mapping and among the views

// Shows size bytes of the mapping from mapping_offset on, at start bytes from the base. Views with
// the same offset share their memory.
struct View {
  uint64_t start;
  uint64_t size;
  uint64_t mapping_offset;
};
// The order counts: Initialize takes the first view as the virtual base and the last as the
// physical one. A byte written at 0xA0010000 is also seen at 0xC0010000, as both views begin at
// the same place in the mapping.
constexpr View kViews[] = {
    {0x00000000, 0x40000000, 0x00000000},
    {0x40000000, 0x3F000000, 0x40000000},
    {0x7F000000, 0x01000000, kPhysicalOffset},
    {0x80000000, 0x10000000, 0x80000000},  // images,
    {0x90000000, 0x10000000, 0x80000000},  // and the same again
    {0xA0000000, 0x20000000, kPhysicalOffset},
    {0xC0000000, 0x20000000, kPhysicalOffset},
    {0xE0000000, 0x20000000, kPhysicalOffset},  // its heap starts one console page further on
    {kPhysicalOffset, Memory::kPhysicalSize, kPhysicalOffset},
};

// Lets the static DumpGlobalMap find an instance; null before the first one is constructed and
// after its destruction.
std::atomic<Memory*> current_memory = nullptr;

}  // namespace

Memory::Memory() : mapping_(kInvalidFileMapping) {
  current_memory = this;
}

// Works down from the users of the memory to the memory itself. The pointer goes first so that no
// new global dump starts, and the heaps are released while the views still exist.
Memory::~Memory() {
  current_memory = nullptr;
  mmio_handler_.reset();
  watch_callbacks_.clear();
  for (BaseHeap* heap : std::initializer_list<BaseHeap*>{
           &heap_00000000_, &heap_40000000_, &heap_80000000_, &heap_90000000_, &heap_A0000000_,
           &heap_C0000000_, &heap_E0000000_, &physical_heap_}) {
    heap->ReleaseAll();
  }
  if (mapping_ != kInvalidFileMapping) {
    UnmapViews();
    CloseFileMappingHandle(mapping_);
  }
}

bool Memory::Initialize() {
  mapping_ = CreateFileMappingHandle(kMappingSize, PageAccess::kReadWrite, false);
  if (mapping_ == kInvalidFileMapping) {
    log::Error(log::sys_category(), "Unable to reserve the 4gb guest address space.");
    return false;
  }
  // Tries 0x100000000 and then each higher power of two as the base until all views fit. MapViews
  // undoes a failed try, so the next one starts with nothing mapped.
  int bit = 32;
  while (bit < 64 && !MapViews(reinterpret_cast<uint8_t*>(uint64_t{1} << bit))) ++bit;
  if (bit == 64) {
    log::Error(log::sys_category(),
               "Unable to find a continuous block in the 64bit address space.");
    return false;
  }
  virtual_membase_ = views_.front();
  physical_membase_ = views_.back();

  InitializeHeaps();
  if (!AllocateStartBlocks()) {
    log::Error(log::sys_category(), "Unable to reserve the 4gb guest address space.");
    return false;
  }
  if (!InstallFaultHandler()) {
    log::Error(log::sys_category(), "Unable to install MMIO handlers");
    return false;
  }
  log::Debug(log::sys_category(), "Installed MMIO handler for physical address translation");
  return true;
}

// All or nothing: the views must keep their distances from one base, so a single failure gives up
// the whole attempt.
bool Memory::MapViews(uint8_t* base) {
  for (size_t i = 0; i < views_.size(); ++i) {
    const View& view = kViews[i];
    views_[i] = static_cast<uint8_t*>(MapFileView(mapping_, base + view.start, view.size,
                                                  PageAccess::kReadWrite, view.mapping_offset));
    if (!views_[i]) {
      UnmapViews();
      return false;
    }
  }
  return true;
}

// Skips null entries, so it also works after MapViews stopped halfway, and a second call does
// nothing.
void Memory::UnmapViews() {
  for (size_t i = 0; i < views_.size(); ++i) {
    if (views_[i]) UnmapFileView(mapping_, views_[i], kViews[i].size);
    views_[i] = nullptr;
  }
}

// The physical heap counts from 0 on its own base pointer and is the parent of the three heaps
// that show the same memory. Its 4 KiB pages divide theirs evenly: one 16 MiB page at 0xC0000000
// spans 4096 of them.
void Memory::InitializeHeaps() {
  uint8_t* const base = virtual_membase_;
  constexpr auto kVirtual = HeapType::kVirtual;
  constexpr auto kImage = HeapType::kImage;
  constexpr auto kPhysical = HeapType::kPhysical;
  heap_00000000_.Initialize(this, base, kVirtual, 0x00000000, 0x40000000, 0x1000);
  heap_40000000_.Initialize(this, base, kVirtual, 0x40000000, 0x3F000000, 0x10000);
  heap_80000000_.Initialize(this, base, kImage, 0x80000000, 0x10000000, 0x10000);
  heap_90000000_.Initialize(this, base, kImage, 0x90000000, 0x10000000, 0x1000);
  physical_heap_.Initialize(this, physical_membase_, kPhysical, 0, kPhysicalSize, 0x1000);
  VirtualHeap* const parent = &physical_heap_;
  heap_A0000000_.Initialize(this, base, kPhysical, 0xA0000000, 0x20000000, 0x10000, parent);
  heap_C0000000_.Initialize(this, base, kPhysical, 0xC0000000, 0x20000000, 0x1000000, parent);
  heap_E0000000_.Initialize(this, base, kPhysical, 0xE0000000, 0x1FD00000, 0x1000, parent);
}

// Stops at the first block that cannot be had. Physical memory is committed on the host as a
// whole. With protect_zero set, the first 64 KiB are closed, so that use of a null guest pointer
// faults. The block in the 0xA0000000 heap is 0x340000 bytes, or 52 of its pages.
bool Memory::AllocateStartBlocks() {
  constexpr auto kReserve = MemoryAllocation::kReserve;
  constexpr auto kBoth = MemoryAllocation::kReserveCommit;
  constexpr auto kNone = MemoryProtect::kNone;
  constexpr auto kReadWrite = MemoryProtect::kReadWrite;
  uint32_t ignored;
  return AllocFixed(physical_membase_, kPhysicalSize, AllocationType::kCommit,
                    PageAccess::kReadWrite) &&
         heap_00000000_.AllocFixed(0, 0x10000, 0x10000, kBoth,
                                   cvars::protect_zero() ? kNone : kReadWrite) &&
         physical_heap_.AllocFixed(0x1FFF0000, 0x10000, 0x10000, kReserve, kNone) &&
         heap_C0000000_.AllocFixed(0xC0000000, 0x1000000, 32, kBoth, kReadWrite) &&
         heap_A0000000_.Alloc(0x340000, 0x10000, kReserve, kNone, false, &ignored) &&
         AllocateImageStartBlock();
}

// Each bound relies on the ones before it. The answer is null from 0x7F000000 up to 0x80000000 and
// from kHeapsEnd on, so callers have to check it.
BaseHeap* Memory::HeapForAddress(uint32_t address) {
  if (address < 0x40000000) return &heap_00000000_;
  if (address < 0x7F000000) return &heap_40000000_;
  if (address < 0x80000000) return nullptr;
  if (address < 0x90000000) return &heap_80000000_;
  if (address < 0xA0000000) return &heap_90000000_;
  if (address < 0xC0000000) return &heap_A0000000_;
  if (address < 0xE0000000) return &heap_C0000000_;
  return address < kHeapsEnd ? &heap_E0000000_ : nullptr;
}

const BaseHeap* Memory::HeapForAddress(uint32_t address) const {
  return const_cast<Memory*>(this)->HeapForAddress(address);
}

// Picks the smallest page size that is not below the one asked for: 0x2000 leads to a heap with 64
// KiB pages. A larger wish than any heap can meet gets the largest pages there are.
BaseHeap* Memory::HeapForType(bool physical, uint32_t page_size) {
  if (!physical) return page_size <= 0x1000 ? &heap_00000000_ : &heap_40000000_;
  if (page_size <= 0x1000) return &heap_E0000000_;
  return page_size <= 0x10000 ? &heap_A0000000_ : &heap_C0000000_;
}

// The heap at 0xE0000000 lies kShiftedHeapOffset further on in the host than its guest addresses
// say, so that much is taken off again within its stretch. host has to point into the virtual
// views.
uint32_t Memory::HostToGuest(const void* host) const {
  const uint64_t offset = static_cast<const uint8_t*>(host) - virtual_membase_;
  constexpr uint64_t kShiftedStart = ppc::kShiftedHeapStart + ppc::kShiftedHeapOffset;
  const bool is_shifted =
      offset >= kShiftedStart && offset < kShiftedStart + heap_E0000000_.heap_size();
  return static_cast<uint32_t>(offset - (is_shifted ? ppc::kShiftedHeapOffset : 0));
}

// 0xFFFFFFFF stands for an address that lies in no physical heap.
PhysicalAddress Memory::PhysicalAddressOf(uint32_t address) const {
  const BaseHeap* const heap = HeapForAddress(address);
  const bool is_physical = heap && heap->heap_type() == HeapType::kPhysical;
  return is_physical ? heap->PhysicalAddressOf(address) : PhysicalAddress{0xFFFFFFFF};
}

// Within one piece, guest and host addresses run on together; at the start of the shifted heap the
// host address jumps, so no range may cross it. Comparing with the rest of the piece avoids a sum
// that could overflow: two bytes from 0x7EFFFFFF are refused, as one is left.
bool Memory::IsGuestRange(uint32_t address, uint64_t length) const {
  struct Piece {
    uint64_t start, end;
  };
  constexpr Piece kPieces[] = {
      {0, 0x7F000000}, {0x80000000, ppc::kShiftedHeapStart}, {ppc::kShiftedHeapStart, kHeapsEnd}};
  return std::ranges::any_of(kPieces, [&](const Piece& piece) {
    return address >= piece.start && address < piece.end && length <= piece.end - address;
  });
}

// Asks each heap about its own part: 0x2000 bytes from 0x3FFFF000 become one page in the first
// heap and one in the next. IsGuestRange has ruled out addresses without a heap. An empty range at
// a valid address is readable.
bool Memory::IsReadable(uint32_t address, uint64_t length) {
  if (!IsGuestRange(address, length)) return false;
  const uint64_t end = address + length;
  for (uint64_t start = address; start < end;) {
    BaseHeap& heap = *HeapForAddress(static_cast<uint32_t>(start));
    const uint64_t heap_end = uint64_t{heap.heap_base()} + heap.heap_size();
    const uint64_t piece_end = std::min(end, heap_end);
    if (heap.QueryGuestAccess(static_cast<uint32_t>(start), static_cast<uint32_t>(piece_end - 1)) ==
        PageAccess::kNoAccess) {
      return false;
    }
    start = piece_end;
  }
  return true;
}

void Memory::ZeroGuest(uint32_t address, uint32_t size) {
  FillGuest(address, size, 0);
}

// Only the first byte is translated, so the range must stay within one piece as IsGuestRange knows
// them. The same holds for both ranges of CopyGuest.
void Memory::FillGuest(uint32_t address, uint32_t size, uint8_t value) {
  std::memset(TranslateVirtual(address), value, size);
}

// The ranges must not overlap, as memcpy does not allow it.
void Memory::CopyGuest(uint32_t destination, uint32_t source, uint32_t size) {
  std::memcpy(TranslateVirtual(destination), TranslateVirtual(source), size);
}

// Compares raw bytes, so the values have to be in the guest's byte order already. end limits where
// a match may start, and 0 means that none was found.
uint32_t Memory::SearchWords(uint32_t start, uint32_t end, std::span<const uint32_t> values) {
  if (values.empty()) return 0;
  // Counted in 64 bits, since a 32-bit address could wrap to 0 before it reached an end near the
  // top.
  for (uint64_t address = start; address < end; address += sizeof(uint32_t)) {
    const auto from = static_cast<uint32_t>(address);
    if (!IsGuestRange(from, values.size_bytes())) return 0;
    if (std::memcmp(TranslateVirtual(from), values.data(), values.size_bytes()) == 0) return from;
  }
  return 0;
}

// Returns 0 on failure, which no success can be mistaken for: the start blocks hold address 0 from
// the beginning.
uint32_t Memory::SystemAlloc(uint32_t size, uint32_t alignment, SystemHeap heap) {
  BaseHeap* const from = HeapForType(heap == SystemHeap::kPhysical, 0x1000);
  uint32_t address;
  if (!from->AllocSystem(size, alignment, MemoryAllocation::kReserveCommit,
                         MemoryProtect::kReadWrite, false, &address)) {
    return 0;
  }
  ZeroGuest(address, size);
  return address;
}

// Accepts 0, the failure value of SystemAlloc, and addresses without a heap, and does nothing for
// them.
void Memory::SystemFree(uint32_t address) {
  BaseHeap* const heap = HeapForAddress(address);
  if (address != 0 && heap) heap->Release(address);
}

// The two image heaps show the same memory, so a range is given out only if it is free in both. On
// failure nothing stays allocated.
bool Memory::AllocateImagePages(uint32_t address, uint64_t size) {
  BaseHeap* const heap = HeapForAddress(address);
  if (!heap || heap->heap_type() != HeapType::kImage || size == 0 ||
      size > heap->heap_base() + heap->heap_size() - address) {
    return false;
  }
  // region_size counts from the start of the page, so the distance of start into it is added. An
  // image of 0x1000 bytes at 0x90001000 starts 0x1000 into a 64 KiB page of the other heap, which
  // must then have 0x2000 bytes free.
  const auto is_free = [&](BaseHeap& either, uint32_t start) {
    HeapRegionInfo region;
    return either.QueryRegionInfo(start, &region) && region.state == 0 &&
           region.region_size >= start % either.page_size() + size;
  };
  const auto allocate = [&](MemoryAllocation type) {
    return heap->AllocFixed(address, static_cast<uint32_t>(size), 0, type,
                            MemoryProtect::kReadWrite);
  };
  // Reserved before the other heap is asked: of two that want the same memory at once, the later
  // one sees the earlier.
  if (!is_free(*heap, address) || !allocate(MemoryAllocation::kReserve)) return false;
  const uint32_t other_address = address ^ kBetweenImageHeaps;
  if (!is_free(*HeapForAddress(other_address), other_address) ||
      !allocate(MemoryAllocation::kCommit)) {
    // Gives the reservation back, or the failed request would block the range for good.
    heap->Release(address);
    return false;
  }
  ZeroGuest(address, static_cast<uint32_t>(size));
  return true;
}

// May be called again: while the block exists it answers true and writes nothing.
bool Memory::AllocateImageStartBlock() {
  const uint32_t address = heap_80000000_.heap_base();
  if (!has_image_start_block_ && AllocateImagePages(address, kImageStartBlockSize)) {
    has_image_start_block_ = true;
    StoreBigEndian<uint32_t>(TranslateVirtual(address + 0x1C), 0x2A6E3F38);
  }
  return has_image_start_block_;
}

void Memory::ReleaseImageStartBlock() {
  // The flag is cleared along with the test, so a second call cannot release an image that has
  // since taken the address.
  if (std::exchange(has_image_start_block_, false)) {
    heap_80000000_.Release(heap_80000000_.heap_base());
  }
}

Memory::HeapStatistics Memory::SumHeapStatistics(std::span<BaseHeap* const> heaps) {
  HeapStatistics sum;
  for (const BaseHeap* heap : heaps) {
    const uint32_t reserved = heap->TotalPageCount() - heap->unreserved_page_count();
    sum.unreserved_pages += heap->unreserved_page_count();
    sum.reserved_pages += reserved;
    // Counted in units of 4 KiB to make heaps comparable: two reserved pages of 64 KiB are 2 in
    // reserved_pages and 32 here.
    sum.used_pages += reserved * (heap->page_size() / 0x1000);
    sum.reserved_bytes += reserved * heap->page_size();
  }
  return sum;
}

void Memory::DumpMap() {
  const LogCategoryId category = log::sys_category();
  const auto title = [&](const char* text, char line) {
    log::Error(category, "{}", std::string(66, line));
    log::Error(category, "{}", text);
    log::Error(category, "{}", std::string(66, line));
  };
  title("Memory Dump", '=');
  log::Error(category, "               System Page Size: {0} ({0:08X})", PageSize());
  log::Error(category, "  System Allocation Granularity: {0} ({0:08X})", AllocationGranularity());
  log::Error(category, "                Virtual Membase: {}",
             static_cast<const void*>(virtual_membase_));
  log::Error(category, "               Physical Membase: {}",
             static_cast<const void*>(physical_membase_));
  log::Error(category, "");
  title("Virtual Heaps", '-');
  log::Error(category, "");
  for (VirtualHeap* heap : {&heap_00000000_, &heap_40000000_, &heap_80000000_, &heap_90000000_}) {
    heap->DumpMap();
  }
  log::Error(category, "");
  title("Physical Heaps", '-');
  log::Error(category, "");
  physical_heap_.DumpMap();
  for (PhysicalHeap* heap : {&heap_A0000000_, &heap_C0000000_, &heap_E0000000_}) heap->DumpMap();
  log::Error(category, "");
}

void Memory::DumpGlobalMap() {
  static std::atomic<uint32_t> running = 0;
  Memory* const memory = current_memory;
  // The counter lets one dump run at a time; a call that comes during it, even from within,
  // returns without printing.
  if (running++ == 0 && memory) memory->DumpMap();
  --running;
}

// The stream does not name its heaps, so Restore must read them in this same order. Of the
// physical heaps only the parent is written.
bool Memory::Save(stream::ByteStream* stream) {
  log::Debug(log::sys_category(), "Serializing memory...");
  return heap_00000000_.Save(stream) && heap_40000000_.Save(stream) &&
         heap_80000000_.Save(stream) && heap_90000000_.Save(stream) && physical_heap_.Save(stream);
}

bool Memory::Restore(stream::ByteStream* stream) {
  log::Debug(log::sys_category(), "Restoring memory...");
  const bool restored = heap_00000000_.Restore(stream) && heap_40000000_.Restore(stream) &&
                        heap_80000000_.Restore(stream) && heap_90000000_.Restore(stream) &&
                        physical_heap_.Restore(stream);
  // Done after a failure too, since pages may have been replaced before it.
  EndAllWatches();  // physical memory changed behind the watchers' backs
  return restored;
}

// Clears the tables alone; the bytes in guest memory stay as they are.
void Memory::Reset() {
  for (VirtualHeap* heap :
       {&heap_00000000_, &heap_40000000_, &heap_80000000_, &heap_90000000_, &physical_heap_}) {
    heap->ClearPageTable();
  }
}

}  // namespace orvane::memory
