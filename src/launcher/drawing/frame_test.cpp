/*
 * Draws launcher frames into a bitmap and checks chosen pixels, in place of comparing whole
 * pictures. A test sets the state of the launcher that its fixture inherits, calls Draw, and then
 * reads the shared picture through Shows, for one colour, or CountInk, for whether an area has
 * been drawn on. The picture holds only the latest frame, so probes must follow the Draw they
 * belong to. Expected colours are blended by Over from the colours that the drawing code uses. Two
 * tests do without that picture: one looks at the composed background, the other paints a real
 * window many times and watches the heap.
 */
#include "launcher/drawing/frame.h"

#include <gtest/gtest.h>
#include <malloc.h>
#include <winuser.h>

#include <algorithm>

#include "launcher/drawing/background.h"
#include "launcher/pages.h"
#include "launcher/testing/test_launcher.h"
#include "testing/long_tests.h"

namespace veyra {
namespace {

using enum LauncherPage;

// What a frame shows where nothing is drawn and the background is an empty Bitmap.
constexpr Color kGround = 0xFF080A0E;
constexpr Color kAccent = 0xFF1EB3FF;

// Colours are ARGB: shift 24 gives alpha, 16 red, 8 green and 0 blue.
int Channel(Color color, int shift) {
  return static_cast<int>(color >> shift & 0xFF);
}

// Blends a translucent colour onto an opaque one, with an opaque result. For 0xDC070C14 on
// kGround, alpha is 220 and blue becomes (20 * 220 + 14 * 35) / 255 = 19; the whole is 0xFF070B13.
Color Over(Color top, Color bottom = kGround) {
  const int alpha = Channel(top, 24);
  Color result = 0xFF000000;
  for (const int shift : {0, 8, 16}) {
    result |= (Channel(top, shift) * alpha + Channel(bottom, shift) * (255 - alpha)) / 255 << shift;
  }
  return result;
}

// Allows 3 steps in each channel, alpha included, since GDI+ need not round as the integer
// division in Over does.
bool IsAbout(Color a, Color b) {
  return std::ranges::all_of(std::array{0, 8, 16, 24}, [&](int shift) {
    return std::abs(Channel(a, shift) - Channel(b, shift)) <= 3;
  });
}

Color PixelOf(const Bitmap& bitmap, int x, int y) {
  // If the read fails this stays 0, whose alpha is far from that of the opaque colours expected
  // here.
  Color color = 0;
  Gdiplus::DllExports::GdipBitmapGetPixel(bitmap.get(), x, y, &color);
  return color;
}

// On plain ground and without particles.
struct Frame : TestLauncher, ::testing::Test {
  Frame() { launcher.particles = {}; }

  void Draw(const Bitmap& background = Bitmap()) {
    LauncherCanvas canvas(picture);
    DrawFrame(launcher, canvas, background, {1280, 720});
    // Drawing calls return nothing to the test, so a GDI+ failure would otherwise show only as a
    // puzzling colour.
    EXPECT_EQ(canvas.status(), Gdiplus::Ok);
  }
  ::testing::AssertionResult Shows(int x, int y, Color expected) const {
    const Color color = PixelOf(picture, x, y);
    if (IsAbout(color, expected)) return ::testing::AssertionSuccess();
    return ::testing::AssertionFailure()
           << (::testing::Message() << std::hex << color << ", not " << expected);
  }
  // Pixels of another colour than the upper left one.
  int CountInk(const RECT& area) const {
    // The upper left pixel must be bare, or the count is of the wrong thing. The comparison is
    // exact, so the soft edges of glyphs count too. Right and bottom lie outside the area.
    const Color paper = PixelOf(picture, area.left, area.top);
    int count = 0;
    for (int y = area.top; y < area.bottom; ++y) {
      for (int x = area.left; x < area.right; ++x) count += PixelOf(picture, x, y) != paper;
    }
    return count;
  }

  const Bitmap picture = Bitmap::Create(1280, 720);
};

// The probes follow from the layout. On Main the second row begins at 180 + 72 = 252, so y 283 is
// its middle, where x 751 meets the accent bar and x 738 the pointer. A friend's dot is centred at
// x 510 + 11 = 521 and 31 below the row's top: 157 for the first row and 469 for the fifth.
// __LINE__ names the entry that failed.
TEST_F(Frame, PagesHaveTheirColoursInTheirPlaces) {
  const Color panel = Over(0xDC070C14);
  const struct {
    int line;
    LauncherPage page;
    int x, y;
    Color color;
  } kProbes[] = {
      {__LINE__, Main, 0, 0, kGround},
      {__LINE__, Main, 752, 184, Over(0xD2080E18)},
      {__LINE__, Main, 751, 283, kAccent},
      {__LINE__, Main, 738, 283, 0xFFFFF1D2},
      {__LINE__, Main, 1198, 308, Over(0xEBCD490E)},
      {__LINE__, Main, 1000, 252, 0xFFFFB726},
      {__LINE__, Main, 1270, 700, Over(0xE103070D)},
      {__LINE__, Settings, 603, 214, kAccent},
      {__LINE__, Settings, 1216, 608, Over(0xD2080E18)},
      {__LINE__, Settings, 1223, 608, kGround},
      {__LINE__, Friends, 1000, 600, panel},
      {__LINE__, Friends, 900, 132, Over(0xB90C141F, panel)},
      {__LINE__, Friends, 900, 210, Over(0xEBCA4910, panel)},
      {__LINE__, Friends, 521, 157, 0xFF5CD634},
      {__LINE__, Friends, 521, 469, 0xFF686C72},
      {__LINE__, Friends, 1020, 210, 0xFF19A1E2},
      {__LINE__, Friends, 1200, 400, Over(0xDC0F1824, panel)},
  };
  // The second row is the selected one, so the first can be probed in its plain colours.
  launcher.selection = 1;
  for (const auto& probe : kProbes) {
    launcher.page = probe.page;
    Draw();
    EXPECT_TRUE(Shows(probe.x, probe.y, probe.color)) << "line " << probe.line;
  }
}

// A second line would begin in the last rows of the value's box.
TEST_F(Frame, NoValueWraps) {
  launcher.selection = 99;
  for (const LauncherPage page : {Main, Settings, Mods, Options, About}) {
    launcher.page = page;
    // The value's box ends at 95% of the row: 748 + 0.95 * 455 = 1180.25 on Main and 600 + 0.95 *
    // 620 = 1189 on the lists, both rounded up. The pitch is the row's height plus a gap of 10.
    const int right = page == Main ? 1181 : 1190, pitch = page == Main ? 72 : 62;
    for (int round = 0; round < 4; ++round) {
      Draw();
      for (int top = page == Main ? 180 : 126; const PageRow& row : RowsOf(page)) {
        EXPECT_GT(CountInk({right - 204, top + 20, right, top + 36}), 0) << top;
        EXPECT_EQ(CountInk({right - 204, top + 37, right, top + 48}), 0) << top;
        // Comes after this row has been measured, so the new value is seen in the next round's
        // picture. Four rounds show the starting value and three steps from it.
        row.Step(launcher.settings, +1);
        top += pitch;
      }
    }
  }
}

// The area begins where the status line does. On Friends it lies within the panel, whose even fill
// counts as paper, so ink there could only be a status.
TEST_F(Frame, MainShowsOnlyWhyPlayFailed) {
  const std::tuple<LauncherPage, std::u16string_view, bool> kCases[] = {
      {Options, u"SHADER CACHE CLEARED", true},
      {Main, u"SHADER CACHE CLEARED", false},
      {Main, kNoGameStatus, true},
      {Main, kSettingsNotSavedStatus, true},
      {Main, kSettingsNotUsedStatus, true},
      {Friends, kNoGameStatus, false}};
  for (const auto& [page, status, shows] : kCases) {
    launcher.page = page;
    launcher.status_text = status;
    Draw();
    EXPECT_EQ(CountInk({610, 620, 900, 635}) != 0, shows) << static_cast<int>(page);
  }
}

TEST_F(Frame, DrawsSixFriendsOfAnyName) {
  launcher.page = Friends;
  // The name puts several hard cases in one: a character of two UTF-16 units at the start, quotes,
  // text that looks like markup, a line break, and a byte that is not valid UTF-8. Eight friends
  // are two more than the panel has rows for.
  launcher.friends.assign(8, {.gamertag = "😀 \"<b>&amp;</i>\"\n\xFF"});
  // The last friend has no row of its own, yet the details must still show it.
  launcher.selection = 7;
  Draw();
  // The sixth dot is at 126 + 5 * 78 + 31 = 547; a seventh would be at 625.
  EXPECT_TRUE(Shows(521, 547, 0xFF686C72));
  EXPECT_FALSE(Shows(521, 625, 0xFF686C72));
  EXPECT_GT(CountInk({680, 134, 740, 160}), 0);    // the end of the markup
  EXPECT_GT(CountInk({1052, 181, 1105, 240}), 0);  // half of the emoji
  launcher.friends.clear();
  Draw();
  // The area lies just inside the panel's outline, so an empty list must leave the bare panel,
  // without details.
  EXPECT_EQ(CountInk({475, 115, 1225, 630}), 0);
}

// The old page leaves first, and then the new one enters from the opposite side; at the moments
// probed only one of them is drawn. With direction +1, Main has moved 66 to the left at 0.0986,
// and About is still 20 to the right at 0.221 and at rest at 0.34.
TEST_F(Frame, PagesSlideTheWayTheTransitionGoes) {
  const struct {
    int32_t direction;
    float elapsed;
    int main_offset;  // -1 for a page that is not drawn
    int about_offset;
  } kCases[] = {{+1, 0.0986f, -66, -1},
                {-1, 0.0986f, 66, -1},
                {+1, 0.221f, -1, 20},
                {-1, 0.221f, -1, -20},
                {+1, 0.34f, -1, 0}};
  for (const auto& [direction, elapsed, main_offset, about_offset] : kCases) {
    launcher.StartTransition(About, direction);
    launcher.transition_elapsed = elapsed;
    Draw();
    // The two areas tell the pages apart. Main has rows between 500 and 600 but nothing above its
    // heading at 130, while About has its title at 66 and no row as low as 500.
    EXPECT_EQ(CountInk({600, 500, 1280, 600}) != 0, main_offset != -1) << elapsed;
    EXPECT_EQ(CountInk({600, 60, 1280, 120}) != 0, about_offset != -1) << elapsed;
    // Both points are on the accent bar of a first row at rest, 748 to 756 on Main and 600 to 608
    // on About, so a wrong offset misses the bar.
    EXPECT_TRUE(main_offset != -1 ? Shows(751 + main_offset, 210, kAccent)
                                  : Shows(602 + about_offset, 150, kAccent))
        << elapsed;
  }
}

TEST_F(Frame, APageEntersWithItsFirstRowSelected) {
  // This selection belongs to the page being left. Carried over, it would mark the third row of
  // Settings, which spans 250 to 302 and is probed at 274.
  launcher.selection = 2;
  launcher.StartTransition(Settings, +1);
  launcher.transition_elapsed = 0.221f;
  Draw();
  EXPECT_TRUE(Shows(622, 150, kAccent));
  EXPECT_FALSE(Shows(622, 274, kAccent));
  launcher.StartTransition(Friends, +1);
  launcher.transition_elapsed = 0.34f;
  Draw();
  EXPECT_TRUE(Shows(900, 132, Over(0xEBCA4910, Over(0xDC070C14))));
}

TEST_F(Frame, TheFlashCoversThePages) {
  const Color dimmed = Over(0x52000000);
  launcher.launching = true;
  launcher.launch_elapsed = 0.62f;
  Draw(ComposeBackground(Bitmap()));
  // This point is on the accent bar of Main's first row, and the next one is on bare background.
  // The flash is translucent, and the bar would add about 30 to green through it, so equal colours
  // mean that no trace of the page is left.
  EXPECT_TRUE(Shows(751, 210, Over(0xD2FFF6E1, dimmed)));
  EXPECT_TRUE(Shows(0, 0, Over(0xD2FFF6E1, dimmed)));
  EXPECT_TRUE(Shows(1245, 660, 0xFFFF750C));
}

TEST_F(Frame, TheToastSlidesInAndFades) {
  const auto draw_at = [&](float elapsed) {
    launcher.toasts = {};
    launcher.toasts.Show({u"CAPTION", u"Message", elapsed});
    Draw();
  };
  // At rest: the card's right outline is at 24 + 382 = 406, the rounded corner leaves the ground
  // bare at 25, 615, and the badge's V meets at x 36 + 28 = 64.
  draw_at(2);
  EXPECT_TRUE(Shows(406, 650, 0xFFABAEB0));
  EXPECT_TRUE(Shows(398, 653, 0xFF232424));
  EXPECT_TRUE(Shows(25, 615, kGround));
  EXPECT_TRUE(Shows(42, 653, 0xFF71AD33));
  EXPECT_TRUE(Shows(64, 667, 0xFFF7F8F4));
  // Halfway through entering, EaseOut(0.5) is 0.875, so the card is 0.125 * 426 = 53.25 left of
  // its place, and the V has gone from 64 to about 11.
  draw_at(0.12f);  // the left edge is at -29.25
  EXPECT_TRUE(Shows(11, 667, 0xFFF7F8F4));
  // Half of the leaving time remains, so the slide is 0.75 and the card is 106.5 to the left. Its
  // right edge is at 299.5 and its shadow's at 302.5, which leaves x 305 bare.
  draw_at(4.25f);  // at -82.5, and half gone
  EXPECT_TRUE(Shows(290, 653, Over(0x7F232424, Over(0x40000000))));
  EXPECT_TRUE(Shows(305, 653, kGround));
}

// The phases are a quarter turn to either side of zero, which puts one particle at the top of its
// pulse and the other at the bottom: the outer disc has alpha 0x20 against 0x0D, the inner one
// 0x58 against 0x27.
TEST_F(Frame, ParticlesPulse) {
  launcher.particles[0] = {.x = 100, .y = 100, .size = 10, .phase = 1.5708f};
  launcher.particles[1] = {.x = 200, .y = 100, .size = 10, .phase = -1.5708f, .cool = true};
  Draw();
  EXPECT_TRUE(Shows(95, 95, Over(0x20FF7012)));
  EXPECT_TRUE(Shows(105, 105, Over(0x58FFB437, Over(0x20FF7012))));
  EXPECT_TRUE(Shows(205, 105, Over(0x275FD2FF, Over(0x0D2AAAFF))));
}

TEST(Background, IsTheMiddleOfTheSplashDimmed) {
  EXPECT_EQ(LoadSplash().Bounds().right, 1920);
  // Twice as wide for its height as the frame, so it is enlarged 720 / 90 = 8 times and only the
  // middle 1280 / 8 = 160 columns, 80 to 240, remain. The green reaches 10 columns further on both
  // sides, so any red in the corners means a wrong crop. Dimming by 0x52 leaves 255 - 82 = 173, or
  // 0xAD.
  const Bitmap splash = Bitmap::Create(320, 90);
  LauncherCanvas canvas(splash);
  canvas.Cover(0xFFFF0000);
  canvas.Fill({Shape::kRectangle, {70, -1, 180, 99}}, 0xFF00FF00);
  const Bitmap background = ComposeBackground(splash);
  EXPECT_EQ(PixelOf(background, 0, 0), 0xFF00AD00);
  EXPECT_EQ(PixelOf(background, 1279, 719), 0xFF00AD00);
}

// Paints through PaintLauncher with transitions and toasts going on, because a bitmap or brush
// kept by a frame would show as growth only over many of them.
TEST_F(Frame, PaintingLeavesMemoryLevel) {
  const WNDCLASSEXW description{
      .cbSize = sizeof description, .lpfnWndProc = &DefWindowProcW, .lpszClassName = u"Frames"};
  RegisterClassExW(&description);
  launcher.hwnd = CreateWindowExW(0, u"Frames", u"", WS_POPUP, 0, 0, 1280, 720, nullptr, nullptr,
                                  nullptr, nullptr);
  launcher.particles = CreateParticles(1);
  const Bitmap background = ComposeBackground(Bitmap());
  const auto paint = [&](int frames) {
    for (int frame = 0; frame < frames; ++frame) {
      if (!launcher.transition_active) launcher.StartTransition(LauncherPage(frame % 6), +1);
      ShowLauncherToast(launcher, u"CAPTION", u"Message");
      AdvanceLauncher(launcher, 0.031f);
      PaintLauncher(launcher, background);
    }
    const auto heap = mallinfo2();
    // Blocks that malloc maps on their own are not part of uordblks, and big bitmaps may be such
    // blocks, so both figures are added.
    return static_cast<int64_t>(heap.uordblks + heap.hblkhd);
  };
  // The first run fills whatever is allocated once and kept, such as caches of fonts; only what
  // the second run adds is judged.
  const int64_t warm = paint(orvane::testing::Rounds(100, 1000));
  const int64_t growth = paint(orvane::testing::Rounds(100, 10'000)) - warm;
  RecordProperty("growth", std::to_string(growth));
  EXPECT_LT(growth, 512 * 1024);
  DestroyWindow(launcher.hwnd);
}

}  // namespace
}  // namespace veyra
