// A row of commands, each a small function with the values it needs. They are called in their
// order, as often as wanted.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <new>
#include <span>
#include <type_traits>
#include <vector>

namespace compat::d3d12 {

template <typename Target>
class CommandStream {
 public:
  // A function of the target. What it holds is only copied, never destroyed.
  template <typename Command>
  void Add(const Command& command) {
    static_assert(std::is_trivially_copyable_v<Command>);
    Entry* entry = new (Take(sizeof(Entry) + sizeof(Command))) Entry;
    entry->run = [](const void* values, Target& target) {
      (*static_cast<const Command*>(values))(target);
    };
    std::memcpy(static_cast<void*>(entry + 1), static_cast<const void*>(&command), sizeof(Command));
    *last_ = entry;
    last_ = &entry->next;
  }

  // A copy that lives as long as the commands.
  template <typename T>
  std::span<const T> Keep(const T* values, size_t count) {
    static_assert(std::is_trivially_copyable_v<T>);
    auto* copy = static_cast<T*>(Take(count * sizeof(T)));
    if (count) std::memcpy(static_cast<void*>(copy), values, count * sizeof(T));
    return {copy, count};
  }

  void Run(Target& target) const {
    for (const Entry* entry = first_; entry; entry = entry->next) entry->run(entry + 1, target);
  }

  void Clear() {
    first_ = nullptr;
    last_ = &first_;
    block_ = 0;
    used_ = 0;
  }

 private:
  struct alignas(16) Entry {
    void (*run)(const void* values, Target& target) = nullptr;
    Entry* next = nullptr;
  };

  struct Block {
    std::unique_ptr<std::byte[]> memory;
    size_t size;
  };

  void* Take(size_t size) {
    constexpr size_t kBlockSize = 64 * 1024;
    size = (size + 15) & ~size_t{15};
    while (block_ < blocks_.size() && blocks_[block_].size - used_ < size) {
      ++block_;
      used_ = 0;
    }
    if (block_ == blocks_.size()) {
      const size_t block_size = std::max(size, kBlockSize);
      blocks_.push_back({std::make_unique<std::byte[]>(block_size), block_size});
      used_ = 0;
    }
    void* const taken = blocks_[block_].memory.get() + used_;
    used_ += size;
    return taken;
  }

  Entry* first_ = nullptr;
  Entry** last_ = &first_;
  std::vector<Block> blocks_;
  size_t block_ = 0;
  size_t used_ = 0;
};

}  // namespace compat::d3d12
