#include <image_builder/lzx_encoder.h>

#include <algorithm>
#include <array>
#include <bit>
#include <stdexcept>

namespace orvane::image_builder {
namespace {

constexpr uint32_t kFrameSize = 0x8000;       // the bit stream is aligned after each
constexpr uint32_t kMaxBlockSize = 0xFF8000;  // whole frames within a 24-bit length
constexpr uint32_t kMinMatch = 3;
constexpr uint32_t kMaxMatch = 257;
constexpr uint32_t kLengthSymbols = 249;

// Bits go into little-endian 16-bit words, the highest bit first.
class BitWriter {
 public:
  void Put(uint32_t value, uint32_t count) {
    while (count--) {
      word_ = static_cast<uint16_t>(word_ << 1 | (value >> count & 1));
      if (++used_ == 16) {
        bytes_.Little<uint16_t>(word_);
        used_ = 0;
      }
    }
  }
  void Align() {
    if (used_) Put(0, 16 - used_);
  }
  Bytes Take() { return bytes_.Take(); }

 private:
  ByteWriter bytes_;
  uint16_t word_ = 0;
  uint32_t used_ = 0;
};

// A complete prefix code whose lengths differ by at most one bit: the first symbols are the short
// ones.
class FlatCode {
 public:
  explicit FlatCode(uint32_t symbols)
      : long_bits_(std::bit_width(symbols - 1)), short_symbols_((1u << long_bits_) - symbols) {}

  uint32_t LengthOf(uint32_t symbol) const { return long_bits_ - (symbol < short_symbols_); }
  void Put(BitWriter& out, uint32_t symbol) const {
    out.Put(symbol < short_symbols_ ? symbol : symbol + short_symbols_, LengthOf(symbol));
  }

  // Code lengths are sent as differences to the block before, modulo 17. At most two occur here,
  // and each gets a code of one bit.
  void PutLengths(BitWriter& out, uint32_t first, uint32_t last, bool is_first_block) const {
    const uint32_t difference = is_first_block ? 17 - long_bits_ : 0;
    for (uint32_t i = 0; i < 20; ++i) out.Put(i == difference || i == difference + 1, 4);
    for (uint32_t symbol = first; symbol < last; ++symbol) {
      out.Put(is_first_block && symbol < short_symbols_, 1);
    }
  }

 private:
  uint32_t long_bits_;
  uint32_t short_symbols_;
};

// Distances are sent as a slot and the distance's offset in it.
uint32_t SlotBits(uint32_t slot) {
  if (slot < 4) return 0;
  return slot < 36 ? slot / 2 - 1 : 17;
}
uint32_t SlotCount(uint32_t window_size) {
  static constexpr uint32_t kCounts[] = {30, 32, 34, 36, 38, 42, 50};
  if (!std::has_single_bit(window_size) || window_size < 1u << 15 || window_size > 1u << 21) {
    throw std::invalid_argument("LZX windows have 2^15 to 2^21 bytes");
  }
  return kCounts[std::countr_zero(window_size) - 15];
}

struct Match {
  uint32_t length = 0;
  uint32_t distance = 0;
};

// Finds earlier places that begin with the same three bytes through chains of equal hashes.
class MatchFinder {
 public:
  MatchFinder(std::span<const uint8_t> bytes, uint32_t max_distance)
      : bytes_(bytes), max_distance_(max_distance), previous_(bytes.size(), kNone) {
    latest_.fill(kNone);
  }

  void Add(uint32_t position) {
    if (position + kMinMatch > bytes_.size()) return;
    uint32_t& latest = latest_[HashAt(position)];
    previous_[position] = latest;
    latest = position;
  }
  Match Find(uint32_t position, uint32_t max_length) const {
    Match best;
    if (max_length < kMinMatch) return best;
    uint32_t candidate = latest_[HashAt(position)];
    for (int tries = 32; tries > 0 && candidate != kNone; --tries) {
      if (position - candidate > max_distance_) break;
      uint32_t length = 0;
      while (length < max_length && bytes_[candidate + length] == bytes_[position + length]) {
        ++length;
      }
      if (length > best.length) best = {length, position - candidate};
      if (length == max_length) break;
      candidate = previous_[candidate];
    }
    return best;
  }

 private:
  static constexpr uint32_t kNone = ~0u;

  uint32_t HashAt(uint32_t position) const {
    const uint8_t* at = bytes_.data() + position;
    return ((at[0] << 16 | at[1] << 8 | at[2]) * 0x9E3779B1u) >> 16;
  }

  std::span<const uint8_t> bytes_;
  uint32_t max_distance_;
  std::vector<uint32_t> previous_;
  std::array<uint32_t, 0x10000> latest_;
};

}  // namespace

Bytes CompressLzx(std::span<const uint8_t> data, uint32_t window_size,
                  std::span<const uint8_t> reference) {
  const FlatCode main_code(256 + 8 * SlotCount(window_size));
  const FlatCode length_code(kLengthSymbols);
  Bytes all(reference.begin(), reference.end());
  all.insert(all.end(), data.begin(), data.end());
  MatchFinder finder(all, window_size - 3);
  const auto start = static_cast<uint32_t>(reference.size());
  const auto end = static_cast<uint32_t>(all.size());
  uint32_t position = 0;
  while (position < start) finder.Add(position++);

  BitWriter out;
  out.Put(0, 1);  // no translation of x86 calls
  uint32_t block_end = position;
  while (position < end) {
    if (position == block_end) {
      const uint32_t size = std::min(end - position, kMaxBlockSize);
      const bool is_first = position == start;
      out.Put(1, 3);  // a block with Huffman codes and no aligned offsets
      out.Put(size, 24);
      main_code.PutLengths(out, 0, 256, is_first);
      main_code.PutLengths(out, 256, 256 + 8 * SlotCount(window_size), is_first);
      length_code.PutLengths(out, 0, kLengthSymbols, is_first);
      block_end += size;
    }

    const uint32_t frame_end =
        std::min(end, position + kFrameSize - (position - start) % kFrameSize);
    const Match match = finder.Find(position, std::min(frame_end - position, kMaxMatch));
    uint32_t length = 1;
    if (match.length >= kMinMatch) {
      length = match.length;
      uint32_t offset = match.distance + 2;  // 0 to 2 would repeat an earlier distance
      uint32_t slot = 0;
      while (offset >= 1u << SlotBits(slot)) offset -= 1u << SlotBits(slot++);
      const uint32_t short_length = std::min(length - 2, 7u);
      main_code.Put(out, 256 + slot * 8 + short_length);
      if (short_length == 7) length_code.Put(out, length - 9);
      out.Put(offset, SlotBits(slot));
    } else {
      main_code.Put(out, all[position]);
    }
    while (length--) finder.Add(position++);
    if (position == frame_end) out.Align();
  }
  return out.Take();
}

}  // namespace orvane::image_builder
