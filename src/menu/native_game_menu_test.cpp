// The menu in the whole program, over the sample, without a display.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>

#include "testing/expected_picture.h"
#include "testing/program_copy.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
using orvane::testing::ReadText;
using orvane::testing::WriteText;
using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::Not;

class MenuOverTheSample : public ::testing::Test {
 protected:
  // Writes the script before the program starts and can read it. The second variable opens the
  // menu without a press, so a script may begin inside the menu.
  void Start(const std::string& script, const std::string& arguments = "") {
    WriteText(program_ / "script", script);
    program_.Start({.environment = "VEYRA_PAD_SCRIPT=script PYRAL_RECOMP_DEBUG_OPEN_MENU=1",
                    .arguments = "--input_backend xinput " + arguments});
  }
  // A program told to stay does not end by itself, so it is killed. Wait then collects it, and the
  // same copy can be started again.
  void Kill() {
    program_.Signal(SIGKILL);
    program_.Wait();
  }
  // Asks the running program for a picture by adding a line to its script. The old file goes
  // first, so that a file at this path is a new picture. The check is an EXPECT because gtest's
  // ASSERT cannot stand in a function that returns a value.
  compat::Image Look() {
    const fs::path file = program_ / "presented.png";
    fs::remove(file);
    std::ofstream(program_ / "script", std::ios::app) << "look\n";
    EXPECT_TRUE(program_.RunUntil([&] { return fs::exists(file); }));
    return sample::LoadPicture(file);
  }

  orvane::testing::ProgramCopy program_{fs::path(VEYRA_PROGRAM).replace_filename("veyra_with_pad")};
};

struct Probe {
  const char* what;
  uint32_t x, y, color;
};

// A little of the game shines through.
bool Shows(const compat::Image& picture, const Probe& probe) {
  // A point outside the picture counts as not shown, so an empty or smaller picture fails and
  // nothing is read past its end.
  if (probe.x >= picture.width || probe.y >= picture.height) return false;
  const uint32_t pixel = picture.pixels[probe.y * picture.width + probe.x];
  // Red, green and blue may each be off by 2: for 0x2F, 0x2D to 0x31 pass. The casts to int keep a
  // negative difference from wrapping round.
  return std::ranges::all_of(std::array{0, 8, 16}, [&](int shift) {
    return std::abs(int(pixel >> shift & 255) - int(probe.color >> shift & 255)) <= 2;
  });
}

TEST_F(MenuOverTheSample, IsPresentedWithTwoRowsOfTabsOrOne) {
  constexpr uint32_t kHeader = 0x2F2C29, kAccent = 0xFF7721, kSelectedRow = 0x4F453C,
                     kPanel = 0x2D2A27, kCurrentTab = 0x493F38, kStatusBand = 0x302D2A;
  const struct {
    const char* resolution;
    uint32_t left, top, height;  // of the menu's window
    uint32_t navigation_height, tab_width;
  } kCases[] = {{"720p", 38, 35, 650, 92, 230}, {"1080p", 57, 65, 950, 44, 173}};
  program_.Stay();
  for (const auto& c : kCases) {
    // At 720p panel is 38 + 18 = 56 and row is 35 + 92 + 68 + 48 = 243. At 1080p they are 75 and
    // 225, as the tabs need 44 pixels there instead of 92.
    const uint32_t panel = c.left + 18, row = c.top + c.navigation_height + 68 + 48;
    // The probes at row - 7, - 4, + 64 and + 70 pin both edges of the selected row: it is at least
    // 69 and at most 76 pixels high.
    const Probe probes[] = {
        {"header's top", c.left + 500, c.top + 2, kHeader},
        {"header's bottom", c.left + 10, c.top + 52, kHeader},
        {"second tab", panel + 2 * c.tab_width - 4, c.top + 58 + 20, kCurrentTab},
        {"above the row", panel + 300, row - 7, kPanel},
        {"row's top", panel + 300, row - 4, kSelectedRow},
        {"row's bottom", panel + 300, row + 64, kSelectedRow},
        {"below the row", panel + 300, row + 70, kPanel},
        {"accent bar", panel + 1, row + 31, kAccent},
        {"status band", c.left + 10, c.top + c.height - 45, kStatusBand},
    };
    Start("", std::string("--resolution ") + c.resolution);
    ASSERT_TRUE(program_.AwaitLog("Staying: "));
    compat::Image picture;
    EXPECT_TRUE(program_.RunUntil([&] {  // it has faded in
      picture = Look();
      return std::ranges::all_of(probes, std::bind_front(Shows, std::cref(picture)));
    }));
    // The last picture is checked again probe by probe, so that a failure names the resolution and
    // the spot.
    for (const Probe& probe : probes) {
      EXPECT_TRUE(Shows(picture, probe)) << c.resolution << ": " << probe.what;
    }
    Kill();
  }
}

TEST_F(MenuOverTheSample, TheFrameCounterNeedsNoMenu) {
  program_.Stay();
  // Start is not used here, as it would open the menu, and the counter is drawn only while the
  // menu is closed.
  WriteText(program_ / "script", "");
  program_.Start({.environment = "VEYRA_PAD_SCRIPT=script",
                  .arguments = "--input_backend xinput --resolution 720p --veyra_show_game_fps"});
  ASSERT_TRUE(program_.AwaitLog("Staying: "));
  // Its window is dark, and the sky around it is not.
  const auto red_at = [](const compat::Image& picture, uint32_t x, uint32_t y) {
    return picture.pixels.at(y * picture.width + x) >> 16 & 255;
  };
  EXPECT_TRUE(program_.RunUntil([&] {
    const compat::Image picture = Look();
    return red_at(picture, 18, 27) < 0x60 && red_at(picture, 90, 27) > 0x90;
  }));
  // In XInput's bits START is 0x0010 and BACK 0x0020, so both held read 0030. The counter, unlike
  // the open menu, leaves the pad to the game.
  std::ofstream(program_ / "script", std::ios::app) << "press 4\npress 6\n";  // back and start
  EXPECT_TRUE(program_.AwaitLog("Staying: player 1 holds the buttons 0030"));
}

TEST_F(MenuOverTheSample, HidesThePadFromTheGame) {
  // 4660 is 0x1234, so a stick that reached the game would not read 0000. Without a call of Stay
  // the program has to end by itself, which completes the log before it is read.
  Start("press 2\nmove 0 4660\n");
  ASSERT_EQ(program_.Wait(), 0);
  EXPECT_THAT(program_.Log(), AllOf(HasSubstr("holds the buttons 0000, the stick at 0000;"),
                                    HasSubstr("result=0x000010D2"),  // no keystroke
                                    HasSubstr("The game ended with code 100")));
}

// What the test of the menu's state takes for a restart is what the program does.
TEST_F(MenuOverTheSample, FindsAfterARestartWhatLauncherAndTitleHaveLeft) {
  // The leading line break ties a match to the start of a line; without it "vsync = false" would
  // also be found within "present_vsync = false".
  const std::string lost[] = {"\nvsync = false", "\npresent_letterbox = false",
                              "\nvideo_mode_refresh_rate = 50",
                              "\ntexture_cache_memory_limit_soft = 512"};
  program_.UseSampleSettings();
  std::ofstream settings(program_ / "veyra.toml", std::ios::app);
  for (const std::string& setting : lost) settings << setting;
  settings << "\naudio_mute = true\npresent_safe_area_x = 85\n";
  // Closing writes out what the stream still holds, before the program reads the file.
  settings.close();
  program_.Stay();
  WriteText(program_ / "script", "press 14\n");  // right, to the first preset, which is saved
  program_.Start({.environment = "VEYRA_PAD_SCRIPT=script PYRAL_RECOMP_DEBUG_OPEN_MENU=1 "
                                 "PYRAL_RECOMP_DEBUG_LAUNCHER_SMOKE=1",
                  .arguments = "--input_backend xinput"});
  ASSERT_TRUE(program_.AwaitLog("Saved config to "));
  const std::string saved = ReadText(program_ / "veyra.toml");
  EXPECT_THAT(saved,
              AllOf(HasSubstr("\naudio_mute = true"), HasSubstr("\npresent_safe_area_x = 85")));
  for (const std::string& setting : lost) EXPECT_THAT(saved, Not(HasSubstr(setting)));
}

TEST_F(MenuOverTheSample, DoesNotKeepModsOnByItsSave) {
  std::string archive = ReadText(program_ / "game/data/cpk/EU/data.cpk");
  fs::create_directories(program_ / "mods/loose/data/cpk/EU");
  // Both words have 8 letters, so the archive keeps its size and the place of everything else in
  // it.
  WriteText(program_ / "mods/loose/data/cpk/EU/data.cpk",
            archive.replace(archive.find("speakers"), 8, "trumpets"));
  program_.Stay();
  Start("press 14\n");  // right, to the first preset
  ASSERT_TRUE(program_.RunUntil([&] { return fs::exists(program_ / "veyra.toml"); }));
  Kill();
  EXPECT_THAT(program_.Log(), HasSubstr("'trumpets "));
  const std::string saved = ReadText(program_ / "veyra.toml");
  EXPECT_THAT(saved, HasSubstr("game_mods_root"));

  // The new key goes in front, since in TOML a key after a table's header belongs to that table.
  WriteText(program_ / "veyra.toml", "veyra_mods_enabled = false\n" + saved);
  Start("");
  ASSERT_TRUE(program_.AwaitLog("Options: "));
  EXPECT_THAT(program_.Log(), HasSubstr("'speakers "));
}

}  // namespace
}  // namespace veyra
