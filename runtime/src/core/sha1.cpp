/*
 * Computes SHA-1 digests of messages that arrive in pieces of any size. ProcessBytes cuts them
 * into blocks of 64 bytes for ProcessBlock, which mixes each into state_, and length_ tells both
 * the message size and how full pending_ is. GetDigest feeds the padding through the same path and
 * so ends the message: the object cannot take more of it afterwards.
 */
#include <orvane/core/endian.h>
#include <orvane/core/sha1.h>

#include <algorithm>
#include <bit>
#include <cstring>

namespace sha1 {

void SHA1::ProcessBlock(const uint8_t* block) {
  uint32_t words[80];
  for (int i = 0; i < 16; ++i) words[i] = orvane::LoadBigEndian<uint32_t>(block + 4 * i);
  for (int i = 16; i < 80; ++i) {
    words[i] = std::rotl(words[i - 3] ^ words[i - 8] ^ words[i - 14] ^ words[i - 16], 1);
  }

  auto [a, b, c, d, e] = state_;
  // Five rounds bring every variable back to its place, so nothing has to be moved.
  const auto twenty_rounds = [&](int first, uint32_t constant, auto mix) {
    const auto round = [&](uint32_t a, uint32_t& b, uint32_t c, uint32_t d, uint32_t& e, int i) {
      e += std::rotl(a, 5) + mix(b, c, d) + constant + words[i];
      b = std::rotl(b, 30);
    };
    for (int i = first; i < first + 20; i += 5) {
      round(a, b, c, d, e, i);
      round(e, a, b, c, d, i + 1);
      round(d, e, a, b, c, i + 2);
      round(c, d, e, a, b, i + 3);
      round(b, c, d, e, a, i + 4);
    }
  };
  // Takes the bits of y where x is set and those of z elsewhere.
  const auto choice = [](uint32_t x, uint32_t y, uint32_t z) { return z ^ (x & (y ^ z)); };
  const auto parity = [](uint32_t x, uint32_t y, uint32_t z) { return x ^ y ^ z; };
  const auto majority = [](uint32_t x, uint32_t y, uint32_t z) { return (x & y) | (z & (x | y)); };
  twenty_rounds(0, 0x5A827999, choice);
  twenty_rounds(20, 0x6ED9EBA1, parity);
  twenty_rounds(40, 0x8F1BBCDC, majority);
  twenty_rounds(60, 0xCA62C1D6, parity);

  state_[0] += a;
  state_[1] += b;
  state_[2] += c;
  state_[3] += d;
  state_[4] += e;
}

SHA1& SHA1::ProcessBytes(std::span<const uint8_t> bytes) {
  while (!bytes.empty()) {
    const size_t pending = length_ % pending_.size();
    // With nothing pending, whole blocks are hashed where they lie, without a copy.
    if (pending == 0 && bytes.size() >= pending_.size()) {
      ProcessBlock(bytes.data());
      length_ += pending_.size();
      bytes = bytes.subspan(pending_.size());
      continue;
    }
    const size_t count = std::min(bytes.size(), pending_.size() - pending);
    std::memcpy(pending_.data() + pending, bytes.data(), count);
    length_ += count;
    bytes = bytes.subspan(count);
    if (length_ % pending_.size() == 0) ProcessBlock(pending_.data());
  }
  return *this;
}

SHA1::Digest SHA1::GetDigest() {
  // Taken first, because the padding below also adds to length_.
  const uint64_t message_bits = length_ * 8;
  static constexpr uint8_t kPadding[64] = {0x80};
  // Pads until 8 bytes are left in a block: 3 bytes get 53 and reach 56, 55 get 1, and 56 get 64,
  // which is all of kPadding.
  ProcessBytes({kPadding, 1 + (119 - length_ % 64) % 64});
  uint8_t length[8];
  orvane::StoreBigEndian<uint64_t>(length, message_bits);
  ProcessBytes(length);

  Digest digest;
  for (size_t i = 0; i < state_.size(); ++i) {
    orvane::StoreBigEndian<uint32_t>(digest.data() + 4 * i, state_[i]);
  }
  return digest;
}

}  // namespace sha1
