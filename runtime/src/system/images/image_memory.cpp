/*
 * Takes pages for an image out of guest memory and gives them back. A start block fills the
 * beginning of the image heaps while no image lies there: Allocate removes it for an image that
 * starts in its range, and a failed Allocate or a Release asks for it again. The ranges taken are
 * kept in blocks_, on which Protect and Release work.
 */
#include <orvane/system/image_memory.h>
#include <orvane/system/memory.h>

#include <algorithm>
#include <mutex>

namespace orvane::runtime {
namespace {

std::mutex placement;  // two libraries may load at once

}  // namespace

bool ImageMemory::Allocate(uint32_t address, uint64_t size) {
  if (size == 0) return true;
  // The guest might free the pages of a function table that is in use.
  if (!memory_ || memory_->TouchesFunctionTable(address, size)) return false;
  std::lock_guard guard(placement);
  if (address % memory::Memory::kBetweenImageHeaps < memory::Memory::kImageStartBlockSize) {
    memory_->ReleaseImageStartBlock();
  }
  if (!memory_->AllocateImagePages(address, size)) {
    // Asked for even if the block was not released above or another image lies in its place.
    memory_->AllocateImageStartBlock();
    return false;
  }
  blocks_.push_back({address, static_cast<uint32_t>(size)});
  return true;
}

bool ImageMemory::Protect(uint32_t address, uint32_t size, memory::MemoryProtect protect) {
  const uint64_t end = uint64_t{address} + size;
  bool is_protected = true;
  for (const Block& block : blocks_) {
    // The request is clipped to each block; parts that belong to no block are skipped and don't
    // count as failure.
    const uint64_t first = std::max(address, block.address);
    const uint64_t last = std::min(end, uint64_t{block.address} + block.size);
    if (first >= last) continue;
    is_protected &=
        memory_->HeapForAddress(block.address)
            ->Protect(static_cast<uint32_t>(first), static_cast<uint32_t>(last - first), protect);
  }
  return is_protected;
}

void ImageMemory::Release() {
  if (blocks_.empty()) return;
  std::lock_guard guard(placement);
  for (const Block& block : blocks_) memory_->HeapForAddress(block.address)->Release(block.address);
  blocks_.clear();
  memory_->AllocateImageStartBlock();
}

std::span<uint8_t> ImageMemory::Bytes(uint32_t address, uint64_t size) const {
  if (size == 0) return {};
  return {memory_->TranslateVirtual(address), size};
}

}  // namespace orvane::runtime
