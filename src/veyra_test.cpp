// The program as users have it: in a folder of its own, with its files beside it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <functional>
#include <string>

#include "testing/program_copy.h"
#include "testing/temp_folder.h"

namespace veyra {
namespace {

using orvane::testing::ReadText;
using orvane::testing::TempFolder;
using orvane::testing::WriteText;
using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Matcher;
using ::testing::Not;

TEST(Program, StartsWhateverItFindsAndSaysWhatIsWrong) {
  const Matcher<std::string> all_is_well = HasSubstr("Execution complete");
  const struct {
    int line;
    std::function<void(const TempFolder&)> prepare = [](auto&) {};
    std::string environment;
    std::string arguments;
    int exit_code = 0;
    Matcher<std::string> errors = IsEmpty();
    Matcher<std::string> log;
  } rows[] = {
      {.line = __LINE__, .log = all_is_well},
      {.line = __LINE__,
       .prepare = [](const TempFolder& folder) { WriteText(folder / "logs", "in the way"); },
       .errors = HasSubstr("No log file is written: cannot open "),
       .log = IsEmpty()},
      {.line = __LINE__,
       .prepare = [](const TempFolder& folder) { WriteText(folder / "veyra.toml", "log_level ="); },
       .errors = HasSubstr("veyra.toml is not used: line 1"),
       .log = AllOf(all_is_well, HasSubstr("veyra.toml is not valid"))},
      {.line = __LINE__,
       .prepare =
           [](const TempFolder& folder) {
             WriteText(folder / "veyra.toml", "[log.levels]\nsys = \"off\"\n");
           },
       .log = AllOf(all_is_well, HasSubstr("Loaded config"), Not(HasSubstr("[sys]")))},
      {.line = __LINE__,
       .prepare =
           [](const TempFolder& folder) {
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
    const TempFolder folder;
    orvane::testing::CopyProgram(VEYRA_PROGRAM, folder);
    row.prepare(folder);
    const std::string command = "cd '" + folder.path().string() + "' && " + row.environment +
                                " ./veyra " + row.arguments + " 2>errors; echo $? >exit_code";
    ASSERT_EQ(std::system(command.c_str()), 0);
    EXPECT_EQ(ReadText(folder / "exit_code"), std::to_string(row.exit_code) + '\n');
    EXPECT_THAT(ReadText(folder / "errors"), row.errors);
    EXPECT_THAT(ReadText(folder / "logs" / "veyra_001.log"), row.log);
  }
}

}  // namespace
}  // namespace veyra
