// What the log says while this lives: lines as "warning: message", from one category.
#pragma once

#include <orvane/core/log_capture_sink.h>
#include <orvane/core/log_config.h>
#include <spdlog/logger.h>

#include <memory>
#include <string>
#include <vector>

namespace orvane::testing {

class CapturedLog {
 public:
  // The earlier level is read among the initialisers, before the body changes it. The sink is
  // attached last, when its pattern is set.
  explicit CapturedLog(LogCategoryId category, LogLevel level = LogLevel::kDebug)
      : category_(category),
        earlier_level_(static_cast<LogLevel>(GetCategoryLogger(category)->level())) {
    sink_->set_pattern("%l: %v");
    SetCategoryLevel(category, level);
    AddSinkToCategory(category, sink_);
  }
  // Puts back the level found at the start. Of two captures of one category the later must
  // therefore end first.
  ~CapturedLog() {
    RemoveSinkFromCategory(category_, sink_);
    SetCategoryLevel(category_, earlier_level_);
  }
  // A copy would detach the sink and restore the level a second time.
  CapturedLog(const CapturedLog&) = delete;
  CapturedLog& operator=(const CapturedLog&) = delete;

  std::vector<std::string> lines() const {
    std::vector<LogCaptureSink::Entry> entries;
    sink_->Snapshot(entries);
    std::vector<std::string> lines;
    // The entries are a snapshot of this call, so their texts can be moved out.
    for (LogCaptureSink::Entry& entry : entries) lines.push_back(std::move(entry.text));
    return lines;
  }

 private:
  std::shared_ptr<LogCaptureSink> sink_ = std::make_shared<LogCaptureSink>();
  LogCategoryId category_;
  LogLevel earlier_level_;
};

}  // namespace orvane::testing
