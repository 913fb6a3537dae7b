/*
 * Translates between LauncherSettings, which mostly holds list indices and switches, and the keys
 * of two TOML files. Reading turns each key into an index or falls back to the default; saving
 * loads the existing table, overwrites the launcher's keys and writes it back, so other entries
 * are carried along. The launcher's own file goes through one locked update, because two threads
 * change it. The lists of keys and choices near the top drive both directions, so a new entry
 * there is read and written alike.
 */
#include "launcher/data/settings_files.h"

#include <orvane/core/cvar_sources.h>
#include <orvane/platform/filesystem.h>

#include <algorithm>
#include <array>
#include <mutex>
#include <span>

#include "launcher/data/settings_table.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
using Settings = LauncherSettings;

constexpr char kConfigFile[] = "veyra.toml";
constexpr char kLauncherFile[] = "launcher.toml";
constexpr char kImportedGameKey[] = "imported_game_path";

// The position in these lists is the index kept in the settings, so reordering one would change
// what a stored index means.
constexpr std::array<std::string_view, Settings::kResolutionCount> kResolutions = {"720p", "1080p",
                                                                                   "1440p", "4k"};
constexpr std::array<std::string_view, Settings::kPostEffectCount> kPostEffects = {"none", "fxaa",
                                                                                   "fxaa_extreme"};
// Must stay in ascending order, because FilteringIndexOf walks down from the end.
constexpr std::array<int32_t, Settings::kFilteringCount> kAnisotropicOverrides = {-1, 3, 5};

constexpr struct {
  std::string_view key;
  bool Settings::*field;
} kSwitches[] = {
    {"present_vsync", &Settings::vsync},
    {"veyra_shadow_compatibility", &Settings::shadow_compatibility},
    {"veyra_show_game_fps", &Settings::show_game_fps},
    {"veyra_mods_enabled", &Settings::mods_enabled},
    {"veyra_replay_autosave", &Settings::replay_autosave},
    {"veyra_achievement_toasts", &Settings::achievement_toasts},
    {"veyra_fast_media_verification", &Settings::fast_media_verification},
};
constexpr std::string_view kAlwaysOn[] = {"vsync",
                                          "present_letterbox",
                                          "async_shader_compilation",
                                          "store_shaders",
                                          "host_present_from_non_ui_thread",
                                          "veyra_preserve_original_timing"};
constexpr std::string_view kOnForShadows[] = {"occlusion_query_enable", "readback_memexport",
                                              "readback_memexport_fast"};
constexpr std::string_view kScaleKeys[] = {"resolution_scale", "draw_resolution_scale_x",
                                           "draw_resolution_scale_y"};

int32_t ReadInt32(const toml::table& table, std::string_view key, int32_t fallback) {
  return static_cast<int32_t>(ReadSettingInt(table, key, fallback));
}

// The text must match a choice exactly. A missing key reads as an empty text, which is in neither
// list, and so gives the fallback as well.
int32_t ReadChoice(const toml::table& table, std::string_view key,
                   std::span<const std::string_view> choices, int32_t fallback) {
  const auto found = std::ranges::find(choices, ReadSettingString(table, key, ""));
  return found == choices.end() ? fallback : static_cast<int32_t>(found - choices.begin());
}

// The strongest filtering that the value reaches.
int32_t FilteringIndexOf(int32_t anisotropic_override) {
  // Takes 4 to index 1: it is below 5 but reaches 3. Anything below 3 ends at index 0, and
  // anything from 5 up stays at the last index.
  int32_t index = Settings::kFilteringCount - 1;
  while (index > 0 && anisotropic_override < kAnisotropicOverrides[index]) --index;
  return index;
}

// Only the keys named here are replaced; whatever else the table holds stays. The indices must be
// in range already, since at() throws for one that is not. ReadLauncherSettings delivers them so.
void StoreSettings(const Settings& settings, toml::table& table) {
  table.insert_or_assign("fullscreen", settings.display_mode == 1);
  table.insert_or_assign("monitor", settings.monitor);
  table.insert_or_assign("resolution", kResolutions.at(settings.resolution_index));
  table.insert_or_assign("swap_post_effect", kPostEffects.at(settings.post_effect_index));
  table.insert_or_assign("anisotropic_override",
                         kAnisotropicOverrides.at(settings.filtering_index));
  table.insert_or_assign("present_effect", settings.scale_index >= 1 ? "cas" : "bilinear");
  table.insert_or_assign("present_cas_additional_sharpness", 0.3);
  table.insert_or_assign("video_mode_refresh_rate", 60.0);
  table.insert_or_assign("render_target_path_d3d12", "rov");
  // The settings count scales from 0 and the file from 1, so index 1 is stored as 2 under all
  // three keys. Only resolution_scale is read back.
  for (const auto key : kScaleKeys) table.insert_or_assign(key, settings.scale_index + 1);
  for (const auto key : kAlwaysOn) table.insert_or_assign(key, true);
  // These follow the shadow switch and are not read back: the state comes from
  // veyra_shadow_compatibility alone, so a different value set by hand here lasts until the next
  // save.
  for (const auto key : kOnForShadows) table.insert_or_assign(key, settings.shadow_compatibility);
  for (const auto& [key, field] : kSwitches) table.insert_or_assign(key, settings.*field);
}

// The import's worker and the launcher's thread both come here. The lock covers the reading too, or
// one would write back a table from before the other's change.
bool UpdateLauncherFile(const fs::path& program_folder, const fs::path& install_folder = {}) {
  static std::mutex mutex;
  const std::lock_guard lock(mutex);
  toml::table table = LoadSettingsTable(program_folder / kLauncherFile);
  table.insert_or_assign("skip_launcher", false);
  // Without a folder the recorded path stays as it is, which lets an ordinary save of the settings
  // pass through here without losing the import.
  if (!install_folder.empty()) {
    table.insert_or_assign(kImportedGameKey, install_folder.string());
  }
  return WriteSettingsFile(program_folder / kLauncherFile, table);
}

}  // namespace

std::string ReportUnusedSettings(const fs::path& program_folder) {
  return orvane::cvar::ReportConfigError(
      orvane::filesystem::SpellAsOnDisk(program_folder / kConfigFile));
}

Settings ReadLauncherSettings(const fs::path& program_folder) {
  const toml::table table = LoadSettingsTable(program_folder / kConfigFile);
  // A default-constructed object supplies the fallback for each key, so the defaults are kept in
  // one place, the struct. The fallbacks are converted to the file's form first, such as
  // scale_index + 1, because the result is converted back.
  const Settings usual;
  Settings settings{
      .display_mode = ReadSettingBool(table, "fullscreen", usual.display_mode == 1),
      .monitor =
          std::clamp(ReadInt32(table, "monitor", usual.monitor), 0, Settings::kMonitorCount - 1),
      .resolution_index = ReadChoice(table, "resolution", kResolutions, usual.resolution_index),
      .scale_index = std::clamp(ReadInt32(table, "resolution_scale", usual.scale_index + 1), 1,
                                Settings::kScaleCount) -
                     1,
      .post_effect_index =
          ReadChoice(table, "swap_post_effect", kPostEffects, usual.post_effect_index),
      .filtering_index = FilteringIndexOf(
          ReadInt32(table, "anisotropic_override", kAnisotropicOverrides[usual.filtering_index])),
  };
  for (const auto& [key, field] : kSwitches)
    settings.*field = ReadSettingBool(table, key, usual.*field);
  return settings;
}

// Merges the settings into the table that is on the disk now. The launcher's file is written
// first, and if that fails the configuration is not touched; if the second write fails, the first
// has already taken effect.
bool CollectLauncherSettings(const fs::path& program_folder, const Settings& settings) {
  toml::table table = LoadSettingsTable(program_folder / kConfigFile);
  StoreSettings(settings, table);
  for (const char* folder : {"mods/loose", "replays/local", "achievements"}) {
    // A folder that cannot be created does not stop the saving and does not show in the result.
    std::error_code ignored;
    fs::create_directories(orvane::filesystem::SpellAsOnDisk(program_folder / folder), ignored);
  }
  return UpdateLauncherFile(program_folder) &&
         WriteSettingsFile(program_folder / kConfigFile, table);
}

// Sends the current file through reading and storing into an empty table, so the answer includes
// the clamping and rounding that a save would do: an anisotropic_override of 4 comes back as 3. A
// key that StoreSettings does not write gives nullopt, even if the file has it.
std::optional<std::string> ValueOfNextSave(const fs::path& program_folder, std::string_view key) {
  toml::table saved;
  StoreSettings(ReadLauncherSettings(program_folder), saved);
  const toml::node* const value = saved.get(key);
  return value ? orvane::ToText(*value) : std::nullopt;
}

fs::path ReadImportedGamePath(const fs::path& program_folder) {
  return orvane::filesystem::PathFromUtf8(
      ReadSettingString(LoadSettingsTable(program_folder / kLauncherFile), kImportedGameKey, ""));
}

// An empty install folder keeps the earlier entry, so the record cannot be cleared this way.
bool RecordImportedGamePath(const fs::path& program_folder, const fs::path& install_folder) {
  return UpdateLauncherFile(program_folder, install_folder);
}

}  // namespace veyra
