/*
 * Logs through a real spdlog logger into the sink and reads the lines back with Snapshot.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/core/log_capture_sink.h>
#include <spdlog/logger.h>

#include <memory>

namespace orvane {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;

struct LogCapture : ::testing::Test {
  std::shared_ptr<LogCaptureSink> sink = std::make_shared<LogCaptureSink>();
  spdlog::logger logger{"gpu", sink};
  std::vector<LogCaptureSink::Entry> lines;
};

TEST_F(LogCapture, KeepsLinesInOrder) {
  logger.info("one");
  logger.debug("too quiet for the logger");
  // Line ends are dropped only at the end of the text; the one between the halves stays.
  logger.warn("two\nhalves\r\n\n");
  logger.log(spdlog::source_loc("/some/where.cpp", 12, "f"), spdlog::level::err, "three");
  sink->Snapshot(lines);
  ASSERT_EQ(lines.size(), 3u);
  EXPECT_EQ(sink->sequence(), 3u);
  EXPECT_EQ(lines[0].level, LogLevel::kInfo);
  EXPECT_EQ(lines[0].logger_name, "gpu");
  EXPECT_THAT(lines[0].text, EndsWith("[gpu] [info] one"));
  EXPECT_EQ(lines[1].level, LogLevel::kWarn);
  EXPECT_THAT(lines[1].text, EndsWith("two\nhalves"));
  EXPECT_THAT(lines[2].text, EndsWith("[where.cpp:12] three"));
}

TEST_F(LogCapture, OverwritesTheOldest) {
  for (int i = 1; i <= 2050; ++i) logger.info("line {}.", i);
  sink->Snapshot(lines);
  ASSERT_EQ(lines.size(), 2048u);
  EXPECT_THAT(lines.front().text, HasSubstr("line 3."));
  EXPECT_THAT(lines.back().text, HasSubstr("line 2050."));
  EXPECT_EQ(sink->sequence(), 2050u);
}

}  // namespace
}  // namespace orvane
