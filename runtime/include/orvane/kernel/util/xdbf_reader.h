// A title's database: names, achievements and images, as the game's executable carries it. Reads
// from memory that somebody else keeps.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

namespace orvane::kernel::util {

class XdbfReader {
 public:
  static constexpr size_t kHeaderSize = 24;

  XdbfReader() = default;
  XdbfReader(const uint8_t* data, size_t size) {
    if (!data || size <= kHeaderSize || std::memcmp(data, "XDBF", 4) != 0) return;
    data_ = data;
    size_ = size;
  }

  bool is_valid() const { return data_ != nullptr; }

 private:
  const uint8_t* data_ = nullptr;
  size_t size_ = 0;
};

}  // namespace orvane::kernel::util
