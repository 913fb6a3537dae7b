/*
 * Places images at fixed addresses in the guest's image heaps and remembers each block, so that
 * Protect and Release can find them again. Allocate takes a range only if it is free in both heaps
 * and clear of function tables.
 */
#include <orvane/system/image_memory.h>
#include <orvane/system/memory.h>

#include <algorithm>
#include <mutex>

namespace orvane::runtime {
namespace {

constexpr uint32_t kOtherView = 0x10000000;  // between an address and its twin in the other heap

// Guest memory starts with a block of its own in the first image heap, which gives way to images.
bool IsStartBlock(const memory::HeapRegionInfo& region) {
  return region.allocation_base == 0x80000000 && region.allocation_size == 0x40000;
}

// Walks from region to region, starting at the page that holds the address. A failed query counts
// as taken. The 64-bit end keeps a range at the top of the address space from wrapping to zero.
bool IsFree(memory::BaseHeap& heap, uint32_t address, uint64_t size) {
  const uint64_t end = address + size;
  for (uint64_t page = address & ~(heap.page_size() - 1); page < end;) {
    memory::HeapRegionInfo region;
    if (!heap.QueryRegionInfo(static_cast<uint32_t>(page), &region)) return false;
    if (region.state != 0 && !IsStartBlock(region)) return false;
    page += region.region_size;
  }
  return true;
}

// Reserving first refuses pages that are taken; a commit alone would not.
bool AllocateFreePages(memory::BaseHeap& heap, uint32_t address, uint32_t size) {
  memory::HeapRegionInfo region;
  // The start block would make the reservation below fail, so it is released whole, even if the
  // image covers just part of it.
  if (heap.QueryRegionInfo(address, &region) && IsStartBlock(region)) {
    heap.Release(region.allocation_base);
  }
  const auto allocate = [&](memory::MemoryAllocation type) {
    return heap.AllocFixed(address, size, 0, type, memory::MemoryProtect::kReadWrite);
  };
  if (!allocate(memory::MemoryAllocation::kReserve)) return false;
  if (allocate(memory::MemoryAllocation::kCommit)) return true;
  // Without this, a failed commit would leave the pages reserved and a later attempt would find
  // them taken.
  heap.Release(address);
  return false;
}

}  // namespace

bool ImageMemory::Allocate(uint32_t address, uint64_t size) {
  memory::BaseHeap* const heap = memory_ ? memory_->HeapForAddress(address) : nullptr;
  if (!heap || heap->heap_type() != memory::HeapType::kImage) return false;
  // Comparing with the space left in the heap avoids adding address and size. It also refuses
  // sizes beyond 32 bits before the cast below.
  if (address % heap->page_size() != 0 || size > heap->heap_base() + heap->heap_size() - address) {
    return false;
  }
  // Succeeds without recording a block, so Release has nothing to free for it.
  if (size == 0) return true;

  static std::mutex placement;  // two libraries may load at once
  std::lock_guard guard(placement);
  const auto length = static_cast<uint32_t>(size);
  // Flips one bit: 0x82000000 and 0x92000000 are twins.
  const uint32_t twin = address ^ kOtherView;
  // Allocation comes last because it alone changes the heap; a refusal by the earlier checks
  // leaves nothing to undo.
  if (!IsFree(*memory_->HeapForAddress(twin), twin, size) ||
      memory_->TouchesFunctionTable(address, size) || !AllocateFreePages(*heap, address, length)) {
    return false;
  }
  memory_->ZeroGuest(address, length);
  blocks_.push_back({address, length});
  return true;
}

bool ImageMemory::Protect(uint32_t address, uint32_t size, memory::MemoryProtect protect) {
  const uint64_t end = uint64_t{address} + size;
  bool is_protected = true;
  // Clips the range to each block. Of 0x82000000 to 0x82003000, a block of 0x1000 bytes at
  // 0x82001000 gets 0x82001000 to 0x82002000. Parts outside all blocks are passed over and do not
  // make the result false.
  for (const Block& block : blocks_) {
    const uint64_t first = std::max(address, block.address);
    const uint64_t last = std::min(end, uint64_t{block.address} + block.size);
    if (first >= last) continue;
    // Goes on after a failure, so the remaining blocks still get their protection.
    is_protected &=
        memory_->HeapForAddress(block.address)
            ->Protect(static_cast<uint32_t>(first), static_cast<uint32_t>(last - first), protect);
  }
  return is_protected;
}

void ImageMemory::Release() {
  for (const Block& block : blocks_) memory_->HeapForAddress(block.address)->Release(block.address);
  // Emptied so that a second call releases nothing twice.
  blocks_.clear();
}

std::span<uint8_t> ImageMemory::Bytes(uint32_t address, uint64_t size) const {
  // An empty range needs no translation, so its address does not matter. Otherwise the range is
  // not compared with the blocks; keeping it inside them is up to the caller.
  if (size == 0) return {};
  return {memory_->TranslateVirtual(address), size};
}

}  // namespace orvane::runtime
