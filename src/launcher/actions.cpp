/*
 * Turns the selected row into a change of the launcher's state, its settings or the files on disk.
 * HandleLauncherAction hands a friend's row to ActOnFriend, runs the command of a command row and
 * steps the setting of any other. Play and Quit first ask MayLeave, then set flags on the window
 * for its owner to act on. Settings are saved on the way back to the main page and on quitting
 * from another one, while the presets change them in memory.
 */
#include "launcher/actions.h"

#include <orvane/platform/filesystem.h>
#include <orvane/platform/lossy_text.h>
#include <shellapi.h>
#include <winuser.h>

#include <system_error>

#include "launcher/pages.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
using orvane::filesystem::SpellAsOnDisk;

// What cannot be asked about is neither a file nor a folder.
fs::file_type TypeOfItself(const fs::path& path) {
  std::error_code error;
  // Links are not followed. A missing path gives not_found and a failed query another type, so
  // RemoveBelow does not take a failure for success.
  return fs::symlink_status(path, error).type();
}

fs::path ExecutableIn(const fs::path& folder) {
  // An empty folder stays empty, as joining it would give a bare file name, which is looked up in
  // the working directory.
  return folder.empty() ? folder : SpellAsOnDisk(folder / "default.xex");
}

bool IsGameInstalled(const LauncherWindow& launcher) {
  const fs::path& here = launcher.program_folder;
  // The imported executable must itself be a regular file, while in the folders below a link to
  // one will do.
  if (TypeOfItself(ExecutableIn(ReadImportedGamePath(here))) == fs::file_type::regular) return true;
  for (const fs::path& folder : {launcher.setup.game_data_root, here, here / "game"}) {
    if (std::error_code error; fs::is_regular_file(ExecutableIn(folder), error)) return true;
  }
  return false;
}

std::u16string WideText(const fs::path& path) {
  return orvane::string::ToUtf16Lossy(orvane::filesystem::PathToUtf8(path));
}

void OpenInShell(const LauncherWindow& launcher, const fs::path& folder) {
  std::error_code ignored;
  fs::create_directories(SpellAsOnDisk(folder), ignored);
  ShellExecuteW(launcher.hwnd, u"open", WideText(folder).c_str(), nullptr,
                WideText(launcher.program_folder).c_str(), SW_SHOWNORMAL);
}

// Whether nothing is left of it. A link goes, but never what it leads to.
bool RemoveBelow(const fs::path& root, const fs::path& relative) {
  const fs::path path = SpellAsOnDisk(root / relative);
  // remove_all does not follow a link it is given, but it would reach through one in the folder
  // above. If that folder is a link, nothing is removed, and the check below reports whatever
  // still lies behind it.
  const bool is_behind_link =
      relative.has_parent_path() && TypeOfItself(path.parent_path()) == fs::file_type::symlink;
  if (std::error_code ignored; !is_behind_link) fs::remove_all(path, ignored);
  return TypeOfItself(path) == fs::file_type::not_found;
}

// The program could not go on before the import is through, and nobody would see why.
bool MayLeave(LauncherWindow& launcher) {
  if (!launcher.is_importing) return true;
  constexpr std::u16string_view kCaption = u"IMPORT STILL RUNNING";
  const std::optional<LauncherToast>& toast = launcher.toasts.current();
  // While this toast is still showing, another press only beeps.
  if (!toast || toast->caption != kCaption)
    ShowLauncherToast(launcher, std::u16string(kCaption), u"Please wait until it is complete");
  MessageBeep(MB_ICONERROR);
  return false;
}

// Sets just these seven fields, so ApplyRecommendedSettings keeps the player's other choices.
void Recommend(LauncherSettings& settings) {
  settings.display_mode = 1;
  settings.resolution_index = 1;
  settings.scale_index = 1;
  settings.post_effect_index = 1;
  settings.filtering_index = 2;
  settings.vsync = true;
  settings.shadow_compatibility = true;
}

}  // namespace

void HandleLauncherAction(LauncherWindow& launcher) {
  const auto index = static_cast<size_t>(launcher.selection);
  if (launcher.page == LauncherPage::Friends) {
    // The friends list may be empty, so its index is checked. For other pages the selection has to
    // be a valid row.
    if (index < launcher.friends.size()) ActOnFriend(launcher, index);
    return;
  }
  const PageRow& row = RowsOf(launcher.page)[index];
  if (const auto* command = std::get_if<PageRow::Command>(&row.value)) {
    command->run(launcher);
  } else {
    row.Step(launcher.settings, +1);
  }
}

bool StartGameFromLauncher(LauncherWindow& launcher) {
  if (IsGameInstalled(launcher)) return true;
  launcher.ReportFailure(kNoGameStatus);
  return false;
}

void Play(LauncherWindow& launcher) {
  // The order matters: during an import the player is told to wait, not that the game is missing.
  if (!MayLeave(launcher) || !StartGameFromLauncher(launcher)) return;
  launcher.launching = true;
  launcher.launch_elapsed = 0;
}

// A save that fails here is tried again at PLAY, which reports it.
void ReturnToMain(LauncherWindow& launcher) {
  CollectLauncherSettings(launcher.program_folder, launcher.settings);
  launcher.StartTransition(LauncherPage::Main, -1);
}

void Quit(LauncherWindow& launcher) {
  if (!MayLeave(launcher)) return;
  if (launcher.page != LauncherPage::Main)
    CollectLauncherSettings(launcher.program_folder, launcher.settings);
  launcher.is_done = true;
}

void OpenModsFolder(LauncherWindow& launcher) {
  OpenInShell(launcher, launcher.program_folder / "mods");
}

void ApplyRecommendedSettings(LauncherWindow& launcher) {
  Recommend(launcher.settings);
  launcher.status_text = u"RECOMMENDED SETTINGS APPLIED";
}

void RestoreDefaultSettings(LauncherWindow& launcher) {
  // The reset has to come first, since Recommend then overrides some of the defaults.
  launcher.settings = {};
  Recommend(launcher.settings);
  launcher.status_text = u"DEFAULT SETTINGS RESTORED";
}

void UnlockSave(LauncherWindow& launcher) {
  launcher.status_text = RunSaveUnlock(launcher.program_folder, launcher.setup.save_unlock);
}

void OpenSaveFolder(LauncherWindow& launcher) {
  OpenInShell(launcher, launcher.program_folder / "saves");
}

void ClearShaderCache(LauncherWindow& launcher) {
  const fs::path& cache_root = launcher.setup.cache_root;
  bool is_clear = RemoveBelow(launcher.program_folder, "cache/shaders");
  // Unlike &&, this still calls RemoveBelow after a failure, so one stubborn folder does not keep
  // the others from being cleared.
  is_clear &= RemoveBelow(launcher.program_folder, "shader_cache");
  // An empty root would make the path relative to the working directory.
  if (!cache_root.empty()) is_clear &= RemoveBelow(cache_root, "shaders/shareable");
  launcher.status_text = is_clear ? u"SHADER CACHE CLEARED" : u"SHADER CACHE COULD NOT BE CLEARED";
}

void ImportGame(LauncherWindow& launcher) {
  launcher.StartGameImport();
}

void OpenInstalledGame(LauncherWindow& launcher) {
  const fs::path folder = ReadImportedGamePath(launcher.program_folder);
  // Checked first because OpenInShell would create a folder that is gone and show it empty.
  if (TypeOfItself(SpellAsOnDisk(folder)) == fs::file_type::directory) {
    OpenInShell(launcher, folder);
  } else {
    launcher.status_text = u"NO IMPORTED GAME INSTALLATION FOUND";
  }
}

}  // namespace veyra
