// Makes XMA from samples, for the sample title and for tests. The frames are valid and far from
// small: every coefficient is written out.
//
//   const Stream stream = Pack(EncodeFrames(48000, {left, right}));
#pragma once

#include <orvane/core/bit_stream.h>

#include <array>
#include <cstdint>
#include <vector>

namespace orvane::xma_writer {

inline constexpr size_t kFrameSampleCount = 512;
inline constexpr size_t kPacketSize = 2048;

using Samples = std::vector<float>;

struct Frame {
  BitWriter content;  // between its length and its last bit
  uint32_t length() const { return static_cast<uint32_t>(15 + content.bit_count() + 1); }
};

struct EncodeOptions {
  bool has_trim_fields = false;  // by which the frames ask for samples to be dropped
  // Into which each channel is cut: 512, 256 or 128 samples.
  std::array<int, 2> subframe_lengths = {kFrameSampleCount, kFrameSampleCount};
};

// One or two channels of equal length, a frame for each 512 samples. A decoder gives the samples of
// a frame when it gets the next.
std::vector<Frame> EncodeFrames(int sample_rate, const std::vector<Samples>& channels,
                                const EncodeOptions& options = {});

struct PackOptions {
  uint32_t first_frame_offset = 0;  // unused bits before the first frame
  uint32_t skip_count = 0;          // packets of another stream after each of ours
};

struct Stream {
  std::vector<uint8_t> packets;
  std::vector<uint32_t> frame_offsets;  // in bits, as a context counts them

  uint32_t packet_count() const { return static_cast<uint32_t>(packets.size() / kPacketSize); }
};

// Frames follow each other without gaps, from packet into packet. The headers count them truly.
Stream Pack(const std::vector<Frame>& frames, const PackOptions& options = {});

}  // namespace orvane::xma_writer
