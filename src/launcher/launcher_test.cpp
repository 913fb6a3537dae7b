// The program with its launcher on a desktop, played by keyboard and by pad.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <string>
#include <vector>

#include "game_import/testing/file_tree.h"
#include "game_import/testing/real_dialogs.h"
#include "testing/program_copy.h"
#include "user/x11/testing/test_desktop.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
using compat::TestDesktop;
using orvane::testing::Entry;
using orvane::testing::ProgramCopy;
using orvane::testing::ReadText;
using ::testing::HasSubstr;

// These are layouts, not single pages: settings, mods, options and about show a selected row at
// the same place, so tests tell them apart by their last row.
enum class Page { kMain, kFriends, kList };

class Launcher : public ::testing::Test {
 protected:
  explicit Launcher(const fs::path& program = VEYRA_PROGRAM) : program_(program) {}

  void Start(const std::string& environment = "", const std::string& arguments = "") {
    program_.Start({Entry::kLauncher, environment, arguments});
    window_ = desktop_.AwaitWindow("Tavric Veyra Recomp");
    ASSERT_TRUE(Selects(Page::kMain, 0));
  }

  // Polls one pixel that marks the row: row 2 of a list is looked for at y = 150 + 62 * 2 = 274. A
  // friend's row is told by a high red byte instead of the exact accent. Row 0 may already look
  // selected on a page that still slides in, so it needs the wait for frames as well.
  bool Selects(Page page, LONG row) {
    constexpr uint32_t kAccent = 0x1EB3FF;
    return program_.RunUntil([&] {
      if (page == Page::kFriends)
        return desktop_.PixelAt(window_, {900, 132 + 78 * row}) > 0xB00000;
      return desktop_.PixelAt(window_, page == Page::kMain ? POINT{751, 210 + 72 * row}
                                                           : POINT{603, 150 + 62 * row}) == kAccent;
    }) && (row != 0 || AwaitFrames());
  }
  // A page slides in for 21 frames at most. Until then presses are lost, though its first row may
  // look selected.
  bool AwaitFrames() {
    // The first screenshot counts too, as it differs from the empty `last`, so the 22nd new
    // picture comes 21 changes later. This needs a picture that keeps moving, or it would never
    // succeed.
    int count = 0;
    return program_.RunUntil([&, last = std::vector<uint32_t>()]() mutable {
      const compat::Image picture = desktop_.Screenshot(window_);
      count += !std::ranges::equal(picture.pixels, last);
      last.assign(picture.pixels.begin(), picture.pixels.end());
      return count > 21;
    });
  }
  // The keys are sent without a look in between, so only the last one may start a transition:
  // those after it would be lost.
  bool Leads(const std::string& keys, Page page, LONG row) {
    desktop_.Press(keys);
    return Selects(page, row);
  }

  // Needs program_.Stay() before the start. The log line is awaited before the window closes, so
  // that the exit code is that of a game which has come that far.
  void ExpectGameWindowOfWidth(LONG width) {
    const auto window = desktop_.AwaitWindow("veyra");
    const RECT bounds = desktop_.BoundsOf(window);
    EXPECT_EQ(bounds.right - bounds.left, width);
    ASSERT_TRUE(program_.AwaitLog("Staying: "));
    desktop_.Close(window);
    EXPECT_EQ(program_.Wait(), 0);
  }

  // Declared before the program, so that it is destroyed after it.
  TestDesktop desktop_{{.size = {2048, 1200}}};
  ProgramCopy program_;
  TestDesktop::WindowId window_ = 0;
};

TEST_F(Launcher, TheKeyboardReachesEveryPage) {
  Start();
  const RECT bounds = desktop_.BoundsOf(window_);
  // The 1280 x 720 window is centred: (2048 - 1280) / 2 = 384 and (1200 - 720) / 2 = 240.
  EXPECT_EQ(std::tuple(bounds.left, bounds.top, bounds.right, bounds.bottom),
            std::tuple(384, 240, 1664, 960));
  EXPECT_FALSE(desktop_.HasState(window_, "_NET_WM_STATE_SKIP_TASKBAR"));
  ASSERT_TRUE(Leads("Down Return", Page::kFriends, 0));
  ASSERT_TRUE(Leads("Up", Page::kFriends, 4));
  ASSERT_TRUE(Leads("Escape", Page::kMain, 0));
  // On the main page two Up wrap from row 0 to 5 and then 4, OPTIONS. On each list, Up from the
  // first row shows its length: 8, 4 and 7 rows.
  const std::pair<const char*, LONG> kLastRows[] = {
      {"Down Down space", 7}, {"Down Down Down Return", 3}, {"Up Up Return", 6}};
  for (const auto& [keys, last_row] : kLastRows) {
    ASSERT_TRUE(Leads(keys, Page::kList, 0)) << keys;
    ASSERT_TRUE(Leads("Up", Page::kList, last_row)) << keys;
    ASSERT_TRUE(Leads("q", Page::kMain, 0)) << keys;
  }
  ASSERT_TRUE(Leads("Up Return", Page::kList, 0));
  desktop_.Close(window_);
  EXPECT_EQ(program_.Wait(), 0);
  EXPECT_EQ(program_.Log(), "");
}

TEST_F(Launcher, OpensOnThePrimaryMonitorAndKeepsWhatWasChangedBeforeItCloses) {
  // The asterisk marks the primary monitor. It begins at x = 700, so the window lies at 700 +
  // (1348 - 1280) / 2 = 734.
  desktop_.Run(
      "xrandr --setmonitor left 700/200x1200/300+0+0 none && "
      "xrandr --setmonitor '*right' 1348/300x1200/300+700+0 screen");
  Start();
  const RECT bounds = desktop_.BoundsOf(window_);
  EXPECT_EQ(std::pair(bounds.left, bounds.top), std::pair(734, 240));
  ASSERT_TRUE(Leads("Down Down Return", Page::kList, 0));
  ASSERT_TRUE(Leads("Right Down", Page::kList, 1));
  // The settings page is still open here, so closing has to save what leaving the page would have
  // saved.
  desktop_.Press("alt+F4");
  EXPECT_EQ(program_.Wait(), 0);
  EXPECT_THAT(ReadText(program_ / "veyra.toml"), HasSubstr("fullscreen = true"));
}

TEST_F(Launcher, ShowsWhyTheSettingsAreNotUsed) {
  orvane::testing::WriteText(program_ / "veyra.toml", "mnk_mode = yes");
  Start();
  const compat::Image picture = desktop_.Screenshot(window_);
  for (const uint32_t line_top : {622, 642}) {  // the second one says what is wrong
    // A band of 18 picture rows over the whole width, 622 to 639 and then 642 to 659.
    const auto first = picture.pixels.begin() + line_top * picture.width;
    const auto is_ink = [](uint32_t pixel) { return (pixel & 0xFF) > 0xC0; };
    EXPECT_GT(std::count_if(first, first + 18 * picture.width, is_ink), 500);
  }
}

TEST_F(Launcher, TheGameRunsWithASettingFromTheKeyboard) {
  program_.Stay();
  // With the usual folder gone, the game can only be found through the argument.
  fs::rename(program_ / "game", program_ / "elsewhere");
  Start("", "--game_data_root elsewhere");
  // `f` opens the settings even from the FRIENDS row, as the pad's right shoulder does.
  ASSERT_TRUE(Leads("Down f", Page::kList, 0));
  ASSERT_TRUE(Leads("Down Right Escape", Page::kMain, 0));
  desktop_.Press("Return");
  ExpectGameWindowOfWidth(1920);
}

TEST_F(Launcher, AnImportedGameStartsFromItsNewPlace) {
  const fs::path place = program_ / "Spiele für später";
  fs::create_directory(place);
  const FileTree packed = {{"ui/title", std::string(1000, 't')}, {"ui/ä", "a"}};
  fs::rename(program_ / "game/data", program_ / "game/DATA");
  WriteTree(program_ / "game", {{"DATA/cpk/menu.cpk", Pack(packed)}});
  fs::rename(program_ / "game/default.xex", program_ / "game/DEFAULT.XEX");
  const RealDialogs dialogs(desktop_);
  Start();
  ASSERT_TRUE(Leads("Up Up Return", Page::kList, 0));
  // Two Up from the first of seven rows lead to row 5, IMPORT / EXTRACT GAME.
  desktop_.Press("Up Up Return");
  dialogs.Choose("Select the legally owned", program_ / "game/DEFAULT.XEX");
  dialogs.Choose("Choose where", place);
  // The folder's name gets into launcher.toml when the import records its path, so the copy is
  // compared only after that.
  ASSERT_TRUE(program_.RunUntil([&] {
    return ReadText(program_ / "launcher.toml").find("Recomp Game") != std::string::npos;
  }));
  const fs::path installation = place / "Tavric Veyra Recomp Game";
  EXPECT_EQ(desktop_.Run("diff -r -x extracted '" + (program_ / "game").string() + "' '" +
                         installation.string() + "'"),
            "");
  EXPECT_EQ(ReadTree(installation / "extracted/DATA/cpk/menu"), packed);
  // Without the original, PLAY has to use the recorded installation.
  fs::remove_all(program_ / "game");
  desktop_.AwaitWindow("Tavric Veyra Recomp");
  ASSERT_TRUE(Leads("Escape", Page::kMain, 0));
  desktop_.Press("Return");
  EXPECT_EQ(program_.Wait(), 0);
  EXPECT_THAT(program_.Log(), HasSubstr("Game directory: " + place.string()));
}

class LauncherWithPad : public Launcher {
 protected:
  LauncherWithPad() : Launcher(fs::path(VEYRA_PROGRAM).replace_filename("veyra_with_pad")) {}

  // With SDL's numbers: 0 is A, 1 B, 2 X, 10 RB, 12 down and 14 right; axis 1 grows downwards.
  bool Leads(const char* script, Page page, LONG row) {
    // std::endl flushes, so that the running program can read the lines. A button stays down until
    // its release line.
    script_ << script << std::endl;
    return Selects(page, row);
  }

  std::ofstream script_{program_ / "pad"};
};

TEST_F(LauncherWithPad, SetsUpTheGameAndThenPlaysIt) {
  program_.Stay();
  Start("VEYRA_PAD_SCRIPT=pad");
  ASSERT_TRUE(Leads("press 12", Page::kMain, 1));
  ASSERT_TRUE(Leads("release 12\npress 10", Page::kList, 0));
  ASSERT_TRUE(Leads("release 10\nmove 1 32767", Page::kList, 1));
  // Navigate steps a value before it leaves the page, so both presses count even within one tick.
  ASSERT_TRUE(Leads("move 1 0\npress 14\npress 1", Page::kMain, 0));
  script_ << "release 14\nrelease 1\npress 0" << std::endl;
  ASSERT_TRUE(program_.AwaitLog("Staying: "));
  // A goes up first, since 4000 is XInput's hexadecimal mask for X alone.
  script_ << "release 0\npress 2" << std::endl;
  EXPECT_TRUE(program_.AwaitLog("Staying: player 1 holds the buttons 4000"));
  ExpectGameWindowOfWidth(1920);
}

TEST(LauncherSwitches, HiddenSkipsItUnlessItIsToSmoke) {
  ProgramCopy program(VEYRA_PROGRAM);
  EXPECT_EQ(program.Run({.environment = "PYRAL_RECOMP_DEBUG_LAUNCHER_SMOKE="}), 0);
  // The launcher's constructor makes this folder, so its absence shows that none was constructed.
  EXPECT_FALSE(fs::exists(program / "social"));
  program.UseSampleSettings();
  EXPECT_EQ(program.Run({.environment = "PYRAL_RECOMP_DEBUG_LAUNCHER_SMOKE=1"}), 0);
  EXPECT_TRUE(fs::exists(program / "social/friends.toml") && fs::exists(program / "launcher.toml"));
}

}  // namespace
}  // namespace veyra
