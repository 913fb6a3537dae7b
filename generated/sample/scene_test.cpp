// The sample's scene, on each of the roads that it can take through the GPU to the screen.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <string>

#include "gpu/stage.h"
#include "testing/expected_picture.h"
#include "testing/program_copy.h"
#include "user/x11/testing/test_desktop.h"

namespace sample {
namespace {

using orvane::testing::Entry;
using orvane::testing::ReadText;
using ::testing::HasSubstr;

// Each test has a program copy of its own, while the runs within one test share it and what
// earlier runs left there.
class SceneTest : public ::testing::Test {
 protected:
  // Runs the game to its end and loads the picture at once, as the next run writes to the same
  // file. It checks with EXPECT because ASSERT cannot be used in a function that returns a value.
  compat::Image Draw(const std::string& arguments) {
    EXPECT_EQ(program_.Run({.arguments = arguments}), 0);
    EXPECT_THAT(program_.Log(), HasSubstr("The game ended with code 100\n"));
    return LoadPicture(program_ / "sample.png");
  }

  orvane::testing::ProgramCopy program_{VEYRA_PROGRAM};
};

// Compares the three color channels and leaves out the top byte. 0x102030 and 0x102330 differ by
// 3. Pictures of different sizes give 255, the most there can be, so they fail every limit used
// here.
int LargestDifference(const compat::Image& first, const compat::Image& second) {
  if (first.pixels.size() != second.pixels.size()) return 255;
  int largest = 0;
  for (size_t i = 0; i < first.pixels.size(); ++i) {
    for (const int shift : {0, 8, 16}) {
      const int level = first.pixels[i] >> shift & 255, other = second.pixels[i] >> shift & 255;
      largest = std::max(largest, std::abs(level - other));
    }
  }
  return largest;
}

TEST_F(SceneTest, IsTheSameOnBothRenderTargetPaths) {
  const compat::Image interlocked = Draw("--render_target_path_d3d12=rov");
  EXPECT_EQ(FindFault(interlocked), "");
  EXPECT_THAT(program_.Log(),
              HasSubstr("9 of 9 draws exported their angles; a query counted 2304"));
  // The argument is drawn first, so the log that is read next belongs to this second run.
  EXPECT_LE(LargestDifference(Draw("--render_target_path_d3d12=rtv"), interlocked), 1);
  EXPECT_THAT(program_.Log(), HasSubstr("exported their angles; a query counted 2304 samples."));
}

TEST_F(SceneTest, GivesAStrictDeviceNothingToReport) {
  ASSERT_EQ(program_.Run({.environment = "VEYRA_D3D12_STRICT=1"}), 0);
  EXPECT_EQ(FindFault(LoadPicture(program_ / "sample.png")), "");
  EXPECT_EQ(program_.Errors(), "");
}

// Between a picture of a higher resolution, averaged back, and the plain one. Only where that has
// no edge.
int DifferenceWithinAreas(const compat::Image& fine, const compat::Image& plain) {
  // How many fine pixels lie along one side of a plain one; at 2, four of them make up each plain
  // pixel.
  const size_t scale = fine.width / plain.width;
  const auto level = [](const compat::Image& image, size_t x, size_t y, int shift) {
    return static_cast<int>(image.pixels[y * image.width + x] >> shift & 255);
  };
  int largest = 0;
  // Counts channels, three to a pixel. With a width of 1280, i = 3845 is pixel 1281, so x = 1 and
  // y = 1, and channel 2, so a shift of 16.
  for (size_t i = 0; i < 3 * plain.pixels.size(); ++i) {
    const size_t x = i / 3 % plain.width, y = i / 3 / plain.width;
    // Pixels at the border lack some of the eight neighbors that the contrast is taken from.
    if (x == 0 || y == 0 || x == plain.width - 1 || y == plain.height - 1) continue;
    const int shift = static_cast<int>(i % 3 * 8), here = level(plain, x, y, shift);
    int contrast = 0, difference = 0;
    // One is subtracted after the addition, so the unsigned coordinates do not wrap: both are at
    // least 1 here.
    for (size_t j = 0; j < 9; ++j)
      contrast =
          std::max(contrast, std::abs(level(plain, x + j % 3 - 1, y + j / 3 - 1, shift) - here));
    for (size_t j = 0; j < scale * scale; ++j)
      difference += level(fine, x * scale + j % scale, y * scale + j / scale, shift) - here;
    // Where a neighbor differs by more than 2 there is an edge, which the finer picture may
    // rightly draw differently.
    if (contrast <= 2) largest = std::max(largest, std::abs(difference));
  }
  // The sums are divided only here, rounding down. At scale 2 a sum of 11 gives 2, and 12 gives 3.
  return largest / static_cast<int>(scale * scale);
}

TEST_F(SceneTest, IsFinerAtTwiceTheResolution) {
  const compat::Image plain = Draw("");
  const compat::Image picture = Draw("--resolution_scale=2");
  ASSERT_EQ(picture.width, 2 * kFrameWidth);
  EXPECT_EQ(FindFault(picture), "");
  int divided_pixels = 0;
  // Each pair lies side by side within one plain pixel. In a picture that was merely enlarged,
  // both would be equal and the count would stay 0. The mask keeps the top two bits of each
  // channel.
  for (size_t i = 0; i < picture.pixels.size(); i += 2) {
    divided_pixels += ((picture.pixels[i] ^ picture.pixels[i + 1]) & 0xC0C0C0) != 0;
  }
  EXPECT_GT(divided_pixels, 1000);
  EXPECT_LE(DifferenceWithinAreas(picture, plain), 2);
}

TEST_F(SceneTest, IsDrawnForTheShapeOfTheScreen) {
  // A window of 1280 by 1080 is closer to 4:3 than to 16:9. The pixel width of 0.75 is 4:3 divided
  // by 16:9.
  EXPECT_EQ(FindFault(Draw("--window_width=1280 --window_height=1080"), kTurningFrameCount,
                      kNarrowPixelWidth),
            "");
}

TEST_F(SceneTest, IsWholeFromItsFirstFrameOnceItsPipelinesAreStored) {
  // This run is only there to store the pipelines; the next one captures its first frame with them
  // at hand.
  Draw("");
  Draw("--d3d12_debug_swap_capture_path=first.bmp");
  constexpr size_t kHeaderSize = 54;
  const std::string file = ReadText(program_ / "first.bmp");
  compat::Image first{kFrameWidth, kFrameHeight, std::vector<uint32_t>(kFrameWidth * kFrameHeight)};
  ASSERT_EQ(file.size(), kHeaderSize + 4 * first.pixels.size());
  // The rows of a BMP run from the bottom up, so row 0 is read from the last 4 * kFrameWidth bytes
  // of the file.
  for (size_t row = 0; row < kFrameHeight; ++row) {
    std::memcpy(&first.pixels[row * kFrameWidth], &file[file.size() - 4 * (row + 1) * kFrameWidth],
                4 * kFrameWidth);
  }
  // The capture holds the colors from before the step that Displayed stands for, so that is
  // applied before the comparison.
  std::ranges::transform(first.pixels, first.pixels.begin(), Displayed);
  EXPECT_EQ(FindFault(first, 1), "");
}

TEST_F(SceneTest, FailsTheTourWhenItsPictureCannotBeWritten) {
  // A folder of that name keeps the file from being written, yet the program still has to end with
  // 0.
  std::filesystem::create_directory(program_ / "sample.png");
  ASSERT_EQ(program_.Run(), 0);
  EXPECT_THAT(program_.Log(), ::testing::ContainsRegex("error[^\n]*Stop 7 did not work"));
}

TEST_F(SceneTest, ReachesTheWindowAndTurnsUntilThePlayerEndsIt) {
  compat::TestDesktop desktop;
  program_.Stay();
  program_.Start({.entry = Entry::kSeen});
  ASSERT_TRUE(program_.AwaitLog("Staying: "));
  const auto window = desktop.AwaitWindow("veyra");

  // Left of the die nothing moves.
  const auto still_part = [](compat::Image picture) {
    // Blackens every column from kGaugeLeft on. Both pictures go through this, so only what lies
    // left of it is compared.
    for (size_t i = 0; i < picture.pixels.size(); ++i) {
      if (i % kFrameWidth >= kGaugeLeft) picture.pixels[i] = 0;
    }
    return picture;
  };
  const compat::Image saved = LoadPicture(program_ / "sample.png");
  EXPECT_TRUE(compat::Await([&] {  // once the achievement's toast has gone
    return LargestDifference(still_part(desktop.Screenshot(window)), still_part(saved)) <= 1;
  }));

  // Only the stick tilts the die so far that its bottom is seen.
  const uint32_t dark_below = Ramp(static_cast<uint32_t>((kDarkSquare >> 16) * 0.6f)) / 4;
  const POINT middle = {static_cast<LONG>(kDieColumn) + 8, static_cast<LONG>(kDieRow) + 8};
  desktop.Run("xdotool keydown w");
  EXPECT_TRUE(compat::Await([&] {
    const uint32_t pixel = desktop.PixelAt(window, middle);
    // The numbers are unsigned, so one comparison checks both sides: 2 below dark_below gives 0, 2
    // above gives 4, and 3 below wraps to a huge number.
    return (pixel >> 16) - dark_below + 2 < 5 && (pixel & 255) < 40;
  }));
  // Space and Escape are not let go, so a slow frame cannot miss a short tap.
  desktop.Run("xdotool keyup w keydown space keydown Escape");
  EXPECT_EQ(program_.Wait(), 0);
  EXPECT_THAT(program_.Log(), HasSubstr("The game ended with code 100\n"));
}

}  // namespace
}  // namespace sample
