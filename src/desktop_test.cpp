// The program on a desktop: its window, and the ways to end it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <future>
#include <string>

#include "testing/program_copy.h"
#include "testing/temp_folder.h"
#include "user/x11/testing/test_desktop.h"

namespace veyra {
namespace {

using compat::TestDesktop;
using orvane::testing::ReadText;
using ::testing::HasSubstr;
using ::testing::Not;

class ProgramOnDesktop : public ::testing::Test {
 protected:
  ProgramOnDesktop() { orvane::testing::CopyProgram(VEYRA_PROGRAM, folder_); }

  void Start(const std::string& arguments = "") {
    const std::string command = "cd '" + folder_.path().string() + "' && timeout 60 ./veyra " +
                                arguments + " >output 2>errors";
    status_ = std::async(std::launch::async, [command] { return std::system(command.c_str()); });
  }
  int ExitCode() {
    const int status = status_.get();
    return WEXITSTATUS(status);
  }
  std::string Log() const { return ReadText(folder_ / "logs" / "veyra_001.log"); }

  TestDesktop::WindowId StartToStay() {
    orvane::testing::WriteText(folder_ / "game" / "stay", "");
    Start("--log_flush_interval 1");
    const auto window = desktop_.AwaitWindow("veyra");
    EXPECT_TRUE(compat::Await([&] { return Log().find("Staying: ") != std::string::npos; }));
    return window;
  }
  void ExpectEndByClosing() {
    EXPECT_EQ(ExitCode(), 0);
    EXPECT_THAT(Log(), HasSubstr("Window closing"));
    EXPECT_THAT(Log(), Not(HasSubstr("That was all")));
    EXPECT_THAT(Log(), Not(HasSubstr("[critical]")));
  }

  orvane::testing::TempFolder folder_;
  TestDesktop desktop_;
  std::future<int> status_;
};

TEST_F(ProgramOnDesktop, EndsByItself) {
  Start();
  EXPECT_EQ(ExitCode(), 0);
  EXPECT_THAT(Log(), HasSubstr("The game ended with code 100"));
}

TEST_F(ProgramOnDesktop, StaysUntilTheCloseButton) {
  const auto window = StartToStay();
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

TEST_F(ProgramOnDesktop, StaysUntilTheServerGoes) {
  StartToStay();
  desktop_.EndServer();
  ExpectEndByClosing();
}

TEST_F(ProgramOnDesktop, ShowsWhyItCannotStart) {
  Start("--game_data_root /missing");
  desktop_.AwaitWindow("OrvaneKit");
  desktop_.Press("Return");
  EXPECT_EQ(ExitCode(), 1);
  EXPECT_THAT(ReadText(folder_ / "errors"), HasSubstr("does not exist: /missing"));
}

}  // namespace
}  // namespace veyra
