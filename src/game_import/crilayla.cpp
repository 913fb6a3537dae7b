/*
 * Decompresses a CRILAYLA entry that is held whole in memory. The header is checked first and
 * gives the sizes by which the rest is cut into the coded stream and the 256 plain bytes. The
 * plain bytes go to the front of the output, and the stream fills the remainder from back to
 * front. The bit reader does not fail by itself: it hands out zeros and remembers that it ran out,
 * and the decoder turns that into a refusal.
 */
#include "game_import/crilayla.h"

#include <orvane/core/byte_reader.h>

#include <algorithm>
#include <array>

namespace veyra {
namespace {

constexpr std::array<char, 8> kMagic = {'C', 'R', 'I', 'L', 'A', 'Y', 'L', 'A'};

struct Header {
  std::array<char, 8> magic;
  uint32_t coded_size;
  uint32_t stream_size;
};
static_assert(sizeof(Header) == kCrilaylaHeaderSize);

constexpr size_t kPlainSize = 256;
constexpr uint32_t kLargestCodedSize = 0x7FFFFF00;
// An 8-bit length field adds at most 255 bytes for one byte of stream, and no other code is
// denser, so a larger claim must be false.
constexpr uint64_t kMostBytesPerStreamByte = 255;
constexpr uint32_t kDistanceBits = 13;
constexpr size_t kShortestDistance = 3;
constexpr size_t kShortestLength = 3;
constexpr uint32_t kLengthFieldBits[] = {2, 3, 5, 8};  // the last one repeats

// Bytes go from the last to the first and their bits from the lowest; a field begins with its
// highest. Zeros follow the end.
class BackwardBits {
 public:
  explicit BackwardBits(std::span<const uint8_t> bytes) : bytes_(bytes) {}

  bool has_run_out() const { return has_run_out_; }

  uint32_t Read(uint32_t count) {
    // The unread bits are the lowest held_count_ ones. Spent bits stay above them and are masked
    // off at the return.
    for (; held_count_ < count; held_count_ += 8) held_ = held_ << 8 | Mirror(NextByte());
    held_count_ -= count;
    return held_ >> held_count_ & ((1u << count) - 1);
  }

 private:
  // Swaps halves, then pairs, then neighbours, so that the lowest bit comes to the front: 0x04
  // becomes 0x20.
  static uint32_t Mirror(uint32_t byte) {
    byte = (byte & 0x0F) << 4 | byte >> 4;
    byte = (byte & 0x33) << 2 | (byte >> 2 & 0x33);
    return (byte & 0x55) << 1 | (byte >> 1 & 0x55);
  }

  uint8_t NextByte() {
    if (bytes_.empty()) {
      has_run_out_ = true;
      return 0;
    }
    const uint8_t byte = bytes_.back();
    bytes_ = bytes_.first(bytes_.size() - 1);
    return byte;
  }

  std::span<const uint8_t> bytes_;
  uint32_t held_ = 0;
  uint32_t held_count_ = 0;
  bool has_run_out_ = false;
};

// A field with all bits set says that another follows.
size_t ReadLength(BackwardBits& bits) {
  // The bits 11 000 give 3 + 3 + 0 = 6. Past the end of the stream the fields are zero, which ends
  // the loop.
  size_t length = kShortestLength;
  for (size_t field = 0;; field = std::min(field + 1, std::size(kLengthFieldBits) - 1)) {
    const uint32_t value = bits.Read(kLengthFieldBits[field]);
    length += value;
    if (value != (1u << kLengthFieldBits[field]) - 1) return length;
  }
}

bool Decode(BackwardBits bits, std::span<uint8_t> output) {
  size_t missing = output.size();
  while (missing > 0 && !bits.has_run_out()) {
    if (bits.Read(1) == 0) {
      output[--missing] = static_cast<uint8_t>(bits.Read(8));
      continue;
    }
    const size_t distance = bits.Read(kDistanceBits) + kShortestDistance;
    const size_t length = ReadLength(bits);
    // The first test keeps the write inside the output, the second keeps the read within what is
    // already written. With 3 bytes written, the shortest distance, 3, is also the longest.
    if (length > missing || distance > output.size() - missing) return false;
    // Byte by byte, for it may repeat what it has just written.
    for (const size_t end = missing - length; missing > end; --missing) {
      output[missing - 1] = output[missing - 1 + distance];
    }
  }
  // A stream that ends with the very bit needed last has not run out.
  return !bits.has_run_out();
}

}  // namespace

std::optional<uint64_t> ReadCrilaylaSize(std::span<const uint8_t> stored) {
  const std::optional<Header> header = orvane::ByteReader(stored).Read<Header>(0);
  if (!header || header->magic != kMagic) return std::nullopt;
  // Added in 64 bits, for a coded size near the top of 32 bits would wrap.
  return uint64_t{kPlainSize} + header->coded_size;
}

bool HasCrilaylaMagic(std::span<const uint8_t> stored) {
  return orvane::ByteReader(stored).Read<std::array<char, 8>>(0) == kMagic;
}

std::optional<std::vector<uint8_t>> DecompressCrilayla(std::span<const uint8_t> stored) {
  const orvane::ByteReader reader(stored);
  const std::optional<Header> header = reader.Read<Header>(0);
  if (!header || header->magic != kMagic) return std::nullopt;
  const auto body = reader.Slice(sizeof(Header), header->stream_size + kPlainSize);
  // A size that the stream cannot reach is refused before it costs memory.
  if (!body || header->coded_size > kLargestCodedSize ||
      header->coded_size > kMostBytesPerStreamByte * header->stream_size) {
    return std::nullopt;
  }
  std::vector<uint8_t> output(kPlainSize + header->coded_size);
  std::ranges::copy(body->last(kPlainSize), output.begin());
  const BackwardBits bits(body->first(header->stream_size));
  if (!Decode(bits, std::span(output).subspan(kPlainSize))) return std::nullopt;
  return output;
}

}  // namespace veyra
