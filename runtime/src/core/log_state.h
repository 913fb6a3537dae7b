// What the files that implement logging share.
#pragma once

#include <orvane/core/log_config.h>
#include <spdlog/logger.h>
#include <spdlog/sinks/dist_sink.h>
#include <spdlog/sinks/ringbuffer_sink.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

namespace orvane {

// Grows while other threads read it, so its entries never move.
class LogCategoryTable {
 public:
  LogCategoryTable() { entries_.reserve(kCapacity); }
  std::span<LogCategoryInfo> entries() {
    return {entries_.data(), size_.load(std::memory_order_acquire)};
  }
  LogCategoryId Append(LogCategoryInfo info);

 private:
  static constexpr size_t kCapacity = 65536;  // as many as LogCategoryId can name
  std::vector<LogCategoryInfo> entries_;
  std::atomic<size_t> size_ = 0;
};

// Each logger has one sink of ours, which hands its lines on to a list that may change at any
// time; a logger's own list may not.
using LogFanOut = spdlog::sinks::dist_sink_mt;

// Never destroyed: other threads may log until the process is gone.
struct LogState {
  std::mutex lock;  // guards everything but reading the table
  std::atomic<bool> started = false;
  bool set_up = false;
  LogConfig config;
  LogSink bootstrap_sink, console_sink, file_sink;
  // Keeps what went wrong before there was a log file, such as a mistake in the settings.
  std::shared_ptr<spdlog::sinks::ringbuffer_sink_mt> early_warnings;
  std::vector<LogSink> extra_sinks;
  std::atomic<LogCategoryTable*> categories;
  std::vector<std::unique_ptr<LogCategoryTable>> all_tables;  // the last one is in use

  LogState() { StartTable(); }
  void StartTable();

  // All of these need the lock held.
  LogCategoryId FindOrAdd(const std::string& name, std::optional<LogCategoryId> parent);
  void StartBootstrap();
  void MakeCoreTheDefault();
  // Gives the category the sinks and levels that the configuration names.
  void Configure(LogCategoryInfo& category);
  void ApplyLevels(LogCategoryInfo& category);
  void SetTreeLevel(LogCategoryId category, LogLevel level);
};
LogState& log_state();

LogFanOut& FanOut(const LogCategoryInfo& category);

inline spdlog::level::level_enum ToSpdlog(LogLevel level) {
  return static_cast<spdlog::level::level_enum>(level);
}

}  // namespace orvane
