// Where the game's files are when nobody has said where.
#pragma once

#include <filesystem>

namespace veyra {

// The copy that the launcher has imported, else the program's own folder if it holds the game, else
// "game" there, whatever that holds.
std::filesystem::path PackageGameDirectory(const std::filesystem::path& program_folder);

}  // namespace veyra
