// Reads values out of bytes that came from outside. Every access is checked: what does not lie
// wholly inside gives nothing. Offsets and lengths may be any 64-bit value.
#pragma once

#include <orvane/core/endian.h>

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <string_view>

namespace orvane {

class ByteReader {
 public:
  constexpr ByteReader() = default;
  constexpr explicit ByteReader(std::span<const uint8_t> bytes) : bytes_(bytes) {}
  ByteReader(const void* data, size_t size) : bytes_(static_cast<const uint8_t*>(data), size) {}

  constexpr size_t size() const { return bytes_.size(); }
  constexpr std::span<const uint8_t> bytes() const { return bytes_; }

  constexpr bool Holds(uint64_t offset, uint64_t length) const {
    return offset <= bytes_.size() && length <= bytes_.size() - offset;
  }

  // A record or value as it lies there, for records made of endian_store fields.
  template <typename T>
  std::optional<T> Read(uint64_t offset) const {
    static_assert(std::is_trivially_copyable_v<T>);
    if (!Holds(offset, sizeof(T))) return std::nullopt;
    T value;
    std::memcpy(&value, bytes_.data() + offset, sizeof value);
    return value;
  }
  template <typename T>
  std::optional<T> Big(uint64_t offset) const {
    const std::optional<T> value = Read<T>(offset);
    return value ? std::optional(ByteSwap(*value)) : std::nullopt;
  }
  template <typename T>
  std::optional<T> Little(uint64_t offset) const {
    return Read<T>(offset);
  }

  std::optional<std::span<const uint8_t>> Slice(uint64_t offset, uint64_t length) const {
    if (!Holds(offset, length)) return std::nullopt;
    return bytes_.subspan(offset, length);
  }
  // The text from the offset to its NUL, which must lie inside.
  std::optional<std::string_view> Text(uint64_t offset) const {
    if (offset >= bytes_.size()) return std::nullopt;
    const auto* start = bytes_.data() + offset;
    const void* end = std::memchr(start, 0, bytes_.size() - offset);
    if (!end) return std::nullopt;
    return std::string_view(reinterpret_cast<const char*>(start),
                            static_cast<size_t>(static_cast<const uint8_t*>(end) - start));
  }

 private:
  std::span<const uint8_t> bytes_;
};

}  // namespace orvane
