// SHA-1 digests, as executable images carry them. One object makes one digest.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace sha1 {

class SHA1 {
 public:
  using Digest = std::array<uint8_t, 20>;

  SHA1& ProcessBytes(std::span<const uint8_t> bytes);
  // Pads and closes the message: nothing may follow.
  Digest GetDigest();

  static Digest Of(std::span<const uint8_t> bytes) {
    return SHA1().ProcessBytes(bytes).GetDigest();
  }

 private:
  void ProcessBlock(const uint8_t* block);

  std::array<uint32_t, 5> state_{0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
  std::array<uint8_t, 64> pending_;
  uint64_t length_ = 0;  // bytes so far; those of the last, open block are pending
};

}  // namespace sha1
