// Writing log lines: log::Info(log::sys_category(), "Loaded {}", name). Kept light, since nearly
// every file includes it; setting logging up is in log_config.h.
#pragma once

#include <fmt/core.h>
#include <orvane/core/cvar_scalar.h>

#include <cstdint>
#include <source_location>
#include <type_traits>

namespace cvars {
// Whether lines that come in floods are wanted: if (cvars::log_noisy()) log::Debug(...).
orvane::cvar::Scalar<bool>& log_noisy();
}  // namespace cvars

namespace orvane {

enum class LogLevel : int { kTrace, kDebug, kInfo, kWarn, kError, kCritical, kOff };

// Index into the table of categories. Each has a logger of its own.
enum class LogCategoryId : uint16_t {};

// The id of the category of that name, made when there is none.
LogCategoryId RegisterLogCategory(const char* name);
// The same for "parent.name", which follows the level of its parent.
LogCategoryId RegisterLogSubCategory(const char* name, LogCategoryId parent);

namespace log {

inline LogCategoryId core_category() {
  static const LogCategoryId id = RegisterLogCategory("core");
  return id;
}
inline LogCategoryId cpu_category() {
  static const LogCategoryId id = RegisterLogCategory("cpu");
  return id;
}
inline LogCategoryId sys_category() {
  static const LogCategoryId id = RegisterLogCategory("sys");
  return id;
}
inline LogCategoryId krnl_category() {
  static const LogCategoryId id = RegisterLogCategory("krnl");
  return id;
}
inline LogCategoryId gpu_category() {
  static const LogCategoryId id = RegisterLogCategory("gpu");
  return id;
}
inline LogCategoryId apu_category() {
  static const LogCategoryId id = RegisterLogCategory("apu");
  return id;
}
inline LogCategoryId fs_category() {
  static const LogCategoryId id = RegisterLogCategory("fs");
  return id;
}

// Writes the line when the category's level lets it through; formats nothing otherwise.
void Write(LogCategoryId category, LogLevel level, const std::source_location& where,
           fmt::string_view format, fmt::format_args args);

template <typename... Args>
struct Format {
  template <typename Text>
  consteval Format(const Text& text,
                   std::source_location location = std::source_location::current())
      : format(text), where(location) {}
  fmt::format_string<Args...> format;
  std::source_location where;
};

#define ORVANE_LOG_SITE(Name, level)                                                     \
  template <typename... Args>                                                            \
  void Name(LogCategoryId category, Format<std::type_identity_t<Args>...> format,        \
            Args&&... args) {                                                            \
    Write(category, level, format.where, format.format, fmt::make_format_args(args...)); \
  }
ORVANE_LOG_SITE(Trace, LogLevel::kTrace)
ORVANE_LOG_SITE(Debug, LogLevel::kDebug)
ORVANE_LOG_SITE(Info, LogLevel::kInfo)
ORVANE_LOG_SITE(Warn, LogLevel::kWarn)
ORVANE_LOG_SITE(Error, LogLevel::kError)
ORVANE_LOG_SITE(Critical, LogLevel::kCritical)
#undef ORVANE_LOG_SITE

}  // namespace log
}  // namespace orvane
