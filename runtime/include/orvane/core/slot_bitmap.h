// Numbers that any thread may take and give back, without a lock.
#pragma once

#include <array>
#include <atomic>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace orvane {

template <size_t kCount>
class SlotBitmap {
  static_assert(kCount % 64 == 0);

 public:
  // The lowest that is free.
  std::optional<size_t> Acquire() {
    for (size_t i = 0; i < taken_.size(); ++i) {
      for (uint64_t word = taken_[i]; ~word;) {
        const int bit = std::countr_one(word);
        if (taken_[i].compare_exchange_weak(word, word | uint64_t{1} << bit)) return 64 * i + bit;
      }
    }
    return std::nullopt;
  }
  void Release(size_t index) { taken_[index / 64] &= ~(uint64_t{1} << index % 64); }

 private:
  std::array<std::atomic<uint64_t>, kCount / 64> taken_{};
};

}  // namespace orvane
