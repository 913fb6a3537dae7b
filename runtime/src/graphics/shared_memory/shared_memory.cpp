/*
 * Tracks, page by page, which parts of guest physical memory the GPU's buffer holds a current copy
 * of, and brings in the rest on request. A request is merged, given backing memory, fetched if the
 * GPU wrote it elsewhere, and lastly uploaded by the derived class. CPU writes arrive in
 * MemoryInvalidationCallback and clear pages, GPU writes mark them valid, and both fire the
 * watches over them. The bitmaps change under the global critical mutex, which is taken again
 * while already held, so it has to be recursive. Snapshots alternate between two validity bitmaps,
 * and dirty_groups_ notes what to copy.
 */
#include <orvane/graphics/shared_memory/shared_memory.h>

#include <orvane/platform/host_memory.h>
#include <orvane/system/memory.h>

#include <algorithm>

namespace orvane::graphics {
namespace {

using runtime::GetGlobalCriticalMutex;

// Physical addresses serve as buffer offsets without translation, so the two sizes have to agree.
static_assert(SharedMemory::kBufferSize == memory::Memory::kPhysicalSize);

// A group is 64 words of 64 pages. With 4 KiB pages that is 16 MiB, so a mask of 32 bits covers
// 512 MiB.
constexpr uint32_t kWordsPerGroup = 64;
constexpr uint32_t kAllGroups = ~0u;
constexpr int kMostGroupsCopiedSingly = 16;

// Division binds tighter than the shift: word 130 is in group 2 and gives 0b100.
uint32_t GroupBitOf(uint32_t word_index) {
  return 1u << word_index / kWordsPerGroup;
}

bool IsInBuffer(SharedMemory::Range range) {
  // Summed in 64 bits, or start 0x1000 with length 0xFFFFFFFF would wrap to 0xFFF and pass.
  return uint64_t{range.start} + range.length <= SharedMemory::kBufferSize;
}

}  // namespace

SharedMemory::SharedMemory(memory::Memory& memory)
    : memory_(memory),
      page_size_log2_(Log2Ceil(memory::PageSize())),
      valid_buffers_{PageBitmap(all_pages().count), PageBitmap(all_pages().count)},
      gpu_written_(all_pages().count) {}

// May run after a derived class has shut down by itself: physical_watch_ is null by then, so the
// callback is not removed twice.
SharedMemory::~SharedMemory() {
  ShutdownCommon();
}

void SharedMemory::InitializeCommon() {
  // The callback gets this object as a bare pointer, so the object must stay where it is until
  // ShutdownCommon. Before this call, pages are marked valid without being watched.
  physical_watch_ = memory_.AddPhysicalWatchCallback(
      [](void* self, uint32_t start, uint32_t length, bool exact_range) {
        return static_cast<SharedMemory*>(self)->MemoryInvalidationCallback(start, length,
                                                                            exact_range);
      },
      this);
}

void SharedMemory::InitializeSparseHostGpuMemory(uint32_t granularity_log2) {
  // One bit per unit: a granularity of 22 means units of 4 MiB, 128 of them in 512 MiB. While
  // sparse_ is empty, the whole buffer counts as backed.
  sparse_.emplace(granularity_log2, PageBitmap(kBufferSize >> granularity_log2));
}

void SharedMemory::ShutdownCommon() {
  const Lock lock(GetGlobalCriticalMutex());
  ReleaseTraceDownloadRanges();
  // Before the table is cleared, so that holders of watches learn that their data is gone.
  FireWatches(all_pages(), false);
  watches_.Clear();
  if (physical_watch_) memory_.RemovePhysicalWatchCallback(std::exchange(physical_watch_, nullptr));
  sparse_.reset();
  InvalidateAllPages();
  // InvalidateAllPages has just set these bits, but both bitmaps are empty now and there is
  // nothing to copy.
  dirty_groups_ = 0;
}

BitRun SharedMemory::PagesOf(uint32_t start, uint32_t length) const {
  if (start >= kBufferSize || length == 0) return {};
  // The last byte, inclusive. Clamping the length first keeps the sum from overflowing: with 4 KiB
  // pages, start 0x1FFF and length 2 end at 0x2000 and give pages 1 and 2.
  const uint32_t last = start + std::min(length, kBufferSize - start) - 1;
  return BitRun::FromTo(start >> page_size_log2_, last >> page_size_log2_);
}

// Requests.

bool SharedMemory::RequestRange(uint32_t start, uint32_t length) {
  const Range range{start, length};
  return RequestRanges({&range, 1});
}

bool SharedMemory::RequestRanges(std::span<const Range> ranges) {
  bool are_all_valid = true;
  for (const Range& range : ranges) {
    if (range.length == 0) continue;
    if (!IsInBuffer(range)) return false;
    // After the first miss the bitmaps are no longer read, but the loop goes on, since a later
    // range outside the buffer must still refuse the whole request.
    are_all_valid =
        are_all_valid && IsBacked(range) && valid().AreAllSet(PagesOf(range.start, range.length));
  }
  // Reached without the mutex, so a request for valid pages does not wait for whoever holds it.
  if (are_all_valid) return true;

  MergeRequests(ranges);
  for (const Range& range : merged_requests_) {
    if (!EnsureHostGpuMemoryAllocated(range)) return false;
  }
  // Fetching comes first and turns its pages valid. Otherwise the upload would overwrite what the
  // GPU wrote with older guest memory.
  return BringRequestsHere() && UploadInvalidPages();
}

// Into ascending ranges that do not touch.
void SharedMemory::MergeRequests(std::span<const Range> ranges) {
  std::vector<Range>& merged = merged_requests_;
  merged.assign(ranges.begin(), ranges.end());
  std::erase_if(merged, [](const Range& range) { return range.length == 0; });
  std::ranges::sort(merged, {}, &Range::start);
  size_t kept = 0;
  // Copied, as the loop compacts the vector in place. kept does not get ahead of the element being
  // read.
  for (const Range range : merged) {
    Range* const previous = kept ? &merged[kept - 1] : nullptr;
    if (previous && range.start <= previous->start + previous->length) {
      // The longer end wins, since a range may lie within the previous one: 0 to 0x3000 stays so
      // when 100 bytes at 0x1000 follow.
      previous->length = std::max(previous->length, range.start + range.length - previous->start);
    } else {
      merged[kept++] = range;
    }
  }
  merged.resize(kept);
}

bool SharedMemory::BringRequestsHere() {
  if (!bring_here_) return true;
  elsewhere_.clear();
  Lock lock(GetGlobalCriticalMutex());
  for (const Range& range : merged_requests_) {
    // Pages that are invalid yet GPU-written are those whose newest content is elsewhere.
    valid().ForEachRun(PagesOf(range.start, range.length), false, [&](BitRun invalid) {
      gpu_written_.ForEachRun(invalid, true, [&](BitRun pages) { elsewhere_.push_back(pages); });
    });
  }
  // The callback runs without the mutex, so guest writes can come in between. That is why the bits
  // are looked at again afterwards.
  lock.unlock();
  for (const BitRun pages : elsewhere_) {
    if (!bring_here_(RangeOf(pages))) return false;
    // Those that the CPU has written meanwhile are uploaded.
    lock.lock();
    gpu_written_.ForEachRun(pages, true, [&](BitRun brought) { valid().Set(brought); });
    // Otherwise a snapshot could switch to a bitmap that lacks these pages, and they would be
    // fetched again.
    MarkGroupsDirty(pages);
    lock.unlock();
  }
  return true;
}

bool SharedMemory::UploadInvalidPages() {
  std::vector<BitRun>& uploads = upload_page_ranges_;
  uploads.clear();
  Lock lock(GetGlobalCriticalMutex());
  for (const Range& range : merged_requests_) {
    valid().ForEachRun(PagesOf(range.start, range.length), false, [&](BitRun run) {
      // Ranges that are apart may still share a page.
      if (!uploads.empty() && run.first <= uploads.back().end()) {
        // Requests of 10 bytes at 0 and at 20 and of 0x1000 at 40 give page 0, page 0 and pages 0
        // to 1, which become one run of two pages.
        uploads.back().count = run.end() - uploads.back().first;
      } else {
        uploads.push_back(run);
      }
    });
  }
  lock.unlock();
  // UploadRanges has to call MakeRangeValid for what it uploads, as nothing here does.
  return uploads.empty() || UploadRanges(uploads);
}

bool SharedMemory::IsBacked(Range range) const {
  return !sparse_ || sparse_->allocated.AreAllSet(sparse_->UnitsOf(range));
}

bool SharedMemory::EnsureHostGpuMemoryAllocated(Range range) {
  if (!sparse_) return true;
  bool succeeded = true;
  // After a failure the remaining runs are skipped, but units allocated before it keep their bits,
  // so a retry asks just for the missing ones.
  sparse_->allocated.ForEachRun(sparse_->UnitsOf(range), false, [&](BitRun units) {
    succeeded = succeeded && AllocateSparseHostGpuMemoryRange(units.first, units.count);
    if (succeeded) sparse_->allocated.Set(units);
  });
  return succeeded;
}

// A derived class that turns on sparse memory has to override this, or requests for units without
// memory fail.
bool SharedMemory::AllocateSparseHostGpuMemoryRange(uint32_t, uint32_t) {
  return false;
}

// The state of pages.

void SharedMemory::MakeRangeValid(uint32_t start, uint32_t length, bool written_by_gpu) {
  const BitRun pages = PagesOf(start, length);
  if (pages.count == 0) return;
  const Lock lock(GetGlobalCriticalMutex());
  valid().Set(pages);
  ForEachBitWord(pages, [&](uint32_t index, uint64_t mask) {
    const uint64_t before = gpu_written_.word(index);
    const uint64_t after = written_by_gpu ? before | mask : before & ~mask;
    gpu_written_.set_word(index, after);
    // An upload that leaves this word unchanged needs no copy, since a snapshot carries over
    // GPU-written pages alone.
    if (after != before) dirty_groups_ |= GroupBitOf(index);
  });
  // Last, since a host that cannot watch any more reports all memory as written from in there.
  if (!physical_watch_) return;
  const Range watched = RangeOf(pages);
  memory_.WatchPhysicalRange(memory::PhysicalAddress{watched.start}, watched.length, true, false);
}

void SharedMemory::RangeWrittenByGpu(uint32_t start, uint32_t length) {
  const BitRun pages = PagesOf(start, length);
  if (pages.count == 0) return;
  FireWatches(pages, true);
  MakeRangeValid(start, length, true);
}

void SharedMemory::RangeWrittenElsewhere(uint32_t start, uint32_t length) {
  const Lock lock(GetGlobalCriticalMutex());
  RangeWrittenByGpu(start, length);
  const BitRun pages = PagesOf(start, length);
  // GPU-written but not valid is the state that BringRequestsHere looks for.
  valid().Clear(pages);
  MarkGroupsDirty(pages);
}

// To the ends of the first and last word of the bitmap. GPU-written pages cannot be uploaded again,
// so it stops before them.
BitRun SharedMemory::WidenUpToGpuWrittenPages(BitRun pages) const {
  // Say page 84 is written while pages 74 and 104 are GPU-written. In the word of pages 64 to 127,
  // bit 10 is the nearest below, so lzcnt is 53 and the run starts at 128 - 53 = 75. Bit 40 is the
  // nearest above, so it ends at 64 + 40 - 1 = 103. With no such bit both counts are 64, which
  // gives the word's own ends.
  const uint32_t first = pages.first, last = pages.end() - 1;
  const uint64_t below = gpu_written_.word(first / 64) & ~(~uint64_t{0} << first % 64);
  const uint64_t above = gpu_written_.word(last / 64) & (~uint64_t{1} << last % 64);
  return BitRun::FromTo(first / 64 * 64 + 64 - lzcnt(below), last / 64 * 64 + tzcnt(above) - 1);
}

// Returns the start and length of the pages it cleared, which can be more than was written. The
// written pages themselves lose their GPU-written bit too, so the next request uploads them.
std::pair<uint32_t, uint32_t> SharedMemory::MemoryInvalidationCallback(
    uint32_t physical_address_start, uint32_t length, bool exact_range) {
  BitRun pages = PagesOf(physical_address_start, length);
  if (pages.count == 0) return memory::kUnwatchAnything;
  const Lock lock(GetGlobalCriticalMutex());
  if (!exact_range) pages = WidenUpToGpuWrittenPages(pages);
  valid().Clear(pages);
  gpu_written_.Clear(pages);
  // Even where no page was GPU-written: the spare buffer may still call these pages valid.
  MarkGroupsDirty(pages);
  FireWatches(pages, false);
  const Range invalidated = RangeOf(pages);
  return {invalidated.start, invalidated.length};
}

// Fires no watches. A caller whose watchers must know has to fire them itself, as ShutdownCommon
// does.
void SharedMemory::InvalidateAllPages() {
  const Lock lock(GetGlobalCriticalMutex());
  for (PageBitmap& buffer : valid_buffers_) buffer.Clear(all_pages());
  gpu_written_.Clear(all_pages());
  dirty_groups_ = kAllGroups;
}

// Switches to the other bitmap, where dirty groups keep just the pages that are both valid and
// GPU-written. Uploaded pages in them are uploaded again when next requested. Other groups stay as
// the spare has them: clearing a page marks its group, so what the spare calls valid there has not
// been cleared since.
void SharedMemory::UpdateValidPageSnapshot() {
  const Lock lock(GetGlobalCriticalMutex());
  uint32_t groups = std::exchange(dirty_groups_, 0);
  if (groups == 0) return;
  if (std::popcount(groups) > kMostGroupsCopiedSingly) groups = kAllGroups;
  // Bound before the switch, after which valid() means the other bitmap.
  const PageBitmap& valid_before = valid();
  published_valid_ ^= 1;
  for (; groups; groups &= groups - 1) {
    const uint32_t first = tzcnt(groups) * kWordsPerGroup;
    // Larger pages need fewer words: with 16 KiB pages there are 512, so groups from 8 up copy
    // nothing.
    const uint32_t end = std::min(first + kWordsPerGroup, gpu_written_.word_count());
    for (uint32_t index = first; index < end; ++index) {
      valid().set_word(index, valid_before.word(index) & gpu_written_.word(index));
    }
  }
}

void SharedMemory::ClearCache() {
  const Lock lock(GetGlobalCriticalMutex());
  FireWatches(all_pages(), true);
  watches_.Clear();
  UpdateValidPageSnapshot();
}

void SharedMemory::PrepareForTraceDownload() {
  ReleaseTraceDownloadRanges();
  const Lock lock(GetGlobalCriticalMutex());
  PageBitmap uploaded(all_pages().count);
  for (uint32_t index = 0; index < uploaded.word_count(); ++index) {
    // Must be read before the next line removes the uploaded pages from valid().
    uploaded.set_word(index, valid().word(index) & ~gpu_written_.word(index));
    valid().set_word(index, valid().word(index) & gpu_written_.word(index));
  }
  dirty_groups_ = kAllGroups;  // The spare buffer still calls the uploaded pages valid.
  uploaded.ForEachRun(all_pages(), true, [&](BitRun pages) { FireWatches(pages, false); });
  gpu_written_.ForEachRun(all_pages(), true, [&](BitRun pages) {
    if (EnsureHostGpuMemoryAllocated(RangeOf(pages))) {
      trace_download_ranges_.push_back(RangeOf(pages));
    }
  });
}

// Watches.

SharedMemory::WatchHandle SharedMemory::WatchMemoryRange(uint32_t start, uint32_t length,
                                                         WatchCallback callback, void* context,
                                                         void* data, uint64_t argument) {
  const Range range = RangeOf(PagesOf(start, length));
  if (range.length == 0) return nullptr;
  const Lock lock(GetGlobalCriticalMutex());
  return watches_.Add({.callback = callback,
                       .context = context,
                       .data = data,
                       .argument = argument,
                       .address_first = range.start,
                       .address_last = range.last()});
}

// The handle must not have fired yet: firing recycles its record, which may belong to another
// watch by now.
void SharedMemory::UnwatchMemoryRange(WatchHandle handle) {
  const Lock lock(GetGlobalCriticalMutex());
  watches_.Remove(handle);
}

SharedMemory::GlobalWatchHandle SharedMemory::RegisterGlobalWatch(GlobalWatchCallback callback,
                                                                  void* context) {
  const Lock lock(GetGlobalCriticalMutex());
  // Held by pointer, so that a handle stays good when the container grows. Unlike range watches,
  // these stay registered after firing.
  return global_watches_.emplace_back(std::make_unique<GlobalWatch>(callback, context)).get();
}

// Not to be called from a global watch's callback, since FireWatches is iterating over this
// container then.
void SharedMemory::UnregisterGlobalWatch(GlobalWatchHandle handle) {
  const Lock lock(GetGlobalCriticalMutex());
  std::erase_if(global_watches_, [&](const auto& watch) { return watch.get() == handle; });
}

void SharedMemory::FireWatches(BitRun pages, bool invalidated_by_gpu) {
  const Range range = RangeOf(pages);
  const Lock lock(GetGlobalCriticalMutex());
  for (const auto& watch : global_watches_) {
    watch->callback(lock, watch->context, range.start, range.last(), invalidated_by_gpu);
  }
  watches_.Fire(lock, range.start, range.last(), invalidated_by_gpu);
}

// The caller holds the mutex.
void SharedMemory::MarkGroupsDirty(BitRun pages) {
  ForEachBitWord(pages, [&](uint32_t index, uint64_t) { dirty_groups_ |= GroupBitOf(index); });
}

}  // namespace orvane::graphics
