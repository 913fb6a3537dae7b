// The launcher: a window before the game, in which the player starts it, changes its settings,
// imports it and looks after friends and saves. It needs nothing of the runtime.
#pragma once

#include <filesystem>

#include "launcher/data/save_unlock.h"

namespace veyra {

// What only the application knows.
struct LauncherSetup {
  std::filesystem::path game_data_root;  // empty unless the user has named one
  std::filesystem::path cache_root;      // as the runtime will have it
  SaveUnlockData save_unlock;
};

enum class LauncherOutcome { kPlay, kQuit, kFailed };

// Shows the launcher until the player starts the game or quits. It fails when it cannot open. For
// the UI thread.
//
// With PYRAL_RECOMP_DEBUG_HIDDEN set the game starts at once. With
// PYRAL_RECOMP_DEBUG_LAUNCHER_SMOKE, which goes first, the window stays hidden and presses PLAY by
// itself.
LauncherOutcome RunControllerLauncher(const LauncherSetup& setup = {});

}  // namespace veyra
