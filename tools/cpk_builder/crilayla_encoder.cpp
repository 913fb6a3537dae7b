// The format runs from the end of the content to its start, so the encoder reverses the content,
// matches as any LZ encoder does, and reverses the stream.
#include <algorithm>
#include <stdexcept>
#include <unordered_map>

#include "cpk_builder/cpk_builder.h"

namespace orvane::cpk_builder {
namespace {

constexpr size_t kPlainSize = 256;
constexpr size_t kShortestMatch = 3;
constexpr size_t kNearest = 3;
constexpr int kDistanceBits = 13;
// A distance is stored less 3, so 13 bits reach from 3 to 8194.
constexpr size_t kFarthest = kNearest + (1 << kDistanceBits) - 1;

class Stream {
 public:
  // The highest bit of the value goes first, into the lowest free bit of the last byte: a 1 in one
  // bit and then a 2 in two bits make 0x03.
  void Put(size_t value, int bits) {
    while (bits-- > 0) {
      if (count_ % 8 == 0) bytes_.push_back(0);
      bytes_.back() |= static_cast<uint8_t>((value >> bits & 1) << count_++ % 8);
    }
  }
  void PutLength(size_t length) {
    size_t rest = length - kShortestMatch;
    // Groups of 2, 3, 5 and then 8 bits add up, and a full one says that another follows. Length
    // 12 leaves 9: a full 3, then 6. Length 6 leaves 3, which needs a group of 0 to end it.
    for (int bits = 2;; bits = bits == 2 ? 3 : bits == 3 ? 5 : 8) {
      const size_t largest = (size_t{1} << bits) - 1;
      Put(std::min(rest, largest), bits);
      if (rest < largest) return;
      rest -= largest;
    }
  }
  Bytes Reversed() const { return {bytes_.rbegin(), bytes_.rend()}; }

 private:
  Bytes bytes_;
  size_t count_ = 0;
};

Bytes Encode(const Bytes& text) {
  const auto triple = [&](size_t at) { return text[at] << 16 | text[at + 1] << 8 | text[at + 2]; };
  std::unordered_map<int, size_t> last_seen;
  Stream stream;
  for (size_t at = 0, indexed = 0; at < text.size();) {
    // Only places at least 3 back are indexed, so the distance below cannot wrap. A later place
    // replaces an earlier one with the same three bytes.
    for (; indexed + kNearest <= at; ++indexed) last_seen[triple(indexed)] = indexed;
    const auto match =
        at + kShortestMatch <= text.size() ? last_seen.find(triple(at)) : last_seen.end();
    if (match == last_seen.end() || at - match->second > kFarthest) {
      stream.Put(0, 1);
      stream.Put(text[at++], 8);
      continue;
    }
    // The match may run into the bytes it produces: ten equal bytes become three literals and a
    // match of 7 at distance 3.
    size_t length = kShortestMatch;
    while (at + length < text.size() && text[at + length] == text[match->second + length]) ++length;
    stream.Put(1, 1);
    stream.Put(at - match->second - kNearest, kDistanceBits);
    stream.PutLength(length);
    at += length;
  }
  return stream.Reversed();
}

}  // namespace

Bytes CompressCrilayla(std::span<const uint8_t> content) {
  if (content.size() < kPlainSize) throw std::invalid_argument("Too short to be compressed");
  const std::span<const uint8_t> rest = content.subspan(kPlainSize);
  const Bytes stream = Encode({rest.rbegin(), rest.rend()});
  image_builder::ByteWriter out;
  out.Text("CRILAYLA", 8).Little<uint32_t>(static_cast<uint32_t>(rest.size()));
  out.Little<uint32_t>(static_cast<uint32_t>(stream.size()));
  return out.Append(stream).Append(content.first(kPlainSize)).Take();
}

}  // namespace orvane::cpk_builder
