/*
 * Gathers the logging settings and turns them into sinks and levels. BuildLogConfig merges the
 * arguments with the environment, and InitLogging opens the sinks, hands them to the categories
 * that have a logger, and then writes the warnings that were held back until then. All of it works
 * on the one shared LogState, which is changed under its lock, while the variables are read before
 * that lock is taken. ShutdownLogging puts the state back, after which InitLogging can open sinks
 * again.
 */
#include "log_file.h"
#include "log_state.h"

#include <fmt/format.h>
#include <orvane/core/cvar.h>
#include <orvane/core/toml_file.h>
#include <spdlog/sinks/rotating_file_sink.h>
#include <spdlog/sinks/stdout_color_sinks.h>
#include <spdlog/spdlog.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <utility>

using orvane::cvar::Lifecycle;

ORVANE_CVAR(std::string, log_level, "info", "Log",
            "Global log level: trace, debug, info, warn, error, critical, off")
    .allowed({"trace", "debug", "info", "warn", "error", "critical", "off"});
ORVANE_CVAR(std::string, log_file, "", "Log", "Log file path (empty = auto sequential naming)");
ORVANE_CVAR(bool, log_verbose, false, "Log", "Enable verbose logging (sets level to trace)")
    .debug_only();
ORVANE_CVAR(bool, log_noisy, false, "Log", "Enable noisy/high-frequency log macros");
ORVANE_CVAR(int32_t, log_flush_interval, 0, "Log", "Periodic flush interval in seconds (0 = off)")
    .range(0, 60)
    .lifecycle(Lifecycle::InitOnly);
ORVANE_CVAR(int32_t, log_max_file_size_mb, 5, "Log", "Max log file size in MB before rotation")
    .range(1, 100)
    .lifecycle(Lifecycle::InitOnly);
ORVANE_CVAR(int32_t, log_max_files, 20, "Log", "Max number of rotated log files to keep")
    .range(1, 100)
    .lifecycle(Lifecycle::InitOnly);

namespace orvane {
namespace {

// The variables as the set-up uses them: the command line and the environment store values
// without looking at their range, and a log file with a limit of 0 cannot be opened.
struct Limits {
  // Has to be the first member: WithinRange appends to it while the members below are being
  // initialised.
  std::vector<std::string> corrections;  // for the log, once it is open
  int32_t flush_interval = WithinRange("log_flush_interval", cvars::log_flush_interval());
  int32_t file_megabytes = WithinRange("log_max_file_size_mb", cvars::log_max_file_size_mb());
  int32_t files = WithinRange("log_max_files", cvars::log_max_files());

  // Clamps to the range that the variable itself declares, so a size of 0 MB becomes 1, and leaves
  // a note about it. The stored value stays as it was. The variable must exist and have both a
  // minimum and a maximum.
  int32_t WithinRange(const char* name, int32_t value) {
    const cvar::FlagConstraints& range = cvar::FindFlag(name)->constraints;
    const int32_t within = std::clamp(value, static_cast<int32_t>(range.min.value()),
                                      static_cast<int32_t>(range.max.value()));
    if (within != value) {
      corrections.push_back(fmt::format("{} cannot be {}, using {}", name, value, within));
    }
    return within;
  }
};

// The file that the run began with stays when it is full, as the last one of those that are kept.
LogSink MakeFileSink(const std::string& path, const Limits& limits) {
  using Sink = spdlog::sinks::rotating_file_sink_mt;
  // The sink counts its rotated files without the one being written, so a setting of 20 gives 19
  // here. The file kept from the start comes on top of these.
  const size_t rotating_files = static_cast<size_t>(limits.files) - 1;
  // By the time the second file is opened, rotation has moved the first to number 1. With no
  // rotated files it is still at the path itself, which is why the number is at most 1 but may be
  // 0.
  const std::string first_file = Sink::calc_filename(path, std::min<size_t>(rotating_files, 1));
  spdlog::file_event_handlers events;
  // The sink opens its path once at the start and again at each rotation, so the second opening is
  // the first rotation. This runs before the file is truncated, which saves the first one when
  // there are no rotated copies. If the renaming fails, logging goes on without it.
  events.before_open = [first_file, opened = 0](const std::string& file) mutable {
    std::error_code gone;
    if (++opened == 2) std::filesystem::rename(first_file, StartOfLog(file), gone);
  };
  return std::make_shared<Sink>(path,
                                size_t{1024 * 1024} * static_cast<size_t>(limits.file_megabytes),
                                rotating_files, /*rotate_on_open=*/false, events);
}

// A path that is given wins over a numbered name. Null means that no file was asked for or that it
// could not be opened; the latter is told on stderr, as there is no log file to tell it in.
LogSink OpenLogFile(const LogConfig& config, const Limits& limits) {
  if (config.log_file.empty() && config.app_name.empty()) return nullptr;
  std::string path = config.log_file;
  try {
    if (path.empty()) {
      path = config.log_dir.empty() ? (std::filesystem::current_path() / "logs").string()
                                    : config.log_dir;
      path = NextLogFile(path, config.app_name).string();
    }
    const LogSink sink = MakeFileSink(path, limits);
    sink->set_pattern(config.file_pattern);
    // Reached only once the sink has opened the file, so LogLastLine is never pointed at one that
    // failed to open here.
    SetFileOfLastLine(path);
    return sink;
  } catch (const std::exception& error) {
    fmt::print(stderr, "No log file is written: cannot open {}: {}\n", path, error.what());
    return nullptr;
  }
}

// Nobody could read them where they went at first.
void WriteEarlyWarnings(const LogState& state, spdlog::sinks::ringbuffer_sink_mt& early) {
  std::vector<LogSink> sinks = state.extra_sinks;
  for (const LogSink& sink : {state.console_sink, state.file_sink}) {
    if (sink) sinks.push_back(sink);
  }
  for (const spdlog::details::log_msg& warning : early.last_raw()) {
    // The level that the logger has now decides: a held warning from "fs" is dropped if the
    // configuration has set "fs" to error. So is one whose logger is no longer registered.
    const auto logger = spdlog::get({warning.logger_name.data(), warning.logger_name.size()});
    if (!logger || !logger->should_log(warning.level)) continue;
    for (const LogSink& sink : sinks) sink->log(warning);
  }
  for (const LogSink& sink : sinks) sink->flush();
}

}  // namespace

std::map<std::string, std::string> ReadCategoryLevels(const std::filesystem::path& config_file) {
  std::map<std::string, std::string> levels;
  // A file that cannot be read has none; loading the settings has already said so.
  const TomlDocument config = ReadTomlFile(config_file);
  if (const toml::table* table = config.table.at_path("log.levels").as_table()) {
    for (const auto& [category, level] : *table) {
      // Values that are not strings are skipped: of gpu = 'warn' and fs = 3 only gpu is returned.
      // Whether the text names a level is left to BuildLogConfig.
      if (const auto text = level.value_exact<std::string>()) {
        levels.emplace(category.str(), *text);
      }
    }
  }
  return levels;
}

// Later sources win: the default, then the environment, then `level`. Text that names no level
// leaves what was there before. ORV_LOG_LEVEL hides SPDLOG_LEVEL even then, so "nonsense" in the
// first and "error" in the second give the default.
LogConfig BuildLogConfig(const char* log_file, const std::string& level,
                         const std::map<std::string, std::string>& category_levels) {
  LogConfig config;
  if (log_file) config.log_file = log_file;
  const char* environment = std::getenv("ORV_LOG_LEVEL");
  if (!environment) environment = std::getenv("SPDLOG_LEVEL");
  if (environment) config.level = ParseLogLevelOr(environment, config.level);
  config.level = ParseLogLevelOr(level, config.level);
  for (const auto& [category, text] : category_levels) {
    // A category whose text is no level is left out, as if it had not been named.
    if (const auto own = ParseLogLevel(text)) config.category_levels.emplace(category, *own);
  }
  return config;
}

void InitLogging(const LogConfig& config) {
  // Read before taking our lock: whoever sets a variable holds the registry's first.
  const Limits limits;
  {
    LogState& state = log_state();
    std::lock_guard guard(state.lock);
    state.config = config;
    const std::span<LogCategoryInfo> entries = state.categories.load()->entries();
    // A second call stores the new configuration and applies its levels, but opens no file and
    // adds no sink.
    if (state.set_up) {
      for (LogCategoryInfo& category : entries) {
        if (category.logger) state.ApplyLevels(category);
      }
      return;
    }

    if (config.console) {
      state.console_sink = std::make_shared<spdlog::sinks::stdout_color_sink_mt>();
      state.console_sink->set_pattern(config.console_pattern);
    }
    state.file_sink = OpenLogFile(config, limits);
    state.extra_sinks = config.extra_sinks;
    const auto early_warnings = std::exchange(state.early_warnings, nullptr);
    for (LogCategoryInfo& category : entries) {
      if (category.logger) state.Configure(category);
    }
    state.MakeCoreTheDefault();
    // Has to follow the loop above, since the levels set there decide which of the held warnings
    // are written.
    if (early_warnings) WriteEarlyWarnings(state, *early_warnings);
    state.set_up = true;
    state.started = true;
  }
  if (limits.flush_interval > 0) {
    spdlog::flush_every(std::chrono::seconds(limits.flush_interval));
  }
  // Logged after the lock is released and with the file sink in place, so that the corrections can
  // be read in the log file.
  for (const std::string& correction : limits.corrections) {
    log::Warn(log::core_category(), "{}", correction);
  }
}

void InitLogging(const char* log_file, LogLevel level) {
  LogConfig config;
  if (log_file) config.log_file = log_file;
  config.level = level;
  InitLogging(config);
}

void RegisterLogLevelCallback() {
  cvar::AddChangeCallback("log_level", [](std::string_view, std::string_view text) {
    const std::optional<LogLevel> level = ParseLogLevel(text);
    if (!level) return;
    LogState& state = log_state();
    std::lock_guard guard(state.lock);
    state.config.level = *level;  // for categories that are made later
    const std::span<LogCategoryInfo> entries = state.categories.load()->entries();
    for (size_t i = 0; i < entries.size(); ++i) {
      const LogCategoryInfo& category = entries[i];
      // Only top categories without a level of their own are set here; SetTreeLevel carries the
      // level on to their sub-categories and passes over those with an explicit one.
      if (!category.parent && !category.level_explicit) {
        state.SetTreeLevel(LogCategoryId(i), *level);
      }
    }
  });
}

void ShutdownLogging() {
  LogState& state = log_state();
  std::lock_guard guard(state.lock);
  for (const LogCategoryInfo& category : state.categories.load()->entries()) {
    if (!category.logger) continue;
    category.logger->flush();
    FanOut(category).set_sinks({});  // another thread may still hold the logger
  }
  // Also ends the periodic flushing and takes the loggers out of spdlog's registry, which frees
  // their names for the next start.
  spdlog::shutdown();
  state.StartTable();
  state.bootstrap_sink = state.console_sink = state.file_sink = nullptr;
  state.early_warnings = nullptr;
  state.extra_sinks.clear();
  state.config = {};
  state.started = false;
  state.set_up = false;
}

}  // namespace orvane
