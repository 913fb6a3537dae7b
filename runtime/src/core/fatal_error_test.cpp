/*
 * Lets child processes die by FatalError and AssertionFailed and checks what they leave on stderr
 * and in the log.
 */
#include <gmock/gmock.h>
#include <orvane/core/fatal_error.h>
#include <orvane/core/log_config.h>

#include "testing/temp_folder.h"

namespace orvane {
namespace {

TEST(FatalErrorDeathTest, TextsAreNeverTakenForFormats) {
  EXPECT_DEATH(FatalError("100%s"), "^FATAL ERROR: 100%s\n$");
  EXPECT_DEATH(AssertionFailed("a.cpp", 7, "x %d 2", "Two at most"),
               "^Assertion failed: Two at most\n  Expression: x %d 2\n  Location: a.cpp:7\n$");
}

TEST(FatalErrorDeathTest, TheLogEndsWithIt) {
  const testing::TempFolder folder;
  // Logging starts inside the child that EXPECT_DEATH runs; this process only reads the file
  // afterwards. The text has placeholders of both printf and fmt, which must reach the log
  // unchanged.
  const auto die = [&] {
    InitLogging((folder / "a.log").string().c_str(), LogLevel::kInfo);
    log::Critical(log::core_category(), "an earlier line");
    FatalError("100%s {}");
  };
  EXPECT_DEATH(die(), "");
  // Both lines begin alike.
  EXPECT_THAT(testing::ReadText(folder / "a.log"),
              ::testing::MatchesRegex("(\\[[0-9]{4}-[0-9]{2}-[0-9]{2} [0-9]{2}:[0-9]{2}:[0-9]{2}"
                                      "\\.[0-9]{3}\\] \\[critical\\] \\[core\\] \\[t[0-9]+\\] "
                                      "(an earlier line|100%s \\{\\})\n){2}"));
}

}  // namespace
}  // namespace orvane
