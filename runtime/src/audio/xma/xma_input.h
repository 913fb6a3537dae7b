// The way of a stream through its two input buffers, frame by frame, for the time of one pass. It
// moves the read offset, the current buffer and the valid bits of the record's copy.
#pragma once

#include <orvane/audio/xma/xma_context_data.h>
#include <orvane/system/memory.h>

#include <array>
#include <optional>
#include <span>

#include "xma_packet.h"

namespace orvane::audio {

constexpr bool IsInPhysicalMemory(uint32_t address, uint32_t size) {
  return address % memory::Memory::kPhysicalSize + size <= memory::Memory::kPhysicalSize;
}

class XmaInput {
 public:
  // Ends buffers that do not lie in memory. `id` names the context in the log.
  XmaInput(uint32_t id, const memory::Memory& memory, XMA_CONTEXT_DATA& data);

  // Moves to the other buffer if the current one is not valid. False when neither is.
  bool FindValidBuffer();
  // False, with an error in the log, when the read offset lies outside the current buffer.
  bool CheckReadOffset();
  // Moves on, unless the stream stalls. Gives the frame that was passed as a one-frame packet, good
  // until the next call; nothing where there was none.
  std::span<const uint8_t> TakeFrame();
  // Whether that waited for a buffer in this pass. The record may still tell of an earlier one.
  bool is_stalled() const { return is_stalled_; }

 private:
  struct Buffer {
    uint32_t address;
    uint32_t packet_count;
    bool is_valid;
  };

  Buffer BufferAt(uint32_t number) const;
  Buffer current() const { return BufferAt(data_.current_input_buffer); }
  XmaPacket PacketAt(const Buffer& buffer, uint32_t index) const;
  // From the other buffer when the current one has no such packet.
  std::optional<XmaPacket> GetNextPacket(uint32_t index) const;
  // To the first frame of the current buffer from that packet on. False when there is none.
  bool FindNextFrameOffset(uint32_t index);
  // The same, and on into the other buffer.
  void MoveToPacket(uint32_t index);
  void Invalidate(uint32_t number);
  void SwitchBuffer();
  void EndBuffer();

  std::span<const uint8_t> Join(const XmaPacket& first, const XmaPacket& second);
  std::span<const uint8_t> CutFrame(std::span<const uint8_t> frame_data, uint32_t position,
                                    uint32_t length);

  const uint32_t id_;
  const memory::Memory& memory_;
  XMA_CONTEXT_DATA& data_;
  bool is_stalled_ = false;
  std::array<uint8_t, 2 * (XmaPacket::kSize - XmaPacket::kHeaderSize)> packet_assembly_;
  std::array<uint8_t, 1 + sizeof packet_assembly_> frame_packet_;
};

}  // namespace orvane::audio
