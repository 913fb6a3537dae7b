// Blocks of guest memory with results that the game has been given. It never says when it is done
// with them, so they stay for as long as there is room, and the oldest go first. Any thread. What
// is left at the end goes with guest memory.
#pragma once

#include <orvane/platform/bits.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/memory.h>

#include <cstdint>
#include <deque>
#include <mutex>

namespace orvane::kernel::xam {

class RetiredResults {
 public:
  static constexpr uint32_t kMaxBytes = 32 << 20;  // counted in whole pages

  explicit RetiredResults(memory::Memory* memory) : memory_(memory) {}

  // Takes over a block from SystemAlloc.
  void Add(uint32_t address, uint32_t size) {
    const std::lock_guard region(runtime::GetGlobalCriticalMutex());
    blocks_.push_back({address, AlignUp(size, kPageSize)});
    total_bytes_ += blocks_.back().size;
    for (; total_bytes_ > kMaxBytes; blocks_.pop_front()) {
      memory_->SystemFree(blocks_.front().address);
      total_bytes_ -= blocks_.front().size;
    }
  }

 private:
  static constexpr uint32_t kPageSize = 0x1000;
  struct Block {
    uint32_t address;
    uint32_t size;
  };

  memory::Memory* const memory_;
  std::deque<Block> blocks_;
  uint64_t total_bytes_ = 0;
};

}  // namespace orvane::kernel::xam
