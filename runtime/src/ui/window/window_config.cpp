// The window's configuration variables, and the size that it starts with.
#include <orvane/core/cvar.h>
#include <orvane/ui/resolution_setting.h>
#include <orvane/ui/window.h>

#include <algorithm>

#include "ui/win32/win32_window.h"

using orvane::cvar::Lifecycle;

// Bounds the window variables through their ranges, and lengths taken from the video mode or the
// preset through the clamp in StartupLength.
constexpr int32_t kLargestSide = 8192;

ORVANE_CVAR(int32_t, window_width, 0, "UI/Window",
            "Startup window width in logical pixels (0 = use app default)")
    .range(0, kLargestSide)
    .lifecycle(Lifecycle::RequiresRestart);
ORVANE_CVAR(int32_t, window_height, 0, "UI/Window",
            "Startup window height in logical pixels (0 = use app default)")
    .range(0, kLargestSide)
    .lifecycle(Lifecycle::RequiresRestart);
ORVANE_CVAR(bool, fullscreen, false, "UI/Window", "Start the window in fullscreen mode")
    .lifecycle(Lifecycle::RequiresRestart);
ORVANE_CVAR(int32_t, monitor, 0, "UI/Window",
            "Monitor index to display on (0 = default, 1 = primary, 2 = second monitor, etc.)")
    .range(0, 16)
    .lifecycle(Lifecycle::RequiresRestart);

namespace orvane::ui {
namespace {

// Of the width or the height, from the variables that speak about it. `preset` is 0 without one.
uint32_t StartupLength(std::string_view window_flag, std::string_view video_mode_flag,
                       int32_t preset, uint32_t fallback) {
  // The window's own variable wins over the rest, and 0 passes the choice on.
  if (const int32_t own = cvar::GetFlagInt32(window_flag); own != 0) {
    return own > 0 ? static_cast<uint32_t>(own) : fallback;
  }
  // The video mode variables have defaults of their own, 1280 and 720. Unless somebody has set
  // them they must not count, or the preset and the application's default would never get a turn.
  const int32_t video_mode =
      cvar::IsFlagModified(video_mode_flag) ? cvar::GetFlagInt32(video_mode_flag) : 0;
  const int32_t length = video_mode > 0 ? video_mode : preset;
  // The preset has no range of its own: "9000x9000" is cut to 8192 here.
  return length > 0 ? static_cast<uint32_t>(std::min(length, kLargestSide)) : fallback;
}

}  // namespace

// Width and height are chosen apart: window_width 1600 with the preset "1080p" gives 1600x1080.
// The context must be a Win32WindowedAppContext, as the cast does not check it.
std::unique_ptr<Window> Window::Create(WindowedAppContext& app_context, std::string_view title,
                                       uint32_t default_width, uint32_t default_height) {
  int32_t preset_width = 0, preset_height = 0;
  // The result can be ignored, because a text that does not parse leaves both at 0, which
  // StartupLength takes for no preset.
  ParseResolution(cvars::resolution(), preset_width, preset_height);
  return std::make_unique<Win32Window>(
      static_cast<Win32WindowedAppContext&>(app_context), title,
      StartupLength("window_width", "video_mode_width", preset_width, default_width),
      StartupLength("window_height", "video_mode_height", preset_height, default_height));
}

}  // namespace orvane::ui
