/*
 * Checks the paint plan in two ways. A table compares exact passes and bars for chosen sizes,
 * settings and variables, and a random test checks what has to hold for any plan: picture and bars
 * together cover the target without gap or overlap. Where the aspect has to be kept, the random
 * test also compares the picture with a floating-point calculation of its own.
 */
#include "ui/presenter/paint_flow.h"

#include <gmock/gmock.h>
#include <orvane/core/cvar.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "testing/long_tests.h"

namespace orvane::ui {
namespace {

using Pass = GuestOutputPaintFlow::Pass;
using Rectangle = GuestOutputPaintFlow::Rectangle;
using enum PaintEffect;

class PaintFlow : public ::testing::Test {
 protected:
  ~PaintFlow() override { cvar::ResetAllFlags(); }
};

TEST_F(PaintFlow, Cases) {
  constexpr GuestOutputInfo kOld{640, 480, 4, 3}, kWide{1280, 720, 16, 9};
  // At 1280x720 this one keeps the plain effect despite kDither, while kWide, which lacks the
  // flag, is dithered at the same size.
  constexpr GuestOutputInfo kWide8{1280, 720, 16, 9, true};
  constexpr GuestOutputPaintSettings kCut{.allow_overscan_cutoff = true}, kDither{.dither = true};
  // For 4:3 on 1920x1080, 1080 * 4 / 3 = 1440 columns leave (1920 - 1440) / 2 = 240 on each side.
  // If a tenth of the height may go, 1080 / 0.9 = 1200 lines start at -60. A safe area of 0 turns
  // the cut off.
  const struct {
    int line;
    GuestOutputInfo info;
    PixelSize surface;
    GuestOutputPaintSettings settings;
    std::optional<Pass> pass;
    std::vector<Rectangle> bars;
    // Repeats the variable's default, so a row without one of its own changes nothing.
    std::pair<const char*, const char*> variable = {"present_letterbox", "true"};
    std::optional<PixelSize> target = {};
  } cases[] = {
      // clang-format off
      {__LINE__, kOld, {1920, 1080}, {}, Pass{kBilinear, 240, 0, 1440, 1080},
       {{0, 0, 240, 1080}, {1680, 0, 240, 1080}}},
      {__LINE__, kOld, {1920, 1080}, kCut, Pass{kBilinear, 160, -60, 1600, 1200},
       {{0, 0, 160, 1080}, {1760, 0, 160, 1080}}},
      {__LINE__, kOld, {1920, 1080}, kCut, Pass{kBilinear, 240, 0, 1440, 1080},
       {{0, 0, 240, 1080}, {1680, 0, 240, 1080}}, {"present_safe_area_y", "0"}},
      {__LINE__, kOld, {1920, 1080}, {}, Pass{kBilinear, 0, 0, 1920, 1080}, {},
       {"present_letterbox", "false"}},
      {__LINE__, kWide, {1280, 1024}, {}, Pass{kBilinear, 0, 152, 1280, 720},
       {{0, 0, 1280, 152}, {0, 872, 1280, 152}}},
      {__LINE__, kWide8, {1280, 720}, kDither, Pass{kBilinear, 0, 0, 1280, 720}, {}},
      {__LINE__, kWide8, {1920, 1080}, kDither, Pass{kBilinearDither, 0, 0, 1920, 1080}, {}},
      {__LINE__, kWide, {1280, 720}, kDither, Pass{kBilinearDither, 0, 0, 1280, 720}, {}},
      {__LINE__, {1280, 720, 0, 9}, {800, 600}, {}, {}, {{0, 0, 800, 600}}},
      {__LINE__, kWide, {0, 0}, {}, {}, {{0, 0, 8, 6}}, {"present_letterbox", "true"}, {{8, 6}}},
      {__LINE__, {8, 8, 1000, 1}, {100, 100}, {}, {}, {{0, 0, 100, 100}}},  // rounds to nothing
      // -61 of 100 is -91.5 of 150.
      {__LINE__, {8, 8, 222, 100}, {100, 100}, kCut, Pass{kBilinear, -92, 0, 333, 150}, {},
       {"present_safe_area_x", "40"}, {{150, 150}}},
      // clang-format on
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.line);
    // The previous row's variable would otherwise still hold.
    cvar::ResetAllFlags();
    ASSERT_TRUE(cvar::SetFlagByName(c.variable.first, c.variable.second));
    const auto flow =
        PlanGuestOutputPaint(c.info, c.surface, c.target.value_or(c.surface), c.settings);
    EXPECT_EQ(flow.pass, c.pass);
    EXPECT_EQ(flow.letterbox_clear_rectangles, c.bars);
  }
}

TEST_F(PaintFlow, PictureAndBarsCoverEveryPixelOnce) {
  std::mt19937 random(17);
  const auto pick = [&](uint32_t least, uint32_t most) {
    return std::uniform_int_distribution(least, most)(random);
  };
  for (int round = 0; round < testing::Rounds(3000, 100000); ++round) {
    // Goes down to one pixel, where rounding can leave a picture without rows or columns.
    const PixelSize surface{pick(1, 120), pick(1, 120)};
    const bool is_stretched = pick(0, 3) == 0;
    const PixelSize target = is_stretched ? PixelSize{pick(1, 120), pick(1, 120)} : surface;
    const GuestOutputInfo info{64, 64, pick(1, 21), pick(1, 21)};
    const uint32_t safe_x = pick(0, 100), safe_y = pick(0, 100);
    const bool cuts = pick(0, 1), has_bars = pick(0, 3) != 0;
    cvar::SetFlagByName("present_safe_area_x", std::to_string(safe_x));
    cvar::SetFlagByName("present_safe_area_y", std::to_string(safe_y));
    cvar::SetFlagByName("present_letterbox", has_bars ? "true" : "false");
    const auto flow = PlanGuestOutputPaint(info, surface, target, {.allow_overscan_cutoff = cuts});

    std::vector<int> coverage(target.width * target.height);
    const auto cover = [&](int64_t x, int64_t y, int64_t width, int64_t height) {
      // The picture may reach beyond the target, so only the part inside is counted.
      for (auto j = std::max<int64_t>(y, 0); j < std::min<int64_t>(y + height, target.height);
           ++j) {
        for (auto i = std::max<int64_t>(x, 0); i < std::min<int64_t>(x + width, target.width);
             ++i) {
          ++coverage[j * target.width + i];
        }
      }
    };
    if (flow.pass) cover(flow.pass->x, flow.pass->y, flow.pass->width, flow.pass->height);
    for (const Rectangle& bar : flow.letterbox_clear_rectangles) {
      ASSERT_TRUE(bar.x + bar.width <= target.width && bar.y + bar.height <= target.height);
      cover(bar.x, bar.y, bar.width, bar.height);
    }
    // A gap leaves a 0 and an overlap a 2; either lowers the count of ones.
    ASSERT_EQ(std::ranges::count(coverage, 1), std::ssize(coverage)) << round;

    // In real numbers: as large as covers the surface, unless the safe area would leave it.
    if (!flow.pass || is_stretched || !has_bars) continue;
    // As in Fit, a safe area of 0 counts as no cut.
    const auto share = [&](uint32_t safe) { return cuts && safe ? safe / 100.0 : 1; };
    const double across = double(surface.width) / info.display_aspect_ratio_x;
    const double down = double(surface.height) / info.display_aspect_ratio_y;
    // Pixels per unit of aspect. 4:3 on 1920x1080 gives 480 across and 360 down; 480 would cover
    // the surface, but a share of 0.9 allows only 360 / 0.9 = 400, hence 1600x1200.
    const double unit =
        std::min({std::max(across, down), across / share(safe_x), down / share(safe_y)});
    // Half a pixel of either side.
    const double aspect = double(info.display_aspect_ratio_x) / info.display_aspect_ratio_y;
    // Fit compares a size that is already rounded, so it can be half a pixel off in the tight
    // direction, and the aspect multiplies that in the other: 0.51 * 21 = 10.71 for 21:1.
    const double slack = 0.51 * std::max(aspect, 1 / aspect);
    ASSERT_NEAR(flow.pass->width, unit * info.display_aspect_ratio_x, slack) << round;
    ASSERT_NEAR(flow.pass->height, unit * info.display_aspect_ratio_y, slack) << round;
    // An odd remainder can't be split evenly, which moves the centre by half a pixel.
    ASSERT_NEAR(flow.pass->x + flow.pass->width / 2.0, surface.width / 2.0, 0.5) << round;
    ASSERT_NEAR(flow.pass->y + flow.pass->height / 2.0, surface.height / 2.0, 0.5) << round;
  }
}

}  // namespace
}  // namespace orvane::ui
