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
  const auto round = [&](uint32_t mix, uint32_t constant, uint32_t word) {
    const uint32_t next = std::rotl(a, 5) + mix + e + constant + word;
    e = d;
    d = c;
    c = std::rotl(b, 30);
    b = a;
    a = next;
  };
  for (int i = 0; i < 20; ++i) round(d ^ (b & (c ^ d)), 0x5A827999, words[i]);
  for (int i = 20; i < 40; ++i) round(b ^ c ^ d, 0x6ED9EBA1, words[i]);
  for (int i = 40; i < 60; ++i) round((b & c) | (d & (b | c)), 0x8F1BBCDC, words[i]);
  for (int i = 60; i < 80; ++i) round(b ^ c ^ d, 0xCA62C1D6, words[i]);

  state_[0] += a;
  state_[1] += b;
  state_[2] += c;
  state_[3] += d;
  state_[4] += e;
}

SHA1& SHA1::ProcessBytes(std::span<const uint8_t> bytes) {
  while (!bytes.empty()) {
    const size_t pending = length_ % pending_.size();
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
  const uint64_t message_bits = length_ * 8;
  static constexpr uint8_t kPadding[64] = {0x80};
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
