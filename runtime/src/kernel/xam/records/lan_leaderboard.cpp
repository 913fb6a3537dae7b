/*
 * Turns player records into the TOML leaderboard file and back. Reading is lenient: a field that
 * is missing or of the wrong type gets its default, and only entries without a usable XUID are
 * dropped. Writing ranks the players first and numbers them in that order. Both directions go
 * through kCounters, so a counter added there is read and written alike. Nothing here locks;
 * LanDatabase sees to that when it saves.
 */
#include <orvane/core/toml_file.h>
#include <orvane/kernel/xam/lan_leaderboard.h>
#include <orvane/platform/filesystem.h>

#include <algorithm>
#include <charconv>
#include <tuple>

#include "record_files.h"

namespace orvane::kernel::xam {
namespace {

// The file holds their bit patterns as signed integers.
constexpr std::pair<const char*, uint64_t LanPlayerRecord::*> kCounters[] = {
    {"record_version", &LanPlayerRecord::record_version},
    {"games", &LanPlayerRecord::games},
    {"wins", &LanPlayerRecord::wins},
    {"losses", &LanPlayerRecord::losses},
    {"draws", &LanPlayerRecord::draws},
    {"disconnects", &LanPlayerRecord::disconnects},
};

// Without kWholeText, reading stops at the first character that is no hex digit: "AB and more"
// gives 0xAB, "0xAB" gives 0, and 17 digits with a leading 1 overflow and give 0 too. With
// kWholeText, a foreign character makes the result 0, while of too many digits the last 16 count,
// so "10000000000000001" gives 1.
uint64_t ParseHex(std::string_view text, HexReading reading) {
  if (reading == HexReading::kWholeText) {
    constexpr size_t kMaxDigits = 16;
    if (text.find_first_not_of("0123456789abcdefABCDEF") != text.npos) return 0;
    if (text.size() > kMaxDigits) text.remove_prefix(text.size() - kMaxDigits);
  }
  uint64_t value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value, 16);
  return value;
}

LanPlayerRecord ReadPlayer(toml::node_view<const toml::node> entry, HexReading reading) {
  LanPlayerRecord player;
  player.xuid = ParseHex(entry["xuid"].value_or(std::string_view()), reading);
  // "Unknown" is for a name that is missing or not text; an empty one stays empty.
  player.gamertag = entry["gamertag"].value_or(std::string_view("Unknown"));
  for (const auto& [key, counter] : kCounters) {
    // The TOML library converts where nothing is lost: 3.0 is read as 3 and true as 1, while 3.5
    // and "2" give no value and leave the default.
    if (const auto value = entry[key].value<int64_t>()) {
      player.*counter = static_cast<uint64_t>(*value);
    }
  }
  player.battle_points = entry["battle_points"].value<int64_t>().value_or(0);
  player.last_seen_utc = entry["last_seen_utc"].value_or(std::string_view());
  if (const toml::table* stats = entry["raw_stats"].as_table()) {
    for (const auto& [key, node] : *stats) {
      // A value that is not text is skipped. A key that is no number counts as 0, and if two keys
      // give the same number, the later one stays.
      if (const auto* text = node.as_string())
        player.raw_stats[ParseHex(key, reading)] = text->get();
    }
  }
  if (const toml::table* types = entry["raw_stat_types"].as_table()) {
    for (const auto& [key, node] : *types) {
      const auto type = node.value<int64_t>();
      // Keeps the low byte, so 300 becomes 44.
      if (type) player.raw_stat_types[ParseHex(key, reading)] = static_cast<uint8_t>(*type);
    }
  }
  return player;
}

toml::table DescribePlayer(const LanPlayerRecord& player, size_t position) {
  toml::table stats;
  for (const auto& [key, text] : player.raw_stats) stats.insert(Hex64(key), text);
  toml::table types;
  for (const auto& [key, type] : player.raw_stat_types) types.insert(Hex64(key), int64_t{type});
  // The position is for those who open the file. ReadPlayer ignores it, and the order is worked
  // out anew at each save.
  toml::table entry{{"position", static_cast<int64_t>(position)},
                    {"xuid", Hex64(player.xuid)},
                    {"gamertag", player.gamertag},
                    {"battle_points", player.battle_points},
                    {"last_seen_utc", player.last_seen_utc},
                    {"raw_stats", std::move(stats)},
                    {"raw_stat_types", std::move(types)}};
  for (const auto& [key, counter] : kCounters) {
    entry.insert(key, static_cast<int64_t>(player.*counter));
  }
  return entry;
}

bool RanksHigher(const LanPlayerRecord& a, const LanPlayerRecord& b) {
  // The sides are swapped for points and wins, so more comes first, but not for the name, which
  // goes from A to Z. At 10 points and 3 wins each, "alice" stands before "bob", and both come
  // after anyone with 10 points and 4 wins.
  return std::tie(b.battle_points, b.wins, a.gamertag) <
         std::tie(a.battle_points, a.wins, b.gamertag);
}

}  // namespace

std::filesystem::path LanLeaderboardPath(const system::KernelState& kernel_state) {
  // Finds a file whose name differs only in case, so that loading and saving mean the same one.
  return filesystem::SpellAsOnDisk(RecordsRoot(kernel_state) / "network" /
                                   "veyra_lan_leaderboard.toml");
}

LanLeaderboard ReadLanLeaderboard(const std::filesystem::path& path, HexReading reading) {
  const TomlDocument document = ReadTomlFile(path);
  const toml::array* const entries = document.table["players"].as_array();
  // Here players stays unset, which is not the same as an empty list: LanDatabase then merges
  // nothing. The error is whatever the parser had to say.
  if (!entries) return {.error = document.error};
  std::vector<LanPlayerRecord> players;
  for (const toml::node& entry : *entries) {
    LanPlayerRecord player = ReadPlayer(toml::node_view(entry), reading);
    // Covers entries that are no table, have no XUID or have one that cannot be read.
    if (player.xuid != 0) players.push_back(std::move(player));
  }
  return {.players = std::move(players)};
}

std::string WriteLanLeaderboard(const std::filesystem::path& path,
                                const LanLeaderboardHeading& heading,
                                std::vector<LanPlayerRecord> players, bool keep_old_file) {
  // Sorts its own copy, which is why the players are taken by value.
  std::ranges::sort(players, RanksHigher);
  toml::array entries;
  for (const LanPlayerRecord& player : players) {
    // The size is taken before the entry is added, so positions start at 1.
    entries.push_back(DescribePlayer(player, entries.size() + 1));
  }
  const toml::table root{{"version", 1},
                         {"title_id", Hex32(heading.title_id)},
                         {"updated_at_utc", heading.updated_at_utc},
                         {"players", std::move(entries)}};
  return SaveTomlFile(path, root, {.keep_old_file = keep_old_file});
}

}  // namespace orvane::kernel::xam
