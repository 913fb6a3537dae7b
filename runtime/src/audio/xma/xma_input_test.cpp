/*
 * Runs TakeFrame once for each of its results, on packets written by hand into the first input
 * buffer, and checks where the read offset ends up and whether a valid buffer is left.
 */
#include "xma_input.h"

#include <gtest/gtest.h>
#include <orvane/core/log.h>

#include <algorithm>

#include "audio/testing/xma_runtime.h"
#include "testing/captured_log.h"

namespace orvane::audio {
namespace {

class XmaInputTest : public ::testing::Test, protected testing::XmaRuntime {};

TEST_F(XmaInputTest, SaysWhyThereIsNoFrame) {
  using enum XmaInput::Result;
  // `kLastBits` leaves 5 bits in the packet, too few for the 15 of a length.
  constexpr uint32_t kStart = XmaPacket::kHeaderBits, kLastBits = XmaPacket::kBits - 5;
  constexpr uint32_t kFirstFrameAtStart = 0;
  // The header 0x000000FF has a skip count of 255, and 0x03FFF800 has all 15 bits of the
  // first-frame field set, which is above the highest offset. A length of 0x7FFE, or 32,766 bits,
  // exceeds the 32,704 that two packets hold without their headers.
  const struct {
    int line;
    uint32_t packet_count, header, frame_length, read_offset;
    XmaInput::Result result;
    uint32_t next_offset;
    bool has_buffer;
  } kCases[] = {
      {__LINE__, 2, kFirstFrameAtStart, 1000, kStart, kFrame, XmaPacket::kBits + kStart, true},
      {__LINE__, 2, 0x000000FF, 1000, kStart, kForeignPacket, XmaPacket::kBits + kStart, true},
      {__LINE__, 2, 0x03FFF800, 1000, kStart, kNoFirstFrame, XmaPacket::kBits + kStart, true},
      {__LINE__, 1, kFirstFrameAtStart, 1000, kLastBits, kCutLength, kStart, false},
      {__LINE__, 2, kFirstFrameAtStart, 0, kStart, kNoLength, kStart, false},
      {__LINE__, 2, kFirstFrameAtStart, 0x7FFE, kStart, kTooLong, XmaPacket::kBits + kStart, true},
      {__LINE__, 1, kFirstFrameAtStart, 0x7000, kStart, kStalled, kStart, true},
  };
  const testing::CapturedLog quiet(log::apu_category(), LogLevel::kCritical);
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.line);
    uint8_t* const packets = Physical(kInput[0]);
    // The second packet stays all zero, so its first frame counts as beginning right after its
    // header. That is where the cases that move on to it end up.
    std::fill_n(packets, 2 * XmaPacket::kSize, 0);
    StoreBigEndian<uint32_t>(packets, c.header);
    // Moves the 15 bits of the length to the top of the word, where the frame begins.
    StoreBigEndian<uint32_t>(packets + XmaPacket::kHeaderSize, c.frame_length << 17);
    XMA_CONTEXT_DATA data = Describe(3, false, 31);
    data.input_buffer_0_packet_count = c.packet_count;
    data.input_buffer_0_valid = 1;
    data.input_buffer_read_offset = c.read_offset;

    XmaInput input(0, memory(), data);
    const auto [result, frame] = input.TakeFrame();
    EXPECT_EQ(result, c.result);
    EXPECT_EQ(frame.empty(), c.result != kFrame);
    EXPECT_EQ(input.read_offset(), c.next_offset);
    EXPECT_EQ(input.has_buffer(), c.has_buffer);
  }
}

}  // namespace
}  // namespace orvane::audio
