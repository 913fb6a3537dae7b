/*
 * Feeds the command line, the environment and the configuration file to a few variables declared
 * here, then checks the values they end up with and the text that saving writes. The registry is
 * shared by the whole process, so the fixture resets it after each test, and tests with several
 * cases also reset or clean up between them. Saving is tested mostly by comparing parsed
 * documents, so that layout does not matter; where comments or escapes count, the raw text is
 * compared. The last test kills child processes in the middle of saving.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/core/cvar.h>
#include <orvane/core/cvar_sources.h>
#include <toml++/toml.h>

#include <chrono>
#include <cstdlib>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "testing/long_tests.h"
#include "testing/temp_folder.h"

ORVANE_CVAR(bool, source_switch, false, "Sources", "A switch");
// The range tells the sources apart: the command line may store -3 and the environment 500, while
// the file is held to 1 to 100.
ORVANE_CVAR(int32_t, source_number, 20, "Sources", "A number").range(1, 100);
// Has a category of its own, so that saving by category has something to leave out.
ORVANE_CVAR(double, source_fraction, 60, "Sources/Inner", "A fraction");
ORVANE_CVAR(std::string, source_text, "", "Sources", "A text");
ORVANE_CVAR(int32_t, source_restart, 0, "Sources", "Read at the start")
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);

namespace orvane::cvar {
namespace {

using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using testing::ReadText;
using ::testing::StartsWith;
using testing::TempFolder;
using testing::WriteText;

class CvarSources : public ::testing::Test {
 protected:
  // Runs even when an ASSERT ends a test early, so values do not leak into the next one.
  ~CvarSources() override { ResetToInitialState(); }

  // Passes the arguments the way main would get them and returns those that named no variable.
  static std::vector<std::string> Parse(std::vector<std::string> arguments) {
    // Init skips the first argument, so something has to stand in its place.
    arguments.insert(arguments.begin(), "program");
    std::vector<char*> pointers;
    // Only after the insertion, which may move the strings. The pointers are good until this
    // function returns.
    for (std::string& argument : arguments) pointers.push_back(argument.data());
    return Init(static_cast<int>(pointers.size()), pointers.data());
  }
};

TEST_F(CvarSources, CommandLineSetsVariables) {
  const struct {
    int line;
    std::vector<std::string> arguments;
    const char* name;
    const char* value;
  } kCases[] = {
      {__LINE__, {"--source_switch"}, "source_switch", "true"},
      {__LINE__, {"--no-source_switch"}, "source_switch", "false"},
      {__LINE__, {"--source_number", "7"}, "source_number", "7"},
      {__LINE__, {"--source_number=7"}, "source_number", "7"},
      {__LINE__, {"--source_number", "0"}, "source_number", "0"},  // no range here
      {__LINE__, {"--source_number", "-3"}, "source_number", "-3"},
      {__LINE__, {"--source_number", "x"}, "source_number", "20"},
      {__LINE__, {"--source_text", "Bär in a box"}, "source_text", "Bär in a box"},
      {__LINE__, {"--source_fraction=0.5"}, "source_fraction", "0.500000"},
  };
  for (const auto& c : kCases) {
    // Without this, the 20 expected for the refused "x" could not be told from what an earlier
    // case stored.
    ResetAllFlags();
    // False is the default, so --no-source_switch has to start from true to show any effect.
    if (c.value == std::string("false")) cvars::source_switch() = true;
    // A refused value is used up as well: "x" does not come back as an unknown argument.
    EXPECT_THAT(Parse(c.arguments), IsEmpty()) << "line " << c.line;
    EXPECT_EQ(GetFlagValue(c.name), c.value) << "line " << c.line;
  }
  EXPECT_THAT(GetPendingRestartFlags(), IsEmpty());
}

TEST_F(CvarSources, CommandLineReturnsWhatNamesNoVariable) {
  // The unknown ones keep their order, and "x" stays behind "--unknown" although the parser cannot
  // know that they belong together.
  EXPECT_THAT(Parse({"game", "--unknown", "x", "--source_number=3", "-q", "last"}),
              ElementsAre("game", "--unknown", "x", "-q", "last"));
  EXPECT_EQ(cvars::source_number(), 3);
}

TEST_F(CvarSources, CommandLineMaySetAnEmptyText) {
  // The first form is split into the second before parsing; otherwise the parser would take
  // "--source_number" for the text.
  for (const auto& empty : {std::vector<std::string>{"--source_text="}, {"--source_text", ""}}) {
    // The default is empty too, so only a different value beforehand shows that the option was
    // applied.
    SetFlagByName("source_text", "before");
    std::vector<std::string> arguments = empty;
    // "--unknown=" names no variable, so it is not split and comes back whole.
    arguments.insert(arguments.end(), {"--source_number", "7", "--unknown=", "last"});
    EXPECT_THAT(Parse(arguments), ElementsAre("--unknown=", "last"));
    EXPECT_EQ(cvars::source_text(), "");
    EXPECT_EQ(cvars::source_number(), 7);
  }
  // The second argument is the value of the first, whatever it looks like. It is skipped when
  // empty values are split off, so its "=" survives.
  Parse({"--source_text", "--source_text="});
  EXPECT_EQ(cvars::source_text(), "--source_text=");
}

TEST_F(CvarSources, CommandLineErrorsDoNotStopTheProgram) {
  ::testing::internal::CaptureStderr();
  // The parser reports a request for help by an exception, which ends up on the error stream like
  // any other.
  Parse({"--help"});
  EXPECT_THAT(::testing::internal::GetCapturedStderr(), StartsWith("cvar: CLI11  parse error: "));
  ::testing::internal::CaptureStderr();
  // The last option lacks its value. The two before it were applied as they were read, so they
  // hold in spite of the error.
  Parse({"--source_switch", "--source_text", "kept", "--source_number"});
  EXPECT_THAT(::testing::internal::GetCapturedStderr(), StartsWith("cvar: CLI11  parse error: "));
  EXPECT_TRUE(cvars::source_switch());
  EXPECT_EQ(cvars::source_text(), "kept");
}

TEST_F(CvarSources, EnvironmentSetsVariables) {
  setenv("ORV_SOURCE_SWITCH", "yes", 1);
  setenv("ORV_SOURCE_NUMBER", "500", 1);
  setenv("ORV_SOURCE_FRACTION", "much", 1);
  // An empty string, unlike a missing variable, has to replace the text stored below.
  setenv("ORV_SOURCE_TEXT", "", 1);
  cvars::source_switch() = false;
  SetFlagByName("source_text", "before");
  ApplyEnvironment();
  // Cleared before the checks, because the environment belongs to the process and later tests read
  // it as well.
  for (const char* name : {"SWITCH", "NUMBER", "FRACTION", "TEXT"}) {
    unsetenv((std::string("ORV_SOURCE_") + name).c_str());
  }
  EXPECT_TRUE(cvars::source_switch());
  EXPECT_EQ(cvars::source_number(), 500) << "no range here";
  // "much" is no number, so the default stays.
  EXPECT_EQ(cvars::source_fraction(), 60);
  EXPECT_EQ(cvars::source_text(), "") << "set to nothing is set";
}

TEST_F(CvarSources, FileSetsVariables) {
  const struct {
    int line;
    const char* file;
    const char* name;
    const char* value;
  } kCases[] = {
      {__LINE__, "source_number = 7", "source_number", "7"},
      {__LINE__, "source_number = 0x10", "source_number", "16"},
      {__LINE__, "source_number = 2.5", "source_number", "2"},
      {__LINE__, "source_number = '8'", "source_number", "8"},
      {__LINE__, "source_number = 500", "source_number", "20"},
      {__LINE__, "source_number = [7]", "source_number", "20"},
      {__LINE__, "[source]\nnumber = 7", "source_number", "7"},
      {__LINE__, "source_number = 6\n[source]\nnumber = 7", "source_number", "6"},
      {__LINE__, "source_switch = 1", "source_switch", "true"},
      {__LINE__, "source_switch = 2", "source_switch", "false"},
      {__LINE__, "source_fraction = 1e-7", "source_fraction", "0.000000"},
      {__LINE__, "source_text = \"a\\\\b\"", "source_text", "a\\b"},
  };
  const TempFolder folder;
  const auto file = folder / "veyra.toml";
  // Tables come sorted by key, so [source] is applied before source_number: with 7 in the table
  // and 6 outside, 6 is stored last and wins. The range refuses 500 and an array has no text form,
  // so both leave 20. Numbers pass through text, which is why the string '8' works.
  for (const auto& c : kCases) {
    // The cases that expect 20 would otherwise see the number of the case before.
    ResetAllFlags();
    WriteText(file, c.file);
    LoadConfig(file);
    EXPECT_EQ(GetFlagValue(c.name), c.value) << "line " << c.line;
  }
  // A missing file is no error: this only has to return.
  LoadConfig(folder / "missing.toml");
}

TEST_F(CvarSources, VariablesThatComeLaterAreSetToo) {
  // What a file says of a variable stays, so no other test may use these names.
  const struct {
    int line;
    std::string name;
    std::vector<std::string> arguments;
    const char* environment;
    const char* file;
    std::string value;
    // Differs from F3 only where the file itself gave the value. What came from the command line
    // or the environment holds for one run and must not be written.
    std::string saved = "F3";  // the file has no key for the default
  } kCases[] = {
      {__LINE__, "source_late", {}, nullptr, "", "F3"},
      {__LINE__, "source_late", {"--source_late", "F4"}, nullptr, "", "F4"},
      {__LINE__, "source_late", {"game", "--source_late=F4", "more"}, nullptr, "", "F4"},
      {__LINE__, "source_late", {"--source_late", "F4"}, "F5", "", "F5"},
      {__LINE__, "source_later", {"--source_later", "F4"}, "F5", "source_later = 'F6'", "F6", "F6"},
      {__LINE__, "source_later", {}, nullptr, "[source]\nlater = 'F6'", "F6", "F6"},
  };
  for (const auto& c : kCases) {
    const TempFolder folder;
    const auto file = folder / "veyra.toml";
    WriteText(file, c.file);
    if (c.environment) {
      // Both names are set, though each case registers only one of them.
      setenv("ORV_SOURCE_LATE", c.environment, 1);
      setenv("ORV_SOURCE_LATER", c.environment, 1);
    }
    // All three sources are read while the variable does not exist yet. Their order is also their
    // rank: with F4, F5 and F6 the file's F6 wins.
    Parse(c.arguments);
    ApplyEnvironment();
    LoadConfig(file);
    {
      // Declared before the registrar, so it is still there when the variable is unregistered.
      std::string value = "F3";
      FlagEntry entry;
      entry.name = c.name;
      entry.type = FlagType::String;
      entry.parse = [&](std::string_view text) { return value = text, true; };
      entry.get = [&] { return value; };
      entry.default_value = value;
      // Registering is what applies the remembered sources; nothing else sets the value.
      const FlagRegistrar late(std::move(entry));
      EXPECT_EQ(value, c.value) << "line " << c.line;
      EXPECT_TRUE(SaveConfig(file));
      const toml::table saved = toml::parse(ReadText(file));
      // Looks for the key on its own, then inside [source], since a file that already says the
      // same is left in its old form. F3 stands for neither.
      EXPECT_EQ(saved[c.name].value_or(saved["source"]["later"].value_or("F3")), c.saved);
    }
    unsetenv("ORV_SOURCE_LATE");
    unsetenv("ORV_SOURCE_LATER");
    // Replaces the remembered arguments by none, or the next case's variable would take them.
    Parse({});
  }
}

TEST_F(CvarSources, VariablesThatComeLaterKeepToTheirConstraints) {
  const TempFolder folder;
  // 50 is within the range and stays. 500 is refused once the range is known, which brings back
  // the default of 7.
  for (const auto& [written, expected] : {std::pair(50, 50), std::pair(500, 7)}) {
    WriteText(folder / "veyra.toml", "source_limited = " + std::to_string(written));
    LoadConfig(folder / "veyra.toml");
    // Must outlive the registrar below, whose entry refers to it.
    Scalar<int32_t> value(7);
    const FlagRegistrar late = Define("source_limited", "Test", "", value).range(1, 100);
    EXPECT_EQ(value, expected);
  }
}

TEST_F(CvarSources, ASwitchWithAnUnknownWordIsAParseError) {
  ::testing::internal::CaptureStderr();
  // Relies on log_noisy being registered as a switch. An unknown name would just be handed back,
  // without an error.
  Parse({"--log_noisy=maybe"});
  EXPECT_TRUE(::testing::internal::GetCapturedStderr().starts_with("cvar: CLI11  parse error: "));
}

TEST_F(CvarSources, FileThatDoesNotParseIsNamedOnTheErrorStream) {
  const TempFolder folder;
  // The third line lacks quotes. One such mistake discards the whole document, and with it the
  // valid first line.
  WriteText(folder / "veyra.toml", "source_number = 7\n\nsource_text = oops\n");
  ::testing::internal::CaptureStderr();
  LoadConfig(folder / "veyra.toml");
  const std::string said = ::testing::internal::GetCapturedStderr();
  EXPECT_THAT(said, HasSubstr("veyra.toml"));
  EXPECT_THAT(said, HasSubstr("line 3"));
  EXPECT_EQ(cvars::source_number(), 20) << "none of it is used";

  ::testing::internal::CaptureStderr();
  // A folder cannot be read as a file. The problem has no line number, so its text directly
  // follows "not used: ".
  LoadConfig(folder.path());
  EXPECT_THAT(::testing::internal::GetCapturedStderr(), EndsWith("not used: Not a regular file\n"));
}

TEST_F(CvarSources, SavesModifiedVariables) {
  const TempFolder folder;
  const auto file = folder / "veyra.toml";
  // Having nothing to save counts as success.
  EXPECT_TRUE(SaveConfig(file));
  EXPECT_FALSE(exists(file)) << "nothing to say";

  const std::string text = "C:\\games\t\"one\"\x7F\x01 ä";
  SetFlagByName("source_text", text);
  SetFlagByName("source_switch", "true");
  SetFlagByName("source_fraction", "inf");
  EXPECT_TRUE(SaveConfig(file));
  // The lines follow the registry's order, not that of the calls above.
  EXPECT_EQ(ReadText(file),
            "# Auto-generated cvar configuration\n"
            "source_switch = true\n"
            "source_fraction = inf\n"
            "source_text = \"C:\\\\games\\u0009\\\"one\\\"\\u007F\\u0001 ä\"\n");
  // The category has to match in full.
  EXPECT_EQ(SerializeModifiedFlagsInCategory("Sources/Inner"), "source_fraction = inf\n");
  ResetAllFlags();
  LoadConfig(file);
  EXPECT_EQ(cvars::source_text(), text);
  EXPECT_TRUE(cvars::source_switch());

  // The file still says true where the switch is now false, so saving has to rewrite it, or
  // loading would bring the old values back.
  ResetAllFlags();
  EXPECT_TRUE(SaveConfig(file));
  LoadConfig(file);
  EXPECT_THAT(GetModifiedFlags(), IsEmpty()) << "what was reset stays reset";
}

TEST_F(CvarSources, OptionsOfOneRunAreNotSaved) {
  const TempFolder folder;
  const auto file = folder / "veyra.toml";
  // Asks for the number to be saved even at its default, but a value given for one run is left out
  // all the same.
  constexpr std::string_view kAlso[] = {"source_number"};
  setenv("ORV_SOURCE_SWITCH", "yes", 1);
  Parse({"--source_text", "once", "--source_number", "7"});
  ApplyEnvironment();
  unsetenv("ORV_SOURCE_SWITCH");
  SetFlagByName("source_fraction", "30");
  ASSERT_TRUE(SaveConfig(file, kAlso));
  EXPECT_EQ(toml::parse(ReadText(file)), toml::parse("source_fraction = 30.0"));

  // Chosen since, if only again
  SetFlagByName("source_text", "once");
  // Resetting ends the number's mark as well. It is written as 20, though that is the default,
  // because kAlso names it.
  ResetFlag("source_number");
  ASSERT_TRUE(SaveConfig(file, kAlso));
  EXPECT_EQ(toml::parse(ReadText(file)),
            toml::parse("source_fraction = 30.0\nsource_number = 20\nsource_text = 'once'"));
}

TEST_F(CvarSources, SavingKeepsTheUsersFileWhileItSaysTheSame) {
  const TempFolder folder;
  const auto file = folder / "veyra.toml";
  // Says everything in a form that saving would not choose: 144 for 144.000000, a default spelled
  // out, and a number inside a table.
  const std::string text =
      "# Mine\nsource_fraction = 144 # Hz\nsource_switch = false\n[source]\nnumber = 7\n";
  WriteText(file, text);
  LoadConfig(file);
  EXPECT_TRUE(SaveConfig(file));
  // Compared as raw text, since the comments must survive too.
  EXPECT_EQ(ReadText(file), text);
  SetFlagByName("source_number", "8");
  EXPECT_TRUE(SaveConfig(file));
  // One changed value rewrites the file: the comments go, the default switch is dropped and the
  // number moves out of its table.
  EXPECT_EQ(toml::parse(ReadText(file)),
            toml::parse("source_fraction = 144.0\nsource_number = 8\n"));
  // The switch is at its default and no longer in the file, so only this request makes saving
  // write it.
  constexpr std::string_view kAlso[] = {"source_switch"};
  EXPECT_TRUE(SaveConfig(file, kAlso));
  EXPECT_THAT(ReadText(file), HasSubstr("source_switch = false"));
}

TEST_F(CvarSources, SavingKeepsWhatIsNoVariable) {
  const TempFolder folder;
  const auto file = folder / "veyra.toml";
  // source_restart and the text in [source] are variables at their defaults here, so saving drops
  // them. The source_number inside players stays, because an array is kept whole and not searched
  // for variables.
  WriteText(file, R"(
    future = [1, "two", 1979-05-27]
    source_number = 7
    source_restart = 500
    "odd key" = 'C:\x'
    [source]
    text = "from a table"
    unknown = 1.5
    [log.levels]
    gpu = "warn"
    "my.own" = "trace"
    [[players]]
    name = "a"
    source_number = 1
    [[players]]
    name = "b"
  )");
  const toml::table expected = toml::parse(R"(
    source_number = 8
    future = [1, "two", 1979-05-27]
    "odd key" = 'C:\x'
    [source]
    unknown = 1.5
    [log.levels]
    gpu = "warn"
    "my.own" = "trace"
    [[players]]
    name = "a"
    source_number = 1
    [[players]]
    name = "b"
  )");
  SetFlagByName("source_number", "8");
  // The second round finds that the file already says 8 and must leave it as it is.
  for (int i = 0; i < 2; ++i) {
    ASSERT_TRUE(SaveConfig(file));
    EXPECT_EQ(toml::parse(ReadText(file)), expected) << ReadText(file);
  }
  // A later version may have a variable where this file has a table.
  ResetToInitialState();
  SetFlagByName("source_number", "8");
  // A key cannot be both a table and a value, so the whole table, x included, gives way to the
  // number.
  WriteText(file, "[source_number]\nx = 1\n");
  ASSERT_TRUE(SaveConfig(file));
  EXPECT_EQ(toml::parse(ReadText(file)), toml::parse("source_number = 8"));
}

// Another copy of the program, or the user with an editor.
TEST_F(CvarSources, SavingKeepsWhatOthersHaveChangedInTheFile) {
  const TempFolder folder;
  const auto file = folder / "veyra.toml";
  constexpr std::string_view kAlso[] = {"source_switch"};
  WriteText(file, "source_number = 7\nsource_switch = true\n");
  // Loading records 7 and true as known both here and in the file. Later differences are judged
  // against that.
  LoadConfig(file);
  // The other side changes the number, removes the switch and adds a text.
  WriteText(file, "source_number = 8\n[source]\ntext = 'theirs'\n");
  // Saves twice, because the first save must not record their changes as known here; the second
  // would then overwrite them with 7 and true.
  for (const char* fraction : {"30.0", "40.0"}) {
    SetFlagByName("source_fraction", fraction);
    // The switch is still true here and named in kAlso, yet its removal by the others stands.
    ASSERT_TRUE(SaveConfig(file, kAlso));
    EXPECT_EQ(toml::parse(ReadText(file)),
              toml::parse("source_number = 8\nsource = {text = 'theirs'}\nsource_fraction = " +
                          std::string(fraction)));
  }
  EXPECT_EQ(cvars::source_number(), 7) << "until the next start";

  // Changed on both sides now, and then the value from here wins.
  SetFlagByName("source_number", "9");
  SetFlagByName("source_text", "ours");
  ASSERT_TRUE(SaveConfig(file));
  EXPECT_EQ(toml::parse(ReadText(file)),
            toml::parse("source_number = 9\nsource_text = 'ours'\nsource_fraction = 40.0"));
}

TEST_F(CvarSources, TwoCopiesThatStartWithoutAUsableFileLoseNoSetting) {
  // Either no file at all or one that does not parse. Both have to be remembered as a file without
  // values, so that what appears later counts as the other copy's.
  for (const char* const at_start : {"", "broken = = 1"}) {
    SCOPED_TRACE(at_start);
    const TempFolder folder;
    const auto file = folder / "veyra.toml";
    if (*at_start) WriteText(file, at_start);
    LoadConfig(file);
    std::string key = "F3";
    // Registered after the load, which remembers only the variables that exist by then. Its key in
    // the file must survive nevertheless.
    const FlagRegistrar late({.name = "source_key",
                              .type = FlagType::String,
                              .parse = [&](std::string_view text) { return key = text, true; },
                              .get = [&] { return key; },
                              .default_value = key});
    WriteText(file, "source_number = 8\nsource_key = 'F5'");  // the other's first save
    SetFlagByName("source_fraction", "30");
    ASSERT_TRUE(SaveConfig(file));
    EXPECT_EQ(toml::parse(ReadText(file)),
              toml::parse("source_number = 8\nsource_key = 'F5'\nsource_fraction = 30.0"));
    // The fixture resets only at the end of the test, and the second round needs the defaults as
    // well.
    ResetToInitialState();
  }
}

TEST_F(CvarSources, SavingKeepsAFileThatDoesNotParse) {
  const TempFolder folder;
  SetFlagByName("source_number", "8");
  // In the second round the number is unchanged since the last save and absent from the file. In a
  // readable file that would mean others removed it; in a broken one it must still be written.
  for (const char* broken : {"first = = 1", "second = = 2"}) {
    WriteText(folder / "veyra.toml", broken);
    EXPECT_TRUE(SaveConfig(folder / "veyra.toml"));
    EXPECT_THAT(ReadText(folder / "veyra.toml"), HasSubstr("source_number = 8"));
  }
  // Each broken file is kept under a name of its own, so the second does not replace the first.
  EXPECT_EQ(ReadText(folder / "veyra.toml.unreadable"), "first = = 1");
  EXPECT_EQ(ReadText(folder / "veyra.toml.unreadable2"), "second = = 2");
}

TEST_F(CvarSources, SavingLeavesOutWhatNoFileCanHold) {
  const TempFolder folder;
  // A lone E4 byte is not valid UTF-8. Each line is checked separately, so only this variable is
  // lost.
  SetFlagByName("source_text", "not UTF-8: \xE4");
  SetFlagByName("source_number", "8");
  EXPECT_TRUE(SaveConfig(folder / "veyra.toml"));
  EXPECT_EQ(ReadText(folder / "veyra.toml"),
            "# Auto-generated cvar configuration\nsource_number = 8\n");
}

TEST_F(CvarSources, SavingReportsFailure) {
  const TempFolder folder;
  SetFlagByName("source_number", "8");
  EXPECT_FALSE(SaveConfig(folder / "missing" / "veyra.toml"));
  EXPECT_FALSE(SaveConfig(folder.path())) << "a folder";
  // A folder where the replacement file should go makes the save fail before the old file is
  // touched.
  create_directory(folder / "veyra.toml.tmp");
  WriteText(folder / "veyra.toml", "source_number = 7");
  EXPECT_FALSE(SaveConfig(folder / "veyra.toml"));
  EXPECT_EQ(ReadText(folder / "veyra.toml"), "source_number = 7");
}

TEST_F(CvarSources, AProcessThatEndsWhileSavingLeavesAWholeFile) {
  const TempFolder folder;
  const auto file = folder / "veyra.toml";
  SetFlagByName("source_number", "1");
  // Gives the parent a file to read even if the first child dies before it has saved anything.
  ASSERT_TRUE(SaveConfig(file));
  // A fixed seed gives the same lifetimes, each below 5000 microseconds, on every run.
  std::minstd_rand random(1);
  const int rounds = testing::Rounds(20, 1000);
  for (int round = 0; round < rounds; ++round) {
    const std::chrono::microseconds life(random() % 5000);
    // The block runs in a child process, so its values never reach this one; only the file does.
    // The loop has no end, and the child leaves through the thread alone.
    EXPECT_EXIT(
        {
          std::thread([=] {
            std::this_thread::sleep_for(life);
            // Ends the process at once, without destructors or flushing, wherever the save happens
            // to be.
            std::_Exit(7);
          }).detach();
          for (int i = 0;; ++i) {
            // Text and number go together: 1 with no text, 2 with 5000 characters, 3 with 10000.
            // Both are set before each save, so a file that mixes two saves gives itself away.
            const std::string text(static_cast<size_t>(i % 3) * 5000, 'x');
            SetFlagByName("source_text", text);
            SetFlagByName("source_number", std::to_string(1 + i % 3));
            (void)SaveConfig(file);
          }
        },
        ::testing::ExitedWithCode(7), "");
    // Throws if the file was cut off, which fails the test.
    const toml::table saved = toml::parse(ReadText(file));
    // A missing number becomes 0 and fails the check below.
    const auto number = saved["source_number"].value_or<size_t>(0);
    ASSERT_TRUE(number >= 1 && number <= 3);
    // The empty text is the default and not in the file, so a missing key counts as length 0,
    // which fits number 1.
    ASSERT_EQ(saved["source_text"].value_or(std::string()).size(), (number - 1) * 5000);
  }
}

}  // namespace
}  // namespace orvane::cvar
