#include "xma_writer/xma_writer.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <numeric>

namespace orvane::xma_writer {
namespace {

constexpr int kCount = kFrameSampleCount;
constexpr uint32_t kHeaderBits = 32;
constexpr uint32_t kDataBits = kPacketSize * 8 - kHeaderBits;

using Coefficients = std::array<long, kCount>;

// How many scale factors a subframe has.
int BandCount(int sample_rate) {
  constexpr int kEdges[] = {100,  200,  300,   400,   510,   630,   770,   920,  1080, 1270,
                            1480, 1720, 2000,  2320,  2700,  3150,  3700,  4400, 5300, 6400,
                            7700, 9500, 12000, 15500, 20675, 28575, 41375, 63875};
  int count = 0, last_end = 0;
  for (const int frequency : kEdges) {
    const int end = (2 * kCount * frequency / sample_rate + 2) & ~3;
    if (end > last_end) ++count;
    if (end >= kCount) break;
    last_end = end;
  }
  return count;
}

// The modified cosine transform of a frame and the one before it, in steps of the quantiser.
Coefficients Transform(const Samples& samples, size_t frame) {
  static const std::vector<float> basis = [] {
    using std::numbers::pi;
    std::vector<float> rows;
    for (int k = 0; k < kCount; ++k) {
      for (int n = 0; n < 2 * kCount; ++n) {
        const double window = std::sin(pi / (2 * kCount) * (n + 0.5));
        rows.push_back(static_cast<float>(
            window * std::cos(pi / kCount * (n + 0.5 + kCount / 2) * (k + 0.5))));
      }
    }
    return rows;
  }();
  const int start = frame == 0 ? kCount : 0;  // silence comes before the first
  const float* const first = &samples[frame * kCount + start - kCount];
  Coefficients coefficients;
  for (int k = 0; k < kCount; ++k) {
    const float* const row = &basis[k * 2 * kCount];
    coefficients[k] =
        std::lround(-32.768f * std::transform_reduce(row + start, row + 2 * kCount, first, 0.0f));
  }
  return coefficients;
}

void WriteCoefficients(BitWriter& bits, const Coefficients& coefficients) {
  constexpr uint32_t kEscape = 0x4A, kEndOfBlock = 0x2B;
  bits.Write(0, 1);  // the first table of codes
  int next = 0;
  for (int k = 0; k < kCount; ++k) {
    const auto level = static_cast<uint32_t>(std::abs(coefficients[k]));
    if (level == 0) continue;
    bits.Write(kEscape, 8);
    if (level < 0x100) {
      bits.Write(level, 9);
    } else if (level < 0x10000) {
      bits.Write(0b10 << 16 | level, 18);
    } else {
      bits.Write(0b110 << 24 | level, 27);
    }
    const auto zeros = static_cast<uint32_t>(k - next);
    if (zeros == 0) {
      bits.Write(0, 1);
    } else if (zeros <= 4) {
      bits.Write(0b10 << 2 | (zeros - 1), 4);
    } else {
      bits.Write(0b110 << 9 | (zeros - 4), 12);
    }
    bits.Write(coefficients[k] > 0, 1);
    next = k + 1;
  }
  if (next < kCount) bits.Write(kEndOfBlock, 7);
}

void WriteHeader(BitWriter& bits, int sample_rate, uint32_t channel_count, bool has_trim_fields) {
  const bool is_stereo = channel_count > 1;
  bits.Write(0b10, 2);              // all channels have one subframe
  if (is_stereo) bits.Write(0, 1);  // no transform afterwards
  bits.Write(0, 8);                 // the dynamic range
  bits.Write(has_trim_fields, 1);
  if (has_trim_fields) {
    for (const uint32_t dropped : {64, 700}) bits.Write(1 << 10 | dropped, 11);
  }
  bits.Write(0, 2);                     // no fill bits
  if (is_stereo) bits.Write(0b010, 3);  // the channels are coded apart
  bits.Write(0b11, channel_count);      // each has coefficients,
  bits.Write(1, 1);                     // of which these many come as vectors:
  bits.Write(0, 8 * channel_count);
  bits.Write(static_cast<uint32_t>(-30), 6);        // the quantiser is 10^((90 - 30) / 20)
  if (is_stereo) bits.Write(0, 3 + channel_count);  // for both
  for (uint32_t channel = 0; channel < channel_count; ++channel) {
    bits.Write(0, 2);
    bits.Write(UINT32_MAX, BandCount(sample_rate));  // all scale factors are equal
  }
}

}  // namespace

std::vector<Frame> EncodeFrames(int sample_rate, const std::vector<Samples>& channels,
                                bool has_trim_fields) {
  std::vector<Frame> frames(channels[0].size() / kFrameSampleCount);
  for (size_t i = 0; i < frames.size(); ++i) {
    BitWriter& bits = frames[i].content;
    WriteHeader(bits, sample_rate, static_cast<uint32_t>(channels.size()), has_trim_fields);
    for (const Samples& samples : channels) WriteCoefficients(bits, Transform(samples, i));
    bits.Write(0, 1);
  }
  return frames;
}

Stream Pack(const std::vector<Frame>& frames, const PackOptions& options) {
  constexpr uint32_t kNoFrame = 0x7FFF, kHighestFirstOffset = 16320;
  struct Header {
    uint32_t frame_count = 0;
    uint32_t first_frame_offset = kNoFrame;
  };
  Stream stream;
  std::vector<Header> headers;
  BitWriter data;
  const auto fill_to = [&](uint64_t end) {
    while (data.bit_count() < end) data.Write(1, 1);
  };
  const uint32_t packet_stride = (1 + options.skip_count) * kPacketSize * 8;
  fill_to(options.first_frame_offset);
  for (const Frame& frame : frames) {
    auto packet = static_cast<uint32_t>(data.bit_count() / kDataBits);
    // No header can say that its first frame begins in the packet's last bits.
    if (packet >= headers.size() && data.bit_count() % kDataBits > kHighestFirstOffset)
      fill_to(++packet * kDataBits);
    const auto offset = static_cast<uint32_t>(data.bit_count() % kDataBits);
    headers.resize(packet + 1);
    if (headers[packet].frame_count++ == 0) headers[packet].first_frame_offset = offset;
    stream.frame_offsets.push_back(packet * packet_stride + kHeaderBits + offset);

    data.Write(frame.length(), 15);
    BitStream content(frame.content.bytes());
    data.Write(content, frame.content.bit_count());
    data.Write(&frame != &frames.back() && offset + frame.length() < kDataBits, 1);
  }
  headers.resize((data.bit_count() + kDataBits - 1) / kDataBits);
  fill_to(headers.size() * kDataBits);

  BitWriter packets;
  BitStream source(data.bytes());
  for (const Header& header : headers) {
    packets.Write(std::min(header.frame_count, 63u), 6);
    packets.Write(header.first_frame_offset, 15);
    packets.Write(1, 3);  // the count is true
    packets.Write(options.skip_count, 8);
    packets.Write(source, kDataBits);
    // What a decoder would trip over if it did not skip them. Its search for a frame skips nothing.
    const uint32_t foreign_word = header.frame_count ? 0x04000100 : UINT32_MAX;
    for (size_t i = 0; i < options.skip_count * kPacketSize / 4; ++i)
      packets.Write(foreign_word, 32);
  }
  stream.packets.assign(packets.bytes().begin(), packets.bytes().end());
  return stream;
}

}  // namespace orvane::xma_writer
