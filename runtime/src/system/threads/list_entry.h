// Doubly linked lists in guest memory whose heads lie there, too. The caller holds the lock that
// protects the list.
#pragma once

#include <orvane/system/guest_records.h>
#include <orvane/system/memory.h>

#include <cstdint>

namespace orvane::system {

// With the head for its position, the entry becomes the last one.
inline void InsertBefore(const memory::Memory& memory, uint32_t position, uint32_t entry) {
  auto& next = *memory.TranslateVirtual<X_LIST_ENTRY>(position);
  const uint32_t previous = next.blink;
  *memory.TranslateVirtual<X_LIST_ENTRY>(entry) = {position, previous};
  memory.TranslateVirtual<X_LIST_ENTRY>(previous)->flink = entry;
  next.blink = entry;
}

inline void RemoveEntry(const memory::Memory& memory, uint32_t entry) {
  const X_LIST_ENTRY links = *memory.TranslateVirtual<X_LIST_ENTRY>(entry);
  memory.TranslateVirtual<X_LIST_ENTRY>(links.blink)->flink = links.flink;
  memory.TranslateVirtual<X_LIST_ENTRY>(links.flink)->blink = links.blink;
}

}  // namespace orvane::system
