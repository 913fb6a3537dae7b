// One bit for each page of some memory. One thread at a time changes it; others may read it
// meanwhile, and see each word as it was before or after.
#pragma once

#include <orvane/platform/bits.h>

#include <atomic>
#include <cstdint>
#include <vector>

namespace orvane::graphics {

class PageBitmap {
 public:
  // All clear.
  explicit PageBitmap(uint32_t bit_count) : words_(DivideRoundingUp(bit_count, 64u)) {}

  uint32_t word_count() const { return static_cast<uint32_t>(words_.size()); }
  uint64_t word(uint32_t index) const { return words_[index].load(std::memory_order_relaxed); }
  void set_word(uint32_t index, uint64_t bits) {
    words_[index].store(bits, std::memory_order_relaxed);
  }

  void Set(BitRun run) {
    ForEachBitWord(run,
                   [&](uint32_t index, uint64_t mask) { set_word(index, word(index) | mask); });
  }
  void Clear(BitRun run) {
    ForEachBitWord(run,
                   [&](uint32_t index, uint64_t mask) { set_word(index, word(index) & ~mask); });
  }
  bool IsAnySet(BitRun run) const { return Find(run.first, run.end(), true) < run.end(); }
  bool AreAllSet(BitRun run) const {
    uint64_t missing = 0;
    ForEachBitWord(run, [&](uint32_t index, uint64_t mask) { missing |= ~word(index) & mask; });
    return missing == 0;
  }

  // Calls the function with each longest run of bits of that value, from the lowest on. It may
  // change the bits of the run that it is given.
  template <typename Function>
  void ForEachRun(BitRun within, bool value, Function function) const {
    for (uint32_t first = Find(within.first, within.end(), value); first < within.end();) {
      const uint32_t end = Find(first, within.end(), !value);
      function(BitRun{first, end - first});
      first = Find(end, within.end(), value);
    }
  }

 private:
  // The end when there is no such bit before it.
  uint32_t Find(uint32_t from, uint32_t end, bool value) const {
    while (from < end) {
      const uint64_t bits = (value ? word(from / 64) : ~word(from / 64)) >> from % 64;
      if (bits) return from + tzcnt(bits) < end ? from + tzcnt(bits) : end;
      from = AlignUp(from + 1, 64u);
    }
    return end;
  }

  std::vector<std::atomic<uint64_t>> words_;
};

}  // namespace orvane::graphics
