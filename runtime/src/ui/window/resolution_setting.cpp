/*
 * Defines the guest video mode variables and parses a resolution text. The text is first
 * normalized, then read as two lengths around an "x", or looked up among the presets if it has
 * none.
 */
#include <orvane/core/cvar.h>
#include <orvane/ui/resolution_setting.h>

#include <algorithm>
#include <charconv>
#include <optional>

using orvane::cvar::Lifecycle;

ORVANE_CVAR(int32_t, video_mode_width, 1280, "GPU", "Guest video mode width in pixels")
    .range(640, 4095)
    .lifecycle(Lifecycle::RequiresRestart);
ORVANE_CVAR(int32_t, video_mode_height, 720, "GPU", "Guest video mode height in pixels")
    .range(480, 4095)
    .lifecycle(Lifecycle::RequiresRestart);
ORVANE_CVAR(std::string, resolution, "", "GPU",
            "Common resolution preset for both guest video mode and startup window (for example: "
            "720p, 1080p, 1440p, 4k, 1280x720)")
    .lifecycle(Lifecycle::RequiresRestart);
ORVANE_CVAR(double, video_mode_refresh_rate, 60, "GPU", "Guest video mode refresh rate in Hz")
    .range(24, 240)
    .lifecycle(Lifecycle::RequiresRestart);

namespace orvane::ui {
namespace {

struct Preset {
  std::string_view name;
  int32_t width;
  int32_t height;
};
constexpr Preset kPresets[] = {
    {"480p", 640, 480},    {"540p", 960, 540},    {"720p", 1280, 720},
    {"900p", 1600, 900},   {"1080p", 1920, 1080}, {"1440p", 2560, 1440},
    {"1800p", 3200, 1800}, {"2160p", 3840, 2160}, {"4k", 3840, 2160},
};

// By bytes: the text comes from outside and need not be UTF-8.
std::string Normalize(std::string_view text) {
  // Dropped wherever they stand, so "1080 P" becomes "1080p". A minus sign goes too: "-5x7" is
  // read as 5 by 7.
  constexpr std::string_view kIgnored = " \t\n\v\f\r-_";
  std::string result;
  for (const char c : text) {
    if (kIgnored.find(c) != std::string_view::npos) continue;
    result += c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
  }
  return result;
}

// The digits must fill the whole text and give 1 to 2147483647. "720p" fails because parsing stops
// at the "p", and 2147483648 because it overflows.
std::optional<int32_t> ParseLength(std::string_view text) {
  int32_t value = 0;
  const char* const end = text.data() + text.size();
  const auto result = std::from_chars(text.data(), end, value);
  if (result.ec != std::errc{} || result.ptr != end || value <= 0) return std::nullopt;
  return value;
}

}  // namespace

// On failure width and height keep their values, which lets a caller preset them to mean "none".
bool ParseResolution(std::string_view text, int32_t& width, int32_t& height) {
  const std::string name = Normalize(text);
  // Splits at the first "x", so "1x2x3" leaves "2x3" on the right, which is no length. No preset
  // name contains an "x".
  if (const size_t cross = name.find('x'); cross != std::string::npos) {
    const auto left = ParseLength(name.substr(0, cross));
    const auto right = ParseLength(name.substr(cross + 1));
    // Both sides are checked before either result is written.
    if (!left || !right) return false;
    width = *left;
    height = *right;
    return true;
  }
  const auto preset = std::ranges::find(kPresets, name, &Preset::name);
  if (preset == std::end(kPresets)) return false;
  width = preset->width;
  height = preset->height;
  return true;
}

}  // namespace orvane::ui
