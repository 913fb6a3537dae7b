// The checksum in a shader container's header: the compression of MD5 over everything after it,
// with a padding of its own.
#pragma once

#include <array>
#include <cstdint>

namespace orvane::graphics::dxbc {

class ChecksumContext {
 public:
  void Update(const uint8_t* data, uint32_t length);
  // Takes one block of 64 bytes into the state.
  void TransformBlock(const uint8_t* block);

  const std::array<uint32_t, 4>& state() const { return state_; }

 private:
  uint32_t bit_count_low_ = 0;
  uint32_t bit_count_high_ = 0;
  std::array<uint32_t, 4> state_ = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
  std::array<uint8_t, 64> block_{};
};

// `size` is the size of the whole container in bytes, at least 20. The 16 bytes at `out` may be the
// container's own checksum field: it takes no part.
void ComputeContainerChecksum(const void* container, uint32_t size, uint8_t* out);

}  // namespace orvane::graphics::dxbc
