/*
 * Unlocks achievements for the player and tells when they were unlocked, with one TOML file per
 * player and title. An unlock first looks the id up in the title's database, then has the store
 * write the file, and only then is logged and announced. Each store is created at its first use
 * and keeps its times in memory, from which queries are answered. One mutex covers the stores and
 * their files within the program; a folder lock covers the files against other copies of it.
 */
#include <compat/folder_lock.h>
#include <fmt/core.h>
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/core/toml_file.h>
#include <orvane/kernel/xam/achievements.h>
#include <orvane/platform/clock.h>
#include <orvane/platform/lossy_text.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xam/content_manager.h>
#include <orvane/system/xam/user_profile.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <utility>

#include "achievement_toast.h"
#include "record_files.h"

namespace orvane::kernel::xam {
namespace {

// The unlocks of one player in one title, and their file.
class AchievementStore {
 public:
  AchievementStore(std::filesystem::path path, uint64_t xuid, uint32_t title_id)
      : path_(std::move(path)), xuid_(xuid), title_id_(title_id) {
    Load();
  }

  // Looks in memory alone, so an unlock made by another copy of the program shows up after the
  // next Load.
  std::optional<AchievementUnlockRecord> Find(uint32_t id) const {
    const auto found = unlock_times_.find(id);
    if (found == unlock_times_.end()) return std::nullopt;
    return AchievementUnlockRecord{id, static_cast<uint64_t>(found->second)};
  }

  // What cannot be saved is not unlocked, so that the game's next attempt tries again.
  bool Unlock(uint32_t id) {
    // A known achievement is turned away before the disk is touched. The folder has to exist
    // before it can be locked.
    if (unlock_times_.contains(id) || !MakeFolder()) return false;
    // Held until the function returns, so that reading, adding and writing are one step to other
    // copies of the program. Otherwise one could overwrite what another had just saved.
    const compat::FolderLock lock(path_.parent_path());
    Load();  // another copy of the program may have unlocked some
    const auto now = static_cast<int64_t>(Clock::QueryHostSystemTime());
    // Fails if Load has just brought the id in; its earlier time is then kept and nothing is
    // announced again.
    if (!unlock_times_.try_emplace(id, now).second) return false;
    if (Save()) return true;
    // Left in place, the entry would make the next attempt stop at the first check.
    unlock_times_.erase(id);
    return false;
  }

 private:
  // Adds what the file holds to what is in memory and removes nothing. A file without a list of
  // unlocks changes no times.
  void Load() {
    const TomlDocument document = ReadTomlFile(path_);
    // The state from before is compared so that the warning comes when the file turns out damaged,
    // not at every Load while it stays so.
    const bool was_damaged = std::exchange(is_file_damaged_, document.is_damaged());
    if (is_file_damaged_ && !was_damaged) {
      log::Warn(log::krnl_category(), "Achievement store '{}' could not be parsed: {}",
                path_.string(), document.error);
    }
    const toml::array* const unlocks = document.table["unlocks"].as_array();
    if (!unlocks) return;
    for (const toml::node& element : *unlocks) {
      const toml::node_view unlock(element);
      // A missing id becomes -1, which the range check below drops along with ids above
      // 4294967295. A missing time becomes 0 and is dropped as well.
      const int64_t id = unlock["id"].value<int64_t>().value_or(-1);
      const int64_t time = unlock["unlocked_at_filetime"].value<int64_t>().value_or(0);
      if (std::in_range<uint32_t>(id) && time > 0) unlock_times_[static_cast<uint32_t>(id)] = time;
    }
  }

  bool MakeFolder() const {
    std::error_code no_folder;
    std::filesystem::create_directories(path_.parent_path(), no_folder);
    if (!no_folder) return true;
    log::Error(log::krnl_category(), "Could not create achievement directory '{}': {}",
               path_.parent_path().string(), no_folder.message());
    return false;
  }

  bool Save() {
    toml::array unlocks;
    for (const auto& [id, time] : unlock_times_) {
      unlocks.push_back(toml::table{{"id", id}, {"unlocked_at_filetime", time}});
    }
    const toml::table root{{"version", 1},
                           {"xuid", Hex64(xuid_)},
                           {"title_id", Hex32(title_id_)},
                           {"unlocks", std::move(unlocks)}};
    // After a failed parse the times in memory may lack some from the file, so the damaged file is
    // to be kept when the new one is written.
    const std::string error = SaveTomlFile(
        path_, root,
        {.first_line = "# Local Xbox 360 achievement state", .keep_old_file = is_file_damaged_});
    if (!error.empty()) {
      log::Error(log::krnl_category(), "Could not commit achievement store '{}': {}",
                 path_.string(), error);
      return false;
    }
    // The file is whole again; later saves need not keep the one before.
    is_file_damaged_ = false;
    return true;
  }

  const std::filesystem::path path_;
  const uint64_t xuid_;
  const uint32_t title_id_;
  std::map<uint32_t, int64_t> unlock_times_;
  bool is_file_damaged_ = false;
};

std::mutex achievement_mutex;  // for the stores and their files

AchievementStore& LoadAchievementsLocked(const system::KernelState& kernel_state, uint64_t xuid,
                                         uint32_t title_id) {
  // References into a std::map stay valid when others are added, but the store itself may be used
  // only while achievement_mutex is held.
  static std::map<std::filesystem::path, AchievementStore> achievement_state;
  const std::filesystem::path path = AchievementStorePath(kernel_state, xuid, title_id);
  // The path is both the key and the first argument of the store, which is built, and its file
  // read, only if the key is new.
  return achievement_state.try_emplace(path, path, xuid, title_id).first->second;
}

std::optional<AchievementMetadata> FindAchievement(const util::XdbfReader& database, uint32_t id) {
  for (const util::XdbfAchievement& achievement : database.GetAchievements()) {
    if (achievement.id != id) continue;
    // Takes the fallback language as the wish, so the name does not follow the player's own
    // setting.
    const uint32_t language = database.GetExistingLanguage(util::XdbfReader::kFallbackLanguage);
    return AchievementMetadata{
        .name = string::ToValidUtf8(database.GetStringTableEntry(language, achievement.name_id)),
        .score = achievement.gamerscore};
  }
  return std::nullopt;
}

}  // namespace

std::filesystem::path AchievementStorePath(const system::KernelState& kernel_state, uint64_t xuid,
                                           uint32_t title_id) {
  const system::xam::ContentManager& content = *kernel_state.content_manager();
  // Title 0x1234 has the file 00001234.toml in the folder named after the player.
  return content.Locate(content.root_path() / "achievements" / Hex64(xuid) /
                        fmt::format("{:08X}.toml", title_id));
}

bool UnlockAchievement(system::KernelState* kernel_state, uint32_t user_index,
                       uint32_t achievement_id) {
  // Unlocks are accepted for the first user alone.
  if (user_index != 0 || !kernel_state) return false;
  const uint32_t title_id = kernel_state->title_id();
  const auto metadata = FindAchievement(kernel_state->title_xdbf(), achievement_id);
  if (!metadata) {
    log::Warn(log::krnl_category(), "Ignoring unknown achievement ID {} for title {:08X}",
              achievement_id, title_id);
    return false;
  }
  {
    // The block ends before the log and the toast, so neither runs with the mutex held.
    const std::lock_guard lock(achievement_mutex);
    const uint64_t xuid = kernel_state->user_profile()->xuid();
    if (!LoadAchievementsLocked(*kernel_state, xuid, title_id).Unlock(achievement_id)) return false;
  }
  log::Info(log::krnl_category(), "Achievement unlocked: id={} score={} name='{}'", achievement_id,
            metadata->score, metadata->name);
  // The variable is the title's, which need not have it.
  if (cvar::GetFlagValue("veyra_achievement_toasts") != "false") {
    ShowAchievementToast(kernel_state->runtime(), *metadata);
  }
  // Reached only by a new unlock that is on disk; one already held returned false above.
  return true;
}

std::optional<AchievementUnlockRecord> QueryAchievementUnlock(system::KernelState* kernel_state,
                                                              uint64_t xuid, uint32_t title_id,
                                                              uint32_t achievement_id) {
  // Refused before a store is made, which would otherwise stay in the map for an impossible player
  // or title. Unlike an unlock, a query may name a title that is not running, and the id is not
  // checked against a database.
  if (!kernel_state || xuid == 0 || title_id == 0) return std::nullopt;
  const std::lock_guard lock(achievement_mutex);
  return LoadAchievementsLocked(*kernel_state, xuid, title_id).Find(achievement_id);
}

}  // namespace orvane::kernel::xam
