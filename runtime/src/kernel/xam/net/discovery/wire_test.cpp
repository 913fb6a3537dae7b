// What goes over the wire, and which wire.
#include <gmock/gmock.h>
#include <orvane/core/cvar.h>

#include "kernel/xam/net/testing/loopback_link.h"
#include "kernel/xam/net/testing/python_peer.h"
#include "kernel/xam/net/testing/sample_lobby.h"
#include "testing/second_host.h"

namespace orvane::kernel::xam {
namespace {

using namespace std::chrono_literals;
using enum SystemLinkMessageType;
using Service = SystemLinkDiscoveryService;
using ::testing::ElementsAre;

TEST(SystemLinkAdapter, IsThePreferredOneOrElseTheFirst) {
  LoopbackLink link;
  const auto at = [](const char* address, uint8_t prefix = 24) {
    return HostAdapter::Address{inet_addr(address), prefix};
  };
  const HostAdapter plain = {u"eth0", u"", true, {1, 2, 3, 4, 5, 6}, {at("192.168.1.20")}};
  const HostAdapter tunnel = {u"tun0", u"The RADMIN VPN", true, {}, {at("10.0.0.5", 32)}};
  const HostAdapter down = {u"Radmin", u"", false, {}, {at("10.0.0.6")}};
  const HostAdapter local = {u"Radmin", u"", true, {}, {at("127.0.0.1"), at("0.0.0.0")}};
  const HostAdapter wide = {u"all", u"", true, {}, {at("127.0.0.1"), at("10.0.0.7", 0)}};
  const SystemLinkAdapter as_plain = {
      inet_addr("192.168.1.20"), inet_addr("192.168.1.255"), {1, 2, 3, 4, 5, 6}, "eth0"};
  const SystemLinkAdapter as_tunnel = {
      inet_addr("10.0.0.5"), inet_addr("10.0.0.5"), {2, 10, 0, 0, 5, 1}, "tun0"};
  const SystemLinkAdapter as_wide = {
      inet_addr("10.0.0.7"), INADDR_BROADCAST, {2, 10, 0, 0, 7, 1}, "all"};
  const struct {
    int line;
    const char* preference;
    std::vector<HostAdapter> adapters;
    SystemLinkAdapter chosen;
  } kCases[] = {
      {__LINE__, "radmin", {plain, tunnel}, as_tunnel},
      {__LINE__, "TUN", {plain, tunnel}, as_tunnel},
      {__LINE__, "", {plain, tunnel}, as_plain},
      {__LINE__, "radmin", {down, local, plain, wide}, as_plain},
      {__LINE__, "radmin", {wide}, as_wide},
      {__LINE__, "radmin", {down, local}, {}},
  };
  for (const auto& c : kCases) {
    cvar::SetFlagByName("system_link_adapter", c.preference);
    link.SetAdapters(c.adapters);
    SystemLinkAdapter chosen = {.address = 1, .name = "earlier"};
    EXPECT_EQ(QuerySystemLinkAdapter(&chosen), c.chosen.address != 0) << "line " << c.line;
    EXPECT_EQ(chosen, c.chosen) << "line " << c.line;
  }
  cvar::ResetFlag("system_link_adapter");
}

TEST(SystemLinkDatagram, CarriesNoMoreThanItsSlotsHold) {
  SystemLinkLobby lobby = SampleLobby(1, 7);
  lobby.qos_data.resize(300, 1);
  lobby.contexts.resize(10, {2, 3});
  lobby.properties.resize(40, {4, 5, 12, {1, 2, 3, 4, 5, 6, 7, 8}});
  SystemLinkDatagram datagram = EncodeSystemLinkDatagram(kAdvertisement, lobby);
  lobby.qos_data.resize(256);
  lobby.contexts.resize(8);
  lobby.properties.resize(32);
  for (size_t i = 1; i < 32; ++i) lobby.properties[i].size = 8;
  EXPECT_EQ(DecodeSystemLinkDatagram(datagram, 7)->lobby, lobby);

  // The three counts, and the size of the second property.
  for (const size_t offset : {80, 81, 338, 339, 340, 341, 406 + 16 + 5}) datagram[offset] = 0xFF;
  EXPECT_EQ(DecodeSystemLinkDatagram(datagram, 7)->lobby, lobby);
}

TEST(SystemLinkDatagram, OfOthersIsIgnored) {
  const struct {
    int line;
    size_t offset, length;
    uint8_t value;
    bool is_taken = false;
  } kCases[] = {
      {__LINE__, 3, 1, 'X'}, {__LINE__, 5, 1, 2},  {__LINE__, 5, 1, 4},
      {__LINE__, 7, 1, 0},   {__LINE__, 7, 1, 3},  {__LINE__, 8, 4, 0},
      {__LINE__, 12, 8, 0},  {__LINE__, 42, 2, 0}, {__LINE__, 20, 16, 0, true},
  };
  const SystemLinkDatagram good = EncodeSystemLinkDatagram(kAdvertisement, SampleLobby(1));
  for (const auto& c : kCases) {
    SystemLinkDatagram datagram = good;
    std::fill_n(datagram.begin() + c.offset, c.length, c.value);
    EXPECT_EQ(DecodeSystemLinkDatagram(datagram, 0).has_value(), c.is_taken) << "line " << c.line;
  }
  EXPECT_FALSE(DecodeSystemLinkDatagram(std::span(good).first(917), 0));
}

// The peer offers its lobby only when it has found ours.
void ExpectToMeetPeer(const std::string& command, const char* peer_address) {
  Service::Publish(1, SampleLobby(1));
  const PythonPeer peer(command);
  std::vector<SystemLinkLobby> found;
  for (int attempt = 0; attempt < 400 && found.empty() && peer.IsRunning(); ++attempt) {
    std::this_thread::sleep_for(100ms);
    found = Service::Discover(kSampleTitle, 10);
  }
  EXPECT_THAT(found, ElementsAre(SampleLobby(2, inet_addr(peer_address))));
}

TEST(PeerInPython, IsMetByBroadcast) {
  if (!testing::IsInOwnNetwork()) return;
  const testing::SecondHost other;
  ExpectToMeetPeer(other.Enter(PYTHON_PEER " discovery 0.0.0.0 32137 10.9.0.255"), other.kAddress);
  // The service still runs when this process exits.
}

TEST(PeerInPython, FindsAHostWhoseAddressHasChanged) {
  if (!testing::IsInOwnNetwork()) return;
  const testing::SecondHost other;
  ASSERT_TRUE(Service::EnsureStarted());
  ASSERT_EQ(std::system("ip address flush dev va; "
                        "ip address add 10.9.0.77/24 broadcast + dev va"),
            0);
  ExpectToMeetPeer(other.Enter(PYTHON_PEER " discovery 0.0.0.0 32137 10.9.0.255"), other.kAddress);
}

TEST(PeerInPython, IsMetThroughTheListOfPeersAlone) {
  const LoopbackLink link;
  cvar::SetFlagByName("system_link_peers", "127.0.0.4");
  ExpectToMeetPeer(PYTHON_PEER " discovery 127.0.0.4 " + std::to_string(link.port()) + " 127.0.0.2",
                   "127.0.0.4");
}

}  // namespace
}  // namespace orvane::kernel::xam
