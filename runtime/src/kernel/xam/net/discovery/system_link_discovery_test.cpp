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
  SystemLinkLobby NextAtPeer() { return link_.Receive().value_or(SystemLinkMessage{}).lobby; }

  LoopbackLink link_;
};

TEST_F(Discovery, PublishingFillsInThisMachineAndIsRepeated) {
  system_link_game_port = 1000;
  SystemLinkLobby lobby = SampleLobby(1);
  lobby.host_mac = {};
  lobby.game_port = 0;
  Service::Publish(7, lobby);
  lobby.host_address = LoopbackLink::kOwnAddress;
  lobby.host_mac = LoopbackLink::kOwnMac;
  lobby.game_port = 1000;
  EXPECT_EQ(NextAtPeer(), lobby);
  EXPECT_EQ(Service::FindLobby(lobby.session_id), lobby);

  Service::UpdateGamePort(lobby.game_port = 2000);
  EXPECT_EQ(NextAtPeer(), lobby);
  link_.Advance(2s - 1ns);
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
  link_.Send(std::vector<uint8_t>(919));
  link_.Send(EncodeSystemLinkDatagram(kQuery, {.title_id = kSampleTitle}));
  EXPECT_EQ(NextAtPeer(), SampleLobby(1, LoopbackLink::kOwnAddress));
  EXPECT_FALSE(link_.Receive(50ms));
}

TEST_F(Discovery, QosBytesStayWithTheirSession) {
  SystemLinkLobby lobby = SampleLobby(1);
  lobby.qos_data = {};
  Service::Publish(7, lobby);
  Service::UpdateQosData(lobby.session_id, {1, 2});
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
  for (const auto& lobby : {foreign, Heard(4), Heard(3), Heard(2)}) link_.Advertise(lobby);
  Service::Publish(1, SampleLobby(2));
  NextAtPeer();

  EXPECT_THAT(Service::Discover(kSampleTitle, 10), ElementsAre(Heard(3), Heard(4)));
  EXPECT_EQ(link_.Now(), 250ms);
  EXPECT_EQ(NextAtPeer(), SystemLinkLobby{.title_id = kSampleTitle});
  EXPECT_THAT(Service::Discover(kSampleTitle, 1), ElementsAre(Heard(3)));

  Service::Stop();
  EXPECT_THAT(Service::Discover(kSampleTitle, 10), IsEmpty());
  EXPECT_THAT(Service::GetPublished(), IsEmpty());
}

TEST_F(Discovery, ALobbyGoesAfterSilenceAndComesBack) {
  link_.Advertise(Heard(1));
  link_.Advance(15s - 250ms);
  EXPECT_THAT(Service::Discover(kSampleTitle, 10), ElementsAre(Heard(1)));
  link_.Advance(1ns);
  EXPECT_FALSE(Service::FindLobby(SessionId(1)));
  link_.Advertise(Heard(1));
  EXPECT_THAT(Service::Discover(kSampleTitle, 10), ElementsAre(Heard(1)));
}

TEST_F(Discovery, AFailedStartIsTriedAgain) {
  const testing::CapturedLog log(log::krnl_category(), LogLevel::kWarn);
  const auto adapters = std::exchange(link_.adapters, {});
  EXPECT_THAT(Service::Discover(kSampleTitle, 0), IsEmpty());
  Service::Publish(1, SampleLobby(1));
  EXPECT_THAT(Service::GetPublished(), IsEmpty());

  link_.adapters = adapters;
  cvar::SetFlagByName("system_link_peers", " 127.0.0.4 ,,bad,\t127.0.0.3,");
  Service::Publish(1, SampleLobby(1));
  EXPECT_EQ(NextAtPeer().session_id, SessionId(1));
  EXPECT_THAT(
      log.lines(),
      ElementsAre("warning: System-link discovery is unavailable because no IPv4 adapter is active",
                  "warning: Ignoring invalid system_link_peers entry 'bad'"));
}

TEST_F(Discovery, AdvertisesThoughItsSocketIsNeverEmpty) {
  // The service looks at the clock for each lobby that it hears, and that brings the next one.
  struct FloodedHost final : SystemLinkHost {
    explicit FloodedHost(LoopbackLink& link) : link(link) { Replace(this); }
    ~FloodedHost() {
      Service::Stop();
      Replace(&link);
    }
    std::vector<HostAdapter> ListAdapters() override { return link.adapters; }
    std::chrono::nanoseconds Now() override {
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
      link_.Send(std::vector<uint8_t>(917 + session % 2 * 2));
    }
  });
  for (int period = 0; period < 3; ++period) {
    link_.Advance(2s);
    EXPECT_EQ(NextAtPeer().session_id, SessionId(1));
  }
  flood = {};

  // In portions that the socket holds, so that all of them arrive.
  constexpr uint64_t kFirst = 10'000'000;
  for (uint64_t session = kFirst; session <= kFirst + PeerTable::kCapacity; ++session) {
    if (session % 32 == 0) {
      link_.Advertise(Heard(session));
    } else {
      link_.Send(EncodeSystemLinkDatagram(kAdvertisement, Heard(session)));
    }
  }
  const std::vector<SystemLinkLobby> found = Service::Discover(kSampleTitle, UINT32_MAX);
  ASSERT_EQ(found.size(), PeerTable::kCapacity);
  EXPECT_EQ(found.front(), Heard(kFirst + 1));
}

}  // namespace
}  // namespace orvane::kernel::xam
