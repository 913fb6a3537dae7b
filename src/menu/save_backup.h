// A numbered copy of the player's save, in the folder "recomp_backups". Nothing is ever
// overwritten.
#pragma once

#include <filesystem>

#include "menu/menu_status.h"

namespace veyra {

// The save of the active XUID, or else the first that is found below the root.
MenuStatus BackupSave(const std::filesystem::path& user_data_root);

}  // namespace veyra
