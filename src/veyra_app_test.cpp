// What the title adds to the program's start, as the sample meets it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <random>
#include <string>

#include "testing/long_tests.h"
#include "testing/program_copy.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
using orvane::testing::ProgramCopy;
using orvane::testing::ReadText;
using orvane::testing::StartOptions;
using orvane::testing::WriteText;
using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::Not;

// Each test gets a fixture of its own, and so a fresh copy of the program. Starts within one test
// share that copy's folder, which is how a later start meets what an earlier one saved.
class Title : public ::testing::Test {
 protected:
  // The rest of the tour takes long.
  std::string LogUpTo(std::string_view text, const StartOptions& options = {}) {
    program_.Start(options);
    // Only an expectation, so that a program whose text does not come is still killed and its log
    // returned.
    EXPECT_TRUE(program_.AwaitLog(text)) << program_.Log();
    Kill();
    return program_.Log();
  }
  void Kill() {
    // This signal cannot be caught, so the program gets no chance to finish its writing. The wait
    // makes sure that it is gone before its files are read or it starts again.
    program_.Signal(SIGKILL);
    program_.Wait();
  }
  std::string Profile() const { return ReadText(program_ / "saves/profile.toml"); }
  std::string UsedXuids() const { return ReadText(program_ / "saves/used_xuids.txt"); }

  ProgramCopy program_{VEYRA_PROGRAM};
};

constexpr std::string_view kPlayerSignedIn = "User profile initialized";

TEST_F(Title, ThePlayerStaysTheSameOnOnePc) {
  const std::string log = LogUpTo(kPlayerSignedIn, {.environment = "USERNAME=$(id -un)"});
  // An entry is 16 characters and a line break, so the first ends at 16 and a second begins at 17.
  const std::string profile = Profile(), xuid = UsedXuids().substr(0, 16);
  EXPECT_THAT(log.substr(log.find(kPlayerSignedIn)), HasSubstr("xuid=0x" + xuid));
  LogUpTo(kPlayerSignedIn, {.environment = "-u USERNAME"});
  EXPECT_EQ(Profile(), profile);
  EXPECT_EQ(UsedXuids(), xuid + '\n');

  fs::create_directory(program_ / "saves" / xuid);
  WriteText(program_ / "saves" / xuid / "save", "kept");
  EXPECT_THAT(LogUpTo(kPlayerSignedIn, {.environment = "COMPUTERNAME=another USERNAME=guest"}),
              HasSubstr("belongs to another PC"));
  // What stood before the old xuid is kept, and the xuid itself gives way to the second entry of
  // the used ones.
  EXPECT_THAT(Profile(), AllOf(HasSubstr(profile.substr(0, profile.find(xuid))),
                               Not(HasSubstr(xuid)), HasSubstr(UsedXuids().substr(17, 16))));
  EXPECT_EQ(ReadText(program_ / "saves" / xuid / "save"), "kept");
}

TEST_F(Title, TheProfileSurvivesAKillAtAnyMoment) {
  const auto start = std::chrono::steady_clock::now();
  LogUpTo("Active player profile");
  // The upper bound is a whole measured run, its kill included, so the moments reach from the very
  // start to about where the profile is active.
  std::uniform_int_distribution<int64_t> moment(0,
                                                (std::chrono::steady_clock::now() - start).count());
  const std::string profile = Profile();
  std::mt19937 random(1);
  for (int round = 0; round < orvane::testing::Rounds(10, 200); ++round) {
    program_.Start();
    std::this_thread::sleep_for(std::chrono::steady_clock::duration(moment(random)));
    Kill();
    ASSERT_EQ(Profile(), profile);
  }
}

TEST_F(Title, AProfileThatCannotBeReadIsLeftAlone) {
  fs::create_directory(program_ / "saves");
  // The link points to itself, so opening it fails whatever rights the user has, though the name
  // exists.
  fs::create_symlink("profile.toml", program_ / "saves/profile.toml");
  EXPECT_EQ(program_.Run(), 1);  // nobody could close its window
  EXPECT_THAT(program_.Log(), HasSubstr("Player profile activation failed: "));
  EXPECT_THAT(program_.Errors(), HasSubstr("Player profile activation failed: "));
  EXPECT_TRUE(fs::is_symlink(program_ / "saves/profile.toml"));
  EXPECT_EQ(UsedXuids(), "");
}

TEST_F(Title, TheGameReadsItsOptionsPatchedWhereTheyAreAsExpected) {
  const fs::path path = program_ / "game/data/cpk/EU/data.cpk";
  std::string archive = ReadText(path);
  EXPECT_THAT(LogUpTo("Options: "),
              HasSubstr("'speakers 5' and 'PC monitor set'; the title has changed 2"));
  // The changes are made to what the game reads, not to the file.
  EXPECT_EQ(ReadText(path), archive);

  // The new text is as long as the old, so nothing else in the archive moves. A value other than
  // the expected one is left alone, and the count falls from 2 to 1.
  WriteText(path, archive.replace(archive.find("speakers 2"), 10, "speakers 3"));
  EXPECT_THAT(LogUpTo("Options: "),
              HasSubstr("'speakers 3' and 'PC monitor set'; the title has changed 1"));
}

TEST_F(Title, AnImportedGameStartsWhateverItsSpelling) {
  // With the folder gone from its usual place, the imported path has to lead to the game.
  fs::rename(program_ / "game", program_ / "copy");
  fs::rename(program_ / "copy/default.xex", program_ / "copy/DEFAULT.XEX");
  fs::rename(program_ / "copy/data", program_ / "copy/DATA");
  WriteText(program_ / "launcher.toml",
            "imported_game_path = '" + (program_ / "copy").string() + "'");
  EXPECT_THAT(LogUpTo("Options: "), HasSubstr("the title has changed 2"));
}

TEST_F(Title, TheAutopilotsButtonsReachTheGame) {
  program_.Stay();
  program_.Start({.environment = "PYRAL_RECOMP_DEBUG_AUTOPILOT=1"});
  EXPECT_TRUE(program_.AwaitLog("Staying: player 1 holds the buttons 0010"));
  EXPECT_TRUE(program_.AwaitLog("Staying: player 1 holds the buttons 1000"));
}

}  // namespace
}  // namespace veyra
