// The headers of the PE image that an executable file holds, as it lies in guest memory.
#pragma once

#include <orvane/core/byte_reader.h>

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace orvane::runtime {

struct PeSectionHeader {
  static constexpr uint32_t kExecutable = 0x20000000;
  static constexpr uint32_t kWritable = 0x80000000;

  std::string name;
  uint32_t virtual_size;
  uint32_t virtual_address;  // from the image's base
  uint32_t raw_size;
  uint32_t raw_address;
  uint32_t characteristics;
};

struct PeHeaders {
  std::vector<PeSectionHeader> sections;
  uint32_t exception_directory_rva;
  uint32_t exception_directory_size;
};

// Nothing when the image is not one for the console or its headers reach past its end.
std::optional<PeHeaders> DecodePeHeaders(const ByteReader& image);

}  // namespace orvane::runtime
