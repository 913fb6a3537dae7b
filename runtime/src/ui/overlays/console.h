// What the console knows, apart from how it looks: the lines of the log, the commands and their
// answers, and which lines the user wants to see. Its dialog owns it; UI thread only.
#pragma once

#include <orvane/core/log_capture_sink.h>

#include <cstddef>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace orvane::ui {

// The latest commands, and the one that the arrow keys have come to.
class CommandHistory {
 public:
  void Add(std::string_view command);
  // What the command line is to hold; nothing when the key changes nothing.
  std::optional<std::string> Older();
  std::optional<std::string> Newer();

 private:
  static constexpr size_t kCapacity = 32;

  std::deque<std::string> commands_;  // the newest first
  size_t steps_back_ = 0;
};

class Console {
 public:
  using Line = LogCaptureSink::Entry;

  // Without a sink there are no lines at all.
  explicit Console(std::shared_ptr<LogCaptureSink> sink) : sink_(std::move(sink)) {}

  // "help" or "?" lists the variables, a name shows one, a name and a value sets one. True for the
  // last, whose answer the user should be brought to.
  bool ExecuteCommand(std::string_view command);

  // Brings the lines up to date, if there is anything new.
  void Refresh();
  // The log, then all answers.
  const std::vector<Line>& lines() const { return lines_; }
  bool IsShown(const Line& line) const;

  CommandHistory history;
  int minimum_level = 0;
  std::map<std::string, bool> shown_categories;  // every one that has been met

 private:
  void Answer(LogLevel level, std::string text);
  void AnswerAbout(std::string_view name, std::optional<std::string_view> value);
  void ListVariables();

  const std::shared_ptr<LogCaptureSink> sink_;
  uint64_t seen_sequence_ = 0;
  std::vector<Line> answers_;
  bool has_new_answers_ = false;
  std::vector<Line> lines_;
};

}  // namespace orvane::ui
