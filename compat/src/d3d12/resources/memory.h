// Zeroed memory that takes space only where it was written.
#pragma once

#include <cstddef>
#include <cstdint>

namespace compat::d3d12 {

class LazyMemory {
 public:
  // Vectors may be read this far beyond the end.
  static constexpr size_t kPadding = 64;

  LazyMemory() = default;
  // With a unit, it has pages of its own, up to a whole number of units.
  explicit LazyMemory(size_t size, size_t unit = 1);
  ~LazyMemory();
  LazyMemory(const LazyMemory&) = delete;
  LazyMemory& operator=(const LazyMemory&) = delete;

  // For memory that is used whole, and in no order: few large pages are found faster than many
  // small.
  void PreferLargePages() const;

  // Null when the system has no such amount.
  uint8_t* data() const { return data_; }
  size_t size() const { return size_; }

 private:
  uint8_t* data_ = nullptr;
  size_t size_ = 0;
  size_t mapped_size_ = 0;  // 0 for small blocks, which come from the heap.
};

}  // namespace compat::d3d12
