/*
 * Checks which pixels reach the window or a capture once a frame has been published to the
 * presenter. Most expectations come from a second computation on the CPU: Filter and SampledBy
 * work out what a pixel should hold, and Distance reduces a whole image to its largest error.
 * Others use plain colours, so that one pixel tells which frame is shown. Flags for dithering and
 * overscan are set before MakePresenter, which builds the presenter that the test then uses. Later
 * tests turn to failures of the device, to several threads at once, and to a real desktop where
 * changes arrive with a delay and have to be awaited.
 */
#include <orvane/core/cvar.h>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <random>
#include <set>
#include <thread>

#include "testing/captured_log.h"
#include "testing/device_pass.h"
#include "testing/long_tests.h"
#include "testing/same_elements.h"
#include "ui/d3d12/presentation_shaders.h"
#include "ui/d3d12/testing/presentation_test.h"
#include "ui/presenter/paint_flow.h"
#include "user/display.h"
#include "user/x11/testing/test_desktop.h"

namespace orvane::ui::d3d12 {
namespace {

using namespace orvane::testing;
using ::testing::ElementsAre;
using ::testing::Pair;

// Shown pixels have alpha in the top byte and then red, green and blue, so a colour is compared
// after adding this.
constexpr uint32_t kOpaque = 0xFF000000;

// The seed fixes the texels, so a failure can be repeated. All 32 bits are random, including the
// two above the colour channels, which must not affect the picture.
Frame Noise(uint32_t width, uint32_t height, uint32_t seed) {
  std::mt19937 random(seed);
  Frame frame{width, height, std::vector<uint32_t>(width * height)};
  std::ranges::generate(frame.texels, random);
  return frame;
}

// The colour is written as 0xRRGGBB, while a frame's texels have ten bits for each channel with
// red lowest.
Frame Plain(uint32_t width, uint32_t height, uint32_t color) {
  return {width, height, std::vector(width * height, TexelOf(color))};
}

// Channel 0 is red. From 0 to 255, at a place between the centres of texels.
double Filter(const Frame& frame, int channel, double x, double y) {
  // Places beyond the border take the nearest texel of the edge, so the right neighbour of the
  // last column is that column itself.
  const auto at = [&](double i, double j) {
    const auto column = static_cast<uint32_t>(std::clamp<double>(i, 0, frame.width - 1));
    const auto row = static_cast<uint32_t>(std::clamp<double>(j, 0, frame.height - 1));
    // Ten bits are scaled to the range of eight without rounding: 1023 becomes 255 and 512 becomes
    // about 127.6.
    return (frame.texels[row * frame.width + column] >> (10 * channel) & 1023) * 255.0 / 1023;
  };
  // The fraction is the weight of the next texel: x = 2.25 takes three quarters of column 2 and
  // one quarter of column 3.
  const double i = std::floor(x), j = std::floor(y);
  return std::lerp(std::lerp(at(i, j), at(i + 1, j), x - i),
                   std::lerp(at(i, j + 1), at(i + 1, j + 1), x - i), y - j);
}

// What a pixel of that size has in its middle, or on average when it covers much of the frame.
double SampledBy(const Frame& frame, int channel, double u, double v,
                 const GuestOutputPaintFlow::Pass& at) {
  // Beyond a factor of two, one filtered sample would miss texels, so four are averaged, each a
  // quarter of a pixel from the middle. With 256 texels on 64 pixels, pixel 0 samples at 0.5 and
  // 2.5, which together cover texels 0 to 3 equally. Otherwise the four places coincide and their
  // mean is the single sample.
  const bool is_shrunk = frame.width > 2 * at.width || frame.height > 2 * at.height;
  double sum = 0;
  for (const auto& [x, y] : {std::pair(-1, -1), {1, -1}, {-1, 1}, {1, 1}}) {
    const double i = is_shrunk ? u + 0.25 * x / at.width : u;
    const double j = is_shrunk ? v + 0.25 * y / at.height : v;
    // Texel centres lie at halves, so half a texel is taken off: u = 0.5 / width gives 0, the
    // middle of the first texel.
    sum += Filter(frame, channel, i * frame.width - 0.5, j * frame.height - 0.5);
  }
  return sum / 4;
}

// The largest difference of a channel from the frame in that place, with black around it.
int Distance(const compat::Image& image, const Frame& frame, const GuestOutputPaintFlow::Pass& at) {
  int distance = 0;
  for (size_t i = 0; i < image.pixels.size(); ++i) {
    // The casts keep the subtraction signed. With the picture starting at row 152, row 0 gives a
    // negative v and so counts as outside.
    const double u = (int(i % image.width) - at.x + 0.5) / at.width;
    const double v = (int(i / image.width) - at.y + 0.5) / at.height;
    const bool is_inside = u > 0 && u < 1 && v > 0 && v < 1;
    for (int channel = 0; channel < 3; ++channel) {
      const int actual = image.pixels[i] >> (16 - 8 * channel) & 0xFF;
      // Anything but black in the bars counts as the largest error there can be, whatever the
      // tolerance of the caller.
      if (!is_inside && actual != 0) return 255;
      if (!is_inside) continue;
      const double wanted = SampledBy(frame, channel, u, v, at);
      distance = std::max(distance, std::abs(actual - int(std::lround(wanted))));
    }
  }
  return distance;
}

using D3D12PresenterTest = PresentationTest;

TEST_F(D3D12PresenterTest, ShowsBlackWithoutAFrame) {
  CapturedImage image;
  EXPECT_FALSE(presenter_->CaptureGuestOutput(image));
  EXPECT_TRUE(orvane::testing::SameElements(Shown().pixels, std::vector(64 * 48, kOpaque)));
  source_.Publish(*presenter_, Plain(64, 48, 0x123456));
  EXPECT_TRUE(orvane::testing::AllElementsAre(Shown().pixels, 0xFF123456));
  // A frame without a size withdraws the picture: the window turns black again and a capture fails
  // as it did before the first frame.
  source_.Publish(*presenter_, {});
  EXPECT_TRUE(orvane::testing::AllElementsAre(Shown().pixels, kOpaque));
  EXPECT_FALSE(presenter_->CaptureGuestOutput(image));
}

TEST_F(D3D12PresenterTest, PaintsAsAPlainFilterDoes) {
  std::mt19937 random(3);
  const auto pick = [&](uint32_t least, uint32_t most) {
    return std::uniform_int_distribution(least, most)(random);
  };
  cvar::SetFlagByName("present_allow_overscan_cutoff", "true");
  MakePresenter();
  for (int round = 0; round < Rounds(60, 3000); ++round) {
    // Every third round has a window of the frame's own size, where no filtering is needed and
    // each pixel must match exactly. Scaled pictures may differ by one step, for rounding.
    const bool is_exact = round % 3 == 0;
    Frame frame = Noise(pick(20, 150), pick(20, 150), round);
    PixelSize size{frame.width, frame.height};
    if (!is_exact) {
      size = {pick(20, 200), pick(20, 200)};
      frame.aspect_x = pick(3, 16);
      frame.aspect_y = pick(3, 16);
    }
    cvar::SetFlagByName("present_safe_area_x", std::to_string(pick(60, 100)));
    cvar::SetFlagByName("present_safe_area_y", std::to_string(pick(60, 100)));
    Resize(window_.hwnd(), size.width, size.height);
    ASSERT_TRUE(source_.Publish(*presenter_, frame));

    // The plan supplies the picture's rectangle, so this test checks the pixels within it and the
    // black around it, not the choice of the place.
    const auto flow = PlanGuestOutputPaint({1, 1, frame.aspect_x, frame.aspect_y}, size, size,
                                           {.allow_overscan_cutoff = true});
    const compat::Image shown = Shown();
    ASSERT_EQ((PixelSize{shown.width, shown.height}), size);
    ASSERT_LE(Distance(shown, frame, *flow.pass), is_exact ? 0 : 1) << round;
  }
}

TEST_F(D3D12PresenterTest, NoTexelIsLostWhereFourTimesFourBecomeOne) {
  const Frame frame = Noise(256, 144, 2);
  for (const char* is_dithered : {"false", "true"}) {
    cvar::SetFlagByName("present_dither", is_dithered);
    MakePresenter();
    Resize(window_.hwnd(), 64, 36);
    source_.Publish(*presenter_, frame);
    const compat::Image shown = Shown();
    for (uint32_t i = 0; i < 64 * 36; ++i) {
      double green = 0;
      for (uint32_t texel = 0; texel < 16; ++texel) {
        // Each pixel stands for a block of 4 x 4 texels: pixel 65 is in column 1 of row 1 and
        // covers columns 4 to 7 of rows 4 to 7.
        const uint32_t x = i % 64 * 4 + texel % 4, y = i / 64 * 4 + texel / 4;
        green += (frame.texels[y * frame.width + x] >> 10 & 1023) * 255.0 / 1023 / 16;
      }
      // Dithering may show either whole number next to the exact mean, hence a whole step, with a
      // little more for the precision of the arithmetic.
      ASSERT_NEAR(shown.pixels[i] >> 8 & 0xFF, green, 1.01) << i << ", dithered: " << is_dithered;
    }
  }
}

TEST_F(D3D12PresenterTest, TheDevicesOwnPassLeavesTheSameBits) {
  const Frame frame = Noise(96, 54, 1);
  for (const bool is_dithered : {false, true}) {
    cvar::SetFlagByName("present_dither", is_dithered ? "true" : "false");
    // The frame's own size, one and a half times that, a window of another shape, and a reduction
    // by less than two, which still takes the single sample.
    for (const PixelSize size : {PixelSize{96, 54}, {144, 81}, {100, 90}, {61, 33}}) {
      SCOPED_TRACE(::testing::Message() << size.width << ", dithered " << is_dithered);
      const auto shader = WriteBilinearPixelShader(is_dithered ? PaintEffect::kBilinearDither
                                                               : PaintEffect::kBilinear);
      // The presenter is made inside the callback, so that creating its pipelines is part of the
      // run that is checked.
      ExpectDevicePass({WriteRectangleVertexShader(), shader}, [&] {
        MakePresenter();
        Resize(window_.hwnd(), size.width, size.height);
        EXPECT_TRUE(source_.Publish(*presenter_, frame));
        return Shown().pixels;
      });
    }
  }
}

TEST_F(D3D12PresenterTest, DithersFromThePicturesCorner) {
  cvar::SetFlagByName("present_dither", "true");
  MakePresenter();
  Resize(window_.hwnd(), 32, 42);  // the picture begins in row 5

  // The rank of a pixel is the number of thresholds that it is under. Over the ten-bit values whose
  // fractions step through 0 to 1, each pixel of a tile goes up at a fraction of its own.
  std::vector<int> times_rounded_up(32 * 32);
  std::vector<double> fractions;
  // These are 341 values, and 3k becomes 255k / 341. As 255 and 341 share no factor, all the
  // fractions differ, and their spacing is finer than that of 256 thresholds, so each rank gets a
  // count of its own.
  for (uint32_t value = 0; value < 1023; value += 3) {
    // The factor has bits 0, 10 and 20 set, which repeats the value in all three channels and
    // makes a grey.
    source_.Publish(*presenter_, {32, 32, std::vector(32 * 32, value * 0x100401)});
    const double exact = value * 255.0 / 1023;
    fractions.push_back(exact - std::floor(exact));
    const compat::Image shown = Shown();
    for (size_t i = 0; i < times_rounded_up.size(); ++i) {
      // What is left after the value rounded down: 6 is exactly about 1.5, so a pixel of
      // 0xFF020202 leaves 0x010101. All channels must go up together or not at all.
      const uint32_t step = (shown.pixels[5 * 32 + i] - kOpaque) - uint32_t(exact) * 0x010101;
      ASSERT_TRUE(step == 0 || step == 0x010101) << value;
      times_rounded_up[i] += step != 0;
    }
  }
  // Counts the fractions that a pixel of this rank lifts to the next whole number. Rank 0 adds 0.5
  // / 256 and rank 255 adds 255.5 / 256, so a higher rank goes up more often.
  const auto expected = [&](int rank) {
    return std::ranges::count_if(fractions, [=](double f) { return f + (rank + 0.5) / 256 >= 1; });
  };
  // Comparing the sorted counts proves that each of the 256 ranks occurs once in a tile, wherever
  // it is. The loop also checks that the tile repeats, and the four places below pin down its
  // arrangement.
  std::multiset<long> tile, ranks;
  for (int y = 0; y < 16; ++y) {
    for (int x = 0; x < 16; ++x) {
      tile.insert(times_rounded_up[y * 32 + x]);
      ranks.insert(expected(y * 16 + x));
      ASSERT_EQ(times_rounded_up[y * 32 + x], times_rounded_up[(y + 16) * 32 + x + 16]);
    }
  }
  EXPECT_EQ(tile, ranks);
  for (const auto& [x, y, rank] : {std::tuple(0, 0, 62), {1, 0, 185}, {0, 1, 222}, {15, 15, 158}}) {
    EXPECT_EQ(times_rounded_up[y * 32 + x], expected(rank)) << x << ',' << y;
  }
}

TEST_F(D3D12PresenterTest, CapturesWithoutAWindow) {
  window_->SetPresenter(nullptr);
  source_.Publish(*presenter_, Plain(3, 3, 0));
  // Replaces the frame before it. Of the first texel, 1023 gives 255, 512 gives 127.6 and so 128,
  // and 511 gives 127.4 and so 127. In the second, green 4 rounds to 1, and the two top bits must
  // not reach the alpha, which is 255.
  source_.Publish(*presenter_, {1, 2, {0x3FF | 0x200 << 10 | 0x1FF << 20, 0xC0000000 | 4 << 10}});
  CapturedImage image;
  ASSERT_TRUE(presenter_->CaptureGuestOutput(image));
  EXPECT_EQ(image.height, 2u);
  EXPECT_THAT(image.data, ElementsAre(255, 128, 127, 255, 0, 1, 0, 255));
}

TEST_F(D3D12PresenterTest, DrawersMayResizeCaptureAndClose) {
  source_.Publish(*presenter_, Plain(8, 8, 0x808080));
  // The drawer runs in the middle of a paint, so both calls enter the presenter again before that
  // paint has ended.
  FunctionDrawer drawer([&](auto&) {
    CapturedImage image;
    EXPECT_TRUE(presenter_->CaptureGuestOutput(image));
    Resize(window_.hwnd(), 30, 30);
  });
  presenter_->AddUIDrawerFromUIThread(&drawer, 0);
  // The resize came during a paint, yet the image has to fill the new size, with nothing left of
  // the old one.
  EXPECT_TRUE(orvane::testing::SameElements(Shown().pixels, std::vector(30 * 30, 0xFF808080)));
  drawer.draw = [&](auto&) { window_->SendCloseRequest(); };
  presenter_->RequestUIPaintFromUIThread();
  DispatchAllPaints();
  EXPECT_EQ(window_.hwnd(), nullptr);
}

TEST_F(D3D12PresenterTest, WhateverADrawerDoesToTheWindowTheFrameIsShown) {
  const std::function<void()> deeds[] = {
      [&] { window_->SendCloseRequest(); },
      [&] { window_->Open(); },
      [&] { SetWindowPos(window_.hwnd(), nullptr, 0, 0, 20, 30, 0); },
      [&] { ShowWindow(window_.hwnd(), SW_MINIMIZE); },
      [&] { ShowWindow(window_.hwnd(), SW_RESTORE); },
      [&] {
        window_->SetPresenter(nullptr);
        window_->SetPresenter(presenter_.get());
      },
  };
  std::mt19937 random(2);
  FunctionDrawer drawer([&](auto&) {
    // Three deeds in a row can cancel or build on each other, such as closing, opening and then
    // resizing within one paint.
    for (int i = 0; i < 3; ++i) deeds[random() % std::size(deeds)]();
  });
  // The number is the shade of blue, so a stale frame would show the number before. Counting
  // starts at 1 because 0 would look like black bars.
  for (uint32_t number = 1; number < 256; ++number) {
    presenter_->AddUIDrawerFromUIThread(&drawer, 0);
    source_.Publish(*presenter_, Plain(8, 8, number));
    DispatchOnePaint();
    // Without the drawer the paint that is checked runs undisturbed. The window may have been left
    // closed or minimized, so it is opened and restored as well.
    presenter_->RemoveUIDrawerFromUIThread(&drawer);
    window_->Open();
    ShowWindow(window_.hwnd(), SW_RESTORE);
    const compat::Image shown = Shown();
    ASSERT_EQ(shown.width, window_->GetActualPhysicalWidth()) << number;
    // The middle lies inside the picture for any shape of window, while the edges may be bars.
    ASSERT_EQ(shown.pixels[shown.height / 2 * shown.width + shown.width / 2], kOpaque | number);
  }
}

TEST_F(D3D12PresenterTest, TellsOfALostDevice) {
  source_.Publish(*presenter_, Plain(8, 8, 0));
  source_.Publish(*presenter_, Plain(8, 8, 0));
  source_.Publish(*presenter_, Plain(8, 8, 0));
  compat::RemoveDevices({.reason = DXGI_ERROR_DEVICE_HUNG});
  source_.Publish(*presenter_, Plain(8, 8, 0));
  presenter_->PaintFromUIThread(/*force_paint=*/true);
  // The list must match in full and in order, so a single lost device may not lead to a third
  // report.
  EXPECT_THAT(losses_, ElementsAre(Pair(false, false), Pair(false, true)));
}

TEST_F(D3D12PresenterTest, EveryCreationMayFail) {
  source_.Publish(*presenter_, Plain(8, 8, 0));
  CapturedImage image;
  const std::function<bool()> attempts[] = {
      [&] { return provider_->CreatePresenter() != nullptr; },
      [&] { return provider_->CreateImmediateDrawer() != nullptr; },
      [&] { return presenter_->CaptureGuestOutput(image); },
      [&] { return presenter_->RefreshGuestOutput(9, 9, 1, 1, [](auto&) { return true; }); },
  };
  for (const auto& attempt : attempts) {
    // Lets the first creation fail, then the second, and so on, until the attempt gets through
    // without meeting the failure. An attempt with five creations fails for n from 1 to 5 and ends
    // the loop at 6.
    for (int n = 1;; ++n) {
      const CapturedLog log(log::core_category(), LogLevel::kError);
      compat::FailDeviceCreation(n);
      const bool has_succeeded = attempt();
      const bool has_met_failure = compat::FailDeviceCreation(0);
      // Exactly one of the two must hold: a failure may be neither hidden from the caller nor
      // reported without a cause.
      ASSERT_NE(has_succeeded, has_met_failure) << n;
      // The log is new in each pass, so a failure must write one error, not one for each level it
      // passes through.
      ASSERT_EQ(log.lines().size(), has_met_failure ? 1u : 0u) << n;
      if (has_succeeded) break;
    }
  }
}

// Whether the device is strict.
class BusyPresenter : public PresentationTest, public ::testing::WithParamInterface<bool> {
 protected:
  BusyPresenter() : PresentationTest(GetParam()) {}

  // Frames are of one colour, which is their number. 0 if there are others than that and black.
  static uint32_t NumberOf(std::span<const uint32_t> pixels) {
    std::set<uint32_t> colors(pixels.begin(), pixels.end());
    colors.erase(kOpaque);
    // Two numbers in one image mean a torn frame, and black alone means a lost one. Both give 0,
    // which is below any number that a watcher has seen.
    return colors.size() == 1 ? *colors.begin() - kOpaque : 0;
  }
};

TEST_P(BusyPresenter, NoFrameIsTornOrGoesBackwards) {
  const uint32_t last_frame = Rounds(1500, 60000);
  const CapturedLog errors(log::core_category(), LogLevel::kError);
  const HWND window = window_.hwnd();
  // The width goes from 8 to 12 and back to 8, changing every seven frames, so sizes change while
  // other threads are reading.
  const auto frame = [](uint32_t number) { return Plain(8 + number / 7 % 5, 12, number); };
  // Published before the watchers start, since they expect at least number 1 from their first
  // look.
  source_.Publish(*presenter_, frame(1));
  std::atomic<bool> is_done = false;
  const auto watch = [&](std::function<uint32_t()> look) {
    return std::jthread([&is_done, look] {
      for (uint32_t seen = 1; !is_done;) {
        const uint32_t number = look();
        // Stores the new number and compares it with the one before. Seeing the same frame again
        // is fine, an older one is not.
        ASSERT_GE(number, std::exchange(seen, number));
      }
    });
  };
  {
    const auto capture = [&] {
      CapturedImage image;
      EXPECT_TRUE(presenter_->CaptureGuestOutput(image));
      std::vector<uint32_t> pixels;
      for (const uint8_t* p = image.data.data(); p < &*image.data.end(); p += 4) {
        pixels.push_back(kOpaque | p[0] << 16 | p[1] << 8 | p[2]);
      }
      return NumberOf(pixels);
    };
    // Declared before the producer, so the producer is joined first at the end of the block. By
    // then is_done is set and the watchers' loops can end.
    const std::jthread watchers[] = {watch(capture), watch(capture), watch([=] {
                                       return NumberOf(compat::LastPresentedImage(window).pixels);
                                     })};
    const std::jthread producer([&] {
      for (uint32_t number = 2; number <= last_frame; ++number) {
        EXPECT_TRUE(source_.Publish(*presenter_, frame(number)));
      }
      is_done = true;
    });

    std::mt19937 random(5);
    FunctionDrawer drawer;
    // This thread owns the window and disturbs it while frames arrive. Half of the random choices
    // dispatch a paint, and the short sleep keeps the loop from spinning when none is waiting.
    while (!is_done) {
      switch (random() % 8) {
        case 0:
          Resize(window, 20 + random() % 30, 20 + random() % 30);
          break;
        case 1:
          ShowWindow(window, SW_MINIMIZE);
          std::this_thread::yield();
          ShowWindow(window, SW_RESTORE);
          break;
        case 2:
          presenter_->AddUIDrawerFromUIThread(&drawer, 0);
          break;
        case 3:
          presenter_->RemoveUIDrawerFromUIThread(&drawer);
          break;
        default:
          if (!DispatchOnePaint()) std::this_thread::sleep_for(std::chrono::microseconds(200));
      }
    }
    // The producer has finished, so the newest frame must be on the window whatever was skipped on
    // the way.
    EXPECT_EQ(NumberOf(Shown().pixels), last_frame);
    // The drawer is a local and may still be registered, so it has to be taken out before it is
    // destroyed.
    presenter_->RemoveUIDrawerFromUIThread(&drawer);
  }
  EXPECT_THAT(errors.lines(), ::testing::IsEmpty());
}
INSTANTIATE_TEST_SUITE_P(, BusyPresenter, ::testing::Bool());

// The desktop has to be there before the window.
class OnADesktop : protected compat::TestDesktop, public PresentationTest {
 protected:
  OnADesktop() : PresentationTest(/*is_strict=*/false) {}
};

TEST_F(OnADesktop, TheServerShowsThePictureBetweenBars) {
  const WindowId id = AwaitWindow("Picture");
  const Frame frame = Noise(1280, 720, 1);
  source_.Publish(*presenter_, frame);
  // At a height of 1024 the bars share 1024 - 720 = 304 rows, so the picture starts at row 152.
  for (const auto& [height, top] : {std::pair(720u, 0), {1024u, 152}}) {
    TestDesktop::Run(fmt::format("xdotool windowmove {0} 0 0 windowsize {0} 1280 {1}", id, height));
    // The server applies the new size in its own time, so the condition is tried until it holds.
    // The picture is not scaled here, hence a distance of exactly 0.
    EXPECT_TRUE(compat::Await([&] {
      if (window_->GetActualPhysicalHeight() != height) return false;
      const compat::Image shown = Screenshot(id);
      return shown.height == height && Distance(shown, frame, {{}, 0, top, 1280, 720}) == 0;
    })) << height;
  }
}

TEST_F(OnADesktop, AStillPictureReachesAWindowThatGrowsLate) {
  const WindowId id = AwaitWindow("Picture");
  source_.Publish(*presenter_, Plain(16, 9, 0xFF0000));
  // While the window manager is held, the request for fullscreen stays open and the paint below
  // still meets the old size. No frame or forced paint follows, so the growth itself must bring
  // the picture to the new area.
  PauseWindowManager();
  window_->SetFullscreen(true);
  presenter_->PaintFromUIThread();
  ResumeWindowManager();
  EXPECT_TRUE(compat::Await([&] {
    // A picture of 16 x 9 fills 1920 x 1080 without bars, so even the last corner has its colour.
    return BoundsOf(id).right == 1920 && PixelAt(id, {1919, 1079}) == 0xFF0000;
  }));
}

TEST_F(OnADesktop, PresentsWaitForASlowMonitor) {
  // 2000 x 1100 dots at 44 MHz.
  TestDesktop::Run(
      "xrandr --newmode slow 44 1920 1940 1960 2000 1080 1085 1090 1100 && "
      "xrandr --addmode screen slow && xrandr --output screen --mode slow");
  // 44000000 / (2000 * 1100) is 20 refreshes a second, or 50 ms for each.
  ASSERT_TRUE(compat::Await([&] {
    return compat::RefreshRateOf(MonitorFromWindow(window_.hwnd(), MONITOR_DEFAULTTONULL)) == 20;
  }));
  cvar::SetFlagByName("present_vsync", "true");
  const auto start = std::chrono::steady_clock::now();
  // The first goes at once, and the second's turn may be near.
  for (int i = 0; i < 7; ++i) presenter_->PaintFromUIThread(/*force_paint=*/true);
  // Of the seven paints the first two may pass without a full wait, which leaves five periods of
  // 50 ms.
  EXPECT_GE(std::chrono::steady_clock::now() - start, 5 * std::chrono::milliseconds(50));
}

}  // namespace
}  // namespace orvane::ui::d3d12
