#include "xma_input.h"

#include <orvane/core/bit_stream.h>
#include <orvane/core/log.h>

#include <algorithm>

#include "xma_frame_decoder.h"

namespace orvane::audio {

XmaInput::XmaInput(uint32_t id, const memory::Memory& memory, XMA_CONTEXT_DATA& data)
    : id_(id), memory_(memory), data_(data) {
  for (const uint32_t number : {0, 1}) {
    const Buffer buffer = BufferAt(number);
    // A frame may reach into the first packet of a buffer that claims to have none.
    const uint32_t size = std::max(buffer.packet_count, 1u) * XmaPacket::kSize;
    if (!buffer.is_valid || IsInPhysicalMemory(buffer.address, size)) continue;
    log::Error(log::apu_category(),
               "XmaContext {}: Input buffer {} at {:08X} runs past the end of memory", id_, number,
               buffer.address);
    number == data_.current_input_buffer ? EndBuffer() : Invalidate(number);
  }
}

bool XmaInput::FindValidBuffer() {
  if (!data_.has_input()) return false;
  if (!current().is_valid) SwitchBuffer();
  return true;
}

bool XmaInput::CheckReadOffset() {
  const uint32_t offset =
      std::max<uint32_t>(data_.input_buffer_read_offset, XmaPacket::kHeaderBits);
  data_.input_buffer_read_offset = offset;
  if (offset < current().packet_count * XmaPacket::kBits) return true;
  log::Error(log::apu_category(), "XmaContext {}: Invalid packet index. Input read offset: {}", id_,
             offset);
  return false;
}

std::span<const uint8_t> XmaInput::TakeFrame() {
  const uint32_t index = data_.input_buffer_read_offset / XmaPacket::kBits;
  const XmaPacket packet = PacketAt(current(), index);
  if (packet.skip_count() == XmaPacket::kSkipAll) {
    if (!FindNextFrameOffset(index + 1)) EndBuffer();
    return {};
  }
  const uint32_t next_index = index + packet.skip_count() + 1;
  if (!packet.first_frame()) {
    MoveToPacket(next_index);
    return {};
  }
  const uint32_t position =
      std::max(data_.input_buffer_read_offset % XmaPacket::kBits, *packet.first_frame());
  data_.input_buffer_read_offset = index * XmaPacket::kBits + position;

  const uint32_t available = XmaPacket::kBits - position;
  auto [length, is_last] = packet.GetPacketFrameInfo(position);
  std::span<const uint8_t> frame_data = packet.frame_data();
  if (length == 0 || length > available) {
    const std::optional<XmaPacket> next = GetNextPacket(next_index);
    if (!next && length == 0) {
      EndBuffer();
      return {};
    }
    if (next) frame_data = Join(packet, *next);
    if (length == 0)
      length = BitStream(frame_data, position - XmaPacket::kHeaderBits).Peek(kXmaFrameLengthBits);
    if (!next || length == kXmaNoFurtherFrame) {
      data_.decode_status = kXmaStalled;
      is_stalled_ = true;
      return {};
    }
  }
  if (length == 0) {
    log::Error(log::apu_category(), "XmaContext {}: There are no bits to copy!", id_);
    EndBuffer();
    return {};
  }

  if (is_last || length >= available) {
    MoveToPacket(next_index);
  } else {
    data_.input_buffer_read_offset += length;
  }
  return CutFrame(frame_data, position, length);
}

std::span<const uint8_t> XmaInput::Join(const XmaPacket& first, const XmaPacket& second) {
  std::ranges::copy(second.frame_data(),
                    std::ranges::copy(first.frame_data(), packet_assembly_.begin()).out);
  return packet_assembly_;
}

std::span<const uint8_t> XmaInput::CutFrame(std::span<const uint8_t> frame_data, uint32_t position,
                                            uint32_t length) {
  BitStream stream(frame_data, position - XmaPacket::kHeaderBits);
  if (length > stream.BitsRemaining()) return {};
  const uint32_t lead = stream.Copy(&frame_packet_[1], length);
  frame_packet_[0] = XmaFrameDecoder::PacketHeader(lead, length);
  return std::span(frame_packet_).first(1 + (lead + length + 7) / 8);
}

// Packets

XmaPacket XmaInput::PacketAt(const Buffer& buffer, uint32_t index) const {
  return XmaPacket(memory_.TranslatePhysical(memory::PhysicalAddress{buffer.address}) +
                   index * XmaPacket::kSize);
}

std::optional<XmaPacket> XmaInput::GetNextPacket(uint32_t index) const {
  if (index < current().packet_count) return PacketAt(current(), index);
  const Buffer other = BufferAt(!data_.current_input_buffer);
  if (!other.is_valid) return std::nullopt;
  if (other.address != 0) return PacketAt(other, 0);
  log::Error(log::apu_category(), "XmaContext {}: Buffer marked valid but has null pointer!", id_);
  return std::nullopt;
}

bool XmaInput::FindNextFrameOffset(uint32_t index) {
  for (const Buffer buffer = current(); index < buffer.packet_count; ++index) {
    if (const std::optional<uint32_t> first = PacketAt(buffer, index).first_frame()) {
      data_.input_buffer_read_offset = index * XmaPacket::kBits + *first;
      return true;
    }
  }
  return false;
}

void XmaInput::MoveToPacket(uint32_t index) {
  if (FindNextFrameOffset(index)) return;
  EndBuffer();
  if (current().is_valid && !FindNextFrameOffset(0)) EndBuffer();
}

// Buffers

XmaInput::Buffer XmaInput::BufferAt(uint32_t number) const {
  if (number == 0)
    return {data_.input_buffer_0_address, data_.input_buffer_0_packet_count,
            data_.input_buffer_0_valid != 0};
  return {data_.input_buffer_1_address, data_.input_buffer_1_packet_count,
          data_.input_buffer_1_valid != 0};
}

void XmaInput::Invalidate(uint32_t number) {
  if (number == 0) {
    data_.input_buffer_0_valid = 0;
  } else {
    data_.input_buffer_1_valid = 0;
  }
}

void XmaInput::SwitchBuffer() {
  data_.current_input_buffer = !data_.current_input_buffer;
  data_.input_buffer_read_offset = XmaPacket::kHeaderBits;
}

void XmaInput::EndBuffer() {
  Invalidate(data_.current_input_buffer);
  SwitchBuffer();
}

}  // namespace orvane::audio
