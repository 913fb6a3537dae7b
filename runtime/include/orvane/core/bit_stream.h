// Fields of bits in big-endian order: the highest bit of each byte comes first.
#pragma once

#include <orvane/core/endian.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

namespace orvane {

// Reads from bytes that somebody else owns, and never past them: zeros follow the last one.
class BitStream {
 public:
  explicit BitStream(std::span<const uint8_t> bytes, uint64_t offset = 0) : bytes_(bytes) {
    SetOffset(offset);
  }

  uint64_t offset() const { return offset_; }
  uint64_t BitsRemaining() const { return bytes_.size() * 8 - offset_; }
  void SetOffset(uint64_t offset) { offset_ = std::min<uint64_t>(offset, bytes_.size() * 8); }
  void Advance(uint64_t count) { offset_ += std::min(count, BitsRemaining()); }

  // At most 57 bits.
  uint64_t Peek(uint32_t count) const {
    const std::span<const uint8_t> rest = bytes_.subspan(offset_ / 8);
    uint8_t window[8] = {};
    if (rest.size() >= sizeof window) [[likely]] {
      std::memcpy(window, rest.data(), sizeof window);
    } else {
      std::ranges::copy(rest, window);
    }
    return count ? LoadBigEndian<uint64_t>(window) << offset_ % 8 >> (64 - count) : 0;
  }
  uint64_t Read(uint32_t count) {
    const uint64_t value = Peek(count);
    Advance(count);
    return value;
  }

  // Each bit keeps its place within its byte; those before and after them there become 0. Gives the
  // number of bits before them.
  uint32_t Copy(uint8_t* destination, uint64_t count) {
    const auto lead = static_cast<uint32_t>(offset_ % 8);
    count = std::min(count, BitsRemaining());
    if (count == 0) return lead;
    const uint64_t size = (lead + count + 7) / 8;
    std::memcpy(destination, &bytes_[offset_ / 8], size);
    destination[0] &= 0xFF >> lead;
    destination[size - 1] &= 0xFF << (size * 8 - lead - count);
    Advance(count);
    return lead;
  }

 private:
  std::span<const uint8_t> bytes_;
  uint64_t offset_ = 0;
};

class BitWriter {
 public:
  uint64_t bit_count() const { return bit_count_; }
  // The last one is filled up with zeros.
  std::span<const uint8_t> bytes() const { return std::span(buffer_).first((bit_count_ + 7) / 8); }
  void Clear() { bit_count_ = 0; }

  // The low bits of the value, at most 57.
  void Write(uint64_t value, uint32_t count) {
    if (count == 0) return;
    const uint64_t byte = bit_count_ / 8, used = bit_count_ % 8;
    if (buffer_.size() < byte + 8) buffer_.resize(2 * byte + 8);
    const uint64_t earlier = used ? uint64_t{buffer_[byte]} << 56 : 0;
    StoreBigEndian<uint64_t>(&buffer_[byte], earlier | value << (64 - count) >> used);
    bit_count_ += count;
  }
  void Write(BitStream& source, uint64_t count) {
    for (; count > 56; count -= 56) Write(source.Read(56), 56);
    Write(source.Read(static_cast<uint32_t>(count)), static_cast<uint32_t>(count));
  }

 private:
  std::vector<uint8_t> buffer_;
  uint64_t bit_count_ = 0;
};

}  // namespace orvane
