// Writes 32-bit big-endian PowerPC ELF executables. Their program headers follow the header at 52.
#pragma once

#include <image_builder/byte_writer.h>

#include <cstdint>
#include <vector>

namespace orvane::image_builder {

struct ElfSegment {
  uint32_t address;
  Bytes data;
  uint32_t memory_size = 0;  // when longer than the data
  uint32_t alignment = 0x1000;
  uint32_t type = 1;  // loadable
};

Bytes BuildElf(uint32_t entry_point, const std::vector<ElfSegment>& segments);

}  // namespace orvane::image_builder
