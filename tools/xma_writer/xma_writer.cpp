/*
 * Turns samples into XMA frames, and frames into packets. EncodeFrames first writes how a frame is
 * cut, then goes through the subframes in that same order, with a header and the transformed
 * coefficients for each. Pack joins the frames into one run of bits without headers, and only then
 * slices it into packets. Transform and the subframe header share one fixed quantiser, so neither
 * can change it alone.
 */
#include "xma_writer/xma_writer.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <map>
#include <numbers>
#include <numeric>
#include <span>

namespace orvane::xma_writer {
namespace {

constexpr int kCount = kFrameSampleCount;
constexpr uint32_t kHeaderBits = 32;
constexpr uint32_t kDataBits = kPacketSize * 8 - kHeaderBits;

// A part of the frame in those channels that are cut there.
struct Subframe {
  int offset, length;
  std::vector<size_t> channels;
};

// How many scale factors a subframe has.
int BandCount(int sample_rate, int length) {
  constexpr int kEdges[] = {100,  200,  300,   400,   510,   630,   770,   920,  1080, 1270,
                            1480, 1720, 2000,  2320,  2700,  3150,  3700,  4400, 5300, 6400,
                            7700, 9500, 12000, 15500, 20675, 28575, 41375, 63875};
  int count = 0, last_end = 0;
  for (const int frequency : kEdges) {
    // Edges are rounded to multiples of 4, and one that falls on the edge before it adds no band.
    // At 48000 Hz and length 512, 100 gives 4, 200 gives 4 again and 300 gives 8: two bands so
    // far.
    const int end = (2 * length * frequency / sample_rate + 2) & ~3;
    if (end > last_end) ++count;
    if (end >= length) break;
    last_end = end;
  }
  return count;
}

// Row k starts at k * 2 * length. Rows are computed at the first call for a length, and the
// reference stays valid when other lengths are added, as map entries do not move.
const std::vector<float>& CosinesOf(int length) {
  static std::map<int, std::vector<float>> all;
  std::vector<float>& rows = all[length];
  if (!rows.empty()) return rows;
  using std::numbers::pi;
  for (int k = 0; k < length; ++k) {
    for (int n = 0; n < 2 * length; ++n) {
      const double window = std::sin(pi / (2 * length) * (n + 0.5));
      rows.push_back(
          static_cast<float>(window * std::cos(pi / length * (n + 0.5 + length / 2) * (k + 0.5))));
    }
  }
  return rows;
}

// The modified cosine transform of a subframe and what is around it, in steps of the quantiser.
std::vector<long> Transform(const Samples& samples, size_t frame, const Subframe& subframe) {
  const int length = subframe.length;
  // The window of 2 * length samples never reaches past the end of its frame. For an uncut frame 1
  // it covers samples 0 to 1023. For frame 0 with offset 0 and length 128, first is -320, so all
  // of it is silence and the sum is 0.
  const int first = static_cast<int>(frame) * kCount + subframe.offset - (kCount + length) / 2;
  const int start = std::clamp(-first, 0, 2 * length);  // silence comes before the first sample
  std::vector<long> coefficients;
  for (int k = 0; k < length; ++k) {
    const float* const row = &CosinesOf(length)[k * 2 * length];
    // 32.768 is 32768 / 1000, where 1000 is the quantiser that WriteSubframeHeader sends.
    coefficients.push_back(
        std::lround(-32.768f * std::transform_reduce(row + start, row + 2 * length,
                                                     samples.data() + std::max(first, 0), 0.0f)));
  }
  return coefficients;
}

// Each nonzero coefficient becomes an escape code, its level, the count of zeros before it and its
// sign. After two zeros, -5 is 5 in 9 bits, then 0b1001, then 0.
void WriteCoefficients(BitWriter& bits, const std::vector<long>& coefficients) {
  constexpr uint32_t kEscape = 0x4A, kEndOfBlock = 0x2B;
  const auto length = static_cast<uint32_t>(coefficients.size());
  const auto run_bits = static_cast<uint32_t>(std::bit_width(length - 1));
  bits.Write(0, 1);  // the first table of codes
  uint32_t next = 0;
  for (uint32_t k = 0; k < length; ++k) {
    const auto level = static_cast<uint32_t>(std::abs(coefficients[k]));
    if (level == 0) continue;
    bits.Write(kEscape, 8);
    // The prefixes 0, 10 and 110 announce 8, 16 or 24 bits, so a level must stay below 2^24.
    if (level < 0x100) {
      bits.Write(level, 9);
    } else if (level < 0x10000) {
      bits.Write(0b10 << 16 | level, 18);
    } else {
      bits.Write(0b110 << 24 | level, 27);
    }
    const uint32_t zeros = k - next;
    if (zeros == 0) {
      bits.Write(0, 1);
    } else if (zeros <= 4) {
      bits.Write(0b10 << 2 | (zeros - 1), 4);
    } else {
      bits.Write(0b110 << run_bits | (zeros - 4), 3 + run_bits);
    }
    bits.Write(coefficients[k] > 0, 1);
    next = k + 1;
  }
  // A nonzero coefficient in the last place ends the block by itself, so the code is written only
  // when zeros remain.
  if (next < length) bits.Write(kEndOfBlock, 7);
}

// Goes through time, and gives the subframes in that order. Of two channels that are cut, each
// subframe names its own.
std::vector<Subframe> WriteLayout(BitWriter& bits, std::span<const int> lengths) {
  constexpr int kShortest = kCount / 4;
  const bool is_shared = lengths.size() == 1 || std::ranges::count(lengths, kCount) == 2;
  bits.Write(is_shared, 1);
  std::vector<Subframe> subframes;
  std::vector<int> ends(lengths.size());
  // Time stands still while a channel waits there. With lengths 512 and 256, the first pass serves
  // channel 0, the second is again at 0 for channel 1, and the third is at 256.
  for (int time = 0; time < kCount; time = *std::ranges::min_element(ends)) {
    // At 384 only the shortest length still fits, so neither length nor channels need bits.
    const bool is_last = time == kCount - kShortest;
    const auto waiting_count = std::ranges::count(ends, time);
    Subframe subframe = {time, lengths[std::ranges::find(ends, time) - ends.begin()], {}};
    for (size_t channel = 0; channel < lengths.size(); ++channel) {
      if (ends[channel] != time) continue;
      const bool has_subframe = lengths[channel] == subframe.length;
      if (!is_shared && waiting_count > 1 && !is_last) bits.Write(has_subframe, 1);
      if (!has_subframe) continue;
      ends[channel] += subframe.length;
      subframe.channels.push_back(channel);
    }
    if (!is_last) {
      if (subframe.length == kCount) {
        bits.Write(0, 1);
      } else {
        bits.Write(subframe.length == kShortest ? 0b11 : 0b10, 2);
      }
    }
    subframes.push_back(subframe);
  }
  return subframes;
}

void WriteSubframeHeader(BitWriter& bits, int sample_rate, const Subframe& subframe,
                         bool is_stereo) {
  const auto channel_count = static_cast<uint32_t>(subframe.channels.size());
  bits.Write(0, 2);                            // no fill bits
  if (is_stereo) bits.Write(0, 1);             // no further transform
  if (channel_count > 1) bits.Write(0b10, 2);  // the channels are coded apart
  bits.Write(0b11, channel_count);             // each has coefficients,
  bits.Write(1, 1);                            // of which these many come as vectors:
  bits.Write(0, channel_count * static_cast<uint32_t>(std::bit_width(subframe.length / 4u)));
  bits.Write(static_cast<uint32_t>(-30), 6);                // the quantiser is 10^((90 - 30) / 20)
  if (channel_count > 1) bits.Write(0, 3 + channel_count);  // for both
  for (uint32_t i = 0; i < channel_count; ++i) {
    // A channel's subframes are all of one length, so the factors sent at offset 0 fit the later
    // ones.
    if (subframe.offset > 0) {
      bits.Write(0, 1);  // the scale factors stay as they are
    } else {
      bits.Write(0, 2);
      bits.Write(UINT32_MAX, BandCount(sample_rate, subframe.length));  // all of them are equal
    }
  }
}

}  // namespace

std::vector<Frame> EncodeFrames(int sample_rate, const std::vector<Samples>& channels,
                                const EncodeOptions& options) {
  const bool is_stereo = channels.size() > 1;
  // Only whole frames are encoded: 1300 samples give 2. There must be one channel at least, and
  // two at most.
  std::vector<Frame> frames(channels[0].size() / kFrameSampleCount);
  for (size_t i = 0; i < frames.size(); ++i) {
    BitWriter& bits = frames[i].content;
    const auto subframes =
        WriteLayout(bits, std::span(options.subframe_lengths).first(channels.size()));
    if (is_stereo) bits.Write(0, 1);  // no transform afterwards
    bits.Write(0, 8);                 // the dynamic range
    bits.Write(options.has_trim_fields, 1);
    if (options.has_trim_fields) {
      for (const uint32_t dropped : {64, 700}) bits.Write(1 << 10 | dropped, 11);
    }
    for (const Subframe& subframe : subframes) {
      WriteSubframeHeader(bits, sample_rate, subframe, is_stereo);
      for (const size_t channel : subframe.channels)
        WriteCoefficients(bits, Transform(channels[channel], i, subframe));
    }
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
    // The headers reach to the last packet in which a frame began, so a packet beyond them has no
    // first frame yet. There, a frame due at bit 16330 moves to bit 0 of the next packet.
    auto packet = static_cast<uint32_t>(data.bit_count() / kDataBits);
    // No header can say that its first frame begins in the packet's last bits.
    if (packet >= headers.size() && data.bit_count() % kDataBits > kHighestFirstOffset)
      fill_to(++packet * kDataBits);
    const auto offset = static_cast<uint32_t>(data.bit_count() % kDataBits);
    headers.resize(packet + 1);
    if (headers[packet].frame_count++ == 0) headers[packet].first_frame_offset = offset;
    // Headers and skipped packets count too: with skip_count 1, data bit 100 of packet 2 is at 2 *
    // 32768 + 32 + 100 = 65668.
    stream.frame_offsets.push_back(packet * packet_stride + kHeaderBits + offset);

    data.Write(frame.length(), 15);
    BitStream content(frame.content.bytes());
    data.Write(content, frame.content.bit_count());
    // Set if another frame begins in the same packet. After a frame that ends exactly at
    // kDataBits, the next one begins in the next packet, so the bit is 0.
    data.Write(&frame != &frames.back() && offset + frame.length() < kDataBits, 1);
  }
  // The last frame may run on into packets where none begins; their headers keep kNoFrame.
  headers.resize((data.bit_count() + kDataBits - 1) / kDataBits);
  fill_to(headers.size() * kDataBits);

  BitWriter packets;
  BitStream source(data.bytes());
  for (const Header& header : headers) {
    // Six bits hold 63 at most.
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
