// The launcher's two files beside the program: veyra.toml, which the runtime applies to its
// configuration variables after the launcher has closed, and launcher.toml, which says where the
// imported game lies. Nothing is cached, and what others wrote into the files survives a save. A
// file that cannot be read is kept beside the new one. Any thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace veyra {

// As they are without a file.
struct LauncherSettings {
  static constexpr int32_t kDisplayModeCount = 2;
  static constexpr int32_t kMonitorCount = 6;
  static constexpr int32_t kResolutionCount = 4;
  static constexpr int32_t kScaleCount = 4;
  static constexpr int32_t kPostEffectCount = 3;
  static constexpr int32_t kFilteringCount = 3;

  bool operator==(const LauncherSettings&) const = default;

  int32_t display_mode = 1;  // windowed, borderless full screen
  int32_t monitor = 0;
  int32_t resolution_index = 1;   // 720p, 1080p, 1440p, 4k
  int32_t scale_index = 0;        // 1x to 4x
  int32_t post_effect_index = 1;  // none, FXAA, FXAA extreme
  int32_t filtering_index = 2;    // the game's, 8x, 16x
  bool vsync = true;
  bool shadow_compatibility = true;
  bool show_game_fps = false;
  bool mods_enabled = true;
  bool replay_autosave = true;
  bool achievement_toasts = true;
  bool fast_media_verification = true;
};

// Tells on the error stream why nothing of veyra.toml is used, and returns it: a line and what is
// wrong there. Empty when the settings are used.
std::string ReportUnusedSettings(const std::filesystem::path& program_folder);
// Every index is within its count, whatever the file says.
LauncherSettings ReadLauncherSettings(const std::filesystem::path& program_folder);
// The settings save. Also makes the folders of mods, replays and achievements. True when both
// files were written.
bool CollectLauncherSettings(const std::filesystem::path& program_folder,
                             const LauncherSettings& settings);

// What the next settings save will give a key of veyra.toml, as text, if the player changes nothing
// in the launcher. Nothing for a key that it leaves alone.
std::optional<std::string> ValueOfNextSave(const std::filesystem::path& program_folder,
                                           std::string_view key);

// Empty when none is recorded. The folder may be gone.
std::filesystem::path ReadImportedGamePath(const std::filesystem::path& program_folder);
bool RecordImportedGamePath(const std::filesystem::path& program_folder,
                            const std::filesystem::path& install_folder);

}  // namespace veyra
