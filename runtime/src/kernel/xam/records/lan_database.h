// Every player that this machine has met on the local network, in place of the console's online
// leaderboards. The leaderboard file is read at the first call and written after every change that
// matters; failures are logged, and memory stays the master copy. Any thread, and several programs.
#pragma once

#include <orvane/kernel/xam/lan_leaderboard.h>

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "match_record.h"

namespace orvane::kernel::xam {

class LanDatabase {
 public:
  // Peers can make up any number of players, and every save writes all of them. Beyond this, only
  // those who play a match here get in.
  static constexpr size_t kMostPlayersByHearsay = 256;

  struct SeenPlayer {
    uint64_t xuid;
    std::string name;
  };

  explicit LanDatabase(const system::KernelState& kernel_state) : kernel_state_(kernel_state) {}

  // The player has just been seen. An empty name leaves the known one.
  LanPlayerRecord EnsureLanPlayer(uint64_t xuid, const std::string& name);
  // What a search has heard, with one save for all of it. A card is a player's own account of
  // themselves, and replaces an older one. Nobody else speaks for the local player.
  void TakeInSearch(const std::vector<LanPlayerRecord>& cards,
                    const std::vector<SeenPlayer>& hosts);
  void ApplyMatchToLanDatabase(const FinishedMatch& match);

 private:
  // Takes in what is newer in the file, if another copy of the program has written it. Also gives
  // the lock.
  std::unique_lock<std::mutex> LoadLanDatabase();
  void SaveLanDatabase();

  // Under the lock. The last two tell whether there is something to save.
  bool HasRoomFor(uint64_t xuid) const;
  bool NoteSeen(const SeenPlayer& seen);
  bool MergeLanProfile(const LanPlayerRecord& card);

  const system::KernelState& kernel_state_;
  // From copying the players until they are written, so that the newest copy is written last.
  // Before the other.
  std::mutex save_mutex_;
  std::mutex mutex_;
  bool is_loaded_ = false;
  std::optional<std::string> known_text_;  // the file as it was last read or written
  bool is_file_damaged_ = false;
  std::map<uint64_t, LanPlayerRecord> players_;
};

}  // namespace orvane::kernel::xam
