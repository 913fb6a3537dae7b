/*
 * Runs both generated depth shaders on chosen host depths and compares each output with the
 * processor's conversion to the guest's 24-bit float and back. The inputs cluster where truncation
 * and rounding change their result, so a shader that is off by one bit should show.
 */
#include "float24_shaders.h"

#include <compat/testing/shader_runner.h>
#include <gmock/gmock.h>
#include <orvane/graphics/registers/value_conversions.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <random>

#include "dxbc/testing/checker.h"

namespace orvane::graphics::d3d12 {
namespace {

// Around every binade's ends and around ties, then anywhere.
std::vector<float> HostDepths() {
  std::vector<float> depths = {0.0f, -0.0f, -0.25f, 0.75f, 3.0f, NAN, INFINITY, -INFINITY};
  std::mt19937 random(1);
  // From 2^-42, well below what the guest can hold, up to just under 1.
  for (uint32_t exponent = 85; exponent <= 126; ++exponent) {
    const auto add = [&](uint32_t mantissa) {
      depths.push_back(std::bit_cast<float>(exponent << 23 | (mantissa & 0x7FFFFF)));
    };
    for (uint32_t bit = 0; bit < 23; ++bit) {
      // Where three bits are lost, 4 and 12 are ties: to even, 4 goes down to 0 and 12 up to 16.
      for (const uint32_t odd : {1u, 3u}) {
        for (const uint32_t step : {~0u, 0u, 1u}) add((odd << bit) + step);
      }
    }
    // All ones, where rounding carries into the exponent.
    add(~0u);
    for (int i = 0; i < 200; ++i) add(static_cast<uint32_t>(random()));
  }
  return depths;
}

TEST(Float24Shaders, EqualTheConversionsOfTheProcessor) {
  for (const bool rounds : {false, true}) {
    const std::vector<uint8_t> shader =
        rounds ? WriteFloat24RoundingPixelShader() : WriteFloat24TruncatingPixelShader();
    EXPECT_THAT(dxbc::CheckContainer(shader), ::testing::IsEmpty());
    compat::ShaderRunner runner(shader);
    ASSERT_EQ(runner.error(), "");
    for (const float depth : HostDepths()) {
      runner.SetInput(0, "SV_Position", 0, {0, 0, std::bit_cast<uint32_t>(depth), 0});
      runner.Run(1);
      // Saturation in a shader turns NaN into 0, which std::clamp would not do.
      const float guest = std::isnan(depth) ? 0 : std::clamp(2 * depth, 0.0f, 1.0f);
      ASSERT_EQ(
          std::bit_cast<float>(runner.Output(0, rounds ? "SV_Depth" : "SV_DepthLessEqual", 0)[0]),
          xenos::Float20e4To32(xenos::Float32To20e4(guest, rounds)) / 2)
          << std::hexfloat << depth << (rounds ? " rounded" : " truncated");
    }
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
