/*
 * Computes the checksum of a DXBC container: the block transform of MD5, but with a different
 * final padding. ComputeContainerChecksum skips the start of the container, passes the whole
 * 64-byte blocks to Update, then builds the last one or two blocks itself and gives them straight
 * to TransformBlock. The result is the raw state after that.
 */
#include <orvane/dxbc/checksum.h>

#include <dxbc.h>

#include <bit>
#include <cstring>

namespace orvane::graphics::dxbc {

namespace {

// floor(2^32 * |sin(i + 1)|), i in radians.
constexpr uint32_t kSines[64] = {
    0xD76AA478, 0xE8C7B756, 0x242070DB, 0xC1BDCEEE, 0xF57C0FAF, 0x4787C62A, 0xA8304613, 0xFD469501,
    0x698098D8, 0x8B44F7AF, 0xFFFF5BB1, 0x895CD7BE, 0x6B901122, 0xFD987193, 0xA679438E, 0x49B40821,
    0xF61E2562, 0xC040B340, 0x265E5A51, 0xE9B6C7AA, 0xD62F105D, 0x02441453, 0xD8A1E681, 0xE7D3FBC8,
    0x21E1CDE6, 0xC33707D6, 0xF4D50D87, 0x455A14ED, 0xA9E3E905, 0xFCEFA3F8, 0x676F02D9, 0x8D2A4C8A,
    0xFFFA3942, 0x8771F681, 0x6D9D6122, 0xFDE5380C, 0xA4BEEA44, 0x4BDECFA9, 0xF6BB4B60, 0xBEBFBC70,
    0x289B7EC6, 0xEAA127FA, 0xD4EF3085, 0x04881D05, 0xD9D4D039, 0xE6DB99E5, 0x1FA27CF8, 0xC4AC5665,
    0xF4292244, 0x432AFF97, 0xAB9423A7, 0xFC93A039, 0x655B59C3, 0x8F0CCC92, 0xFFEFF47D, 0x85845DD1,
    0x6FA87E4F, 0xFE2CE6E0, 0xA3014314, 0x4E0811A1, 0xF7537E82, 0xBD3AF235, 0x2AD7D2BB, 0xEB86D391};

constexpr int kRotations[4][4] = {
    {7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

}  // namespace

// The block may have any alignment, as it is copied into words first.
void ChecksumContext::TransformBlock(const uint8_t* block) {
  uint32_t words[16];
  std::memcpy(words, block, sizeof words);

  auto [a, b, c, d] = state_;
  // Much of the time that a big shader takes to write is spent here, waiting: each step needs the
  // `b` of the one before. So that comes last in every sum, with as few operations as there can be.
  const auto step = [&](int round, int i, int word, uint32_t early, uint32_t late) {
    // Must be computed before the shift below overwrites `a`, and `c` must take the old `b` before
    // the sum is added to it.
    const uint32_t sum = (a + words[word] + kSines[i] + early) + late;
    a = d;
    d = c;
    c = b;
    b += std::rotl(sum, kRotations[round][i % 4]);
  };
#pragma GCC unroll 16
  for (int i = 0; i < 16; ++i) step(0, i, i, 0, d ^ (b & (c ^ d)));
#pragma GCC unroll 16
  // MD5 joins the two halves with OR. They never have a bit in common, since one is masked by `d`
  // and the other by its inverse, so adding them separately gives the same sum and leaves only one
  // AND waiting for `b`.
  for (int i = 16; i < 32; ++i) step(1, i, (5 * i + 1) % 16, ~d & c, d & b);
#pragma GCC unroll 16
  for (int i = 32; i < 48; ++i) step(2, i, (3 * i + 5) % 16, 0, b ^ (c ^ d));
#pragma GCC unroll 16
  for (int i = 48; i < 64; ++i) step(3, i, (7 * i) % 16, 0, c ^ (b | ~d));

  state_[0] += a;
  state_[1] += b;
  state_[2] += c;
  state_[3] += d;
}

void ChecksumContext::Update(const uint8_t* data, uint32_t length) {
  // Bytes left in block_ by earlier calls, so it must be read before the count is advanced.
  uint32_t used = bit_count_low_ / 8 % 64;
  const uint64_t bits = (uint64_t{bit_count_high_} << 32 | bit_count_low_) + uint64_t{length} * 8;
  bit_count_low_ = static_cast<uint32_t>(bits);
  bit_count_high_ = static_cast<uint32_t>(bits >> 32);

  while (length) {
    // Whole blocks are hashed in place, but only when no earlier bytes are waiting in block_, as
    // those come first.
    if (!used && length >= 64) {
      TransformBlock(data);
      data += 64;
      length -= 64;
      continue;
    }
    block_[used++] = *data++;
    --length;
    if (used == 64) {
      TransformBlock(block_.data());
      used = 0;
    }
  }
}

// The size must be at least kChecksumStart, since the subtraction is unsigned. `out` is written
// last, so it may point into the container.
void ComputeContainerChecksum(const void* container, uint32_t size, uint8_t* out) {
  const auto* hashed = static_cast<const uint8_t*>(container) + ::dxbc::kChecksumStart;
  const uint32_t hashed_size = size - ::dxbc::kChecksumStart;
  const uint32_t bit_count = hashed_size * 8;
  const uint32_t last_word = bit_count >> 2 | 1;
  const uint32_t tail_size = hashed_size % 64;
  const uint8_t* tail = hashed + (hashed_size - tail_size);

  ChecksumContext context;
  context.Update(hashed, hashed_size - tail_size);

  uint8_t block[64] = {};
  if (tail_size < 56) {
    // The bit count comes before the tail, unlike in MD5.
    std::memcpy(block, &bit_count, 4);
    std::memcpy(block + 4, tail, tail_size);
    block[4 + tail_size] = 0x80;
  } else {
    // From 56 bytes on, the count, the tail, the 0x80 and the last word no longer fit in 64: 4 +
    // 55 + 1 + 4 is exactly full. The tail then gets its own block, and the count starts the next.
    std::memcpy(block, tail, tail_size);
    block[tail_size] = 0x80;
    context.TransformBlock(block);
    std::memset(block, 0, sizeof block);
    std::memcpy(block, &bit_count, 4);
  }
  std::memcpy(block + 60, &last_word, 4);
  context.TransformBlock(block);
  std::memcpy(out, context.state().data(), 16);
}

}  // namespace orvane::graphics::dxbc
