/*
 * Opens a non-blocking UDP socket on the chosen adapter, sends lobbies and queries through it and
 * turns what arrives into messages. Open picks the adapter, starts Winsock and binds; if binding
 * fails, the destructor tidies up. The receiving thread calls Receive until it yields nothing and
 * then AwaitArrival, which Wake cuts short by sending to the socket's own address. Sending takes
 * no lock, as the members keep their values after Open.
 */
#include "kernel/xam/net/discovery/discovery_socket.h"

#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/platform/string.h>
#include <ws2tcpip.h>

#include <algorithm>

ORVANE_CVAR(uint32_t, system_link_discovery_port, 32137, "Network",
            "UDP port used by the local system-link lobby discovery service");
ORVANE_CVAR(std::string, system_link_peers, "", "Network",
            "Comma-separated Radmin IPv4 peer addresses used in addition to broadcast");

namespace orvane::kernel::xam {
namespace {

constexpr WORD kWinsockVersion = 0x0202;

// The address is in network order already, so just the port is swapped. Both ends need the same
// port in their settings, as it is both the one bound and the one sent to.
sockaddr_in AtDiscoveryPort(uint32_t address) {
  return {.sin_family = AF_INET,
          .sin_port = htons(static_cast<uint16_t>(cvars::system_link_discovery_port())),
          .sin_addr = {address}};
}

void SwitchOn(SOCKET socket, int option) {
  const int on = 1;
  setsockopt(socket, SOL_SOCKET, option, reinterpret_cast<const char*>(&on), sizeof on);
}

void SendBytes(SOCKET socket, std::span<const uint8_t> bytes, const sockaddr_in& to) {
  sendto(socket, reinterpret_cast<const char*>(bytes.data()), static_cast<int>(bytes.size()), 0,
         reinterpret_cast<const sockaddr*>(&to), sizeof to);
}

}  // namespace

std::vector<uint32_t> ParseSystemLinkPeers(std::string_view text) {
  std::vector<uint32_t> addresses;
  // With "a,b" the first pass takes 1 character and removes 2, the comma included. The second
  // finds no comma, so it takes the rest, and the bound on the removal keeps it from passing the
  // end.
  while (!text.empty()) {
    const size_t length = std::min(text.find(','), text.size());
    const std::string item(string::Trim(text.substr(0, length), " \t\n\v\f\r"));
    text.remove_prefix(std::min(length + 1, text.size()));
    // inet_pton refuses blanks around an address, hence the trimming. Empty items, as after a
    // trailing comma, are skipped without a warning.
    if (uint32_t address = 0; inet_pton(AF_INET, item.c_str(), &address) == 1) {
      addresses.push_back(address);
    } else if (!item.empty()) {
      log::Warn(log::krnl_category(), "Ignoring invalid system_link_peers entry '{}'", item);
    }
  }
  return addresses;
}

std::shared_ptr<DiscoverySocket> DiscoverySocket::Open() {
  std::optional<SystemLinkAdapter> adapter = SelectSystemLinkAdapter();
  if (!adapter) {
    log::Warn(log::krnl_category(),
              "System-link discovery is unavailable because no IPv4 adapter is active");
    return nullptr;
  }
  if (WSADATA data; WSAStartup(kWinsockVersion, &data) != 0) {
    log::Error(log::krnl_category(), "System-link discovery could not start Winsock");
    return nullptr;
  }
  // Made once WSAStartup has succeeded, since the destructor calls WSACleanup whatever became of
  // the socket. The private constructor rules out make_shared.
  std::shared_ptr<DiscoverySocket> opened(new DiscoverySocket(std::move(*adapter)));
  return opened->Bind() ? opened : nullptr;
}

DiscoverySocket::~DiscoverySocket() {
  if (socket_ != INVALID_SOCKET) closesocket(socket_);
  WSACleanup();
}

bool DiscoverySocket::Bind() {
  socket_ = socket(AF_INET, SOCK_DGRAM, IPPROTO_UDP);
  if (socket_ == INVALID_SOCKET) {
    const int error = WSAGetLastError();
    log::Error(log::krnl_category(), "System-link discovery could not create a UDP socket ({})",
               error);
    return false;
  }
  // Has to come before bind. FollowAdapter opens the next socket while the old one is still bound.
  SwitchOn(socket_, SO_REUSEADDR);
  // Without this option Winsock refuses to send to a broadcast address.
  SwitchOn(socket_, SO_BROADCAST);
  ULONG never_block = 1;
  ioctlsocket(socket_, FIONBIO, &never_block);

  const uint32_t port = cvars::system_link_discovery_port();
  // Binding to the adapter's address also makes it the source of what is sent, and receivers take
  // that as the lobby's host_address. Wake needs it later.
  local_ = AtDiscoveryPort(adapter_.address);
  if (bind(socket_, reinterpret_cast<const sockaddr*>(&local_), sizeof local_) == SOCKET_ERROR) {
    const int error = WSAGetLastError();
    log::Error(log::krnl_category(), "System-link discovery could not bind {}:{} ({})",
               FormatIPv4(adapter_.address), port, error);
    return false;
  }
  log::Info(log::krnl_category(), "System-link discovery listening on {}:{} via '{}'",
            FormatIPv4(adapter_.address), port, adapter_.name);
  return true;
}

void DiscoverySocket::Send(const SystemLinkDatagram& datagram, const sockaddr_in& to) const {
  SendBytes(socket_, datagram, to);
}

void DiscoverySocket::SendToAll(SystemLinkMessageType type, const SystemLinkLobby& lobby) const {
  const SystemLinkDatagram datagram = EncodeSystemLinkDatagram(type, lobby);
  const uint32_t directed = adapter_.broadcast_address;
  // A prefix of 32 leaves no host bits, so the broadcast address equals the adapter's own and
  // reaches nobody else.
  const bool has_directed = directed != 0 && directed != adapter_.address;
  if (has_directed) Send(datagram, AtDiscoveryPort(directed));
  if (!has_directed || directed != INADDR_BROADCAST || type == SystemLinkMessageType::kQuery) {
    Send(datagram, AtDiscoveryPort(INADDR_BROADCAST));
  }
  for (const uint32_t peer : ParseSystemLinkPeers(cvars::system_link_peers())) {
    Send(datagram, AtDiscoveryPort(peer));
  }
}

void DiscoverySocket::AwaitArrival(std::chrono::microseconds limit) const {
  fd_set readable = {};
  FD_SET(socket_, &readable);
  // The whole limit goes into tv_usec, so it has to stay below a second; 100 ms become 100000.
  const timeval timeout = {.tv_sec = 0, .tv_usec = limit.count()};
  select(0, &readable, nullptr, nullptr, &timeout);
}

void DiscoverySocket::Wake() const {
  // One byte is not the size of a message, so decoding drops it, but its arrival ends the select.
  constexpr uint8_t kIgnored[1] = {};
  SendBytes(socket_, kIgnored, local_);
}

std::optional<DiscoverySocket::Arrival> DiscoverySocket::Receive() const {
  SystemLinkDatagram datagram;
  Arrival arrival{};
  int sender_size = sizeof arrival.sender;
  const int size = recvfrom(socket_, reinterpret_cast<char*>(datagram.data()), sizeof datagram, 0,
                            reinterpret_cast<sockaddr*>(&arrival.sender), &sender_size);
  if (size != SOCKET_ERROR) {
    arrival.message = DecodeSystemLinkDatagram({datagram.data(), static_cast<size_t>(size)},
                                               arrival.sender.sin_addr.s_addr);
    return arrival;
  }
  const int error = WSAGetLastError();
  // Winsock reports a datagram of more than 918 bytes this way. It has left the queue, so it
  // counts as an arrival without a message, and the next one can be read at once.
  if (error == WSAEMSGSIZE) return arrival;
  // Other errors look like an empty queue to the caller, so the worker goes on to AwaitArrival.
  if (error != WSAEWOULDBLOCK) {
    log::Debug(log::krnl_category(), "System-link discovery receive failed ({})", error);
  }
  return std::nullopt;
}

}  // namespace orvane::kernel::xam
