/*
 * Checks the leaderboard pages that a game gets from XamUserCreateStatsEnumerator, by calling the
 * exports and following the guest addresses in the tree. A test first fills the leaderboard,
 * either with a file written by WriteBoard or by playing a match through messages. Read then
 * creates, enumerates and closes an enumerator and returns the first view, so what the tests look
 * at has already been retired. The numeric offsets are those of the view, row and column records.
 */
#include <orvane/kernel/xam/apps.h>
#include <orvane/kernel/xam/lan_leaderboard.h>

#include <random>

#include "kernel/xam/net/testing/loopback_link.h"
#include "kernel/xam/testing/xam_test.h"

namespace orvane::testing {
namespace {

struct Player {
  uint64_t xuid;
  std::string name;
  int64_t points = 0, wins = 0, games = 0;

  // Ascending order of these texts is the order of the leaderboard.
  std::string SortKey() const {
    // Each number is turned round so that the larger sorts first, and padded to 20 digits so that
    // text order is numeric order. Wins count as unsigned: -1 becomes 0 and leads, then 1, then 0,
    // which becomes 2^64 - 1. Adding 2^40 keeps the first number positive for points of
    // 5,000,000,000.
    return fmt::format("{:020} {:020} {:020} {}", (int64_t{1} << 40) - points, ~uint64_t(wins),
                       ~uint64_t(games), name);
  }
  std::string Toml() const {
    return fmt::format(
        "[[players]]\nxuid='{:X}'\ngamertag='{}'\nbattle_points={}\nwins={}\ngames={}\n", xuid,
        name, points, wins, games);
  }
};

struct XamStats : XamTest {
  void WriteBoard(const std::string& text) {
    const auto path = kernel::xam::LanLeaderboardPath(title_.state());
    std::filesystem::create_directories(path.parent_path());
    WriteText(path, text);
  }
  // The first view. The enumerator is closed, as games do before they look.
  GuestPlace Read(uint64_t pivot, uint32_t rows, uint32_t spec_count = 1) {
    const GuestBlock out, root;
    EXPECT_EQ(Call(__imp__XamUserCreateStatsEnumerator, 0, 0, pivot, rows, spec_count, specs_, out,
                   out.At(4)),
              0u);
    EXPECT_EQ(Call(__imp__XamEnumerate, out.Word(4), 0, root), 0u);
    EXPECT_EQ(root.Word(), spec_count);
    Close(out.Word(4));
    size_ = out.Word();
    return root.Follow(4);
  }
  static int32_t Column(GuestPlace row, uint32_t index) {
    // A row keeps the address of its columns at 44. Each column takes 24 bytes, with the value 16
    // bytes in, so column 1 is read at 40.
    return static_cast<int32_t>(row.Follow(44).Word(24 * index + 16));
  }

  const GuestBlock specs_{3, 3, 0x00010002, 0x00040000};  // points, wins and games
  uint32_t size_ = 0;
};

TEST_F(XamStats, ShowsWhatAMatchWrote) {
  constexpr uint32_t kSession = 0x1000, kPeer = 0xC1, kInt32 = 1 << 24;
  const kernel::xam::LoopbackLink link;
  kernel::xam::apps::RegisterApps(&title_.state());
  const auto send = [](uint32_t message, std::initializer_list<uint32_t> block) {
    EXPECT_EQ(Call(__imp__XMsgInProcessCall, 0xFB, message, GuestBlock(block), 0), 0u);
  };
  const GuestBlock totals{1, 0, kInt32, 0, 120, 0, 2, 0, kInt32, 0, 4, 0}, view{3, 2, totals};
  send(0xB0010, {kSession, 1, 2});               // create
  send(0xB0025, {kSession, 0, kPeer, 1, view});  // write statistics
  send(0xB0015, {kSession});                     // end

  const GuestPlace page = Read(0, 10);
  ASSERT_EQ(page.Word(8), 2u);
  const GuestPlace best = page.Follow(12), local = best.At(48);
  EXPECT_EQ(best.At(24).Text(), "Player_000000C1");
  // The totals sent hold only 120 and 4. The third value, one game, comes from the match itself,
  // and the local user gets it without any statistics sent.
  EXPECT_THAT((std::array{Column(best, 0), Column(best, 1), Column(best, 2)}),
              ElementsAre(120, 4, 1));
  EXPECT_EQ(local.Long(), xuid());
  EXPECT_EQ(Column(local, 2), 1);
}

TEST_F(XamStats, PagesEqualAnIndependentSort) {
  std::mt19937 random(111);
  const auto pick = [&](size_t count) { return static_cast<int64_t>(random() % count); };
  for (int round = 0; round < Rounds(150, 3000); ++round) {
    SCOPED_TRACE(round);
    std::vector<Player> players = {{xuid(), "User"}};
    std::string text;
    for (int64_t i = pick(25); i > 0; --i) {
      // The few possible values make ties common, and the number in the name makes the last sort
      // key unique. Points of 5,000,000,000 either way do not fit a 32-bit column.
      players.push_back({uint64_t(1000 + i), fmt::format("{}{}", char('A' + pick(26)), i),
                         (pick(3) - 1) * 5'000'000'000, pick(3) - 1, pick(3)});
      text += players.back().Toml();
    }
    WriteBoard(text);
    std::ranges::sort(players, {}, &Player::SortKey);

    const int64_t total = std::ssize(players), rows = 1 + pick(12), place = pick(total + 3);
    const bool is_around_player = place < total && pick(2);
    // Around a player the page is centred: 4 rows at place 5 begin at index 4. Otherwise the pivot
    // is a rank counted from 1, so 3 begins at index 2, and 0 and 1 both begin at the top.
    const int64_t first = std::max<int64_t>(0, place - (is_around_player ? (rows - 1) / 2 : 1));
    // A rank past the end gives an empty page: with 5 players and place 7, first is 6 and the
    // difference of -1 becomes 0.
    const int64_t count = std::clamp<int64_t>(total - first, 0, rows);
    const GuestPlace view = Read(is_around_player ? players[place].xuid : place, rows);
    ASSERT_THAT(view.Words(3), ElementsAre(3, total, count));
    ASSERT_EQ(view.Word(12) == 0, count == 0);
    // 8 for the root and 16 for the view, then 48 + 3 * 24 for each row, without padding.
    ASSERT_EQ(size_, 24 + 120 * count);
    for (int64_t i = 0; i < count; ++i) {
      const Player& player = players[first + i];
      const GuestPlace row = view.Follow(12).At(48 * i);
      ASSERT_EQ(std::tuple(row.Long(), row.Word(8), int64_t(row.Long(16)), row.At(24).Text(),
                           row.Word(40)),
                std::tuple(player.xuid, first + i + 1, player.points, player.name, 3u));
      ASSERT_EQ(std::tuple(Column(row, 0), Column(row, 1), Column(row, 2)),
                std::tuple(std::clamp<int64_t>(player.points, INT32_MIN, INT32_MAX), player.wins,
                           player.games));
      ASSERT_THAT(row.Follow(44).At(48).Words(3), ElementsAre(4 << 16, 0, 1 << 24));
      ASSERT_EQ(row.Word(44) % 32, 0u);
    }
  }
}

TEST_F(XamStats, ReadsWhatWasWrittenByHand) {
  // The entries with a malformed id or none are dropped. The last one is expected to count as
  // player AB too, so that with the local user there are two rows.
  WriteBoard(R"(players = [
    {xuid = "0x00AB"}, {xuid = "12zz"}, {gamertag = "Nobody"},
    {xuid = "F00000000000000ab", battle_points = 1, wins = 5, games = 6, raw_stats = {300000002 = "-7", 300000004 = "12abc", 9900000001 = "42"}}])");
  specs_.At(136).Put({0x99, 2, 0x00010002});
  const GuestPlace views = Read(0, 10, 2), row = views.Follow(12);
  EXPECT_EQ(views.Word(4), 2u);
  EXPECT_EQ(row.Long(), 0xABu);
  EXPECT_EQ(row.At(24).Text(), "Unknown");
  // A raw value wins over the plain field: -7 replaces the 5 wins, and the unreadable "12abc"
  // gives 0, not the 6 games. The key is the view followed by eight digits for the column.
  EXPECT_EQ(std::tuple(Column(row, 1), Column(row, 2)), std::tuple(-7, 0));
  EXPECT_EQ(std::tuple(Column(views.Follow(28), 0), Column(views.Follow(28), 1)),
            std::tuple(42, 0));

  // A file that cannot be parsed is logged as an error, and the page still shows the local user.
  WriteBoard("players = [{xuid = ");
  const CapturedLog log(log::krnl_category(), LogLevel::kError);
  const GuestPlace view = Read(0, 10);
  EXPECT_EQ(view.Word(4), 1u);
  EXPECT_EQ(view.Follow(12).Long(), xuid());
  EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("[LEADERBOARD] Could not read")));
}

TEST_F(XamStats, OldTreesAreFreedButNotThoseOfOpenEnumerators) {
  std::string text;
  for (uint64_t i = 1; i <= 100; ++i) text += Player{i, "P"}.Toml();
  WriteBoard(text);
  // The count of 999 is cut to 64, so the rows take 4,800 bytes and their columns 100 * 1,536,
  // which fills 38.7 pages of 4,096 bytes.
  specs_.Put({3, 999});  // 64 columns: 39 pages for a tree
  const GuestBlock kept, root;
  Call(__imp__XamUserCreateStatsEnumerator, 0, 0, 0, 100, 1, specs_, root, kept);

  const CapturedLog quiet(log::krnl_category(), LogLevel::kError);
  const uint32_t free_pages = FreePages();
  for (int i = 0; i < Rounds(300, 20'000); ++i) Read(2, 100);
  // Whole trees are kept up to 8,192 pages: 210 trees of 39 pages, or 8,190. Both round counts
  // exceed 210, so older trees must have been freed.
  EXPECT_EQ(free_pages - FreePages(), 8192u / 39 * 39);
  OnThread(&title_.state(), [&] {
    Call(__imp__XamEnumerate, kept.Word(), 0, root);
    EXPECT_EQ(root.Follow(4).Follow(12).Word(8), 1u);  // the rank, which is 2 in all others
  });
}

}  // namespace
}  // namespace orvane::testing
