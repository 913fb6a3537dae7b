/*
 * Converts sound between guest and host layouts, four samples at a time. The two functions for the
 * host read big-endian channels through LoadFour and write interleaved floats; ConvertFrame goes
 * the other way, through ScaleFour, to big-endian 16-bit samples. Loads and stores are unaligned,
 * so the buffers need no special alignment, but the byte shuffles need SSSE3.
 */
#include "conversion.h"

#include <tmmintrin.h>

namespace orvane::audio {
namespace {

__m128 LoadFour(const be_f32* samples) {
  const __m128i reversed = _mm_setr_epi8(3, 2, 1, 0, 7, 6, 5, 4, 11, 10, 9, 8, 15, 14, 13, 12);
  const __m128i words = _mm_loadu_si128(reinterpret_cast<const __m128i*>(samples));
  return _mm_castsi128_ps(_mm_shuffle_epi8(words, reversed));
}

__m128i ScaleFour(const float* samples) {
  const __m128 highest = _mm_set1_ps(32767.0f);
  // What is too low for an integer, and NaN, which the minimum lets pass, convert to the lowest
  // one.
  return _mm_cvtps_epi32(_mm_min_ps(highest, _mm_loadu_ps(samples) * highest));
}

}  // namespace

void Interleave(const AudioFrame& frame, float* out) {
  constexpr size_t kStride = AudioFrame::kChannelCount;
  for (size_t i = 0; i < AudioFrame::kSampleCount; i += 4, out += 4 * kStride) {
    __m128 rows[kStride];
    for (size_t channel = 0; channel < kStride; ++channel)
      rows[channel] = LoadFour(&frame.samples[channel][i]);
    // Afterwards row j holds channels 0 to 3 of sample i + j; channels 4 and 5 are added one by
    // one.
    _MM_TRANSPOSE4_PS(rows[0], rows[1], rows[2], rows[3]);
    for (size_t j = 0; j < 4; ++j) {
      _mm_storeu_ps(out + j * kStride, rows[j]);
      out[j * kStride + 4] = rows[4][j];
      out[j * kStride + 5] = rows[5][j];
    }
  }
}

void MixToStereo(const AudioFrame& frame, float* out) {
  using enum AudioFrame::Channel;
  // The weights 1, 1 and 0.5 sum to 2.5, so three channels at full scale give 1.
  const __m128 scale = _mm_set1_ps(1.0f / 2.5f);
  for (size_t i = 0; i < AudioFrame::kSampleCount; i += 4, out += 8) {
    const auto load = [&](AudioFrame::Channel channel) {
      return LoadFour(&frame.samples[channel][i]);
    };
    const __m128 center = load(kCenter) * _mm_set1_ps(0.5f);
    // The order of the additions decides the last bit, and the test compares bits.
    const __m128 left = (load(kSurroundLeft) + load(kFrontLeft) + center) * scale;
    const __m128 right = (load(kSurroundRight) + load(kFrontRight) + center) * scale;
    _mm_storeu_ps(out, _mm_unpacklo_ps(left, right));
    _mm_storeu_ps(out + 4, _mm_unpackhi_ps(left, right));
  }
}

void ConvertFrame(const float* left, const float* right, be_i16* out) {
  // Both swap each sample's bytes; the second also pairs the vector's halves.
  const __m128i mono = _mm_setr_epi8(1, 0, 3, 2, 5, 4, 7, 6, 9, 8, 11, 10, 13, 12, 15, 14);
  const __m128i stereo = _mm_setr_epi8(1, 0, 9, 8, 3, 2, 11, 10, 5, 4, 13, 12, 7, 6, 15, 14);
  // Each pass writes eight samples: eight from `left` alone, or four from each side. Packed pairs
  // lie as L0 to L3, R0 to R3 and are shuffled into L0 R0 L1 R1 and so on.
  for (size_t i = 0; i < kXmaFrameSampleCount; i += right ? 4 : 8, out += 8) {
    const __m128i packed =
        _mm_packs_epi32(ScaleFour(left + i), ScaleFour(right ? right + i : left + i + 4));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out),
                     _mm_shuffle_epi8(packed, right ? stereo : mono));
  }
}

}  // namespace orvane::audio
