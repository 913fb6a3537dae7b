// The one way in which TOML is read and written here. The library alone overflows the stack on a
// deep document and writes some strings so that they cannot be read back. Any thread; no function
// throws. Brings the whole library with it (PkgConfig::TOML), so keep it out of other headers.
#pragma once

#include <toml++/toml.h>

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace orvane {

struct TomlDocument {
  enum class State {
    kRead,
    kMissing,
    kUnreadable,  // something is there, or may be, but its bytes cannot be read
    kInvalid,     // not TOML, or nested beyond reason
  };

  // Such a file is to be kept when it is replaced.
  bool is_damaged() const { return state == State::kUnreadable || state == State::kInvalid; }

  State state = State::kMissing;
  toml::table table;  // empty unless it was read
  std::string error;
  uint32_t error_line = 0;  // 0 when there is none to name
};

TomlDocument ParseToml(std::string_view text);
// Links are followed.
TomlDocument ReadTomlFile(const std::filesystem::path& path);

// A value as configuration variables take it; nothing for tables, lists and times.
std::optional<std::string> ToText(const toml::node& value);

// The library's usual layout, with every string on one line in double quotes. Ends with a newline.
std::string FormatToml(const toml::table& table);

struct TomlSaveOptions {
  std::string_view first_line;  // a comment with its "#"
  bool keep_old_file = false;   // as the file's name plus ".damaged"
  // In place of that suffix.
  std::string_view kept_suffix = ".damaged";
};
// Replaces the file as a whole, in a folder that exists. Returns what went wrong, or an empty text.
// A table that could not be read back, say with broken UTF-8 in it, is refused.
[[nodiscard]] std::string SaveTomlFile(const std::filesystem::path& path, const toml::table& table,
                                       const TomlSaveOptions& options = {});

}  // namespace orvane
