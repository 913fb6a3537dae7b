#include <orvane/core/log.h>
#include <spdlog/spdlog.h>

#include <deque>
#include <mutex>
#include <string>

namespace orvane {
namespace {

struct Categories {
  std::mutex lock;
  std::deque<std::string> names;  // never moves an entry
};
Categories& categories() {
  static Categories instance;
  return instance;
}

}  // namespace

LogCategoryId RegisterLogCategory(const char* name) {
  Categories& all = categories();
  std::lock_guard guard(all.lock);
  for (size_t i = 0; i < all.names.size(); ++i) {
    if (all.names[i] == name) return LogCategoryId(i);
  }
  all.names.emplace_back(name);
  return LogCategoryId(all.names.size() - 1);
}

void log::Write(LogCategoryId category, LogLevel level, const std::source_location&,
                fmt::string_view format, fmt::format_args args) {
  const auto spdlog_level = static_cast<spdlog::level::level_enum>(level);
  if (!spdlog::should_log(spdlog_level)) return;
  spdlog::log(spdlog_level, "[{}] {}", categories().names[static_cast<size_t>(category)],
              fmt::vformat(format, args));
}

}  // namespace orvane
