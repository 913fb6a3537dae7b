// The UDP socket of the discovery service, on the system-link adapter. Any thread may send; one
// receives. Its users share ownership, so its number never becomes that of a game's socket.
#pragma once

#include <winsock2.h>

#include <chrono>
#include <memory>
#include <string_view>
#include <vector>

#include "kernel/xam/net/discovery/datagram.h"

namespace orvane::kernel::xam {

// Addresses in network order, from a list with commas. Warns of what is not an address.
std::vector<uint32_t> ParseSystemLinkPeers(std::string_view text);

class DiscoverySocket {
 public:
  struct Arrival {
    std::optional<SystemLinkMessage> message;  // nothing for a datagram that is to be ignored
    sockaddr_in sender;
  };

  // Null, with the reason logged.
  static std::shared_ptr<DiscoverySocket> Open();
  ~DiscoverySocket();
  DiscoverySocket(const DiscoverySocket&) = delete;
  DiscoverySocket& operator=(const DiscoverySocket&) = delete;

  const SystemLinkAdapter& adapter() const { return adapter_; }

  // Failures pass unnoticed, like datagrams that are lost on the way.
  void Send(const SystemLinkDatagram& datagram, const sockaddr_in& to) const;
  // By broadcast, and to those in the setting system_link_peers.
  void SendToAll(SystemLinkMessageType type, const SystemLinkLobby& lobby) const;

  void AwaitArrival(std::chrono::microseconds limit) const;
  // Ends that wait early.
  void Wake() const;
  // Nothing when no datagram is waiting.
  std::optional<Arrival> Receive() const;

 private:
  explicit DiscoverySocket(SystemLinkAdapter adapter) : adapter_(std::move(adapter)) {}
  bool Bind();

  SystemLinkAdapter adapter_;
  SOCKET socket_ = INVALID_SOCKET;
  sockaddr_in local_{};
};

}  // namespace orvane::kernel::xam
