// Two copies of the sample, each on a machine of its own, find each other and play.
#include <gmock/gmock.h>

#include <regex>

#include "testing/long_tests.h"
#include "testing/program_copy.h"
#include "testing/second_host.h"
#include "user/x11/testing/test_desktop.h"

namespace sample {
namespace {

using namespace orvane::testing;  // NOLINT: the test is made of these
using ::testing::AnyOf;
using ::testing::HasSubstr;
using ::testing::Not;

// Gives the first group in brackets at the first place where the pattern matches, or "(none)"
// where it matches nowhere. The result goes into further expected texts, so a missing number shows
// in their failure messages.
std::string Capture(const std::string& text, const char* pattern) {
  std::smatch match;
  return std::regex_search(text, match, std::regex(pattern)) ? match.str(1) : "(none)";
}

// Each makes itself a profile at its first start.
struct Player {
  // The role is an empty file, game/host or game/join. The member initializer has made the copy
  // before this body runs, and the file has to be there before Start.
  explicit Player(const std::string& role) { WriteText(program / ("game/" + role), ""); }

  // Waits for the end and then collects the texts that xuid() and points() search, so those mean
  // something only afterwards. An ASSERT leaves just this function, which is why the callers wrap
  // it in ASSERT_NO_FATAL_FAILURE.
  void Finish() {
    ASSERT_EQ(program.Wait(), 0);
    log = program.Log();
    ASSERT_THAT(log, HasSubstr("The game ended with code 100\n"));
    EXPECT_THAT(log, Not(HasSubstr("[error]")));
    for (const auto& file : std::filesystem::directory_iterator(program / "replays/local")) {
      // The exchange gives what was stored before: "" for the first file, the first record for a
      // second one, which then fails.
      EXPECT_EQ(std::exchange(record, ReadText(file.path())), "") << "a second record";
    }
    leaderboard = ReadText(program / "network/veyra_lan_leaderboard.toml");
  }
  std::string xuid() const { return Capture(record, R"(local_xuid = .(\w{16}))"); }
  std::string points() const { return Capture(log, R"(the match ended (\d+) to)"); }

  ProgramCopy program{VEYRA_PROGRAM};
  std::string log, record, leaderboard;
};

TEST(Match, IsPlayedBetweenTwoMachines) {
  if (!IsInOwnNetwork()) return;
  const SecondHost other;
  Player host("host"), guest("join");
  host.program.Start();
  guest.program.Start({.environment = other.Enter("")});
  ASSERT_NO_FATAL_FAILURE(guest.Finish());
  ASSERT_NO_FATAL_FAILURE(host.Finish());

  EXPECT_THAT(guest.log, HasSubstr("the host at 0A090001 says 44494345"));
  EXPECT_THAT(guest.log, HasSubstr("the stream began with a packet of 24 bytes"));
  // A log names its own player's points first. If the guest ended 30 to 42, the host's own log has
  // to begin with 42, so this line checks that both counted alike.
  EXPECT_THAT(guest.log, HasSubstr("ended " + guest.points() + " to " + host.points()));
  EXPECT_NE(host.xuid(), guest.xuid());
  for (const Player* keeper : {&host, &guest}) {
    for (const Player* player : {&host, &guest}) {
      EXPECT_THAT(keeper->record, HasSubstr(player->xuid()));
      EXPECT_THAT(keeper->leaderboard, HasSubstr(player->xuid()));
      EXPECT_THAT(keeper->leaderboard, HasSubstr("battle_points = " + player->points()));
    }
  }
  // The host never searched, so it has not heard the other's name.
  EXPECT_THAT(host.leaderboard, HasSubstr("Player_" + guest.xuid().substr(8)));
}

// The guest is one of the test's own: it says who it is, and no more.
TEST(Match, EndsWhenTheOtherPlayerLeavesOrFallsSilent) {
  if (!IsInOwnNetwork()) return;
  const SecondHost other;
  // Without the name, bash ends after reading 24 bytes, which closes the connection: the player
  // leaves. With it, the cat in the background keeps descriptor 3 open and sends nothing: the
  // player falls silent.
  for (const bool says_its_name : {false, true}) {
    SCOPED_TRACE(says_its_name);
    Player host("host");
    host.program.Start();
    // The guest tries to connect just once, so the host has to be listening before it starts.
    ASSERT_TRUE(host.program.AwaitLog("hosting a game of dice")) << host.program.Errors();
    const std::string guest = other.Enter(
        "bash -c 'exec 3<>/dev/tcp/10.9.0.1/3074; head -c 24 <&3; " +
        std::string(says_its_name ? "printf AllowMe! >&3; cat <&3 &" : "") + "' >/dev/null");
    ASSERT_EQ(std::system(guest.c_str()), 0);
    ASSERT_EQ(host.program.Wait(), 0);
    EXPECT_THAT(host.program.Log(), HasSubstr("nothing comes from the other player any more"));
    EXPECT_THAT(host.program.Log(), HasSubstr("The game ended with code 12\n"));
  }
}

// One waits for a connection, the other searches.
TEST(Match, WhoWaitsInVainCanCloseTheWindow) {
  if (!RequireNetworkNamespaces()) return;
  const compat::TestDesktop desktop;
  for (const auto& [role, sign] : {std::pair("host", "hosting a game of dice"),
                                   std::pair("join", "found 0 compatible peer lobbies")}) {
    Player player(role);
    for (int round = 0; round < Rounds(1, 100); ++round) {
      player.program.Start({.entry = Entry::kSeen, .environment = InNewNetwork(kOneAdapter)});
      // The window is closed only after the sign, when the program is known to be waiting and no
      // longer starting.
      ASSERT_TRUE(player.program.AwaitLog(sign)) << player.program.Errors();
      desktop.Close(desktop.AwaitWindow("veyra"));
      ASSERT_EQ(player.program.Wait(), 0) << role;
      EXPECT_THAT(player.program.Log(), HasSubstr("discovery listening on 10.9.0.1"));
    }
  }
}

TEST(Match, WithoutARoleTheNetworkIsLeftAlone) {
  if (!RequireNetworkNamespaces()) return;
  // A bare ProgramCopy, not a Player, so no role file is written.
  ProgramCopy program(VEYRA_PROGRAM);
  ASSERT_EQ(program.Run({.environment = InNewNetwork(kOneAdapter)}), 0);
  EXPECT_THAT(program.Log(), HasSubstr("The game ended with code 100\n"));
  EXPECT_THAT(program.Log(), Not(AnyOf(HasSubstr("System-link"), HasSubstr("NetDll_"))));
}

}  // namespace
}  // namespace sample
