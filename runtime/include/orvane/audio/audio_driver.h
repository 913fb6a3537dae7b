// Plays the frames of one client of the audio system, which owns it.
#pragma once

#include <orvane/core/endian.h>

#include <cstddef>
#include <cstdint>

namespace orvane::audio {

// 5.33 ms of sound, as games submit it.
struct AudioFrame {
  static constexpr int kSampleRate = 48000;
  static constexpr size_t kSampleCount = 256;
  enum Channel {
    kFrontLeft,
    kFrontRight,
    kCenter,
    kLowFrequency,
    kSurroundLeft,
    kSurroundRight,
    kChannelCount
  };

  be_f32 samples[kChannelCount][kSampleCount];
};
static_assert(sizeof(AudioFrame) == 6144);

class AudioDriver {
 public:
  virtual ~AudioDriver() = default;

  // Copies it. Called with the global critical region held. As it plays, the driver releases the
  // client's semaphore, each time to ask for another frame.
  virtual void SubmitFrame(const AudioFrame& frame, uint32_t guest_address) = 0;
};

}  // namespace orvane::audio
