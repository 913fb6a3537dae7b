// The part of the local leaderboard that a game asks for, and what its columns show.
#pragma once

#include <orvane/kernel/xam/lan_leaderboard.h>

#include <cstdint>
#include <vector>

namespace orvane::kernel::xam {

struct LeaderboardPage {
  uint32_t total_rows;  // of the whole leaderboard
  uint32_t first_rank;  // counted from 1
  std::vector<LanPlayerRecord> rows;
};

// From the file as it is now, with the local player in any case. The pivot is the XUID of the
// player in the middle of the page, or else the rank that it begins with.
LeaderboardPage ReadLeaderboardPage(uint64_t pivot, uint32_t max_rows);

bool IsKnownView(uint32_t view_id);
int32_t ColumnValue(const LanPlayerRecord& player, uint32_t view_id, uint16_t column_id);

}  // namespace orvane::kernel::xam
