#include "addresses.h"

#include <map>
#include <mutex>
#include <shared_mutex>

namespace compat::d3d12 {
namespace {

struct Buffers {
  std::shared_mutex lock;
  std::map<uint64_t, std::span<uint8_t>> by_end;  // The end is the last byte.
};

Buffers& buffers() {
  static Buffers& instance = *new Buffers;
  return instance;
}

uint64_t LastByte(std::span<uint8_t> memory) {
  return reinterpret_cast<uint64_t>(memory.data()) + memory.size() - 1;
}

}  // namespace

void AddBuffer(std::span<uint8_t> memory) {
  std::lock_guard guard(buffers().lock);
  buffers().by_end[LastByte(memory)] = memory;
}

void RemoveBuffer(std::span<uint8_t> memory) {
  std::lock_guard guard(buffers().lock);
  buffers().by_end.erase(LastByte(memory));
}

std::span<uint8_t> MemoryAt(uint64_t address) {
  std::shared_lock guard(buffers().lock);
  const auto found = buffers().by_end.lower_bound(address);
  if (found == buffers().by_end.end()) return {};
  const std::span<uint8_t> memory = found->second;
  const auto begin = reinterpret_cast<uint64_t>(memory.data());
  return address < begin ? std::span<uint8_t>() : memory.subspan(address - begin);
}

}  // namespace compat::d3d12
