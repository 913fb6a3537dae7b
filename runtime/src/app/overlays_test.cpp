// The overlays of a plain application on a desktop, as its user meets them.
#include <gmock/gmock.h>

#include <cstdlib>
#include <fstream>
#include <functional>
#include <future>
#include <initializer_list>
#include <string>

#include "testing/temp_folder.h"
#include "user/x11/testing/test_desktop.h"

namespace orvane {
namespace {

using compat::Await;

constexpr uint32_t kPicture = 0x000080;

// Positions are logical pixels of a window of 960 x 540. The parameter is the desktop's DPI.
class Overlays : public ::testing::TestWithParam<int> {
 protected:
  static constexpr POINT kInLeftBar{5, 200};
  static constexpr RECT kCommandLine{8, 514, 952, 532};
  // Of the settings
  static constexpr RECT kSearch{68, 84, 672, 100};
  static constexpr RECT kRowsButTheFirst{240, 130, 640, 500};

  Overlays() {
    std::filesystem::copy(PLAIN_APP, folder_ / "plain_app");
    desktop_.Run("echo 'Xft.dpi: " + std::to_string(GetParam()) + "' | xrdb -nocpp -merge");
  }
  // After a failure; the program goes with its desktop.
  ~Overlays() override {
    if (status_.valid()) desktop_.EndServer();
  }

  // With a prompt, see game_prompts.h, it returns when that shows.
  void Start(const std::string& prompt = "", const std::string& environment = "") {
    const std::string command = "cd '" + folder_.path().string() +
                                "' && PLAIN_APP_PROMPT=" + prompt + ' ' + environment +
                                " timeout 200 ./plain_app --window_width 960 "
                                "--window_height 540 >output 2>&1";
    status_ = std::async(std::launch::async, [command] { return std::system(command.c_str()); });
    window_ = desktop_.AwaitWindow("plain");
    ASSERT_TRUE(prompt.empty() ? Await([&] {
      return At({480, 200}) == kPicture;
    })
                               : ShowsText({380, 250, 580, 290}));
  }
  void End() {
    desktop_.Close(window_);
    EXPECT_EQ(status_.get(), 0) << testing::ReadText(folder_ / "output");
  }

  LONG Physical(LONG logical) const { return logical * GetParam() / 96; }
  uint32_t At(POINT at) const {
    return desktop_.PixelAt(window_, {Physical(at.x), Physical(at.y)});
  }
  void Click(POINT at) const {
    const POINT place{Physical(at.x), Physical(at.y)};
    // A game that holds the pointer moves it back, until it hears that this is over an overlay.
    desktop_.MovePointer(window_, place);
    EXPECT_TRUE(Await([&] { return desktop_.IsCursorVisible(); }));
    desktop_.Click(window_, place);
  }
  void Type(const std::string& text) const { desktop_.Run("xdotool type '" + text + "'"); }

  // Only text, and its cursor, have that much red.
  bool HasText(const RECT& area) const {
    const compat::Image image = desktop_.Screenshot(window_);
    for (LONG y = Physical(area.top); y < Physical(area.bottom); ++y) {
      for (LONG x = Physical(area.left); x < Physical(area.right); ++x) {
        if ((image.pixels.at(y * image.width + x) >> 16 & 0xFF) > 0x58) return true;
      }
    }
    return false;
  }
  bool ShowsText(const RECT& area) const {
    return Await([&] { return HasText(area); });
  }

  testing::TempFolder folder_;
  compat::TestDesktop desktop_;
  compat::TestDesktop::WindowId window_ = 0;
  std::future<int> status_;
};

TEST_P(Overlays, ConsoleSetsAVariableAndDebugOverlayCountsFrames) {
  Start();
  EXPECT_EQ(At(kInLeftBar), 0u);
  desktop_.Press("grave");
  ASSERT_TRUE(ShowsText(kCommandLine));
  Type("present_letterbox false");
  desktop_.Press("Return");
  EXPECT_TRUE(Await([&] { return At(kInLeftBar) == kPicture; }));
  // The answer is the last line, and shorter than any of the log.
  EXPECT_TRUE(Await([&] { return HasText({8, 498, 200, 508}) && !HasText({200, 498, 900, 508}); }));
  desktop_.Press("grave");
  EXPECT_TRUE(Await([&] { return At({5, 500}) == kPicture; }));

  desktop_.Press("F3");
  EXPECT_TRUE(ShowsText({18, 34, 220, 44}));     // the frame rate
  EXPECT_TRUE(ShowsText({300, 520, 660, 532}));  // the watermark
  End();
}

TEST_P(Overlays, TheGameHearsNothingThatIsTypedIntoThem) {
  testing::WriteText(folder_ / "plain.toml", "mnk_mode = true");
  Start();
  ASSERT_TRUE(Await([&] { return !desktop_.IsCursorVisible(); })) << "the game holds the pointer";
  desktop_.Press("F4");
  ASSERT_TRUE(ShowsText(kRowsButTheFirst));
  Click({300, 92});
  ASSERT_TRUE(ShowsText(kSearch));
  desktop_.Run("xdotool keydown r");  // also the button X; no variable has so many
  ASSERT_TRUE(Await([&] { return !HasText(kRowsButTheFirst); }));
  desktop_.Run("xdotool keyup r");
  desktop_.Press("F4");
  ASSERT_TRUE(Await([&] { return At({480, 200}) == kPicture; }));

  desktop_.Run("xdotool keydown e");  // Y
  const auto output = [&] { return testing::ReadText(folder_ / "output"); };
  EXPECT_TRUE(Await([&] { return !output().empty(); }));
  EXPECT_THAT(output(), ::testing::StartsWith("heard 8000\n"));
  End();
}

TEST_P(Overlays, TheWindowClosesWhileTheGameWaitsForAnAnswer) {
  for (const char* const prompt : {"box", "keyboard"}) {
    Start(prompt);
    End();
  }
}

TEST_P(Overlays, TheGameIsAnsweredByKeysByMouseAndByPadAlone) {
  constexpr POINT kReplace{441, 288}, kX{381, 303}, kOk{351, 343};
  constexpr int kSouth = 0, kUp = 11, kDown = 12;
  const auto tap_on_pad = [&](std::initializer_list<int> buttons) {
    std::ofstream script(folder_ / "pad", std::ios::app);
    for (const int button : buttons) script << "press " << button << "\nrelease " << button << '\n';
  };
  const struct {
    std::function<void()> answer_box, answer_keyboard;
    std::string answers;
  } rows[] = {
      {[&] { desktop_.Press("Left space"); }, [&] { desktop_.Press("ctrl+a X I Return"); },
       "chosen 0\ntext XI\n"},
      {[&] { Click(kReplace); },
       [&] {
         Click(kX);
         Click(kOk);
       },
       "chosen 0\ntext Équipex\n"},
      {[&] { tap_on_pad({kSouth}); },
       [&] {
         tap_on_pad({kDown, kSouth, kUp, kSouth});
       },
       "chosen 1\ntext Équipe1\n"},
  };
  // These keys play the game, which must hear none of them, and it holds the pointer.
  testing::WriteText(folder_ / "plain.toml", "mnk_mode = true");
  testing::WriteText(folder_ / "pad", "");
  Start("both", "VEYRA_PAD_SCRIPT=pad");
  std::string expected;
  const auto has_output = [&](size_t size) {
    return Await([&] { return testing::ReadText(folder_ / "output").size() >= size; });
  };
  for (const auto& row : rows) {
    // "Replace it?" is between two rows of the keyboard, which a slow frame may still show.
    ASSERT_TRUE(ShowsText({420, 269, 475, 275}));
    EXPECT_TRUE(Await([&] { return desktop_.IsCursorVisible(); }));
    row.answer_box();
    ASSERT_TRUE(has_output(expected.size() + row.answers.find('\n')));
    ASSERT_TRUE(ShowsText({342, 200, 362, 212}));  // "What"
    row.answer_keyboard();
    expected += row.answers;
    EXPECT_TRUE(has_output(expected.size()));
  }
  EXPECT_EQ(testing::ReadText(folder_ / "output"), expected);
  End();
}

TEST_P(Overlays, TheDiscErrorEndsTheProgramWhenItIsConfirmed) {
  Start("disc");
  Click({338, 288});  // OK
  EXPECT_EQ(WEXITSTATUS(status_.get()), 1);
  EXPECT_THAT(testing::ReadText(folder_ / "logs/plain_001.log"),
              ::testing::HasSubstr("check that all game files exist"));
}

TEST_P(Overlays, ReboundKeySurvivesARestart) {
  Start();
  desktop_.Press("F4");
  ASSERT_TRUE(ShowsText(kRowsButTheFirst));
  Click({300, 92});
  ASSERT_TRUE(ShowsText(kSearch));
  Type("bind_console");
  ASSERT_TRUE(Await([&] { return !HasText(kRowsButTheFirst); }));
  const uint32_t before = At({480, 122});
  Click({560, 113});  // Rebind
  ASSERT_TRUE(Await([&] { return At({480, 122}) != before; }));
  desktop_.Press("F5");
  ASSERT_TRUE(Await([&] { return At({480, 122}) == before; }));
  Click({100, 518});  // Save to config
  ASSERT_TRUE(Await([&] {
    return testing::ReadText(folder_ / "plain.toml").find("\"F5\"") != std::string::npos;
  }));
  End();

  Start();
  desktop_.Press("F5");
  EXPECT_TRUE(ShowsText(kCommandLine));
  End();
}

INSTANTIATE_TEST_SUITE_P(Dpi, Overlays, ::testing::Values(96, 144));

}  // namespace
}  // namespace orvane
