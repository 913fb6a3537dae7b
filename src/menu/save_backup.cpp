/*
 * Finds the player's save below the user data root and copies it under a free name. The active
 * profile's folder is searched first, then the whole root. The copy is made under a temporary name
 * and moved only when complete, so a copy that breaks off is not taken for a backup.
 */
#include "menu/save_backup.h"

#include <fmt/format.h>
#include <orvane/core/cvar.h>
#include <orvane/platform/filesystem.h>
#include <orvane/system/xam/xuid.h>

#include <optional>
#include <string>

namespace veyra {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kSaveName = "PYRAL_K.S";

// The status is that of the entry itself, so a symbolic link does not count. Backups lie below the
// root too, but "PYRAL_K.S.backup" is not equal to the save's name and is passed over.
bool IsSave(const fs::directory_entry& entry) {
  std::error_code ignored;
  return entry.path().filename() == kSaveName && fs::is_regular_file(entry.symlink_status(ignored));
}

// The first by name, since the disk's order is chance.
std::optional<fs::path> FindSaveBelow(const fs::path& folder) {
  std::optional<fs::path> first;
  std::error_code error;
  fs::recursive_directory_iterator walk(folder, fs::directory_options::skip_permission_denied,
                                        error);
  // An error ends the walk, and the best match so far is kept. A folder that does not exist gives
  // none.
  for (; !error && walk != fs::end(walk); walk.increment(error)) {
    if (IsSave(*walk) && (!first || walk->path() < *first)) first = walk->path();
  }
  return first;
}

std::optional<fs::path> FindSave(const fs::path& root) {
  if (root.empty()) return std::nullopt;
  if (const auto xuid =
          orvane::system::xam::ParseXuid(orvane::cvar::GetFlagValue("user_profile_xuid"))) {
    // The folder's name is the XUID in 16 hex digits: 0xAB gives "00000000000000AB".
    const fs::path folder = orvane::filesystem::SpellAsOnDisk(root / fmt::format("{:016X}", *xuid));
    if (const auto own = FindSaveBelow(folder)) return own;
  }
  return FindSaveBelow(root);
}

fs::path FreeBackupName(const fs::path& folder) {
  const std::string first = std::string(kSaveName) + ".backup";
  fs::path candidate = folder / first;
  const auto is_taken = [](const fs::path& path) {
    std::error_code ignored;
    return fs::exists(fs::symlink_status(orvane::filesystem::SpellAsOnDisk(path), ignored));
  };
  // Names run "PYRAL_K.S.backup", then "PYRAL_K.S.backup.2", ".3" and on. A dangling link also
  // counts as taken.
  for (int number = 2; is_taken(candidate); ++number) {
    candidate = folder / fmt::format("{}.{}", first, number);
  }
  return candidate;
}

}  // namespace

MenuStatus BackupSave(const fs::path& user_data_root) {
  const std::optional<fs::path> save = FindSave(user_data_root);
  if (!save) return {"NO VEYRA SAVE FOUND", true};
  const fs::path folder = user_data_root / "recomp_backups";
  std::error_code error;
  fs::create_directories(folder, error);
  if (error) return {"BACKUP FOLDER FAILED", true};

  // Only a whole copy gets a backup's name.
  const fs::path partial = folder / "backup.tmp";
  // A leftover from a run that broke off would make copy_file fail, since it does not replace a
  // file by default.
  fs::remove(partial, error);
  if (fs::copy_file(*save, partial, error) &&
      orvane::filesystem::MoveFileTo(partial, FreeBackupName(folder))) {
    return {"SAVE BACKUP CREATED"};
  }
  fs::remove(partial, error);
  return {"SAVE BACKUP FAILED", true};
}

}  // namespace veyra
