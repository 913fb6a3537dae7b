/*
 * Runs the logging system from outside: categories, levels, configuration, log files and sinks
 * that change while threads log. The fixture restarts logging before and after each test, so that
 * InitLogging is a first set-up again and the ids remembered by log sites still fit. What was
 * logged is read back from a capture sink or from files in a temporary folder. Tests that loop
 * over several set-ups restart logging themselves between the rounds.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/core/cvar.h>
#include <orvane/core/log_capture_sink.h>
#include <orvane/core/log_config.h>
#include <spdlog/logger.h>

#include <atomic>
#include <cstdlib>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "core/log_file.h"
#include "testing/temp_folder.h"

ORVANE_CVAR_DECLARE(int32_t, log_max_file_size_mb);
ORVANE_CVAR_DECLARE(int32_t, log_max_files);

namespace orvane {
namespace {

using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::Pair;
using testing::ReadText;
using testing::TempFolder;
using ::testing::UnorderedElementsAreArray;
using testing::WriteText;

// The order is whatever the folder gives, so compare the names without regard to it.
std::vector<std::string> FilesIn(const std::filesystem::path& folder) {
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(folder)) {
    names.push_back(entry.path().filename().string());
  }
  return names;
}

// As at the start of the process, except that log sites remember the ids of their categories.
void RestartLogging() {
  // Filled on the first call only. An id is a position in the table, so every restart has to
  // register the same names in the same order for the remembered ids to mean the same categories.
  static const std::vector<std::string> kCategories = [] {
    // Asked for by name so that the three categories the tests use are sure to be in the list.
    log::core_category();
    log::gpu_category();
    log::fs_category();
    std::vector<std::string> names;
    for (const LogCategoryInfo& category : GetLogCategories()) names.push_back(category.name);
    return names;
  }();
  ShutdownLogging();
  for (const std::string& name : kCategories) RegisterLogCategory(name.c_str());
}

class LogTest : public ::testing::Test {
 protected:
  LogTest() { RestartLogging(); }
  ~LogTest() override {
    // Callbacks go first, so that putting the variables back cannot run one that a test has added.
    cvar::RemoveChangeCallbacks("log_level");
    cvar::ResetToInitialState();
    RestartLogging();
  }

  std::vector<std::string> Captured() {
    std::vector<LogCaptureSink::Entry> entries;
    capture_->Snapshot(entries);
    std::vector<std::string> messages;
    for (const auto& entry : entries) messages.push_back(entry.logger_name + ": " + entry.text);
    return messages;
  }
  // The category must have a logger; nothing here checks for null.
  static LogLevel LevelOf(LogCategoryId category) {
    return static_cast<LogLevel>(GetCategoryLogger(category)->level());
  }

  std::shared_ptr<LogCaptureSink> capture_ = [] {
    auto sink = std::make_shared<LogCaptureSink>();
    // The message alone, without time or level, so that Captured returns texts such as "gpu:
    // Frame" that can be compared whole.
    sink->set_pattern("%v");
    return sink;
  }();
  TempFolder folder_;
};

TEST_F(LogTest, ParsesLevels) {
  const struct {
    // Tells which row failed.
    int line;
    const char* text;
    std::optional<LogLevel> level;
  } kCases[] = {
      {__LINE__, "trace", LogLevel::kTrace},     {__LINE__, "DEBUG", LogLevel::kDebug},
      {__LINE__, "info", LogLevel::kInfo},       {__LINE__, "warn", LogLevel::kWarn},
      {__LINE__, "Warning", LogLevel::kWarn},    {__LINE__, "error", LogLevel::kError},
      {__LINE__, "err", LogLevel::kError},       {__LINE__, "critical", LogLevel::kCritical},
      {__LINE__, "off", LogLevel::kOff},         {__LINE__, "verbose", std::nullopt},
      {__LINE__, "info,gpu=warn", std::nullopt}, {__LINE__, "", std::nullopt},
  };
  for (const auto& c : kCases) EXPECT_EQ(ParseLogLevel(c.text), c.level) << "line " << c.line;
  EXPECT_EQ(ParseLogLevelOr("verbose", LogLevel::kError), LogLevel::kError);
}

// There is no InitLogging here: logging starts by itself, at a level that lets info through but
// not debug.
TEST_F(LogTest, FirstLineStartsLogging) {
  AddSinkToAllLoggers(capture_);
  log::Debug(log::gpu_category(), "too quiet {}", 1);
  log::Info(log::gpu_category(), "{:#x} {}", 255, std::string("text"));
  log::Warn(RegisterLogCategory("log_test_late"), "a category made after the sink was added");
  EXPECT_THAT(Captured(), ElementsAre("gpu: 0xff text",
                                      "log_test_late: a category made after the sink was added"));
  EXPECT_EQ(GetCoreLogger()->name(), "core");
  // An id far beyond the table has no logger, and a line for it is dropped without harm.
  EXPECT_EQ(GetCategoryLogger(LogCategoryId(60000)), nullptr);
  log::Error(LogCategoryId(60000), "goes nowhere");
}

TEST_F(LogTest, ALineThatCannotBeFormattedIsReported) {
  AddSinkToAllLoggers(capture_);
  const int only_argument = 1;
  // Write takes the format as plain text, so two placeholders can meet a single argument at run
  // time. The line that comes out instead has to show the format, so that its place can be found.
  log::Write(log::core_category(), LogLevel::kInfo, std::source_location::current(), "{} {}",
             fmt::make_format_args(only_argument));
  ASSERT_EQ(Captured().size(), 1u);
  EXPECT_THAT(Captured()[0], HasSubstr("{} {}"));
}

TEST_F(LogTest, SubCategoriesFollowTheirParent) {
  const LogCategoryId gpu = log::gpu_category();
  const LogCategoryId loud = RegisterLogSubCategory("loud", gpu);
  const LogCategoryId quiet = RegisterLogSubCategory("quiet", gpu);
  EXPECT_EQ(FindLogCategory("gpu.loud"), loud);
  // Registering the same name again returns the id it has and makes no second category.
  EXPECT_EQ(RegisterLogSubCategory("loud", gpu), loud);
  LogConfig config;
  // The explicit level shields "gpu.quiet" from the change of its parent below, but not from
  // SetAllCategoryLevels at the end.
  config.category_levels = {{"gpu.quiet", LogLevel::kError}};
  InitLogging(config);
  SetCategoryTreeLevel(gpu, LogLevel::kDebug);
  EXPECT_EQ(LevelOf(gpu), LogLevel::kDebug);
  EXPECT_EQ(LevelOf(loud), LogLevel::kDebug);
  EXPECT_EQ(LevelOf(quiet), LogLevel::kError);
  EXPECT_EQ(LevelOf(log::core_category()), LogLevel::kInfo);
  SetAllCategoryLevels(LogLevel::kWarn);
  EXPECT_EQ(LevelOf(quiet), LogLevel::kWarn);
}

TEST_F(LogTest, ChangesOfTheVariableSetLevels) {
  LogConfig config;
  config.category_levels = {{"gpu", LogLevel::kWarn}};
  InitLogging(config);
  RegisterLogLevelCallback();
  EXPECT_TRUE(cvar::SetFlagByName("log_level", "trace"));
  // The variable takes only the names on its list, exactly as written there. "INFO" is therefore
  // refused here, although ParseLogLevel would accept it.
  EXPECT_FALSE(cvar::SetFlagByName("log_level", "verbose"));
  EXPECT_FALSE(cvar::SetFlagByName("log_level", "INFO"));
  EXPECT_EQ(LevelOf(log::core_category()), LogLevel::kTrace);
  // Has a level of its own from the configuration, so the variable does not touch it.
  EXPECT_EQ(LevelOf(log::gpu_category()), LogLevel::kWarn);
  // The callback also stores the level in the configuration, from which a new category starts.
  EXPECT_EQ(LevelOf(RegisterLogCategory("log_test_later")), LogLevel::kTrace)
      << "as those that were there already";
}

TEST_F(LogTest, BuildsTheConfiguration) {
  // The environment is weaker than the level passed in, but only if that names a level: "debug"
  // with "nonsense" stays at debug. In the fourth row the first variable makes no sense and still
  // hides the second, so the default remains.
  const struct {
    int line;
    const char* own_variable;
    const char* library_variable;
    const char* level;
    LogLevel expected;
  } kCases[] = {
      {__LINE__, nullptr, nullptr, "", LogLevel::kInfo},
      {__LINE__, "debug", "error", "", LogLevel::kDebug},
      {__LINE__, nullptr, "error", "", LogLevel::kError},
      {__LINE__, "nonsense", "error", "", LogLevel::kInfo},
      {__LINE__, "debug", nullptr, "trace", LogLevel::kTrace},
      {__LINE__, nullptr, "debug", "info", LogLevel::kInfo},
      {__LINE__, "debug", nullptr, "nonsense", LogLevel::kDebug},
  };
  for (const auto& c : kCases) {
    if (c.own_variable) setenv("ORV_LOG_LEVEL", c.own_variable, 1);
    if (c.library_variable) setenv("SPDLOG_LEVEL", c.library_variable, 1);
    EXPECT_EQ(BuildLogConfig(nullptr, c.level, {}).level, c.expected) << "line " << c.line;
    // Both are removed after each row, as the next may expect them to be unset.
    unsetenv("ORV_LOG_LEVEL");
    unsetenv("SPDLOG_LEVEL");
  }
  // The texts for "apu" and "fs" name no level, so only "gpu" is left.
  const LogConfig config =
      BuildLogConfig("file.log", "info", {{"gpu", "warn"}, {"apu", ""}, {"fs", "loud"}});
  EXPECT_EQ(config.log_file, "file.log");
  EXPECT_THAT(config.category_levels, ElementsAre(Pair("gpu", LogLevel::kWarn)));
}

TEST_F(LogTest, ReadsCategoryLevels) {
  const auto file = folder_ / "veyra.toml";
  // The file does not exist yet, which counts as having no levels.
  EXPECT_THAT(ReadCategoryLevels(file), IsEmpty());
  WriteText(file, "[log.levels]\ngpu = 'warn'\nfs = 3\n\"gpu.textures\" = 'off'\n");
  EXPECT_THAT(ReadCategoryLevels(file),
              ElementsAre(Pair("gpu", "warn"), Pair("gpu.textures", "off")));
  // A table that is missing, a number in place of a table and text that is not TOML all give an
  // empty result.
  for (const char* other : {"log = 1", "[log]\nlevels = 2", "[log]\nlevel = 'warn'", "= 3"}) {
    WriteText(file, other);
    EXPECT_THAT(ReadCategoryLevels(file), IsEmpty()) << other;
  }
  std::string deep_key = "a";
  // Builds one dotted key of 100,001 parts. Reading it has to end with an empty result, like the
  // other files without levels.
  for (int depth = 0; depth < 100'000; ++depth) deep_key += ".a";
  WriteText(file, deep_key + " = 1");
  EXPECT_THAT(ReadCategoryLevels(file), IsEmpty());
}

TEST_F(LogTest, NumbersLogFiles) {
  // Only names with nothing behind the number raise it: "veyra_007.1.log" is a part of a run, so
  // that row begins at 001. The largest number that is counted is 2147483647. When 2147483648
  // exists too, it is found only because it cannot be made again, and the next one is tried.
  const struct {
    int line;
    std::vector<const char*> present;
    const char* next;
  } kCases[] = {
      {__LINE__, {}, "veyra_001.log"},
      {__LINE__, {"veyra_001.log", "veyra_007.log"}, "veyra_008.log"},
      {__LINE__,
       {"veyra_007.1.log", "veyra_abc.log", "veyra_9x.log", "other_009.log"},
       "veyra_001.log"},
      {__LINE__, {"veyra_999.log"}, "veyra_1000.log"},
      {__LINE__, {"veyra_-5.log", "veyra_.log", "veyra_+7.log"}, "veyra_001.log"},
      {__LINE__, {"veyra_2147483647.log"}, "veyra_2147483648.log"},
      {__LINE__, {"veyra_2147483647.log", "veyra_2147483648.log"}, "veyra_2147483649.log"},
      {__LINE__, {"veyra_20260101120000.log"}, "veyra_001.log"},
  };
  for (const auto& c : kCases) {
    const TempFolder folder;
    const auto logs = folder / "some/logs";
    create_directories(logs / "veyra_500.log");  // a folder does not count
    for (const char* name : c.present) WriteText(logs / name, "earlier");
    LogConfig config;
    config.app_name = "veyra";
    config.log_dir = logs.string();
    InitLogging(config);
    log::Info(log::core_category(), "This is line {}", c.line);
    EXPECT_THAT(ReadText(logs / c.next), EndsWith("This is line " + std::to_string(c.line) + "\n"))
        << "line " << c.line;
    // None is ten or more runs older than the new file, so all of them must still be there
    // unchanged.
    for (const char* name : c.present) EXPECT_EQ(ReadText(logs / name), "earlier");
    // Without a restart the next InitLogging would only change levels and open no file.
    RestartLogging();
  }
}

TEST_F(LogTest, CopiesOfTheProgramHaveLogFilesOfTheirOwn) {
  EXPECT_EQ(NextLogFile(folder_.path(), "veyra"), folder_ / "veyra_001.log");
  // The first call has already made its file, empty as it is, so the number is taken.
  EXPECT_EQ(NextLogFile(folder_.path(), "veyra"), folder_ / "veyra_002.log") << "nothing written";
}

TEST_F(LogTest, WarningsFromBeforeTheLogFileAreWrittenToIt) {
  // Must not turn up in the file, since info lines are not held back for it.
  log::Info(log::core_category(), "all is well");
  log::Warn(log::core_category(), "the settings have a mistake");
  log::Warn(log::fs_category(), "a file is missing");
  LogConfig config;
  config.log_file = (folder_ / "file.log").string();
  config.category_levels = {{"fs", LogLevel::kError}};
  InitLogging(config);
  log::Warn(log::core_category(), "later");
  const std::string text = ReadText(folder_ / "file.log");
  // The pattern covers the whole text, which is exactly two lines. The warning from "fs" is
  // missing because the configuration has meanwhile set that category to error.
  EXPECT_THAT(text,
              ::testing::ContainsRegex("^[^\n]*\\[warning\\] \\[core\\] \\[t[0-9]+\\] the settings "
                                       "have a mistake\n[^\n]*later\n$"));
}

TEST_F(LogTest, SecondSetUpChangesLevelsOnly) {
  InitLogging((folder_ / "first.log").string().c_str(), LogLevel::kInfo);
  InitLogging((folder_ / "second.log").string().c_str(), LogLevel::kDebug);
  // Gets through by the level of the second call and lands in the file of the first.
  log::Debug(log::gpu_category(), "Textures: {}", 3);
  GetCoreLogger()->flush();
  EXPECT_THAT(ReadText(folder_ / "first.log"), HasSubstr("[debug] [gpu] [t"));
  EXPECT_THAT(ReadText(folder_ / "first.log"), EndsWith("] Textures: 3\n"));
  EXPECT_FALSE(exists(folder_ / "second.log"));
}

TEST_F(LogTest, EveryLineIsInTheFileAtOnce) {
  InitLogging((folder_ / "a.log").string().c_str(), LogLevel::kTrace);
  log::Trace(log::gpu_category(), "the last one before a crash");
  // Read with no flush and no shutdown in between: a line has to be in the file when the call that
  // logs it returns.
  EXPECT_THAT(ReadText(folder_ / "a.log"), EndsWith("the last one before a crash\n"));
}

TEST_F(LogTest, TheStartOfALongRunStays) {
  cvars::log_max_file_size_mb() = 1;
  // With 1 there are no rotated copies, and the first file is renamed from its own path just
  // before it would be truncated. With 3 it has become "veyra_001.1.log" by then.
  for (const int files : {1, 3}) {
    const auto logs = folder_ / std::to_string(files);
    cvars::log_max_files() = files;
    LogConfig config;
    config.app_name = "veyra";
    config.log_dir = logs.string();
    InitLogging(config);
    log::Info(log::core_category(), "starting");
    const std::string line(200'000, 'x');
    // Five such lines fit into 1 MB and a sixth does not, so 40 lines make eight files in turn,
    // enough to push out the first one if it were not kept.
    for (int i = 0; i < 40; ++i) log::Info(log::core_category(), "{} {}", i, line);
    EXPECT_THAT(ReadText(logs / "veyra_001.start.log"), HasSubstr("] starting\n"));
    EXPECT_THAT(ReadText(logs / "veyra_001.log"), HasSubstr("] 39 xxx"));
    // The file from the start comes on top of the setting: 1 leaves two files and 3 leaves four.
    EXPECT_EQ(FilesIn(logs).size(), 1u + static_cast<size_t>(files));
    RestartLogging();
  }
}

TEST_F(LogTest, TheLogsOfTheNewestRunsStay) {
  for (int run = 1; run <= 12; ++run) {
    // The newest file of a run, two rotated ones and its start, which have to stay or go together.
    for (const char* part : {"", ".1", ".20", ".start"}) {
      WriteText(folder_ / fmt::format("veyra_{:03d}{}.log", run, part), "earlier");
    }
  }
  // Each differs from a log file of this program in one point, such as the prefix, the extension
  // or what follows the number, so none may be deleted.
  const std::vector<std::string> others = {"other_001.log",     "veyra_001.log.txt",
                                           "veyra_001.old.log", "veyra_002.1.2.log",
                                           "veyra_notes.log",   "veyra_002."};
  for (const std::string& name : others) WriteText(folder_ / name, "not ours");
  EXPECT_EQ(NextLogFile(folder_.path(), "veyra"), folder_ / "veyra_013.log");
  std::vector<std::string> expected = others;
  // The new run is 13, so those up to 13 - 10 = 3 are deleted. Runs 4 to 12 stay and make ten with
  // the new one.
  for (int run = 4; run <= 12; ++run) {
    for (const char* part : {"", ".1", ".20", ".start"}) {
      expected.push_back(fmt::format("veyra_{:03d}{}.log", run, part));
    }
  }
  expected.push_back("veyra_013.log");
  EXPECT_THAT(FilesIn(folder_.path()), UnorderedElementsAreArray(expected));
}

TEST_F(LogTest, WithoutALogFileTheProgramGoesOn) {
  // A folder cannot be made where a file has the name. InitLogging has to catch that, report it on
  // stderr and go on with the other sinks.
  WriteText(folder_ / "taken", "a file where the folder should be");
  LogConfig config;
  config.app_name = "veyra";
  config.log_dir = (folder_ / "taken").string();
  config.extra_sinks = {capture_};
  ::testing::internal::CaptureStderr();
  InitLogging(config);
  EXPECT_THAT(::testing::internal::GetCapturedStderr(), HasSubstr("taken"));
  log::Info(log::core_category(), "still here");
  EXPECT_THAT(Captured(), ElementsAre("core: still here"));
}

TEST_F(LogTest, LimitsOutsideTheirRangeAreCorrected) {
  // Assigned directly, so the range of 1 to 100 does not stop either value. InitLogging clamps
  // what it uses and logs a line about each.
  cvars::log_max_file_size_mb() = 0;
  cvars::log_max_files() = 300'000;
  InitLogging((folder_ / "a.log").string().c_str(), LogLevel::kInfo);
  const std::string log = ReadText(folder_ / "a.log");
  EXPECT_THAT(log, HasSubstr("log_max_file_size_mb cannot be 0, using 1"));
  EXPECT_THAT(log, HasSubstr("log_max_files cannot be 300000, using 100"));
  EXPECT_EQ(cvars::log_max_files(), 300'000) << "stored as given";
}

TEST_F(LogTest, CategoriesMayHaveSinksOfTheirOwn) {
  auto own = std::make_shared<LogCaptureSink>();
  for (const bool exclusive : {false, true}) {
    LogConfig config;
    config.extra_sinks = {capture_};
    config.category_sinks = {{"gpu", {own}}};
    config.exclusive_category_sinks = exclusive;
    // The sink lives through both rounds, so the lines of the first have to be subtracted.
    const size_t before = Captured().size();
    InitLogging(config);
    log::Info(log::gpu_category(), "Frame");
    log::Info(log::fs_category(), "File");
    // The line of "gpu" reaches both sinks in the first round and only its own in the second,
    // where the shared sink gets just the line of "fs".
    EXPECT_EQ(Captured().size() - before, exclusive ? 1u : 2u);
    // Counted over both rounds: one line in each, so 1 and then 2.
    EXPECT_EQ(own->sequence(), exclusive ? 2u : 1u);
    RestartLogging();
  }
}

TEST_F(LogTest, SinksComeAndGoWhileOthersLog) {
  std::atomic<bool> stop = false;
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i) {
    threads.emplace_back([&, i] {
      while (!stop) log::Info(i ? log::gpu_category() : log::core_category(), "Line of {}", i);
    });
  }
  for (int i = 0; i < 300; ++i) {
    auto sink = std::make_shared<LogCaptureSink>();
    AddSinkToAllLoggers(sink);
    RegisterLogCategory(("log_test_" + std::to_string(i)).c_str());
    // The set-up happens in the middle, so that the sinks of the loggers are exchanged while the
    // threads are writing.
    if (i == 100) InitLogging((folder_ / "a.log").string().c_str(), LogLevel::kInfo);
    RemoveSinkFromAllLoggers(sink);
    // Read after the removal. If the number still grew, a thread would be writing to a sink that
    // its owner believes to be free.
    const uint64_t lines = sink->sequence();
    // Switches between no console and the capture sink, which makes the threads meet one more
    // change before the number is checked again.
    SetConsoleSink(i % 2 ? capture_ : nullptr);
    EXPECT_EQ(sink->sequence(), lines) << "a removed sink gets nothing more";
  }
  stop = true;
  // The threads refer to `stop` on this stack, so they have to end before the test does.
  for (std::thread& thread : threads) thread.join();
  const std::string log = ReadText(folder_ / "a.log");
  EXPECT_THAT(log.substr(0, log.find('\n')), HasSubstr("Line of"));
}

}  // namespace
}  // namespace orvane
