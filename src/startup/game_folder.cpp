/*
 * Chooses the game's folder by probing the candidates for default.xex, the imported copy first.
 */
#include "startup/game_folder.h"

#include <orvane/core/log.h>
#include <orvane/core/toml_file.h>
#include <orvane/platform/filesystem.h>

#include "launcher/data/settings_files.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
using orvane::filesystem::FileInfo;

bool HoldsGame(const fs::path& folder) {
  FileInfo info;
  // A folder that is called default.xex does not count.
  return orvane::filesystem::GetInfo(folder / "default.xex", &info) &&
         info.type == FileInfo::Type::kFile;
}

}  // namespace

fs::path PackageGameDirectory(const fs::path& program_folder) {
  // Damage costs a warning and no more: the choice goes on below with whatever import can still be
  // read, and an empty one falls through.
  if (orvane::ReadTomlFile(program_folder / "launcher.toml").is_damaged()) {
    orvane::log::Warn(orvane::log::core_category(),
                      "Could not parse launcher.toml imported game path");
  }
  const fs::path imported = ReadImportedGamePath(program_folder);
  if (!imported.empty() && HoldsGame(imported)) return orvane::filesystem::SpellAsOnDisk(imported);
  if (HoldsGame(program_folder)) return program_folder;
  return orvane::filesystem::SpellAsOnDisk(program_folder / "game");
}

}  // namespace veyra
