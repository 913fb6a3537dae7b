/*
 * Appends one final line to the log file with a buffer on the stack and plain file calls.
 * SetFileOfLastLine stores the path and the offset from UTC beforehand, so LogLastLine has to look
 * up neither.
 */
#include <crt.h>
#include <fmt/format.h>
#include <orvane/core/fatal_error.h>
#include <spdlog/details/os.h>

#include <algorithm>
#include <chrono>
#include <string>

#include "log_file.h"

namespace orvane {
namespace {

char log_file[4096];  // empty without one
std::chrono::minutes local_time_offset;

}  // namespace

void SetFileOfLastLine(const std::string& file) {
  local_time_offset = std::chrono::minutes(
      spdlog::details::os::utc_minutes_offset(spdlog::details::os::localtime()));
  // copy returns how many characters it took, at most 4095, and the terminating zero goes right
  // behind them.
  log_file[file.copy(log_file, sizeof log_file - 1)] = 0;
}

// Looks like the lines around it. The library that writes those has locks.
void LogLastLine(std::string_view text) {
  using namespace std::chrono;
  const auto now = floor<milliseconds>(system_clock::now()) + local_time_offset;
  const auto today = floor<days>(now);
  const year_month_day date(today);
  const hh_mm_ss time(now - today);
  char line[1024];
  const size_t length =
      fmt::format_to_n(line, sizeof line - 1,
                       "[{}-{:02}-{:02} {:02}:{:02}:{:02}.{:03}] [critical] [core] [t{}] {}",
                       static_cast<int>(date.year()), static_cast<unsigned>(date.month()),
                       static_cast<unsigned>(date.day()), time.hours().count(),
                       time.minutes().count(), time.seconds().count(), time.subseconds().count(),
                       spdlog::details::os::thread_id(), text)
          .size;
  // `length` is what the whole text would have needed. A longer line is cut to 1023 characters,
  // which leaves the last byte for the line end.
  const size_t kept = std::min(length, sizeof line - 1);
  line[kept] = '\n';
  // Opens only a file that exists; otherwise nothing is written.
  const int file = _open(log_file, _O_WRONLY | _O_APPEND);
  if (file < 0) return;
  _write(file, line, static_cast<unsigned>(kept + 1));
  _close(file);
}

}  // namespace orvane
