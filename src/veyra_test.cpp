// The program as users have it: in a folder of its own, with its files beside it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <functional>
#include <string>

#include "testing/program_copy.h"
#include "testing/temp_folder.h"

namespace veyra {
namespace {

using orvane::testing::Entry;
using orvane::testing::ProgramCopy;
using orvane::testing::WriteText;
using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Matcher;
using ::testing::Not;

// Each row is one run in a folder of its own: prepare may spoil something there, then the exit
// code, the error output and the log are compared. Rows name only what differs from a quiet
// success, so one that leaves out errors demands that nothing is written there.
TEST(Program, StartsWhateverItFindsAndSaysWhatIsWrong) {
  const Matcher<std::string> all_is_well = HasSubstr("Execution complete");
  const struct {
    // The line where the row stands, which a failure shows to tell the rows apart.
    int line;
    // Has to be callable in each row, since the loop calls it without asking.
    std::function<void(const ProgramCopy&)> prepare = [](auto&) {};
    std::string environment;
    std::string arguments;
    int exit_code = 0;
    Matcher<std::string> errors = IsEmpty();
    Matcher<std::string> log;
  } rows[] = {
      {.line = __LINE__, .log = all_is_well},
      {.line = __LINE__,
       .prepare = [](const ProgramCopy& folder) { WriteText(folder / "logs", "in the way"); },
       .errors = HasSubstr("No log file is written: cannot open "),
       .log = IsEmpty()},
      {.line = __LINE__,
       .prepare =
           [](const ProgramCopy& folder) { WriteText(folder / "veyra.toml", "log_level ="); },
       .errors = HasSubstr("veyra.toml is not used: line 1"),
       .log = AllOf(all_is_well, HasSubstr("veyra.toml is not valid"))},
      // The launcher replaces it before the runtime sees it.
      {.line = __LINE__,
       .prepare =
           [](const ProgramCopy& folder) { WriteText(folder / "veyra.toml", "mnk_mode = yes"); },
       .environment = "PYRAL_RECOMP_DEBUG_LAUNCHER_SMOKE=1",
       .arguments = "--game_data_root /missing",
       .exit_code = 1,
       .errors = HasSubstr("veyra.toml is not used: line 1: Error while parsing value"),
       .log = AllOf(HasSubstr("veyra.toml was not valid and is kept as "),
                    HasSubstr("veyra.toml.unreadable\n"))},
      {.line = __LINE__,
       .prepare =
           [](const ProgramCopy& folder) {
             // Three mistakes of different kinds: a name that does not exist, a number above its
             // maximum (500 against 100), and a key that is not known. They are told in the log
             // alone, and the program still ends with 0. The second name is a known one, so it may
             // not be called unknown as well.
             WriteText(folder / "veyra.toml",
                       "mnk_mod = true\nlog_max_files = 500\nkeybind_a = \"space\"");
           },
       .log = AllOf(all_is_well, HasSubstr("unknown cvar 'mnk_mod'"),
                    HasSubstr("Flag 'log_max_files': value 500 exceeds max (100)"),
                    Not(HasSubstr("unknown cvar 'log_max_files'")),
                    HasSubstr("keybind_a does nothing: no key is called 'space'"))},
      // What the launcher writes at a higher scale, and a key that the player has bound.
      {.line = __LINE__,
       .prepare =
           [](const ProgramCopy& folder) {
             // Both prefixes must be absent from the log, so these settings have to be accepted
             // without a word.
             WriteText(folder / "veyra.toml",
                       "present_effect = \"cas\"\npresent_cas_additional_sharpness = 0.3\n"
                       "bind_settings = \"F6\"");
           },
       .log = AllOf(all_is_well, Not(HasSubstr("present_")), Not(HasSubstr("bind_")))},
      {.line = __LINE__,
       .prepare =
           [](const ProgramCopy& folder) {
             // The levels stand in a table of their own, which must silence that category and not
             // be mistaken for a setting.
             WriteText(folder / "veyra.toml", "[log.levels]\nsys = \"off\"\n");
           },
       .log = AllOf(all_is_well, HasSubstr("Loaded config"), Not(HasSubstr("[sys]")),
                    Not(HasSubstr("unknown cvar")))},
      {.line = __LINE__,
       .prepare = [](const ProgramCopy& folder) { WriteText(folder / "Veyra.toml", ""); },
       .log = AllOf(all_is_well, HasSubstr("Loaded config"))},
      {.line = __LINE__,
       .prepare =
           [](const ProgramCopy& folder) {
             // A link to itself: the name is there but cannot be opened, and the program goes on
             // without it.
             std::filesystem::create_symlink("veyra.toml", folder / "veyra.toml");
           },
       .errors = HasSubstr("veyra.toml is not used"),
       .log = AllOf(all_is_well, HasSubstr("veyra.toml is not valid"))},
      {.line = __LINE__,
       .environment = "ORV_LOG_MAX_FILE_SIZE_MB=0",
       .log = AllOf(all_is_well, HasSubstr("log_max_file_size_mb cannot be 0, using 1"))},
      {.line = __LINE__,
       .arguments = "--game_data_root /missing",
       .exit_code = 1,
       .errors = HasSubstr("--game_data_root does not exist: /missing"),
       .log = HasSubstr("--game_data_root does not exist: /missing")},
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(row.line);
    // A new copy for each row, so that no file or log of one row reaches the next.
    ProgramCopy program(VEYRA_PROGRAM);
    row.prepare(program);
    // Expectations, not assertions: a row that fails does not keep the others from being tried.
    EXPECT_EQ(program.Run({.environment = row.environment, .arguments = row.arguments}),
              row.exit_code);
    EXPECT_THAT(program.Errors(), row.errors);
    EXPECT_THAT(program.Log(), row.log);
  }
}

TEST(Program, ALauncherThatNobodySeesEndsWithTheReason) {
  ProgramCopy program(VEYRA_PROGRAM);
  // A folder with something in it stands where the settings belong, so no file can be written
  // there or moved over it.
  std::filesystem::create_directories(program / "veyra.toml/in the way");
  EXPECT_EQ(program.Run({.entry = Entry::kSeen}), 1);
  EXPECT_THAT(program.Errors(), HasSubstr("SETTINGS COULD NOT BE SAVED"));
}

}  // namespace
}  // namespace veyra
