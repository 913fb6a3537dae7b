#include "log_file.h"

#include <fmt/format.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdint>
#include <cstdio>
#include <optional>
#include <string_view>
#include <system_error>
#include <utility>
#include <vector>

namespace orvane {
namespace {

constexpr int64_t kKeptRuns = 10;
constexpr std::string_view kStart = "start";

struct LogFileName {
  int32_t run;
  std::string_view part;  // of a long run; empty for its newest file
};

// Takes "app_007.log", "app_007.12.log" and "app_007.start.log" apart.
std::optional<LogFileName> ParseLogFileName(std::string_view name, std::string_view prefix) {
  constexpr std::string_view kExtension = ".log";
  if (!name.starts_with(prefix) || !name.ends_with(kExtension)) return std::nullopt;
  const char* const end = name.data() + name.size() - kExtension.size();
  int32_t run = 0;
  const auto number = std::from_chars(name.data() + prefix.size(), end, run);
  if (number.ec != std::errc{}) return std::nullopt;
  std::string_view part(number.ptr, static_cast<size_t>(end - number.ptr));
  if (part.empty()) return LogFileName{run, part};
  if (!part.starts_with('.')) return std::nullopt;
  part.remove_prefix(1);
  const bool is_number =
      !part.empty() && part.find_first_not_of("0123456789") == std::string_view::npos;
  return is_number || part == kStart ? std::optional(LogFileName{run, part}) : std::nullopt;
}

// Makes the file, unless there is one. Any other trouble shows when the file is opened.
bool Claim(const std::filesystem::path& file) {
  std::FILE* const made = std::fopen(file.string().c_str(), "wx");
  if (!made) return errno != EEXIST;
  std::fclose(made);
  return true;
}

}  // namespace

std::filesystem::path NextLogFile(const std::filesystem::path& folder,
                                  const std::string& app_name) {
  std::filesystem::create_directories(folder);
  std::vector<std::pair<int32_t, std::filesystem::path>> earlier;  // with their runs
  int64_t last = 0;
  for (const auto& entry : std::filesystem::directory_iterator(folder)) {
    std::error_code unreadable;
    if (!entry.is_regular_file(unreadable)) continue;
    const std::string name = entry.path().filename().string();
    const auto parsed = ParseLogFileName(name, app_name + "_");
    if (!parsed) continue;
    earlier.emplace_back(parsed->run, entry.path());
    if (parsed->part.empty()) last = std::max<int64_t>(last, parsed->run);
  }
  // The file may exist: numbers beyond 32 bits are not counted, and copies of the program may start
  // at once.
  std::filesystem::path file;
  do {
    file = folder / fmt::format("{}_{:03d}.log", app_name, ++last);
  } while (!Claim(file));
  for (const auto& [run, path] : earlier) {
    std::error_code not_ours_to_delete;
    if (run <= last - kKeptRuns) std::filesystem::remove(path, not_ours_to_delete);
  }
  return file;
}

std::filesystem::path StartOfLog(const std::filesystem::path& file) {
  std::filesystem::path start = file;
  start.replace_extension();
  start += fmt::format(".{}{}", kStart, file.extension().string());
  return start;
}

}  // namespace orvane
