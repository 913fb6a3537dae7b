// What this game needs of the runtime, whatever the player's settings say. Called on the UI thread,
// when the configuration is loaded and nothing has used it yet.
#pragma once

#include <filesystem>

namespace veyra {

// With mods switched on, mods/loose there is made, and its files take the place of the game's.
void SetUpModsFolder(const std::filesystem::path& program_folder);
void ForceRuntimeSettings();

}  // namespace veyra
