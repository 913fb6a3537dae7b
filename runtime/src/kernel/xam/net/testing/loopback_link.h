// System link inside one process, off the machine's network. While one lives, this machine is
// 127.0.0.2 and the test plays peers from 127.0.0.3 on; broadcasts reach nobody. Time stands still
// unless the test or a search moves it. Every test that may publish or search needs one.
#pragma once

#include <gtest/gtest.h>
#include <orvane/core/cvar.h>
#include <orvane/kernel/xam/net/system_link_discovery.h>
#include <orvane/kernel/xam/net/system_link_host.h>

#include <atomic>
#include <mutex>
#include <thread>

#include "kernel/xam/net/discovery/discovery_socket.h"
#include "kernel/xam/net/discovery/peer_table.h"

namespace orvane::kernel::xam {

// Replaces the discovery service's host while it lives, giving it a made-up adapter, a clock that
// tests move, and a real UDP socket as its peer. The constructor binds that socket, points the
// service's port and peer settings at it and then registers the object as host. Tests send to the
// service through Send, SendFrom or Advertise and read what it sent through Receive. The clock is
// atomic and the adapter list locked, so the service's threads and the test may use both at once.
class LoopbackLink final : public SystemLinkHost {
 public:
  static constexpr uint32_t kOwnAddress = htonl(0x7F000002);
  static constexpr uint32_t kPeerAddress = htonl(0x7F000003);
  static constexpr MacAddress kOwnMac = {0x00, 0x22, 0x48, 0x01, 0x02, 0x03};

  // For lobbies that are numbered. The service keeps only so many of each peer.
  static uint32_t PeerOf(uint64_t lobby) {
    return htonl(static_cast<uint32_t>(ntohl(kPeerAddress) + lobby / PeerTable::kMostOfOneAddress));
  }

  LoopbackLink() {
    // The port is left 0, so the system picks a free one, which getsockname reads back. The
    // service gets the same number without a clash, as the two differ in address.
    sockaddr_in peer = {.sin_family = AF_INET, .sin_addr = {kPeerAddress}};
    int size = sizeof peer;
    EXPECT_EQ(bind(peer_, reinterpret_cast<sockaddr*>(&peer), size), 0);
    getsockname(peer_, reinterpret_cast<sockaddr*>(&peer), &size);
    service_.sin_port = peer.sin_port;
    cvar::SetFlagByName("system_link_discovery_port", std::to_string(port()));
    cvar::SetFlagByName("system_link_peers", FormatIPv4(kPeerAddress));
    SystemLinkHost::Replace(this);
  }
  ~LoopbackLink() {
    // The service goes first, while this object is still its host and the settings still name its
    // peer.
    SystemLinkDiscoveryService::Stop();
    SystemLinkHost::Replace(nullptr);
    cvar::ResetFlag("system_link_discovery_port");
    cvar::ResetFlag("system_link_peers");
    closesocket(peer_);
  }

  std::vector<HostAdapter> ListAdapters() override {
    std::lock_guard guard(adapters_mutex_);
    return adapters_;
  }
  void SetAdapters(std::vector<HostAdapter> adapters) {
    std::lock_guard guard(adapters_mutex_);
    adapters_ = std::move(adapters);
  }
  std::chrono::nanoseconds Now() override { return std::chrono::nanoseconds(now_); }
  // Returns at once after moving the clock, so a search that waits for seconds costs the test no
  // real time.
  void Sleep(std::chrono::milliseconds duration) override { Advance(duration); }
  void Advance(std::chrono::nanoseconds duration) { now_ += duration.count(); }

  uint16_t port() const { return ntohs(service_.sin_port); }

  // From the peer to the service.
  void Send(std::span<const uint8_t> bytes) const {
    sendto(peer_, reinterpret_cast<const char*>(bytes.data()), static_cast<int>(bytes.size()), 0,
           reinterpret_cast<const sockaddr*>(&service_), sizeof service_);
  }
  // A peer advertises a lobby. Starts the service, and returns when it knows the lobby so.
  void Advertise(const SystemLinkLobby& lobby, uint32_t peer_address = kPeerAddress) {
    const SystemLinkDatagram datagram =
        EncodeSystemLinkDatagram(SystemLinkMessageType::kAdvertisement, lobby);
    // Decoded again as if it came from the peer, because the service's lobby is compared with what
    // decoding yields for that sender, not with the argument.
    const auto heard = DecodeSystemLinkDatagram(datagram, peer_address);
    ASSERT_TRUE(heard) << "A lobby needs a title, a session and a game port.";
    ASSERT_TRUE(SystemLinkDiscoveryService::EnsureStarted());
    // Waits in real time, not by the link's clock: up to 20,000 rounds of at least 1 ms. The
    // datagram goes out again in rounds 0, 100, 200 and so on, since UDP may lose one.
    for (int attempt = 0; attempt < kPatience.count(); ++attempt) {
      if (attempt % 100 == 0) SendFrom(peer_address, datagram);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      if (SystemLinkDiscoveryService::FindLobby(lobby.session_id) == heard->lobby) return;
    }
    FAIL() << "The service has not heard the advertisement.";
  }
  void SendFrom(uint32_t peer_address, std::span<const uint8_t> bytes) const {
    const SOCKET other = socket(AF_INET, SOCK_DGRAM, 0);
    // No port is named, so the sender gets a free one of its own and not the port of peer_.
    const sockaddr_in from = {.sin_family = AF_INET, .sin_addr = {peer_address}};
    EXPECT_EQ(bind(other, reinterpret_cast<const sockaddr*>(&from), sizeof from), 0);
    sendto(other, reinterpret_cast<const char*>(bytes.data()), static_cast<int>(bytes.size()), 0,
           reinterpret_cast<const sockaddr*>(&service_), sizeof service_);
    closesocket(other);
  }
  // The next datagram that the peer got.
  std::optional<SystemLinkMessage> Receive(std::chrono::milliseconds limit = kPatience) const {
    fd_set readable = {};
    FD_SET(peer_, &readable);
    // Splits milliseconds into seconds and microseconds: 1500 becomes 1 and 500,000.
    const timeval timeout = {limit.count() / 1000, limit.count() % 1000 * 1000};
    if (select(0, &readable, nullptr, nullptr, &timeout) != 1) return std::nullopt;
    SystemLinkDatagram datagram{};
    sockaddr_in sender;
    int sender_size = sizeof sender;
    recvfrom(peer_, reinterpret_cast<char*>(datagram.data()), sizeof datagram, 0,
             reinterpret_cast<sockaddr*>(&sender), &sender_size);
    return DecodeSystemLinkDatagram(datagram, sender.sin_addr.s_addr);
  }

 private:
  static constexpr std::chrono::milliseconds kPatience{20'000};

  const SOCKET peer_ = socket(AF_INET, SOCK_DGRAM, 0);
  sockaddr_in service_ = {.sin_family = AF_INET, .sin_addr = {kOwnAddress}};
  std::atomic<int64_t> now_{0};
  std::mutex adapters_mutex_;
  std::vector<HostAdapter> adapters_ = {
      {.name = u"test", .mac_address = kOwnMac, .addresses = {{kOwnAddress, 8}}}};
};

}  // namespace orvane::kernel::xam
