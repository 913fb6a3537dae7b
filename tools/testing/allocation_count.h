// For benchmarks: replaces operator new by one that counts, for each thread. One source of a
// program includes it.
#pragma once

#include <cstdint>
#include <cstdlib>

namespace orvane::testing {
inline thread_local int64_t allocation_count = 0;
}

[[gnu::noinline]] void* operator new(size_t size) {
  ++orvane::testing::allocation_count;
  return std::malloc(size);
}
[[gnu::noinline]] void operator delete(void* block) noexcept {
  std::free(block);
}
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept {
  std::free(block);
}
