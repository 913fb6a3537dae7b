// Setting logging up: categories, their levels and sinks, and the log file. Writing lines needs
// only log.h.
//
// Logging begins by itself with the first line and then reaches a debugger only; the application
// calls InitLogging once its configuration is known. Loggers live until the process ends, and all
// of this may be called while other threads log.
#pragma once

#include <orvane/core/log.h>

#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace spdlog {
class logger;
namespace sinks {
class sink;
}
}  // namespace spdlog

namespace orvane {

using LogSink = std::shared_ptr<spdlog::sinks::sink>;

struct LogConfig {
  LogLevel level = LogLevel::kInfo;
  bool console = false;
  std::string log_file;  // when empty, a numbered file in log_dir
  std::string console_pattern = "[%^%l%$] [%n] [t%t] %v";
  std::string file_pattern = "[%Y-%m-%d %H:%M:%S.%e] [%l] [%n] [t%t] %v";
  LogLevel flush_level = LogLevel::kTrace;  // what leads to a crash is in the file before it
  std::map<std::string, LogLevel> category_levels;
  std::vector<LogSink> extra_sinks;
  std::map<std::string, std::vector<LogSink>> category_sinks;
  bool exclusive_category_sinks = false;  // categories in category_sinks get no other sink
  std::string app_name;  // numbered files are called app_name_001.log; empty: no file
  std::string log_dir;   // empty: "logs" in the current folder
};

struct LogCategoryInfo {
  std::string name;
  std::shared_ptr<spdlog::logger> logger;
  std::optional<LogCategoryId> parent;
  bool level_explicit = false;  // has a level of its own, which log_level does not change
};

// The level of that name in any case, "warning" and "err" included.
std::optional<LogLevel> ParseLogLevel(std::string_view text);
LogLevel ParseLogLevelOr(std::string_view text, LogLevel fallback);

// The levels in the [log.levels] table of the configuration file, by category.
std::map<std::string, std::string> ReadCategoryLevels(const std::filesystem::path& config_file);
// What cannot be read as a level is passed over.
LogConfig BuildLogConfig(const char* log_file, const std::string& level,
                         const std::map<std::string, std::string>& category_levels);

void InitBootstrapLogging();
// The first call opens the sinks; later ones change levels only. Without a log file when none can
// be written, which the error stream then says.
void InitLogging(const LogConfig& config);
void InitLogging(const char* log_file, LogLevel level);
// Lets changes of the variable log_level take effect.
void RegisterLogLevelCallback();
// For the very end of the process: closes the sinks and forgets the categories.
void ShutdownLogging();

std::optional<LogCategoryId> FindLogCategory(std::string_view name);
std::span<const LogCategoryInfo> GetLogCategories();
spdlog::logger* GetCategoryLogger(LogCategoryId category);
std::shared_ptr<spdlog::logger> GetCategoryLoggerShared(LogCategoryId category);
std::shared_ptr<spdlog::logger> GetCoreLogger();

void SetCategoryLevel(LogCategoryId category, LogLevel level);
void SetAllCategoryLevels(LogLevel level);
// Also for its sub-categories without a level of their own.
void SetCategoryTreeLevel(LogCategoryId category, LogLevel level);

// Categories made later get the sink too.
void AddSinkToAllLoggers(LogSink sink);
void RemoveSinkFromAllLoggers(const LogSink& sink);
void AddSinkToCategory(LogCategoryId category, LogSink sink);
void RemoveSinkFromCategory(LogCategoryId category, const LogSink& sink);
// Replaces the console sink, with nothing when it is empty.
void SetConsoleSink(LogSink sink);
void SetConsolePattern(const std::string& pattern);
void SetFilePattern(const std::string& pattern);

}  // namespace orvane
