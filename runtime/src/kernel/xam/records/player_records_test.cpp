// Achievements and the leaderboard, from files that somebody else has written.
#include <gmock/gmock.h>
#include <orvane/kernel/xam/achievements.h>
#include <orvane/system/xam/user_profile.h>

#include <random>
#include <thread>

#include "lan_database.h"
#include "testing/captured_log.h"
#include "testing/long_tests.h"
#include "testing/running_title.h"

namespace orvane::kernel::xam {
namespace {

using ::testing::Contains;
using ::testing::HasSubstr;
using testing::ReadText;

// Entries that are each wrong in their own way. The IDs -1 and 4294967298 would turn into
// 0xFFFFFFFF and 2 if they were cut to 32 bits, and a time of 0 does not count as unlocked.
// Achievement 3 is there twice, and the later entry with true, read as 1, wins over the 4.
constexpr std::string_view kStore = R"(unlocks = [
  {id = -1, unlocked_at_filetime = 5}, {id = 4294967298, unlocked_at_filetime = 5}, 7,
  {id = 1, unlocked_at_filetime = 0}, {id = 3.0, unlocked_at_filetime = 4},
  {id = 3, unlocked_at_filetime = true}])";

// Five players come out of this: 0xAB, 1, 2, 3 and 4. The bare 7, "0xAB", the 17 digits and the
// XUID that is a number instead of text all give 0 and are dropped. "AB" and "AB and more" are the
// same player with the same default version, so the later entry replaces the one with 99 games.
constexpr std::string_view kBoard = R"(players = [
  {xuid = "AB", games = 99}, 7, {xuid = "0xAB"}, {xuid = "10000000000000001"}, {xuid = 5},
  {xuid = "AB and more", games = 3.0, wins = 3.5, losses = true, draws = -1, record_version = "2", raw_stats = {0000000300000001 = "x", 02 = 1, zz = "y"}, raw_stat_types = {01 = 300, 02 = "a"}},
  {xuid = "1", gamertag = "bob", battle_points = 10, wins = 3},
  {xuid = "2", gamertag = "alice", battle_points = 10, wins = 3},
  {xuid = "3", gamertag = "", battle_points = -3}, {xuid = "4", battle_points = 10, wins = 4}])";

class PlayerRecordsTest : public ::testing::Test {
 protected:
  static constexpr uint64_t kXuid = system::xam::UserProfile::kFallbackXuid;

  static void Write(const std::filesystem::path& path, std::string_view text) {
    create_directories(path.parent_path());
    testing::WriteText(path, text);
  }
  bool Unlock(uint32_t id) { return UnlockAchievement(&title_.state(), 0, id); }
  // 0 stands for no record as well as for a record without a time.
  uint64_t UnlockTime(uint32_t id, uint64_t xuid = kXuid) {
    const auto record = QueryAchievementUnlock(&title_.state(), xuid, title_.kTitleId, id);
    return record ? record->unlocked_at_filetime : 0;
  }

  // The name of achievement 1 ends in a byte that is not valid UTF-8, and achievement 3 has no
  // name at all.
  testing::RunningTitle title_{{.strings = {{3, {{7, "Sieg\xFF"}}}},
                                .achievements = {{.id = 1, .name = 7, .gamerscore = 25}, {.id = 3}},
                                .default_language = 3}};
  const std::filesystem::path store_ = AchievementStorePath(title_.state(), kXuid, title_.kTitleId);
  const std::filesystem::path board_ = LanLeaderboardPath(title_.state());
  LanDatabase database_{title_.state()};
  const testing::CapturedLog log_{log::krnl_category()};
};

// The store is a link to a file elsewhere. Reading follows it, and the save must write through it
// and not put a new file in its place.
TEST_F(PlayerRecordsTest, UnlocksOnceWhatTheTitleHas) {
  const auto elsewhere = title_.user_data() / "elsewhere";
  Write(elsewhere, kStore);
  create_directories(store_.parent_path());
  create_symlink(elsewhere, store_);
  EXPECT_EQ(UnlockTime(3), 1u);
  // Neither of the IDs that are out of range may show up under its shortened number, and what one
  // player has unlocked does not count for player 5.
  EXPECT_EQ(UnlockTime(2) + UnlockTime(0xFFFFFFFF) + UnlockTime(3, 5), 0u);
  EXPECT_FALSE(Unlock(3));
  // Cut to 16 bits, this would be achievement 1.
  EXPECT_FALSE(Unlock(0x10001));
  EXPECT_FALSE(UnlockAchievement(&title_.state(), 1, 1));
  // Works although the store lists achievement 1, since its time there is 0.
  EXPECT_TRUE(Unlock(1));
  EXPECT_FALSE(Unlock(1));
  // The invalid byte of the name reaches the log as a replacement character.
  EXPECT_THAT(log_.lines(),
              Contains("info: Achievement unlocked: id=1 score=25 name='Sieg\uFFFD'"));
  EXPECT_THAT(ReadText(elsewhere), HasSubstr(std::to_string(UnlockTime(1))));
}

// Saving ignores case, so it would replace a file that loading had missed.
TEST_F(PlayerRecordsTest, FindsFilesThatAreSpeltInAnotherCase) {
  Write(store_.parent_path() / "4f560001.TOML", kStore);
  EXPECT_EQ(UnlockTime(3), 1u);
  Write(board_.parent_path() / "Veyra_LAN_Leaderboard.toml", kBoard);
  // The empty name changes nothing, so "alice" can only come from the file.
  EXPECT_EQ(database_.EnsureLanPlayer(2, "").gamertag, "alice");
  Write(title_.user_data() / "4F560001/profile/User/63e83fff", "value");
  EXPECT_TRUE(title_.state().user_profile()->GetSetting(0x63E83FFF)->has_value);
}

TEST_F(PlayerRecordsTest, LoadsALeaderboardWrittenByHand) {
  EXPECT_EQ(board_, title_.user_data().parent_path() / "network/veyra_lan_leaderboard.toml");
  Write(board_, kBoard);
  LanPlayerRecord player = database_.EnsureLanPlayer(0xAB, "");
  // Set from the clock by the call above, so it cannot be compared.
  player.last_seen_utc.clear();
  // 3.0 games count as 3, but 3.5 wins are ignored; true is 1 loss, and -1 is read as a bit
  // pattern. The key "zz" becomes 0, "02" has no text and is skipped, and type 300 is cut to 44.
  EXPECT_EQ(player, (LanPlayerRecord{.xuid = 0xAB,
                                     .gamertag = "Unknown",
                                     .games = 3,
                                     .losses = 1,
                                     .draws = UINT64_MAX,
                                     .raw_stats = {{0, "y"}, {RawStatKey(3, 1), "x"}},
                                     .raw_stat_types = {{1, 44}}}));
  // A known player with an empty name is no change, so the file is not written again and keeps its
  // bytes.
  EXPECT_EQ(ReadText(board_), kBoard);
  // The new name raises the version from the default 1 to 2 and brings on the save that is read
  // back next.
  EXPECT_EQ(database_.EnsureLanPlayer(0xAB, "new").record_version, 2u);
  const LanLeaderboard saved = ReadLanLeaderboard(board_);
  std::vector<uint64_t> order;
  for (const LanPlayerRecord& entry : saved.players.value()) order.push_back(entry.xuid);
  // First the three with 10 points: 4 has more wins, then "alice" comes before "bob". After them
  // 0xAB with 0 points and 3 with -3.
  EXPECT_THAT(order, ::testing::ElementsAre(4, 2, 1, 0xAB, 3));
}

// The first save moves the damaged file aside, and the second finds a good one and must not do so
// again. That is why two achievements and two players are saved.
TEST_F(PlayerRecordsTest, KeepsDamagedFilesOnce) {
  for (const auto& path : {store_, board_}) Write(path, "not = [toml");
  EXPECT_TRUE(Unlock(1) && Unlock(3));
  for (uint64_t xuid : {1, 2}) database_.EnsureLanPlayer(xuid, "a");
  for (const auto& path : {store_, board_}) {
    EXPECT_EQ(ReadText(path.string() + ".damaged"), "not = [toml");
    EXPECT_FALSE(std::filesystem::exists(path.string() + ".damaged2"));
  }
  // Each call looks at the file, but the parse error is logged only while the damaged text is new.
  EXPECT_THAT(log_.lines(), Contains(HasSubstr("[LANBOARD] Parse failed")).Times(1));
}

TEST_F(PlayerRecordsTest, LosesNobodyToThreadsThatLoadAndSaveAtOnce) {
  Write(board_, kBoard);
  {
    // The threads are joined where the block ends, so all saves are done before the file is read.
    std::vector<std::jthread> threads;
    for (uint64_t xuid = 10; xuid < 18; ++xuid) {
      threads.emplace_back([this, xuid] { database_.EnsureLanPlayer(xuid, "a"); });
    }
  }
  // The 5 players of kBoard and the 8 new ones.
  EXPECT_EQ(ReadLanLeaderboard(board_).players.value().size(), 13u);
}

TEST_F(PlayerRecordsTest, CopiesOfTheProgramCountEachOthersPlayersAndMatches) {
  constexpr uint64_t kOpponent = 0xB0000;
  // A second database on the same file stands for another running copy; the two share nothing in
  // memory.
  LanDatabase other(title_.state());
  for (uint64_t round = 1; round <= 3; ++round) {
    database_.EnsureLanPlayer(round, "a");
    other.EnsureLanPlayer(10 + round, "b");
    for (LanDatabase* copy : {&database_, &other}) {
      copy->ApplyMatchToLanDatabase({.remote_xuids = {kOpponent}});
    }
  }
  // Three players from each copy, the opponent and the local player. The missing host has XUID 0
  // and is left out.
  EXPECT_EQ(ReadLanLeaderboard(board_).players.value().size(), 8u);
  // Three rounds with one match in each copy. Either one has to take in the other's count before
  // adding its own; otherwise matches would be lost.
  EXPECT_EQ(database_.EnsureLanPlayer(kOpponent, "").games, 6u);
}

TEST_F(PlayerRecordsTest, TakesInOnlySoManyPlayersByHearsay) {
  constexpr size_t kMost = LanDatabase::kMostPlayersByHearsay;
  std::vector<LanPlayerRecord> cards;
  // Ten cards more than there is room for.
  for (uint64_t xuid = 1; xuid <= kMost + 10; ++xuid) cards.push_back({.xuid = xuid});
  // The host comes after the cards and finds no place left either.
  database_.TakeInSearch(cards, {{.xuid = 0xA0000}});
  EXPECT_THAT(log_.lines(), Contains(HasSubstr("[LANBOARD] Saved")).Times(1));

  // Whoever has played here is known from then on, and may send a card.
  constexpr uint64_t kOpponent = 0xB0000;
  // Whoever plays gets in although the list is full, and so does the local player, who was not in
  // it yet. That makes the 2 on top of the limit below.
  database_.ApplyMatchToLanDatabase({.remote_xuids = {kOpponent}});
  // The opponent is known by now and passes HasRoomFor, and version 9 is above what a single match
  // gives.
  database_.TakeInSearch({{.xuid = kOpponent, .gamertag = "best", .record_version = 9, .wins = 1}},
                         {});
  const std::vector<LanPlayerRecord> players = ReadLanLeaderboard(board_).players.value();
  EXPECT_EQ(players.size(), kMost + 2);
  // Nobody has any points, so the one win puts this player on top.
  EXPECT_EQ(players.front().gamertag, "best");
}

// Two who play only each other count the same matches, so neither card is ever the newer one.
TEST_F(PlayerRecordsTest, LearnsTheNamesOfPlayersWhomItMetWithoutOne) {
  // The host and the opponent are new and get names made up from their XUIDs, while player 3 below
  // starts with an empty one.
  database_.ApplyMatchToLanDatabase({.host_xuid = 1, .remote_xuids = {2}});
  database_.EnsureLanPlayer(3, "");
  database_.EnsureLanPlayer(4, "known");
  // The empty name is ignored, "first" fills the gaps, and "second" comes too late because
  // everybody has a name by then. Player 4 had one from the start.
  for (const char* name : {"", "first", "second"}) {
    std::vector<LanPlayerRecord> cards;
    for (uint64_t xuid = 1; xuid <= 4; ++xuid) cards.push_back({.xuid = xuid, .gamertag = name});
    database_.TakeInSearch(cards, {});
  }
  std::map<uint64_t, std::pair<std::string, uint64_t>> players;
  const LanLeaderboard board = ReadLanLeaderboard(board_);
  for (const LanPlayerRecord& player : board.players.value()) {
    players[player.xuid] = {player.gamertag, player.games};
  }
  using Player = decltype(players)::value_type;
  // The games stay as they were counted here: only the names are taken from the cards, whose
  // version is not higher.
  EXPECT_THAT(players, ::testing::ElementsAre(Player{1, {"first", 1}}, Player{2, {"first", 1}},
                                              Player{3, {"first", 0}}, Player{4, {"known", 0}},
                                              Player{kXuid, {"User", 1}}));
}

// Swaps a few bytes of good files for characters that mean something in TOML or are not valid
// UTF-8. What comes out is not foreseen in detail; it must not crash and has to stay within the
// bounds checked here.
TEST_F(PlayerRecordsTest, SurvivesDamagedFiles) {
  std::mt19937 random(1);
  const auto damage = [&](std::string_view whole) {
    constexpr std::string_view kNoise = "[]{}\"'.,=#\\\n-0e\xFF";
    std::string text(whole);
    // Counts down to 0 inclusive, so one to three bytes are replaced, perhaps the same one twice.
    for (int i = random() % 3; i >= 0; --i) {
      text[random() % text.size()] = kNoise[random() % kNoise.size()];
    }
    return text;
  };
  // Counts down and stops before 0, so each round has a valid XUID and a store of its own.
  for (int xuid = testing::Rounds(200, 20'000); xuid != 0; --xuid) {
    Write(AchievementStorePath(title_.state(), xuid, title_.kTitleId), damage(kStore));
    // The entries for achievement 3 have the times 4 and 1. A minus sign that lands in front of
    // the 4 must not come back as a huge unsigned time.
    ASSERT_LE(UnlockTime(3, xuid), 4u);
    remove_all(title_.user_data() / "achievements");  // a crowded folder is slow to search
    Write(board_, damage(kBoard));
    const LanLeaderboard board = ReadLanLeaderboard(board_);
    // A list of players and an error never come together: a file is either read or reported.
    ASSERT_TRUE(!board.players || board.error.empty());
  }
}

}  // namespace
}  // namespace orvane::kernel::xam
