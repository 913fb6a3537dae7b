// Keeps the latest log lines in memory, for the console overlay. Lines arrive from every thread
// that logs; any thread may take a snapshot.
#pragma once

#include <orvane/core/log.h>
#include <spdlog/sinks/base_sink.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

namespace orvane {

class LogCaptureSink final : public spdlog::sinks::base_sink<std::mutex> {
 public:
  static constexpr size_t kCapacity = 2048;

  struct Entry {
    LogLevel level = LogLevel::kInfo;
    std::string logger_name;
    std::string text;  // without the end of the line
  };

  // Replaces `out` with the lines kept, the oldest first.
  void Snapshot(std::vector<Entry>& out) const;
  // How many lines ever arrived. A snapshot is worth taking only when this has changed.
  uint64_t sequence() const;

 private:
  void sink_it_(const spdlog::details::log_msg& message) override;
  void flush_() override {}

  mutable std::mutex ring_lock_;
  std::array<Entry, kCapacity> entries_;
  size_t head_ = 0;  // where the next line goes
  size_t count_ = 0;
  uint64_t sequence_ = 0;
};

}  // namespace orvane
