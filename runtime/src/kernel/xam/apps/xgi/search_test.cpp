/*
 * Sends the game's search messages while a loopback link plays the other PCs, and reads the
 * answers back from guest memory as the game would. The fixture supplies lobbies of the test's
 * title, a results buffer with room for 64 and helpers that follow the guest's addresses. One test
 * records random searches for a model to judge; the others check buffer sizes, the join after a
 * search, the leaderboard, damaged datagrams and the use of guest memory. Lobbies have to be
 * advertised on the link before the search that should find them.
 */
#include <orvane/kernel/xam/lan_leaderboard.h>

#include <random>

#include "kernel/xam/apps/testing/apps_test.h"
#include "kernel/xam/net/testing/sample_lobby.h"
#include "lobbies.h"
#include "testing/long_tests.h"

namespace orvane::kernel::xam::apps {
namespace {

// The tests read records at fixed offsets, so a change to the guest layout shows up here as a
// failure.
constexpr uint32_t kResultSize = 92;
constexpr uint32_t kRoom = 8 + 64 * kResultSize;

class SearchTest : public AppsTest {
 protected:
  // Discovery asks for one title's lobbies, so the sample has to carry the test's title.
  SystemLinkLobby Lobby(uint64_t session) const {
    SystemLinkLobby lobby = SampleLobby(session);
    lobby.title_id = title_.kTitleId;
    return lobby;
  }
  // Follows the address in the header instead of assuming where the results start.
  uint32_t Result(uint32_t index) const { return WordAt(out_ + 4) + kResultSize * index; }
  // Each without its two addresses, and with what they point to.
  std::string DescribeResults() const {
    std::string results;
    for (uint32_t i = 0; i < WordAt(out_); ++i) {
      // The four words are property count, context count and the two addresses. The 84 bytes
      // printed below end just before the addresses, which depend on the allocator; the arrays
      // follow at 24 bytes a property and 8 a context.
      const Words arrays = Get(Result(i) + 76, 4);
      results += fmt::format("'{}{}{}', ", Hex(Result(i), 84), Hex(arrays[2], 24 * arrays[0]),
                             Hex(arrays[3], 8 * arrays[1]));
    }
    return results;
  }
  // Read from the file, so it shows what was really saved.
  std::vector<LanPlayerRecord> Board() {
    return ReadLanLeaderboard(LanLeaderboardPath(title_.state())).players.value();
  }
  uint32_t FreePages() { return title_.memory().HeapForAddress(out_)->unreserved_page_count(); }

  const uint32_t out_ = Put(Words(kRoom / 4));
};

// Writes all lobbies on the first line and then one line for each search with its results. The
// seed is fixed, so a failure can be repeated.
TEST_F(SearchTest, FindsWhatTheModelFinds) {
  std::mt19937 random(1);
  const auto below = [&](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
  constexpr uint32_t kIds[] = {0x60000009, 0x10000001, 0x10000013, 0x2000000F, 0x40000002};
  std::string observed = "[";
  for (uint32_t id = 1; id <= 30; ++id) {
    SystemLinkLobby lobby = Lobby(id);
    // Lobby 1 has no XUID and lobby 2 has the local player's, so both must be dropped. The others
    // get distinct XUIDs out of id order, such as 22 for id 3 and 5 for id 5, which leaves lobbies
    // with equal slots just one right order.
    lobby.host_xuid = id == 1 ? 0 : id == 2 ? kLocalXuid : 1 + id * 7 % 31;
    lobby.open_public_slots = below(3);
    lobby.open_private_slots = below(2);
    // Not in id order, so that a reordering can be seen. The resize then keeps the first none to
    // three.
    lobby.contexts = {{0x21, below(2)}, {0x20, below(2)}, {0x22, 0}};
    lobby.contexts.resize(below(4));
    lobby.properties.clear();
    std::string properties, contexts;
    for (const uint32_t property_id : kIds) {
      // Leaves out about one property in four, so filters also meet lobbies that lack the id.
      if (below(4) == 0) continue;
      const auto& property = lobby.properties.emplace_back(SystemLinkProperty{
          property_id, uint8_t(property_id >> 28), 4, {uint8_t('l' + below(2)), 'x'}});
      properties += fmt::format("({}, {}, '{}'), ", property.id, property.type,
                                FormatHexBytes({property.data.data(), 4}));
    }
    for (const auto& c : lobby.contexts) contexts += fmt::format("({}, {}), ", c.id, c.value);
    const uint32_t host = LoopbackLink::PeerOf(id);
    link_.Advertise(lobby, host);
    observed += fmt::format(
        "{{'id': {}, 'host': '{}', 'xuid': {}, 'open': ({}, {}), 'properties': [{}], "
        "'contexts': [{}]}}, ",
        id, FormatIPv4(host), lobby.host_xuid, lobby.open_public_slots, lobby.open_private_slots,
        properties, contexts);
  }
  observed += "]\n";

  // The lobbies stay fresh for sixty searches.
  for (int round = 0; round < 55; ++round) {
    // Takes the five messages in turn, eleven rounds each.
    const Xgi message =
        std::array{kSearch, kSearchEx, kSearchWeighted, kSearchById, kSearchByIds}[round % 5];
    uint32_t max = below(8), users = message == kSearch ? 1 : below(3);
    std::string properties, contexts, ids;
    if (message == kSearchById || message == kSearchByIds) {
      Words words;
      // Each id is eight bytes, hence a zero word before the number. Ids may repeat, and there may
      // be none.
      for (uint32_t i = 0; i < max; ++i) words.insert(words.end(), {0, 1 + below(30)});
      for (uint32_t i = 0; i < max; ++i) ids += fmt::format("{}, ", words[2 * i + 1]);
      users = 0;
      Send(message, {0, max, Put(words), kRoom, out_});
    } else {
      const uint32_t id = kIds[below(5)], counts = below(2) << 16 | below(2);
      // The first two are values that a lobby can have, "lx" and "mx". "me" and zero are
      // placeholders for the two ids that name the host, and match nothing for the other three.
      const uint32_t value = std::array{0x6C780000u, 0x6D780000u, 0x6D650000u, 0u}[below(4)];
      const Words context = {0x20 + below(2), below(2)};
      if (counts >> 16)
        properties = fmt::format("({}, {}, {})", id, id >> 28, uint64_t{value} << 32);
      if (counts & 1) contexts = fmt::format("({}, {})", context[0], context[1]);
      Words block = {
          0,     0,    max,  counts, Put({id, 0, id >> 28 << 24, 0, value}), Put(context),
          kRoom, out_, users};
      // The extra words claim one weighted property and one context, at an address that holds
      // neither. The handler must not let them change the results.
      if (message == kSearchWeighted) block.insert(block.begin() + 3, {0x10001, out_, out_});
      Send(message, block);
    }
    observed += fmt::format(
        "{{'max': {}, 'users': {}, 'properties': [{}], 'contexts': [{}], 'ids': [{}], "
        "'reorders': {:d}, 'results': [{}]}}\n",
        max, users, properties, contexts, ids, message == kSearch || message == kSearchEx,
        DescribeResults());
  }
  testing::WriteText(folder_ / "observed", observed);
  EXPECT_TRUE(ModelAgrees("searches"));
}

TEST_F(SearchTest, ReportsTheSizeThatItNeedsAndFillsWhatThereIs) {
  for (uint64_t id : {1, 2, 3}) link_.Advertise(Lobby(id));
  // 100 bytes, so one of the three sessions fits.
  const uint32_t size = Put({8 + kResultSize});
  // A mark right behind the buffer, to show that nothing is written past it.
  guest_.WriteWord(out_ + 8 + kResultSize, 7);
  Send(kSearch, {0, 0, 100, 0, 0, 0, size, out_});
  EXPECT_EQ(Get(out_, 2), (Words{1, out_ + 8}));
  EXPECT_EQ(WordAt(out_ + 8 + kResultSize), 7u);
  // The size for all three, 8 + 3 * 92, although one was returned.
  EXPECT_EQ(WordAt(size), 284u);
  // The limit of 2 lowers the need to 8 + 2 * 92 = 192. It is reported although the stored 284
  // would be enough, because there is no buffer.
  Send(kSearch, {0, 0, 2, 0, 0, 0, size, 0});
  EXPECT_EQ(WordAt(size), 192u);
  // 7 is taken as a plain size and is too small for the header, so the buffer keeps the first
  // search's count.
  Send(kSearch, {0, 0, 3, 0, 0, 0, 7, out_});
  EXPECT_EQ(WordAt(out_), 1u);
}

// One id also means a limit of one result, so this works only if the filter is applied before the
// list is cut.
TEST_F(SearchTest, FindsOneSessionAmongMany) {
  for (uint64_t id = 1; id <= 40; ++id) link_.Advertise(Lobby(id));
  Send(kSearchById, {0, 1, Put({0, 40}), kRoom, out_});
  ASSERT_EQ(WordAt(out_), 1u);
  EXPECT_EQ(Get(Result(0), 2), (Words{0, 40}));
}

TEST_F(SearchTest, CompletesAJoinedSessionFromWhatItFound) {
  const SystemLinkLobby lobby = Lobby(5);
  link_.Advertise(lobby);
  const uint32_t info = Put();
  EXPECT_EQ(Send(kGetInvitation, {0, 0}), kInvalidArgument);
  EXPECT_EQ(Send(kGetInvitation, {0, info}), 0u);
  EXPECT_EQ(Get(info + 24, 4), (Words{0, 5, 0, 0}));
  // Leaves only the session id of the 60-byte record, so whatever the join finds there must come
  // from the remembered search.
  guest_.Zero(info + 8, 52);
  Send(kCreate, {1, 0, 2, 0, 0, info, 0});
  EXPECT_EQ(Hex(info + 8, 10), "7F0000037F0000030C02");
  Send(kGetDetails, {1, Put({1024}), out_});
  EXPECT_EQ(Get(out_ + 128, 2), (Words{High(lobby.host_xuid), Low(lobby.host_xuid)}));
  // The game joined this session and doesn't host it, so this PC must not advertise it.
  EXPECT_TRUE(SystemLinkDiscoveryService::GetPublished().empty());
}

TEST_F(SearchTest, TakesInNewerCardsOfOtherPlayersOnly) {
  Send(kCreate, {1, 0, 2, 0, 0, 0, 0});
  const struct {
    LanPlayerRecord card;
    uint64_t best_players_wins;
  } kCases[] = {
      {{.xuid = 7, .record_version = 2, .wins = 5}, 5},
      {{.xuid = 7, .record_version = 2, .wins = 6}, 5},
      {{.xuid = 7, .record_version = 3, .wins = 4}, 4},
      {{.xuid = kLocalXuid, .record_version = 9, .wins = 99}, 4},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(&c - kCases);
    SystemLinkLobby card = MakeProfileCard(title_.kTitleId, {}, c.card);
    // With an open slot, a lack of room can't be the reason why the search lists nothing.
    card.open_public_slots = 1;
    link_.Advertise(card);
    Send(kSearch, {0, 0, 9, 0, 0, 0, kRoom, out_});
    EXPECT_EQ(WordAt(out_), 0u);
    EXPECT_EQ(Board().front().wins, c.best_players_wins);
  }
}

// Mixes sessions and cards, damages their bytes and searches after every 50. Half of them on
// average claim the local player's XUID, with a higher version that would replace the record if it
// were accepted.
TEST_F(SearchTest, DamagedDatagramsLeaveThePlayersOwnRecordAlone) {
  constexpr int kPerSearch = 50;  // no more than the socket holds
  constexpr size_t kXuidOffset = 72;
  Send(kCreate, {1, 0, 2, 0, 0, 0, 0});
  const LanPlayerRecord own = Board().at(0);
  std::mt19937 random(1);
  for (int round = 1; round <= testing::Rounds(1'000, 1'000'000); ++round) {
    // Few players, since a search that meets a new one writes the whole file.
    const uint64_t xuid = std::array<uint64_t, 4>{kLocalXuid, kLocalXuid, 0, 7}[random() % 4];
    const LanPlayerRecord claim = {.xuid = xuid, .gamertag = "x", .record_version = 9, .wins = 9};
    SystemLinkLobby lobby = round % 2 ? Lobby(1) : MakeProfileCard(title_.kTitleId, {}, claim);
    lobby.session_id = SessionId(round);
    SystemLinkDatagram datagram =
        EncodeSystemLinkDatagram(SystemLinkMessageType::kAdvertisement, lobby);
    // Up to 39 random bytes; none at all is possible too, so intact datagrams are covered as well.
    for (int damage = random() % 40; damage > 0; --damage) {
      datagram[random() % datagram.size()] = random();
    }
    // Restores the XUID after the damage, or nearly every datagram could bring a new player.
    std::ranges::copy(std::bit_cast<XnKid>(be_u64(xuid)), datagram.begin() + kXuidOffset);
    link_.SendFrom(LoopbackLink::PeerOf(round), datagram);
    if (round % kPerSearch != 0) continue;
    link_.Advertise(Lobby(uint64_t{1} << 40));  // comes last, so all have been heard
    ASSERT_EQ(Send(kSearch, {0, 0, 64, 0, 0, 0, kRoom, out_}), 0u);
    ASSERT_GE(WordAt(out_), 1u);
    link_.Advance(std::chrono::seconds(16));
  }
  const std::vector<LanPlayerRecord> board = Board();
  // The local player, player 7 and the host of the closing lobby; XUID 0 must not get an entry.
  EXPECT_EQ(board.size(), 3u);
  EXPECT_EQ(std::ranges::count(board, own), 1);
}

TEST_F(SearchTest, UsesBoundedGuestMemoryAndFreesNothingEarly) {
  // A search of 64 lobbies hands over two arrays for each, at a page apiece: 128 pages. After 64
  // searches the 8192 are reached, so the 80 rounds also cover the stretch where the use must stay
  // level.
  constexpr uint32_t kPagesKept = 8192, kPagesEach = 128;
  const uint32_t free_pages = FreePages();
  for (int round = 1; round <= testing::Rounds(80, 1000); ++round) {
    for (uint64_t id = 1; id <= 64 && round % 50 == 1; ++id) {
      SystemLinkLobby lobby = Lobby(id);
      lobby.flags = static_cast<uint32_t>(round);  // so that it is known to have been heard again
      link_.Advertise(lobby, LoopbackLink::PeerOf(id));
    }
    Send(kSearch, {0, 0, 64, 0, 0, 0, kRoom, out_});
    ASSERT_EQ(free_pages - FreePages(), std::min(kPagesKept, round * kPagesEach));
  }
  // Reserved before the memory is filled and released afterwards, so that the last search still
  // has room for its own message.
  const uint32_t room_for_the_message = Put();
  for (uint32_t size = 1 << 28; size >= 4096; size /= 2) {
    while (title_.memory().SystemAlloc(size, 32)) continue;
  }
  title_.memory().SystemFree(room_for_the_message);
  Send(kSearch, {0, 0, 64, 0, 0, 0, kRoom, out_});
  EXPECT_EQ(WordAt(out_), 64u);
  // All 64 sessions are listed, but with counts and addresses of zero, as there was no memory for
  // the arrays.
  EXPECT_EQ(Get(Result(0) + 76, 4), Words(4));
}

}  // namespace
}  // namespace orvane::kernel::xam::apps
