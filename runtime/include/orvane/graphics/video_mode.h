// The display as the game is told of it. It follows the configuration at once; for any thread.
#pragma once

#include <orvane/core/endian.h>

#include <cstdint>

namespace orvane::graphics {

// As it lies in guest memory.
struct X_VIDEO_MODE {
  be_u32 display_width;
  be_u32 display_height;
  be_u32 is_interlaced;
  be_u32 is_widescreen;  // from 4:3 on
  be_u32 is_high_definition;
  be<float> refresh_rate;
  be_u32 video_standard = 1;
  be_u32 unknown_1C = 0x4A;
  be_u32 unknown_20 = 1;
  be_u32 reserved[3];
};
static_assert(sizeof(X_VIDEO_MODE) == 48);

X_VIDEO_MODE QueryVideoMode();

}  // namespace orvane::graphics
