// One bit for each page of some memory. One thread at a time changes it; others may read it
// meanwhile, and see each word as it was before or after.
#pragma once

#include <orvane/platform/bits.h>

#include <atomic>
#include <cstdint>
#include <vector>

namespace orvane {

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
  bool IsAnySet(BitRun run) const { return FindFirst(run.first, run.end(), true) < run.end(); }
  bool AreAllSet(BitRun run) const {
    uint64_t missing = 0;
    ForEachBitWord(run, [&](uint32_t index, uint64_t mask) { missing |= ~word(index) & mask; });
    return missing == 0;
  }

  // The first bit of that value; the end when there is none.
  uint32_t FindFirst(uint32_t begin, uint32_t end, bool value) const {
    while (begin < end) {
      const uint64_t bits = WordOf(begin, value) >> begin % 64;
      if (bits) return begin + tzcnt(bits) < end ? begin + tzcnt(bits) : end;
      begin = AlignUp(begin + 1, 64u);
    }
    return end;
  }
  // Past the last bit of that value; the beginning when there is none.
  uint32_t FindEnd(uint32_t begin, uint32_t end, bool value) const {
    while (begin < end) {
      const uint32_t last = end - 1;
      const uint64_t bits = WordOf(last, value) << (63 - last % 64);
      if (bits) return end - lzcnt(bits) > begin ? end - lzcnt(bits) : begin;
      end = last / 64 * 64;
    }
    return begin;
  }

  // Calls the function with each longest run of bits of that value, from the lowest on. It may
  // change the bits of the run that it is given.
  template <typename Function>
  void ForEachRun(BitRun within, bool value, Function function) const {
    for (uint32_t first = FindFirst(within.first, within.end(), value); first < within.end();) {
      const uint32_t end = FindFirst(first, within.end(), !value);
      function(BitRun{first, end - first});
      first = FindFirst(end, within.end(), value);
    }
  }

 private:
  // With the bits of that value set.
  uint64_t WordOf(uint32_t bit, bool value) const {
    return value ? word(bit / 64) : ~word(bit / 64);
  }

  std::vector<std::atomic<uint64_t>> words_;
};

}  // namespace orvane
