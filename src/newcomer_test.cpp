// The menu in the program, as a newcomer without a pad comes to it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "testing/program_copy.h"
#include "user/x11/testing/test_desktop.h"

namespace veyra {
namespace {

using compat::Image;
using compat::TestDesktop;
using orvane::testing::Entry;
using orvane::testing::ReadText;
using ::testing::HasSubstr;

constexpr const char* kLauncherTitle = "Tavric Veyra Recomp";

std::vector<uint32_t> RowOf(const Image& image, uint32_t y, uint32_t left, uint32_t right) {
  const auto row = image.pixels.begin() + y * image.width;
  return {row + left, row + right};
}

class Newcomer : public ::testing::Test {
 protected:
  void PlayFromTheLauncher() {
    program_.Stay();
    program_.Start({.entry = Entry::kLauncher});
    window_ = desktop_.AwaitWindow(kLauncherTitle);
    ASSERT_TRUE(program_.RunUntil([&] { return desktop_.PixelAt(window_, {751, 210}) != 0; }));
    Look("launcher");
    desktop_.Press("Return");
    ASSERT_TRUE(program_.AwaitLog("Staying: "));
    window_ = desktop_.AwaitWindow("veyra");
  }

  // The game asks for the keys once a frame, and its gauge, which shows below the menu, moves
  // every few frames.
  void AwaitPolls() {
    const auto gauge = [&] {
      const std::vector<uint32_t> row = RowOf(desktop_.Screenshot(window_), 688, 448, 832);
      return std::ranges::count_if(row, [](uint32_t pixel) { return (pixel >> 16 & 255) > 150; });
    };
    for (int change = 0; change < 2; ++change) {
      const auto before = gauge();
      ASSERT_TRUE(program_.RunUntil([&] { return gauge() != before; }));
    }
  }
  void Press(const std::string& keys) {
    desktop_.Run("xdotool keydown " + keys);
    AwaitPolls();
    desktop_.Run("xdotool keyup " + keys);
    AwaitPolls();
  }

  // The menu opens at the first row of each page.
  void MoveToEighthRow() {
    for (int row = 1; row < 8; ++row) Press("Down");
  }

  // For people: VEYRA_PICTURES names a folder.
  void Look(const std::string& name) {
    if (const char* const folder = std::getenv("VEYRA_PICTURES"))
      desktop_.SaveScreenshot(window_, std::string(folder) + "/" + name + ".png");
  }

  TestDesktop desktop_;
  orvane::testing::ProgramCopy program_{VEYRA_PROGRAM};
  TestDesktop::WindowId window_ = 0;
};

TEST_F(Newcomer, GoesFromTheLauncherToTheMenuAndChangesPictureAndWindow) {
  ASSERT_NO_FATAL_FAILURE(PlayFromTheLauncher());
  const auto floor = [&] { return RowOf(desktop_.Screenshot(window_), 560, 100, 400); };
  const std::vector<uint32_t> plain_floor = floor();
  Look("sample");

  Press("Escape Tab");
  Look("menu");
  ASSERT_NE(floor(), plain_floor);
  MoveToEighthRow();
  Press("Right");
  Look("changed");
  EXPECT_THAT(ReadText(program_ / "veyra.toml"), HasSubstr("swap_post_effect = \"fxaa\""));
  Press("Shift_L");
  Look("closed");

  // The edges of the tiles are smoothed, and nothing else has changed.
  const std::vector<uint32_t> smooth_floor = floor();
  EXPECT_NE(smooth_floor, plain_floor);
  EXPECT_NEAR(smooth_floor[0] & 255, plain_floor[0] & 255, 2);

  desktop_.Run("xdotool keydown space Escape");
  EXPECT_EQ(program_.Wait(), 0);
  EXPECT_THAT(program_.Log(), HasSubstr("The game ended with code 100\n"));
  desktop_.Run("xdotool keyup space Escape");

  // The launcher keeps the choice, and the window.
  ASSERT_NO_FATAL_FAILURE(PlayFromTheLauncher());
  EXPECT_EQ(floor(), smooth_floor);

  Press("Escape Tab");
  Press("q");
  MoveToEighthRow();
  Look("fullscreen_row");
  desktop_.Run("xdotool keydown space");
  EXPECT_TRUE(program_.RunUntil([&] {
    const RECT bounds = desktop_.BoundsOf(window_);
    return bounds.right - bounds.left == 1920 && bounds.bottom - bounds.top == 1080;
  }));
  Look("fullscreen");
}

}  // namespace
}  // namespace veyra
