/*
 * Reads and writes TOML files as whole tables, with typed lookups that fall back instead of
 * failing. Paths go through SpellAsOnDisk before a file is opened, so that one in another letter
 * case is used rather than doubled. WriteSettingsFile compares with the disk first and goes on to
 * WriteTomlFileAtomically unless nothing would change.
 */
#include "launcher/data/settings_table.h"

#include <orvane/platform/filesystem.h>

#include <cmath>

namespace veyra {

using orvane::filesystem::SpellAsOnDisk;

toml::table LoadSettingsTable(const std::filesystem::path& path) {
  return orvane::ReadTomlFile(SpellAsOnDisk(path)).table;
}

bool ReadSettingBool(const toml::table& table, std::string_view key, bool fallback) {
  if (const auto* number = table.get_as<int64_t>(key)) return number->get() != 0;
  return table[key].value_exact<bool>().value_or(fallback);
}

int64_t ReadSettingInt(const toml::table& table, std::string_view key, int64_t fallback) {
  if (const auto* flag = table.get_as<bool>(key)) return flag->get();
  if (const auto* real = table.get_as<double>(key)) {
    const double value = real->get();
    // 2^63 is exact as a double but one more than int64_t holds, so the upper bound is excluded;
    // casting a value from outside the range would be undefined. NaN fails the comparisons and
    // ends at the fallback.
    const bool is_integer = value >= -0x1p63 && value < 0x1p63 && value == std::trunc(value);
    return is_integer ? static_cast<int64_t>(value) : fallback;
  }
  return table[key].value_exact<int64_t>().value_or(fallback);
}

std::string ReadSettingString(const toml::table& table, std::string_view key,
                              std::string_view fallback) {
  return std::string(table[key].value_exact<std::string_view>().value_or(fallback));
}

bool WriteTomlFileAtomically(const std::filesystem::path& path, const toml::table& table,
                             std::string_view first_line) {
  std::error_code ignored;
  std::filesystem::create_directories(path.parent_path(), ignored);
  const std::filesystem::path file = SpellAsOnDisk(path);
  // Has to be known before the save, which replaces the old file.
  const bool is_damaged =
      std::filesystem::is_regular_file(file, ignored) && orvane::ReadTomlFile(file).is_damaged();
  return orvane::SaveTomlFile(
             file, table,
             {.first_line = first_line, .keep_old_file = is_damaged, .kept_suffix = ".unreadable"})
      .empty();
}

bool WriteSettingsFile(const std::filesystem::path& path, const toml::table& table) {
  const orvane::TomlDocument old = orvane::ReadTomlFile(SpellAsOnDisk(path));
  // The state counts too: an unreadable file yields an empty table, which would pass for equal
  // when an empty one is to be written.
  const bool is_up_to_date = old.state == orvane::TomlDocument::State::kRead && old.table == table;
  if (is_up_to_date) return true;  // every start comes here, and the player's comments would go
  return WriteTomlFileAtomically(path, table, "# Tavric Veyra Recomp settings");
}

}  // namespace veyra
