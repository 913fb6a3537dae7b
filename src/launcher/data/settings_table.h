// The launcher's TOML files as tables: reading never fails, and writing replaces a file as a whole.
// Any thread. Brings the TOML library with it, so it is for sources only.
#pragma once

#include <orvane/core/toml_file.h>

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

namespace veyra {

// Empty for whatever cannot be read.
toml::table LoadSettingsTable(const std::filesystem::path& path);

// Booleans and integers stand for each other, and a whole number with a point for an integer.
bool ReadSettingBool(const toml::table& table, std::string_view key, bool fallback);
int64_t ReadSettingInt(const toml::table& table, std::string_view key, int64_t fallback);
std::string ReadSettingString(const toml::table& table, std::string_view key,
                              std::string_view fallback);

// Makes the folder if need be. An old file that could not be read is kept beside the new one, since
// the table holds nothing of it.
[[nodiscard]] bool WriteTomlFileAtomically(const std::filesystem::path& path,
                                           const toml::table& table,
                                           std::string_view first_line = {});
// Likewise, under the heading of the settings files. One that holds the table already is left
// alone.
[[nodiscard]] bool WriteSettingsFile(const std::filesystem::path& path, const toml::table& table);

}  // namespace veyra
