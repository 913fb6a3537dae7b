/*
 * Cuts single frames out of a stream's packets and wraps them for XmaFrameDecoder. The constructor
 * takes the position from the context record, TakeFrame moves it on, and StorePosition writes it
 * back. FindValidBuffer and then CheckReadOffset have to succeed before TakeFrame, which reads the
 * packet at the read offset without checking either. A buffer that is used up loses its valid
 * flag, and the other becomes current, with the read offset just after its first header.
 */
#include "xma_input.h"

#include <orvane/core/bit_stream.h>
#include <orvane/core/log.h>

#include <algorithm>

#include "xma_frame_decoder.h"

namespace orvane::audio {

XmaInput::XmaInput(uint32_t id, const memory::Memory& memory, const XMA_CONTEXT_DATA& data)
    : id_(id),
      memory_(memory),
      buffers_{{{data.input_buffer_0_address, data.input_buffer_0_packet_count,
                 data.input_buffer_0_valid != 0},
                {data.input_buffer_1_address, data.input_buffer_1_packet_count,
                 data.input_buffer_1_valid != 0}}},
      current_(data.current_input_buffer),
      read_offset_(data.input_buffer_read_offset) {
  for (const uint32_t number : {0, 1}) {
    Buffer& buffer = buffers_[number];
    // A frame may reach into the first packet of a buffer that claims to have none.
    const uint32_t size = std::max(buffer.packet_count, 1u) * XmaPacket::kSize;
    if (!buffer.is_valid || IsInPhysicalMemory(buffer.address, size)) continue;
    log::Error(log::apu_category(),
               "XmaContext {}: Input buffer {} at {:08X} runs past the end of memory", id_, number,
               buffer.address);
    buffer.is_valid = false;
    // Both may fail in turn: if buffer 0 is current and bad, 1 becomes current, and if that is bad
    // too, the choice goes back to 0 with neither valid.
    if (number == current_) SwitchBuffer();
  }
}

void XmaInput::StorePosition(XMA_CONTEXT_DATA& data) const {
  data.input_buffer_read_offset = read_offset_;
  data.current_input_buffer = current_;
  data.input_buffer_0_valid = buffers_[0].is_valid;
  data.input_buffer_1_valid = buffers_[1].is_valid;
}

bool XmaInput::FindValidBuffer() {
  if (!has_buffer()) return false;
  if (!current().is_valid) SwitchBuffer();
  return true;
}

bool XmaInput::CheckReadOffset() {
  // An offset inside the first header, such as 0, becomes 32. A buffer of no packets then fails
  // whatever the offset is.
  read_offset_ = std::max(read_offset_, XmaPacket::kHeaderBits);
  if (read_offset_ < current().packet_count * XmaPacket::kBits) return true;
  log::Error(log::apu_category(), "XmaContext {}: Invalid packet index. Input read offset: {}", id_,
             read_offset_);
  return false;
}

XmaInput::Taken XmaInput::TakeFrame() {
  const uint32_t index = read_offset_ / XmaPacket::kBits;
  const XmaPacket packet = PacketAt(current(), index);
  if (packet.skip_count() == XmaPacket::kSkipAll) {
    if (!FindNextFrameOffset(index + 1)) EndBuffer();
    return {Result::kForeignPacket};
  }
  // A skip count of 0 leads to the very next packet, one of 2 leads from packet 4 to packet 7.
  const uint32_t next_index = index + packet.skip_count() + 1;
  if (!packet.first_frame()) {
    MoveToPacket(next_index);
    return {Result::kNoFirstFrame};
  }
  // An offset in the tail of an earlier frame moves up to the first frame that begins here.
  const uint32_t position = std::max(read_offset_ % XmaPacket::kBits, *packet.first_frame());
  read_offset_ = index * XmaPacket::kBits + position;

  const uint32_t available = XmaPacket::kBits - position;
  auto [length, is_last] = packet.GetPacketFrameInfo(position);
  std::span<const uint8_t> frame_data = packet.frame_data();
  // With 5 bits left in the packet, the 15 bits of a length are split: it comes out as 0 here and
  // is read again from both packets joined.
  if (length == 0 || length > available) {
    const std::optional<XmaPacket> next = GetNextPacket(next_index);
    // Without a next packet, an unknown length ends the buffer, while a known one stalls with the
    // read offset still on the frame.
    if (!next && length == 0) {
      EndBuffer();
      return {Result::kCutLength};
    }
    if (next) frame_data = Join(packet, *next);
    if (length == 0)
      length = BitStream(frame_data, position - XmaPacket::kHeaderBits).Peek(kXmaFrameLengthBits);
    if (!next || length == kXmaNoFurtherFrame) return {Result::kStalled};
  }
  if (length == 0) {
    log::Error(log::apu_category(), "XmaContext {}: There are no bits to copy!", id_);
    EndBuffer();
    return {Result::kNoLength};
  }

  // The cut below works from `position` and `frame_data`, so the read offset can move first. That
  // way a frame that proves too long is passed as well.
  if (is_last || length >= available) {
    MoveToPacket(next_index);
  } else {
    read_offset_ += length;
  }
  const std::span<const uint8_t> frame = CutFrame(frame_data, position, length);
  return {frame.empty() ? Result::kTooLong : Result::kFrame, frame};
}

std::span<const uint8_t> XmaInput::Join(const XmaPacket& first, const XmaPacket& second) {
  // The second header is left out, so that a frame across both packets is one unbroken run of
  // bits.
  std::ranges::copy(second.frame_data(),
                    std::ranges::copy(first.frame_data(), packet_assembly_.begin()).out);
  return packet_assembly_;
}

std::span<const uint8_t> XmaInput::CutFrame(std::span<const uint8_t> frame_data, uint32_t position,
                                            uint32_t length) {
  BitStream stream(frame_data, position - XmaPacket::kHeaderBits);
  if (length > stream.BitsRemaining()) return {};
  const uint32_t lead = stream.Copy(&frame_packet_[1], length);
  // For 10 bits from position 35, `lead` is 3 and the header is 3 << 5 | 3 << 2, or 0x6C. The
  // whole packet then has 1 + 2 bytes.
  frame_packet_[0] = XmaFrameDecoder::PacketHeader(lead, length);
  return std::span(frame_packet_).first(1 + (lead + length + 7) / 8);
}

// Packets

XmaPacket XmaInput::PacketAt(const Buffer& buffer, uint32_t index) const {
  return XmaPacket(memory_.TranslatePhysical(memory::PhysicalAddress{buffer.address}) +
                   index * XmaPacket::kSize);
}

std::optional<XmaPacket> XmaInput::GetNextPacket(uint32_t index) const {
  if (index < buffers_[current_].packet_count) return PacketAt(buffers_[current_], index);
  const Buffer& other = buffers_[1 - current_];
  if (!other.is_valid) return std::nullopt;
  // However far the index lies past the end, the stream goes on with the other buffer's first
  // packet.
  if (other.address != 0) return PacketAt(other, 0);
  log::Error(log::apu_category(), "XmaContext {}: Buffer marked valid but has null pointer!", id_);
  return std::nullopt;
}

bool XmaInput::FindNextFrameOffset(uint32_t index) {
  // Tries the packets one after another without regard to skip counts. The read offset stays as it
  // was when none has a frame.
  for (; index < current().packet_count; ++index) {
    if (const std::optional<uint32_t> first = PacketAt(current(), index).first_frame()) {
      read_offset_ = index * XmaPacket::kBits + *first;
      return true;
    }
  }
  return false;
}

void XmaInput::MoveToPacket(uint32_t index) {
  if (FindNextFrameOffset(index)) return;
  EndBuffer();
  // The other buffer is current by now. If no frame begins in it, it ends too.
  if (current().is_valid && !FindNextFrameOffset(0)) EndBuffer();
}

void XmaInput::SwitchBuffer() {
  current_ = 1 - current_;
  read_offset_ = XmaPacket::kHeaderBits;
}

void XmaInput::EndBuffer() {
  // This has to come before the switch, after which `current()` is the other buffer.
  current().is_valid = false;
  SwitchBuffer();
}

}  // namespace orvane::audio
