// The guest pages that scaled resolve memory holds, and the size of their pixels, by which they are
// arranged there. Resolved pages have their newest contents there. Filled ones repeat what shared
// memory has. A write of the CPU or an export ends both. The texture cache owns it; any thread.
#pragma once

#include <orvane/graphics/shared_memory/shared_memory.h>
#include <orvane/platform/page_bitmap.h>

#include <array>
#include <cstdint>
#include <vector>

namespace orvane::graphics {

class ScaledResolvePages {
 public:
  struct Run {
    SharedMemory::Range pages;
    uint32_t pixel_size_log2;
  };

  explicit ScaledResolvePages(SharedMemory& shared_memory);
  ScaledResolvePages(const ScaledResolvePages&) = delete;
  ScaledResolvePages& operator=(const ScaledResolvePages&) = delete;
  ~ScaledResolvePages();

  // Ranges are not empty, and lie inside physical memory. Pixels have 1 to 16 bytes.
  void MarkResolved(SharedMemory::Range range, uint32_t pixel_size_log2);
  void MarkFilled(SharedMemory::Range range, uint32_t pixel_size_log2);
  void Forget(SharedMemory::Range range);

  bool HasResolve(SharedMemory::Range range) const;
  // Whether all that are resolved have pixels of that size.
  bool AreResolvesOfSize(SharedMemory::Range range, uint32_t pixel_size_log2) const;
  bool IsHeld(SharedMemory::Range range, uint32_t pixel_size_log2) const;
  // Whole pages, in runs: those that are held, and those that are not held with that size.
  std::vector<Run> GetHeld(SharedMemory::Range range) const;
  std::vector<SharedMemory::Range> GetMissing(SharedMemory::Range range,
                                              uint32_t pixel_size_log2) const;

 private:
  static void OnScaledResolveRangeInvalidated(const SharedMemory::Lock& lock, void* context,
                                              uint32_t address_first, uint32_t address_last,
                                              bool invalidated_by_gpu);
  void Hold(BitRun pages, uint32_t pixel_size_log2);
  void ForgetPages(BitRun pages);

  SharedMemory& shared_memory_;
  // Under the global critical region.
  std::array<PageBitmap, 5> held_;  // By the size of the pixels. No page is in two of them.
  PageBitmap resolved_;
  PageBitmap groups_;  // Those of 32 pages that have a held one, to skip the others quickly.
  const SharedMemory::GlobalWatchHandle watch_;
};

}  // namespace orvane::graphics
