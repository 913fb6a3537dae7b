// Decodes XMA frames one by one. They are frames of WMA Pro, so each goes to FFmpeg's decoder for
// that, in a packet of its own. For one thread at a time.
//
// Sound comes out one frame late: the first frame after Open gives none. A damaged frame spoils
// itself and the next.
#pragma once

#include <orvane/core/bit_stream.h>

#include <cstdint>
#include <span>

#include "audio/first_few.h"

struct AVCodecContext;
struct AVFrame;
struct AVPacket;

namespace orvane::audio {

class XmaFrameDecoder {
 public:
  // The first byte of a one-frame packet: how many bits the rest of the packet has before and after
  // the frame.
  static constexpr uint8_t PacketHeader(uint32_t lead, uint32_t frame_bits) {
    return static_cast<uint8_t>(lead << 5 | (-(lead + frame_bits) & 7) << 2);
  }

  // `id` names it in the log.
  explicit XmaFrameDecoder(uint32_t id = 0) : id_(id) {}
  ~XmaFrameDecoder();
  XmaFrameDecoder(const XmaFrameDecoder&) = delete;
  XmaFrameDecoder& operator=(const XmaFrameDecoder&) = delete;

  // Starts over only when one of the two differs from last time.
  void PrepareDecoder(int sample_rate, int channel_count);
  // Whether there are 512 new samples in each channel.
  bool DecodePacket(std::span<const uint8_t> one_frame_packet);
  // The next frame sounds as if silence had come before it.
  void Flush();
  const float* samples(int channel) const;

 private:
  bool Open();
  // These give FFmpeg's errors.
  int CheckPacket(std::span<const uint8_t> packet) const;
  int SendFrame(BitStream frame);
  void LogFailure(const char* failure, int error);

  const uint32_t id_;
  int sample_rate_ = 0;
  int channel_count_ = 0;
  AVCodecContext* av_context_ = nullptr;  // null unless it is open
  AVPacket* av_packet_ = nullptr;
  AVFrame* av_frame_ = nullptr;
  BitWriter packet_bits_;
  uint32_t sequence_number_ = 0;
  FirstFew logged_failures_;
};

// FFmpeg's own messages go to the log from now on.
void InstallFFmpegLog();

}  // namespace orvane::audio
