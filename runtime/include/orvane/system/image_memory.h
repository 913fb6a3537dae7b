// The guest memory of one image, given back when this object goes. It takes only addresses that
// nothing else holds in either of the two image heaps: both show the same memory, and the tables of
// host functions lie in it, which no file may overwrite.
#pragma once

#include <orvane/system/heap.h>

#include <cstdint>
#include <span>
#include <vector>

namespace orvane::memory {
class Memory;
}

namespace orvane::runtime {

class ImageMemory {
 public:
  explicit ImageMemory(memory::Memory* memory) : memory_(memory) {}
  ~ImageMemory() { Release(); }
  ImageMemory(const ImageMemory&) = delete;
  ImageMemory& operator=(const ImageMemory&) = delete;

  // Adds a block of readable, writable and zeroed memory that starts at a page of its heap.
  bool Allocate(uint32_t address, uint64_t size);
  // The range may reach over several blocks.
  bool Protect(uint32_t address, uint32_t size, memory::MemoryProtect protect);
  void Release();

  // Blocks that follow each other in memory do so on the host.
  std::span<uint8_t> Bytes(uint32_t address, uint64_t size) const;

 private:
  struct Block {
    uint32_t address;
    uint32_t size;
  };

  memory::Memory* memory_;
  std::vector<Block> blocks_;
};

}  // namespace orvane::runtime
