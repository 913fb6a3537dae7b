// XMA input: packets of 2,048 bytes, each a header and frames. A frame begins with its length, ends
// with a bit that says whether another begins in the same packet, and may go on after the header of
// the stream's next packet. Positions count bits from the start of the packet.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace orvane::audio {

inline constexpr uint32_t kXmaFrameLengthBits = 15;
inline constexpr uint32_t kXmaNoFurtherFrame = 0x7FFF;  // in the place of a length

class XmaPacket {
 public:
  static constexpr uint32_t kSize = 2048;
  static constexpr uint32_t kBits = kSize * 8;
  static constexpr uint32_t kHeaderSize = 4;
  static constexpr uint32_t kHeaderBits = kHeaderSize * 8;
  static constexpr uint32_t kSkipAll = 255;  // a skip count: nothing in this packet is decoded

  struct FrameInfo {
    // 0 when no frame is known to begin there, as when its length lies partly in the next packet.
    uint32_t length = 0;
    bool is_last = true;
  };

  explicit XmaPacket(const uint8_t* bytes);

  std::span<const uint8_t> bytes() const { return {bytes_, kSize}; }
  std::span<const uint8_t> frame_data() const { return bytes().subspan(kHeaderSize); }

  // How many packets of other streams follow.
  uint32_t skip_count() const { return header_ & 0xFF; }
  // None when no frame begins in this packet.
  std::optional<uint32_t> first_frame() const;
  FrameInfo GetPacketFrameInfo(uint32_t position) const;

 private:
  const uint8_t* bytes_;
  uint32_t header_;  // as it was once: the game may write the buffer at any time
};

}  // namespace orvane::audio
