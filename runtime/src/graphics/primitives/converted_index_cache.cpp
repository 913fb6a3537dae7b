/*
 * Keeps converted index buffers for reuse until the guest writes to the memory they came from. A
 * CacheLookup finds an entry or, on a miss, notes the key as in progress and watches its memory.
 * The caller then fills in the result, and the destructor stores it unless a write has touched the
 * source meanwhile. Invalidate finds the affected entries through buckets of 256 KiB of address
 * space. mutex_ guards the entries, the buckets and the key in progress.
 */
#include <orvane/graphics/primitives/converted_index_cache.h>

#include <orvane/core/cvar.h>
#include <orvane/system/memory.h>

#include <algorithm>

ORVANE_CVAR(int32_t, primitive_processor_cache_min_indices, 0, "GPU",
            "Minimum indices for primitive processor cache")
    .range(0, 1'000'000);

namespace orvane::graphics {
namespace {

constexpr uint32_t kMemorySize = memory::Memory::kPhysicalSize;
constexpr uint32_t kBucketSize = 0x40000;
constexpr BitRun kAllBuckets = {0, kMemorySize / kBucketSize};

// The length must not be 0, or the last address would come before the start. 8 bytes from 0x3FFFC
// end at 0x40003 and so touch buckets 0 and 1.
BitRun BucketsOf(uint32_t start, uint32_t length) {
  return BitRun::FromTo(start / kBucketSize, (start + length - 1) / kBucketSize);
}

bool IsWorthCaching(const ConvertedIndexKey& key) {
  const int32_t least = cvars::primitive_processor_cache_min_indices();
  // Even a limit of 0 refuses an empty buffer, for which BucketsOf has no answer.
  return least >= 0 && key.count >= std::max(static_cast<uint32_t>(least), 1u);
}

}  // namespace

size_t ConvertedIndexCache::Hash::operator()(const ConvertedIndexKey& key) const {
  // The other fields hardly ever differ for one buffer.
  return size_t{key.count} << 32 | key.base;
}

ConvertedIndexCache::CacheLookup::CacheLookup(ConvertedIndexCache& cache,
                                              const ConvertedIndexKey& key)
    : cache_(cache) {
  if (!IsWorthCaching(key)) return;
  {
    std::lock_guard guard(cache.mutex_);
    if (const auto found = cache.entries_.find(key); found != cache.entries_.end()) {
      result = found->second;
      return;
    }
    // Set before the watch, so that a write reported as soon as the watch exists finds the key.
    // There is room for one key, so lookups that miss must not overlap.
    cache.in_progress_ = key;
  }
  has_missed_ = true;
  cache.Watch(key);
}

ConvertedIndexCache::CacheLookup::~CacheLookup() {
  if (!has_missed_) return;
  std::lock_guard guard(cache_.mutex_);
  if (result && cache_.in_progress_) cache_.Store(*cache_.in_progress_, *result);
  cache_.in_progress_.reset();
}

ConvertedIndexCache::ConvertedIndexCache(memory::Memory& memory)
    : memory_(memory), buckets_(kAllBuckets.count), occupied_buckets_(kAllBuckets.count) {}

std::pair<uint32_t, uint32_t> ConvertedIndexCache::MemoryInvalidationCallbackThunk(
    void* context, uint32_t start, uint32_t length, bool exact_range) {
  return static_cast<ConvertedIndexCache*>(context)->Invalidate(start, length, exact_range);
}

void ConvertedIndexCache::Watch(const ConvertedIndexKey& key) {
  if (!memory_watch_) {
    memory_watch_ = memory_.AddPhysicalWatchCallback(MemoryInvalidationCallbackThunk, this);
  }
  memory_.WatchPhysicalRange(memory::PhysicalAddress{key.base}, key.size_bytes(), true, false);
}

// The caller holds mutex_. The key goes into every bucket that the buffer touches, so a write to
// any part of it is found.
void ConvertedIndexCache::Store(const ConvertedIndexKey& key, const ConvertedIndexEntry& entry) {
  entries_.emplace(key, entry);
  const BitRun buckets = BucketsOf(key.base, key.size_bytes());
  for (uint32_t i = buckets.first; i < buckets.end(); ++i) buckets_[i].push_back(key);
  occupied_buckets_.Set(buckets);
}

std::pair<uint32_t, uint32_t> ConvertedIndexCache::Invalidate(uint32_t start, uint32_t length,
                                                              bool exact_range) {
  if (length == 0 || start >= kMemorySize) return memory::kUnwatchAnything;
  // Cutting the length first keeps the sum from overflowing.
  uint32_t end = start + std::min(length, kMemorySize - start);
  if (!exact_range) {
    // Widens the range to whole buckets: 16 bytes at 0x41000 become 0x40000 to 0x80000.
    start -= start % kBucketSize;
    end = AlignUp(end, kBucketSize);
  }
  const auto is_touched = [&](const ConvertedIndexKey& key) {
    return key.base < end && key.base + key.size_bytes() > start;
  };

  std::lock_guard guard(mutex_);
  if (in_progress_ && is_touched(*in_progress_)) in_progress_.reset();
  const size_t count_before = entries_.size();
  occupied_buckets_.ForEachRun(BucketsOf(start, end - start), true, [&](BitRun buckets) {
    for (uint32_t i = buckets.first; i < buckets.end(); ++i) {
      // A buffer across two buckets may leave its key in the other one. That drops nothing wrongly:
      // an equal key has the same addresses.
      std::erase_if(buckets_[i], [&](const ConvertedIndexKey& key) {
        if (is_touched(key)) entries_.erase(key);
        return is_touched(key);
      });
      if (buckets_[i].empty()) occupied_buckets_.Clear({i, 1});
    }
  });
  // A leftover key may go without an entry behind it, so the number of entries tells whether
  // anything was really dropped.
  if (entries_.size() == count_before) return memory::kUnwatchAnything;
  return {start, end - start};
}

void ConvertedIndexCache::Clear() {
  std::lock_guard guard(mutex_);
  entries_.clear();
  occupied_buckets_.ForEachRun(kAllBuckets, true, [&](BitRun buckets) {
    for (uint32_t i = buckets.first; i < buckets.end(); ++i) buckets_[i].clear();
  });
  occupied_buckets_.Clear(kAllBuckets);
}

void ConvertedIndexCache::Shutdown() {
  Clear();
  if (memory_watch_) memory_.RemovePhysicalWatchCallback(std::exchange(memory_watch_, nullptr));
}

}  // namespace orvane::graphics
