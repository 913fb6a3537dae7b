// The scripts that install what the build needs, and that build, on a machine whose tools are a few
// lines of shell.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <regex>
#include <string>

#include "testing/temp_folder.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
using orvane::testing::ReadText;
using ::testing::AllOf;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::MatchesRegex;
using ::testing::Not;
using ::testing::StartsWith;

const fs::path kTools = TOOLS_FOLDER;

// The tools find the test's folder in $HERE.
class Script : public ::testing::Test {
 protected:
  // One of the project's, with the test's folders where it has those of the system.
  void PutScript(const std::string& name, const std::string& system_folders,
                 const std::string& folders) const {
    // Only the last part of name is looked up in kTools, so a copy may go to a subfolder.
    // system_folders is a regular expression, and each match is replaced.
    orvane::testing::WriteText(folder_ / name,
                               std::regex_replace(ReadText(kTools / fs::path(name).filename()),
                                                  std::regex(system_folders), folders));
    fs::permissions(folder_ / name, fs::perms::owner_all);
  }
  // Writing a tool again replaces it, which is how tests change what their fixture has set up. An
  // empty tool succeeds.
  void PutTool(const std::string& name, const std::string& commands) const {
    const fs::path path = folder_ / name;
    orvane::testing::WriteText(path, "#!/bin/sh\n" + commands + '\n');
    fs::permissions(path, fs::perms::owner_all);
  }
  int Run(const std::string& environment, const std::string& command) const {
    const std::string here = folder_.path().string();
    // The test's folder comes first in PATH, so its tools hide those of the system. environment
    // follows, and the last assignment wins, so a test can set PATH anew. A shell cannot trap a
    // signal that was ignored when it started, hence the default action for INT.
    const std::string line = "env --default-signal=INT HERE=" + here + " TMPDIR=" + here +
                             "/temporary PATH=" + here + ":$PATH " + environment + ' ' + here +
                             '/' + command + " >" + here + "/output 2>&1";
    return WEXITSTATUS(std::system(line.c_str()));
  }
  std::string Output() const { return ReadText(folder_ / "output"); }

  const orvane::testing::TempFolder folder_;
};

// Begins as root on a machine where dpkg-query and pkgconf find nothing and apt-cache knows only
// cmake. The imgui folder is there already, so tests that want it fetched remove it first.
class InstallScript : public Script {
 protected:
  InstallScript() {
    fs::create_directory(folder_ / "temporary");
    fs::create_directories(folder_ / "local/src/imgui");
    PutScript("install_dependencies.sh", "/usr/local", folder_ / "local");
    PutTool("id", "echo ${USER_ID:-0}");
    PutTool("dpkg-query", "exit 1");
    PutTool("pkgconf", "exit 1");
    PutTool("sleep", "");
    PutTool("sync", "");
    PutTool("dpkg", "touch $HERE/configured");
    PutTool("apt-cache", "[ $2 = cmake ]");
    PutTool("apt-get", "");
    PutTool("cmake", "");
    PutTool("ldconfig", "");
  }
  int Run(const std::string& environment = "") const {
    return Script::Run(environment, "install_dependencies.sh program");
  }
};

TEST_F(InstallScript, AsksForRootsPasswordWhereTheUserMayNotRunSudo) {
  PutTool("sudo", "exit 1");
  // Takes the command from the second argument and passes on what follows the third. USER_ID=0
  // makes id answer as for root when the script starts again.
  PutTool("su", "shell=$2; shift 3; USER_ID=0 exec sh -c \"$shell\" \"$@\"");
  PutTool("apt-get", "echo $*");
  fs::create_directory(folder_ / "player's");
  PutScript("player's/install_dependencies.sh", "/usr/local", folder_ / "local");
  EXPECT_EQ(Script::Run("USER_ID=1000", "player\\'s/install_dependencies.sh program"), 0);
  EXPECT_THAT(Output(), HasSubstr("the password of root, not your own.\nupdate\n"));
  // Whom it lets do everything without a password may still need one for `sudo -v`.
  PutTool("sudo", "case $1 in -v) exit 1 ;; true) ;; *) echo \"sudo $*\" ;; esac");
  EXPECT_EQ(Run("USER_ID=1000"), 0);
  EXPECT_THAT(Output(), EndsWith("once.\nsudo " + (folder_ / "install_dependencies.sh").string() +
                                 " program\n"));
}

TEST_F(InstallScript, WaitsForAnotherAptAndFinishesWhatAPowerCutLeft) {
  PutTool("sleep", "touch $HERE/waited");
  // The update fails like one that meets a held lock until sleep has been called. The installation
  // passes only when dpkg has left configured and a repeated update has left updated.
  PutTool("apt-get", R"(case "$*" in
      update)
        [ -e $HERE/waited ] && touch $HERE/updated && exit
        echo 'E: Could not get lock /var/lib/apt/lists/lock. It is held by process 7' >&2
        exit 100 ;;
      *" g++ "*) [ -e $HERE/configured ] && [ -e $HERE/updated ] || exit 100; echo "installs $*" ;;
    esac)");
  PutTool("apt-cache", "");
  EXPECT_EQ(Run(), 0);
  EXPECT_THAT(Output(), HasSubstr(" libsdl3-dev\n"));
}

TEST_F(InstallScript, DoesNotWaitForASourceThatIsGone) {
  PutTool("sleep", "echo waits");
  // Exits with 100 as for a held lock, so the message alone tells the two apart.
  PutTool("apt-get", R"([ "$*" != update ] || {
      echo "E: The repository 'http://example.org stable Release' no longer has a Release file."
      exit 100
    } >&2)");
  Run();
  EXPECT_THAT(Output(), AllOf(HasSubstr("no longer has"), Not(HasSubstr("waits"))));
}

TEST_F(InstallScript, EndsWithTheReasonWhereThereIsNoNetwork) {
  PutTool("apt-cache", "exit 1");
  // echo makes the update succeed although it fetched nothing, so the failure shows only in
  // apt-cache. The pattern below leaves no room for the note of another call.
  PutTool("apt-get", "[ $1 = update ] && echo 'Temporary failure resolving' || echo 'Note, ...'");
  EXPECT_EQ(Run(), 1);
  EXPECT_THAT(Output(), MatchesRegex("Temporary failure resolving\n[^\n]* no lists [^\n]*\n"));
}

TEST_F(InstallScript, LeavesNothingBehindWhenItIsInterrupted) {
  // $PPID is the shell that called the tool, so the script is interrupted in the middle of its
  // build. TMPDIR leads to temporary, which must be empty afterwards.
  PutTool("cmake", "echo builds; kill -INT $PPID");
  EXPECT_EQ(Run(), 1);
  EXPECT_THAT(Output(), HasSubstr("builds"));
  EXPECT_TRUE(fs::is_empty(folder_ / "temporary"));
}

TEST_F(InstallScript, FetchesLibrariesAgainThatWereNotOnTheDiskWhenThePowerWentOff) {
  fs::remove(folder_ / "local/src/imgui");
  PutTool("apt-get", R"(for name; do :; done
    case "$*" in *" --only-source "*) mkdir $name-1; echo $name >>$HERE/fetched ;; esac)");
  PutTool("cmake", "[ $1 != --build ] || touch $HERE/sdl");
  PutTool("pkgconf", "[ -e $HERE/sdl ]");
  // Kills the script in a sync that follows the fetch of $LAST, as a power cut would end it.
  PutTool("sync", "[ \"$(tail -n 1 $HERE/fetched)\" != \"$LAST\" ] || kill -KILL $PPID");
  // The first run is killed after imgui, the second fetches imgui again and is killed after
  // libsdl3, the third repeats only libsdl3 and the fourth finds both, which gives the four lines
  // below.
  Run("LAST=imgui");
  Run("LAST=libsdl3");
  EXPECT_EQ(Run(), 0);
  EXPECT_EQ(Run(), 0);
  EXPECT_EQ(ReadText(folder_ / "fetched"), "imgui\nimgui\nlibsdl3\nlibsdl3\n");
}

TEST_F(InstallScript, LetsEverybodyReadWhatItInstalls) {
  const fs::path imgui = folder_ / "local/src/imgui";
  const auto is_open = [&] {
    return (fs::status(imgui).permissions() & fs::perms::others_exec) != fs::perms::none;
  };
  fs::remove(imgui);
  PutTool("apt-get", "case \"$*\" in *\" --only-source imgui\") mkdir imgui-1 ;; esac");
  // The script inherits this mask, under which a new folder would be closed to others. It is put
  // back after the run, as it holds for the whole test process.
  const mode_t mask = umask(077);
  Run();
  umask(mask);
  EXPECT_TRUE(is_open());
  fs::permissions(imgui, fs::perms::owner_all);  // as earlier versions have left it
  Run();
  EXPECT_TRUE(is_open());
}

// As when a container that has only what the program needs builds in the same folder.
TEST_F(Script, ABuildWithoutTheTestsLibrariesIsNotTakenForOneWithThem) {
  orvane::testing::WriteText(folder_ / "CMakeLists.txt",
                             "cmake_minimum_required(VERSION 3.25)\nproject(libraries CXX)\n"
                             "include(\"" +
                                 kTools.string() + "/../cmake/Dependencies.cmake\")\n");
  // The real cmake runs here, since this test puts no tool of that name before it. With ON, the
  // variable makes find_package treat GTest as not found.
  PutTool("configure", "cmake -S $HERE -B $HERE/build -D CMAKE_DISABLE_FIND_PACKAGE_GTest=$HIDES");
  const fs::path found = folder_ / "build/found_for_tests";
  fs::create_directory(found.parent_path());
  orvane::testing::WriteText(found, "");
  EXPECT_EQ(Run("HIDES=OFF", "configure"), 0) << Output();
  EXPECT_TRUE(fs::exists(found));
  EXPECT_EQ(Run("HIDES=ON", "configure"), 0) << Output();
  EXPECT_FALSE(fs::exists(found));
}

class BuildScript : public Script {
 protected:
  // The cmake tool writes a cache that names its folder when given --preset, and otherwise
  // compiles only if first.o is missing. Tests hook in through variables: MEANWHILE is evaluated
  // at the end of a build, WHILE_SYNCING by sync.
  BuildScript() {
    fs::create_directory(folder_ / "tools");
    fs::copy(kTools / "build.sh", folder_ / "tools");
    fs::copy(kTools / "require_access.sh", folder_ / "tools");
    // Where the script names /usr/bin, the test's folder goes before it, so that its tools are
    // found first.
    PutScript("tools/system_tools.sh", "/usr/bin", folder_.path().string() + ":/usr/bin");
    PutTool("tools/install_dependencies.sh", "");
    // Whatever file is asked for, the answer is $BOOT, so a test restarts the machine by passing
    // another number.
    PutTool("cat", "echo $BOOT");
    PutTool("sync", "echo syncs; eval \"$WHILE_SYNCING\"");
    PutTool("flock", "");  // what a killed script has started may keep the lock for a moment
    // Takes files that are there for done, as ninja does. Files have the time of the last tick.
    PutTool("cmake", R"(if [ $1 = --preset ]; then
        cache=build/$2/CMakeCache.txt
        [ -e $cache ] || echo "CMAKE_HOME_DIRECTORY:INTERNAL=$PWD" >$cache
        echo configures >>$HERE/configured
        exit
      fi
      [ -e $2/CMakeCache.txt ] || { echo "could not load cache"; exit 1; }
      touch $2/.ninja_log
      [ -e $2/first.o ] || { sleep 0.02; echo compiles; touch $2/first.o; }
      eval "$MEANWHILE")");
  }
  int Build(const std::string& environment) const {
    return Run(environment, "tools/build.sh release");
  }
};

TEST_F(BuildScript, BuildsAnewWhatWasNotOnTheDiskWhenThePowerWentOff) {
  // Holds the variables of the first build and of the one after it, and what the latter must
  // print.
  struct Case {
    int line;
    std::string first;
    std::string second;
    std::string output;
  };
  const std::string anew =
      "The system stopped before the last build was on the disk, so everything "
      "is built anew.\ncompiles\nsyncs\n";
  // A rebuild takes both a build killed before its sync was over and another boot. Within the same
  // boot a sync is enough, as the system still holds the files, and a build that was interrupted
  // or failed has nothing to repair. The single quotes leave $PPID to the tool, where it is the
  // calling shell.
  const Case cases[] = {
      {__LINE__, "MEANWHILE='kill -KILL $PPID'", "BOOT=2", anew},
      {__LINE__, "WHILE_SYNCING='kill -KILL $PPID'", "BOOT=2", anew},
      {__LINE__, "", "BOOT=2", ""},
      {__LINE__, "MEANWHILE='kill -KILL $PPID'", "BOOT=1", "syncs\n"},
      {__LINE__, "MEANWHILE='kill -INT $PPID; trap - INT; kill -INT $$'", "BOOT=2", ""},
      {__LINE__, "MEANWHILE='exit 1'", "BOOT=2", ""},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.line);
    fs::remove_all(folder_ / "build");
    Build("BOOT=1 " + c.first);
    EXPECT_THAT(Output(), StartsWith("compiles\n"));
    EXPECT_EQ(Build(c.second), 0);
    EXPECT_EQ(Output(), c.output);
    EXPECT_EQ(Build("BOOT=3"), 0);
    EXPECT_EQ(Output(), "");
  }
}

// Disks list files in any order, so anything may be left.
TEST_F(BuildScript, BuildsAnewAlsoWhenItWasStoppedWhileItDeletedTheLastBuild) {
  // Passes searches on to the real find, but with LEAVES set a deletion spares that name and then
  // kills the script, so the cleanup stays half done. set -f keeps patterns from expanding in the
  // unquoted arguments.
  PutTool("find", R"(set -f
    [ "$LEAVES" ] && [ "${*%-delete}" != "$*" ] || exec /usr/bin/find "$@"
    /usr/bin/find ${*%-delete} ! -name "$LEAVES" -delete
    kill -KILL $PPID)");
  for (const std::string left : {"first.o", "found_for_tests"}) {
    for (const bool has_moved : {false, true}) {
      SCOPED_TRACE(left + (has_moved ? " of another folder" : " after a power cut"));
      fs::remove_all(folder_ / "build");
      Build("BOOT=1 MEANWHILE='kill -KILL $PPID'");
      if (has_moved) {
        orvane::testing::WriteText(folder_ / "build/release/CMakeCache.txt",
                                   "CMAKE_HOME_DIRECTORY:INTERNAL=/another\n");
      }
      // Each round gives one reason only: with BOOT=1 the boot is the same and the cache names
      // another folder, with BOOT=2 it is the reverse.
      const std::string boot = has_moved ? "BOOT=1" : "BOOT=2";
      Build(boot + " LEAVES=" + left);
      EXPECT_THAT(Output(), HasSubstr("is built anew.\n"));
      EXPECT_EQ(Build(boot), 0);
      EXPECT_THAT(Output(), EndsWith("compiles\nsyncs\n"));
    }
  }
}

TEST_F(BuildScript, BuildsOnceWhereTwoStartAtOnce) {
  fs::remove(folder_ / "flock");
  // The second build starts once the first has made first.o, and the first goes on when the second
  // says that it waits. second_ended releases it otherwise, so the test fails instead of hanging.
  PutTool("start_two", R"(cd $HERE
    MEANWHILE='until grep waits output || [ -e second_ended ]; do sleep 0.01; done >/dev/null' \
      tools/build.sh release &
    until [ -e build/release/first.o ]; do sleep 0.01; done
    tools/build.sh release
    touch second_ended
    wait)");
  EXPECT_EQ(Run("", "start_two"), 0);
  EXPECT_THAT(Output(), MatchesRegex("compiles\n[^\n]*waits for it.\nsyncs\n"));
}

TEST_F(BuildScript, BuildsWhatLiesInItsFolder) {
  EXPECT_EQ(Build(""), 0);
  fs::create_directory(folder_ / "copy");
  for (const char* const part : {"tools", "build"}) {
    fs::copy(folder_ / part, folder_ / "copy" / part, fs::copy_options::recursive);
  }
  fs::create_directory_symlink(folder_.path(), folder_ / "link");
  // The copied cache still names the original folder, so the copy must not be continued.
  EXPECT_EQ(Run("", "copy/tools/build.sh release"), 0);
  EXPECT_THAT(Output(), EndsWith("is built anew.\ncompiles\nsyncs\n"));
  for (const std::string same : {"copy/", "", "link/"}) {
    EXPECT_EQ(Run("", same + "tools/build.sh release"), 0);
    EXPECT_EQ(Output(), "") << same;
  }
}

TEST_F(BuildScript, TakesTheToolsAndLibrariesOfTheSystem) {
  fs::create_directory(folder_ / "conda");
  PutTool("conda/cmake", "echo Conda");
  // Both the folder put first in PATH and CXX must be ignored: Conda may not be printed, and
  // ${CXX-no other compiler} gives its fallback only when CXX is unset.
  EXPECT_EQ(Build("CXX=clang++ MEANWHILE='echo ${CXX-no other compiler}' PATH=" +
                  (folder_ / "conda").string() + ":$PATH"),
            0);
  EXPECT_EQ(Output(), "compiles\nno other compiler\nsyncs\n");
}

TEST_F(BuildScript, ForgetsOtherToolsThatAnEarlierVersionTook) {
  const fs::path cache = folder_ / "build/release/CMakeCache.txt";
  fs::create_directories(cache.parent_path());
  orvane::testing::WriteText(cache, "CMAKE_HOME_DIRECTORY:INTERNAL=" + folder_.path().string() +
                                        "\nCMAKE_CXX_COMPILER:FILEPATH=/opt/conda/bin/clang++\n");
  orvane::testing::WriteText(cache.parent_path() / "configured_for_program", "");
  orvane::testing::WriteText(cache.parent_path() / "configured_for_tests", "");
  for (int i = 0; i != 2; ++i) {
    EXPECT_EQ(Build(""), 0);
    EXPECT_THAT(ReadText(cache), Not(HasSubstr("conda")));
    // A second line would mean that the next build has configured again.
    EXPECT_EQ(ReadText(folder_ / "configured"), "configures\n");
  }
}

TEST_F(BuildScript, MakesNoFilesOfRootsInTheFolderOfAUser) {
  PutTool("id", "echo 0");
  if (geteuid() == 0) {
    // Real root would own the folder, so it is given to an ordinary user here.
    ASSERT_EQ(chown(folder_.path().c_str(), 1000, 1000), 0);
  }
  // Refused before anything is written; without SUDO_USER the same root may build.
  EXPECT_EQ(Build("SUDO_USER=somebody"), 1);
  EXPECT_THAT(Output(), StartsWith("Please start this without sudo"));
  EXPECT_FALSE(fs::exists(folder_ / "build"));
  EXPECT_EQ(Build(""), 0) << Output();  // as in containers
}

}  // namespace
}  // namespace veyra
