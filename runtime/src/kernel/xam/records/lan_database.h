// Every player that this machine has met on the local network, in place of the console's online
// leaderboards. The leaderboard file is read at the first call and written after every change that
// matters; failures are logged, and memory stays the master copy. Any thread.
#pragma once

#include <orvane/kernel/xam/lan_leaderboard.h>

#include <cstdint>
#include <map>
#include <mutex>
#include <string>

#include "match_record.h"

namespace orvane::kernel::xam {

class LanDatabase {
 public:
  explicit LanDatabase(const system::KernelState& kernel_state) : kernel_state_(kernel_state) {}

  // The player has just been seen. An empty name leaves the known one.
  LanPlayerRecord EnsureLanPlayer(uint64_t xuid, const std::string& name);
  // A player's own account of themselves, which replaces an older one. Nobody else speaks for the
  // local player.
  void MergeLanProfile(LanPlayerRecord player);
  void ApplyMatchToLanDatabase(const FinishedMatch& match);

 private:
  // Also gives the lock.
  std::unique_lock<std::mutex> LoadLanDatabase();
  void SaveLanDatabase();

  const system::KernelState& kernel_state_;
  // From copying the players until they are written, so that the newest copy is written last.
  // Before the other.
  std::mutex save_mutex_;
  std::mutex mutex_;
  bool is_loaded_ = false;
  bool is_file_damaged_ = false;  // once loaded, under the lock for saving
  std::map<uint64_t, LanPlayerRecord> players_;
};

}  // namespace orvane::kernel::xam
