// For tests: a shared memory without a buffer, which notes what it is asked to do.
#pragma once

#include <orvane/graphics/shared_memory/shared_memory.h>

#include <utility>
#include <vector>

namespace orvane::graphics {

// Runs the base class's real bookkeeping and replaces just the two steps that need a GPU,
// allocating and uploading. Both record their arguments in call order until they are taken.
class RecordingSharedMemory final : public SharedMemory {
 public:
  explicit RecordingSharedMemory(memory::Memory& memory) : SharedMemory(memory) {
    InitializeCommon();
  }

  using SharedMemory::InitializeSparseHostGpuMemory;
  using SharedMemory::PrepareForTraceDownload;
  using SharedMemory::ShutdownCommon;
  using SharedMemory::trace_download_ranges;

  // Since the last call.
  std::vector<BitRun> TakeUploadedPages() { return std::exchange(uploads_, {}); }
  std::vector<BitRun> TakeAllocatedUnits() { return std::exchange(allocations_, {}); }

  // While set, both steps fail and record nothing, so a retry shows exactly what was still
  // missing.
  bool is_out_of_memory = false;

 private:
  bool AllocateSparseHostGpuMemoryRange(uint32_t first, uint32_t count) override {
    if (!is_out_of_memory) allocations_.push_back({first, count});
    return !is_out_of_memory;
  }
  bool UploadRanges(std::span<const BitRun> page_ranges) override {
    if (is_out_of_memory) return false;
    for (const BitRun pages : page_ranges) {
      uploads_.push_back(pages);
      // The base class leaves this to the upload. Without it the pages would stay invalid, and
      // each request would upload them again.
      MakeRangeValid(RangeOf(pages).start, RangeOf(pages).length, false);
    }
    return true;
  }

  std::vector<BitRun> uploads_;
  std::vector<BitRun> allocations_;
};

}  // namespace orvane::graphics
