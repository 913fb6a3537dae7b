// The script ./run, in a checkout where nothing is built and the program is a few lines of shell.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "testing/temp_folder.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
using orvane::testing::ReadText;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::MatchesRegex;
using ::testing::StartsWith;

class RunScript : public ::testing::Test {
 protected:
  RunScript() {
    fs::create_directories(root_);
    fs::copy(RUN_SCRIPT, root_ / "run");
    Put("tools/build.sh", "#!/bin/sh\n");
    Put("tools/require_access.sh", ReadText(fs::path(TOOLS_FOLDER) / "require_access.sh"));
    Put("generated/sample/veyra.toml", "the sample's");
    Put("build/release/src/game/default.xex", "first");
  }

  void Put(const std::string& name, const std::string& content) {
    fs::create_directories((root_ / name).parent_path());
    orvane::testing::WriteText(root_ / name, content);
    fs::permissions(root_ / name, fs::perms::owner_all);
  }
  // The exit code. The program finds the path for its log in $log.
  int Run(const std::string& program, const std::string& arguments = "") {
    Put("build/release/src/veyra", R"(#!/bin/sh
      ulimit -c 0
      logs=${0%/*}/logs
      mkdir -p "$logs"
      log=$logs/veyra_00$(($(ls "$logs" | wc -l) + 1)).log
    )" + program);
    // Permissions are to count for root too.
    const std::string user =
        geteuid() == 0 ? "setpriv --bounding-set -dac_override,-dac_read_search " : "";
    const std::string command = "cd '" + folder_.path().string() + "' && exec " + user +
                                "env --default-signal=INT,HUP 'a [checkout]/run' " + arguments +
                                " >output 2>&1";
    return WEXITSTATUS(std::system(command.c_str()));
  }
  std::string Output() const { return ReadText(folder_ / "output"); }
  std::string PathOf(const std::string& name) const { return root_ / name; }

  const orvane::testing::TempFolder folder_;
  const fs::path root_ = fs::canonical(folder_.path()) / "a [checkout]";
};

TEST_F(RunScript, SaysHowTheProgramEndedAndPassesTheCodeOn) {
  EXPECT_EQ(Run(R"(printf '[1] [error] no entry\n[2] [info] [error]\n' >"$log")"), 0);
  EXPECT_EQ(Output(), "The log is " + PathOf("play/sample/logs/veyra_001.log") +
                          "\nIts last errors:\n[1] [error] no entry\n");

  EXPECT_EQ(Run(R"(touch "$log"; echo crashed >&2; kill -SEGV $$)"), 139);
  EXPECT_EQ(Output(), "crashed\nThe program ended with code 139.\nThe log is " +
                          PathOf("play/sample/logs/veyra_002.log") + "\n");

  // The logs of earlier runs say nothing about this one.
  EXPECT_EQ(Run("exit 1"), 1);
  EXPECT_EQ(Output(), "The program ended with code 1.\n");
}

TEST_F(RunScript, TellsTheLogOfItsOwnProgramAndNotOfAnotherCopy) {
  EXPECT_EQ(Run(R"(echo "[1] [info] [core] [t1$$] another" >"$log"
                   echo "[1] [error] [core] [t$$] ours" >"${log%1.log}2.log")"),
            0);
  EXPECT_THAT(Output(), StartsWith("The log is " + PathOf("play/sample/logs/veyra_002.log")));
}

TEST_F(RunScript, ListsTheOptionsOfTheReadme) {
  Put("README.md", "| `key` | no |\n| `--some_option VALUE` | Does it |\n");
  EXPECT_EQ(Run("exit 7", "--help"), 0);
  EXPECT_THAT(Output(), EndsWith("\n  --some_option VALUE         Does it\n"));
}

TEST_F(RunScript, PassesSignalsOnAndWaitsForTheProgram) {
  for (const std::string signal : {"INT", "TERM", "HUP"}) {
    // The script sleeps only once it is waiting.
    EXPECT_EQ(Run("trap 'exit 7' " + signal + R"(
                   until grep -q '^State:.S' /proc/$PPID/status; do :; done
                   kill -)" +
                  signal + R"( $PPID
                   while kill -0 $PPID; do sleep 0.01; done)"),
              7)
        << signal;
  }
}

TEST_F(RunScript, RenewsTheSampleAndKeepsWhatIsThePlayers) {
  ASSERT_EQ(Run(""), 0);
  EXPECT_EQ(ReadText(root_ / "play/sample/veyra.toml"), "the sample's");
  Put("play/sample/veyra.toml", "the player's");
  Put("play/sample/game/stay", "");
  Put("build/release/src/game/default.xex", "second");
  ASSERT_EQ(Run(""), 0);
  EXPECT_EQ(ReadText(root_ / "play/sample/veyra.toml"), "the player's");
  EXPECT_EQ(ReadText(root_ / "play/sample/game/default.xex"), "second");
  EXPECT_FALSE(fs::exists(root_ / "play/sample/game/stay"));  // nobody could end it
  Put("play/sample/veyra.toml", "");                          // as a power cut leaves it
  ASSERT_EQ(Run(""), 0);
  EXPECT_EQ(ReadText(root_ / "play/sample/veyra.toml"), "the sample's");
}

TEST_F(RunScript, StartsNothingWhereNothingCanBeSaved) {
  const std::string profile = "play/sample/saves/profile.toml";
  Put(profile, "");
  fs::permissions(root_ / profile, fs::perms::owner_read);  // it would be replaced
  ASSERT_EQ(Run(""), 0);
  fs::permissions(root_ / profile, fs::perms::none);
  EXPECT_EQ(Run(""), 1);
  EXPECT_THAT(Output(), HasSubstr(" " + PathOf(profile) + ".\n"));
  fs::permissions(root_ / "play/sample/saves", fs::perms::owner_read | fs::perms::owner_exec);
  EXPECT_EQ(Run(""), 1);
  EXPECT_THAT(Output(), HasSubstr(" " + PathOf("play/sample/saves.\n")));
  EXPECT_THAT(Output(), EndsWith(": '" + root_.string() + "'\n"));
}

TEST_F(RunScript, OffersAGameFolderOnlyWhereThereIsOneAndTheCallerNamesNone) {
  const auto start = [&](const std::string& arguments = "") {
    Run(R"(printf '%s|' "$0" "$PYRAL_RECOMP_DEBUG_LAUNCHER_SMOKE" "$@")", arguments);
    return Output();
  };
  EXPECT_THAT(start(), EndsWith("sample/veyra|1|--game_data_root|" + PathOf("play/sample/game|")));
  EXPECT_THAT(start("--game_data_root='a b'"), EndsWith("sample/veyra|1|--game_data_root=a b|"));
  Put("generated/default/game.cpp", "");
  EXPECT_THAT(start(), MatchesRegex("[^\n]* runs unseen.\n.*/play/default/veyra\\|\\|"));
  Put("generated/default/game/DEFAULT.XEX", "");
  EXPECT_THAT(start(), EndsWith("||--game_data_root|" + PathOf("generated/default/game|")));
}

}  // namespace
}  // namespace veyra
