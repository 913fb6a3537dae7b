// The built program with the sample game beside it, for a test of its own.
#pragma once

#include <filesystem>

#include "testing/temp_folder.h"

namespace orvane::testing {

// Without the file that ./run may have left to keep the game from ending.
inline void CopyProgram(const std::filesystem::path& program, const TempFolder& folder) {
  std::filesystem::copy(program, folder / "veyra");
  std::filesystem::copy(program.parent_path() / "game", folder / "game");
  std::filesystem::remove(folder / "game" / "stay");
}

}  // namespace orvane::testing
