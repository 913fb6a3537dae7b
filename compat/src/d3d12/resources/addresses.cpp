/*
 * Finds the buffer that contains a given address. AddBuffer and RemoveBuffer keep a map ordered by
 * last byte, and BufferAt and MemoryAt search it through Find. Lookups share the lock, changes
 * take it alone.
 */
#include "addresses.h"

#include <map>
#include <mutex>
#include <shared_mutex>

#include "resource.h"

namespace compat::d3d12 {
namespace {

struct Buffers {
  std::shared_mutex lock;
  std::map<uint64_t, const Resource*> by_end;  // The end is the last byte.
};

Buffers& buffers() {
  static Buffers& instance = *new Buffers;
  return instance;
}

uint64_t FirstByte(const Resource& buffer) {
  return reinterpret_cast<uint64_t>(buffer.data());
}

uint64_t LastByte(const Resource& buffer) {
  return FirstByte(buffer) + buffer.size() - 1;
}

// With the lock held.
const Resource* Find(uint64_t address) {
  // The first buffer that ends at or after the address is the only candidate, as buffers do not
  // overlap. With buffers at 100-199 and 300-399, address 250 finds the second, whose first byte
  // rules it out.
  const auto found = buffers().by_end.lower_bound(address);
  if (found == buffers().by_end.end() || address < FirstByte(*found->second)) return nullptr;
  return found->second;
}

}  // namespace

void AddBuffer(const Resource& buffer) {
  std::lock_guard guard(buffers().lock);
  buffers().by_end[LastByte(buffer)] = &buffer;
}

void RemoveBuffer(const Resource& buffer) {
  std::lock_guard guard(buffers().lock);
  // The key is computed anew, so the buffer must still have the memory and size it was added with.
  buffers().by_end.erase(LastByte(buffer));
}

const Resource* BufferAt(uint64_t address) {
  std::shared_lock guard(buffers().lock);
  return Find(address);
}

std::span<uint8_t> MemoryAt(uint64_t address) {
  std::shared_lock guard(buffers().lock);
  const Resource* buffer = Find(address);
  if (!buffer) return {};
  return std::span(buffer->data(), buffer->size()).subspan(address - FirstByte(*buffer));
}

}  // namespace compat::d3d12
