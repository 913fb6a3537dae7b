// The leaderboard file: every player that this machine has met on the local network. The game
// interface keeps it; anybody may read it at any time and finds it whole.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace orvane::system {
class KernelState;
}

namespace orvane::kernel::xam {

constexpr uint64_t RawStatKey(uint32_t view_id, uint32_t property_id) {
  return uint64_t{view_id} << 32 | property_id;
}

struct LanPlayerRecord {
  bool operator==(const LanPlayerRecord&) const = default;

  uint64_t xuid = 0;
  std::string gamertag;
  uint64_t record_version = 1;  // counts the changes; of two copies the higher one is newer
  uint64_t games = 0;
  uint64_t wins = 0;
  uint64_t losses = 0;
  uint64_t draws = 0;
  uint64_t disconnects = 0;
  int64_t battle_points = 0;
  std::string last_seen_utc;
  // The last value of each statistic that the title wrote, as text, and its type. By RawStatKey.
  std::map<uint64_t, std::string> raw_stats;
  std::map<uint64_t, uint8_t> raw_stat_types;
};

// In the folder "network" beside the user data root.
std::filesystem::path LanLeaderboardPath(const system::KernelState& kernel_state);

struct LanLeaderboard {
  // In the file's order, without those that have no XUID. Nothing when there is no such list.
  std::optional<std::vector<LanPlayerRecord>> players;
  std::string error;  // not empty for a file that is there but cannot be used
};
// Its two readers differ in what they make of XUIDs and keys that were edited by hand.
enum class HexReading {
  kLeadingDigits,  // 0 when there are none or too many
  kWholeText,      // 0 when anything else is in it; of too many digits the last ones count
};
LanLeaderboard ReadLanLeaderboard(const std::filesystem::path& path,
                                  HexReading reading = HexReading::kLeadingDigits);

struct LanLeaderboardHeading {
  uint32_t title_id = 0;
  std::string updated_at_utc;
};
// Best first. The folder must exist. Returns what went wrong, or an empty text.
[[nodiscard]] std::string WriteLanLeaderboard(const std::filesystem::path& path,
                                              const LanLeaderboardHeading& heading,
                                              std::vector<LanPlayerRecord> players,
                                              bool keep_old_file);

}  // namespace orvane::kernel::xam
