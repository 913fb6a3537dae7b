// Categories as others see them, and changes of their levels and sinks while the system runs.
#include "log_state.h"

#include <algorithm>
#include <cctype>
#include <utility>

namespace orvane {
namespace {

// Calls `change` with the fan-out of every category.
template <typename Change>
void ForEachFanOut(LogState& state, Change change) {
  for (const LogCategoryInfo& category : state.categories.load()->entries()) {
    if (category.logger) change(FanOut(category));
  }
}

// Works on one category with the lock held. An id beyond the end of the table, or one without a
// logger, is ignored.
template <typename Change>
void ChangeFanOut(LogCategoryId category, Change change) {
  std::lock_guard guard(log_state().lock);
  const std::span<const LogCategoryInfo> entries = GetLogCategories();
  const auto index = static_cast<size_t>(category);
  if (index < entries.size() && entries[index].logger) change(FanOut(entries[index]));
}

}  // namespace

// Takes upper and lower case and the short forms, so "Warning" and "warn" both give kWarn. The
// whole text has to match: "info,gpu=warn" gives nothing.
std::optional<LogLevel> ParseLogLevel(std::string_view text) {
  static constexpr std::pair<std::string_view, LogLevel> kNames[] = {
      {"trace", LogLevel::kTrace}, {"debug", LogLevel::kDebug},       {"info", LogLevel::kInfo},
      {"warn", LogLevel::kWarn},   {"warning", LogLevel::kWarn},      {"error", LogLevel::kError},
      {"err", LogLevel::kError},   {"critical", LogLevel::kCritical}, {"off", LogLevel::kOff},
  };
  std::string lower(text);
  // A negative char would be undefined behaviour in tolower, hence the cast to unsigned char
  // first.
  for (char& c : lower) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
  for (const auto& [name, level] : kNames) {
    if (lower == name) return level;
  }
  return std::nullopt;
}

LogLevel ParseLogLevelOr(std::string_view text, LogLevel fallback) {
  return ParseLogLevel(text).value_or(fallback);
}

// Needs no lock, as the entries never move. A category that is added later is not in a span taken
// before.
std::span<const LogCategoryInfo> GetLogCategories() {
  return log_state().categories.load()->entries();
}

// Sub-categories are found by their full name, such as "gpu.loud".
std::optional<LogCategoryId> FindLogCategory(std::string_view name) {
  const std::span<const LogCategoryInfo> entries = GetLogCategories();
  for (size_t i = 0; i < entries.size(); ++i) {
    if (entries[i].name == name) return LogCategoryId(i);
  }
  return std::nullopt;
}

std::shared_ptr<spdlog::logger> GetCategoryLoggerShared(LogCategoryId category) {
  // The index below is not checked, so an id without a logger has to be turned away first.
  if (!GetCategoryLogger(category)) return nullptr;
  return GetLogCategories()[static_cast<size_t>(category)].logger;
}

std::shared_ptr<spdlog::logger> GetCoreLogger() {
  return GetCategoryLoggerShared(log::core_category());
}

// Sets this one logger; its sub-categories keep their levels.
void SetCategoryLevel(LogCategoryId category, LogLevel level) {
  if (spdlog::logger* logger = GetCategoryLogger(category)) logger->set_level(ToSpdlog(level));
}

// Overrides explicit levels too, unlike SetCategoryTreeLevel. The configuration does not change,
// so categories made later do not get the level from here.
void SetAllCategoryLevels(LogLevel level) {
  for (const LogCategoryInfo& category : GetLogCategories()) {
    if (category.logger) category.logger->set_level(ToSpdlog(level));
  }
}

void SetCategoryTreeLevel(LogCategoryId category, LogLevel level) {
  std::lock_guard guard(log_state().lock);
  log_state().SetTreeLevel(category, level);
}

// The category itself is set even if its level is explicit; sub-categories follow only if theirs
// is not. With "gpu.quiet" configured as error, setting "gpu" to debug also changes "gpu.loud" but
// not "gpu.quiet". It goes one step down, to entries whose parent is this very category.
void LogState::SetTreeLevel(LogCategoryId category, LogLevel level) {
  const std::span<LogCategoryInfo> entries = categories.load()->entries();
  for (size_t i = 0; i < entries.size(); ++i) {
    const bool below = entries[i].parent == category && !entries[i].level_explicit;
    if ((LogCategoryId(i) == category || below) && entries[i].logger) {
      entries[i].logger->set_level(ToSpdlog(level));
    }
  }
}

void AddSinkToAllLoggers(LogSink sink) {
  LogState& state = log_state();
  std::lock_guard guard(state.lock);
  // Remembered as well as added, so that categories made later get the sink too.
  state.extra_sinks.push_back(sink);
  ForEachFanOut(state, [&](LogFanOut& fan_out) { fan_out.add_sink(sink); });
}

void RemoveSinkFromAllLoggers(const LogSink& sink) {
  LogState& state = log_state();
  std::lock_guard guard(state.lock);
  std::erase(state.extra_sinks, sink);
  // The fan-out holds its own mutex both while it changes its list and while it writes a line, so
  // after this no line reaches the sink through it.
  ForEachFanOut(state, [&](LogFanOut& fan_out) { fan_out.remove_sink(sink); });
}

// The sink is not remembered in extra_sinks, and sub-categories do not get it.
void AddSinkToCategory(LogCategoryId category, LogSink sink) {
  ChangeFanOut(category, [&](LogFanOut& fan_out) { fan_out.add_sink(sink); });
}

void RemoveSinkFromCategory(LogCategoryId category, const LogSink& sink) {
  ChangeFanOut(category, [&](LogFanOut& fan_out) { fan_out.remove_sink(sink); });
}

void SetConsoleSink(LogSink sink) {
  LogState& state = log_state();
  std::lock_guard guard(state.lock);
  ForEachFanOut(state, [&](LogFanOut& fan_out) {
    if (state.console_sink) fan_out.remove_sink(state.console_sink);
    if (sink) fan_out.add_sink(sink);
  });
  // Comes last: the loop needs the old pointer to take that sink out, and `sink` must not be moved
  // from while it is still being added. A null `sink` just removes the console.
  state.console_sink = std::move(sink);
}

void SetConsolePattern(const std::string& pattern) {
  LogState& state = log_state();
  std::lock_guard guard(state.lock);
  // Without a console sink the pattern is dropped, not kept for a later one.
  if (state.console_sink) state.console_sink->set_pattern(pattern);
}

void SetFilePattern(const std::string& pattern) {
  LogState& state = log_state();
  std::lock_guard guard(state.lock);
  if (state.file_sink) state.file_sink->set_pattern(pattern);
}

}  // namespace orvane
