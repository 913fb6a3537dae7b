/*
 * Provides zeroed memory, small blocks from the heap and the rest as mappings, whose pages the
 * system supplies when they are first touched. A mapped_size_ other than 0 marks a mapping, and
 * the destructor goes by it. After a failure data_ stays null, which callers must check.
 */
#include "memory.h"

#include <sys/mman.h>

#include <cstdlib>
#include <cstring>

namespace compat::d3d12 {
namespace {

// Small blocks are not worth a mapping of their own.
constexpr size_t kLargestHeapBlock = 64 * 1024;
// As constant buffers are aligned.
constexpr size_t kAlignment = 256;

}  // namespace

LazyMemory::LazyMemory(size_t size, size_t unit) : size_(size) {
  // Leaves room for the rounding and padding below, which could otherwise overflow.
  if (size > SIZE_MAX / 2) return;
  const size_t padded = (size + unit - 1) / unit * unit + kPadding;
  if (unit == 1 && padded <= kLargestHeapBlock) {
    // The size is made a multiple of the alignment for aligned_alloc: 300 bytes with padding are
    // 364, and become 512.
    const size_t rounded = (padded + kAlignment - 1) / kAlignment * kAlignment;
    data_ = static_cast<uint8_t*>(std::aligned_alloc(kAlignment, rounded));
    if (data_) std::memset(data_, 0, rounded);
    return;
  }
  void* const memory = mmap(nullptr, padded, PROT_READ | PROT_WRITE,
                            MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (memory == MAP_FAILED) return;
  data_ = static_cast<uint8_t*>(memory);
  mapped_size_ = padded;
}

void LazyMemory::PreferLargePages() const {
  if (mapped_size_) madvise(data_, mapped_size_, MADV_HUGEPAGE);
}

LazyMemory::~LazyMemory() {
  if (mapped_size_) {
    munmap(data_, mapped_size_);
  } else {
    std::free(data_);
  }
}

}  // namespace compat::d3d12
