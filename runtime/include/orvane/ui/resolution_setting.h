// The resolution that the player has set, as `resolution` or as width and height. The window starts
// at that size, unless it has one of its own.
#pragma once

#include <orvane/core/cvar_declare.h>

#include <cstdint>
#include <string>
#include <string_view>

ORVANE_CVAR_DECLARE(int32_t, video_mode_width);
ORVANE_CVAR_DECLARE(int32_t, video_mode_height);
ORVANE_CVAR_DECLARE(std::string, resolution);
ORVANE_CVAR_DECLARE(double, video_mode_refresh_rate);

namespace orvane::ui {

// "1280x720" or a preset such as "720p" or "4k"; case, white space, "-" and "_" do not matter.
// Failure leaves both outputs as they are.
bool ParseResolution(std::string_view text, int32_t& width, int32_t& height);

}  // namespace orvane::ui
