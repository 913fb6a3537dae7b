/*
 * Works the guest's video mode out of the configuration: width and height are chosen separately,
 * so one may come from the window and the other from the preset, then clamped, and the two shape
 * flags are computed from the clamped numbers.
 */
#include <orvane/core/cvar.h>
#include <orvane/graphics/video_mode.h>
#include <orvane/ui/resolution_setting.h>

#include <algorithm>

namespace orvane::graphics {
namespace {

// The video mode's own variable holds over the window's, and that over the preset.
int32_t ChooseExtent(const char* own_name, int32_t own, const char* window_name, int32_t preset) {
  if (cvar::IsFlagModified(own_name)) return own;
  const int32_t window = cvar::GetFlagInt32(window_name);
  // A window extent counts only once it has been set, so its default does not hide the preset.
  if (window > 0 && cvar::IsFlagModified(window_name)) return window;
  return preset > 0 ? preset : own;
}

}  // namespace

X_VIDEO_MODE QueryVideoMode() {
  constexpr int32_t kMaxExtent = 4095;
  int32_t preset_width = 0, preset_height = 0;
  ui::ParseResolution(cvars::resolution(), preset_width, preset_height);
  const int32_t wanted_width =
      ChooseExtent("video_mode_width", cvars::video_mode_width(), "window_width", preset_width);
  const int32_t wanted_height =
      ChooseExtent("video_mode_height", cvars::video_mode_height(), "window_height", preset_height);
  // Clamping comes before the cast, or a negative extent would turn into a huge one.
  const auto width = static_cast<uint32_t>(std::clamp(wanted_width, 640, kMaxExtent));
  const auto height = static_cast<uint32_t>(std::clamp(wanted_height, 480, kMaxExtent));
  return {.display_width = width,
          .display_height = height,
          .is_widescreen = 3 * width >= 4 * height,
          .is_high_definition = width >= 1280 || height >= 720,
          .refresh_rate =
              static_cast<float>(std::clamp<double>(cvars::video_mode_refresh_rate(), 24, 240))};
}

}  // namespace orvane::graphics
