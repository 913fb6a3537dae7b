// What the GPU shows. The picture that the game's threads have drawn is the backdrop. Before it
// hangs a die with a ring and fireflies round it, and below is a gauge of how far it has turned.
#pragma once

#include <cmath>
#include <cstdint>
#include <numbers>

#include "scene.h"

namespace sample {

inline constexpr uint32_t kFrameWidth = kPictureWidth;
inline constexpr uint32_t kFrameHeight = kPictureHeight;

// Angles are counted in steps, of which a whole turn has 65,536.
inline constexpr float kRadiansPerStep = std::numbers::pi_v<float> / 0x8000;
inline constexpr int32_t kFirstPitch = 0x1200;
inline constexpr int32_t kYawPerFrame = 0x160;
inline constexpr uint32_t kTurningFrameCount = 16;  // of the tour, which then holds still

// The die has sides of 2. It turns about its y axis by the yaw, then about x by the pitch.
inline constexpr float kDieColumn = 960, kDieRow = 160;
inline constexpr float kDieDistance = 9;
inline constexpr float kDieFocalLength = 620;  // in pixels
inline constexpr float kRingInnerRadius = 1.8f, kRingOuterRadius = 2.4f;
inline constexpr float kFireflyDistance = 2.9f;  // the largest
inline constexpr float kFireflySize = 12;        // in pixels
inline constexpr auto kFireflyEighths = static_cast<uint16_t>(8 * kFireflySize);

// Colours, as 0xRRGGBB
inline constexpr uint32_t kEmblemGround = 0x1C2F5E;
inline constexpr uint32_t kLightSquare = 0xFFDF9C, kDarkSquare = 0xA54929;
inline constexpr uint32_t kRingInner = 0xFFE0A0, kRingOuter = 0x60C0FF;
inline constexpr uint32_t kGaugeOn = 0xFFD070, kGaugeOff = 0x302838;

// A row of cells, which are lit from the left.
inline constexpr uint32_t kGaugeCellCount = 64;
inline constexpr uint32_t kGaugeCellSize = 6;  // in pixels
inline constexpr uint32_t kGaugeLeft = 448, kGaugeTop = 684;
inline constexpr uint32_t kGaugePixelCount = kGaugeCellCount * kGaugeCellSize * kGaugeCellSize;

// The display's ramp, from eight bits to ten. It lifts the shadows a little.
inline uint16_t Ramp(uint32_t level) {
  return static_cast<uint16_t>(std::lround(1023 * std::pow(level / 255.0, 0.9)));
}

}  // namespace sample
