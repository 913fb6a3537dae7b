/*
 * Runs the commands typed into the console and joins their answers to the captured log.
 * ExecuteCommand records a command, reads or sets a configuration variable and queues an answer,
 * which reaches lines_ only with the next Refresh. Refresh takes a snapshot of the sink and puts
 * the kept answers after it. IsShown judges single lines and removes none, so a changed filter
 * needs no refresh.
 */
#include "ui/overlays/console.h"

#include <orvane/core/cvar.h>
#include <orvane/platform/string.h>

#include <utility>

namespace orvane::ui {
namespace {

constexpr std::string_view kOwnCategory = "console";

}  // namespace

void CommandHistory::Add(std::string_view command) {
  // A repeat of the newest command is not stored again, but it still ends the browsing below.
  if (commands_.empty() || commands_.front() != command) commands_.emplace_front(command);
  if (commands_.size() > kCapacity) commands_.pop_back();
  steps_back_ = 0;
}

std::optional<std::string> CommandHistory::Older() {
  if (steps_back_ == commands_.size()) return std::nullopt;
  // After n steps back the command line holds commands_[n - 1], so the first step returns index 0,
  // the newest.
  return commands_[steps_back_++];
}

std::optional<std::string> CommandHistory::Newer() {
  if (steps_back_ == 0) return std::nullopt;
  // From two steps back this gives commands_[0]; from one it gives an empty line, not an entry.
  return --steps_back_ == 0 ? "" : commands_[steps_back_ - 1];
}

bool Console::ExecuteCommand(std::string_view command) {
  command = string::Trim(command, " ");
  if (command.empty()) return false;
  history.Add(command);

  if (command == "?" || command == "help") {
    ListVariables();
    return false;
  }
  const size_t space = command.find(' ');
  const std::string_view name = command.substr(0, space);
  if (space == std::string_view::npos) {
    const std::string value = cvar::GetFlagValue(name);
    AnswerAbout(name, cvar::FindFlag(name) ? std::optional<std::string_view>(value) : std::nullopt);
    return false;
  }
  // Trim has dealt with the end, and blanks inside the value stay: "a  b  c" sets a to "b  c".
  const std::string_view value = string::TrimLeft(command.substr(space), " ");
  AnswerAbout(name, cvar::SetFlagByName(name, value) ? std::optional(value) : std::nullopt);
  return true;
}

void Console::ListVariables() {
  for (const std::string& name : cvar::ListFlags()) {
    const cvar::FlagEntry* const entry = cvar::FindFlag(name);
    Answer(LogLevel::kInfo, entry ? fmt::format("  {} = {}  ({})", name, cvar::GetFlagValue(name),
                                                entry->description)
                                  : "  " + name);
  }
}

void Console::AnswerAbout(std::string_view name, std::optional<std::string_view> value) {
  if (value) {
    Answer(LogLevel::kInfo, fmt::format("[console] {} = {}", name, *value));
  } else {
    Answer(LogLevel::kWarn, fmt::format("[console] unknown cvar: {}", name));
  }
}

void Console::Answer(LogLevel level, std::string text) {
  answers_.push_back({level, std::string(kOwnCategory), std::move(text)});
  has_new_answers_ = true;
}

void Console::Refresh() {
  if (!sink_) return;
  // Read before the snapshot, so an entry that arrives in between costs another refresh and is not
  // missed.
  const uint64_t sequence = sink_->sequence();
  if (sequence == seen_sequence_ && !has_new_answers_) return;
  seen_sequence_ = sequence;
  has_new_answers_ = false;

  sink_->Snapshot(lines_);
  for (const Line& line : lines_) {
    if (!line.logger_name.empty() && line.logger_name != kOwnCategory) {
      // try_emplace leaves a known category alone, and with it the user's choice to hide it.
      shown_categories.try_emplace(line.logger_name, true);
    }
  }
  lines_.insert(lines_.end(), answers_.begin(), answers_.end());
}

bool Console::IsShown(const Line& line) const {
  if (static_cast<int>(line.level) < minimum_level) return false;
  if (line.logger_name == kOwnCategory) return true;
  const auto category = shown_categories.find(line.logger_name);
  return category != shown_categories.end() && category->second;
}

}  // namespace orvane::ui
