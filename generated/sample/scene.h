// What the game's picture shows. It lies in a file of the game's folder, as the console's programs
// have their numbers: big-endian, and in rows of four, which is what its vector unit loads.
#pragma once

#include <orvane/core/endian.h>

#include <cstdint>

namespace sample {

using orvane::be_f32;
using orvane::be_u32;

inline constexpr uint32_t kPictureWidth = 1280;
inline constexpr uint32_t kPictureHeight = 720;
// The picture has as many pixels on a screen of 4:3, where they are narrower than high.
inline constexpr float kNarrowPixelWidth = 0.75f;

struct Color {
  be_f32 red, green, blue;
};
struct Place {
  be_f32 x, y, z;
};

struct Sphere {
  Place center;
  be_f32 radius;
  Color tint;
  be_f32 unused;
};

struct alignas(16) Scene {
  be_u32 sphere_count = 7;
  be_f32 center_column = 640;  // of the picture, which the camera looks at
  be_f32 horizon_row = 300;
  be_f32 focal_length = 620;  // in pixels
  Place camera = {0.5f, 1.25f, -0.6f};
  be_f32 bounce_distance = 0.001f;  // keeps a reflected ray from meeting the same place again
  Place sun = {-0.4521529f, 0.2210525f, 0.8641143f};  // the way there, of length 1
  be_f32 sun_brightness = 4;
  Color sunlight = {1.0f, 0.75f, 0.45f};
  be_f32 sky_glow = 0.45f;
  Color zenith = {0.05f, 0.12f, 0.35f};
  be_f32 shade = 0.3f;  // how much light shadows get
  Color horizon = {0.95f, 0.5f, 0.28f};
  be_f32 haze = 0.004f;
  Color dark_tile = {0.1f, 0.09f, 0.13f};
  be_f32 floor_gloss = 0.35f;
  Color light_tile = {0.62f, 0.55f, 0.5f};
  be_f32 pixel_width = 1;  // for a height of 1
  Sphere spheres[7] = {
      {{0.5f, 1.0f, 5.2f}, 1.0f, {1.0f, 0.8f, 0.42f}},
      {{-1.65f, 0.8f, 6.0f}, 0.8f, {0.95f, 0.45f, 0.35f}},
      {{2.6f, 0.7f, 5.3f}, 0.7f, {0.4f, 0.75f, 0.95f}},
      {{-0.55f, 0.35f, 3.9f}, 0.35f, {0.55f, 0.95f, 0.6f}},
      {{1.45f, 0.28f, 3.6f}, 0.28f, {0.95f, 0.95f, 0.95f}},
      {{-3.1f, 1.5f, 10.0f}, 1.5f, {0.85f, 0.85f, 0.9f}},
      {{4.9f, 1.2f, 9.0f}, 1.2f, {0.8f, 0.5f, 0.95f}},
  };
};
static_assert(sizeof(Sphere) == 32 && sizeof(Scene) == 8 * 16 + 7 * sizeof(Sphere));

}  // namespace sample
