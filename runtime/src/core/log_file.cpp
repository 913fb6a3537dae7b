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

namespace orvane {
namespace {

// The number in "app_007.log"; rotated files such as "app_007.1.log" have none.
std::optional<int32_t> LogFileNumber(const std::filesystem::path& file, std::string_view prefix) {
  const std::string stem = file.stem().string();
  if (!stem.starts_with(prefix)) return std::nullopt;
  const char* end = stem.data() + stem.size();
  int32_t number = 0;
  const auto result = std::from_chars(stem.data() + prefix.size(), end, number);
  if (result.ec != std::errc{} || result.ptr != end) return std::nullopt;
  return number;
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
  int64_t last = 0;
  for (const auto& entry : std::filesystem::directory_iterator(folder)) {
    std::error_code unreadable;
    if (!entry.is_regular_file(unreadable)) continue;
    last = std::max<int64_t>(last, LogFileNumber(entry.path(), app_name + "_").value_or(0));
  }
  // The file may exist: numbers beyond 32 bits are not counted, and copies of the program may start
  // at once.
  std::filesystem::path file;
  do {
    file = folder / fmt::format("{}_{:03d}.log", app_name, ++last);
  } while (!Claim(file));
  return file;
}

}  // namespace orvane
