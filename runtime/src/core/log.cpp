/*
 * Keeps the table of log categories and sends each line to the sinks of its category. Registering
 * takes the lock and calls FindOrAdd, which gives a new category a logger with one LogFanOut, and
 * Configure fills that from the settings. The methods of LogState here do not take the lock; the
 * free functions that change the state do. log::Write looks up the logger without it, starts the
 * bootstrap logging if nothing has, and formats only lines whose level passes.
 */
#include "log_state.h"

#include <debugapi.h>
#include <spdlog/sinks/base_sink.h>
#include <spdlog/spdlog.h>

#include <iterator>
#include <stdexcept>
#include <utility>

namespace orvane {
namespace {

// Reaches whoever debugs the process, and costs little when nobody does.
class DebuggerSink final : public spdlog::sinks::base_sink<std::mutex> {
 private:
  void sink_it_(const spdlog::details::log_msg& message) override {
    spdlog::memory_buf_t line;
    formatter_->format(message, line);
    line.push_back('\0');
    OutputDebugStringA(line.data());
  }
  void flush_() override {}
};

}  // namespace

// Never destroyed, so that lines can still be logged while static objects go.
LogState& log_state() {
  static LogState& instance = *new LogState;
  return instance;
}

// Relies on the LogFanOut that FindOrAdd puts in as the only sink. The cast is not checked, and
// the category must have a logger.
LogFanOut& FanOut(const LogCategoryInfo& category) {
  return static_cast<LogFanOut&>(*category.logger->sinks().front());
}

LogCategoryId LogCategoryTable::Append(LogCategoryInfo info) {
  if (entries_.size() == kCapacity) throw std::length_error("too many log categories");
  const size_t index = entries_.size();
  entries_.push_back(std::move(info));
  // Published after the entry is in place, so a reader that acquires the new size finds it
  // complete. The id is the position, so entries must keep their order.
  size_.store(entries_.size(), std::memory_order_release);
  return LogCategoryId(index);
}

void LogState::StartTable() {
  categories = all_tables.emplace_back(std::make_unique<LogCategoryTable>()).get();
}

// A known name returns its old id, whatever the parent. An empty name takes an entry without a
// logger, and log::Write drops its lines.
LogCategoryId LogState::FindOrAdd(const std::string& name, std::optional<LogCategoryId> parent) {
  const std::span<LogCategoryInfo> entries = categories.load()->entries();
  for (size_t i = 0; i < entries.size(); ++i) {
    if (entries[i].name == name) return LogCategoryId(i);
  }
  LogCategoryInfo category{name, nullptr, parent};
  if (!name.empty()) {
    category.logger = std::make_shared<spdlog::logger>(name, std::make_shared<LogFanOut>());
    Configure(category);
    // The library flushes the loggers it knows.
    spdlog::drop(name);
    // Throws if the name is taken, hence the drop before it.
    spdlog::register_logger(category.logger);
  }
  return categories.load()->Append(std::move(category));
}

void LogState::Configure(LogCategoryInfo& category) {
  std::vector<LogSink> sinks;
  const auto own = config.category_sinks.find(category.name);
  // The category's own sinks come on top of the shared ones: with three shared and two own it gets
  // five, or just the two if they are exclusive.
  if (own == config.category_sinks.end() || !config.exclusive_category_sinks) {
    for (const LogSink& sink : {bootstrap_sink, LogSink(early_warnings), console_sink, file_sink}) {
      if (sink) sinks.push_back(sink);
    }
    sinks.insert(sinks.end(), extra_sinks.begin(), extra_sinks.end());
  }
  if (own != config.category_sinks.end()) {
    sinks.insert(sinks.end(), own->second.begin(), own->second.end());
  }
  // The sinks are changed within the fan-out, since a logger's own list may not change while other
  // threads log.
  FanOut(category).set_sinks(std::move(sinks));
  ApplyLevels(category);
}

void LogState::ApplyLevels(LogCategoryInfo& category) {
  const auto level = config.category_levels.find(category.name);
  const bool has_own = level != config.category_levels.end();
  if (has_own) category.level_explicit = true;
  category.logger->set_level(ToSpdlog(has_own ? level->second : config.level));
  category.logger->flush_on(ToSpdlog(config.flush_level));
}

void LogState::StartBootstrap() {
  if (started) return;
  bootstrap_sink = std::make_shared<DebuggerSink>();
  bootstrap_sink->set_pattern("[%l] [%n] %v");
  constexpr size_t kMostEarlyWarnings = 500;
  early_warnings = std::make_shared<spdlog::sinks::ringbuffer_sink_mt>(kMostEarlyWarnings);
  early_warnings->set_level(spdlog::level::warn);
  // Categories registered before this were set up without the bootstrap sinks.
  for (LogCategoryInfo& category : categories.load()->entries()) {
    if (category.logger) Configure(category);
  }
  MakeCoreTheDefault();
  // Last, because GetCategoryLogger reads it without the lock and then skips the start.
  started = true;
}

void LogState::MakeCoreTheDefault() {
  const auto core = static_cast<size_t>(FindOrAdd("core", std::nullopt));
  spdlog::set_default_logger(categories.load()->entries()[core].logger);
}

void InitBootstrapLogging() {
  LogState& state = log_state();
  std::lock_guard guard(state.lock);
  state.StartBootstrap();
}

LogCategoryId RegisterLogCategory(const char* name) {
  LogState& state = log_state();
  std::lock_guard guard(state.lock);
  return state.FindOrAdd(name, std::nullopt);
}

LogCategoryId RegisterLogSubCategory(const char* name, LogCategoryId parent) {
  LogState& state = log_state();
  std::lock_guard guard(state.lock);
  const std::span<LogCategoryInfo> entries = state.categories.load()->entries();
  const auto index = static_cast<size_t>(parent);
  // With the parent net the name http becomes net.http; an unknown parent leaves it a plain http.
  if (index >= entries.size()) return state.FindOrAdd(name, std::nullopt);
  return state.FindOrAdd(entries[index].name + "." + name, parent);
}

spdlog::logger* GetCategoryLogger(LogCategoryId category) {
  LogState& state = log_state();
  if (!state.started.load(std::memory_order_acquire)) InitBootstrapLogging();
  const std::span<LogCategoryInfo> entries = state.categories.load()->entries();
  const auto index = static_cast<size_t>(category);
  return index < entries.size() ? entries[index].logger.get() : nullptr;
}

void log::Write(LogCategoryId category, LogLevel level, const std::source_location& where,
                fmt::string_view format, fmt::format_args args) {
  spdlog::logger* logger = GetCategoryLogger(category);
  if (!logger || !logger->should_log(ToSpdlog(level))) return;
  const spdlog::source_loc location(where.file_name(), static_cast<int>(where.line()),
                                    where.function_name());
  fmt::memory_buffer line;
  try {
    fmt::vformat_to(std::back_inserter(line), format, args);
  } catch (const std::exception& error) {
    // A line is never worth the work of its caller.
    logger->log(location, spdlog::level::err, "Cannot format \"{}\": {}",
                std::string_view(format.data(), format.size()), error.what());
    return;
  }
  // Passed as finished text, so braces in it are not taken for placeholders.
  logger->log(location, ToSpdlog(level), std::string_view(line.data(), line.size()));
}

}  // namespace orvane
