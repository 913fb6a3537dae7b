/*
 * Reads the header fields of a packet and walks its chain of frames, from the first that begins
 * there, to find the length of one and whether it is the last.
 */
#include "xma_packet.h"

#include <orvane/core/bit_stream.h>

namespace orvane::audio {

XmaPacket::XmaPacket(const uint8_t* bytes)
    : bytes_(bytes), header_(LoadBigEndian<uint32_t>(bytes)) {}

std::optional<uint32_t> XmaPacket::first_frame() const {
  constexpr uint32_t kHighestOffset = 16320;
  const uint32_t first_frame_offset = header_ >> 11 & 0x7FFF;
  if (first_frame_offset > kHighestOffset) return std::nullopt;
  return kHeaderBits + first_frame_offset;
}

XmaPacket::FrameInfo XmaPacket::GetPacketFrameInfo(uint32_t position) const {
  uint32_t count = 0, index = 0, length = 0;
  BitStream stream(bytes(), first_frame().value_or(kBits));
  for (bool has_more = true; has_more && stream.BitsRemaining() >= kXmaFrameLengthBits;) {
    const auto next = static_cast<uint32_t>(stream.Peek(kXmaFrameLengthBits));
    if (next == 0 || next == kXmaNoFurtherFrame) break;
    // A position that is not exactly the start of a frame leaves the length at 0.
    if (stream.offset() == position) {
      index = count;
      length = next;
    }
    ++count;
    // A length counts its own 15 bits and the closing bit, so this stops right before the latter.
    stream.Advance(next - 1);
    has_more = stream.Read(1);
  }

  // A header that counts truly also knows of a frame whose length is split.
  const uint32_t frame_count = header_ >> 26, metadata = header_ >> 8 & 7;
  if (metadata == 1 && frame_count > count) {
    // With 2 whole frames found and 3 in the header, the split one gets index 2 and is the last.
    if (length == 0) index = count;
    count = frame_count;
  }
  return {length, count == 0 || index == count - 1};
}

}  // namespace orvane::audio
