/*
 * Writes the header, one program header for each segment, and then the segments' data in the same
 * order, with no gaps.
 */
#include <image_builder/elf_file.h>

#include <algorithm>

namespace orvane::image_builder {

Bytes BuildElf(uint32_t entry_point, const std::vector<ElfSegment>& segments) {
  constexpr uint32_t kHeaderSize = 52;
  constexpr uint32_t kProgramHeaderSize = 32;
  const auto count = static_cast<uint16_t>(segments.size());

  ByteWriter file;
  file.Big<uint32_t>(0x7F454C46).Big<uint32_t>(0x01020100).Zeros(8);
  file.Big<uint16_t>(2).Big<uint16_t>(20).Big<uint32_t>(1).Big<uint32_t>(entry_point);
  file.Big<uint32_t>(kHeaderSize).Big<uint32_t>(0).Big<uint32_t>(0).Big<uint16_t>(kHeaderSize);
  file.Big<uint16_t>(kProgramHeaderSize).Big<uint16_t>(count).Zeros(6);

  // The first data lies behind all the program headers, at 116 for two segments; each later one
  // follows the data before it.
  uint32_t data = kHeaderSize + kProgramHeaderSize * count;
  for (const ElfSegment& segment : segments) {
    const auto size = static_cast<uint32_t>(segment.data.size());
    file.Big<uint32_t>(segment.type).Big<uint32_t>(data);
    file.Big<uint32_t>(segment.address).Big<uint32_t>(segment.address).Big<uint32_t>(size);
    // Not less than the data, so a memory size left at 0 means just the data.
    file.Big<uint32_t>(std::max(size, segment.memory_size)).Big<uint32_t>(7);
    file.Big<uint32_t>(segment.alignment);
    data += size;
  }
  for (const ElfSegment& segment : segments) file.Append(segment.data);
  return file.Take();
}

}  // namespace orvane::image_builder
