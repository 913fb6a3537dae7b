// The program on a desktop: its window, and the ways to end it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "testing/program_copy.h"
#include "user/x11/testing/test_desktop.h"

namespace veyra {
namespace {

using compat::TestDesktop;
using orvane::testing::Entry;
using ::testing::HasSubstr;
using ::testing::Not;

class ProgramOnDesktop : public ::testing::Test {
 protected:
  // Waits for the log line and then for the window, so callers act on a program that already stays
  // open.
  TestDesktop::WindowId StartToStay() {
    program_.Stay();
    program_.Start({.entry = Entry::kSeen});
    EXPECT_TRUE(program_.AwaitLog("Staying: "));
    return desktop_.AwaitWindow("veyra");
  }
  void ExpectEndByClosing(int exit_code = 0) {
    EXPECT_EQ(program_.Wait(), exit_code);
    EXPECT_THAT(program_.Log(), HasSubstr("Window closing"));
    EXPECT_THAT(program_.Log(), Not(HasSubstr("That was all")));
    EXPECT_THAT(program_.Log(), Not(HasSubstr("[critical]")));
  }

  // Declared first and so destroyed last: the program is gone before its desktop is.
  TestDesktop desktop_;
  orvane::testing::ProgramCopy program_{VEYRA_PROGRAM};
};

TEST_F(ProgramOnDesktop, EndsByItself) {
  program_.Start({.entry = Entry::kSeen});
  EXPECT_EQ(program_.Wait(), 0);
  EXPECT_THAT(program_.Log(), HasSubstr("The game ended with code 100"));
}

TEST_F(ProgramOnDesktop, StaysUntilTheCloseButton) {
  const auto window = StartToStay();
  // The icon's data begins with its width and height, which the format prints as $0 and $1.
  EXPECT_THAT(desktop_.Run("xprop -id " + std::to_string(window) + " 32c ' $0 x $1' _NET_WM_ICON"),
              HasSubstr(" 32 x 32"));
  desktop_.Close(window);
  ExpectEndByClosing();
}

TEST_F(ProgramOnDesktop, ShowsTheGamesPictureBetweenBars) {
  const auto window = StartToStay();
  // The sky reaches from the first row of the picture to its last.
  const auto is_lit = [&](LONG y) { return desktop_.PixelAt(window, {3, y}) != 0; };
  EXPECT_TRUE(compat::Await([&] { return is_lit(0) && is_lit(719); }));
  const std::string id = std::to_string(window);
  // The new height leaves 1024 - 720 = 304 rows for the bars, 152 above and 152 below, so the
  // picture covers rows 152 to 871. It is awaited, since the size may be there before the picture
  // is drawn.
  desktop_.Run("xdotool windowmove " + id + " 0 0 windowsize --sync " + id + " 1280 1024");
  EXPECT_TRUE(
      compat::Await([&] { return !is_lit(151) && is_lit(152) && is_lit(871) && !is_lit(872); }));
  desktop_.Close(window);
  ExpectEndByClosing();
}

TEST_F(ProgramOnDesktop, StaysUntilAltF4) {
  StartToStay();
  desktop_.Press("alt+F4");
  ExpectEndByClosing();
}

TEST_F(ProgramOnDesktop, StaysUntilItIsCutOffFromTheServer) {
  const auto expect_reason = [this] {
    ExpectEndByClosing(1);
    EXPECT_THAT(program_.Errors(), HasSubstr("has lost its connection to the X server"));
  };
  // xkill cuts only this client off, so the desktop can serve a second start; ending the server
  // has to come last.
  desktop_.Run("xkill -id " + std::to_string(StartToStay()));
  expect_reason();
  StartToStay();
  desktop_.EndServer();
  expect_reason();
}

TEST_F(ProgramOnDesktop, ShowsWhyItCannotStart) {
  // The program shows its reason in a window and waits for Return before it ends with 1.
  const auto expect_box = [&](const std::string& arguments, const std::string& reason) {
    program_.Start({.entry = Entry::kSeen, .arguments = arguments});
    desktop_.AwaitWindow("OrvaneKit");
    desktop_.Press("Return");
    EXPECT_EQ(program_.Wait(), 1);
    EXPECT_THAT(program_.Errors(), HasSubstr(reason));
  };
  expect_box("--game_data_root /missing", "does not exist: /missing");
  // The folder must go first, since no link can be made where something exists; the link then
  // leads nowhere.
  std::filesystem::remove_all(program_ / "saves");
  std::filesystem::create_symlink("/missing/disk", program_ / "saves");
  expect_box("", "is a link to /missing/disk, which is not there");
}

}  // namespace
}  // namespace veyra
