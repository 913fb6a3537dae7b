// The script that installs what the build needs, on a machine whose tools are a few lines of shell.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "testing/temp_folder.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
using orvane::testing::ReadText;
using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::Not;

// Runs the real script against fake tools. The folder comes first in PATH, so a tool put there
// hides the system's, and one that is put again replaces the earlier one. Tools leave marker files
// in $HERE, by which one can tell that another has run.
class InstallScript : public ::testing::Test {
 protected:
  InstallScript() {
    fs::create_directory(folder_ / "temporary");
    // Without USER_ID the script sees user 0, which is root.
    PutTool("id", "echo ${USER_ID:-0}");
    PutTool("dpkg-query", "exit 1");
    PutTool("pkgconf", "exit 1");
    PutTool("sleep", "");
    PutTool("dpkg", "touch $HERE/configured");
    PutTool("apt-cache", "exit 1");
    PutTool("apt-get", "");
    PutTool("cmake", "");
    PutTool("ldconfig", "");
  }

  void PutTool(const std::string& name, const std::string& commands) const {
    const fs::path path = folder_ / name;
    orvane::testing::WriteText(path, "#!/bin/sh\n" + commands + '\n');
    fs::permissions(path, fs::perms::owner_all);
  }
  int Run(const std::string& environment = "") const {
    const std::string here = folder_.path().string();
    // A shell cannot trap a signal that was ignored when it started, so env first gives SIGINT its
    // default action back. The paths stand unquoted, so the folder's must hold no spaces.
    const std::string command = "env --default-signal=INT HERE=" + here + " TMPDIR=" + here +
                                "/temporary PATH=" + here + ":$PATH " + environment +
                                " " INSTALL_SCRIPT " program >" + here + "/output 2>&1";
    return WEXITSTATUS(std::system(command.c_str()));
  }
  std::string Output() const { return ReadText(folder_ / "output"); }

  const orvane::testing::TempFolder folder_;
};

TEST_F(InstallScript, AsksForRootsPasswordWhereTheUserMayNotRunSudo) {
  PutTool("su", "echo \"su $*\"");
  // This sudo fails for -v, the question whether the user may run it, and the script has to turn
  // to su.
  PutTool("sudo", "[ \"$1\" != -v ] && echo \"sudo $*\"");
  EXPECT_EQ(Run("USER_ID=1000"), 0);
  EXPECT_THAT(Output(), HasSubstr("su -c '" INSTALL_SCRIPT "' program\n"));
  // Now -v succeeds silently, and any other call is printed.
  PutTool("sudo", "[ \"$1\" = -v ] || echo \"sudo $*\"");
  EXPECT_EQ(Run("USER_ID=1000"), 0);
  EXPECT_THAT(Output(), HasSubstr("sudo " INSTALL_SCRIPT " program\n"));
}

// The update fails with a lock error until sleep has run, and the installation fails until both
// dpkg and a good update have left their markers. A successful run thus proves the wait and the
// repair.
TEST_F(InstallScript, WaitsForAnotherAptAndFinishesWhatAPowerCutLeft) {
  PutTool("sleep", "touch $HERE/waited");
  PutTool("apt-get", R"(case "$*" in
      update)
        [ -e $HERE/waited ] && touch $HERE/updated && exit
        echo 'E: Could not get lock /var/lib/apt/lists/lock. It is held by process 7' >&2
        exit 100 ;;
      *" g++ "*) [ -e $HERE/configured ] && [ -e $HERE/updated ] || exit 100; echo "installs $*" ;;
    esac)");
  // Only this optional package is known, so it has to end the list that is installed.
  PutTool("apt-cache", "[ \"$*\" = 'show libsdl3-dev' ]");
  EXPECT_EQ(Run(), 0);
  EXPECT_THAT(Output(), HasSubstr(" libsdl3-dev\n"));
}

TEST_F(InstallScript, DoesNotWaitForASourceThatIsGone) {
  PutTool("sleep", "echo waits");
  // The exit code is the same 100 as for a held lock, so only the message tells the two apart.
  PutTool("apt-get", R"([ "$*" != update ] || {
      echo "E: The repository 'http://example.org stable Release' no longer has a Release file."
      exit 100
    } >&2)");
  Run();
  EXPECT_THAT(Output(), AllOf(HasSubstr("no longer has"), Not(HasSubstr("waits"))));
}

TEST_F(InstallScript, LeavesNothingBehindWhenItIsInterrupted) {
  // The parent of this cmake is the shell that runs the script, so the signal arrives in the
  // middle of the build.
  PutTool("cmake", "echo builds; kill -INT $PPID");
  EXPECT_EQ(Run(), 1);
  EXPECT_THAT(Output(), HasSubstr("builds"));
  EXPECT_TRUE(fs::is_empty(folder_ / "temporary"));
}

}  // namespace
}  // namespace veyra
