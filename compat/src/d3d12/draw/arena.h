// Memory that is taken piece by piece and given back all at once.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace compat::d3d12 {

class Arena {
 public:
  // Not initialised, and aligned for vectors. Nothing in it is destroyed.
  template <typename T>
  T* Take(size_t count) {
    static_assert(std::is_trivially_destructible_v<T>);
    const size_t size = (count * sizeof(T) + kAlignment - 1) & ~(kAlignment - 1);
    if (size > static_cast<size_t>(end_ - next_)) TakeBlock(size);
    auto* taken = reinterpret_cast<T*>(next_);
    next_ += size;
    return taken;
  }

  void Clear() {
    block_ = 0;
    next_ = end_ = nullptr;
  }

 private:
  static constexpr size_t kAlignment = 32;
  static constexpr size_t kBlockSize = 1 << 20;

  struct Block {
    std::unique_ptr<uint8_t[]> memory;
    size_t size;
  };

  void TakeBlock(size_t size) {
    while (block_ < blocks_.size() && blocks_[block_].size < size + kAlignment) ++block_;
    if (block_ == blocks_.size()) {
      const size_t block_size = std::max(kBlockSize, size + kAlignment);
      blocks_.push_back({std::make_unique_for_overwrite<uint8_t[]>(block_size), block_size});
    }
    const Block& block = blocks_[block_++];
    const auto start = reinterpret_cast<uintptr_t>(block.memory.get());
    next_ = reinterpret_cast<uint8_t*>((start + kAlignment - 1) & ~(kAlignment - 1));
    end_ = block.memory.get() + block.size;
  }

  std::vector<Block> blocks_;
  size_t block_ = 0;  // The next to be used.
  uint8_t* next_ = nullptr;
  uint8_t* end_ = nullptr;
};

}  // namespace compat::d3d12
