// Puts a file together, value by value, in either byte order.
#pragma once

#include <orvane/core/endian.h>

#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>
#include <vector>

namespace orvane::image_builder {

using Bytes = std::vector<uint8_t>;

class ByteWriter {
 public:
  uint32_t size() const { return static_cast<uint32_t>(bytes_.size()); }
  Bytes Take() { return std::move(bytes_); }

  // The type must be named, as it cannot be deduced from the value: the width of a field is then
  // visible at the call.
  template <typename T>
  ByteWriter& Big(std::type_identity_t<T> value) {
    return Little<T>(ByteSwap(value));
  }
  template <typename T>
  ByteWriter& Little(std::type_identity_t<T> value) {
    // Copies the value as it lies in memory, so both byte orders count on a little-endian machine.
    const auto* raw = reinterpret_cast<const uint8_t*>(&value);
    return Append({raw, sizeof value});
  }
  ByteWriter& Append(std::span<const uint8_t> bytes) {
    bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
    return *this;
  }
  ByteWriter& Zeros(size_t count) {
    bytes_.resize(bytes_.size() + count);
    return *this;
  }
  ByteWriter& AlignTo(size_t alignment) {
    // The outer remainder turns a whole step into none: 20 bytes need 12 zeros to reach a multiple
    // of 16, and 32 need none.
    return Zeros((alignment - bytes_.size() % alignment) % alignment);
  }
  // The text in a field of that many bytes.
  ByteWriter& Text(std::string_view text, size_t field_size) {
    // A longer text is cut and a shorter one filled up with zeros; one that fills the field has no
    // closing zero.
    const size_t end = bytes_.size() + field_size;
    text = text.substr(0, field_size);
    bytes_.insert(bytes_.end(), text.begin(), text.end());
    bytes_.resize(end);
    return *this;
  }

 private:
  Bytes bytes_;
};

}  // namespace orvane::image_builder
