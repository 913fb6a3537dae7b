#include <algorithm>
#include <array>
#include <cstring>
#include <optional>

#include "devices.h"
#include "host_address.h"
#include "socket.h"

namespace compat {
namespace {

// The host's calls do not fault on watched memory, they fail there, and a datagram would be lost.
// So bytes go through a buffer of our own, which holds the longest datagram.
using Bounce = std::array<std::byte, 65536>;

constexpr int kPeek = 2;
constexpr int kDontRoute = 4;
constexpr int kWaitAll = 8;

// Nothing for those that are not offered.
std::optional<int> HostFlags(int flags, int offered) {
  if (flags & ~offered) return std::nullopt;
  return (flags & kPeek ? MSG_PEEK : 0) | (flags & kDontRoute ? MSG_DONTROUTE : 0) | MSG_NOSIGNAL;
}

// Names the address that a message comes from, and with it the device that it leaves by.
class Source {
 public:
  void AddTo(msghdr& message, uint32_t address) {
    message.msg_control = control_.data();
    message.msg_controllen = control_.size();
    cmsghdr* const header = CMSG_FIRSTHDR(&message);
    header->cmsg_level = IPPROTO_IP;
    header->cmsg_type = IP_PKTINFO;
    header->cmsg_len = CMSG_LEN(sizeof(in_pktinfo));
    const in_pktinfo info = {.ipi_ifindex = 0, .ipi_spec_dst = {address}, .ipi_addr = {}};
    std::memcpy(CMSG_DATA(header), &info, sizeof info);
  }

 private:
  alignas(cmsghdr) std::array<std::byte, CMSG_SPACE(sizeof(in_pktinfo))> control_ = {};
};

// Of the first device that is up. 0 when there is none but the loopback device.
uint32_t FirstAddress() {
  for (const NetworkDevice& device : NetworkDevices()) {
    if (!device.is_up || device.addresses.empty()) continue;
    const uint32_t address = device.addresses.front().address;
    if (!IsLoopback(address)) return address;
  }
  return 0;
}

}  // namespace

int Socket::Receive(std::span<std::byte> buffer, int flags, size_t* received, Endpoint* from) {
  *received = 0;
  const std::optional<int> host_flags = HostFlags(flags, kPeek | kWaitAll);
  if (!host_flags) return WSAEOPNOTSUPP;
  if (!is_stream_ && !has_port_) return WSAEINVAL;
  if (is_receiving_shut_) return WSAESHUTDOWN;
  const bool wait_all = is_stream_ && is_blocking_ && (flags & (kWaitAll | kPeek)) == kWaitAll;

  Bounce bounce;
  do {
    iovec part = {bounce.data(), std::min(buffer.size() - *received, bounce.size())};
    sockaddr_in address = {};
    msghdr message = {};
    ssize_t size = 0;
    const int error = Complete(POLLIN, receive_timeout_, [&] {
      message = {
          .msg_name = &address, .msg_namelen = sizeof address, .msg_iov = &part, .msg_iovlen = 1};
      return size = recvmsg(descriptor_, &message, *host_flags);
    });
    if (error) return *received > 0 ? 0 : error;  // the next call will tell
    if (size == 0 && is_receiving_shut_) return WSAESHUTDOWN;
    if (size == 0 && *received == 0 && connection_error_) return connection_error_;
    std::memcpy(buffer.data() + *received, bounce.data(), static_cast<size_t>(size));
    *received += static_cast<size_t>(size);
    if (from) *from = EndpointOf(address);
    if (message.msg_flags & MSG_TRUNC) return WSAEMSGSIZE;
    if (size == 0) break;
  } while (wait_all && *received < buffer.size());
  return 0;
}

int Socket::Send(std::span<const std::byte> data, int flags, size_t* sent, const Endpoint* to) {
  *sent = 0;
  const std::optional<int> host_flags = HostFlags(flags, kDontRoute);
  if (!host_flags) return WSAEOPNOTSUPP;
  if (is_sending_shut_) return WSAESHUTDOWN;
  Bounce bounce;
  if (!is_stream_ && data.size() > bounce.size()) return WSAEMSGSIZE;

  sockaddr_in address = HostAddress(to ? *to : Endpoint{});
  msghdr message = {};
  if (to && !is_stream_) {
    if (to->address == INADDR_ANY) return WSAEADDRNOTAVAIL;  // to the host, the machine itself
    message.msg_name = &address;
    message.msg_namelen = sizeof address;
  }
  // Peers shall see the address that the program bound the socket to.
  Source source;
  if (const uint32_t local = local_address_) source.AddTo(message, local);

  do {
    const std::span rest = data.subspan(*sent, std::min(data.size() - *sent, bounce.size()));
    std::ranges::copy(rest, bounce.begin());
    iovec part = {bounce.data(), rest.size()};
    message.msg_iov = &part;
    message.msg_iovlen = 1;
    ssize_t size = 0;
    const auto send = [&] { return size = sendmsg(descriptor_, &message, *host_flags); };
    int error = Complete(POLLOUT, send_timeout_, send);
    if (error == WSAENETDOWN && local_address_ && FollowDevice()) {
      error = Complete(POLLOUT, send_timeout_, send);
    }
    // The host sends to everybody by way of its gateway, and a cable between two PCs has none.
    if (error == WSAENETUNREACH && to && to->address == INADDR_BROADCAST) {
      source.AddTo(message, FirstAddress());
      error = Complete(POLLOUT, send_timeout_, send);
    }
    if (error) {
      if (error == WSAEWOULDBLOCK && *sent > 0) return 0;
      // The host says the same of connections that were shut, were reset or never made.
      if (error != WSAESHUTDOWN || is_sending_shut_) return error;
      return UpdateConnection() == Connection::kMade ? NoteLoss(ECONNRESET) : WSAENOTCONN;
    }
    has_port_ = true;
    *sent += static_cast<size_t>(size);
  } while (*sent < data.size());
  return 0;
}

}  // namespace compat
