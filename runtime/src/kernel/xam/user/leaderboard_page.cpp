/*
 * Each page is built anew: the leaderboard file is read, the local player is added if no record
 * has its XUID, the whole list is sorted, and the rows asked for are cut out. The sorting has to
 * come before the search for the first row, because a position in the sorted list is what gives
 * the rank. Column values are worked out separately, from one record at a time.
 */
#include "kernel/xam/user/leaderboard_page.h"

#include <algorithm>
#include <charconv>
#include <iterator>
#include <tuple>

#include "kernel/xam/user/local_user.h"

namespace orvane::kernel::xam {
namespace {

constexpr uint32_t kCountersView = 0x3;
constexpr uint32_t kKnownViews[] = {kCountersView, 0xC,  0xD,  0xE,  0x1A, 0x1B,
                                    0x1C,          0x1D, 0x1E, 0x1F, 0x20, 0x21};

using Players = std::vector<LanPlayerRecord>;

Players LoadLanLeaderboardPlayers() {
  const std::filesystem::path path = LanLeaderboardPath(*kernel_state());
  LanLeaderboard board = ReadLanLeaderboard(path, HexReading::kWholeText);
  if (!board.error.empty()) {
    log::Error(krnl_category(), "[XEXONLINE][LEADERBOARD] Could not read '{}': {}", path.string(),
               board.error);
  }
  // A board without players becomes an empty list. An error in reading is only logged, and the
  // page can still show the local player.
  return std::move(board.players).value_or(Players());
}

bool RanksHigher(const LanPlayerRecord& a, const LanPlayerRecord& b) {
  // The sides are swapped for the three counters, so that larger ones come first, but not for the
  // gamertag, which ascends. With equal points, 3 wins stand above 2.
  return std::tie(b.battle_points, b.wins, b.games, a.gamertag) <
         std::tie(a.battle_points, a.wins, a.games, b.gamertag);
}

// May lie past the last one.
size_t FirstRowOf(const Players& players, uint64_t pivot, uint32_t max_rows) {
  if (pivot == 0) return 0;
  const auto player = std::ranges::find(players, pivot, &LanPlayerRecord::xuid);
  // A small number that is no player's XUID is a rank: 11 begins at row 10. A larger one is taken
  // for an unknown player and gives the top.
  if (player == players.end()) return pivot <= UINT32_MAX ? pivot - 1 : 0;
  const auto position = static_cast<size_t>(player - players.begin());
  // With 10 rows, (10 - 1) / 2 = 4 of them lie above the player. One at position 2 has fewer
  // above, so the page begins at 0.
  return position - std::min<size_t>(position, (max_rows - 1) / 2);
}

// 0 unless all of it is a number.
int64_t ParseStatistic(std::string_view text) {
  int64_t value = 0;
  const char* const end = text.data() + text.size();
  // Trailing characters make the whole text count as 0, as in "12a". A number too large for 64
  // bits also gives 0, since from_chars then leaves the value as it was.
  return std::from_chars(text.data(), end, value).ptr == end ? value : 0;
}

int64_t CounterOf(const LanPlayerRecord& player, uint16_t column_id) {
  // The column ID is the index here, so the order is fixed. Column 0 and those past the end give
  // 0.
  const uint64_t columns[] = {0,
                              static_cast<uint64_t>(player.battle_points),
                              player.wins,
                              player.losses,
                              player.games,
                              player.draws,
                              player.disconnects};
  return column_id < std::size(columns) ? static_cast<int64_t>(columns[column_id]) : 0;
}

}  // namespace

LeaderboardPage ReadLeaderboardPage(uint64_t pivot, uint32_t max_rows) {
  Players players = LoadLanLeaderboardPlayers();
  if (std::ranges::find(players, Profile().xuid(), &LanPlayerRecord::xuid) == players.end()) {
    players.push_back({.xuid = Profile().xuid(), .gamertag = Profile().name()});
  }
  std::ranges::stable_sort(players, RanksHigher);  // so that equals do not move between pages
  // Keeps the subspan within the list. Of 5 players, a page from rank 9 starts at 5, has no rows,
  // and reports 6 as its first rank.
  const size_t first = std::min(FirstRowOf(players, pivot, max_rows), players.size());
  const auto rows =
      std::span(players).subspan(first, std::min<size_t>(max_rows, players.size() - first));
  return {.total_rows = static_cast<uint32_t>(players.size()),
          .first_rank = static_cast<uint32_t>(first + 1),
          .rows = {std::move_iterator(rows.begin()), std::move_iterator(rows.end())}};
}

bool IsKnownView(uint32_t view_id) {
  return std::ranges::count(kKnownViews, view_id) != 0;
}

int32_t ColumnValue(const LanPlayerRecord& player, uint32_t view_id, uint16_t column_id) {
  int64_t value = 0;
  // A stored statistic goes before the counter, even when its text is no number and it therefore
  // shows as 0.
  if (const auto raw = player.raw_stats.find(RawStatKey(view_id, column_id));
      raw != player.raw_stats.end()) {
    value = ParseStatistic(raw->second);
  } else if (view_id == kCountersView) {
    value = CounterOf(player, column_id);
  }
  return static_cast<int32_t>(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX));
}

}  // namespace orvane::kernel::xam
