/*
 * Checks what buttons, ticks and import reports do to the launcher's state, its toasts and the
 * files in its folder. Press lets a transition or the flash run out, so one list of buttons can
 * cross several pages. Navigate, TickLauncher and AdvanceLauncher are called directly where the
 * state in between matters. One test makes a real window, as heeding a pad depends on focus and
 * visibility. Toasts and particles are tested by themselves at the end.
 */
#include <gtest/gtest.h>
#include <winuser.h>

#include "launcher/actions.h"
#include "launcher/testing/test_launcher.h"
#include "testing/virtual_pad.h"

namespace veyra {
namespace {

using enum LauncherPage;

struct Navigation : TestLauncher, ::testing::Test {};

TEST(NavigationCases, ButtonsLeadToPagesAndRows) {
  // Each case starts on the first row of the main page. {kUp, kUp, kA, kUp} goes to row 5, then 4,
  // opens the options and wraps to the last of their seven rows, 6. The cases also hold buttons
  // that must do nothing where they are pressed, such as the left shoulder on the main page or the
  // right one in the settings.
  const struct {
    int line;
    std::initializer_list<uint16_t> buttons;
    LauncherPage page;
    int32_t row;
  } kCases[] = {
      {__LINE__, {kUp}, Main, 5},
      {__LINE__, {kDown, kLB, kLeft, kRight}, Main, 1},
      {__LINE__, {kDown, kA, kUp}, Friends, 4},
      {__LINE__, {kDown, kDown, kA, kUp}, Settings, 7},
      {__LINE__, {kRB, kUp, kDown, kRB}, Settings, 0},
      {__LINE__, {kDown, kDown, kDown, kA, kUp, kLeft, kRight, kRight}, Mods, 3},
      {__LINE__, {kUp, kUp, kA, kUp}, Options, 6},
      {__LINE__, {kUp, kA, kDown}, About, 0},
      {__LINE__, {kUp, kA, kA}, Main, 0},
      {__LINE__, {kRB, kDown, kB}, Main, 0},
      {__LINE__, {kRB, kDown, kLB}, Main, 0},
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(row.line);
    TestLauncher test;
    test.Press(row.buttons);
    EXPECT_EQ(test.launcher.page, row.page);
    EXPECT_EQ(test.launcher.selection, row.row);
    // The mods case presses left and right three times in all, so a switch that heeded them would
    // end up changed.
    EXPECT_EQ(test.launcher.settings, LauncherSettings{});
    EXPECT_FALSE(test.launcher.is_done);
  }
}

TEST_F(Navigation, ValuesWrapAndAreSavedOnLeavingThePage) {
  // Goes down the settings row by row. The resolution is stepped left twice and wraps, from 1 to 0
  // to 3; the filtering is stepped right from 2, the last of three, to 0.
  Press({kRB, kRight, kDown, kLeft, kLeft, kDown, kLeft, kDown, kA, kDown, kRight});
  Press({kDown, kLeft, kDown, kRight, kDown, kA});
  // Changed values live in memory alone until the page is left.
  EXPECT_FALSE(Has("veyra.toml"));
  Press({kB});
  EXPECT_EQ(ReadLauncherSettings(folder.path()), (LauncherSettings{.display_mode = 0,
                                                                   .resolution_index = 3,
                                                                   .scale_index = 3,
                                                                   .post_effect_index = 2,
                                                                   .filtering_index = 0,
                                                                   .vsync = false,
                                                                   .shadow_compatibility = false,
                                                                   .show_game_fps = true}));
}

TEST_F(Navigation, BOnMainQuitsWithoutSaving) {
  Press({kB});
  EXPECT_TRUE(launcher.is_done);
  EXPECT_FALSE(launcher.continue_to_game);
  EXPECT_FALSE(Has("veyra.toml"));
}

TEST_F(Navigation, AnEmptyFriendsListHasOneRowThatDoesNothing) {
  launcher.friends.clear();
  // With no friends the count is taken as 1, so each move gives row 0 again, and A has no friend
  // to act on.
  Press({kDown, kA, kDown, kUp, kUp, kA});
  EXPECT_EQ(launcher.selection, 0);
  EXPECT_FALSE(launcher.toasts.current());
}

TEST_F(Navigation, ATransitionLosesPressesAndOutlastsAStall) {
  Navigate(launcher, kRB);
  // Each second counts as 0.033 at most, so ten ticks make 0.33 of the 0.34 seconds and the main
  // page is still the current one.
  for (int64_t second = 1; second <= 10; ++second) TickLauncher(launcher, second * 1'000'000'000);
  // If this press were heeded, it would quit from the main page.
  Navigate(launcher, kB);
  EXPECT_EQ(launcher.page, Main);
  EXPECT_FALSE(launcher.is_done);
  // Another 0.011 seconds make 0.341, which ends the transition.
  TickLauncher(launcher, launcher.last_tick_ns + 11'000'000);
  EXPECT_EQ(launcher.page, Settings);
}

TEST_F(Navigation, IsCalmWhenOnlyTheSparksMove) {
  const auto tick = [&] { TickLauncher(launcher, launcher.last_tick_ns + 16'000'000); };
  tick();
  tick();
  EXPECT_EQ(launcher.calm_ticks, 2u);
  Navigate(launcher, kRB);
  tick();
  EXPECT_EQ(launcher.calm_ticks, 0u);
  // Sixty ticks of 16 ms are 0.96 seconds, well beyond the transition's 0.34.
  for (int i = 0; i < 60; ++i) tick();
  EXPECT_GT(launcher.calm_ticks, 0u);
  ShowLauncherToast(launcher, u"", u"");
  tick();
  EXPECT_EQ(launcher.calm_ticks, 0u);
}

TEST_F(Navigation, PlayChecksAgainAndSavesBeforeItGoesOn) {
  MakeFile("default.xex");
  Navigate(launcher, kA);
  // Just short of the flash's 0.62 seconds, so the game's file can vanish between PLAY and the
  // second check.
  AdvanceLauncher(launcher, 0.61f);
  ASSERT_TRUE(launcher.launching);
  std::filesystem::remove(folder / "default.xex");
  // B itself is lost in the flash; Press is used for the time that it lets pass.
  Press({kB});
  EXPECT_EQ(launcher.status_text, u"IMPORT THE ORIGINAL GAME FROM OPTIONS FIRST");

  MakeFile("default.xex");
  // A folder with something in it takes the name of the temporary file, so the settings cannot be
  // written.
  MakeFile("veyra.toml.tmp/in the way");
  Press({kA});
  EXPECT_EQ(launcher.status_text, u"SETTINGS COULD NOT BE SAVED");
  EXPECT_FALSE(launcher.is_done);

  std::filesystem::remove_all(folder / "veyra.toml.tmp");
  Press({kA});
  EXPECT_TRUE(launcher.is_done && launcher.continue_to_game && Has("veyra.toml"));
}

TEST_F(Navigation, AnImportKeepsTheLauncherOpen) {
  MakeFile("default.xex");
  // The plus turns each lambda into a function pointer, so that the list has one element type
  // together with &Quit.
  const auto leave = {+[](LauncherWindow& launcher) { Navigate(launcher, kA); },
                      +[](LauncherWindow& launcher) { Navigate(launcher, kB); }, &Quit};
  for (const auto& way : leave) {
    ShowImportReport(launcher, {ImportReport::Kind::kRunning, 0.5f, u"Copying a"});
    // Cleared each time, so that every way has to show the toast itself.
    launcher.toasts = {};
    way(launcher);
    EXPECT_EQ(launcher.toasts.current().value_or(LauncherToast{}).caption, u"IMPORT STILL RUNNING");
    EXPECT_FALSE(launcher.is_done || launcher.launching);
  }
  ShowImportReport(launcher, {ImportReport::Kind::kCompleted, 1, u"Done"});
  Quit(launcher);
  EXPECT_TRUE(launcher.is_done);
}

TEST_F(Navigation, ClosingOnAPageSavesItsSettings) {
  launcher.settings.vsync = false;
  // Quitting from the main page writes nothing, as no page with unsaved settings is open.
  Quit(launcher);
  EXPECT_FALSE(Has("veyra.toml"));
  launcher.page = Settings;
  Quit(launcher);
  EXPECT_FALSE(ReadLauncherSettings(folder.path()).vsync);
}

TEST_F(Navigation, APadThatPlaysInAnotherWindowIsNotHeeded) {
  // A window without WS_VISIBLE starts hidden, which is the first of the three states tested.
  const WNDCLASSEXW description{
      .cbSize = sizeof description, .lpfnWndProc = &DefWindowProcW, .lpszClassName = u"Launchers"};
  RegisterClassExW(&description);
  launcher.hwnd = CreateWindowExW(0, u"Launchers", u"", WS_POPUP, 0, 0, 10, 10, nullptr, nullptr,
                                  nullptr, nullptr);
  orvane::testing::VirtualPad pad;
  const auto press_down = [&] {
    // Down and up come in ticks of their own, so that the next call is a new press and not a held
    // button.
    for (const bool is_down : {true, false}) {
      pad.Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN, is_down);
      TickLauncher(launcher, launcher.last_tick_ns + 16'000'000);
    }
    return launcher.selection;
  };
  EXPECT_EQ(press_down(), 1) << "while it is hidden";
  ShowWindow(launcher.hwnd, SW_SHOW);
  SetFocus(launcher.hwnd);
  EXPECT_EQ(press_down(), 2);
  SetFocus(nullptr);
  EXPECT_EQ(press_down(), 2);
  DestroyWindow(launcher.hwnd);
}

TEST_F(Navigation, ShowsHowTheImportGoes) {
  using enum ImportReport::Kind;
  ShowImportReport(launcher, {kRunning, 0.475f, u"Copying a"});
  // An idle report must leave the last status line standing.
  ShowImportReport(launcher, {kIdle});
  EXPECT_EQ(launcher.status_text, u"IMPORT 47% - Copying a");
  ShowImportReport(launcher, {kFailed, 0.5f, u"Copy failed: a"});
  EXPECT_EQ(launcher.status_text, u"Copy failed: a");
  EXPECT_FALSE(launcher.toasts.current());
  ShowImportReport(launcher, {kCompleted, 1, u"Done"});
  EXPECT_EQ(launcher.status_text, u"GAME IMPORT AND EXTRACTION COMPLETE");
  EXPECT_EQ(launcher.toasts.current().value().caption, u"GAME READY");
}

TEST(Toasts, FollowEachOtherAndOnlyTwelveWait) {
  LauncherToasts toasts;
  // Fourteen toasts: `a` shows at once and `b` to `m` fill the twelve waiting places, so `n`
  // pushes out `b`, the oldest that waits.
  for (char16_t name = u'a'; name <= u'n'; ++name) toasts.Show({{name}});
  std::u16string seen;
  for (; toasts.current(); toasts.Advance(0.1f)) {
    // Every toast must still show after 4.3 seconds and be gone 0.1 later, or the string would
    // repeat or miss a letter.
    toasts.Advance(4.3f);
    seen += toasts.current()->caption;
  }
  EXPECT_EQ(seen, u"acdefghijklmn");
}

TEST(Particles, RiseAndComeBackFromBelow) {
  LauncherParticles particles = CreateParticles(5489);
  // The generator's first two numbers for this seed are well known.
  EXPECT_NEAR(particles[0].x, 1280 * (3499211612 / 0x1p32), 0.001);
  EXPECT_NEAR(particles[0].y, 720 * (581869302 / 0x1p32), 0.001);
  // Both rise by 20 * 0.5 = 10. The first gets to -12.5 and comes back at 720 + 12 = 732; the
  // second gets to exactly -12 and stays. Its phase, a quarter turn, shifts it by 4 to the right.
  particles[0] = {.x = 1200, .y = -2.5f, .speed = 20};
  particles[1] = {.x = 100, .y = -2, .speed = 20, .phase = 1.5708f};
  MoveParticles(particles, 0, 0.5f);
  EXPECT_EQ(std::pair(particles[0].x, particles[0].y), std::pair(117.f, 732.f));
  EXPECT_EQ(std::pair(particles[1].x, particles[1].y), std::pair(104.f, -12.f));
}

}  // namespace
}  // namespace veyra
