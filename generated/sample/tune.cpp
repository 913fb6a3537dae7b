/*
 * Composes a tune from overlapping notes and encodes it as XMA for the game to play. WriteTune
 * takes the samples from ComposeTune, packs the encoded frames and copies the packets into the
 * fixed array of a TuneFile. A tune that needs more packets than the array holds throws instead.
 */
#include "tune.h"

#include <xma_writer/xma_writer.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <stdexcept>

namespace sample {
namespace {

using orvane::xma_writer::kFrameSampleCount;

constexpr int kSampleRate = orvane::audio::AudioFrame::kSampleRate;
constexpr size_t kBeat = 20 * kFrameSampleCount;
constexpr size_t kBeatsPerNote = 4;  // each rings on under the next ones

// Semitones above 440 Hz.
constexpr int kNotes[] = {-9, -2, 3, 7, 5, 3, -2, 0, -12, -5, 0, 3, 2, -2, 5, 3};

}  // namespace

std::vector<float> ComposeTune() {
  // 16 notes and 4 more beats make 20. The last note fills beats 15 to 18, so beat 19 stays
  // silent.
  std::vector<float> samples((std::size(kNotes) + kBeatsPerNote) * kBeat);
  for (size_t note = 0; note < std::size(kNotes); ++note) {
    // Twelve semitones double the pitch, so -12 gives 220 Hz.
    const double speed = 2 * std::numbers::pi * 440 * std::exp2(kNotes[note] / 12.0) / kSampleRate;
    for (size_t i = 0; i < kBeatsPerNote * kBeat; ++i) {
      const double left = 1 - static_cast<double>(i) / (kBeatsPerNote * kBeat);
      // Rises over 400 samples, because a sudden start would click, then falls with the cube of
      // what is left.
      const double loudness = 0.15 * std::min(1.0, i / 400.0) * left * left * left;
      // Added, not assigned, since up to four notes sound at once.
      samples[note * kBeat + i] += static_cast<float>(
          loudness * (std::sin(speed * i) + 0.3 * left * std::sin(2 * speed * i)));
    }
  }
  return samples;
}

TuneFile WriteTune() {
  using namespace orvane::xma_writer;  // NOLINT
  const Stream stream = Pack(EncodeFrames(kSampleRate, {ComposeTune()}));
  if (stream.packet_count() > TuneFile::kMostPackets)
    throw std::length_error("the tune is too long");
  TuneFile file = {.packet_count = stream.packet_count(),
                   .loop_end_offset = stream.frame_offsets.back()};
  // Needs the check above, as the copy itself knows no limit.
  std::ranges::copy(stream.packets, reinterpret_cast<uint8_t*>(file.packets));
  return file;
}

}  // namespace sample
