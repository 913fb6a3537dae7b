// What this game needs of the runtime, whatever the player's settings say. Called on the UI thread,
// the first two when the configuration is loaded and nothing has used it yet.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace veyra {

// With mods switched on, mods/loose there is made, and its files take the place of the game's.
void SetUpModsFolder(const std::filesystem::path& program_folder);
void ForceRuntimeSettings();

// What a variable will be after the next start, which comes through the launcher: that saves some
// settings its own way, and others are forced. The present value must be saved.
std::string ValueAtNextStart(const std::filesystem::path& program_folder, std::string_view name);

}  // namespace veyra
