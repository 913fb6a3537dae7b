/*
 * Drives the discovery service over a loopback link: the tests advance its clock by hand, play the
 * peer by sending datagrams, and read what the service sends. The worker is a real thread that
 * waits up to 100 ms at a time, so a check that no periodic advertisement comes has to last longer
 * than that. PeerTable is tested directly, without the service.
 */
#include <gmock/gmock.h>
#include <orvane/core/cvar.h>

#include "kernel/xam/net/discovery/peer_table.h"
#include "kernel/xam/net/testing/loopback_link.h"
#include "kernel/xam/net/testing/sample_lobby.h"
#include "testing/captured_log.h"

namespace orvane::kernel::xam {
namespace {

using namespace std::chrono_literals;
using enum SystemLinkMessageType;
using Service = SystemLinkDiscoveryService;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

class Discovery : public ::testing::Test {
 protected:
  static SystemLinkLobby Heard(uint64_t session) {
    return SampleLobby(session, LoopbackLink::kPeerAddress);
  }
  // If nothing arrives this is an empty lobby, so the comparison fails and the test goes on.
  SystemLinkLobby NextAtPeer() { return link_.Receive().value_or(SystemLinkMessage{}).lobby; }

  LoopbackLink link_;
};

TEST_F(Discovery, PublishingFillsInThisMachineAndIsRepeated) {
  Service::UpdateGamePort(1000);
  SystemLinkLobby lobby = SampleLobby(1);
  lobby.host_mac = {};
  lobby.game_port = 0;
  Service::Publish(7, lobby);
  lobby.host_address = LoopbackLink::kOwnAddress;
  lobby.host_mac = LoopbackLink::kOwnMac;
  lobby.game_port = 1000;
  EXPECT_EQ(NextAtPeer(), lobby);
  EXPECT_EQ(Service::FindLobby(lobby.session_id), lobby);

  // The assignment changes the expected lobby too. This advertisement goes out at once and does
  // not put off the periodic one, which is still due at 2 s.
  Service::UpdateGamePort(lobby.game_port = 2000);
  EXPECT_EQ(NextAtPeer(), lobby);
  link_.Advance(2s - 1ns);
  // 150 ms outlast the worker's wait, so it has looked at the clock and found a nanosecond
  // missing.
  EXPECT_FALSE(link_.Receive(150ms));
  link_.Advance(1ns);
  EXPECT_EQ(NextAtPeer(), lobby);

  Service::Unpublish(7);
  link_.Advance(2s);
  EXPECT_FALSE(link_.Receive(150ms));
}

TEST_F(Discovery, AnswersQueriesForItsTitleOnly) {
  Service::Publish(1, SampleLobby(1));
  NextAtPeer();
  link_.Send(EncodeSystemLinkDatagram(kQuery, {.title_id = kSampleTitle + 1}));
  // One byte more than a message has, which Receive meets as WSAEMSGSIZE.
  link_.Send(std::vector<uint8_t>(919));
  // The worker takes datagrams one by one, so a single answer after all three shows that the first
  // two got none.
  link_.Send(EncodeSystemLinkDatagram(kQuery, {.title_id = kSampleTitle}));
  EXPECT_EQ(NextAtPeer(), SampleLobby(1, LoopbackLink::kOwnAddress));
  EXPECT_FALSE(link_.Receive(50ms));
}

// As a player's card is, which goes with every session that they have joined.
TEST_F(Discovery, ASessionUnderSeveralKeysIsAdvertisedOnce) {
  for (const uint32_t key : {1, 2, 3}) {
    Service::Publish(key, SampleLobby(1));
    // Publish sends an advertisement for each key. Taking it off here leaves expect_one with just
    // what follows.
    NextAtPeer();
  }
  const auto expect_one = [&] {
    EXPECT_EQ(NextAtPeer().session_id, SessionId(1));
    EXPECT_FALSE(link_.Receive(50ms));
  };
  link_.Advance(2s);
  expect_one();
  link_.Send(EncodeSystemLinkDatagram(kQuery, {.title_id = kSampleTitle}));
  expect_one();
  Service::UpdateGamePort(7);
  expect_one();
  // Key 3 was skipped as a duplicate in sending, yet its stored lobby has the new port.
  EXPECT_EQ(Service::GetPublished()[3].game_port, 7);
}

TEST_F(Discovery, QosBytesStayWithTheirSession) {
  SystemLinkLobby lobby = SampleLobby(1);
  lobby.qos_data = {};
  Service::Publish(7, lobby);
  Service::UpdateQosData(lobby.session_id, {1, 2});
  // Session 2 is not published yet, so these bytes are dropped, as the empty result at the end
  // confirms.
  Service::UpdateQosData(SessionId(2), {3});
  Service::Publish(7, lobby);
  EXPECT_THAT(Service::GetPublished()[7].qos_data, ElementsAre(1, 2));
  lobby.session_id = SessionId(2);
  Service::Publish(7, lobby);
  EXPECT_THAT(Service::GetPublished()[7].qos_data, IsEmpty());
}

TEST_F(Discovery, ASearchListsOthersOfTheTitle) {
  SystemLinkLobby foreign = SampleLobby(1);
  foreign.title_id = 5;
  // Heard out of order, to show that a search sorts by session. The foreign lobby drops out for
  // its title, and session 2 because this machine publishes it too.
  for (const auto& lobby : {foreign, Heard(4), Heard(3), Heard(2)}) link_.Advertise(lobby);
  Service::Publish(1, SampleLobby(2));
  NextAtPeer();

  EXPECT_THAT(Service::Discover(kSampleTitle, 10), ElementsAre(Heard(3), Heard(4)));
  // Ten sleeps of 25 ms, by the link's clock.
  EXPECT_EQ(link_.Now(), 250ms);
  EXPECT_EQ(NextAtPeer(), SystemLinkLobby{.title_id = kSampleTitle});
  EXPECT_THAT(Service::Discover(kSampleTitle, 1), ElementsAre(Heard(3)));

  Service::Stop();
  // This search starts the service again, with an empty table.
  EXPECT_THAT(Service::Discover(kSampleTitle, 10), IsEmpty());
  EXPECT_THAT(Service::GetPublished(), IsEmpty());
}

TEST_F(Discovery, ALobbyGoesAfterSilenceAndComesBack) {
  link_.Advertise(Heard(1));
  // The search itself takes the missing 250 ms, so the lobby is exactly 15 s old when it is
  // listed. That still counts as fresh; one nanosecond more does not.
  link_.Advance(15s - 250ms);
  EXPECT_THAT(Service::Discover(kSampleTitle, 10), ElementsAre(Heard(1)));
  link_.Advance(1ns);
  EXPECT_FALSE(Service::FindLobby(SessionId(1)));
  link_.Advertise(Heard(1));
  EXPECT_THAT(Service::Discover(kSampleTitle, 10), ElementsAre(Heard(1)));
}

TEST_F(Discovery, AFailedStartIsTriedAgain) {
  const testing::CapturedLog log(log::krnl_category(), LogLevel::kWarn);
  const auto adapters = link_.ListAdapters();
  link_.SetAdapters({});
  // Asking for no results does not start the service, so the one adapter warning expected below
  // comes from Publish.
  EXPECT_THAT(Service::Discover(kSampleTitle, 0), IsEmpty());
  Service::Publish(1, SampleLobby(1));
  EXPECT_THAT(Service::GetPublished(), IsEmpty());

  link_.SetAdapters(adapters);
  // Blanks, an empty item, a tab and a trailing comma pass quietly; 'bad' alone is warned of,
  // once, as the list is parsed for each SendToAll.
  cvar::SetFlagByName("system_link_peers", " 127.0.0.4 ,,bad,\t127.0.0.3,");
  Service::Publish(1, SampleLobby(1));
  EXPECT_EQ(NextAtPeer().session_id, SessionId(1));
  EXPECT_THAT(
      log.lines(),
      ElementsAre("warning: System-link discovery is unavailable because no IPv4 adapter is active",
                  "warning: Ignoring invalid system_link_peers entry 'bad'"));
}

// As after a new lease, or when a VPN has come up.
TEST_F(Discovery, AHostWhoseAddressChangesIsHeardFromTheNewOne) {
  Service::Publish(1, SampleLobby(1));
  EXPECT_EQ(NextAtPeer(), SampleLobby(1, LoopbackLink::kOwnAddress));
  const auto adapters = link_.ListAdapters();
  // Without an adapter FollowAdapter keeps the old socket, so the next advertisement still comes
  // from the old address.
  link_.SetAdapters({});
  link_.Advance(2s);
  EXPECT_EQ(NextAtPeer(), SampleLobby(1, LoopbackLink::kOwnAddress));

  constexpr uint32_t kNewAddress = htonl(0x7F000102);
  link_.SetAdapters({{.name = u"new", .addresses = {{kNewAddress, 8}}}});
  link_.Advance(2s);
  EXPECT_EQ(NextAtPeer(), SampleLobby(1, kNewAddress));
  EXPECT_THAT(Service::Discover(kSampleTitle, 10), IsEmpty());
  // The query arrives as well, so searches use the new socket too.
  EXPECT_EQ(link_.Receive()->type, kQuery);
}

TEST_F(Discovery, AdvertisesThoughItsSocketIsNeverEmpty) {
  // The service looks at the clock for each lobby that it hears, and that brings the next one.
  struct FloodedHost final : SystemLinkHost {
    explicit FloodedHost(LoopbackLink& link) : link(link) { Replace(this); }
    ~FloodedHost() {
      // The worker reads the clock through this object, so it has to be stopped before the link
      // takes over again.
      Service::Stop();
      Replace(&link);
    }
    std::vector<HostAdapter> ListAdapters() override { return link.ListAdapters(); }
    std::chrono::nanoseconds Now() override {
      // The worker reads the clock once to store an advertisement and once to check the period, so
      // two datagrams arrive for each one it takes.
      link.Send(EncodeSystemLinkDatagram(kAdvertisement, SampleLobby(2)));
      return link.Now();
    }
    LoopbackLink& link;
  } host(link_);
  Service::Publish(1, SampleLobby(1));
  NextAtPeer();
  link_.Advance(2s);
  EXPECT_EQ(NextAtPeer().session_id, SessionId(1));
}

TEST_F(Discovery, AFloodNeitherFillsMemoryNorSilencesTheHost) {
  Service::Publish(1, SampleLobby(1));
  NextAtPeer();
  std::jthread flood([&](const std::stop_token& stop) {
    for (uint64_t session = 2; !stop.stop_requested() && session < 5'000'000; ++session) {
      link_.Send(EncodeSystemLinkDatagram(kAdvertisement, SampleLobby(session)));
      // Alternates between 917 bytes for even sessions and 919 for odd ones, so both the short and
      // the oversized case are part of the flood.
      link_.Send(std::vector<uint8_t>(917 + session % 2 * 2));
    }
  });
  for (int period = 0; period < 3; ++period) {
    link_.Advance(2s);
    EXPECT_EQ(NextAtPeer().session_id, SessionId(1));
  }
  // Assigning an empty jthread requests the stop and joins the old thread, so nothing more is sent
  // after this line.
  flood = {};

  // However short the flood was, the table is full then.
  constexpr uint64_t kLast = 10'000'000;
  // Sends sessions 9,999,993 to 10,000,000, which the flood cannot have reached. Being 8 from one
  // address, they push out whatever the flood left there.
  for (uint64_t i = PeerTable::kMostOfOneAddress; i != 0; --i)
    link_.Advertise(Heard(kLast + 1 - i));
  const std::vector<SystemLinkLobby> found = Service::Discover(kSampleTitle, UINT32_MAX);
  ASSERT_EQ(found.size(), PeerTable::kMostOfOneAddress);
  EXPECT_EQ(found.back(), Heard(kLast));
}

TEST(PeerTable, ForgetsTheOldestOfAnAddressAndThenOfAll) {
  PeerTable table;
  const auto remember = [&](uint64_t session, uint32_t address) {
    // The time is zero throughout, so what is forgotten depends on the order of the calls alone.
    table.Remember(SampleLobby(session, address), {});
  };
  constexpr uint64_t kMost = PeerTable::kMostOfOneAddress;
  for (uint64_t session = 1; session <= kMost; ++session) remember(session, 1);
  // Hearing session 1 again makes session 2 the oldest, so the ninth session pushes out 2.
  remember(1, 1);
  remember(kMost + 1, 1);
  EXPECT_TRUE(table.Find(SessionId(1)));
  EXPECT_FALSE(table.Find(SessionId(2)));
  EXPECT_EQ(table.ListTitle(kSampleTitle).size(), kMost);

  // A session that has moved counts for its new address.
  remember(100, 2);
  // Address 1 now has nine again, and 3 is its oldest.
  remember(100, 1);
  EXPECT_FALSE(table.Find(SessionId(3)));

  // One session for each of 4096 addresses, so the limit for one address plays no part. The eight
  // entries from before give way, and the lowest session left is 1000 + 3.
  for (uint32_t address = 3; address < 3 + PeerTable::kCapacity; ++address) {
    remember(1000 + address, address);
  }
  const std::vector<const SystemLinkLobby*> lobbies = table.ListTitle(kSampleTitle);
  ASSERT_EQ(lobbies.size(), PeerTable::kCapacity);
  EXPECT_EQ(lobbies.front()->session_id, SessionId(1003));
}

}  // namespace
}  // namespace orvane::kernel::xam
