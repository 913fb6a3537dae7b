/*
 * Checks which texts parse as a resolution, and how the startup size comes together from the
 * window, video mode and preset variables.
 */
#include <gtest/gtest.h>
#include <orvane/core/cvar.h>
#include <orvane/ui/resolution_setting.h>

#include "ui/win32/testing/recorded_window.h"

namespace orvane::ui {
namespace {

TEST(VideoMode, ParsesResolutions) {
  // Marks the texts that must be refused. A parsed length is at least 1, so -1 also shows that a
  // failed call wrote nothing.
  constexpr int32_t kUntouched = -1;
  const struct {
    std::string_view text;
    int32_t width = kUntouched;
    int32_t height = kUntouched;
  } cases[] = {{"4K", 3840, 2160},
               {"1080 P", 1920, 1080},
               {" 1920 X 1_080\t", 1920, 1080},
               {"-5x7", 5, 7},
               {""},
               {"1920x"},
               {"x1080"},
               {"0x720"},
               {"1280x720p"},
               {"1x2x3"},
               {"2147483648x1"},
               {"1081p"},
               {"\xFF"}};
  for (const auto& c : cases) {
    int32_t width = kUntouched, height = kUntouched;
    EXPECT_EQ(ParseResolution(c.text, width, height), c.width != kUntouched) << c.text;
    EXPECT_EQ(std::pair(width, height), std::pair(c.width, c.height)) << c.text;
  }
}

// A side that no variable sets comes out as the default, 640 or 480. The preset "9000x9000" shows
// the clamp to 8192 on the width, while the height follows its video mode variable.
TEST(WindowConfig, ChoosesWidthAndHeightApart) {
  const struct {
    int line;
    std::vector<std::pair<const char*, const char*>> settings;
    std::string size;
  } cases[] = {
      {__LINE__, {}, "size 640x480"},
      {__LINE__, {{"resolution", "nonsense"}}, "size 640x480"},
      {__LINE__, {{"window_width", "1600"}, {"resolution", "1080p"}}, "size 1600x1080"},
      {__LINE__, {{"window_width", "0"}, {"video_mode_width", "800"}}, "size 800x480"},
      {__LINE__, {{"video_mode_height", "600"}, {"resolution", "9000x9000"}}, "size 8192x600"},
      {__LINE__, {{"video_mode_height", "600"}, {"window_height", "100"}}, "size 640x100"},
  };
  for (const auto& c : cases) {
    for (const auto& [name, value] : c.settings) EXPECT_TRUE(cvar::SetFlagByName(name, value));
    testing::RecordedWindow window;
    window->Open();
    EXPECT_EQ(window.Take("size"), testing::Events{c.size}) << c.line;
    // The flags are shared by the whole process, so one case would leak into the next.
    cvar::ResetAllFlags();
  }
}

}  // namespace
}  // namespace orvane::ui
