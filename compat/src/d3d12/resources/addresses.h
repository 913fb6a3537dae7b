// Buffers by their addresses. A buffer's address on the device is simply that of its memory.
#pragma once

#include <cstdint>
#include <span>

namespace compat::d3d12 {

class Resource;

void AddBuffer(const Resource& buffer);
void RemoveBuffer(const Resource& buffer);

// Null when there is none.
const Resource* BufferAt(uint64_t address);

// From the address to the end of its buffer; empty when there is none.
std::span<uint8_t> MemoryAt(uint64_t address);

}  // namespace compat::d3d12
