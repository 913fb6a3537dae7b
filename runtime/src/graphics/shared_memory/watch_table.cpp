/*
 * Finds the watches that a write touches by sorting them into buckets of addresses. A range has
 * one node in each bucket it spans, linked both into that bucket's list and into the range's own.
 * Fire walks the buckets of a write and removes what it hits, and the records go back to pools for
 * Add to reuse. Nothing here locks, so callers hold the mutex.
 */
#include <orvane/graphics/shared_memory/watch_table.h>

namespace orvane::graphics {

template <typename Record>
Record* WatchTable::Pool<Record>::Take(const Record& value) {
  if (free.empty()) {
    // Records come back while a write fault is handled, which is no place to allocate.
    if (free.capacity() <= records.size()) free.reserve(2 * records.size() + 1);
    return &records.emplace_back(value);
  }
  Record* const record = free.back();
  free.pop_back();
  *record = value;
  return record;
}

WatchTable::WatchRange* WatchTable::Add(const WatchRange& description) {
  WatchRange* const range = ranges_.Take(description);
  for (uint32_t bucket = range->address_first >> kBucketSizeLog2;
       bucket <= range->address_last >> kBucketSizeLog2; ++bucket) {
    WatchNode*& head = buckets_[bucket];
    WatchNode* const node = nodes_.Take({.range = range,
                                         .next_of_range = range->first_node,
                                         .next_in_bucket = head,
                                         .link_to_this = &head});
    // link_to_this is the address of whichever pointer leads to a node, the head or its
    // predecessor's, so Remove can unlink without walking the list.
    if (head) head->link_to_this = &node->next_in_bucket;
    head = node;
    range->first_node = node;
  }
  return range;
}

void WatchTable::Remove(WatchRange* range) {
  for (WatchNode* node = range->first_node; node; node = node->next_of_range) {
    *node->link_to_this = node->next_in_bucket;
    if (node->next_in_bucket) node->next_in_bucket->link_to_this = node->link_to_this;
    nodes_.free.push_back(node);
  }
  ranges_.free.push_back(range);
}

void WatchTable::Fire(const Lock& lock, uint32_t address_first, uint32_t address_last,
                      bool invalidated_by_gpu) {
  for (uint32_t bucket = address_first >> kBucketSizeLog2;
       bucket <= address_last >> kBucketSizeLog2; ++bucket) {
    for (WatchNode* node = buckets_[bucket]; node;) {
      WatchRange* const range = node->range;
      // Step on before Remove recycles the node. The next one belongs to another range, so a
      // callback must not remove other watches.
      node = node->next_in_bucket;
      if (range->address_last < address_first || range->address_first > address_last) continue;
      range->callback(lock, range->context, range->data, range->argument, invalidated_by_gpu);
      Remove(range);
    }
  }
}

// Handles given out before are dangling afterwards.
void WatchTable::Clear() {
  buckets_ = {};
  ranges_ = {};
  nodes_ = {};
}

}  // namespace orvane::graphics
