/*
 * Compares the vector conversions with plain scalar formulas, on random samples from fixed seeds,
 * so a failure can be repeated. Frames for the host must match in every bit, apart from NaN; those
 * for the guest must match after rounding and clamping.
 */
#include "conversion.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <random>

namespace orvane::audio {
namespace {

float AnySample(std::mt19937& random) {
  constexpr float kOdd[] = {NAN, INFINITY, -INFINITY, 1e9f, -1e9f, -0.0f, 0.5f, -1.0f, 1.5f};
  // About one sample in eight is an odd value. The others reach slightly beyond 1 on both sides,
  // so saturation is met often.
  if (random() % 8 == 0) return kOdd[random() % std::size(kOdd)];
  return std::uniform_real_distribution(-1.1f, 1.1f)(random);
}

// Comparing bits tells -0.0 from 0.0, while any NaN equals any other.
bool IsSame(float a, float b) {
  return std::bit_cast<uint32_t>(a) == std::bit_cast<uint32_t>(b) ||
         (std::isnan(a) && std::isnan(b));
}

TEST(AudioConversion, FramesForTheHostEqualTheirFormulas) {
  std::mt19937 random(1);
  AudioFrame frame;
  for (auto& channel : frame.samples)
    std::ranges::generate(channel, [&] { return AnySample(random); });
  float six[6 * 256], two[2 * 256];
  Interleave(frame, six);
  MixToStereo(frame, two);
  for (size_t i = 0; i < 256; ++i) {
    const auto sample = [&](int channel) -> float { return frame.samples[channel][i]; };
    for (int c = 0; c < 6; ++c) ASSERT_TRUE(IsSame(six[6 * i + c], sample(c))) << i;
    for (int c = 0; c < 2; ++c) {
      // Adds in the same order as MixToStereo, since another order could round differently.
      ASSERT_TRUE(
          IsSame(two[2 * i + c], (sample(4 + c) + sample(c) + sample(2) * 0.5f) * (1.0f / 2.5f)))
          << i;
    }
  }
}

TEST(AudioConversion, FramesForTheGuestAreRoundedAndSaturated) {
  std::mt19937 random(2);
  float channels[2][512];
  for (auto& channel : channels) std::ranges::generate(channel, [&] { return AnySample(random); });
  for (const size_t count : {1, 2}) {
    be_i16 pcm[1024];
    ConvertFrame(channels[0], count == 2 ? channels[1] : nullptr, pcm);
    for (size_t i = 0; i < 512 * count; ++i) {
      // With two channels, i = 5 is sample 2 of channel 1.
      const float x = channels[i % count][i / count];
      ASSERT_EQ(pcm[i],
                std::isnan(x) ? -32768 : std::clamp(std::rint(x * 32767.0f), -32768.0f, 32767.0f))
          << x;
    }
  }
}

}  // namespace
}  // namespace orvane::audio
