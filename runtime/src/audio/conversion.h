// Samples from one layout into another.
#pragma once

#include <orvane/audio/audio_driver.h>

#include <cstddef>

namespace orvane::audio {

// For the host: one sample of each of the six channels after the other.
void Interleave(const AudioFrame& frame, float* out);
// For the host: pairs of left and right, without the low-frequency channel. Nothing is clamped.
void MixToStereo(const AudioFrame& frame, float* out);

inline constexpr size_t kXmaFrameSampleCount = 512;
// For the guest: a decoded frame as 16-bit samples, in pairs unless `right` is null. NaN becomes
// the lowest value.
void ConvertFrame(const float* left, const float* right, be_i16* out);

}  // namespace orvane::audio
