// The host's end of a doubly linked list whose entries lie in guest memory. An entry starts with
// two links: the next entry and, at +4, the previous one, which is 0 for the first. The caller
// holds the lock that protects the list.
#pragma once

#include <orvane/core/endian.h>
#include <orvane/system/memory.h>

#include <cstdint>

namespace orvane::system {

class GuestList {
 public:
  // What an empty list has for its first entry, and the last entry for its next.
  static constexpr uint32_t kEnd = 0xE0FE0FFF;

  explicit GuestList(memory::Memory* memory) : memory_(memory) {}

  bool HasEntries() const { return head_ != kEnd; }
  // Whether the entry is in a list, as far as its links tell.
  bool IsQueued(uint32_t entry) const {
    const Links& links = LinksOf(entry);
    return links.next != 0 || links.previous != 0 || entry == head_;
  }

  // At the front.
  void Insert(uint32_t entry) {
    LinksOf(entry) = {.next = head_, .previous = 0};
    if (IsEntry(head_)) LinksOf(head_).previous = entry;
    head_ = entry;
  }

  void Remove(uint32_t entry) {
    Links& links = LinksOf(entry);
    const uint32_t next = links.next;
    const uint32_t previous = entry == head_ ? 0 : links.previous.get();
    if (entry == head_) {
      head_ = next;
    } else if (previous != 0) {
      LinksOf(previous).next = next;
    }
    if (IsEntry(next)) LinksOf(next).previous = previous;
    links = {};
  }

  // The first entry, or kEnd.
  uint32_t TakeFirst() {
    const uint32_t first = head_;
    if (HasEntries()) Remove(first);
    return first;
  }

 private:
  struct Links {
    be_u32 next;
    be_u32 previous;
  };
  Links& LinksOf(uint32_t entry) const { return *memory_->TranslateVirtual<Links>(entry); }
  static bool IsEntry(uint32_t address) { return address != kEnd && address != 0; }

  memory::Memory* memory_;
  uint32_t head_ = kEnd;
};

}  // namespace orvane::system
