/*
 * Keeps the known players in a map and brings it together with a leaderboard file that other
 * running copies may write too. Each public call takes the lock through LoadLanDatabase, which
 * rereads the file if its text has changed, then edits the map, lets go of the lock and calls
 * SaveLanDatabase if there is something to save. The record version decides which of two accounts
 * of a player stays. Locks are taken in the order save_mutex_, folder lock, mutex_, so nobody may
 * call SaveLanDatabase while holding mutex_.
 */
#include "lan_database.h"

#include <compat/folder_lock.h>
#include <orvane/core/file_replacement.h>
#include <orvane/core/log.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xam/user_profile.h>

#include <algorithm>
#include <charconv>

#include "record_files.h"

namespace orvane::kernel::xam {
namespace {

// In this view the game writes a player's totals.
constexpr uint32_t kTotalsView = 3;
// Apart from the counters below because battle points are signed and may drop below zero.
constexpr uint32_t kBattlePointsColumn = 1;
// Named because CountMatch also has to know whether the game sent this column.
constexpr uint32_t kGamesColumn = 4;
constexpr std::pair<uint32_t, uint64_t LanPlayerRecord::*> kCounterColumns[] = {
    {2, &LanPlayerRecord::wins},
    {3, &LanPlayerRecord::losses},
    {kGamesColumn, &LanPlayerRecord::games},
    {5, &LanPlayerRecord::draws},
    {6, &LanPlayerRecord::disconnects},
};

std::string Now() {
  return FormatUtcTime(std::chrono::system_clock::now());
}

// For those whom the game knows only by their XUID.
std::string NameOfStranger(uint64_t xuid) {
  // Only the low 32 bits are kept: 0xB0000 becomes "Player_000B0000". MergeLanProfile builds the
  // name again to recognize a player without a real one, so another format would make the names
  // already saved look real.
  return fmt::format("Player_{:08X}", static_cast<uint32_t>(xuid));
}

const char* PluralEnding(size_t count) {
  return count == 1 ? "" : "s";
}

// The game sends running totals, so the value replaces the old one and is not added to it.
void SetTotal(LanPlayerRecord& player, const SessionStatProperty& property) {
  const char* const end = property.value.data() + property.value.size();
  int64_t total = 0;
  const auto [rest, error] = std::from_chars(property.value.data(), end, total);
  // The whole text has to be one integer. "3.5" stops at the point, and an empty or overflowing
  // text is an error; in these cases the old total stays.
  if (error != std::errc() || rest != end) return;
  if (property.property_id == kBattlePointsColumn) player.battle_points = total;
  for (const auto& [column, counter] : kCounterColumns) {
    if (property.property_id == column) {
      // A negative count becomes 0; cast directly, -1 would turn into the largest uint64_t.
      player.*counter = static_cast<uint64_t>(std::max<int64_t>(total, 0));
    }
  }
}

// Expects the caller to hold the lock. If one property comes several times, the last value stays.
void CountMatch(LanPlayerRecord& player, const std::vector<SessionStatView>& views) {
  bool has_game_count = false;
  for (const SessionStatView& view : views) {
    for (const SessionStatProperty& property : view.properties) {
      const uint64_t key = RawStatKey(view.view_id, property.property_id);
      player.raw_stats[key] = property.value;
      player.raw_stat_types[key] = property.type_code;
      if (view.view_id == kTotalsView) SetTotal(player, property);
      has_game_count |= key == RawStatKey(kTotalsView, kGamesColumn);
    }
  }
  // A total that the game sent itself already covers this match; counting here as well would make
  // it one too many.
  if (!has_game_count) ++player.games;
  // The higher version lets this record win over older ones, both when the file is reread and when
  // a card arrives.
  ++player.record_version;
  player.last_seen_utc = Now();
  log::Info(log::krnl_category(),
            "[LANBOARD] Match updated '{}' {:016X}: version={} games={} raw_stats={}",
            player.gamertag, player.xuid, player.record_version, player.games,
            player.raw_stats.size());
}

}  // namespace

std::unique_lock<std::mutex> LanDatabase::LoadLanDatabase() {
  std::unique_lock lock(mutex_);
  const std::filesystem::path path = LanLeaderboardPath(kernel_state_);
  std::optional<std::string> text = ReadWholeFile(path);
  // The exchange makes the first call go through even if the text equals the still empty
  // known_text_. After that, an unchanged file costs one read and no parsing.
  if (std::exchange(is_loaded_, true) && text == known_text_) return lock;
  // Remembered before parsing, so a damaged file is reported once and not again until its text
  // changes.
  known_text_ = std::move(text);
  const LanLeaderboard file = ReadLanLeaderboard(path);
  is_file_damaged_ = !file.error.empty();
  if (is_file_damaged_) {
    log::Error(log::krnl_category(), "[LANBOARD] Parse failed '{}': {}", path.string(), file.error);
  }
  // Without a list of players, memory stays as it is.
  if (!file.players) return lock;
  for (const LanPlayerRecord& player : *file.players) {
    const auto [known, is_new] = players_.try_emplace(player.xuid, player);
    // On equal versions the file wins. With version 3 in memory, a 3 from the file replaces it and
    // a 2 does not. Players missing from the file stay known.
    if (!is_new && known->second.record_version <= player.record_version) known->second = player;
  }
  log::Info(log::krnl_category(), "[LANBOARD] Loaded {} persistent player record{}",
            players_.size(), PluralEnding(players_.size()));
  return lock;
}

// Must be called without mutex_, which LoadLanDatabase locks again below; a std::mutex cannot be
// locked twice by one thread.
void LanDatabase::SaveLanDatabase() {
  const std::lock_guard saving(save_mutex_);
  const std::filesystem::path path = LanLeaderboardPath(kernel_state_);
  std::error_code no_folder;
  std::filesystem::create_directories(path.parent_path(), no_folder);
  if (no_folder) {
    log::Error(log::krnl_category(), "[LANBOARD] Directory creation failed '{}': {}",
               path.parent_path().string(), no_folder.message());
    return;
  }
  // Held until the function returns. Otherwise another copy could write between the reading and
  // the writing here, and its players would be lost. The folder has to exist by now.
  const compat::FolderLock other_copies(path.parent_path());
  std::unique_lock lock = LoadLanDatabase();
  std::vector<LanPlayerRecord> players;
  for (const auto& [xuid, player] : players_) players.push_back(player);
  // Copied together with the players, since another thread may change it once the lock is gone.
  const bool keep_old_file = is_file_damaged_;
  // From here on other threads can use the map while the disk is busy; save_mutex_ still keeps a
  // second save from overtaking this one.
  lock.unlock();

  const size_t count = players.size();
  const std::string error = WriteLanLeaderboard(path, {kernel_state_.title_id(), Now()},
                                                std::move(players), keep_old_file);
  if (!error.empty()) {
    log::Error(log::krnl_category(), "[LANBOARD] Save failed '{}': {}", path.string(), error);
    // is_file_damaged_ stays set, so the next attempt still keeps the damaged file.
    return;
  }
  lock.lock();
  is_file_damaged_ = false;
  // Makes the next load recognize this program's own writing instead of merging it as news from
  // another copy.
  known_text_ = ReadWholeFile(path);
  log::Info(log::krnl_category(), "[LANBOARD] Saved {} player record{}", count,
            PluralEnding(count));
}

bool LanDatabase::HasRoomFor(uint64_t xuid) const {
  // With 256 players, someone known still passes and someone new does not. The size can be larger,
  // because ApplyMatchToLanDatabase does not ask.
  return players_.size() < kMostPlayersByHearsay || players_.contains(xuid);
}

bool LanDatabase::NoteSeen(const SeenPlayer& seen) {
  const auto& [xuid, name] = seen;
  // The first xuid is the key; the second and the name build the record if there is none yet.
  const auto [entry, is_new] = players_.try_emplace(xuid, xuid, name);
  LanPlayerRecord& player = entry->second;
  if (is_new) {
    log::Info(log::krnl_category(), "[LANBOARD] Added {:016X} with zero statistics", xuid);
  }
  const bool is_renamed = !name.empty() && name != player.gamertag;
  if (is_renamed) {
    player.gamertag = name;
    ++player.record_version;
  }
  player.last_seen_utc = Now();
  // A new last_seen_utc alone is not worth a save; it reaches the file with the next change that
  // is.
  return is_new || is_renamed;
}

bool LanDatabase::MergeLanProfile(const LanPlayerRecord& card) {
  if (card.xuid == 0 || card.xuid == kernel_state_.user_profile()->xuid()) return false;
  const auto known = players_.find(card.xuid);
  if (known != players_.end() && known->second.record_version >= card.record_version) {
    // Only the name can be new. A player who plays nobody else never has a newer card.
    std::string& name = known->second.gamertag;
    // A name made up by NameOfStranger counts as no name, so the first real one may replace it.
    // Later names on cards that are no newer are refused.
    const bool is_named = !name.empty() && name != NameOfStranger(card.xuid);
    if (is_named || card.gamertag.empty() || card.gamertag == name) return false;
    name = card.gamertag;
    return true;
  }
  // The card replaces the whole record, its version included, but the time of the meeting comes
  // from this machine's clock.
  LanPlayerRecord& player = players_[card.xuid] = card;
  player.last_seen_utc = Now();
  log::Info(log::krnl_category(),
            "[LANBOARD] Merged '{}' {:016X} version={} games={} wins={} losses={} bp={}",
            player.gamertag, player.xuid, player.record_version, player.games, player.wins,
            player.losses, player.battle_points);
  return true;
}

LanPlayerRecord LanDatabase::EnsureLanPlayer(uint64_t xuid, const std::string& name) {
  std::unique_lock lock = LoadLanDatabase();
  const bool has_changed = NoteSeen({xuid, name});
  // Copied under the lock, because another thread may change the record right after it is
  // released.
  LanPlayerRecord copy = players_.at(xuid);
  lock.unlock();
  if (has_changed) SaveLanDatabase();
  return copy;
}

void LanDatabase::TakeInSearch(const std::vector<LanPlayerRecord>& cards,
                               const std::vector<SeenPlayer>& hosts) {
  if (cards.empty() && hosts.empty()) return;
  std::unique_lock lock = LoadLanDatabase();
  bool has_changed = false;
  for (const LanPlayerRecord& card : cards) {
    // Room is checked anew for each card, as each one taken in may use up the last place. Hosts
    // come afterwards and get what is left.
    if (HasRoomFor(card.xuid)) has_changed |= MergeLanProfile(card);
  }
  for (const SeenPlayer& host : hosts) {
    if (HasRoomFor(host.xuid)) has_changed |= NoteSeen(host);
  }
  lock.unlock();
  if (has_changed) SaveLanDatabase();
}

void LanDatabase::ApplyMatchToLanDatabase(const FinishedMatch& match) {
  const system::xam::UserProfile& profile = *kernel_state_.user_profile();
  // The local player and the host get an entry even if the game wrote nothing about them, so the
  // match still counts. If they are the same, the map keeps one entry.
  std::map<uint64_t, std::vector<SessionStatView>> views_by_player = {{profile.xuid(), {}},
                                                                      {match.host_xuid, {}}};
  for (const uint64_t xuid : match.remote_xuids) views_by_player[xuid];
  for (const SessionStatWrite& write : match.track.stat_writes) {
    // Several writes for one player are strung together in the order they came, so CountMatch lets
    // the later value win.
    std::ranges::copy(write.views, std::back_inserter(views_by_player[write.xuid]));
  }
  // 0 stands for nobody, as when no host is known; ReadLanLeaderboard would drop such a player
  // anyway.
  views_by_player.erase(0);

  std::unique_lock lock = LoadLanDatabase();
  for (const auto& [xuid, views] : views_by_player) {
    const std::string name_if_new = xuid == profile.xuid() ? profile.name() : NameOfStranger(xuid);
    CountMatch(players_.try_emplace(xuid, xuid, name_if_new).first->second, views);
  }
  lock.unlock();
  SaveLanDatabase();
}

}  // namespace orvane::kernel::xam
