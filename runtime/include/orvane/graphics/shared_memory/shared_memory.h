// The host GPU's mirror of the console's physical memory: one buffer of 512 MiB, and the knowledge
// of which of its pages are up to date. The backend's subclass has the buffer and uploads to it.
//
// A page is valid once it has been requested, which uploads it, or written by the GPU. A write of
// the guest's CPU makes it invalid again and fires the watches on it. A GPU-written page is newer
// than guest memory, so it is never uploaded over before the CPU writes that very page. Resolves at
// a higher resolution are kept elsewhere: their pages are GPU-written, and invalid until a request
// brings them here.
//
// The command processor owns it and calls it on the GPU's own thread. Invalidation comes from any
// thread that writes guest memory. Pages and watches change under the global critical region. All
// addresses are physical ones, which are offsets in the buffer too.
#pragma once

#include <orvane/graphics/shared_memory/watch_table.h>
#include <orvane/platform/page_bitmap.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

namespace orvane::memory {
class Memory;
}

namespace orvane::graphics {

class SharedMemory {
 public:
  static constexpr uint32_t kBufferSizeLog2 = 29;
  static constexpr uint32_t kBufferSize = 1 << kBufferSizeLog2;

  struct Range {
    bool operator==(const Range&) const = default;
    uint32_t last() const { return start + length - 1; }

    uint32_t start;
    uint32_t length;
  };

  // Watch callbacks run with the global critical region held, which they are handed, on the thread
  // that caused them. They must not add or remove watches.
  using Lock = WatchTable::Lock;
  using WatchCallback = WatchTable::Callback;
  using WatchHandle = WatchTable::WatchRange*;
  using GlobalWatchCallback = void (*)(const Lock& lock, void* context, uint32_t address_first,
                                       uint32_t address_last, bool invalidated_by_gpu);
  struct GlobalWatch {
    GlobalWatchCallback callback;
    void* context;
  };
  using GlobalWatchHandle = GlobalWatch*;
  // Writes whole pages, of which the buffer has memory. False when it cannot be done now.
  using BringHere = std::function<bool(Range pages)>;

  virtual ~SharedMemory();
  SharedMemory(const SharedMemory&) = delete;
  SharedMemory& operator=(const SharedMemory&) = delete;

  // Makes the ranges resident and valid. False when one lies outside the buffer, or the host has no
  // memory for it. Takes no lock when they are valid already.
  bool RequestRanges(std::span<const Range> ranges);
  bool RequestRange(uint32_t start, uint32_t length);
  // The GPU wrote the range, which was requested before. Its watches fire.
  void RangeWrittenByGpu(uint32_t start, uint32_t length);
  // The same, but the data is elsewhere, from where that function brings it.
  void RangeWrittenElsewhere(uint32_t start, uint32_t length);
  void SetBringHere(BringHere bring_here) { bring_here_ = std::move(bring_here); }

  // Fires once, when a page of the range is written; the handle is gone then. So the owner holds
  // the global critical region from its look at the handle until it has unwatched. Null for a range
  // that is empty or begins past the buffer.
  WatchHandle WatchMemoryRange(uint32_t start, uint32_t length, WatchCallback callback,
                               void* context, void* data, uint64_t argument);
  void UnwatchMemoryRange(WatchHandle handle);
  // Told of every range that is written, in whole pages, until it is unregistered.
  GlobalWatchHandle RegisterGlobalWatch(GlobalWatchCallback callback, void* context);
  void UnregisterGlobalWatch(GlobalWatchHandle handle);

  // The CPU wrote the range. Unless it is exact, neighbouring pages go with it, to save their write
  // faults. Returns the start and length of what needs no watching any more.
  std::pair<uint32_t, uint32_t> MemoryInvalidationCallback(uint32_t physical_address_start,
                                                           uint32_t length, bool exact_range);
  // Forgets every page, GPU-written ones too. No watch fires.
  void InvalidateAllPages();
  // Lets the pages that came from guest memory be uploaded again, in the 16 MiB groups that the GPU
  // or the CPU wrote since the last time. GPU-written pages stay valid.
  void UpdateValidPageSnapshot();
  // Fires all watches as written by the GPU, and takes a snapshot.
  virtual void ClearCache();

 protected:
  explicit SharedMemory(memory::Memory& memory);

  void InitializeCommon();
  // From now on the buffer is backed in units of this size, as they are requested.
  void InitializeSparseHostGpuMemory(uint32_t granularity_log2);
  void ShutdownCommon();

  virtual bool AllocateSparseHostGpuMemoryRange(uint32_t offset_allocations,
                                                uint32_t length_allocations);
  // Calls MakeRangeValid for each piece before it reads it, so that no write meanwhile is lost.
  virtual bool UploadRanges(std::span<const BitRun> upload_page_ranges) = 0;
  void MakeRangeValid(uint32_t start, uint32_t length, bool written_by_gpu);

  // For a trace, which needs what only the GPU has. Everything else becomes invalid, so that it is
  // uploaded, and with that recorded, again.
  void PrepareForTraceDownload();
  void ReleaseTraceDownloadRanges() { trace_download_ranges_ = {}; }
  std::span<const Range> trace_download_ranges() const { return trace_download_ranges_; }

  memory::Memory& memory() const { return memory_; }
  uint32_t page_size_log2() const { return page_size_log2_; }
  Range RangeOf(BitRun pages) const {
    return {pages.first << page_size_log2_, pages.count << page_size_log2_};
  }

 private:
  struct SparseMemory {
    BitRun UnitsOf(Range range) const {
      return BitRun::FromTo(range.start >> granularity_log2, range.last() >> granularity_log2);
    }

    uint32_t granularity_log2;
    PageBitmap allocated;
  };

  BitRun all_pages() const { return {0, kBufferSize >> page_size_log2_}; }
  // Of the part that lies in the buffer.
  BitRun PagesOf(uint32_t start, uint32_t length) const;
  PageBitmap& valid() { return valid_buffers_[published_valid_]; }

  bool IsBacked(Range range) const;
  bool EnsureHostGpuMemoryAllocated(Range range);
  void MergeRequests(std::span<const Range> ranges);
  bool BringRequestsHere();
  bool UploadInvalidPages();
  BitRun WidenUpToGpuWrittenPages(BitRun pages) const;
  void FireWatches(BitRun pages, bool invalidated_by_gpu);
  void MarkGroupsDirty(BitRun pages);

  memory::Memory& memory_;
  const uint32_t page_size_log2_;
  void* physical_watch_ = nullptr;

  // The GPU thread's own.
  std::optional<SparseMemory> sparse_;
  std::vector<Range> merged_requests_;
  std::vector<BitRun> upload_page_ranges_;
  std::vector<BitRun> elsewhere_;
  BringHere bring_here_;
  std::vector<Range> trace_download_ranges_;

  // Changed under the global critical region. The GPU's thread reads the valid pages without it,
  // and is the only one to exchange the two buffers.
  std::array<PageBitmap, 2> valid_buffers_;
  uint32_t published_valid_ = 0;
  PageBitmap gpu_written_;
  uint32_t dirty_groups_ = 0;  // Where the next snapshot has work.
  std::vector<std::unique_ptr<GlobalWatch>> global_watches_;
  WatchTable watches_;
};

}  // namespace orvane::graphics
