// Buffers by their addresses. A buffer's address on the device is simply that of its memory.
#pragma once

#include <cstdint>
#include <span>

namespace compat::d3d12 {

void AddBuffer(std::span<uint8_t> memory);
void RemoveBuffer(std::span<uint8_t> memory);

// From the address to the end of its buffer; empty when there is none.
std::span<uint8_t> MemoryAt(uint64_t address);

}  // namespace compat::d3d12
