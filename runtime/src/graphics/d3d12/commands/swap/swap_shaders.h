// The compute shaders between the game's front buffer and the presenter: one thread per pixel.
#pragma once

#include <cstdint>
#include <vector>

namespace orvane::graphics::d3d12 {

inline constexpr uint32_t kSwapGroupWidth = 16;
inline constexpr uint32_t kSwapGroupHeight = 8;

enum class GammaRamp { kTable, kPwl };
enum class FxaaQuality { kDefault, kExtreme };

// The root constants of FXAA; gamma takes the first two.
struct SwapConstants {
  uint32_t width;
  uint32_t height;
  float width_inverse;
  float height_inverse;
};

// t1 through the ramp at t0 into u0. Alpha is 1, or the luma that FXAA reads.
std::vector<uint8_t> WriteGammaShader(GammaRamp ramp, bool with_luma);

// t0, sampled by s0, into u0.
std::vector<uint8_t> WriteFxaaShader(FxaaQuality quality);

}  // namespace orvane::graphics::d3d12
