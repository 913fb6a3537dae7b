// What the A button does in the launcher. Actions report through the status line, toasts and the
// error beep. For the UI thread.
#pragma once

#include "launcher/launcher_window.h"

namespace veyra {

// That of the selected row.
void HandleLauncherAction(LauncherWindow& launcher);

// Whether there is a game to start; if not, the player is told.
bool StartGameFromLauncher(LauncherWindow& launcher);

// On a friend: accepts the request, else invites one who is online, else toggles the favourite.
enum class FriendAction { kAccept, kInvite, kToggleFavorite };
FriendAction ActionFor(const FriendEntry& entry);
void ActOnFriend(LauncherWindow& launcher, size_t index);

// The commands of the pages' rows.
void Play(LauncherWindow& launcher);
void ReturnToMain(LauncherWindow& launcher);  // and saves the settings
// From any page. Saves the settings as the way back to the main page would.
void Quit(LauncherWindow& launcher);
void OpenModsFolder(LauncherWindow& launcher);
void ApplyRecommendedSettings(LauncherWindow& launcher);
void RestoreDefaultSettings(LauncherWindow& launcher);
void UnlockSave(LauncherWindow& launcher);
void OpenSaveFolder(LauncherWindow& launcher);
void ClearShaderCache(LauncherWindow& launcher);
void ImportGame(LauncherWindow& launcher);
void OpenInstalledGame(LauncherWindow& launcher);

}  // namespace veyra
