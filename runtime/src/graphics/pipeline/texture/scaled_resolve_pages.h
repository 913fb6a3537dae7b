// The guest pages whose newest contents are a resolve at the higher resolution. A resolve marks
// them, a write of the CPU takes the mark away. The texture cache owns it; any thread.
#pragma once

#include <orvane/graphics/shared_memory/shared_memory.h>
#include <orvane/platform/page_bitmap.h>

#include <cstdint>
#include <vector>

namespace orvane::graphics {

class ScaledResolvePages {
 public:
  explicit ScaledResolvePages(SharedMemory& shared_memory);
  ScaledResolvePages(const ScaledResolvePages&) = delete;
  ScaledResolvePages& operator=(const ScaledResolvePages&) = delete;
  ~ScaledResolvePages();

  // Ranges are not empty, and lie inside physical memory.
  void Mark(SharedMemory::Range range);
  bool IsAnyMarked(SharedMemory::Range range) const;
  bool AreAllMarked(SharedMemory::Range range) const;
  // The whole pages of the range that are not marked, in runs.
  std::vector<SharedMemory::Range> GetUnmarked(SharedMemory::Range range) const;

 private:
  static void OnScaledResolveRangeInvalidated(const SharedMemory::Lock& lock, void* context,
                                              uint32_t address_first, uint32_t address_last,
                                              bool invalidated_by_gpu);
  void Unmark(BitRun pages);

  SharedMemory& shared_memory_;
  // Under the global critical region.
  PageBitmap pages_;
  PageBitmap groups_;  // Those of 32 pages that have a marked one, to skip the others quickly.
  const SharedMemory::GlobalWatchHandle watch_;
};

}  // namespace orvane::graphics
