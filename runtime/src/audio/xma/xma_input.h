// Takes a stream through its two input buffers, frame by frame, for the time of one pass. It has
// its own copy of how far the stream has come, which the caller puts back into the record.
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
  enum class Result {
    kFrame,
    // Passed over:
    kForeignPacket,  // that has nothing for this stream
    kNoFirstFrame,   // in a packet that only ends an earlier frame
    kCutLength,      // of the last frame that the stream has
    kNoLength,
    kTooLong,  // for the two packets that a frame may lie in
    // Nothing was passed. A frame needs the next buffer.
    kStalled,
  };
  struct Taken {
    Result result;
    std::span<const uint8_t> frame = {};  // a one-frame packet, good until the next call
  };

  // Ends buffers that do not lie in memory. `id` names the context in the log.
  XmaInput(uint32_t id, const memory::Memory& memory, const XMA_CONTEXT_DATA& data);

  // In the current buffer.
  uint32_t read_offset() const { return read_offset_; }
  void set_read_offset(uint32_t offset) { read_offset_ = offset; }
  bool has_buffer() const { return buffers_[0].is_valid || buffers_[1].is_valid; }
  // The read offset, the current buffer, and which ones are valid.
  void StorePosition(XMA_CONTEXT_DATA& data) const;

  // Moves to the other buffer if the current one is not valid. False when neither is.
  bool FindValidBuffer();
  // False, with an error in the log, when the read offset lies outside the current buffer.
  bool CheckReadOffset();
  Taken TakeFrame();

 private:
  struct Buffer {
    uint32_t address;
    uint32_t packet_count;
    bool is_valid;
  };

  Buffer& current() { return buffers_[current_]; }
  XmaPacket PacketAt(const Buffer& buffer, uint32_t index) const;
  // From the other buffer when the current one has no such packet.
  std::optional<XmaPacket> GetNextPacket(uint32_t index) const;
  // To the first frame of the current buffer from that packet on. False when there is none.
  bool FindNextFrameOffset(uint32_t index);
  // The same, and on into the other buffer.
  void MoveToPacket(uint32_t index);
  void SwitchBuffer();
  void EndBuffer();

  std::span<const uint8_t> Join(const XmaPacket& first, const XmaPacket& second);
  std::span<const uint8_t> CutFrame(std::span<const uint8_t> frame_data, uint32_t position,
                                    uint32_t length);

  const uint32_t id_;
  const memory::Memory& memory_;
  std::array<Buffer, 2> buffers_;
  uint32_t current_;
  uint32_t read_offset_;
  std::array<uint8_t, 2 * (XmaPacket::kSize - XmaPacket::kHeaderSize)> packet_assembly_;
  std::array<uint8_t, 1 + sizeof packet_assembly_> frame_packet_;
};

}  // namespace orvane::audio
