// The launcher's whole state: navigation and actions change it, drawing reads it, and none of them
// needs the window itself. RunControllerLauncher owns it. For the UI thread.
#pragma once

#include <windef.h>

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "game_import/game_import.h"
#include "launcher/controller.h"
#include "launcher/data/friends.h"
#include "launcher/data/settings_files.h"
#include "launcher/launcher.h"
#include "launcher/particles.h"
#include "launcher/toasts.h"

namespace veyra {

inline constexpr int kLauncherWidth = 1280;
inline constexpr int kLauncherHeight = 720;

inline constexpr float kTransitionSeconds = 0.34f;
inline constexpr float kLaunchSeconds = 0.62f;

enum class LauncherPage : uint8_t { Main, Friends, Settings, Mods, Options, About };

// Why PLAY did not start the game, or starts it with other settings: the only status lines that the
// main page shows. What is wrong in the file follows the last one.
inline constexpr std::u16string_view kNoGameStatus = u"IMPORT THE ORIGINAL GAME FROM OPTIONS FIRST";
inline constexpr std::u16string_view kSettingsNotSavedStatus = u"SETTINGS COULD NOT BE SAVED";
inline constexpr std::u16string_view kSettingsNotUsedStatus =
    u"VEYRA.TOML IS NOT USED, AND KEPT BESIDE A NEW ONE";

struct LauncherWindow {
  // Reads the settings and the friends, whose list it makes at the first start.
  LauncherWindow(const std::filesystem::path& program_folder, LauncherSetup setup);

  void StartTransition(LauncherPage to, int32_t direction);
  void StartGameImport();
  // The selected row of a page that shows: one that slides in begins with its first.
  int32_t SelectionOn(LauncherPage shown) const { return shown == page ? selection : 0; }
  // In the status line, with the error beep.
  void ReportFailure(std::u16string_view text);

  HWND hwnd = nullptr;
  const std::filesystem::path program_folder;
  const std::filesystem::path social_folder;
  const LauncherSetup setup;

  LauncherSettings settings;
  std::vector<FriendEntry> friends;
  GameImport game_import;
  bool is_importing = false;  // by its last report
  Controller controller;

  // During a transition `page` is the one that leaves.
  LauncherPage page = LauncherPage::Main;
  LauncherPage target_page = LauncherPage::Main;
  int32_t transition_direction = 1;  // -1 on the way back
  bool transition_active = false;
  float transition_elapsed = 0;
  int32_t selection = 0;

  bool launching = false;  // the flash between PLAY and the game
  float launch_elapsed = 0;
  bool is_done = false;  // the window is to close
  bool continue_to_game = false;
  bool is_unseen = false;  // a failure is the end then: nobody could choose anything else

  std::u16string status_text;
  LauncherToasts toasts;
  LauncherParticles particles;
  float clock = 0;  // of the animations, in seconds
  int64_t last_tick_ns = 0;
  uint32_t calm_ticks = 0;  // since anything but the sparks has moved
};

void ShowLauncherToast(LauncherWindow& launcher, std::u16string caption, std::u16string message);

}  // namespace veyra
