/*
 * Decodes single XMA frames to float samples by repacking them for FFmpeg's WMA Pro decoder.
 * PrepareDecoder comes first and opens FFmpeg for a sample rate and channel count. DecodePacket
 * then checks the frame's lengths, copies it bit by bit into a host packet without its trim
 * fields, and sends and receives in one call. The samples stay in the shared av_frame_ until the
 * next decode. A null av_context_ means that opening failed, and decoding then returns false.
 */
#include "xma_frame_decoder.h"

#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/platform/string_buffer.h>

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <algorithm>
#include <array>
#include <string>

#include "audio/conversion.h"
#include "xma_packet.h"

ORVANE_CVAR(bool, ffmpeg_verbose, false, "Audio", "Verbose FFmpeg output (debug and above)");

namespace orvane::audio {
namespace {

// The largest packet for which FFmpeg's decoder takes a frame's length to have 15 bits.
constexpr int kHostPacketSize = 4095;
// Made up of 4 bits of sequence number, 2 flags and a 15-bit count of bits that belong to the
// previous frame. FFmpeg gets the 15 as log2(4095), rounded down to 11, plus 4.
constexpr uint32_t kHostPacketHeaderBits = 21;
// Sixteen bits a sample, and the decode flags 0x10D6.
constexpr std::array<uint8_t, 18> kExtraData = {16, 0, 0, 0, 0, 0, 0,    0,
                                                0,  0, 0, 0, 0, 0, 0xD6, 0x10};

// Moves past the list of subframes. It goes through time, and at each step names the channels that
// are furthest behind and get a subframe there, unless that goes without saying.
void SkipSubframeLayout(BitStream& frame, int channel_count) {
  constexpr int kWhole = kXmaFrameSampleCount, kShortest = kWhole / 4;
  const bool is_shared = frame.Read(1);
  int ends[2] = {};
  int waiting_count = channel_count;
  // A damaged frame may never reach the full time, so running out of bits ends the loop too.
  for (int time = 0; time < kWhole && frame.BitsRemaining();) {
    const bool is_last = time == kWhole - kShortest;
    bool has_subframe[2] = {};
    for (int c = 0; c < channel_count; ++c) {
      // The stream has a bit here only if there is a choice. There is none with a shared layout,
      // with a single waiting channel, or when just the shortest subframe still fits.
      has_subframe[c] =
          ends[c] == time && (is_shared || waiting_count == 1 || is_last || frame.Read(1));
    }
    // Bit 0 means a whole frame, 1 0 a half and 1 1 a quarter. In the last quarter no bit is
    // stored.
    const int length = is_last ? kShortest : frame.Read(1) ? kWhole / 2 >> frame.Read(1) : kWhole;
    time += length;
    for (int c = 0; c < channel_count; ++c) {
      if (has_subframe[c]) {
        ends[c] += length;
      } else if (ends[c] <= time) {
        // A channel that is behind pulls time back to its own end. If channel 0 takes the first
        // half alone, time returns to 0 with one channel waiting. Once channel 1 has its half as
        // well, both wait again and choice bits return.
        waiting_count = ends[c] < time ? 1 : waiting_count + 1;
        time = ends[c];
      }
    }
  }
}

// The fields by which a frame asks for samples to be dropped at its start and end. The console
// plays them all; FFmpeg would not.
struct TrimFields {
  uint64_t flag_offset;  // of the bit that announces them
  uint32_t bit_count;
};

// Takes the stream by value, so the caller's position stays at the start of the frame.
TrimFields FindTrimFields(BitStream frame, int channel_count) {
  frame.Advance(kXmaFrameLengthBits);
  SkipSubframeLayout(frame, channel_count);
  if (channel_count > 1 && frame.Read(1) && frame.Read(1)) frame.Advance(16);  // a transform
  frame.Advance(8);                                                            // the dynamic range
  const uint64_t flag_offset = frame.offset();
  if (!frame.Read(1)) return {flag_offset, 0};
  uint32_t bit_count = 0;
  // Each field is a presence bit, followed by 10 bits if it is set. One present and one absent
  // field make 11 + 1 = 12 bits, without the announcing flag.
  for (int field = 0; field < 2; ++field) {
    const uint32_t length = frame.Read(1) ? 10 : 0;
    frame.Advance(length);
    bit_count += 1 + length;
  }
  return {flag_offset, bit_count};
}

std::string ErrorText(int error) {
  char text[64] = {};
  av_strerror(error, text, sizeof text);
  return text;
}

[[gnu::format(printf, 3, 0)]] void av_log_callback(void*, int level, const char* format,
                                                   va_list arguments) {
  // Larger levels are less important in FFmpeg.
  if (level > AV_LOG_WARNING && !cvars::ffmpeg_verbose()) return;
  StringBuffer buffer;
  buffer.AppendVarargs(format, arguments);
  const std::string_view text = buffer.to_string_view();
  switch (level) {
    case AV_LOG_ERROR:
      return log::Error(log::apu_category(), "ffmpeg: {}", text);
    case AV_LOG_WARNING:
      return log::Warn(log::apu_category(), "ffmpeg: {}", text);
    case AV_LOG_INFO:
      return log::Info(log::apu_category(), "ffmpeg: {}", text);
    default:
      return log::Debug(log::apu_category(), "ffmpeg: {}", text);
  }
}

}  // namespace

void InstallFFmpegLog() {
  av_log_set_callback(&av_log_callback);
}

// FFmpeg's free functions accept null, so this also works if nothing was ever opened.
XmaFrameDecoder::~XmaFrameDecoder() {
  avcodec_free_context(&av_context_);
  av_frame_free(&av_frame_);
  av_packet_free(&av_packet_);
}

void XmaFrameDecoder::PrepareDecoder(int sample_rate, int channel_count) {
  // This also holds after a failed open: the same settings are not tried again for every frame.
  if (sample_rate == sample_rate_ && channel_count == channel_count_) return;
  if (cvars::log_noisy()) {
    log::Debug(log::apu_category(), "XmaContext {}: Codec reinit: rate {} -> {}, channels {} -> {}",
               id_, sample_rate_, sample_rate, channel_count_, channel_count);
  }
  // Open reads both of these, so they are stored first.
  sample_rate_ = sample_rate;
  channel_count_ = channel_count;
  sequence_number_ = 0;
  avcodec_free_context(&av_context_);
  // A failed open can leave a half-built context. Freeing it sets the pointer to null, which
  // DecodePacket checks.
  if (!Open()) avcodec_free_context(&av_context_);
}

bool XmaFrameDecoder::Open() {
  const auto fail = [this](const char* reason) {
    log::Error(log::apu_category(), "XmaContext {}: {}", id_, reason);
    return false;
  };
  const AVCodec* const codec = avcodec_find_decoder(AV_CODEC_ID_WMAPRO);
  if (!codec) return fail("Codec not found");
  // The frame and the packet outlive the context and are reused when the settings change.
  if (!av_frame_) av_frame_ = av_frame_alloc();
  if (!av_packet_) av_packet_ = av_packet_alloc();
  if (!av_frame_ || !av_packet_ ||
      (!av_packet_->data && av_new_packet(av_packet_, kHostPacketSize) < 0)) {
    return fail("Couldn't allocate frame");
  }
  av_context_ = avcodec_alloc_context3(codec);
  // FFmpeg frees this together with the context, so it must come from its own allocator, with the
  // padding that its bit readers may run into.
  if (av_context_)
    av_context_->extradata =
        static_cast<uint8_t*>(av_mallocz(kExtraData.size() + AV_INPUT_BUFFER_PADDING_SIZE));
  if (!av_context_ || !av_context_->extradata) return fail("Couldn't allocate context");

  std::ranges::copy(kExtraData, av_context_->extradata);
  av_context_->extradata_size = kExtraData.size();
  av_context_->sample_rate = sample_rate_;
  // FFmpeg derives the width of the length fields from this, so it must match the packets that
  // SendFrame builds.
  av_context_->block_align = kHostPacketSize;
  av_channel_layout_default(&av_context_->ch_layout, channel_count_);
  if (avcodec_open2(av_context_, codec, nullptr) >= 0) return true;
  log::Error(log::apu_category(), "XmaContext: Failed to reopen FFmpeg context");
  return false;
}

bool XmaFrameDecoder::DecodePacket(std::span<const uint8_t> packet) {
  if (!av_context_) return false;
  int error = CheckPacket(packet);
  // The top three bits of the first byte count the padding before the frame. With 0x40 that is 2,
  // and the frame starts at bit 10.
  if (error == 0) error = SendFrame(BitStream(packet, 8 + (packet[0] >> 5)));
  // Also after a failure, which can leave samples behind that would block every later frame.
  const int result = avcodec_receive_frame(av_context_, av_frame_);
  if (error < 0) {
    LogFailure("Error sending packet for decoding", error);
  } else if (result < 0 && result != AVERROR(EAGAIN)) {
    LogFailure("Error during decoding", result);
  }
  return error >= 0 && result >= 0 && av_frame_->nb_samples == kXmaFrameSampleCount;
}

void XmaFrameDecoder::Flush() {
  // Drops what FFmpeg holds of earlier frames, so that the next one does not blend with them.
  if (av_context_) avcodec_flush_buffers(av_context_);
}

void XmaFrameDecoder::LogFailure(const char* failure, int error) {
  if (logged_failures_.Take()) {
    log::Error(log::apu_category(), "XmaContext {}: {}: {} ({})", id_, failure, ErrorText(error),
               error);
  } else {
    // FFmpeg adds the offset to a message's level before it calls the callback. An error, 16,
    // becomes 16 + 56 = 72 and is dropped unless verbose output is on.
    av_context_->log_level_offset = AV_LOG_TRACE;  // FFmpeg's reasons are only details from now on
  }
}

// Valid after a successful DecodePacket and until the next one. Each channel has its own plane.
const float* XmaFrameDecoder::samples(int channel) const {
  return reinterpret_cast<const float*>(av_frame_->data[channel]);
}

int XmaFrameDecoder::CheckPacket(std::span<const uint8_t> packet) const {
  const auto size = static_cast<int>(packet.size());
  // The header byte and the 15-bit length need 23 bits, so two bytes cannot hold them.
  if (size <= 2) {
    av_log(av_context_, AV_LOG_ERROR, "XMA Frame is to small, %d bytes\n", size);
    return AVERROR_INVALIDDATA;
  }
  const int padding_start = packet[0] >> 5, padding_end = packet[0] >> 2 & 7;
  const auto length =
      static_cast<int>(BitStream(packet, 8 + padding_start).Peek(kXmaFrameLengthBits));
  // The parts must fill the packet exactly. A packet of 100 bytes that starts with 0x54 has
  // paddings of 2 and 5, so its frame must have 800 - 8 - 2 - 5 = 785 bits.
  if (8 * size == 8 + padding_start + length + padding_end) return 0;
  av_log(av_context_, AV_LOG_ERROR,
         "XMA Frame sizing incorrent: \n   s->buf_bit_size != (8 + padding_start + xma_frame_len + "
         "padding_end)\n=> %d != 8 + (%d + %d + %d)\n",
         8 * size, padding_start, length, padding_end);
  return AVERROR_INVALIDDATA;
}

int XmaFrameDecoder::SendFrame(BitStream frame) {
  const TrimFields trim = FindTrimFields(frame, channel_count_);
  const auto length = static_cast<uint32_t>(frame.Peek(kXmaFrameLengthBits));
  // The frame must have more than its length field and last bit, and must fit behind the header:
  // at most 32,760 - 21 = 32,739 bits.
  if (length <= kXmaFrameLengthBits + 1 || kHostPacketHeaderBits + length > kHostPacketSize * 8) {
    return AVERROR_INVALIDDATA;
  }
  const uint64_t last_bit = frame.offset() + length - 1;
  // In a damaged frame the fields may seem to reach past the end. Nothing is cut then, and FFmpeg
  // gets the frame as it is.
  const uint32_t cut = trim.flag_offset + trim.bit_count < last_bit ? trim.bit_count : 0;

  packet_bits_.Clear();
  // Goes up with each packet, because FFmpeg takes a gap as a lost packet.
  packet_bits_.Write(sequence_number_++, 4);
  packet_bits_.Write(0, kHostPacketHeaderBits - 4);  // no frame goes on here
  // Must match what is really written: a 785-bit frame with 12 bits of trim fields becomes 773.
  packet_bits_.Write(length - cut, kXmaFrameLengthBits);
  frame.Advance(kXmaFrameLengthBits);
  if (cut) {
    packet_bits_.Write(frame, trim.flag_offset - frame.offset());
    // The announcing flag stays but is now 0, and the fields behind it are skipped.
    packet_bits_.Write(0, 1);
    frame.Advance(1 + cut);
  }
  packet_bits_.Write(frame, last_bit - frame.offset());  // which stays 0: no frame follows

  // FFmpeg may still hold a reference to the last packet's data, in which case this gives the
  // packet a copy of its own.
  if (const int error = av_packet_make_writable(av_packet_); error < 0) return error;
  // The packet is sent at full size each time, so what a longer frame left behind must be
  // overwritten.
  std::fill(std::ranges::copy(packet_bits_.bytes(), av_packet_->data).out,
            av_packet_->data + kHostPacketSize, 0);
  // FFmpeg has already logged damage within the frame.
  const int error = avcodec_send_packet(av_context_, av_packet_);
  // Returning 0 keeps DecodePacket from logging it again. It still returns false if no whole frame
  // comes out.
  return error == AVERROR_INVALIDDATA ? 0 : error;
}

}  // namespace orvane::audio
