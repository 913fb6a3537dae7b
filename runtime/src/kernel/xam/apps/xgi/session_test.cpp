/*
 * Sends the game's messages to the session handlers and checks what comes back: result codes,
 * structures in guest memory, and the lobbies and cards that the discovery service holds. Several
 * tests start from HostWithPeer, and two leave data for ModelAgrees to judge. The last one sends
 * random messages from four threads and compares each thread's own session with a SessionModel
 * after each message to it.
 */
#include <gmock/gmock.h>
#include <orvane/core/cvar.h>
#include <orvane/kernel/xam/lan_leaderboard.h>

#include <random>

#include "kernel/xam/apps/testing/apps_test.h"
#include "kernel/xam/net/testing/sample_lobby.h"
#include "lobbies.h"
#include "testing/long_tests.h"

namespace orvane::kernel::xam::apps {
namespace {

using Discovery = SystemLinkDiscoveryService;
constexpr uint32_t kHandle = 0xABCD;
// Stands in the details where a player has no user index on this machine, and in a migration for a
// host elsewhere.
constexpr uint32_t kNobody = 0xFFFFFFFF;
constexpr uint64_t kPeerXuid = 0xE000000012345678;

class SessionTest : public AppsTest {
 protected:
  // Gives user 0 one of two public places and the peer the one private place, so one public place
  // stays open. A failed ASSERT here leaves just this helper; the test itself goes on.
  void HostWithPeer() {
    ASSERT_EQ(Send(kCreate, {kHandle, 1, 2, 1, 0, 0, 0}), 0u);
    ASSERT_EQ(Send(kJoin, {kHandle, 1, 0, Put({0}), 0}), 0u);
    ASSERT_EQ(Send(kJoin, {kHandle, 1, peer_, 0, Put({1})}), 0u);
  }

  const uint32_t peer_ = Put({High(kPeerXuid), Low(kPeerXuid)});
};

TEST_F(SessionTest, DerivesIdsAndKeysAsTheModelDoes) {
  std::string observed;
  const uint32_t info = Put(), nonce = Put();
  // Covers 31 handles, 0x30001000 to 0x3001F000. Each step also moves the clock on, and both the
  // handle and the time enter the nonce.
  for (uint32_t handle = 0x30001000; handle < 0x30020000; handle += 0x1000) {
    link_.Advance(std::chrono::nanoseconds(handle));
    Send(kCreate, {handle, 1, 0, 0, 0, info, nonce});
    // The card of handle 0x30001000 is found under 0xB0001000, apart from the lobby under the
    // handle itself.
    const SystemLinkLobby card = Discovery::GetPublished().at(handle + 0x80000000);
    observed += fmt::format("{}, {}, 0x{}, '{}', '{}', '{}'\n", handle, link_.Now().count(),
                            Hex(nonce, 8), Hex(info, 60), FormatHexBytes(card.session_id),
                            FormatHexBytes(card.key_exchange_key));
    Send(kDelete, {handle, 0, 0, 0});
  }
  EXPECT_TRUE(Discovery::GetPublished().empty());
  testing::WriteText(folder_ / "observed", observed);
  EXPECT_TRUE(ModelAgrees("ids"));
}

TEST_F(SessionTest, AdvertisesItsUsersContextsAndProperties) {
  // The 99 must be overwritten, by 5 for user 0 and by 0 for user 1, who has set another context.
  const uint32_t value = Put({0x01020304, 0x05060708, 9}), context = Put({0x10, 99});
  Send(kSetContext, {0, 0, 0, 0, 0x10, 5});
  Send(kSetContext, {1, 0, 0, 0, 0x11, 6});
  Send(kSetProperty, {0, 0, 0, 0, 0x60000001, 12, value});
  Send(kSetProperty, {0, 0, 0, 0, 0x10000031, 4, value});  // where the name goes
  Send(kGetContext, {0, 0, 0, 0, context});
  EXPECT_EQ(WordAt(context + 4), 5u);
  Send(kGetContext, {1, 0, 0, 0, context});
  EXPECT_EQ(WordAt(context + 4), 0u);

  HostWithPeer();
  SystemLinkNotifyGamePort(3074);
  // An accepted peer must not change the advertised port, which stays 3074 below.
  SystemLinkNotifyAcceptedPeer(3075);
  SystemLinkLobby lobby = Discovery::GetPublished().at(kHandle);
  EXPECT_EQ(lobby.game_port, 3074);
  EXPECT_EQ(lobby.open_public_slots, 1u);
  EXPECT_EQ(lobby.contexts, (std::vector<SystemLinkContext>{{0x10, 5}}));
  using Property = SystemLinkProperty;
  ASSERT_EQ(lobby.properties.size(), 11u);
  EXPECT_EQ(lobby.properties[0], (Property{0x10000013, 1, 4, {'U', 's', 'e', 'r'}}));
  EXPECT_EQ(lobby.properties[1], (Property{0x10000031, 1, 4}));
  EXPECT_EQ(FormatHexBytes(lobby.properties[8].data), "B13EBABEBABEBABE");
  // Twelve bytes were given, but the third word, 9, is not advertised: eight bytes remain.
  EXPECT_EQ(lobby.properties[9], (Property{0x60000001, 6, 8, {1, 2, 3, 4, 5, 6, 7, 8}}));

  EXPECT_EQ(Send(kStart, {kHandle, 0, 0, 0}), 0u);
  lobby = Discovery::GetPublished().at(kHandle);
  // A public place is still free, yet a running match advertises none.
  EXPECT_EQ(lobby.open_public_slots, 0u);
  // The 3 is SessionPhase::kInGame in big-endian order.
  EXPECT_EQ(lobby.properties[10], (Property{0x7F470020, 1, 4, {0, 0, 0, 3}}));
}

TEST_F(SessionTest, ListsItsMembersWithTheHostFirst) {
  HostWithPeer();
  // Two members need 128 + 2 * 16 = 160 bytes, so 159 is one short, and the call must write the
  // right size back.
  const uint32_t size = Put({159}), out = Put();
  EXPECT_EQ(Send(kGetDetails, {kHandle, size, out}), 0xC0000023u);
  EXPECT_EQ(WordAt(size), 160u);
  EXPECT_EQ(Send(kGetDetails, {kHandle, size, out}), 0u);
  // The word at 124 points to the list behind it. Each member has four words: the XUID in two, the
  // user index, and 1 for a private place.
  EXPECT_EQ(Get(out + 124, 9), (Words{out + 128, High(kLocalXuid), Low(kLocalXuid), 0, 0,
                                      High(kPeerXuid), Low(kPeerXuid), kNobody, 1}));
  const Words nonce = Get(out + 48, 2);

  EXPECT_EQ(Send(kMigrate, {kHandle, 0, kNobody}), kFailure);
  // kNobody hands the session to the peer, who then leads the list.
  EXPECT_EQ(Send(kMigrate, {kHandle, Put(), kNobody}), 0u);
  Send(kGetDetails, {kHandle, size, out});
  EXPECT_EQ(WordAt(out + 128), High(kPeerXuid));
  EXPECT_EQ(Hex(out + 116, 8), Hex(out + 56, 8));

  // The nonce 1 is refused. Zero passes that check, so the next call fails for its size, 3591
  // being one byte short.
  EXPECT_EQ(Send(kArbitrate, {kHandle, 0, 0, 1, 0, 0, 0}), kInvalidArgument);
  EXPECT_EQ(Send(kArbitrate, {kHandle, 0, 0, 0, 0, 3591, out}), 122u);
  EXPECT_EQ(Send(kArbitrate, {kHandle, 0, nonce[0], nonce[1], 0, 3592, out}), 0u);
  EXPECT_EQ(Get(out, 5), (Words{nonce[0], nonce[1], 2, 0, 0}));
}

// Or else they take the places of friends who are on their way.
TEST_F(SessionTest, PlayersWhoJoinOrLeaveTwiceCountOnce) {
  ASSERT_EQ(Send(kCreate, {kHandle, 1, 4, 0, 0, 0, 0}), 0u);
  const uint32_t other = Put({1});
  const auto filled = [] { return Discovery::GetPublished().at(kHandle).filled_public_slots; };
  for (const uint32_t user : {Put({0}), other, other}) Send(kJoin, {kHandle, 1, 0, user, 0});
  for (int i = 0; i < 2; ++i) Send(kJoin, {kHandle, 1, peer_, 0, 0});
  EXPECT_EQ(filled(), 3u);
  // The second time user 1 leaves, one name and one local place remain, so RemoveLocalMembers
  // knows that this user is gone already.
  for (int i = 0; i < 2; ++i) Send(kLeave, {kHandle, 1, 0, other, 0});
  for (int i = 0; i < 2; ++i) Send(kLeave, {kHandle, 1, peer_, 0, 0});
  EXPECT_EQ(filled(), 1u);
}

// A game may name its players when they join, and only count them when they leave.
TEST_F(SessionTest, PlayersWhoAreNotAlwaysNamedComeAndGo) {
  ASSERT_EQ(Send(kCreate, {kHandle, 1, 4, 0, 0, 0, 0}), 0u);
  const uint32_t user = Put({0});
  // The first round leaves unnamed. The second works only if that also forgot the name, or its
  // join would be taken for a repeat. The third frees a place that has no name.
  for (const auto& [joining, leaving] : {std::pair(user, 0u), {user, user}, {0u, user}}) {
    for (const Xgi message : {kJoin, kLeave}) {
      Send(message, {kHandle, 1, 0, message == kJoin ? joining : leaving, 0});
      EXPECT_EQ(Discovery::GetPublished().at(kHandle).filled_public_slots, message == kJoin);
    }
  }
}

TEST_F(SessionTest, WhoLeavesARoomOfThreeHasNoPartInTheMatch) {
  constexpr uint32_t kStays = 0xB1, kLeaves = 0xC1;
  ASSERT_EQ(Send(kCreate, {kHandle, 1, 8, 0, 0, 0, 0}), 0u);
  ASSERT_EQ(Send(kJoin, {kHandle, 1, 0, Put({0}), 0}), 0u);
  for (const uint32_t xuid : {kStays, kLeaves}) {
    ASSERT_EQ(Send(kJoin, {kHandle, 1, Put({0, xuid}), 0, 0}), 0u);
  }
  ASSERT_EQ(Send(kLeave, {kHandle, 1, Put({0, kLeaves}), 0, 0}), 0u);
  const uint32_t out = Put();
  EXPECT_EQ(Send(kGetDetails, {kHandle, Put({160}), out}), 0u);
  EXPECT_EQ(Get(out + 128, 6), (Words{High(kLocalXuid), Low(kLocalXuid), 0, 0, 0, kStays}));

  Send(kStart, {kHandle, 0, 0, 0});
  Send(kEnd, {kHandle, 0, 0, 0});
  std::vector<uint64_t> players;
  const LanLeaderboard board = ReadLanLeaderboard(LanLeaderboardPath(title_.state()));
  for (const LanPlayerRecord& player : board.players.value()) players.push_back(player.xuid);
  EXPECT_THAT(players, ::testing::UnorderedElementsAre(kLocalXuid, kStays));
}

TEST_F(SessionTest, AGuestFindsItsHostOnceAlsoAfterAnotherSearch) {
  constexpr uint32_t kHost = 0xA1, kOther = 0xB1;
  SystemLinkLobby lobby = SampleLobby(5);
  lobby.title_id = title_.kTitleId;
  lobby.host_xuid = kHost;
  link_.Advertise(lobby);
  const uint32_t info = Put({0, 5}), out = Put();
  // Replaces the remembered search results with an empty list, so the create below has to ask the
  // discovery service for lobby 5.
  ASSERT_EQ(Send(kSearchById, {0, 1, Put({0, 6}), 100, out}), 0u);  // finds none

  ASSERT_EQ(Send(kCreate, {kHandle, 0, 8, 0, 0, info, 0}), 0u);
  EXPECT_EQ(WordAt(info + 8), 0x7F000003u);
  ASSERT_EQ(Send(kJoin, {kHandle, 1, 0, Put({0}), 0}), 0u);
  // The host is named again but has held a place since the create, so with kOther and the local
  // user the count is 3.
  ASSERT_EQ(Send(kJoin, {kHandle, 2, Put({0, kOther, 0, kHost}), 0, 0}), 0u);
  EXPECT_EQ(Send(kGetDetails, {kHandle, Put({176}), out}), 0u);
  EXPECT_EQ(WordAt(out + 32), 3u);
  // On a guest's machine the host comes first, then the other remote player, then the local one.
  EXPECT_EQ(Get(out + 128, 10), (Words{0, kHost, kNobody, 0, 0, kOther, kNobody, 0,
                                       High(kLocalXuid), Low(kLocalXuid)}));
}

TEST_F(SessionTest, ANewHostAdvertisesItsOwnGamePort) {
  constexpr uint32_t kPeersPort = 3000;
  const uint32_t info = Put({1, 2, 0x7F000003, 0x7F000003, kPeersPort << 16});
  const struct {
    int line;
    // Zero stands for a game that does not listen yet; the port of the joined session then stays.
    uint16_t own_port;
    uint16_t expected;
  } kCases[] = {{__LINE__, 3074, 3074}, {__LINE__, 0, kPeersPort}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.line);
    // In the second round this replaces a session that has become hosted. Insert withdraws its old
    // lobby, so the port read below comes from a new one.
    ASSERT_EQ(Send(kCreate, {kHandle, 0, 2, 0, 0, info, 0}), 0u);
    Discovery::UpdateGamePort(c.own_port);
    const uint32_t out = Put();
    ASSERT_EQ(Send(kMigrate, {kHandle, out, 0}), 0u);
    EXPECT_EQ(Discovery::GetPublished().at(kHandle).game_port, c.expected);
    EXPECT_EQ(WordAt(out + 16) >> 16, c.expected);
  }

  // One that hosts already keeps the port of its latest listener.
  SystemLinkNotifyGamePort(3075);
  Discovery::UpdateGamePort(3074);
  ASSERT_EQ(Send(kMigrate, {kHandle, Put(), 0}), 0u);
  EXPECT_EQ(Discovery::GetPublished().at(kHandle).game_port, 3075);
}

TEST_F(SessionTest, LeavesFilesThatAnotherParserReads) {
  link_.Advertise(MakeProfileCard(title_.kTitleId, {},
                                  {.xuid = 0xC1,
                                   .gamertag = "a\n'''b\xFF\"\\\u00E4\x7F",
                                   .record_version = 4,
                                   .wins = 9,
                                   .battle_points = -3}));
  Send(kSearch, {0, 0, 1});
  HostWithPeer();
  Send(kStart, {kHandle, 0, 0, 0});
  const uint32_t zeros = Put();
  const uint32_t stats[][4] = {{1, 1, 120, 0},        {2, 3, 0x401C0000, 0}, {3, 2, ~0u, -5u},
                               {5, 5, 0x3DCCCCCD, 0}, {7, 4, 600, zeros},    {8, 6, 600, zeros},
                               {9, 0, ~0u, 0},        {10, 7, ~0u, ~0u},     {11, 9, 1, 2}};
  Words records;
  for (const auto& [id, type, high, low] : stats) {
    records.insert(records.end(), {id, 0, type << 24, 0, high, low});
  }
  // The 9 has to equal the number of rows above.
  Send(kWriteStats, {kHandle, High(kLocalXuid), Low(kLocalXuid), 1, Put({3, 9, Put(records)})});
  Send(kWriteStats, {kHandle, 0, 0, 0, 0});
  Send(kFlushStats, {kHandle, 0, 0, 0, 0});
  Send(kEnd, {kHandle, 0, 0, 0});
  // Read before the delete, which withdraws the card.
  EXPECT_EQ(ParseProfileCard(Discovery::GetPublished().at(ProfileCardKey(kHandle))).games, 2u);
  Send(kDelete, {kHandle, 0, 0, 0});
  EXPECT_EQ(Send(kWriteAchievements, {2, 0}), kInvalidArgument);
  EXPECT_EQ(Send(kWriteAchievements, {3, Put({0, 2, 0, 9, 0, 1})}), 0u);
  EXPECT_TRUE(ModelAgrees("files"));
}

// Peers keep one card of each player: the one that they heard last.
TEST_F(SessionTest, EveryCardHasThePlayersLatestRecord) {
  constexpr uint32_t kOther = kHandle + 1;
  // This session's card is published before the match, and the end of the match in the other
  // session must renew it.
  ASSERT_EQ(Send(kCreate, {kOther, 1, 2, 0, 0, 0, 0}), 0u);
  HostWithPeer();
  Send(kStart, {kHandle, 0, 0, 0});
  Send(kEnd, {kHandle, 0, 0, 0});
  for (const uint32_t handle : {kHandle, kOther}) {
    const auto card = Discovery::GetPublished().at(ProfileCardKey(handle));
    EXPECT_EQ(ParseProfileCard(card).games, 1u);
  }
}

TEST_F(SessionTest, CountsNoMatchWhileAutosaveIsOff) {
  static cvar::Scalar<bool> autosave(false);
  const auto variable = cvar::Define("veyra_replay_autosave", "Test", "", autosave);
  HostWithPeer();
  Send(kStart, {kHandle, 0, 0, 0});
  Send(kEnd, {kHandle, 0, 0, 0});
  EXPECT_FALSE(exists(folder_ / "replays"));
  EXPECT_EQ(ReadLanLeaderboard(LanLeaderboardPath(title_.state())).players->at(0).games, 0u);
}

// Places are indexed by whether they are private. Remote players keep theirs, of local ones only
// the number is known.
struct SessionModel {
  uint32_t Taken(bool is_private) const {
    const auto has_such = [&](const auto& player) { return player.second == is_private; };
    return locals[is_private] + static_cast<uint32_t>(std::ranges::count_if(remotes, has_such));
  }
  uint32_t Members() const { return Taken(false) + Taken(true); }
  void Join(bool remote, uint32_t player, bool wants_private) {
    // Like FindRoom: a private wish falls back to a public place.
    const bool kind = wants_private && Taken(true) < slots[true];
    if (Taken(kind) >= slots[kind]) return;
    if (remote) return void(remotes.try_emplace(player, kind));
    if (users.insert(player).second) ++locals[kind];
  }
  void Leave(bool remote, uint32_t player, bool is_private) {
    if (remote) return void(remotes.erase(player));
    if (users.erase(player) == 0) return;
    // Tries the kind that the flag names, then public, then private, which is the same choice as
    // in RemoveLocalMembers.
    for (const bool kind : {is_private, false, true}) {
      if (locals[kind] != 0) return void(--locals[kind]);
    }
  }

  bool exists = false, hosted = false, started = false;
  uint32_t slots[2]{}, locals[2]{};
  std::map<uint32_t, bool> remotes;
  std::set<uint32_t> users;
  uint8_t phase = 0;
};

class RandomSessionTest : public SessionTest {
 protected:
  // Sends one message, and changes the model as that should change the session.
  void Step(std::mt19937& random, uint32_t handle, SessionModel& model, bool is_exclusive) {
    const auto below = [&](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
    // Three of ten are joins, without which few sessions would reach the two members that a start
    // needs.
    constexpr Xgi kMessages[] = {kCreate, kDelete, kJoin, kJoin,   kJoin,
                                 kLeave,  kStart,  kEnd,  kModify, kMigrate};
    const Xgi message = kMessages[below(std::size(kMessages))];
    const uint32_t flags = below(2), count = below(4), private_slots = below(3);
    const bool wrong_nonce = below(5) == 0;
    X_RESULT expected = model.exists || message == kCreate ? 0 : kInvalidArgument;
    Words block = {handle, flags, count, private_slots};
    // Becomes the model at the end only if the message should succeed; a refused one must leave
    // the session unchanged.
    SessionModel next = model;
    if (message == kCreate) {
      next = {.exists = true, .hosted = flags == 1, .slots = {std::max(count, 1u), private_slots}};
      next.phase = 1;
    } else if (message == kModify) {
      // Taken equals filled here, since the model never has more players than places.
      next.slots[false] = std::max({count, 1u, model.Taken(false)});
      next.slots[true] = std::max(private_slots, model.Taken(true));
    } else if (message == kMigrate) {
      block = {handle, Put(), flags == 1 ? 0 : kNobody};
      next.hosted = flags == 1;
      next.phase = 6;
    } else if (message == kJoin || message == kLeave) {
      // Starting at 0 to 3 with up to 3 players, the last index is 5, so six entries in each array
      // suffice. XUIDs take 8 bytes each, users and wishes 4.
      const uint32_t first = below(4);
      block = {handle, count, flags == 1 ? players_ + 8 * first : 0, users_ + 4 * first,
               wishes_ + 4 * first};
      for (uint32_t i = first; i < first + count; ++i) {
        message == kJoin ? next.Join(flags, i, kWishes[i]) : next.Leave(flags, i, kWishes[i]);
      }
      if (message == kJoin) next.phase = 2;
    } else {
      // A low word of 1 makes the nonce wrong, while 0 is accepted for any session.
      block = {handle, 0, 0, wrong_nonce};
      if (wrong_nonce) expected = kInvalidArgument;
      if (expected == 0 && message == kStart && model.Members() < 2) expected = kFailure;
      next.exists = message != kDelete;
      next.started = message == kStart;
      next.phase = 4;
    }
    // A started session is advertised as in-game whatever phase the message set, as
    // NormalizeSessionInvariants sees to it.
    if (next.started) next.phase = 3;
    const X_RESULT result = Send(message, block);
    if (message == kMigrate) title_.memory().SystemFree(block[1]);
    // Other threads change the shared sessions meanwhile, so no result can be foretold.
    if (!is_exclusive) return;
    ASSERT_EQ(result, expected) << std::hex << message;
    if (expected == 0) model = next;
  }

  void ExpectAs(const SessionModel& model, uint32_t handle, uint32_t out) {
    const auto published = Discovery::GetPublished();
    ASSERT_EQ(published.contains(handle), model.exists && model.hosted);
    if (!model.exists) return;
    guest_.WriteWord(out + 1024, 1024);
    ASSERT_EQ(Send(kGetDetails, {handle, out + 1024, out}), 0u);
    ASSERT_EQ(Get(out + 12, 6),
              (Words{model.hosted, model.slots[0], model.slots[1], model.slots[0] - model.Taken(0),
                     model.slots[1] - model.Taken(1), model.Members()}));
    ASSERT_EQ(WordAt(out + 40), model.started ? 2u : 0u);
    if (!model.hosted) return;
    ASSERT_EQ(published.at(handle).properties.back().data[3], model.phase);
  }

  // Has to stay before wishes_, since members are initialised in the order of declaration and that
  // one reads it.
  const Words kWishes = {1, 1, 0, 0, 1, 0};
  const uint32_t wishes_ = Put(kWishes);
  const uint32_t users_ = Put({0, 1, 2, 3, 4, 5});
  // XUIDs 1 to 6. Zero would not do, as it may be listed more than once.
  const uint32_t players_ = Put({0, 1, 0, 2, 0, 3, 0, 4, 0, 5, 0, 6});
};

// Each thread has a session of its own, which it can foretell, and all fight over a few more.
TEST_F(RandomSessionTest, FollowsAPlainModelAndPublishesOnlyWhatIsHosted) {
  constexpr uint32_t kShared[] = {100, 101};
  const auto play = [&](uint32_t own, uint32_t seed) {
    std::mt19937 random(seed);
    SessionModel model, unknown;
    const uint32_t out = Put();
    // An earlier bout may have left a session here, while the model starts with none.
    Send(kDelete, {own, 0, 0, 0});
    for (int round = 0; round < 40 && !HasFailure(); ++round) {
      Step(random, own, model, true);
      ExpectAs(model, own, out);
      Step(random, kShared[random() % 2], unknown, false);
    }
  };
  for (int bout = testing::Rounds(5, 100); bout != 0; --bout) {
    {
      // The inner scope ends by joining the threads, so what follows sees a state at rest.
      std::vector<std::jthread> threads;
      // No seed repeats within a run: bout 1 uses 5 to 8, bout 2 uses 9 to 12.
      for (uint32_t own = 1; own <= 4; ++own) threads.emplace_back(play, own, 4 * bout + own);
    }
    const auto published = Discovery::GetPublished();
    for (const uint32_t handle : kShared) {
      const uint32_t out = Put();
      const bool is_hosted =
          Send(kGetDetails, {handle, Put({1024}), out}) == 0 && WordAt(out) != kNobody;
      ASSERT_EQ(published.contains(handle), is_hosted);
      if (!is_hosted) continue;
      const SystemLinkLobby& lobby = published.at(handle);
      // Whichever thread came last, the lobby must show the final state of the session;
      // ConfirmPublished is there to notice one that was overtaken.
      EXPECT_EQ(FormatHexBytes(lobby.session_id), Hex(out + 56, 8));
      EXPECT_EQ(lobby.filled_public_slots + lobby.filled_private_slots, WordAt(out + 32));
    }
  }
}

}  // namespace
}  // namespace orvane::kernel::xam::apps
