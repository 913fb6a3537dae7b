// The shared memory's one-shot watches, found by address. Used under the global critical region.
// Once it has grown to its working size it allocates nothing.
#pragma once

#include <orvane/ppc/global_region.h>

#include <array>
#include <cstdint>
#include <deque>
#include <mutex>
#include <vector>

namespace orvane::graphics {

class WatchTable {
 public:
  using Lock = std::unique_lock<runtime::GlobalCriticalMutex>;
  using Callback = void (*)(const Lock& lock, void* context, void* data, uint64_t argument,
                            bool invalidated_by_gpu);
  struct WatchNode;
  struct WatchRange {
    Callback callback;
    void* context;
    void* data;
    uint64_t argument;
    uint32_t address_first;
    uint32_t address_last;
    WatchNode* first_node = nullptr;
  };
  // A range has one in each bucket that it touches.
  struct WatchNode {
    WatchRange* range;
    WatchNode* next_of_range;
    WatchNode* next_in_bucket;
    WatchNode** link_to_this;  // The bucket's head, or in the node before.
  };

  // The record stays where it is until it fires or is removed.
  WatchRange* Add(const WatchRange& range);
  void Remove(WatchRange* range);
  // Calls and removes those that overlap the addresses.
  void Fire(const Lock& lock, uint32_t address_first, uint32_t address_last,
            bool invalidated_by_gpu);
  // Forgets them all and gives their memory back.
  void Clear();

 private:
  static constexpr uint32_t kBucketSizeLog2 = 22;
  static constexpr uint32_t kBucketCount = 128;

  template <typename Record>
  struct Pool {
    Record* Take(const Record& value);

    std::deque<Record> records;
    std::vector<Record*> free;
  };

  std::array<WatchNode*, kBucketCount> buckets_{};
  Pool<WatchRange> ranges_;
  Pool<WatchNode> nodes_;
};

}  // namespace orvane::graphics
